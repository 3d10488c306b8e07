import type { DesktopServices } from '#desktop/services/index.ts';
import { LockedSingleInstance } from '#desktop/services/single-instance.ts';
import { type BuildSettings, composeWindow } from './compose-window.ts';
import { ApplicationExit } from './exit/application-exit.ts';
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
  const openServices = async (): Promise<DesktopServices> => {
    const { createDesktopServices } = await import('#desktop/services/index.ts');
    const { userData: dataFolder } = folders;
    const names = { appId: 'varlune', appName: 'Varlune' };
    const services = await createDesktopServices({ ...names, dataFolder, startCommand, environment: process.env });
    exit.onExit(() => services.close());
    return services;
  };
  let services: DesktopServices | undefined;
  try {
    const instance = new LockedSingleInstance(folders.userData);
    exit.onExit(() => instance.close());
    if (!(await instance.acquire())) {
      await exit.request();
      return undefined;
    }
    const window = await composeWindow({ settings: await readSettings(), exit, folders, headless, debugPort });
    const { composeDesktop } = await import('./compose-desktop.ts');
    const { composeLocalChat } = await import('./local-cli-chat/composition/index.ts');
    services = await openServices();
    const { desktop, tray, updates } = composeDesktop({ window, services, exit, folders, startCommand });
    await composeLocalChat(desktop);
    // No page before everything is there that it may ask for.
    const { mainWindow, shell } = window;
    await mainWindow.open();
    await mainWindow.show();
    tray.create();
    instance.onSecondStart(async () => {
      // An installer is about to replace the files from which the other one would start.
      const isReplaced = updates.coordinator.getState().status === 'ready';
      if (!isReplaced) await exit.unlessLeaving();
      void mainWindow.show();
    });
    return {
      debugPort: shell.debugPort,
      keepsSecrets: desktop.secrets.isAvailable,
      ended: exit.finished.then(() => ({ isRestartDue: updates.isRestartDue })),
      quit: () => exit.force(),
    };
  } catch (error) {
    if (showsFailure) services ??= await openServices().catch(() => undefined);
    await exit.force();
    if (showsFailure)
      await services?.dialogs.showError({ title: 'Varlune', message: errorMessage(error) }).catch(() => {});
    throw error;
  }
}
