/** Programs of the service's catalog that run on this computer and serve the agents as MCP servers. */
import type { Connectors, ConnectorsOptions } from '../connectors/index.ts';
import type { Chat } from '../contract/chat.ts';
import { PluginContributions } from './contributions.ts';
import { PluginCoordinator } from './coordinator.ts';
import { createEnablementStore } from './enablement.ts';
import { LocalPluginInstallRepository } from './local-plugin-install-repository.ts';
import { PackageFetcher } from './package-fetcher.ts';
import { PluginCatalogClient } from './plugin-catalog-client.ts';
import { serveLocalPlugins } from './plugin-host.ts';

/**
 * Opens the local plugins to the pages. A changed set of them goes to the agents by `refreshRuntime`, which asks the answered
 * function for the MCP servers of what the account has installed and switched on.
 */
export async function startLocalPlugins(
  { desktop, account, surface }: Chat,
  refreshRuntime: Connectors['refreshRuntime'],
): Promise<ConnectorsOptions['getPluginContributions']> {
  const { mainWindow, folders, onlineService, diagnostics } = desktop;

  const installs = new LocalPluginInstallRepository(folders.product);
  await installs.recover();
  const enablement = createEnablementStore(folders.userData);
  const catalog = new PluginCatalogClient({ ...onlineService, currentAccountContext: account.context });
  const contributions = new PluginContributions({ installs, enablement, catalog });
  const coordinator = new PluginCoordinator({
    catalog,
    packages: new PackageFetcher({ fetch: onlineService.fetch, diagnostics }),
    installs,
    enablement,
    contributions,
    refreshRuntime,
    diagnostics,
  });
  serveLocalPlugins({ surface, mainWindow, coordinator });
  account.onEnd(() => {
    catalog.clear();
    enablement.clearCache();
  });

  /** The service may have withdrawn a plugin since the last start. */
  const checkOffers = async (accountId: string): Promise<void> => {
    const caller = account.context();
    if (caller?.accountId !== accountId || catalog.offersOf(accountId)) return;
    await catalog.getCatalog(caller);
    await refreshRuntime();
  };
  return async (accountId) => {
    const served = await contributions.of(accountId);
    if (served.length > 0) void checkOffers(accountId).catch(() => {});
    return served;
  };
}
