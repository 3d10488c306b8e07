import { channelOf } from '#shared-types/catalogue.ts';
import { localPluginChannels } from '#shared-types/extension-channels.ts';
import { type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalPluginState } from '#shared-types/local-plugins.ts';
import type { MainWindowAccess } from '../../desktop.ts';
import type { GuardedOperations, GuardedSurface, OperationRequest } from '../ipc/guarded-surface.ts';
import type { PluginCoordinator } from './coordinator.ts';
import { LocalPluginError, toLocalPluginError } from './local-plugin-error.ts';

export interface LocalPluginHostOptions {
  readonly surface: Pick<GuardedSurface, 'serve'>;
  readonly mainWindow: Pick<MainWindowAccess, 'push'>;
  readonly coordinator: PluginCoordinator;
}

const FAMILY = 'localPlugins';

/** Opens the local plugins to the pages. */
export function serveLocalPlugins({ surface, mainWindow, coordinator }: LocalPluginHostOptions): void {
  /** Every view of a plugin follows, not only the one that has asked. */
  const announced = async (
    { lease }: OperationRequest,
    work: Promise<LocalPluginState>,
  ): Promise<ResultEnvelope<LocalPluginState>> => {
    const answer = await answered(work);
    if (answer.ok && lease.assertCurrent()) mainWindow.push(channelOf(FAMILY, 'changed'), answer.data);
    return answer;
  };
  const operations: GuardedOperations<typeof localPluginChannels> = {
    list: (request) => answered(coordinator.listStates(request)),
    get: ({ pluginId }, request) => answered(coordinator.getState(request, pluginId)),
    install: (operation, request) => announced(request, coordinator.install(request, operation)),
    setEnabled: (operation, request) => announced(request, coordinator.setEnabled(request, operation)),
    update: (operation, request) => announced(request, coordinator.update(request, operation)),
    uninstall: (operation, request) => announced(request, coordinator.uninstall(request, operation)),
  };
  surface.serve(
    FAMILY,
    localPluginChannels,
    operations,
    {},
    {
      input: () => new LocalPluginError('local_plugin_package_invalid'),
      signedOut: () => ({ ok: false, error: new LocalPluginError('local_plugin_auth_required').errorInfo }),
    },
  );
}

async function answered<T>(work: Promise<T>): Promise<ResultEnvelope<T>> {
  try {
    return succeeded(await work);
  } catch (failure) {
    return { ok: false, error: toLocalPluginError(failure, 'local_plugin_catalog_unavailable').errorInfo };
  }
}
