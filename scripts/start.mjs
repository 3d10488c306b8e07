// Installs and builds what is missing, then becomes the program.
import { spawn } from 'node:child_process';
import { delimiter, join } from 'node:path';
import { buildProgram } from './build.mjs';
import { makeScriptRuntime } from './make-script-runtime.mjs';
import { giveUp, installPackages, installSystemPackages, root, runtime } from './prepare.mjs';

// In this order: what only the user can install is said before anything begins.
await Promise.all([installSystemPackages(), installPackages()]);
const [{ ok, output }] = await Promise.all([buildProgram(), makeScriptRuntime()]);
if (!ok) giveUp(output);

const script = join(root, 'scripts/program.mjs');
const environment = usersEnvironment();
// npm puts the pinned runtime first on the path, so that from the second start on it runs this script too.
if (process.execPath === runtime) await becomeProgram();
else runProgram();

async function becomeProgram() {
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
  Object.assign(process.env, environment);
  process.argv[1] = script;
  await import('./program.mjs');
}

function runProgram() {
  const program = spawn(runtime, [script, ...process.argv.slice(2)], { env: environment, stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // On Windows the terminal tells both, and a signal from here would be no request but the end.
    process.on(signal, () => process.platform !== 'win32' && program.kill(signal));
  }
  program.on('exit', (code, signal) => {
    process.exitCode = code ?? (signal === 'SIGINT' ? 130 : 1);
  });
}

/** The agents inherit it and work in other projects: what npm has added for this one must not reach them. */
function usersEnvironment() {
  const ofThisRun =
    /^(npm_(package_.+|lifecycle_.+|command|execpath|node_execpath|config_((local_|global_)?prefix|user_agent))|INIT_CWD|NODE)$/;
  const ofNpm = /node_modules[\\/]\.bin$|node-gyp-bin$/;
  const withoutTools = (path) =>
    path
      .split(delimiter)
      .filter((folder) => !ofNpm.test(folder))
      .join(delimiter);
  return Object.fromEntries(
    Object.entries(process.env)
      .filter(([name]) => !ofThisRun.test(name))
      .map(([name, value]) => [name, name.toUpperCase() === 'PATH' ? withoutTools(value) : value]),
  );
}
