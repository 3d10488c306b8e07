/** What somebody knows of one session who has heard nothing but its events. */
import { isDeepStrictEqual } from 'node:util';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';

type RuntimeEvent = Extract<UnifiedEvent, { sequence: number }>;
type Turn = Pick<UnifiedTurn, 'turnId' | 'status' | 'items'>;
/** With the reason of its end. */
type ToldTurn = Turn & { reason: string | undefined };

export class ListeningPage {
  /** The latest snapshot, with the text that has come since. */
  #shown: RuntimeSnapshot | undefined;
  /** Of the first snapshot and the single events alone: later snapshots only bear it out. */
  #built: ReturnType<typeof toldByEvents> | undefined;
  readonly #endedTurnIds = new Set<string>();
  #last: RuntimeEvent | undefined;

  /** Answers the rule that the event breaks, if it breaks one. */
  hear(event: RuntimeEvent): string | undefined {
    const before = this.#last?.runtimeInstanceId === event.runtimeInstanceId ? this.#last.sequence : 0;
    this.#last = event;
    if (event.sequence !== before + 1) return 'the events of a process have a gap';
    if (event.type === 'runtime.snapshot.changed') {
      this.#shown = event.snapshot;
      this.#built ??= toldByEvents(event.snapshot);
      return isDeepStrictEqual(this.#built, toldByEvents(event.snapshot)) ? undefined : 'events and snapshot disagree';
    }
    if (event.type === 'item.delta' && this.#shown?.currentTurn) {
      this.#shown = { ...this.#shown, currentTurn: withText(this.#shown.currentTurn, event) };
    }
    this.#fold(event);
  }

  /** The marks of the process itself come with the next change. */
  shows(snapshot: RuntimeSnapshot): boolean {
    const { appliedRouteEvidence, runtimeInstanceId } = snapshot;
    return isDeepStrictEqual({ ...(this.#shown ?? snapshot), appliedRouteEvidence, runtimeInstanceId }, snapshot);
  }

  #fold(event: RuntimeEvent): void {
    const built = this.#built;
    if (!built) return;
    const { turn } = built;
    if (event.type === 'queue.changed') {
      Object.assign(built, { queue: event.queue, queueState: event.queueState, queuePausedReason: event.reason });
    }
    if (event.type === 'input.accepted' || event.type === 'input.settled') {
      built.queue = built.queue.filter(({ operationId }) => operationId !== event.operationId);
    }
    if (event.type === 'interaction.changed') built.interactions = event.interactions;
    if (event.type === 'execution_selection.changed') built.selection = event.selection;
    if (event.type === 'permission.changed') built.permissionMode = event.permissionMode;

    if (event.type === 'turn.started') built.turn = toldOfTurn(event.turn);
    if (event.type === 'input.accepted' && turn?.turnId !== event.turnId && !this.#endedTurnIds.has(event.turnId)) {
      built.turn = { turnId: event.turnId, status: 'running', items: [], reason: undefined };
    }
    if (event.type === 'input.settled' && turn?.status !== 'running') {
      const reason = event.error?.code;
      // The last words of an agent that has died stay.
      const wasCutOff = turn?.status === 'interrupted' && reason !== undefined && turn.reason === reason;
      if (!wasCutOff) built.turn = { turnId: `input:${event.operationId}`, status: event.status, items: [], reason };
    }
    if (!turn) return;
    if (event.type === 'item.started') built.turn = { ...turn, items: [...turn.items, event.item] };
    if (event.type === 'item.delta') built.turn = withText(turn, event);
    if (event.type === 'turn.completed') {
      built.turn = { ...turn, status: event.status, reason: event.error?.code };
      this.#endedTurnIds.add(event.turnId);
    }
  }
}

function toldByEvents(snapshot: RuntimeSnapshot) {
  const { queue, queueState, queuePausedReason, interactions, selection, permissionMode, currentTurn } = snapshot;
  const turn = currentTurn && toldOfTurn(currentTurn);
  return { queue, queueState, queuePausedReason, interactions, selection, permissionMode, turn };
}

/** The user's own message has no event. */
const toldOfTurn = ({ turnId, status, items, error }: UnifiedTurn): ToldTurn => ({
  turnId,
  status,
  items: items.filter(({ type }) => type !== 'user_message'),
  reason: error?.code,
});

function withText<T extends Turn>(turn: T, { itemId, delta }: Extract<RuntimeEvent, { type: 'item.delta' }>): T {
  const grow = (item: UnifiedContentItem): UnifiedContentItem =>
    item.itemId === itemId && item.type === 'plan' ? { ...item, text: item.text + delta.text } : item;
  return { ...turn, items: turn.items.map(grow) };
}
