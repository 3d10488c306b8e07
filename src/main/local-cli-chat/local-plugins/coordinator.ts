import { join } from 'node:path';
import { unlessAborted } from '#app-shared/base/abort.ts';
import type {
  LocalPluginCatalogStatus,
  LocalPluginErrorCode,
  LocalPluginOperationState,
  LocalPluginOperationStatus,
  LocalPluginState,
} from '#shared-types/local-plugins.ts';
import type { Connectors } from '../connectors/index.ts';
import type { LocalCliDiagnostics } from '../diagnostics/index.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import type { PluginContributions } from './contributions.ts';
import { type EnablementDocument, enabledPluginsIn, type EnablementStore } from './enablement.ts';
import { LocalPluginError, toLocalPluginError } from './local-plugin-error.ts';
import type { LocalPluginInstallRepository } from './local-plugin-install-repository.ts';
import { type PackageFetcher, packageFields } from './package-fetcher.ts';
import { isWithdrawn, type PluginCatalogClient, type PluginCatalogItem } from './plugin-catalog-client.ts';

export interface PluginCoordinatorOptions {
  readonly catalog: PluginCatalogClient;
  readonly packages: PackageFetcher;
  readonly installs: LocalPluginInstallRepository;
  readonly enablement: EnablementStore;
  readonly contributions: PluginContributions;
  readonly refreshRuntime: Connectors['refreshRuntime'];
  readonly diagnostics: Pick<LocalCliDiagnostics, 'emit'>;
}

interface Operation {
  readonly pluginId: string;
  readonly operationId: string;
}

interface Outcome {
  readonly operation: LocalPluginOperationState;
  readonly error?: LocalPluginError;
}

/** What an account has of each plugin, and its way there and back. A failed operation is told by the plugin's state. */
export class PluginCoordinator {
  readonly #options: PluginCoordinatorOptions;
  readonly #running = new Map<string, LocalPluginOperationState>();

  constructor(options: PluginCoordinatorOptions) {
    this.#options = options;
  }

  // ---- What there is ----

  async listStates(caller: OperationRequest): Promise<LocalPluginState[]> {
    const { installs, enablement } = this.#options;
    const { accountId } = caller;
    const [offers, installed, enabled] = await Promise.all([
      this.#readCatalog(caller),
      installs.listPluginIds(),
      enablement.read(accountId).then(enabledPluginsIn, () => []),
    ]);
    const pluginIds = new Set([...(offers?.keys() ?? []), ...[...installed, ...enabled].sort()]);
    if (!offers && pluginIds.size === 0) throw new LocalPluginError('local_plugin_catalog_unavailable');
    const states = await Promise.all(
      [...pluginIds].map((pluginId) => this.#stateOf(accountId, this.#entryOf(accountId, pluginId, !!offers))),
    );
    return states.filter(
      ({ catalogStatus, installStatus, accountEnabled }) =>
        catalogStatus !== 'not_published' || (installStatus === 'installed' && accountEnabled),
    );
  }

  async getState(caller: OperationRequest, pluginId: string): Promise<LocalPluginState> {
    return this.#stateOf(caller.accountId, await this.#readEntry(caller, pluginId));
  }

  // ---- Operations ----

  install(caller: OperationRequest, operation: Operation): Promise<LocalPluginState> {
    return this.#run(caller, operation, 'installing', () => this.#installLatest(caller, operation));
  }

  update(caller: OperationRequest, operation: Operation): Promise<LocalPluginState> {
    return this.#run(caller, operation, 'updating', () => this.#installLatest(caller, operation));
  }

  setEnabled(caller: OperationRequest, operation: Operation & { enabled: boolean }): Promise<LocalPluginState> {
    const { pluginId, enabled } = operation;
    return this.#run(caller, operation, enabled ? 'enabling' : 'disabling', async () => {
      const entry = enabled ? await this.#readEntry(caller, pluginId) : undefined;
      if (entry) {
        const install = await this.#options.installs.read(pluginId);
        if (install.status === 'invalid_install') throw new LocalPluginError('local_plugin_current_invalid');
        if (install.status === 'not_installed') throw new LocalPluginError('local_plugin_entry_missing');
        assertAvailable(entry);
      }
      await this.#store(caller, pluginId, enabled);
      this.#refreshLater();
      return entry ?? this.#knownEntry(caller, pluginId);
    });
  }

  uninstall(caller: OperationRequest, operation: Operation): Promise<LocalPluginState> {
    const { pluginId } = operation;
    return this.#run(caller, operation, 'uninstalling', async () => {
      if (await this.#isEnabled(caller.accountId, pluginId))
        throw new LocalPluginError('local_plugin_disable_required');
      await this.#exchange(caller, pluginId, () => this.#options.installs.remove(pluginId));
      return this.#knownEntry(caller, pluginId);
    });
  }

  /** One at a time for each plugin of an account. `steps` answers what the service says of the plugin. */
  async #run(
    { accountId }: OperationRequest,
    { pluginId, operationId }: Operation,
    status: LocalPluginOperationStatus,
    steps: () => Promise<PluginCatalogItem>,
  ): Promise<LocalPluginState> {
    const key = keyOf(accountId, pluginId);
    const running = this.#running.get(key);
    if (running) {
      const error = new LocalPluginError('local_plugin_operation_in_progress');
      return this.#stateOf(accountId, this.#entryOf(accountId, pluginId), { operation: running, error });
    }
    this.#running.set(key, { status, operationId });
    try {
      return await this.#stateOf(accountId, await steps(), { operation: { status: 'succeeded', operationId } });
    } catch (failure) {
      const error = toLocalPluginError(failure, 'local_plugin_catalog_unavailable');
      const operation = { status: 'failed', operationId } as const;
      return await this.#stateOf(accountId, this.#entryOf(accountId, pluginId), { operation, error });
    } finally {
      this.#running.delete(key);
    }
  }

  /** The agents keep the former version until the new one lies unpacked beside it. */
  async #installLatest(caller: OperationRequest, { pluginId, operationId }: Operation): Promise<PluginCatalogItem> {
    const { installs, packages, diagnostics } = this.#options;
    const { signal } = caller.lease;
    const entry = await this.#readEntry(caller, pluginId);
    assertAvailable(entry);
    const { latestPackage } = entry;
    if (!latestPackage) throw new LocalPluginError('local_plugin_no_compatible_package');

    const staging = installs.stagingPath(pluginId, operationId);
    const common = { pluginId, operationId, ...packageFields(latestPackage), staging };
    const report = (step: string, fields?: object): void =>
      diagnostics.emit({ level: 'info', event: `local_plugin.install.${step}`, ...common, ...fields });
    report('started');
    try {
      const archivePath = await packages.download(latestPackage, join(staging, 'download'), signal);
      report('download_ready', { archivePath, sha256: latestPackage.sha256.toLowerCase() });
      const extracted = join(staging, 'extract');
      await packages.unpack(archivePath, extracted, signal);
      await this.#exchange(caller, pluginId, () =>
        installs.replaceFrom(pluginId, extracted, latestPackage, new Date().toISOString()),
      );
      report('completed');
    } catch (failure) {
      report('failed', { level: 'error', error: toLocalPluginError(failure, 'local_plugin_replace_failed').info });
      throw failure;
    } finally {
      await installs.clearStaging(pluginId, operationId);
    }
    return entry;
  }

  /** Changes the files of a plugin when no agent runs it any more. */
  async #exchange(caller: OperationRequest, pluginId: string, change: () => Promise<void>): Promise<void> {
    const { installs, contributions } = this.#options;
    const { status } = await installs.read(pluginId);
    contributions.suppress(pluginId);
    try {
      if (status !== 'not_installed') await this.#bringToAgents(caller);
      if (!caller.lease.assertCurrent()) throw new LocalPluginError('local_plugin_auth_required');
      await change();
    } catch (failure) {
      contributions.unsuppress(pluginId);
      this.#refreshLater();
      throw failure;
    }
    contributions.unsuppress(pluginId);
    if (await this.#isEnabled(caller.accountId, pluginId)) await this.#bringToAgents(caller);
  }

  // ---- What the agents get ----

  /** Settles when all agents have taken over what the account has now. The end of the sign-in ends the wait. */
  async #bringToAgents({ lease: { signal } }: OperationRequest): Promise<void> {
    try {
      const revision = await unlessAborted(signal, this.#options.refreshRuntime({ waitForApplied: true }));
      if (revision === undefined) throw new LocalPluginError('local_plugin_auth_required');
    } catch (failure) {
      throw toLocalPluginError(
        failure,
        signal.aborted ? 'local_plugin_auth_required' : 'local_plugin_mcp_reload_failed',
      );
    }
  }

  #refreshLater(): void {
    const report = (failure: unknown): void => console.error('[LocalPlugins] The agents keep their servers', failure);
    this.#options.refreshRuntime().catch(report);
  }

  // ---- What an account has chosen ----

  async #isEnabled(accountId: string, pluginId: string): Promise<boolean> {
    const { plugins } = await this.#choices(accountId);
    return plugins[pluginId]?.enabled ?? false;
  }

  #choices(accountId: string): Promise<EnablementDocument> {
    return this.#options.enablement.read(accountId).catch(corrupt);
  }

  async #store({ accountId, lease }: OperationRequest, pluginId: string, enabled: boolean): Promise<void> {
    const choice = { enabled, updatedAt: new Date().toISOString() };
    const beforeCommit = (): void => {
      if (!lease.assertCurrent()) throw new LocalPluginError('local_plugin_auth_required');
    };
    await this.#options.enablement
      .update(
        accountId,
        ({ version, revision, plugins }) => ({
          version,
          revision: revision + 1,
          plugins: { ...plugins, [pluginId]: choice },
        }),
        { beforeCommit },
      )
      .catch(corrupt);
  }

  // ---- What the service says of a plugin ----

  /** Nothing when it cannot be read. What the service has withdrawn leaves the agents too. */
  async #readCatalog(caller: OperationRequest): Promise<ReadonlyMap<string, PluginCatalogItem> | undefined> {
    const offers = await this.#options.catalog.getCatalog(caller).catch(() => undefined);
    if (offers) this.#refreshLater();
    return offers;
  }

  async #readEntry(caller: OperationRequest, pluginId: string): Promise<PluginCatalogItem> {
    const offers = await this.#readCatalog(caller);
    return this.#entryOf(caller.accountId, pluginId, offers !== undefined);
  }

  /** Asks only when nothing is known yet. */
  async #knownEntry(caller: OperationRequest, pluginId: string): Promise<PluginCatalogItem> {
    const { accountId } = caller;
    if (!this.#options.catalog.offersOf(accountId)) return this.#readEntry(caller, pluginId);
    return this.#entryOf(accountId, pluginId);
  }

  /** A plugin keeps its name when the catalog cannot be read any more. */
  #entryOf(
    accountId: string,
    pluginId: string,
    isCurrent = this.#options.catalog.offersOf(accountId) !== undefined,
  ): PluginCatalogItem {
    const known = this.#options.catalog.offersOf(accountId)?.get(pluginId);
    if (known && isCurrent) return known;
    const availability = isCurrent ? 'not_published' : 'catalog_unavailable';
    return { pluginId, displayName: pluginId, description: '', iconUrl: null, ...known, availability };
  }

  // ---- The whole, as a page sees it ----

  async #stateOf(accountId: string, entry: PluginCatalogItem, outcome?: Outcome): Promise<LocalPluginState> {
    const { installs, contributions } = this.#options;
    const { pluginId, displayName, description, iconUrl, availability, latestPackage } = entry;
    let unreadable: LocalPluginError | undefined;
    const [install, { revision, plugins }] = await Promise.all([
      installs.read(pluginId),
      this.#choices(accountId).catch((failure: LocalPluginError) => {
        unreadable = failure;
        return { revision: 0, plugins: {} } as Pick<EnablementDocument, 'revision' | 'plugins'>;
      }),
    ]);
    const accountEnabled = plugins[pluginId]?.enabled ?? false;
    const broken = install.status === 'invalid_install' ? new LocalPluginError(install.reason) : undefined;
    const refusal = availability === 'not_published' ? undefined : refusalOf(availability);
    const error = (outcome?.error ?? unreadable ?? broken ?? refusal)?.info;

    const effectiveContribution = (): LocalPluginState['effectiveContribution'] => {
      if (contributions.isSuppressed(pluginId)) return 'suppressed_for_operation';
      if (accountEnabled && install.status === 'installed' && !isWithdrawn(entry)) return 'ready';
      if (accountEnabled && install.status === 'invalid_install') return 'blocked_invalid_install';
      if (accountEnabled && availability !== 'available') return 'blocked_catalog';
      return error ? 'blocked_error' : 'none';
    };
    const currentVersion = install.status === 'not_installed' ? undefined : install.record?.version;
    const latestVersion = latestPackage?.version;
    const running = this.#running.get(keyOf(accountId, pluginId));
    return {
      pluginId,
      displayName,
      description,
      iconUrl,
      catalogStatus: availability,
      installStatus: install.status,
      accountEnabled,
      effectiveContribution: effectiveContribution(),
      ...(currentVersion && { currentVersion }),
      ...(latestVersion && { latestVersion }),
      hasUpdate: !!currentVersion && !!latestVersion && currentVersion !== latestVersion,
      revision,
      operation: outcome
        ? { ...outcome.operation, ...(outcome.error && { error: outcome.error.info }) }
        : (running ?? { status: 'idle' }),
      ...(error && { error }),
    };
  }
}

const keyOf = (accountId: string, pluginId: string): string => `${accountId}\0${pluginId}`;

const corrupt = (cause: unknown): never => {
  throw toLocalPluginError(cause, 'local_plugin_state_corrupt');
};

const REFUSALS: Partial<Record<LocalPluginCatalogStatus, LocalPluginErrorCode>> = {
  unsupported_platform: 'local_plugin_unsupported_platform',
  no_compatible_package: 'local_plugin_no_compatible_package',
};

const refusalOf = (status: LocalPluginCatalogStatus): LocalPluginError | undefined =>
  status === 'available' ? undefined : new LocalPluginError(REFUSALS[status] ?? 'local_plugin_catalog_unavailable');

function assertAvailable({ availability }: PluginCatalogItem): void {
  const refusal = refusalOf(availability);
  if (refusal) throw refusal;
}
