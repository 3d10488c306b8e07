/*
 * Brings together the connectors of an account for the page and passes the enabled ones on to the
 * agents. A change is stored first, by the service, the repository or Claude Code; then a
 * hand-over to the agents is requested without waiting for it, and the page gets a new snapshot.
 * The last answer of the service for each account is the state that snapshots, name checks and
 * hand-overs share. Queues keep snapshots, and each account's changes to the service's connectors,
 * in order.
 */
import { CoalescingRunner, KeyedSerialQueue, SerialQueue } from '#app-shared/base/queues.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import { mended } from '#shared-types/codec.ts';
import {
  type ConnectorSnapshot,
  connectorSnapshotCodec,
  type ConnectorToolList,
  type CustomConnectorEditView,
  type CustomConnectorState,
  isMcpServerName,
  type McpServerDefinition,
} from '#shared-types/connectors.ts';
import type { SecretBox } from '../../kit/secret-box.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { CliOwnedConnectorDiscovery } from './cli-owned-connectors.ts';
import type { ConnectorApiClient, ConnectorConfiguration } from './connector-api-client.ts';
import type { ConnectorConnectionTester, ToolListCaller } from './connector-connection-tester.ts';
import { ConnectorError } from './connector-error.ts';
import type { ConnectorRepository } from './connector-repository.ts';
import type { ConnectorRuntimeReconciler } from './connector-runtime-reconciler.ts';
import type { ConnectorDocument, CustomConnectorRecord } from './custom-connector-document.ts';
import {
  changedCustomConnector,
  type ConnectorServerDefinition,
  openCustomConnectorRecord,
  toCustomConnectorRecord,
} from './custom-connector-record.ts';
import { isSameKey, type LocalPluginContribution, pluginServerKey, type ServerSources } from './runtime-servers.ts';
import type { ServiceKey } from './service-key.ts';
import type { StdioServer } from './stdio-servers.ts';

export interface ConnectorCoordinatorOptions {
  readonly api: ConnectorApiClient;
  readonly repository: ConnectorRepository;
  readonly secrets: SecretBox;
  readonly cliOwned: CliOwnedConnectorDiscovery;
  readonly tester: Pick<ConnectorConnectionTester, 'listTools'>;
  readonly reconciler: Pick<ConnectorRuntimeReconciler, 'reconcile'>;
  /** For whom the agents work; nothing while nobody is signed in. */
  currentAccountContext(): RendererAuthorization | undefined;
  readonly serviceKey: ServiceKey;
  /** Whether the program of such a server exists. */
  isStartable(server: StdioServer): boolean;
  getPluginContributions(accountId: string): Promise<readonly LocalPluginContribution[]>;
}

/**
 * Used only to fill a snapshot and never put among the known configurations, so `refreshRuntime`
 * still sees that the service has to be asked.
 */
const NO_ANSWER_YET: ConnectorConfiguration = {
  catalogVersion: 'unknown',
  bindingRevision: 0,
  stale: true,
  connectors: [],
  enabledConnectorIds: [],
};

/**
 * The MCP servers of an account from all their sources: the online service, the user's own, and those in the settings
 * of Claude Code, which only Claude Code itself changes.
 */
export class ConnectorCoordinator {
  readonly #options: ConnectorCoordinatorOptions;
  /** What the service has last said of an account. */
  readonly #configurations = new Map<string, ConnectorConfiguration>();
  /**
   * One change at a time for each account, because each builds on the binding revision that the
   * one before has left.
   */
  readonly #builtInChanges = new KeyedSerialQueue<string>();
  readonly #snapshots = new SerialQueue();
  /**
   * `#handOver` reads the state when it runs, so one run can serve several requests made before
   * it.
   */
  readonly #handOvers = new CoalescingRunner(() => this.#handOver());
  /**
   * Counts the snapshots made by this object, whether or not anything has changed between them.
   */
  #revision = 0;

  constructor(options: ConnectorCoordinatorOptions) {
    this.#options = options;
  }

  // ---- What there is ----

  async getSnapshot(caller: RendererAuthorization): Promise<ConnectorSnapshot> {
    // When the service cannot be reached the caller gets the error, but the `finally` still starts
    // a refresh, so the agents receive what is known without it.
    try {
      await this.#fetchConfiguration(caller);
    } finally {
      this.#report(this.refreshRuntime(caller));
    }
    return this.getKnownSnapshot(caller);
  }

  async getCustom(accountId: string, id: string): Promise<CustomConnectorEditView> {
    // Reads the repository directly, so an unreadable file is an error here and not an unknown
    // server. The answer leaves out headers and environment, which may hold secrets.
    const { servers } = await this.#options.repository.read(accountId);
    const server = serverIn(servers, id);
    const { name } = server;
    if (server.transport === 'http') return { id, name, transport: 'http', url: server.url };
    const { command, args } = server;
    return { id, name, transport: 'stdio', command, ...(args && { args }) };
  }

  async listTools(caller: ToolListCaller, id: string): Promise<ConnectorToolList> {
    return {
      connectorId: id,
      tools: await this.#options.tester.listTools(await this.#definitionOf(caller, id), caller),
    };
  }

  // ---- The service's connectors ----

  setBuiltIn(caller: RendererAuthorization, change: { id: string; enabled: boolean }): Promise<ConnectorSnapshot> {
    return this.#builtInChanges.run(caller.accountId, async () => {
      // Read before the binding is changed: if there is no key to be had, the connector stays
      // switched off. Switching off needs none.
      if (change.enabled) await this.#options.serviceKey.read(caller.accountId);
      await this.#bind(caller, change);
      return this.#changed(caller);
    });
  }

  /** Somebody else may have changed a connector since the service was last asked. */
  async #bind(caller: RendererAuthorization, { id, enabled }: { id: string; enabled: boolean }): Promise<void> {
    // Two attempts at most. Say revision 7 was fetched and somebody else makes it 8: the update
    // with 7 is refused, the second round fetches 8 and sends that. A second conflict goes to the
    // caller.
    for (let attempt = 1; ; attempt++) {
      const { connectors, enabledConnectorIds, bindingRevision, catalogVersion } =
        await this.#fetchConfiguration(caller);
      const connector = connectors.find((one) => one.id === id);
      // Nothing is sent when the wished state is there already. An id that the catalog lacks does
      // go to the service, whose answer then decides.
      if (connector && enabledConnectorIds.includes(id) === enabled) return;
      // Repeated in each attempt, since the configuration just fetched may have brought new names.
      if (connector && enabled) await this.#assertFree(caller, connector.connectorKey, id);
      try {
        // The catalog version matters only for switching on, so a changed catalog is a reason for
        // another attempt only then.
        const expected = {
          expectedRevision: bindingRevision,
          ...(enabled && { expectedCatalogVersion: catalogVersion }),
        };
        this.#remember(caller, await this.#options.api.updateBinding(caller, { id, enabled, ...expected }));
        return;
      } catch (failure) {
        const code = failure instanceof ConnectorError && failure.code;
        const isOvertaken = code === 'connector_revision_conflict' || (enabled && code === 'connector_catalog_changed');
        if (!isOvertaken || attempt === 2) throw failure;
      }
    }
  }

  // ---- The user's own servers ----

  async importCustom(
    caller: RendererAuthorization,
    definitions: readonly McpServerDefinition[],
  ): Promise<ConnectorSnapshot> {
    const { repository, secrets } = this.#options;
    // All records are made before the repository is touched, so one that cannot be made stops the
    // whole import.
    const added = await Promise.all(definitions.map((server) => toCustomConnectorRecord(server, secrets)));
    await repository.mutate(caller.accountId, (servers) => {
      const all = [...servers, ...added];
      // The list already holds the added servers, so two of one name within the same import clash
      // with each other as well as with stored ones.
      for (const server of added) assertOwnName(all, server);
      return all;
    });
    return this.#changed(caller);
  }

  async updateCustom(
    caller: RendererAuthorization,
    id: string,
    definition: McpServerDefinition,
  ): Promise<ConnectorSnapshot> {
    const { repository, secrets } = this.#options;
    await repository.mutate(caller.accountId, async (servers) => {
      const former = serverIn(servers, id);
      const changed = await changedCustomConnector(former, definition, secrets);
      // The user's own servers need different names even while switched off. Names from the other
      // sources matter only once this one is enabled, hence the second check.
      assertOwnName(servers, changed);
      if (changed.enabled) await this.#assertFree(caller, changed.name, id);
      // `former` comes out of this very list, so comparing by identity replaces exactly that entry
      // and keeps the order.
      return servers.map((server) => (server === former ? changed : server));
    });
    return this.#changed(caller);
  }

  async setCustomEnabled(caller: RendererAuthorization, id: string, enabled: boolean): Promise<ConnectorSnapshot> {
    await this.#options.repository.mutate(caller.accountId, async (servers) => {
      const former = serverIn(servers, id);
      // A stored name that is not valid for a server blocks switching on, but not switching off.
      if (enabled && !isMcpServerName(former.name)) throw new ConnectorError('connector_invalid_input');
      if (enabled) await this.#assertFree(caller, former.name, id);
      return servers.map((server) => (server === former ? { ...former, enabled } : server));
    });
    return this.#changed(caller);
  }

  async deleteCustom(caller: ToolListCaller, id: string): Promise<ConnectorSnapshot> {
    const { cliOwned, repository } = this.#options;
    // These servers are not in the repository. Claude Code removes them itself, and the caller's
    // signal goes along to its program.
    if (isCliOwned(id)) await cliOwned.remove(id, caller.lease.signal);
    else {
      await repository.mutate(caller.accountId, (servers) => {
        // Throws for an unknown id, so that deleting nothing does not pass for success.
        const deleted = serverIn(servers, id);
        return servers.filter((server) => server !== deleted);
      });
    }
    return this.#changed(caller);
  }

  // ---- What the agents get ----

  /** Answers the revision of the agents' servers that holds everything that was switched on or off before. */
  async refreshRuntime(caller: RendererAuthorization): Promise<number | undefined> {
    const { accountId } = caller;
    // What is known already does not wait for a service that may never answer.
    this.#report(this.#handOvers.request());
    // The service is asked only if nothing is known of this account yet. Its failure is ignored,
    // because own servers and plugins can be handed over without it.
    if (!this.#configurations.has(accountId)) await this.#fetchConfiguration(caller).catch(() => {});
    // Only the service's connectors use the key. It is read here because the hand-over itself
    // takes just what is known by then.
    const needsKey = enabledIn(this.#configurations.get(accountId)).length > 0;
    if (needsKey) await this.#options.serviceKey.read(accountId).catch(() => {});
    // The second request includes the configuration and key fetched meanwhile. Its revision is the
    // answer, unlike that of the first, which is only reported on failure.
    return this.#handOvers.request();
  }

  /**
   * The snapshot does not wait for the agents, so it may arrive before they have the change.
   */
  #changed(caller: RendererAuthorization): Promise<ConnectorSnapshot> {
    this.#report(this.#handOvers.request());
    return this.getKnownSnapshot(caller);
  }

  /** Always the newest state of whoever is signed in, so that nothing older can come after it. */
  async #handOver(): Promise<number | undefined> {
    // `currentAccountContext` is called apart from its object, so an implementation must not rely
    // on `this`.
    const { reconciler, currentAccountContext } = this.#options;
    const caller = currentAccountContext();
    // Nothing is reconciled while nobody is signed in, and the answer is then undefined.
    return caller && reconciler.reconcile(caller, await this.#readSources(caller.accountId));
  }

  /** What is stored stays so, whatever becomes of it with the agents: the next change brings them in line too. */
  #report(change: Promise<unknown>): void {
    change.catch((failure: unknown) => console.error('[Connectors] The agents keep their servers', failure));
  }

  async #readSources(accountId: string): Promise<ServerSources> {
    const { servers } = await this.#readCustoms(accountId);
    // Only enabled servers are opened, and one whose secrets cannot be read is left out so that
    // the others still reach the agents. A failure to get the plugins' servers does stop the
    // hand-over.
    const enabled = servers.filter((server) => server.enabled);
    return {
      builtIns: enabledIn(this.#configurations.get(accountId)),
      customs: (await Promise.all(enabled.map((server) => this.#opened(server)))).filter(
        (server) => server !== undefined,
      ),
      plugins: await this.#options.getPluginContributions(accountId),
      serviceKey: this.#options.serviceKey.knownTo(accountId),
    };
  }

  /** Two servers of one name cannot both be switched on. */
  async #assertFree(caller: RendererAuthorization, key: string, id: string): Promise<void> {
    const { accountId } = caller;
    const [{ servers }, plugins] = await Promise.all([
      this.#readCustoms(accountId),
      this.#options.getPluginContributions(accountId),
    ]);
    // For the service's connectors the key counts, not the shown name. With an own server `github`
    // enabled, switching on a connector whose key is `github` fails.
    const taken = [
      ...enabledIn(this.#configurations.get(accountId)).map((one) => ({ id: one.id, key: one.connectorKey })),
      ...servers.filter(({ enabled }) => enabled).map((one) => ({ id: one.id, key: one.name })),
      ...plugins.map(({ server }) => ({ id: '', key: pluginServerKey(server.key) })),
    ];
    // Entries with the same id are passed over, so a server that is already enabled does not clash
    // with itself.
    if (taken.some((one) => one.id !== id && isSameKey(one.key, key))) {
      throw new ConnectorError('connector_duplicate_name');
    }
  }

  /**
   * The start of the id tells the source: `cli_` for the settings of Claude Code, `custom_` for
   * the user's own, anything else for the service. The last kind needs a fresh answer from the
   * service and its key.
   */
  async #definitionOf(caller: RendererAuthorization, id: string): Promise<ConnectorServerDefinition> {
    const { repository, secrets, cliOwned, serviceKey } = this.#options;
    const { accountId } = caller;
    if (isCliOwned(id)) return cliOwned.resolve(id);
    if (id.startsWith('custom_')) {
      const { servers } = await repository.read(accountId);
      return openCustomConnectorRecord(serverIn(servers, id), secrets);
    }
    const { connectors } = await this.#fetchConfiguration(caller);
    const { name, runtime } = connectors.find((one) => one.id === id) ?? refuse('connector_not_found');
    const Authorization = `Bearer ${await serviceKey.read(accountId)}`;
    return { id, name, transport: 'http', url: runtime.url, headers: { Authorization } };
  }

  // ---- The service's answers ----

  async #fetchConfiguration(caller: RendererAuthorization): Promise<ConnectorConfiguration> {
    return this.#remember(caller, await this.#options.api.getConfiguration(caller));
  }

  /** An answer that was long on its way does not take the place of a newer one. */
  #remember({ accountId }: RendererAuthorization, configuration: ConnectorConfiguration): ConnectorConfiguration {
    const known = this.#configurations.get(accountId);
    // If revision 8 is known, a late answer with 7 is returned to its caller but not kept. An
    // equal revision does replace the old answer, since the catalog or `stale` can differ under
    // the same bindings.
    const isNewer = !known || configuration.bindingRevision >= known.bindingRevision;
    if (isNewer) this.#configurations.set(accountId, configuration);
    return configuration;
  }

  // ---- The whole, as a page sees it ----

  /** Without asking the service. One after another, so that a higher revision never shows an older state. */
  getKnownSnapshot(caller: RendererAuthorization): Promise<ConnectorSnapshot> {
    return this.#snapshots.run(async () => {
      // Both readers turn their own failures into an empty result, so one unreadable source does
      // not cost the page the other.
      const [document, { entries, health }] = await Promise.all([
        this.#readCustoms(caller.accountId),
        this.#options.cliOwned.discover(),
      ]);
      const customs = await Promise.all(document.servers.map((server) => this.#stateOf(server)));
      // Looked up after the waits above, so an answer that arrived meanwhile is already in it.
      const configuration = this.#configurations.get(caller.accountId) ?? NO_ANSWER_YET;
      const { catalogVersion, bindingRevision, stale, connectors, enabledConnectorIds } = configuration;
      const snapshot: ConnectorSnapshot = {
        schemaVersion: 1,
        revision: ++this.#revision,
        catalogVersion,
        bindingRevision,
        customRevision: document.revision,
        stale,
        builtIns: connectors.map(({ id, name, description, category, endpointCount }) => ({
          source: 'built_in',
          id,
          name: cutUnits(name, 200),
          description: cutUnits(description, 2000),
          category,
          endpointCount,
          iconUrl: null,
          status: enabledConnectorIds.includes(id) ? 'connected' : 'disconnected',
        })),
        customs,
        cliOwned: entries,
        cliOwnedHealth: health,
      };
      // One odd name must not hide all the others.
      return mended(connectorSnapshotCodec, snapshot) ?? refuse('connector_failed');
    });
  }

  /**
   * The order of the tests decides what is shown: unreadable comes before switched off, and
   * switched off before missing. A disabled server whose program is gone is therefore
   * `disconnected`, not `failed`. An HTTP server counts as `connected` without being contacted.
   */
  async #stateOf(server: CustomConnectorRecord): Promise<CustomConnectorState> {
    const { id, name, transport, enabled } = server;
    // A name that is not valid leads to `requires_reentry` without any attempt to open the record.
    const opened = isMcpServerName(name) ? await this.#opened(server) : undefined;
    const state = { source: 'varlune_custom', id, name, transport, enabled } as const;
    if (!opened) return { ...state, status: 'requires_reentry' };
    if (!enabled) return { ...state, status: 'disconnected' };
    const isMissing = opened.transport === 'stdio' && !this.#options.isStartable({ ...opened, key: name });
    return { ...state, status: isMissing ? 'failed' : 'connected' };
  }

  /** Nothing when its secrets cannot be read on this computer. */
  #opened(server: CustomConnectorRecord): Promise<ConnectorServerDefinition | undefined> {
    return openCustomConnectorRecord(server, this.#options.secrets).catch(() => undefined);
  }

  /** A file that cannot be read takes only the servers in it away. */
  #readCustoms(accountId: string): Promise<ConnectorDocument> {
    // The empty list serves display, name checks and the hand-over. Changes build on the list that
    // `mutate` passes in, never on this one.
    return this.#options.repository.read(accountId).catch(() => ({ version: 1, revision: 0, servers: [] }));
  }
}

/**
 * Its type is `never`, so it can stand after `??` without widening the type of the whole
 * expression.
 */
const refuse = (...reason: ConstructorParameters<typeof ConnectorError>): never => {
  throw new ConnectorError(...reason);
};

const isCliOwned = (id: string): boolean => id.startsWith('cli_');

/**
 * Runs over the connectors, so an enabled id that the catalog no longer lists is dropped. An
 * account without a known configuration gives an empty list.
 */
const enabledIn = (configuration: ConnectorConfiguration | undefined) =>
  configuration?.connectors.filter(({ id }) => configuration.enabledConnectorIds.includes(id)) ?? [];

/**
 * A server from the settings of Claude Code may well exist but cannot be edited here, so its id
 * gets a different error from an unknown one.
 */
const serverIn = (servers: readonly CustomConnectorRecord[], id: string): CustomConnectorRecord =>
  servers.find((server) => server.id === id) ??
  refuse(isCliOwned(id) ? 'connector_unsupported' : 'connector_not_found');

/**
 * Compares with all servers given, enabled or not. Its own id is skipped, so an update may keep
 * the name it had.
 */
function assertOwnName(servers: readonly CustomConnectorRecord[], { id, name }: CustomConnectorRecord): void {
  if (servers.some((other) => other.id !== id && isSameKey(other.name, name))) refuse('connector_duplicate_name');
}
