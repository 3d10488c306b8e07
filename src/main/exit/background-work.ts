import { channelOf } from '#shared-types/catalogue.ts';
import type { ExitPreparation, MainWindowAccess } from '../desktop.ts';
import type { Provisioning } from '../provisioning/index.ts';
import type { BackgroundMaintenanceQueue, UpdateManager } from '../updates/index.ts';

export interface BackgroundWork {
  readonly mainWindow: Pick<MainWindowAccess, 'push'>;
  readonly maintenance: BackgroundMaintenanceQueue;
  readonly updates: UpdateManager;
  readonly upgrades: Provisioning['upgrades'];
}

/** Nothing new begins while the program ends, and the page knows why it gets no more news. */
export const backgroundWorkSealed = ({
  mainWindow,
  maintenance,
  updates,
  upgrades,
}: BackgroundWork): ExitPreparation => ({
  async prepare() {
    mainWindow.push(channelOf('desktop', 'onAppExitStarting'));
    maintenance.seal();
    updates.coordinator.sealForExit();
    await upgrades.cancelAndReset();
  },
  takeBack() {
    maintenance.reopen();
    updates.coordinator.reopenAfterExitFailure();
  },
});
