import { createDesktopServices, type Dialogs } from '#desktop/services/index.ts';
import { type BuildSettings, composeDesktop } from './compose-desktop.ts';
import { ApplicationExit } from './exit/index.ts';
import { errorMessage } from './kit/errors.ts';
import { readFolders } from './varlune-paths.ts';

export interface ProgramOptions {
  /** Asked when nobody else runs on this profile. */
  readSettings(): Promise<BuildSettings>;
  /** Shows no window. */
  readonly headless?: boolean;
  /** Tells in a dialog what keeps it from starting: nobody reads what a program prints that an icon has started. */
  readonly showsFailure?: boolean;
  /** Lets a test drive the pages; 0 takes a free port. */
  readonly debugPort?: number;
}

export interface RunningProgram {
  readonly debugPort: number | undefined;
  /** Without a key ring neither a sign-in nor a provider's key can be stored. */
  readonly keepsSecrets: boolean;
  /** Settles when nothing of the program runs any more. */
  readonly ended: Promise<{ isRestartDue: boolean }>;
  /** For an end that nobody can put off. */
  quit(): Promise<void>;
}

/** Nothing when the program runs already: then that one shows its window. */
export async function startProgram(options: ProgramOptions): Promise<RunningProgram | undefined> {
  const { readSettings, headless = false, showsFailure = false, debugPort } = options;
  const folders = readFolders();
  const startCommand = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const exit = new ApplicationExit();
  let dialogs: Dialogs | undefined;
  try {
    const services = await createDesktopServices({
      appId: 'varlune',
      appName: 'Varlune',
      dataFolder: folders.userData,
      startCommand,
      environment: process.env,
    });
    exit.onExit(() => services.close());
    if (showsFailure) dialogs = services.dialogs;
    if (!(await services.singleInstance.acquire())) {
      await exit.request();
      return undefined;
    }
    const settings = await readSettings();
    const shellOptions = { settings, services, exit, folders, startCommand, headless, debugPort };
    const { desktop, shell, mainWindow, tray, updates } = await composeDesktop(shellOptions);
    // The larger part of the host is loaded while the browser starts.
    const { composeLocalChat } = await import('./local-cli-chat/composition/index.ts');
    await composeLocalChat(desktop);
    // No page before everything is there that it may ask for.
    await mainWindow.open();
    await mainWindow.show();
    tray.create();
    services.singleInstance.onSecondStart(() => void mainWindow.show());
    return {
      debugPort: shell.debugPort,
      keepsSecrets: desktop.secrets.isAvailable,
      ended: exit.finished.then(() => ({ isRestartDue: updates.isRestartDue })),
      quit: () => exit.force(),
    };
  } catch (error) {
    await exit.force();
    await dialogs?.showError({ title: 'Varlune', message: errorMessage(error) }).catch(() => {});
    throw error;
  }
}
