/*
 * Answers the calls a page makes about its window and about starting at login, by passing each on
 * to the window or the login item it is given; nothing is kept here.
 */
import type { LoginItem } from '#desktop/services/index.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { MainWindow } from './main-window.ts';

type WindowOperation =
  | 'focusWindow'
  | 'minimizeWindow'
  | 'toggleMaximizeWindow'
  | 'closeWindow'
  | 'getWindowState'
  | 'openDevTools'
  | 'getLoginItemSettings'
  | 'setLoginItemSettings';

/** What the pages may do with their window, and with its start at login. */
export function createWindowOperations(
  mainWindow: MainWindow,
  loginItem: LoginItem,
): Pick<MethodsOf<DesktopChannels>, WindowOperation> {
  const readLoginItem = async () => ({ openAtLogin: await loginItem.isOpenAtLogin() });
  return {
    async focusWindow() {
      await mainWindow.show();
    },
    // Without a current window this does nothing and still resolves, as do closing and opening the
    // tools.
    minimizeWindow: async () => mainWindow.current?.setState('minimized'),
    toggleMaximizeWindow: () => mainWindow.toggleMaximize(),
    closeWindow: async () => mainWindow.current?.requestClose(),
    getWindowState: async () => mainWindow.readState(),
    openDevTools: async () => mainWindow.current?.openDeveloperTools(),
    getLoginItemSettings: readLoginItem,
    async setLoginItemSettings(openAtLogin) {
      await loginItem.setOpenAtLogin(openAtLogin);
      // Read back rather than echoed, so the page learns the state reported after the change.
      return readLoginItem();
    },
  };
}
