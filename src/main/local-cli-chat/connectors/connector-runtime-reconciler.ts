import { isDeepStrictEqual } from 'node:util';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { SubscriptionCredentialSource } from '../credential-resolution/index.ts';
import { SubscriptionRequiredError } from '../credential-resolution/subscription-errors.ts';
import type { RuntimeConfiguration } from '../interaction/runtime-configuration.ts';
import type { McpArtifactProxy, McpProxyStage } from './mcp-artifact-proxy.ts';
import type { McpToolDisplayNames } from './mcp-tool-display-names.ts';
import { type RuntimeServers, runtimeServersOf, type ServerSources, type ServerStarter } from './runtime-servers.ts';
import { readServiceKey } from './service-key.ts';

/** The sessions whose agents use the servers. */
export type AgentServers = Pick<
  RuntimeConfiguration,
  'applyMcpRuntimeConfigurationChange' | 'waitForMcpRuntimeConfiguration'
>;

export interface ConnectorRuntimeReconcilerOptions {
  readonly started: ServerStarter;
  readonly credentials: SubscriptionCredentialSource;
  readonly agents: AgentServers;
  readonly proxy: Pick<McpArtifactProxy, 'stage'>;
  readonly displayNames: Pick<McpToolDisplayNames, 'replace'>;
  /** Of the page that the main window shows; nothing while nobody is signed in. */
  currentAccountContext(): RendererAuthorization | undefined;
  readonly clock?: Clock;
}

/** For whom the agents work, and where to read what he has switched on. */
export interface ReconcileTarget {
  readonly authorization: RendererAuthorization;
  readSources(): Promise<ServerSources>;
}

const TURN_WAIT_MS = 10 * 60_000;
const RETRY_MS = 30_000;

/**
 * Brings the agents' MCP servers in line with what the account has switched on. It reads the newest state each time
 * and works on one change after another, so that no older state can come after a newer one.
 */
export class ConnectorRuntimeReconciler {
  readonly #options: ConnectorRuntimeReconcilerOptions;
  readonly #clock: Clock;
  readonly #runs = new CoalescingRunner(() => this.#bringInLine());
  #target: ReconcileTarget | undefined;
  #inForce: { readonly servers: RuntimeServers & { authEpoch: string }; readonly revision: number } | undefined;
  #serviceKey: { readonly accountId: string; readonly value: string } | undefined;
  #revision = 0;
  /** Ways to the servers that agents may still use, oldest first. */
  #stages: McpProxyStage[] = [];

  constructor(options: ConnectorRuntimeReconcilerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Answers the revision of the set that holds the change. Nothing when the sign-in has ended meanwhile. */
  reconcile(target: ReconcileTarget): Promise<number | undefined> {
    if (!this.#isSignedIn(target.authorization)) return Promise.resolve(undefined);
    this.#target = target;
    return this.#runs.request();
  }

  /** To be called when a sign-in has ended and its agents are being stopped: the next ones start without its servers. */
  clearAccountScope(): void {
    if (!this.#target) return;
    const { authEpoch } = this.#target.authorization;
    this.#target = undefined;
    this.#inForce = undefined;
    this.#serviceKey = undefined;
    for (const stage of this.#stages.splice(0)) stage.rollback();
    this.#options.proxy.stage([]).commit();
    const none = { revision: ++this.#revision, authEpoch, servers: [] };
    this.#options.agents.applyMcpRuntimeConfigurationChange(none).catch(console.error);
  }

  async #bringInLine(): Promise<number | undefined> {
    if (!this.#target) return undefined;
    const { authorization, readSources } = this.#target;
    const { accountId, authEpoch } = authorization;
    const { proxy, agents, displayNames } = this.#options;
    const sources = await readSources();
    const serviceKey = sources.builtIns.length > 0 ? await this.#readServiceKey(accountId) : undefined;
    if (!this.#isSignedIn(authorization)) return undefined;
    const servers = { authEpoch, ...runtimeServersOf(sources, serviceKey, this.#options.started) };
    if (isDeepStrictEqual(servers, this.#inForce?.servers)) return this.#inForce?.revision;

    const stage = proxy.stage(servers.upstreams);
    this.#stages.push(stage);
    this.#inForce = undefined;
    const revision = ++this.#revision;
    displayNames.replace(revision, servers.displayNames);
    await agents.applyMcpRuntimeConfigurationChange({
      revision,
      authEpoch,
      servers: [
        ...stage.definitions.map((definition) => ({ ...definition, transport: 'http' as const })),
        ...servers.programs,
      ],
    });
    if (!this.#isSignedIn(authorization)) return undefined;
    this.#inForce = { servers, revision };
    void this.#closeFormerWays(revision, authEpoch);
    return revision;
  }

  #isSignedIn({ authEpoch }: RendererAuthorization): boolean {
    return this.#options.currentAccountContext()?.authEpoch === authEpoch;
  }

  /** A service that does not answer takes nothing away; an account without a subscription has no key. */
  async #readServiceKey(accountId: string): Promise<string | undefined> {
    try {
      const value = await readServiceKey(this.#options.credentials, accountId);
      this.#serviceKey = { accountId, value };
      return value;
    } catch (failure) {
      const isTheirs = this.#serviceKey?.accountId === accountId;
      return isTheirs && !(failure instanceof SubscriptionRequiredError) ? this.#serviceKey?.value : undefined;
    }
  }

  /** An agent keeps the servers with which its turn has begun, so their ways stay open until the last one has moved. */
  async #closeFormerWays(revision: number, authEpoch: string): Promise<void> {
    const moved = { revision, authEpoch, timeoutMs: TURN_WAIT_MS };
    const haveMoved = (): Promise<boolean> =>
      this.#options.agents.waitForMcpRuntimeConfiguration(moved).then(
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
