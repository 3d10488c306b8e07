// The command line of `npm start`: options, a profile of its own, and the stand-in service when no other is named.
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';

const USAGE = `npm start -- [options]
  --profile DIR    keep every file of this run below DIR
  --service URL    use this online service instead of the stand-in on this computer
  --headless       show no window; no display is needed
  --debug-port N   let a test drive the pages on this port (0 picks one)
  --json           print one JSON line for each milestone`;

const { values: options } = readOptions();
const ownHome = homedir();
const profile = options.profile === undefined ? join(ownHome, '.varlune-start') : resolve(options.profile);
if (options.profile !== undefined) moveHome(profile);

try {
  await start();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

async function start(): Promise<void> {
  const serviceOrigin = options.service ?? process.env.VARLUNE_SERVICE_ORIGIN;
  const standIns = serviceOrigin === undefined ? await startOwnService() : undefined;
  const { startProgram } = await import('#main/index.ts');
  const program = await startProgram({
    serviceOrigin: serviceOrigin ?? standIns!.serviceOrigin,
    resourcesDirectory: standIns && writeAuthority(standIns.certificateAuthority),
    headless: options.headless,
    debugPort: options['debug-port'] === undefined ? undefined : Number(options['debug-port']),
  });
  report('ready', {
    debugPort: program.debugPort,
    service: serviceOrigin ?? standIns!.serviceOrigin,
    pid: process.pid,
  });
  if (standIns && !options.json) {
    console.log(`Varlune is open. Sign in with any e-mail address; the code appears here.
For a model of your own without a key, add a custom provider with the address ${standIns.modelsUrl}`);
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void program.quit());
  await program.ended;
  await standIns?.stop();
  process.exit(0);
}

async function startOwnService() {
  const { startStandIns } = await import('#dev/start-stand-ins.ts');
  return startStandIns({
    profile: join(profile, 'stand-ins'),
    onSignInCode({ email, code }) {
      report('sign_in_code', { email, code });
      if (!options.json) console.log(`Sign-in code for ${email}: ${code}`);
    },
  });
}

/** Where the program looks for the authority that its service is signed by. */
function writeAuthority(certificate: string): string {
  const resources = join(profile, 'stand-ins');
  mkdirSync(join(resources, 'certs'), { recursive: true });
  writeFileSync(join(resources, 'certs/ca.crt'), certificate);
  return resources;
}

function report(event: string, details: object): void {
  if (options.json) console.log(JSON.stringify({ event, ...details }));
}

/** The home folder decides where the program, the browser and the agents keep their files. */
function moveHome(folder: string): void {
  const home = join(folder, 'home');
  try {
    mkdirSync(home, { recursive: true });
  } catch (error) {
    console.error(`The profile folder cannot be written: ${(error as Error).message}`);
    process.exit(1);
  }
  process.env.npm_config_userconfig ??= join(ownHome, '.npmrc');
  process.env.HOME = home;
  process.env.USERPROFILE = home;
  process.env.APPDATA = join(home, 'AppData/Roaming');
  process.env.LOCALAPPDATA = join(home, 'AppData/Local');
  for (const name of ['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME']) delete process.env[name];
  for (const name of ['CODEX_HOME', 'CLAUDE_CONFIG_DIR']) delete process.env[name];
}

function readOptions() {
  try {
    return parseArgs({
      options: {
        profile: { type: 'string' },
        service: { type: 'string' },
        headless: { type: 'boolean', default: false },
        'debug-port': { type: 'string' },
        json: { type: 'boolean', default: false },
      },
    });
  } catch (error) {
    console.error(`${(error as Error).message}\n\n${USAGE}`);
    process.exit(1);
  }
}
