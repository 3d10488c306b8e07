import type { DesktopServices } from '#desktop/services/index.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { UpdateState } from '#shared-types/updates.ts';
import type { OnlineServiceAccess } from '../desktop.ts';
import { errorMessage } from '../kit/errors.ts';
import { checkClientVersion } from './client-version.ts';
import type { FeedUpdater } from './feed-updater.ts';
import type { BackgroundMaintenanceQueue } from './maintenance-queue.ts';
import { UpdateCoordinator } from './update-coordinator.ts';

export interface UpdateManagerOptions {
  readonly version: string;
  readonly onlineService: OnlineServiceAccess;
  /** Only a program that was installed from a release has one. */
  readonly updater: FeedUpdater | undefined;
  readonly maintenance: BackgroundMaintenanceQueue;
  readonly services: Pick<DesktopServices, 'power' | 'dialogs'>;
  /** Starts this program: an executable and its arguments. */
  readonly startCommand: readonly string[];
  /** Fails when the program has to go on. */
  quit(): Promise<void>;
  onStateChanged(state: UpdateState): void;
}

type UpdateOperation =
  | 'getUpdateState'
  | 'checkForUpdate'
  | 'retryUpdateDownload'
  | 'installUpdate'
  | 'exitForMandatoryUpdate'
  | 'configureUpdateMock';

/** New versions of the program, from the service's word on them to the running installer. */
export class UpdateManager {
  readonly coordinator: UpdateCoordinator;
  readonly #options: UpdateManagerOptions;
  #startsAgain = false;
  #hasFailed = false;

  constructor(options: UpdateManagerOptions) {
    const { version, onlineService, updater, maintenance, services, onStateChanged } = options;
    this.#options = options;
    this.coordinator = new UpdateCoordinator({
      isPackaged: updater !== undefined,
      checkUpdate: () => checkClientVersion(onlineService, version),
      async downloadUpdate({ latestVersion }, onProgress) {
        if (!updater) throw new Error('Only an installed program can be updated');
        await updater.download(latestVersion, onProgress);
      },
      installAndRestart: () => this.#quitAndStartAgain(),
      runWithMaintenance: (job) => maintenance.run(job),
      onStateChanged,
    });
    services.power.onResume(() => this.coordinator.handleResume());
  }

  readonly operations: Pick<MethodsOf<DesktopChannels>, UpdateOperation> = {
    getUpdateState: async () => this.coordinator.getState(),
    checkForUpdate: () => this.coordinator.checkNow(),
    retryUpdateDownload: () => this.coordinator.retryDownload(),
    installUpdate: () => this.coordinator.installReadyUpdate(),
    exitForMandatoryUpdate: () =>
      this.#options.quit().then(
        () => true,
        () => false,
      ),
    configureUpdateMock: () => Promise.reject(new Error('Update mocks are not available')),
  };

  /** The user wanted the new version and gets the old one again. */
  get isRestartDue(): boolean {
    return this.#startsAgain && this.#hasFailed;
  }

  /** Every exit installs what is ready. */
  async installAtExit(): Promise<void> {
    const { updater, startCommand, services } = this.#options;
    if (this.coordinator.getState().status !== 'ready') return;
    try {
      await updater?.install(this.#startsAgain ? startCommand : []);
    } catch (error) {
      this.#hasFailed = true;
      console.error('[Update] 安装失败:', errorMessage(error));
      if (this.#startsAgain) await services.dialogs.showError({ title: 'Varlune', message: errorMessage(error) });
    }
  }

  async #quitAndStartAgain(): Promise<void> {
    this.#startsAgain = true;
    try {
      await this.#options.quit();
    } catch (error) {
      this.#startsAgain = false;
      throw error;
    }
  }
}
