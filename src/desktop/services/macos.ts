import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { type KeyKeeper, keyIn, KeptKeySecrets, newKey } from './kept-key-secrets.ts';
import { FileLoginItem } from './login-item.ts';
import { SystemNotice } from './notice.ts';
import type { DesktopServicesOptions, SystemServices } from './options.ts';
import type { Dialogs } from './ports.ts';
import { type Environment, outputOf, runProgram } from './programs.ts';
import { WatchedPower, watchTicks } from './sleep-watch.ts';

const OSASCRIPT = '/usr/bin/osascript';
const OPEN = '/usr/bin/open';
const SECURITY = '/usr/bin/security';

const SCRIPTS = {
  notice: `on run argv
  display notification (item 2 of argv) with title (item 1 of argv)
end run`,
  error: `on run argv
  display alert (item 1 of argv) message (item 2 of argv) as critical
end run`,
  file: choiceScript('choose file with prompt (item 1 of argv)'),
  folder: choiceScript('choose folder with prompt (item 1 of argv)'),
  save: `on run argv
  POSIX path of (choose file name with prompt (item 1 of argv) default name (item 2 of argv))
end run`,
};

export async function macosServices(options: DesktopServicesOptions): Promise<SystemServices> {
  const { appId, environment } = options;
  const open = (...args: string[]) => outputOf(OPEN, args, { environment });
  const power = new WatchedPower(watchTicks());
  const loginItemFolder = options.loginItemFolder ?? join(homedir(), 'Library', 'LaunchAgents');
  return {
    // The system's own programs offer no icon in the menu bar.
    tray: { create: () => ({ setMenu() {} }) },
    notices: {
      isSupported: () => true,
      create: ({ title, body }) =>
        new SystemNotice(async (notice) => {
          await outputOf(OSASCRIPT, scriptArguments(SCRIPTS.notice, title, body), { environment });
          notice.emit('shown');
        }),
    },
    // It is looked for in the user's home, of which HOME tells nothing when the program keeps its files elsewhere.
    secrets: await KeptKeySecrets.open(keychain(appId, { ...environment, HOME: userInfo().homedir })),
    dialogs: dialogs(environment),
    opener: {
      openPath: (path) =>
        open('--', path).then(
          () => '',
          (error: Error) => error.message,
        ),
      revealPath: (path) => open('-R', '--', path),
      openExternal: (url) => open('--', url),
      programIcon: async () => undefined,
    },
    loginItem: new FileLoginItem(join(loginItemFolder, `${appId}.plist`), launchAgent(options)),
    power,
    documentsFolder: join(homedir(), 'Documents'),
    taskbarBadge: { setOverlay: () => Promise.reject(new Error('this desktop has no taskbar pictures')) },
    async close() {
      power.close();
    },
  };
}

/** A session's title is anybody's text: taken for an option, it would be run as a further script. */
const scriptArguments = (script: string, ...values: string[]): string[] => ['-e', script, '--', ...values];

function choiceScript(choice: string): string {
  return `on run argv
  set chosen to ${choice} multiple selections allowed (item 2 of argv is "true")
  set paths to ""
  repeat with one in (chosen as list)
    set paths to paths & (POSIX path of one) & linefeed
  end repeat
  return paths
end run`;
}

function dialogs(environment: Environment): Dialogs {
  const ask = async (script: string, ...args: string[]): Promise<string[]> => {
    const { exitCode, output, errorOutput } = await runProgram(OSASCRIPT, scriptArguments(script, ...args), {
      environment,
    });
    const isCancelled = errorOutput.includes('(-128)');
    if (exitCode !== 0 && !isCancelled) throw new Error(errorOutput);
    // A folder's path comes with a slash at its end, by which no agent knows it.
    const paths = output.split('\n').filter((line) => line !== '');
    return paths.map((path) => (path === '/' ? path : path.replace(/\/$/, '')));
  };
  return {
    open: ({ title, select, multiple = false }) => ask(SCRIPTS[select], title, String(multiple)),
    save: async ({ title, defaultName }) => (await ask(SCRIPTS.save, title, defaultName))[0],
    showError: ({ title, message }) => ask(SCRIPTS.error, title, message),
  };
}

function keychain(appId: string, environment: Environment): KeyKeeper {
  const notFound = 44;
  const item = ['-s', appId, '-a', 'encryption-key'];
  return {
    backend: 'keychain',
    async loadKey() {
      const find = ['find-generic-password', ...item, '-w'];
      const found = await runProgram(SECURITY, find, { environment });
      if (found.exitCode === 0) return keyIn(found.output);
      if (found.exitCode !== notFound) throw new Error(found.errorOutput);
      // Given as input: every user can read the arguments of a program.
      const input = `add-generic-password ${item.join(' ')} -w ${newKey().toString('base64')}\n`;
      await outputOf(SECURITY, ['-i'], { environment, input });
      // It ends well whatever became of its input: only a key that is really kept may be used.
      return keyIn(await outputOf(SECURITY, find, { environment }));
    },
  };
}

/** Left alone the system gives it a search path on which the agents find nothing that the user has installed. */
function launchAgent({ appId, startCommand, environment }: DesktopServicesOptions): string {
  const text = (value: string) => `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key>${text(appId)}
<key>ProgramArguments</key><array>${startCommand.map(text).join('')}</array>
<key>EnvironmentVariables</key><dict><key>PATH</key>${text(environment.PATH ?? '/usr/bin:/bin')}</dict>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
