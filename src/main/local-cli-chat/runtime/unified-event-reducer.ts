import { mended } from '#shared-types/codec.ts';
import { type UnifiedEvent, unifiedEventCodec } from '#shared-types/local-cli-chat/events.ts';
import type { PermissionMode, PersistenceMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  ConfigurationState,
  ExecutionSelection,
  ExecutionState,
  PresentationState,
  RuntimeSnapshot,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { emptyContextUsage, reduceContextUsage } from '../adapters/unified/context-usage.ts';
import { limitPublicText } from '../adapters/unified/public-text-budget.ts';
import type { ContextUsageChange, RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import type { RevisionClock } from '../contract/ports.ts';
import { SessionSnapshot } from './session-snapshot.ts';
import { SubagentFolding } from './subagent-folding.ts';
import { type RuntimeNews, TurnFolding } from './turn-folding.ts';

export interface SessionReducerOptions {
  session: SessionRef;
  runtimeInstanceId: string;
  permissionMode: PermissionMode;
  persistenceMode: PersistenceMode;
  processState: RuntimeSnapshot['processState'];
  selection: ExecutionSelection;
  appliedRouteEvidence: RouteEvidence;
  contextUsage?: RuntimeSnapshot['contextUsage'];
  revisionClock: RevisionClock;
  now: () => number;
}

/**
 * Folds what happens in a session into its snapshot, and numbers what the pages get to know of it. Whatever it has
 * answered stays as it was: unchanged parts are shared, not copied, so an event costs the same in a long conversation.
 */
export class UnifiedEventReducer {
  readonly #snapshot: SessionSnapshot;
  readonly #turns: TurnFolding;
  readonly #subagents: SubagentFolding;
  readonly #clock: RevisionClock;
  /** Counts anew for each process. */
  #sequence = 0;

  constructor({ revisionClock, now, contextUsage, ...initial }: SessionReducerOptions) {
    const isClaude = initial.session.vendorType === 'claude_code';
    this.#clock = revisionClock;
    this.#snapshot = new SessionSnapshot({
      ...initial,
      executionState: 'idle',
      presentationState: 'completed',
      queueState: 'running',
      queue: [],
      interactions: [],
      backgroundTasks: [],
      sendability: { canSend: true },
      ...(isClaude && { contextUsage: contextUsage ?? emptyContextUsage() }),
    });
    this.#turns = new TurnFolding(this.#snapshot, now);
    this.#subagents = new SubagentFolding(this.#snapshot);
  }

  /** The state itself, not a copy: read it, neither keep nor change it. */
  get snapshot(): Readonly<RuntimeSnapshot> {
    return this.#snapshot.state;
  }

  getSnapshot(): RuntimeSnapshot {
    return this.#snapshot.publish();
  }

  /** An "input.accepted" for a turn that has already ended does not start it again: the agent may be faster than its answer. */
  apply(input: RuntimeInput): UnifiedEvent[] {
    const { executionState, presentationState } = this.snapshot;
    this.#snapshot.changed = false;
    const news = this.#fold(limitPublicText(input));
    this.#refreshDerivedState();
    const looksAlike =
      this.snapshot.executionState === executionState && this.snapshot.presentationState === presentationState;
    const isOnlyText = input.type === 'item.delta' && news.length === 1 && looksAlike;
    return [...news.flatMap((piece) => this.#stamped(piece)), ...(isOnlyText ? [] : this.#snapshotEvents())];
  }

  setConfigurationState(configurationState?: ConfigurationState): UnifiedEvent[] {
    this.#snapshot.changed = false;
    this.#snapshot.set({ configurationState });
    return this.#snapshotEvents();
  }

  /** For those who could not see the session before. */
  repeatSnapshot(): UnifiedEvent[] {
    this.#snapshot.changed = true;
    return this.#snapshotEvents();
  }

  /** Shows with the next change. */
  replaceAppliedRouteEvidence(evidence: RouteEvidence): void {
    const { appliedRouteEvidence: applied } = this.snapshot;
    const decisive = ['vendorType', 'supplierId', 'canonicalModelId', 'maximumContextWindowTokens'] as const;
    if (decisive.some((member) => applied?.[member] !== evidence[member])) {
      this.#changeContextUsage({ kind: 'stale', reason: 'route_changed' });
    }
    this.#snapshot.set({ appliedRouteEvidence: { ...evidence } });
  }

  replaceRuntimeInstance(runtimeInstanceId: string): UnifiedEvent[] {
    if (runtimeInstanceId === this.snapshot.runtimeInstanceId) return [];
    this.#sequence = 0;
    this.#snapshot.set({ runtimeInstanceId, backgroundTasks: [], activitySummary: undefined });
    this.#snapshot.forgetSubagentTurns();
    this.#turns.forgetSubmitted();
    this.#changeContextUsage({ kind: 'stale', reason: 'runtime_replaced' });
    return this.apply({ type: 'process.changed', processState: 'running' });
  }

  #fold(input: RuntimeInput): RuntimeNews[] {
    const snapshot = this.#snapshot;
    const turns = this.#turns;
    switch (input.type) {
      // ---- The conversation ----
      case 'turn.started':
        return turns.start(input);
      case 'turn.evidence':
        turns.addEvidence(input);
        return [];
      case 'turn.completed':
        return turns.complete(input);
      case 'item.started':
      case 'item.completed':
        return turns.addItem(input);
      case 'item.delta':
        return turns.addText(input);
      case 'input.accepted':
        return turns.accept(input);
      case 'input.settled':
        return turns.settle(input);
      case 'runtime.error': {
        const { turnId, error } = input;
        if (turnId !== undefined && turns.isRunning(turnId)) return turns.fail(turnId, error);
        if (error.code === 'vendor_unavailable') snapshot.set({ processState: 'stopped' });
        return [];
      }
      case 'turn.stopping.changed':
        if (turns.isRunning(input.turnId)) turns.stopRequested = input.stopping;
        return [];

      // ---- What goes on beside it ----
      case 'subagent.items':
        this.#subagents.addItems(input);
        return [];
      case 'session_activity.changed':
        snapshot.set({ activitySummary: input.summary });
        this.#subagents.follow();
        return [input];
      case 'background_tasks.changed':
        snapshot.set({ backgroundTasks: input.tasks });
        return [];
      case 'context.usage.changed':
        this.#changeContextUsage(input.change);
        return [];

      // ---- The session ----
      case 'queue.changed': {
        const { queueState, queue, reason } = input;
        snapshot.set({ queueState, queue, queuePausedReason: queueState === 'paused' ? reason : undefined });
        return [input];
      }
      case 'input.acceptance_unknown':
        snapshot.set({ queueState: 'paused', queuePausedReason: 'acceptance_unknown' });
        return [input];
      case 'interaction.changed':
        snapshot.set({ interactions: input.interactions });
        return [input];
      case 'execution_selection.changed':
        snapshot.set({ selection: input.selection });
        return [{ type: input.type, selection: input.selection }];
      case 'permission.changed':
        snapshot.set({ permissionMode: input.permissionMode });
        return [input];
      case 'sendability.changed':
        snapshot.set({ sendability: input.sendability });
        return [];
      case 'process.changed':
        snapshot.set({ processState: input.processState });
        if (input.processState === 'stopped' || input.processState === 'sleeping') {
          this.#changeContextUsage({ kind: 'stale', reason: 'runtime_replaced' });
          this.#subagents.interrupt();
        }
        return [];
      case 'title.changed':
        return [];
    }
  }

  #changeContextUsage(change: ContextUsageChange): void {
    const { contextUsage } = this.snapshot;
    if (contextUsage) this.#snapshot.set({ contextUsage: reduceContextUsage(contextUsage, change) });
  }

  #refreshDerivedState(): void {
    const { interactions, currentTurn } = this.snapshot;
    const inTurn: ExecutionState = currentTurn?.status === 'running' ? 'running' : 'idle';
    this.#snapshot.set({
      executionState: interactions.length > 0 ? 'waiting_interaction' : inTurn,
      presentationState: this.#presentationState(),
    });
  }

  #presentationState(): PresentationState {
    const { processState, interactions, currentTurn, queueState, queue } = this.snapshot;
    if (this.#turns.stopRequested || processState === 'stopping') return 'stopping';
    if (interactions.length > 0) return 'waiting_interaction';
    if (currentTurn?.status === 'running') return this.#turns.hasVisibleResponse ? 'running' : 'waiting_response';
    if (currentTurn && currentTurn.status !== 'completed') return currentTurn.status;
    if (queueState === 'paused') return 'queue_paused';
    const waits = queue.some(({ admission, state }) => admission === 'queued_behind_turn' && state === 'queued');
    return waits ? 'queued' : 'completed';
  }

  #snapshotEvents(): UnifiedEvent[] {
    if (!this.#snapshot.changed) return [];
    const { session, runtimeInstanceId } = this.snapshot;
    const snapshot = this.#snapshot.publish();
    const stamp = { schemaVersion: 1, revision: this.#clock.next(), sequence: ++this.#sequence } as const;
    return [{ type: 'runtime.snapshot.changed', snapshot, session, runtimeInstanceId, ...stamp }];
  }

  /** The pages look for a revision that is missing, so news that they would refuse does not get one. */
  #stamped(news: RuntimeNews): UnifiedEvent[] {
    const { session, runtimeInstanceId } = this.snapshot;
    const event = { ...news, session, runtimeInstanceId, schemaVersion: 1, revision: 0, sequence: 0 };
    const checked = mended(unifiedEventCodec, event);
    return checked ? [{ ...checked, revision: this.#clock.next(), sequence: ++this.#sequence } as UnifiedEvent] : [];
  }
}
