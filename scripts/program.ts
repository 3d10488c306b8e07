// The command line of `npm start`: options, a profile of its own, and the stand-in service when no other is named.
import { spawn } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { flushCompileCache } from 'node:module';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { StandIns } from '#dev/start-stand-ins.ts';
import type { RunningProgram } from '#main/index.ts';

const USAGE = `npm start -- [options]
  --profile DIR      keep every file of this run below DIR
  --service URL      use this online service instead of the stand-in on this computer
  --update-feed URL  look there for new releases of the program, as an installed one does
  --headless         show no window; no display is needed
  --debug-port N     let a test drive the pages on this port (0 picks one)
  --json             print one JSON line for each milestone`;

const COMPILE_CACHE_PAUSE_MS = 10_000;

const options = readOptions();
const ownHome = homedir();
const profile = options.profile === undefined ? join(ownHome, '.varlune-start') : resolve(options.profile);
let standIns: StandIns | undefined;

// A start that fails says one line; with --json standard output is for the milestones alone.
const log = options.json ? console.error : console.log;
const earlyLines: unknown[][] = [];
console.log = console.info = console.debug = (...values) => void earlyLines.push(values);

// Nobody may be reading any more; a line about that would fail in its turn, for ever.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});

// One fault must not take the running agents with it.
for (const event of ['uncaughtException', 'unhandledRejection']) {
  process.on(event, (error) => console.error('[Host]', error));
}

// In a container everybody is root; anywhere else Claude Code refuses to work for it.
if (process.getuid?.() === 0) process.env.IS_SANDBOX = '1';

try {
  makeWritable(profile);
  if (options.profile !== undefined) moveHome(join(profile, 'home'));
  await run();
} catch (error) {
  giveUp(error instanceof Error ? error.message : String(error));
}

async function run(): Promise<void> {
  const debugPort = options['debug-port'] === undefined ? undefined : await freePort(options['debug-port']);
  const { startProgram } = await import('#main/index.ts');
  const { headless, json } = options;
  const showsFailure = !headless && !json && !process.stdout.isTTY;
  const program = await startProgram({ readSettings, headless, showsFailure, debugPort });
  if (!program) {
    report('already_running', {}, 'Varlune runs already and shows its window.');
    process.exit(0);
  }
  console.log = console.info = console.debug = log;
  for (const values of earlyLines) log(...values);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void program.quit());
  const service = options.service ?? standIns?.serviceOrigin;
  report('ready', { debugPort: program.debugPort, service, pid: process.pid }, welcome(program));
  // The writing holds everything up while the pages ask for what they show first; an end by the user writes it as well.
  setTimeout(flushCompileCache, COMPILE_CACHE_PAUSE_MS).unref();

  const { isRestartDue } = await program.ended;
  await standIns?.stop();
  if (isRestartDue) {
    const command = [...process.execArgv, ...process.argv.slice(1)];
    spawn(process.execPath, command, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
  }
  process.exit(0);
}

async function readSettings() {
  const updateFeed = options['update-feed'];
  // A service for tests may have a certificate of its own.
  const authorityFolder = process.env.VARLUNE_AUTHORITY_FOLDER;
  if (options.service) return { serviceOrigin: options.service, authorityFolder, updateFeed };
  const { startStandIns } = await import('#dev/start-stand-ins.ts');
  const folder = join(profile, 'stand-ins');
  standIns = await startStandIns({
    profile: folder,
    onSignInCode: ({ email, code }) => report('sign_in_code', { email, code }, `Sign-in code for ${email}: ${code}`),
  });
  mkdirSync(join(folder, 'certs'), { recursive: true });
  writeFileSync(join(folder, 'certs/ca.crt'), standIns.certificateAuthority);
  return { serviceOrigin: standIns.serviceOrigin, authorityFolder: folder, updateFeed };
}

function report(event: string, details: object, inWords: string): void {
  process.stdout.write(`${options.json ? JSON.stringify({ event, ...details }) : inWords}\n`);
}

function welcome({ debugPort, keepsSecrets }: RunningProgram): string {
  const quitKeys = process.platform === 'darwin' ? 'Cmd+Q' : 'Ctrl+Q';
  const lines = [
    options.headless
      ? 'Varlune runs without a window. Ctrl+C ends it.'
      : `Varlune is open. Closing the window hides it and npm start brings it back; ${quitKeys} there or Ctrl+C here quits.`,
    debugPort !== undefined && `Its pages can be driven at http://127.0.0.1:${debugPort}`,
    standIns && 'Sign in with any e-mail address (bottom left); the code appears here. Then type: Show me around',
    !keepsSecrets &&
      'No key ring answers (gnome-keyring, KWallet): the sign-in lasts until you quit, and no key of your own can be stored.',
  ];
  return lines.filter(Boolean).join('\n');
}

function makeWritable(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
  } catch (error) {
    throw new Error(`The profile folder cannot be written: ${(error as Error).message}`);
  }
}

/** The home folder decides where the program, the browser and the agents keep their files. */
function moveHome(home: string): void {
  makeWritable(home);
  process.env.npm_config_userconfig ??= join(ownHome, '.npmrc');
  // The key to the display lies in the real home.
  if (existsSync(join(ownHome, '.Xauthority'))) process.env.XAUTHORITY ??= join(ownHome, '.Xauthority');
  process.env.HOME = home;
  process.env.USERPROFILE = home;
  process.env.APPDATA = join(home, 'AppData/Roaming');
  process.env.LOCALAPPDATA = join(home, 'AppData/Local');
  for (const name of ['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME']) delete process.env[name];
  for (const name of ['CODEX_HOME', 'CLAUDE_CONFIG_DIR']) delete process.env[name];
}

async function freePort(text: string): Promise<number> {
  const port = Number(text);
  if (!/^\d+$/.test(text) || port > 65535) throw new Error(`This is no port: ${text}`);
  if (port === 0) return port;
  const server = createServer();
  await new Promise<void>((free, taken) => {
    server.once('error', () => taken(new Error(`Port ${port} is taken`)));
    server.listen(port, '127.0.0.1', free);
  });
  await new Promise((closed) => server.close(closed));
  return port;
}

function readOptions() {
  try {
    const { values } = parseArgs({
      options: {
        profile: { type: 'string' },
        service: { type: 'string', default: process.env.VARLUNE_SERVICE_ORIGIN },
        'update-feed': { type: 'string' },
        headless: { type: 'boolean', default: false },
        'debug-port': { type: 'string' },
        json: { type: 'boolean', default: false },
      },
    });
    return values;
  } catch (error) {
    return giveUp(`${(error as Error).message}\n\n${USAGE}`);
  }
}

function giveUp(message: string): never {
  console.error(message);
  process.exit(1);
}
