import { boundedWait, type Clock } from '#app-shared/base/clock.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode, PersistenceMode, SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import {
  type ConfigurationState,
  type ExecutionSelection,
  isAtWork,
  type RuntimeSnapshot,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { computeSessionHash, type LocalCliDiagnostics, redactingDiagnostics } from '../diagnostics/index.ts';
import { type AgentListener, AgentLink, ProcessGone, type StopIntent } from '../runtime/agent-link.ts';
import { PermissionModeState } from '../adapters/permission-modes.ts';
import type { ProcessSlot } from '../runtime/process-slot.ts';
import type { RuntimeLifecycleManager, SupervisedSession } from '../runtime/runtime-lifecycle-manager.ts';
import { UnifiedEventReducer } from '../runtime/unified-event-reducer.ts';
import { SessionExecutionError } from './execution-errors.ts';
import type {
  NativeComposerEvent,
  NativeInteraction,
  NativeRuntimeHandle,
  NativeTitleSettlement,
  ProcessConfiguration,
  ProcessExit,
  RuntimeCallbacks,
  RuntimeLaunchRequest,
} from '../contract/native-runtime.ts';
import type {
  Caller,
  EventOutlet,
  InteractionPort,
  RevisionClock,
  RuntimeFeature,
  RuntimeFeatureFactory,
  RuntimeRecord,
} from '../contract/ports.ts';
import { type QueuedMessage, type QueueRuntimePort, SessionInputQueue } from './session-input-queue.ts';
import type { DispatchContext, MessageDispatch } from './message-dispatch.ts';
import { bridgeExitError } from './queue-errors.ts';
import type { RuntimeConfiguration } from './runtime-configuration.ts';
import { isSameSelection } from './supplier-catalog.ts';

/** What is known of a session before its first process. */
export interface SessionStart {
  vendorType: VendorType;
  /** Absent for a new session: the agent makes it. */
  nativeSessionId?: string;
  persistenceMode: PersistenceMode;
  workingDirectory: string;
  projectRoot?: string;
  permissionMode: PermissionMode;
  selection: ExecutionSelection;
}

/** What all records share. */
export interface RuntimeHost {
  readonly clock: Clock;
  readonly revisionClock: RevisionClock;
  readonly outlet: EventOutlet;
  readonly diagnostics: LocalCliDiagnostics;
  readonly lifecycle: RuntimeLifecycleManager;
  readonly interactions: InteractionPort;
  readonly features: readonly RuntimeFeatureFactory[];
  readonly runtimeFactory: {
    start(request: RuntimeLaunchRequest, callbacks: RuntimeCallbacks, caller?: Caller): Promise<NativeRuntimeHandle>;
  };
  /** Adds to a turn that failed at a usage limit what the service knows about the limit. */
  readonly limitErrorEnricher: {
    shouldEnrich(input: RuntimeInput, supplierId: string): boolean;
    enrich(input: RuntimeInput): Promise<RuntimeInput>;
  };
  readonly configuration: RuntimeConfiguration;
  readonly messages: MessageDispatch;
  readonly sessions: SessionPlace;
}

/** Where the sessions in use are kept. */
export interface SessionPlace {
  /** Fails when the agent is not installed. */
  launchTarget(vendorType: VendorType): { executablePath?: string; registrationId?: string };
  /** The first process has told which session it works on. Fails when the session is already in use. */
  enter(record: SessionRuntimeRecord, session: SessionRef): Promise<void>;
  /** The record is over and its process gone. */
  leave(record: SessionRuntimeRecord): void;
}

const ENRICHMENT_MS = 10_000;
/** An agent that ignores a cancel has had its time: as long as it lives, it works on against the user's will. */
const STOP_AFTER_CANCEL_MS = 100;

const CANCEL_IGNORED = 'turn_cancel.convergence_timeout';
const stopSources: Readonly<Record<StopIntent, string>> = {
  sleep: 'managed_runtime.graceful_stop',
  shutdown: 'managed_runtime.graceful_stop',
  configuration_change: 'runtime.configuration.stop',
};
/** Of stops that are given up when the process survives them. */
const failedStopSources: Readonly<Record<string, string>> = {
  [CANCEL_IGNORED]: 'turn_cancel.stop_failed',
  [stopSources.configuration_change]: 'runtime.configuration.stop_failed',
};

/** A session in use under one sign-in. It has at most one process, and may outlive many. */
export class SessionRuntimeRecord
  implements RuntimeRecord, SupervisedSession, AgentListener, QueueRuntimePort<DispatchContext>
{
  readonly vendorType: VendorType;
  readonly persistenceMode: PersistenceMode;
  readonly workingDirectory: string;
  readonly projectRoot?: string;
  readonly clock: Clock;
  readonly diagnostics: LocalCliDiagnostics;
  readonly queue = new SessionInputQueue<DispatchContext>(this);
  readonly permission: PermissionModeState;
  readonly slot: ProcessSlot;
  cliRegistrationId?: string;
  released = false;

  // ---- What the user wants. A running process follows between two turns, any other at its next start ----
  selection: ExecutionSelection;
  catalogRevision = 0;
  disabledMcpServerNames: ReadonlySet<string> = new Set();
  /** A choice that is stored once a process has taken it over. */
  selectionToStore?: ExecutionSelection | undefined;
  accountModeAtStart?: PermissionMode;

  readonly #host: RuntimeHost;
  readonly #nativeSessionId: string | undefined;
  /** Made when the first process tells which session it works on. */
  #reducer!: UnifiedEventReducer;
  #features: readonly RuntimeFeature[] = [];
  #link?: AgentLink;
  readonly #end = new AbortController();
  #sessionHash?: string;
  /** One that was cut off may have left nothing. */
  #hasCompletedTurn = false;
  /** Its last turn went on after the user had cancelled it. */
  #hasIgnoredCancel = false;
  /** Why the process was stopped, for the diagnostics. */
  #stopReason?: { readonly intent: StopIntent; readonly source: string } | undefined;
  #unbindPrompts = (): void => {};
  /** Collects the events of what the agent is just saying. */
  #caused?: UnifiedEvent[];

  constructor(start: SessionStart, host: RuntimeHost) {
    this.vendorType = start.vendorType;
    this.persistenceMode = start.persistenceMode;
    this.workingDirectory = start.workingDirectory;
    if (start.projectRoot !== undefined) this.projectRoot = start.projectRoot;
    this.selection = start.selection;
    this.permission = new PermissionModeState(start.permissionMode, {
      onSelected: (permissionMode) => this.publish({ type: 'permission.changed', permissionMode }),
    });
    this.clock = host.clock;
    const isTemporary = start.persistenceMode === 'ephemeral';
    this.diagnostics = isTemporary ? redactingDiagnostics(host.diagnostics) : host.diagnostics;
    this.#nativeSessionId = start.nativeSessionId;
    this.#host = host;
    this.slot = host.lifecycle.startSession(this);
  }

  /** Before that nothing of the session can be shown. */
  get started(): boolean {
    return this.#reducer !== undefined;
  }

  get snapshot(): Readonly<RuntimeSnapshot> {
    return this.#reducer.snapshot;
  }

  getSnapshot(): RuntimeSnapshot {
    return this.#reducer.getSnapshot();
  }

  get session(): SessionRef {
    return this.snapshot.session;
  }

  get turnRuns(): boolean {
    return this.snapshot.currentTurn?.status === 'running';
  }

  get runtime(): NativeRuntimeHandle | undefined {
    return this.slot.usableLink?.runtime;
  }

  get wanted(): ProcessConfiguration {
    const { selection, catalogRevision, disabledMcpServerNames: disabledServers } = this;
    return { selection, catalogRevision, disabledServers, ...this.#host.configuration.shared(selection) };
  }

  get routeApplied(): boolean {
    const running = this.slot.usableLink?.configuration.selection;
    return running !== undefined && isSameSelection(running, this.selection);
  }

  get pendingMcpServers(): ReadonlyMap<string, boolean> {
    const wanted = this.disabledMcpServerNames;
    const inForce = this.slot.usableLink?.configuration.disabledServers ?? wanted;
    const switched = [...wanted, ...inForce].filter((name) => wanted.has(name) !== inForce.has(name));
    return new Map(switched.map((name) => [name, inForce.has(name)]));
  }

  /** Nobody would miss the process: it can be resumed, and neither runs something nor is to start it later. */
  get isIdle(): boolean {
    if (this.persistenceMode === 'ephemeral' || !this.queue.idle) return false;
    const { interactions, activitySummary } = this.snapshot;
    if (interactions.length > 0 || isAtWork(this.snapshot) || this.runtime?.runsCommands) return false;
    return !activitySummary?.backgroundTasks.some(
      ({ status, activityId }) => status === 'scheduled' && this.runtime?.isActivityScheduledAndStoppable?.(activityId),
    );
  }

  ask<T>(question: (runtime: NativeRuntimeHandle) => Promise<T> | T): Promise<T> {
    return this.slot.usableLink?.ask(question) ?? Promise.reject(new ProcessGone());
  }

  /** For one that hangs or takes no message. False where no other could go on with the session. */
  doubtProcess(): boolean {
    if (this.persistenceMode === 'ephemeral') return false;
    if (!this.turnRuns) this.slot.usableLink?.doubt();
    return true;
  }

  /** Starts the first process of a new session, of which nobody hears before the session is used. */
  async prepare(caller: Caller): Promise<void> {
    await this.slot.prepare(caller);
    this.#host.lifecycle.noteActivity(this);
  }

  async inputsApplied(): Promise<void> {
    await this.#link?.heard();
  }

  /** The end of the record: its messages are answered, nothing of it is heard again, and its process stops. */
  async release(): Promise<void> {
    if (!this.released && this.started) this.#discardQueue();
    this.released = true;
    this.#end.abort();
    await this.slot.down('shutdown', () => true);
    this.#host.sessions.leave(this);
  }

  /** Whatever comes of it, the process has to stop. */
  #discardQueue(): void {
    const exit = { expected: true, exitCode: null, signal: null };
    try {
      this.#unbindPrompts();
      this.queue.handleProcessStopped({ ...exit, processState: 'stopped', keepQueued: false });
    } catch {
      reportDiagnosticCode('queue_discard_failed');
    }
  }

  // ---- What is shown ----

  publish(input: RuntimeInput): void {
    if (this.released || !this.started) return;
    this.#emit(this.#reducer.apply(input));
    for (const feature of this.#features) feature.after?.(input);
    this.#host.lifecycle.noteActivity(this);
  }

  publishSessionEvent(event: Parameters<RuntimeRecord['publishSessionEvent']>[0]): void {
    if (this.released) return;
    const revision = this.#host.revisionClock.next();
    this.#emit([{ schemaVersion: 1, revision, session: this.session, ...event }]);
  }

  repeatSnapshot(): void {
    if (!this.released && this.started) this.#emit(this.#reducer.repeatSnapshot());
  }

  setConfigurationState(state?: ConfigurationState): void {
    if (!this.released && this.started) this.#emit(this.#reducer.setConfigurationState(state));
  }

  /** Another supplier, model or effort is wanted. */
  select(selection: ExecutionSelection): void {
    this.selection = selection;
    for (const feature of this.#features) feature.routeChanged?.();
    this.publish({ type: 'execution_selection.changed', selection });
  }

  /** The running process works with another model now. */
  applyRoute(route: RouteEvidence): void {
    this.#reducer.replaceAppliedRouteEvidence(route);
    for (const feature of this.#features) feature.routeChanged?.();
  }

  report(record: Parameters<QueueRuntimePort<DispatchContext>['report']>[0]): void {
    this.#sessionHash ??= computeSessionHash(this.session.nativeSessionId);
    this.diagnostics.emit({ vendorType: this.vendorType, sessionHash: this.#sessionHash, ...record });
  }

  #emit(events: readonly UnifiedEvent[]): void {
    if (events.length === 0) return;
    this.#caused?.push(...events);
    this.#host.outlet.emit(events);
  }

  // ---- One process after the other ----

  async launch(caller?: Caller): Promise<AgentLink> {
    const isNew = this.#nativeSessionId === undefined;
    if (!this.started) return this.#launch(isNew ? 'start' : 'resume', caller);
    if (!isNew || this.vendorType !== 'claude_code' || this.#hasCompletedTurn) return this.#launch('resume', caller);
    // Claude Code keeps nothing of a new session until a moment into its first turn, and then there is nothing to resume.
    if (!this.snapshot.currentTurn) return this.#launch('start', caller);
    try {
      return await this.#launch('resume', caller);
    } catch (failure) {
      // It refuses to start a session that it has kept.
      return this.#launch('start', caller).catch(() => Promise.reject(failure as Error));
    }
  }

  async #launch(operation: RuntimeLaunchRequest['operation'], caller?: Caller): Promise<AgentLink> {
    const isOver = this.released || (this.started && this.persistenceMode === 'ephemeral');
    if (isOver) throw new SessionExecutionError('native_session_missing');
    const { executablePath, registrationId } = this.#host.sessions.launchTarget(this.vendorType);
    const { wanted } = this;
    // Claude Code is told what is switched off once it runs.
    const isClaude = this.vendorType === 'claude_code';
    const link = new AgentLink({ ...wanted, ...(isClaude && { disabledServers: new Set() }) }, this.clock);
    if (this.started && this.snapshot.configurationState !== 'restarting') this.#show('starting');
    try {
      const request = {
        ...this.#launchRequest(wanted),
        operation,
        ...(executablePath !== undefined && { executablePath }),
        ...(caller?.operationId !== undefined && { diagnosticId: caller.operationId }),
        signal: this.#end.signal,
      };
      link.operation = operation;
      link.runtime = await this.#host.runtimeFactory.start(request, link.callbacks(), caller);
      if (registrationId !== undefined) this.cliRegistrationId = registrationId;
      return link;
    } catch (failure) {
      link.end();
      this.#show('stopped');
      throw failure;
    }
  }

  async adopt(link: AgentLink, caller?: Caller): Promise<void> {
    const { runtime } = link;
    if (!this.started) await this.#host.sessions.enter(this, runtime.session);
    caller?.check();
    if (this.released) throw new SessionExecutionError('native_session_missing');
    const isFirst = !this.started;
    if (isFirst) this.#begin(runtime);
    this.#link = link;
    this.#hasIgnoredCancel = false;
    if (!isFirst) this.#noteStop('runtime.resume.completed');
    this.#emit(this.#reducer.replaceRuntimeInstance(runtime.runtimeInstanceId));
    this.#reducer.replaceAppliedRouteEvidence(runtime.appliedRouteEvidence);
    this.#unbindPrompts = this.#host.interactions.registerRuntime({
      revisionClock: this.#host.revisionClock,
      session: this.session,
      runtimeInstanceId: runtime.runtimeInstanceId,
      permission: this.permission,
      getSnapshot: () => this.getSnapshot(),
      publishInteractions: (interactions) => this.publish({ type: 'interaction.changed', interactions }),
    });
    this.#show('running');
    link.listen(this);
    for (const feature of this.#features) feature.processChanged?.();
    this.#host.configuration.processStarted(this, link);
  }

  #begin({ session, runtimeInstanceId, appliedRouteEvidence, initialContextUsage }: NativeRuntimeHandle): void {
    this.#reducer = new UnifiedEventReducer({
      session,
      runtimeInstanceId,
      permissionMode: this.permission.getModeForNextTurn(),
      persistenceMode: this.persistenceMode,
      processState: 'running',
      selection: this.selection,
      appliedRouteEvidence,
      ...(initialContextUsage && { contextUsage: initialContextUsage }),
      revisionClock: this.#host.revisionClock,
      now: () => this.clock.now(),
    });
    this.#features = this.#host.features.map((follow) => follow(this));
  }

  #launchRequest({ selection, mcp }: ProcessConfiguration): Omit<RuntimeLaunchRequest, 'operation'> {
    const nativeSessionId = this.started ? this.session.nativeSessionId : this.#nativeSessionId;
    const { supplierId, modelId, requestedReasoningEffort } = selection;
    return {
      vendorType: this.vendorType,
      ...(nativeSessionId !== undefined && { nativeSessionId }),
      persistenceMode: this.persistenceMode,
      supplierId,
      modelId,
      ...(requestedReasoningEffort !== undefined && { requestedReasoningEffort }),
      permissionMode: this.permission.getModeForNextTurn(),
      workingDirectory: this.workingDirectory,
      ...(this.projectRoot !== undefined && { projectRoot: this.projectRoot }),
      ...(mcp && { mcpServers: mcp.servers }),
    };
  }

  #show(processState: RuntimeSnapshot['processState']): void {
    if (this.started && this.snapshot.processState !== processState) {
      this.publish({ type: 'process.changed', processState });
    }
  }

  // ---- What the process says ----

  heard(input: RuntimeInput): readonly UnifiedEvent[] | Promise<readonly UnifiedEvent[]> {
    const { limitErrorEnricher } = this.#host;
    const { supplierId } = this.#link!.configuration.selection;
    if (!limitErrorEnricher.shouldEnrich(input, supplierId)) return this.#apply(input);
    // Everything that the agent says next waits for it.
    const enriched = boundedWait(limitErrorEnricher.enrich(input), ENRICHMENT_MS, { clock: this.clock });
    return enriched.catch(() => input).then((complete) => this.#apply(complete));
  }

  interactionOpened(interaction: NativeInteraction): InteractionRequest {
    if (this.released) throw new Error('runtime_expired');
    return this.#host.interactions.open(interaction);
  }

  interactionCancelled(nativeRequestId: string | number): void {
    this.#host.interactions.cancelNative(this.snapshot.runtimeInstanceId, nativeRequestId);
  }

  permissionModeConfirmed(permissionMode: PermissionMode): void {
    if (permissionMode === this.permission.getModeForNextTurn()) this.permission.confirmNextTurnMode(permissionMode);
  }

  composerEvent(event: NativeComposerEvent): void {
    for (const feature of this.#features) feature.composerEvent?.(event);
  }

  titleSettled(settlement: NativeTitleSettlement): void {
    for (const feature of this.#features) feature.titleSettled?.(settlement);
  }

  stopping(intent: StopIntent): void {
    this.#noteStop(this.#hasIgnoredCancel ? CANCEL_IGNORED : stopSources[intent], intent);
    this.#show('stopping');
  }

  survived(): void {
    const source = failedStopSources[this.#stopReason?.source ?? ''];
    if (source) this.#noteStop(source);
    this.#show('running');
  }

  #noteStop(source: string, intent?: StopIntent): void {
    const former = this.#stopReason;
    this.#stopReason = intent && { intent, source };
    this.report({
      level: 'info',
      event: 'runtime.stop_intent.changed',
      runtimeInstanceId: this.#link!.runtime.runtimeInstanceId,
      intent: intent ?? null,
      source,
      previousIntent: former?.intent ?? null,
      previousSource: former?.source ?? null,
    });
  }

  ended(exit: ProcessExit): void {
    const stopIntent = this.#link?.stopIntent;
    const expected = exit.expected || stopIntent !== undefined;
    const processState = stopIntent === 'sleep' ? 'sleeping' : 'stopped';
    const keepQueued = this.#keepsQueued;
    const { runtimeInstanceId, currentTurn } = this.snapshot;
    this.report({
      level: expected ? 'info' : 'error',
      event: 'process.exit.handled',
      runtimeInstanceId,
      expected,
      exitCode: exit.exitCode,
      signal: exit.signal,
      processState,
      processStopIntent: stopIntent ?? null,
      processStopIntentSource: this.#stopReason?.source ?? null,
      preservePendingInputs: keepQueued,
      currentTurnId: currentTurn?.turnId,
      currentTurnStatus: currentTurn?.status,
      queueLength: this.queue.length,
    });
    this.#unbindPrompts();
    const error = this.#link?.bridgeLost ? bridgeExitError(this.session) : exit.error;
    this.queue.handleProcessStopped({ ...exit, expected, processState, keepQueued, ...(error && { error }) });
    for (const feature of this.#features) feature.processChanged?.();
  }

  #apply(input: RuntimeInput): readonly UnifiedEvent[] {
    const caused: UnifiedEvent[] = (this.#caused = []);
    try {
      this.#take(input);
    } finally {
      this.#caused = undefined;
    }
    return caused;
  }

  #take(input: RuntimeInput): void {
    if (input.type === 'title.changed') {
      return this.publishSessionEvent({ type: 'title.changed', title: input.title, titleSource: 'native' });
    }
    // The agent complains about something that came out of turn. It would show as its end, but it runs all the same.
    if (input.type === 'runtime.error' && !(this.turnRuns && input.turnId === this.snapshot.currentTurn?.turnId))
      return;
    let entering: RuntimeInput | undefined = input;
    for (const feature of this.#features) {
      if (entering && feature.before) entering = feature.before(entering);
    }
    if (entering) this.queue.applyRuntimeInput(entering, this.#keepsQueued);
    if (input.type !== 'turn.completed') return;
    this.#hasCompletedTurn ||= input.status === 'completed';
    this.#host.configuration.catchUp(this);
  }

  /** A stop that the host made costs waiting messages only together with a turn that the user cancelled. */
  get #keepsQueued(): boolean {
    const stopIntent = this.#link?.stopIntent;
    return stopIntent !== undefined && (stopIntent !== 'shutdown' || !this.turnRuns);
  }

  // ---- What the queue needs ----

  async beforeDispatch(
    message: QueuedMessage<DispatchContext>,
  ): ReturnType<QueueRuntimePort<DispatchContext>['beforeDispatch']> {
    const failing = (failure: unknown) => () => Promise.reject(failure as Error);
    const { messages, configuration } = this.#host;
    const handOver = await messages.prepare(this, message).catch(failing);
    if ((await configuration.apply(this)) !== 'applied') return undefined;
    // Last of all: a start takes seconds, in which the user may allow the agent less.
    return messages.followAccountMode(this).then(() => handOver, failing);
  }

  interrupt(turnId: string): Promise<unknown> {
    return this.ask((runtime) => runtime.interrupt({ session: this.session, turnId }));
  }

  stopRuntimeAfterCancel(turnId: string): Promise<void> {
    const goesOn = (): boolean =>
      (this.#hasIgnoredCancel = this.turnRuns && this.snapshot.currentTurn?.turnId === turnId);
    return this.slot.down('shutdown', goesOn, STOP_AFTER_CANCEL_MS);
  }

  discardAcceptanceUnknown(operationId: string): void {
    this.runtime?.discardAcceptanceUnknown({ session: this.session, operationId });
  }
}
