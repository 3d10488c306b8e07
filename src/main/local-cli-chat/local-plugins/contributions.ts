import { sha256Base64Url } from '../../kit/hash.ts';
import type { LocalPluginContribution } from '../connectors/index.ts';
import { type EnablementDocument, enabledPluginsIn, type EnablementStore } from './enablement.ts';
import type { LocalPluginInstallRepository } from './local-plugin-install-repository.ts';
import { isWithdrawn, type PluginCatalogClient } from './plugin-catalog-client.ts';

export interface PluginContributionsOptions {
  readonly installs: Pick<LocalPluginInstallRepository, 'read'>;
  readonly enablement: EnablementStore;
  readonly catalog: Pick<PluginCatalogClient, 'offersOf'>;
}

/** The MCP servers that the agents get of an account's plugins. */
export class PluginContributions {
  readonly #options: PluginContributionsOptions;
  readonly #suppressed = new Set<string>();

  constructor(options: PluginContributionsOptions) {
    this.#options = options;
  }

  /** While the files of a plugin change, it is served to nobody. */
  suppress(pluginId: string): void {
    this.#suppressed.add(pluginId);
  }

  unsuppress(pluginId: string): void {
    this.#suppressed.delete(pluginId);
  }

  isSuppressed(pluginId: string): boolean {
    return this.#suppressed.has(pluginId);
  }

  async of(accountId: string): Promise<LocalPluginContribution[]> {
    const { enablement, catalog } = this.#options;
    const document = await enablement.read(accountId).catch(() => undefined);
    if (!document) return [];
    const offers = catalog.offersOf(accountId);
    const served = enabledPluginsIn(document).filter((id) => !this.isSuppressed(id) && !isWithdrawn(offers?.get(id)));
    const contributions = await Promise.all(
      served.map((id) => this.#contributionOf(id, document, offers?.get(id)?.displayName)),
    );
    return contributions.filter((one) => one !== undefined);
  }

  async #contributionOf(
    pluginId: string,
    { plugins }: EnablementDocument,
    displayName = pluginId,
  ): Promise<LocalPluginContribution | undefined> {
    const install = await this.#options.installs.read(pluginId);
    if (install.status !== 'installed') return undefined;
    const { record, commandPath } = install;
    const { version, sha256, installedAt } = record;
    const { updatedAt } = plugins[pluginId]!;
    return {
      fingerprint: sha256Base64Url(JSON.stringify([pluginId, version, sha256, installedAt, commandPath, updatedAt])),
      displayName,
      server: { key: pluginId, command: commandPath, args: ['mcp'] },
    };
  }
}
