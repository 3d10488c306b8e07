// Runs on whatever Node the machine has, before anything is installed: only built-in modules here.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

const BROWSERS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'];
/** The program that each Debian package is needed for. */
const PACKAGES_FOR_TESTS = {
  xvfb: 'Xvfb',
  openbox: 'openbox',
  dbus: 'dbus-daemon',
  'gnome-keyring': 'gnome-keyring-daemon',
  'x11-utils': 'xprop',
  lsof: 'lsof',
};

/** Standard output is kept for the program's milestones. */
const aside = { stdio: ['ignore', 2, 2] };

/** Ends with one line for the reader instead of a stack. */
export function giveUp(message) {
  console.error(message);
  process.exit(1);
}

/** Installs the npm packages of the lock file unless they are there already. */
export async function installPackages() {
  const [major] = process.versions.node.split('.').map(Number);
  if (major < 20) giveUp(`Node 20 or newer is needed; this is ${process.version}.`);
  if (process.platform === 'win32' && process.arch === 'arm64') {
    giveUp(
      'Node for ARM cannot install this on Windows. Please install the x64 version of Node, which runs there too.',
    );
  }
  if (isTranslated()) {
    giveUp(
      'Node runs as on an Intel Mac here, for which Claude Code cannot be installed on this one. Please take the arm64 version of Node, in a terminal that is not opened using Rosetta.',
    );
  }
  const installed = join(root, 'node_modules/.package-lock.json');
  const lock = join(root, 'package-lock.json');
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(lock).mtimeMs && runtimeIsThere()) return;
  console.error('Installing packages …');
  await run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], aside);
  if (!runtimeIsThere()) await run('npm', ['rebuild', 'node'], aside);
}

/** Chromium for the window, and for tests a display and a bus of their own. */
export async function installSystemPackages({ forTests = false } = {}) {
  const missing = process.env.VARLUNE_CHROMIUM || browserIsThere() ? [] : ['chromium'];
  // The program finds the commands of its agents in the list of processes.
  if (process.platform === 'linux' && !isOnPath('ps')) missing.push('procps');
  if (forTests && process.platform === 'linux') {
    missing.push(...Object.keys(PACKAGES_FOR_TESTS).filter((name) => !isOnPath(PACKAGES_FOR_TESTS[name])));
  }
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0 || !isOnPath('apt-get')) {
    const command = isOnPath('apt-get') ? ` (sudo apt-get install ${missing.join(' ')})` : '';
    const other = missing.includes('chromium')
      ? '\nChrome or Edge will do too: VARLUNE_CHROMIUM can name the program.'
      : '';
    giveUp(`Please install: ${missing.join(' ')}${command}${other}`);
  }
  // A machine without a browser hardly has a desktop, whose file dialogs the program uses.
  if (!isOnPath('zenity') && !isOnPath('kdialog')) missing.push('zenity');
  console.error(`Installing ${missing.join(' ')} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  await run('apt-get', ['update', '-qq'], { env, ...aside });
  await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing], { env, stdio: 'ignore' });
}

/** Runs a program to its end; a failure ends this one too. */
export async function run(file, args, options = {}) {
  const isScript = process.platform === 'win32' && file === 'npm';
  // A shell takes a command as one text, and paths have blanks.
  const command = isScript ? [[file, ...args.map((argument) => `"${argument}"`)].join(' '), []] : [file, args];
  const child = spawn(...command, { cwd: root, stdio: 'inherit', shell: isScript, ...options });
  const failure = await new Promise((resolve) => {
    child.on('error', ({ message }) => resolve(`: ${message}`));
    child.on('close', (code) => resolve(code === 0 ? undefined : ''));
  });
  if (failure !== undefined) giveUp(`${file} ${args[0] ?? ''} failed${failure}`);
}

/** The pinned runtime, which everything but these scripts runs on. */
export const runtime = join(root, 'node_modules/node/bin', process.platform === 'win32' ? 'node.exe' : 'node');

/** Windows' own one: that of Git Bash, first on its path, takes the letter of a drive for another computer. */
export const tar = process.platform === 'win32' ? join(process.env.SystemRoot, 'System32/tar.exe') : 'tar';

/** The environment in which the pinned runtime is the first one found. */
export const runtimeEnvironment = {
  ...process.env,
  PATH: [join(root, 'node_modules/node/bin'), join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
};

/** Runs a package's script on the pinned runtime and keeps what it says. */
export function runQuietly(script, args) {
  return new Promise((resolve) => {
    const child = spawn(runtime, [join(root, 'node_modules', script), ...args], {
      cwd: root,
      env: runtimeEnvironment,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
    child.on('close', (code) => resolve({ ok: code === 0, output }));
  });
}

const runtimeIsThere = () => existsSync(runtime);

/** Claude Code installs itself for the real processor there, for which npm then has fetched no program. */
function isTranslated() {
  if (process.platform !== 'darwin' || process.arch !== 'x64') return false;
  return spawnSync('/usr/sbin/sysctl', ['-n', 'sysctl.proc_translated'], { encoding: 'utf8' }).stdout?.trim() === '1';
}

function browserIsThere() {
  if (process.platform === 'linux') return BROWSERS.some(isOnPath);
  return true; // The program looks in the usual places itself and says what is missing.
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)));
}
