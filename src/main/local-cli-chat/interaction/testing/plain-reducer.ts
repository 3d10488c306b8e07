import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { ConfigurationState, RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import type { RevisionClock, SessionReducer, SessionReducerOptions } from '../ports.ts';
import { idleSnapshot } from './fake-record.ts';

/** Folds only what decides about messages and processes. */
export class PlainReducer implements SessionReducer {
  snapshot: RuntimeSnapshot;
  readonly #clock: RevisionClock;
  readonly #endedTurns = new Set<string>();
  #sequence = 0;

  constructor({ revisionClock, now: _now, ...state }: SessionReducerOptions) {
    this.#clock = revisionClock;
    this.snapshot = { ...idleSnapshot, ...state };
  }

  getSnapshot(): RuntimeSnapshot {
    return structuredClone(this.snapshot);
  }

  apply(input: RuntimeInput): UnifiedEvent[] {
    const before = this.snapshot;
    this.#fold(input);
    const events = publicTypes.has(input.type) ? [this.#stamped(input as unknown as UnifiedEvent)] : [];
    return input.type === 'item.delta' || this.snapshot === before ? events : [...events, this.#snapshotEvent()];
  }

  setConfigurationState(configurationState?: ConfigurationState): UnifiedEvent[] {
    if (this.snapshot.configurationState === configurationState) return [];
    this.snapshot = { ...this.snapshot, configurationState };
    return [this.#snapshotEvent()];
  }

  replaceAppliedRouteEvidence(appliedRouteEvidence: RouteEvidence): void {
    this.snapshot = { ...this.snapshot, appliedRouteEvidence };
  }

  replaceRuntimeInstance(runtimeInstanceId: string): UnifiedEvent[] {
    if (this.snapshot.runtimeInstanceId === runtimeInstanceId) return [];
    this.snapshot = { ...this.snapshot, runtimeInstanceId };
    return this.apply({ type: 'process.changed', processState: 'running' });
  }

  #fold(input: RuntimeInput): void {
    const { currentTurn } = this.snapshot;
    switch (input.type) {
      case 'turn.started':
        return this.#set({ currentTurn: input.turn, processState: 'running' });
      case 'item.started':
        return this.#set({ currentTurn: { ...currentTurn!, items: [...currentTurn!.items, input.item] } });
      case 'item.delta': {
        const part = currentTurn?.items.find(({ itemId }) => itemId === input.itemId);
        if (part?.type === 'plan') part.text += input.delta.text;
        return;
      }
      case 'turn.completed':
        this.#endedTurns.add(input.turnId);
        return this.#set({ currentTurn: { ...currentTurn!, status: input.status } });
      case 'input.accepted': {
        if (currentTurn?.turnId === input.turnId || this.#endedTurns.has(input.turnId)) return;
        return this.#set({ currentTurn: bareTurn(input.turnId), processState: 'running' });
      }
      case 'queue.changed':
        return this.#set({ queueState: input.queueState, queuePausedReason: input.reason, queue: input.queue });
      case 'process.changed':
        return this.#set({ processState: input.processState });
      case 'runtime.error':
        return currentTurn?.status === 'running' ? undefined : this.#set({ processState: 'stopped' });
      case 'execution_selection.changed':
        return this.#set({ selection: input.selection });
      case 'sendability.changed':
        return this.#set({ sendability: input.sendability });
      case 'interaction.changed':
        return this.#set({ interactions: input.interactions });
      case 'permission.changed':
        return this.#set({ permissionMode: input.permissionMode });
    }
  }

  #set(change: Partial<RuntimeSnapshot>): void {
    this.snapshot = { ...this.snapshot, ...change };
  }

  #snapshotEvent(): UnifiedEvent {
    return this.#stamped({ type: 'runtime.snapshot.changed', snapshot: this.getSnapshot() } as UnifiedEvent);
  }

  #stamped(event: UnifiedEvent): UnifiedEvent {
    const { session, runtimeInstanceId } = this.snapshot;
    const revision = this.#clock.next();
    const sequence = ++this.#sequence;
    return { ...event, schemaVersion: 1, revision, session, runtimeInstanceId, sequence } as UnifiedEvent;
  }
}

const publicTypes: ReadonlySet<string> = new Set([
  'turn.started',
  'item.started',
  'item.delta',
  'turn.completed',
  'input.accepted',
  'input.settled',
  'queue.changed',
  'interaction.changed',
  'execution_selection.changed',
  'permission.changed',
]);

export const bareTurn = (turnId: string): UnifiedTurn => ({
  turnId,
  status: 'running',
  itemsView: 'full',
  items: [],
});
