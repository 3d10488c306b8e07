import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, normalize } from 'node:path';
import { type KeyKeeper, keyIn, KeptKeySecrets, newKey } from './kept-key-secrets.ts';
import { FileLoginItem } from './login-item.ts';
import { SystemNotice } from './notice.ts';
import type { DesktopServicesOptions, SystemServices } from './options.ts';
import type { FileFilter } from './ports.ts';
import { type Environment, outputOf } from './programs.ts';
import { WatchedPower, watchTicks } from './sleep-watch.ts';
import { windowsScripts } from './windows-scripts.ts';

export async function windowsServices(options: DesktopServicesOptions): Promise<SystemServices> {
  const { appName, dataFolder, environment } = options;
  const run = runner(environment);
  const [secrets, documents] = await Promise.all([
    KeptKeySecrets.open(protectedFile(join(dataFolder, 'encryption-key'), run)),
    run('documents', {}).catch(() => ''),
  ]);
  const power = new WatchedPower(watchTicks());
  const loginItemFolder = options.loginItemFolder ?? startupFolder(environment);
  return {
    // The system's own programs offer no lasting icon beside the clock.
    tray: { create: () => ({ setMenu() {} }) },
    notices: {
      isSupported: () => true,
      create: (text) =>
        new SystemNotice(async (notice) => {
          const end = await run('notice', text);
          notice.emit(end === 'click' ? 'click' : 'close');
        }),
    },
    secrets,
    dialogs: {
      open: async ({ select, filters, ...values }) =>
        lines(await run(select, { ...values, filter: filterText(filters) })),
      save: async ({ filters, ...values }) => lines(await run('save', { ...values, filter: filterText(filters) }))[0],
      showError: (message) => run('error', message),
    },
    opener: {
      openPath: (path) =>
        run('open', { target: normalize(path) }).then(
          () => '',
          (error: Error) => error.message,
        ),
      // The file manager opens another folder for a path with slashes, as agents write them.
      revealPath: (path) => run('reveal', { path: normalize(path) }),
      openExternal: (url) => run('open', { target: url }),
      programIcon: async (path) => `data:image/png;base64,${(await run('icon', { path })).trim()}`,
    },
    loginItem: new FileLoginItem(join(loginItemFolder, `${appName}.lnk`), (path) => {
      const [program, ...args] = options.startCommand;
      return run('shortcut', { path, program, arguments: args.map((argument) => `"${argument}"`).join(' ') });
    }),
    power,
    documentsFolder: documents.trim() || join(homedir(), 'Documents'),
    taskbarBadge: {
      async setOverlay(processId, picture, description) {
        const encoded = picture && Buffer.from(picture).toString('base64');
        await run('overlay', { processId, picture: encoded ?? null, description });
      },
    },
    async close() {
      power.close();
    },
  };
}

type Run = (script: keyof typeof windowsScripts, values: object) => Promise<string>;

function runner(environment: Environment): Run {
  return (script, values) => {
    const read = '$given = [Console]::In.ReadToEnd() | ConvertFrom-Json';
    const command = `$ErrorActionPreference = 'Stop'\n[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${read}\n${windowsScripts[script]}`;
    const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', encodedCommand(command)];
    return outputOf('powershell.exe', args, { environment, input: asciiJson(values) });
  };
}

const encodedCommand = (command: string): string => Buffer.from(command, 'utf16le').toString('base64');

/** The console's input encoding differs from computer to computer; ASCII reads alike on all. */
const asciiJson = (values: object): string =>
  JSON.stringify(values).replace(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);

const lines = (output: string): string[] => output.split(/\r?\n/).filter((line) => line !== '');

const filterText = (filters: readonly FileFilter[] = []): string =>
  filters
    .map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(';')}`)
    .join('|');

/** A file that only this user of this computer can read back. */
function protectedFile(path: string, run: Run): KeyKeeper {
  return {
    backend: 'dpapi',
    async loadKey() {
      const kept = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw error;
      });
      if (kept) return keyIn(await run('unprotect', { data: kept }));
      const key = newKey();
      const text = (await run('protect', { data: key.toString('base64') })).trim();
      if (!text) throw new Error('the system has not protected the key');
      await mkdir(dirname(path), { recursive: true });
      // What a crash or a full disk has left empty.
      if (kept === '') await rm(path);
      await writeFile(path, text, { flag: 'wx', flush: true }).catch(async (error: NodeJS.ErrnoException) => {
        if (error.code !== 'EEXIST') await rm(path, { force: true });
        throw error;
      });
      return key;
    },
  };
}

const startupFolder = ({ APPDATA }: Environment): string =>
  join(APPDATA ?? join(homedir(), 'AppData', 'Roaming'), 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup');
