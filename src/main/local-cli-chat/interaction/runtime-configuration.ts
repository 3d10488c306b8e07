import { type Clock, delay } from '#app-shared/base/clock.ts';
import { Scope } from '#app-shared/base/scope.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ExecutionSelection, QueuePausedReason, SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { errorMessage } from '../../kit/errors.ts';
import { type AgentLink, isUnanswered, ProcessGone } from '../runtime/agent-link.ts';
import type { McpRuntimeConfiguration, NativeRuntimeHandle, ProcessConfiguration } from '../contract/native-runtime.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';
import type { SessionRecords } from './session-records.ts';
import {
  isOfficialSupplier,
  isSameSelection,
  resolveSelection,
  routeTo,
  type SupplierCatalog,
} from './supplier-catalog.ts';

const DEFAULT_WINDOW_TOKENS = 200_000;
const WAIT_MS = 5_000;
const POLL_MS = 50;
const SERVERS_START_MS = 90_000;

/** Every model of the supplier, or only the one named. */
export interface RuntimeSelectionTarget {
  supplierId: string;
  modelId?: string;
}

export interface RuntimeConfigurationChange {
  target: RuntimeSelectionTarget;
  catalogRevision: number;
  replacementModelId?: string;
  /** Something has changed that an agent reads only at its start. */
  runtimeFieldsChanged?: boolean;
}

export interface RuntimeConfigurationOptions {
  clock: Clock;
  catalog: SupplierCatalog;
  records: SessionRecords;
  sessionMcpPreferences: { clearEphemeral(session: SessionRef): void };
  storeSelection: StoreSelection;
}

export type StoreSelection = (session: SessionRef, selection: ExecutionSelection) => Promise<void>;

/** "refused": what is wanted cannot be had now, and the session shows why. */
export type ConfigurationOutcome = 'applied' | 'refused' | 'unsupported_capability';

class Refusal extends Error {
  readonly outcome: ConfigurationOutcome;

  constructor(outcome: ConfigurationOutcome = 'refused') {
    super(outcome);
    this.outcome = outcome;
  }
}

/** What has happened while one process is brought in line. */
interface Attempt {
  /** Why a process has to be started, in case that fails. */
  restartFailure: QueuePausedReason;
  /** The agent did not take the new set of servers: the message goes on with the old one. */
  serversRefused: boolean;
}

const configurationPauses: readonly (QueuePausedReason | undefined)[] = [
  'restart_failed',
  'bridge_recovery_failed',
  'mcp_reload_failed',
  'selection_required',
];

/**
 * What sessions are to run with, and how a running process gets there. A change is only written down; the process
 * follows between two turns, in `apply`. One that does not run gets everything at its next start.
 */
export class RuntimeConfiguration {
  /** Renewed when something has changed that a process learns only at its start. */
  readonly facts = new Scope();
  readonly #options: RuntimeConfigurationOptions;
  #mcp: McpRuntimeConfiguration | undefined;
  #credentialGeneration = 0;
  readonly #waiting = new WeakMap<SessionRuntimeRecord, Promise<ConfigurationOutcome>>();

  constructor(options: RuntimeConfigurationOptions) {
    this.#options = options;
  }

  shared({ supplierId, vendorType }: ExecutionSelection): Pick<ProcessConfiguration, 'mcp' | 'credentialGeneration'> {
    const credentialGeneration = isOfficialSupplier(supplierId, vendorType) ? this.#credentialGeneration : 0;
    return { credentialGeneration, ...(this.#mcp && { mcp: this.#mcp }) };
  }

  // ---- Changes from outside ----

  async applyRuntimeConfigurationChange(change: RuntimeConfigurationChange): Promise<void> {
    this.facts.renew();
    const { target, catalogRevision, replacementModelId, runtimeFieldsChanged } = change;
    // All at once: while one is being stopped, the next may get another model or lose it.
    const changes = this.recordsWith(target).map(async (record) => {
      const { selection } = record;
      if (replacementModelId !== undefined)
        record.select({ ...selection, modelId: replacementModelId, catalogRevision });
      else if (catalogRevision > selection.catalogRevision) record.select({ ...selection, catalogRevision });
      if (!runtimeFieldsChanged) return;
      record.catalogRevision = Math.max(record.catalogRevision, catalogRevision);
      await this.stopBetweenTurns(record);
    });
    await Promise.all(changes);
  }

  /** Every message that is sent from now on goes out with them. Settles when the sessions at rest have them too. */
  async applyMcpRuntimeConfigurationChange(configuration: McpRuntimeConfiguration): Promise<void> {
    const latest = this.#mcp;
    if (latest?.authEpoch === configuration.authEpoch && latest.revision > configuration.revision) return;
    this.#mcp = structuredClone(configuration);
    const awake = this.#options.records.getAll().filter(({ slot }) => slot.usableLink);
    for (const record of awake) record.setConfigurationState('restart_required');
    await Promise.all(awake.map((record) => this.applyNow(record)));
  }

  /** Settles when no running agent still waits for that set of servers. */
  async waitForMcpRuntimeConfiguration({
    revision,
    authEpoch,
    timeoutMs = WAIT_MS,
  }: Pick<McpRuntimeConfiguration, 'revision' | 'authEpoch'> & { timeoutMs?: number }): Promise<void> {
    const { clock, records } = this.#options;
    const deadline = clock.now() + timeoutMs;
    const waits = ({ slot: { usableLink: link } }: SessionRuntimeRecord): boolean => {
      const isAhead = this.#mcp?.authEpoch === authEpoch && this.#mcp.revision >= revision;
      return link !== undefined && isAhead && !isSameSet(link.configuration.mcp, this.#mcp);
    };
    for (;;) {
      const behind = records.getAll().filter(waits);
      if (behind.some(({ snapshot }) => snapshot.configurationState === 'mcp_reload_failed')) {
        throw new Error('mcp_reload_failed');
      }
      if (behind.length === 0) return;
      if (clock.now() >= deadline) throw new Error('local_plugin_stop_timeout');
      await delay(POLL_MS, clock);
    }
  }

  /** They are read anew before the next message. Answers how many sessions this concerns. */
  markOfficialSubscriptionCredentialsStale(): number {
    this.facts.renew();
    this.#credentialGeneration++;
    const uses = ({ selection }: SessionRuntimeRecord) =>
      isOfficialSupplier(selection.supplierId, selection.vendorType);
    return this.#options.records.getAll().filter(uses).length;
  }

  handleBridgeInvalidation({ generation }: { generation: number }): void {
    this.facts.renew();
    for (const record of this.#options.records.getAll()) {
      const link = record.slot.usableLink;
      if (link?.runtime.bridgeGeneration !== generation || link.bridgeLost) continue;
      link.bridgeLost = true;
      if (record.persistenceMode === 'persistent') record.setConfigurationState('restart_required');
      else showUnsendable(record, 'provider_unavailable');
      // Anybody may take the port now: a turn that went on would show them the key and follow their answers.
      if (record.turnRuns) void link.runtime.forceKillTree(link.runtime.runtimeInstanceId).catch(() => {});
      void this.applyNow(record);
    }
  }

  /** Answers false when the agent did not take the change; then the former choice stays. */
  async setDisabledMcpServers(record: SessionRuntimeRecord, names: readonly string[]): Promise<boolean> {
    const former = record.disabledMcpServerNames;
    const wanted = (record.disabledMcpServerNames = new Set(names));
    if (!record.slot.usableLink || (await this.applyNow(record)) === 'applied') return true;
    if (record.disabledMcpServerNames === wanted) record.disabledMcpServerNames = former;
    return false;
  }

  recordsWith({ supplierId, modelId }: RuntimeSelectionTarget): SessionRuntimeRecord[] {
    return this.#options.records.getAll().filter(({ snapshot: { selection } }) => {
      return selection?.supplierId === supplierId && (modelId ?? selection.modelId) === selection.modelId;
    });
  }

  // ---- When a process follows ----

  /** A launched agent brings its servers up by itself; a failure does not keep the session from working. */
  processStarted(record: SessionRuntimeRecord, link: AgentLink): void {
    const phase = record.snapshot.configurationState === 'restarting' ? 'restart' : link.operation;
    void link.runtime.mcpStartup?.outcome.then(({ status, error }) => {
      if (status !== 'failed' || record.slot.usableLink !== link) return;
      report(record, 'mcp.configuration.startup.failed', { phase, error });
      link.serversFailed = true;
      record.setConfigurationState('mcp_reload_failed');
    });
  }

  /** Between two messages, if no turn runs. All who ask before that share it: an agent may take its time for each. */
  applyNow(record: SessionRuntimeRecord): Promise<ConfigurationOutcome> {
    const waiting = this.#waiting.get(record);
    if (waiting) return waiting;
    let hasBegun = false;
    const outcome = record.queue.betweenDispatches(() => {
      hasBegun = true;
      this.#waiting.delete(record);
      return this.apply(record);
    });
    if (!hasBegun) this.#waiting.set(record, outcome);
    return outcome;
  }

  /** The next use of the session starts a new process. */
  async stopBetweenTurns(record: SessionRuntimeRecord): Promise<void> {
    const link = record.slot.usableLink;
    if (!link) return;
    record.setConfigurationState('restart_required');
    await record.queue.betweenDispatches(() => this.#stop(record, link)).catch(() => {});
  }

  /** At the end of a turn. New credentials or another model alone can wait for the next message. */
  catchUp(record: SessionRuntimeRecord): void {
    const link = record.slot.usableLink;
    if (!link) return;
    const { wanted } = record;
    const { catalogRevision, mcp } = link.configuration;
    const canWait =
      catalogRevision === wanted.catalogRevision && isSameSet(mcp, wanted.mcp) && record.pendingMcpServers.size === 0;
    if (canWait && !link.bridgeLost) return;
    void record.queue.betweenDispatches(async () => record.slot.usableLink && this.apply(record));
  }

  /** Only between two messages: the caller has to be a step of the session's queue. Never fails. */
  async apply(record: SessionRuntimeRecord): Promise<ConfigurationOutcome> {
    const attempt: Attempt = { restartFailure: 'restart_failed', serversRefused: false };
    try {
      while (!record.turnRuns) {
        if (!(await this.#isInLine(record, attempt))) continue;
        await this.#settle(record);
        break;
      }
      return 'applied';
    } catch (failure) {
      // A process that ended meanwhile is no reason to pause: the next message starts another.
      return failure instanceof Refusal ? failure.outcome : 'refused';
    }
  }

  /** The one place where a process meets a changed configuration. */
  async #isInLine(record: SessionRuntimeRecord, attempt: Attempt): Promise<boolean> {
    if (!record.snapshot.selection) {
      const link = record.slot.usableLink;
      if (link) await this.#stop(record, link);
      record.queue.pause('selection_required');
      throw new Refusal();
    }
    // Its model is no longer on offer: whoever only looks at the session must not send its messages on.
    if (record.queue.pausedReason === 'selection_required') {
      await resolveSelection(this.#options.catalog, record.vendorType, record.snapshot.selection);
    }
    const link = await this.#up(record, attempt);
    await waitForServers(record, link);
    // Meanwhile the agent may have begun a turn by itself, or its model may have been deleted.
    if (record.turnRuns || !record.snapshot.selection) return false;
    const { wanted } = record;
    const { configuration: running } = link;
    if (link.bridgeLost || !canFollow(record, running, wanted)) {
      attempt.restartFailure = restartFailureOf(link, wanted);
      await this.#stop(record, link, attempt.restartFailure);
      if (!link.usable) record.setConfigurationState('restarting');
    } else if (
      !attempt.serversRefused &&
      !(isSameSet(running.mcp, wanted.mcp) && record.pendingMcpServers.size === 0)
    ) {
      attempt.serversRefused = !(await this.#changeServers(record, link, wanted));
    } else if (!isSameSelection(running.selection, wanted.selection)) await this.#changeModel(record, link, wanted);
    else return true;
    return false;
  }

  /** Answers false when its process could not be stopped. */
  async endTemporary(record: SessionRuntimeRecord): Promise<boolean> {
    try {
      await record.release();
      this.#options.sessionMcpPreferences.clearEphemeral(record.session);
      return true;
    } catch {
      return false;
    }
  }

  async #settle(record: SessionRuntimeRecord): Promise<void> {
    if (hasConfigurationTrouble(record)) {
      record.setConfigurationState(record.slot.usableLink?.serversFailed ? 'mcp_reload_failed' : undefined);
      const { canSend } = record.snapshot.sendability;
      if (!canSend) record.publish({ type: 'sendability.changed', sendability: { canSend: true } });
      if (configurationPauses.includes(record.queue.pausedReason)) record.queue.continueQueue();
    }
    const { selectionToStore } = record;
    delete record.selectionToStore;
    if (selectionToStore) await this.#options.storeSelection(record.session, selectionToStore);
  }

  async #up(record: SessionRuntimeRecord, { restartFailure }: Attempt): Promise<AgentLink> {
    try {
      return await record.slot.up();
    } catch (error) {
      if (record.released) throw error;
      report(record, eventOf('restart', restartFailure), { error });
      throw refuse(record, restartFailure);
    }
  }

  async #stop(
    record: SessionRuntimeRecord,
    link: AgentLink,
    failure: QueuePausedReason = 'restart_failed',
  ): Promise<void> {
    if (record.persistenceMode === 'ephemeral') {
      if (record.turnRuns) return;
      // It cannot be resumed.
      showUnsendable(record, 'unsupported_capability');
      record.setConfigurationState('restart_failed');
      await this.endTemporary(record);
      throw new Refusal();
    }
    try {
      await record.slot.down('configuration_change', () => link.usable && !record.turnRuns);
    } catch (error) {
      report(record, eventOf('stop', failure), { error });
      throw refuse(record, failure);
    }
  }

  /** Answers false when the agent keeps the servers that it has. */
  async #changeServers(
    record: SessionRuntimeRecord,
    link: AgentLink,
    { mcp, disabledServers }: ProcessConfiguration,
  ): Promise<boolean> {
    const switches = record.pendingMcpServers;
    try {
      const failed = await link.ask((runtime) => applyServers(runtime, mcp, disabledServers, switches));
      link.configuration = { ...link.configuration, disabledServers, ...(mcp && { mcp }) };
      link.serversFailed = failed.length > 0;
      return true;
    } catch (error) {
      if (error instanceof ProcessGone) throw error;
      if (switches.size > 0) {
        // It may have done half of it, so it is told all of its servers again before the next message.
        link.configuration = { ...link.configuration, mcp: undefined };
        const errorCode = 'mcp_reload_failed';
        report(record, 'mcp.session_preferences.apply.failed', { level: 'warn', errorCode });
        throw refuse(record, 'mcp_reload_failed');
      }
      report(record, 'mcp.configuration.apply.failed', { phase: 'live_reload', error });
      link.serversFailed = true;
      record.setConfigurationState('mcp_reload_failed');
      return false;
    }
  }

  async #changeModel(
    record: SessionRuntimeRecord,
    link: AgentLink,
    { selection: wanted }: ProcessConfiguration,
  ): Promise<void> {
    const { selection: running } = link.configuration;
    let models: readonly string[] = [];
    try {
      const supplier = await resolveSelection(this.#options.catalog, record.vendorType, wanted);
      if (record.turnRuns) return;
      models = supplier.compatibleModelIds;
      const route = routeTo(wanted.modelId, supplier);
      await link.ask((runtime) => changeModel(runtime, wanted, route, models));
      link.configuration = { ...link.configuration, selection: wanted };
      record.applyRoute(route);
    } catch (error) {
      if (error instanceof ProcessGone) throw error;
      report(record, 'runtime.configuration.model_switch.failed', { targetModelId: wanted.modelId, error });
      // The next one starts with it.
      if (isUnanswered(error) && record.doubtProcess()) return;
      if (errorMessage(error) !== 'unsupported_capability') throw refuse(record, 'restart_failed');
      await this.#restoreModel(record, link, running, models);
      throw new Refusal('unsupported_capability');
    }
  }

  /** The agent has refused the user's choice, so the former one stands again. */
  async #restoreModel(
    record: SessionRuntimeRecord,
    link: AgentLink,
    running: SelectionChoice,
    models: readonly string[],
  ): Promise<void> {
    const { vendorType, catalogRevision } = record.selection;
    const { supplierId, modelId, requestedReasoningEffort } = running;
    delete record.selectionToStore;
    const restored = { supplierId, modelId, vendorType, catalogRevision };
    record.select({ ...restored, ...(requestedReasoningEffort && { requestedReasoningEffort }) });
    try {
      const route = record.snapshot.appliedRouteEvidence;
      await link.ask((runtime) => changeModel(runtime, running, route, models));
      await this.#settle(record);
    } catch (error) {
      report(record, 'runtime.configuration.model_switch.restore_failed', { targetModelId: modelId, error });
      refuse(record, 'restart_failed');
      // Nobody knows which model it works with now.
      await this.#stop(record, link);
    }
  }
}

/** Whether a change waits or has failed. The next use of the session tries again. */
export const hasConfigurationTrouble = ({ snapshot, queue }: SessionRuntimeRecord): boolean =>
  snapshot.configurationState !== undefined || configurationPauses.includes(queue.pausedReason);

async function waitForServers(record: SessionRuntimeRecord, link: AgentLink): Promise<void> {
  const { mcpStartup } = link.runtime;
  if (!mcpStartup) return;
  const start = record.clock.now();
  const tell = (step: string, fields: Record<string, unknown>): void =>
    report(record, `mcp.startup.dispatch_wait.${step}`, fields);
  tell('started', { level: 'debug' });
  try {
    const { status } = await link.ask(() => mcpStartup.outcome, SERVERS_START_MS);
    const level = status === 'ready' ? 'debug' : 'warn';
    tell('completed', { level, status, durationMs: record.clock.now() - start });
  } catch (error) {
    tell('failed', { level: 'warn', durationMs: record.clock.now() - start, error });
    throw error;
  }
}

/** Whether a running process can take over the change. */
function canFollow({ vendorType }: SessionRuntimeRecord, running: ProcessConfiguration, wanted: ProcessConfiguration) {
  return (
    running.selection.supplierId === wanted.selection.supplierId &&
    running.catalogRevision === wanted.catalogRevision &&
    running.credentialGeneration === wanted.credentialGeneration &&
    (vendorType === 'claude_code' || isSameSet(running.mcp, wanted.mcp))
  );
}

function restartFailureOf({ bridgeLost, configuration }: AgentLink, { mcp }: ProcessConfiguration): QueuePausedReason {
  if (bridgeLost) return 'bridge_recovery_failed';
  return isSameSet(configuration.mcp, mcp) ? 'restart_failed' : 'mcp_reload_failed';
}

const isSameSet = (a: McpRuntimeConfiguration | undefined, b: McpRuntimeConfiguration | undefined): boolean =>
  a?.revision === b?.revision && a?.authEpoch === b?.authEpoch;

const changeModel = (
  runtime: NativeRuntimeHandle,
  { modelId, requestedReasoningEffort }: SelectionChoice,
  route: RouteEvidence | undefined,
  models: readonly string[],
): Promise<void> | void =>
  runtime.changeModel(
    modelId,
    requestedReasoningEffort,
    route?.maximumContextWindowTokens ?? DEFAULT_WINDOW_TOKENS,
    route?.maximumOutputTokens,
    models,
  );

async function applyServers(
  runtime: NativeRuntimeHandle,
  mcp: McpRuntimeConfiguration | undefined,
  disabled: ReadonlySet<string>,
  switches: ReadonlyMap<string, boolean>,
): Promise<readonly string[]> {
  if (!runtime.applyMcpServers || !runtime.getMcpServerStatus) throw new Error('mcp_reload_unsupported');
  const failed = await runtime.applyMcpServers(mcp?.servers ?? [], [...disabled]);
  if (disabled.size === 0 && switches.size === 0) return failed;
  const states = new Map((await runtime.getMcpServerStatus()).map(({ name, status }) => [name, status]));
  // One that has been removed meanwhile is neither on nor off.
  const isInForce =
    [...disabled].every((name) => (states.get(name) ?? 'disabled') === 'disabled') &&
    [...switches].every(([name, on]) => !on || states.get(name) !== 'disabled');
  if (!isInForce) throw new Error('mcp_reload_verification_failed');
  return failed;
}

/** Shows why the session cannot go on, and keeps its messages until somebody does something about it. */
function refuse(record: SessionRuntimeRecord, reason: QueuePausedReason): Refusal {
  record.setConfigurationState(reason === 'mcp_reload_failed' ? reason : 'restart_failed');
  record.queue.pause(reason);
  return new Refusal();
}

const eventOf = (step: 'stop' | 'restart', reason: QueuePausedReason): string =>
  `${reason === 'mcp_reload_failed' ? 'mcp' : 'runtime'}.configuration.${step}.failed`;

const showUnsendable = (record: SessionRuntimeRecord, reason: string): void =>
  record.publish({ type: 'sendability.changed', sendability: { canSend: false, reason } });

function report(record: SessionRuntimeRecord, event: string, fields: Record<string, unknown>): void {
  const { runtimeInstanceId } = record.snapshot;
  const servers = record.wanted.mcp?.servers ?? [];
  const mcp = event.startsWith('mcp.configuration') && {
    mcpRevision: record.wanted.mcp?.revision,
    mcpServerCount: servers.length,
    mcpTransports: [...new Set(servers.map(({ transport }) => transport))],
  };
  record.report({ level: 'error', event, runtimeInstanceId, ...mcp, ...fields });
}
