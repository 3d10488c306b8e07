/** The MCP servers that the agents get: those of the online service, of the user and of installed plugins. */
import type { Chat } from '../contract/chat.ts';
import type { SubscriptionCredentialSource } from '../credential-resolution/index.ts';
import { CliOwnedConnectorDiscovery } from './cli-owned-connectors.ts';
import { ConnectorApiClient } from './connector-api-client.ts';
import type { ConnectorConnectionTester } from './connector-connection-tester.ts';
import { ConnectorCoordinator, type ConnectorCoordinatorOptions } from './connector-coordinator.ts';
import { serveConnectors } from './connector-host.ts';
import { ConnectorRepository } from './connector-repository.ts';
import { type AgentServers, ConnectorRuntimeReconciler } from './connector-runtime-reconciler.ts';
import { McpArtifactProxy, type McpArtifactProxyOptions } from './mcp-artifact-proxy.ts';
import { McpToolDisplayNames } from './mcp-tool-display-names.ts';
import { ServerStarts } from './server-starts.ts';
import { ServiceKey } from './service-key.ts';
import { customMcpEnvironment, isProgramThere, type StdioServer, wrapped } from './stdio-servers.ts';
import { createUpstreamFetch } from './upstream-fetch.ts';

export type { LocalPluginContribution } from './runtime-servers.ts';

export interface ConnectorsOptions
  extends Pick<ConnectorCoordinatorOptions, 'getPluginContributions'>, Pick<McpArtifactProxyOptions, 'materialize'> {
  readonly credentials: SubscriptionCredentialSource;
  /** The script that starts MCP servers which are programs. */
  readonly wrapperScript: string;
  /** The sessions; asked for when the first servers are there. */
  agents(): AgentServers;
}

export interface Connectors {
  /** Names for the tools and servers that agents report. */
  readonly displayNames: McpToolDisplayNames;
  /**
   * To be called when something else than a connector has changed what the agents get: a plugin, or the key of the
   * subscription. Answers when every next message goes out with it, with `waitForApplied` when no agent works without.
   */
  refreshRuntime(options?: { waitForApplied?: boolean }): Promise<number | undefined>;
  /** The same for whoever waits for nothing. */
  refreshLater(): void;
}

const APPLIED_MS = 60_000;

/** Opens the connectors to the pages, and the way of the agents to the servers behind them. */
export async function startConnectors(
  { desktop, account, surface }: Chat,
  options: ConnectorsOptions,
): Promise<Connectors> {
  const { credentials, getPluginContributions, wrapperScript } = options;
  const { mainWindow, secrets, folders, onlineService, provisioning, diagnostics, exit } = desktop;
  const { context: currentAccountContext } = account;
  const { registry, runtime } = provisioning;

  const displayNames = new McpToolDisplayNames();
  const starts = new ServerStarts({ surface, mainWindow, displayNameOf: displayNames.resolveServer });
  const upstreamFetch = createUpstreamFetch(onlineService.certificateAuthority);
  const proxy = new McpArtifactProxy({
    fetchImplementation: upstreamFetch,
    materialize: options.materialize,
    onDiagnostic: (event) => diagnostics.emit(event),
    starts,
  });
  await proxy.start();
  exit.onExit(() => proxy.close());

  const atHome = (server: StdioServer): StdioServer => {
    return { ...server, env: customMcpEnvironment({ runtimeFolder: runtime.binDirectory, customEnv: server.env }) };
  };
  const started = (server: StdioServer) =>
    wrapped(atHome(server), { script: wrapperScript, startsAddress: proxy.startsAddress });
  // It brings the MCP client along, which is large, and few users ever look at the tools of a connector.
  let tester: Promise<ConnectorConnectionTester> | undefined;
  const loadTester = async (): Promise<ConnectorConnectionTester> => {
    const { ConnectorConnectionTester } = await import('./connector-connection-tester.ts');
    return new ConnectorConnectionTester({ fetch: upstreamFetch, started });
  };
  const serviceKey = new ServiceKey(credentials, () => refreshLater());
  const reconciler = new ConnectorRuntimeReconciler({
    agents: options.agents,
    proxy,
    starts,
    displayNames,
    started,
    currentAccountContext,
  });
  const coordinator = new ConnectorCoordinator({
    api: new ConnectorApiClient({ ...onlineService, currentAccountContext }),
    repository: new ConnectorRepository(folders.userData),
    secrets,
    cliOwned: new CliOwnedConnectorDiscovery({ homeDirectory: folders.home, registry }),
    tester: { listTools: async (...question) => (await (tester ??= loadTester())).listTools(...question) },
    reconciler,
    currentAccountContext,
    serviceKey,
    isStartable: (server) => isProgramThere(atHome(server)),
    getPluginContributions,
  });
  serveConnectors({ surface, mainWindow, coordinator });

  const refreshRuntime: Connectors['refreshRuntime'] = async ({ waitForApplied = false } = {}) => {
    const caller = currentAccountContext();
    if (!caller) return undefined;
    const { authEpoch } = caller;
    const revision = await coordinator.refreshRuntime(caller);
    if (!waitForApplied || revision === undefined) return revision;
    await options.agents().waitForMcpRuntimeConfiguration({ revision, authEpoch, timeoutMs: APPLIED_MS });
    return revision;
  };
  const refreshLater = (): void => {
    refreshRuntime().catch((failure: unknown) => console.error('[Connectors] The agents keep their servers', failure));
  };
  account.onSignIn(refreshLater);
  account.onEnd(() => {
    serviceKey.clear();
    reconciler.clearAccountScope();
  });
  return { displayNames, refreshRuntime, refreshLater };
}
