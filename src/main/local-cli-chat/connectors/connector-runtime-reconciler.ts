import { isDeepStrictEqual } from 'node:util';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { RuntimeConfiguration } from '../interaction/runtime-configuration.ts';
import type { McpArtifactProxy, McpProxyStage } from './mcp-artifact-proxy.ts';
import type { McpToolDisplayNames } from './mcp-tool-display-names.ts';
import { type RuntimeServers, runtimeServersOf, type ServerSources, type ServerStarter } from './runtime-servers.ts';
import type { ServerStarts } from './server-starts.ts';

/** The sessions whose agents use the servers. */
export type AgentServers = Pick<
  RuntimeConfiguration,
  'applyMcpRuntimeConfigurationChange' | 'waitForMcpRuntimeConfiguration'
>;

type AgentServerSet = Omit<RuntimeServers, 'displayNames'> & { readonly authEpoch: string };

export interface ConnectorRuntimeReconcilerOptions {
  readonly started: ServerStarter;
  /** Asked for when the first servers are there. */
  agents(): AgentServers;
  readonly proxy: Pick<McpArtifactProxy, 'stage'>;
  readonly starts: Pick<ServerStarts, 'keepOnly'>;
  readonly displayNames: Pick<McpToolDisplayNames, 'replace'>;
  /** Of the page that the main window shows; nothing while nobody is signed in. */
  currentAccountContext(): RendererAuthorization | undefined;
  readonly clock?: Clock;
}

const TURN_WAIT_MS = 10 * 60_000;
const RETRY_MS = 30_000;

/** Brings the agents' MCP servers in line with what the account has switched on. */
export class ConnectorRuntimeReconciler {
  readonly #options: ConnectorRuntimeReconcilerOptions;
  readonly #clock: Clock;
  #inForce: { readonly servers: AgentServerSet; readonly revision: number } | undefined;
  #revision = 0;
  /** Ways to the servers that agents may still use, oldest first. */
  #stages: McpProxyStage[] = [];

  constructor(options: ConnectorRuntimeReconcilerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /**
   * From now on every message goes out with these servers. Answers the revision of their set, and nothing when the
   * sign-in has ended meanwhile.
   */
  reconcile({ authEpoch }: RendererAuthorization, sources: ServerSources): number | undefined {
    const { proxy, agents, starts, displayNames, started, currentAccountContext } = this.#options;
    if (currentAccountContext()?.authEpoch !== authEpoch) return undefined;
    const { displayNames: names, ...set } = runtimeServersOf(sources, started);
    // For the user alone: a new name of a server is no change for the agents.
    displayNames.replace(this.#revision, names);
    const servers = { authEpoch, ...set };
    if (isDeepStrictEqual(servers, this.#inForce?.servers)) return this.#inForce?.revision;

    const stage = proxy.stage(servers.upstreams);
    this.#stages.push(stage);
    const revision = ++this.#revision;
    const overHttp = stage.definitions.map((definition) => ({ ...definition, transport: 'http' as const }));
    const all = [...overHttp, ...servers.programs];
    agents().applyMcpRuntimeConfigurationChange({ revision, authEpoch, servers: all }).catch(console.error);
    starts.keepOnly(all.map(({ key }) => key));
    this.#inForce = { servers, revision };
    void this.#closeFormerWays(revision, authEpoch);
    return revision;
  }

  /** To be called when a sign-in has ended and its agents are being stopped: the next ones start without its servers. */
  clearAccountScope(): void {
    if (!this.#inForce) return;
    const { authEpoch } = this.#inForce.servers;
    this.#inForce = undefined;
    for (const stage of this.#stages.splice(0)) stage.rollback();
    this.#options.proxy.stage([]).commit();
    const none = { revision: ++this.#revision, authEpoch, servers: [] };
    this.#options.agents().applyMcpRuntimeConfigurationChange(none).catch(console.error);
  }

  /** An agent keeps the servers with which its turn has begun, so their ways stay open until the last one has moved. */
  async #closeFormerWays(revision: number, authEpoch: string): Promise<void> {
    const moved = { revision, authEpoch, timeoutMs: TURN_WAIT_MS };
    const haveMoved = (): Promise<boolean> =>
      this.#options
        .agents()
        .waitForMcpRuntimeConfiguration(moved)
        .then(
          () => true,
          () => false,
        );
    while (!(await haveMoved())) {
      await delay(RETRY_MS, this.#clock);
      if (this.#revision !== revision) return;
    }
    if (this.#revision !== revision) return;
    this.#stages.pop()?.commit();
    for (const stage of this.#stages.splice(0)) stage.rollback();
  }
}
