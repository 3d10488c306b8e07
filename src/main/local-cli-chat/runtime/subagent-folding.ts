import { isDeepStrictEqual } from 'node:util';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { settleExecutionItem } from '../adapters/unified/execution-items.ts';
import { publishableItem } from '../adapters/unified/publishable-item.ts';
import type { RuntimeInputOf } from '../adapters/unified/runtime-inputs.ts';
import type { GrowingTurn } from './growing-turn.ts';
import type { SessionSnapshot } from './session-snapshot.ts';

type EndStatus = Exclude<UnifiedTurn['status'], 'running'>;

/** Builds one turn for each subagent. The summary of the session's activity tells how they end. */
export class SubagentFolding {
  readonly #snapshot: SessionSnapshot;

  constructor(snapshot: SessionSnapshot) {
    this.#snapshot = snapshot;
  }

  addItems({ activityId, turnId, items }: RuntimeInputOf<'subagent.items'>): void {
    const turn = this.#snapshot.subagentTurns.get(activityId) ?? this.#snapshot.addSubagentTurn(activityId, turnId);
    for (const item of items.map(publishableItem)) {
      if (isDeepStrictEqual(turn.find(item.itemId), item)) continue;
      turn.put(item);
      this.#snapshot.changed = true;
    }
    this.follow();
  }

  /** Brings the turns in line with the summary. */
  follow(): void {
    for (const { activityId, status, ...entry } of this.#snapshot.state.activitySummary?.subagents ?? []) {
      const turn = this.#snapshot.subagentTurns.get(activityId);
      if (!turn) continue;
      const { startedAt, completedAt, durationMs, usage } = { ...turn.turn, ...entry };
      if (turn.set({ startedAt, completedAt, durationMs, usage })) this.#snapshot.changed = true;
      if (status === 'scheduled' || status === 'running') continue;
      this.#settle(turn, status === 'interrupted' ? 'cancelled' : status);
    }
  }

  /** The process has ended, and all of them with it. */
  interrupt(): void {
    for (const turn of this.#snapshot.subagentTurns.values()) if (turn.isRunning) this.#settle(turn, 'interrupted');
  }

  #settle(turn: GrowingTurn, status: EndStatus): void {
    if (turn.isRunning && turn.set({ status })) this.#snapshot.changed = true;
    const { status: ended } = turn.turn;
    const itemStatus = ended === 'completed' || ended === 'failed' ? ended : 'cancelled';
    for (const item of turn.runningExecutionItems) {
      turn.put(settleExecutionItem(item, itemStatus, 'protocol'));
      this.#snapshot.changed = true;
    }
  }
}
