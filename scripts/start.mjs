// Installs and builds what is missing, then becomes the program.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildProgram } from './build.mjs';
import { makeScriptRuntime } from './make-script-runtime.mjs';
import { giveUp, installPackages, installSystemPackages, root, runtime, runtimeEnvironment } from './prepare.mjs';

installPackages();
installSystemPackages();
const { ok, output } = await buildProgram();
if (!ok) giveUp(output);

makeScriptRuntime();

const program = spawn(runtime, [join(root, 'scripts/program.ts'), ...process.argv.slice(2)], {
  env: runtimeEnvironment,
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => program.kill(signal));
program.on('exit', (code, signal) => {
  process.exitCode = code ?? (signal === 'SIGINT' ? 130 : 1);
});
