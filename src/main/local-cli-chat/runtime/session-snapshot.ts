import { defineCodec, mended } from '#shared-types/codec.ts';
import { type RuntimeSnapshot, runtimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { GrowingTurn, type Members, setMembers } from './growing-turn.ts';

const snapshotCodec = defineCodec(runtimeSnapshot);

type Surroundings = Omit<RuntimeSnapshot, 'currentTurn' | 'subagentTurns'>;

/** The snapshot of a session while its events are folded in. Publishing it costs what has changed since the last time. */
export class SessionSnapshot {
  /** As it is now: to be read. */
  readonly state: RuntimeSnapshot;
  /** Set by every change; whoever publishes the snapshot resets it. */
  changed = false;
  currentTurn: GrowingTurn | undefined;
  readonly subagentTurns = new Map<string, GrowingTurn>();
  #checked: Surroundings | undefined;

  constructor(initial: Surroundings) {
    this.state = { ...initial };
  }

  set(members: Members<Surroundings>): void {
    if (!setMembers<Surroundings>(this.state, members)) return;
    this.changed = true;
    this.#checked = undefined;
  }

  replaceTurn(turn: UnifiedTurn): GrowingTurn {
    this.currentTurn = new GrowingTurn(turn);
    this.state.currentTurn = this.currentTurn.turn;
    this.changed = true;
    return this.currentTurn;
  }

  addSubagentTurn(activityId: string, turnId: string): GrowingTurn {
    const added = new GrowingTurn({ turnId, status: 'running', itemsView: 'full', items: [] });
    this.subagentTurns.set(activityId, added);
    this.state.subagentTurns = [...(this.state.subagentTurns ?? []), { activityId, turn: added.turn }];
    this.changed = true;
    return added;
  }

  forgetSubagentTurns(): void {
    this.subagentTurns.clear();
    delete this.state.subagentTurns;
  }

  /** As the pages accept it. What was answered never changes. */
  publish(): RuntimeSnapshot {
    const { currentTurn, subagentTurns, ...surroundings } = this.state;
    this.#checked ??= mended(snapshotCodec, surroundings) ?? surroundings;
    const published: RuntimeSnapshot = { ...this.#checked };
    if (currentTurn) published.currentTurn = this.currentTurn!.publish();
    if (subagentTurns) {
      published.subagentTurns = [...this.subagentTurns].map(([activityId, turn]) => ({
        activityId,
        turn: turn.publish(),
      }));
    }
    return published;
  }
}
