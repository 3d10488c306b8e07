/** Programs of the service's catalog that run on this computer and serve the agents as MCP servers. */
import type { Desktop } from '../../desktop.ts';
import type { Connectors, LocalPluginContribution } from '../connectors/index.ts';
import { PluginContributions } from './contributions.ts';
import { PluginCoordinator } from './coordinator.ts';
import { createEnablementStore } from './enablement.ts';
import { LocalPluginInstallRepository } from './local-plugin-install-repository.ts';
import { PackageFetcher } from './package-fetcher.ts';
import { PluginCatalogClient, type PluginCatalogClientOptions } from './plugin-catalog-client.ts';
import { type LocalPluginHostOptions, serveLocalPlugins } from './plugin-host.ts';

export interface LocalPluginsOptions
  extends Pick<LocalPluginHostOptions, 'surface'>, Pick<PluginCatalogClientOptions, 'currentAccountContext'> {
  readonly desktop: Pick<Desktop, 'mainWindow' | 'folders' | 'onlineService' | 'diagnostics'>;
  /** Brings a changed set of plugins to the agents. */
  readonly refreshRuntime: Connectors['refreshRuntime'];
}

export interface LocalPlugins {
  /** The MCP servers of what the account has installed and switched on. */
  getContributions(accountId: string): Promise<readonly LocalPluginContribution[]>;
  /** To be called when a sign-in has ended. */
  clearAccountScope(): void;
}

/** Opens the local plugins to the pages. */
export async function startLocalPlugins(options: LocalPluginsOptions): Promise<LocalPlugins> {
  const { desktop, surface, currentAccountContext, refreshRuntime } = options;
  const { mainWindow, folders, onlineService, diagnostics } = desktop;

  const installs = new LocalPluginInstallRepository(folders.product);
  await installs.recover();
  const enablement = createEnablementStore(folders.userData);
  const catalog = new PluginCatalogClient({ ...onlineService, currentAccountContext });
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

  /** The service may have withdrawn a plugin since the last start. */
  const checkOffers = async (accountId: string): Promise<void> => {
    const caller = currentAccountContext();
    if (caller?.accountId !== accountId || catalog.offersOf(accountId)) return;
    await catalog.getCatalog(caller);
    await refreshRuntime();
  };
  return {
    async getContributions(accountId) {
      const served = await contributions.of(accountId);
      if (served.length > 0) void checkOffers(accountId).catch(() => {});
      return served;
    },
    clearAccountScope() {
      catalog.clear();
      enablement.clearCache();
    },
  };
}
