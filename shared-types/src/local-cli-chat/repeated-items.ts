import type { UnifiedEvent } from './events.ts';
import { sessionHostKey } from './session.ts';
import type { ProcessState, RuntimeSnapshot } from './snapshots.ts';
import type { UnifiedContentItem, UnifiedTurn } from './turns.ts';

type Items = readonly UnifiedContentItem[];

/** How many items a turn has, and the places of those that are given. */
interface GivenItems {
  length: number;
  places: number[];
}

/** With an event, what it takes to put its left out items back. */
export type ShortenedEvent = [event: UnifiedEvent, given?: GivenItems[]];

/**
 * Every change of a session tells its whole running turn. The line to the page carries only those of the items that are
 * not as they were the last time: each end has a memory of its own, and all events pass both in the same order.
 */
export class RepeatedItems {
  /** Of each session the items of its turns. */
  readonly #last = new Map<string, Items[]>();

  leaveOut(event: UnifiedEvent): ShortenedEvent {
    if (event.type !== 'runtime.snapshot.changed') return [event];
    const given: GivenItems[] = [];
    const snapshot = this.#replace(event.snapshot, (items, last) => {
      const places = changedPlaces(items, last);
      given.push({ length: items.length, places });
      return { carried: places.map((place) => items[place]!), whole: items };
    });
    return [{ ...event, snapshot }, given];
  }

  putBack([event, given]: ShortenedEvent): UnifiedEvent {
    if (event.type !== 'runtime.snapshot.changed' || !given) return event;
    const turns = given.values();
    const snapshot = this.#replace(event.snapshot, (items, last) => {
      const { length, places } = turns.next().value!;
      const whole = last.slice(0, length);
      for (const [index, place] of places.entries()) whole[place] = items[index]!;
      return { carried: whole, whole };
    });
    return { ...event, snapshot };
  }

  forget(): void {
    this.#last.clear();
  }

  #replace(
    snapshot: RuntimeSnapshot,
    change: (items: Items, last: Items) => { carried: UnifiedContentItem[]; whole: Items },
  ): RuntimeSnapshot {
    const key = sessionHostKey(snapshot.session);
    const last = this.#last.get(key) ?? [];
    const next: Items[] = [];
    const changed = (turn: UnifiedTurn): UnifiedTurn => {
      const { carried, whole } = change(turn.items, last[next.length] ?? []);
      next.push(whole);
      return { ...turn, items: carried };
    };
    const { currentTurn, subagentTurns } = snapshot;
    // Hardly anything comes of a session whose agent has ended, and it may have been deleted.
    if (hasEnded[snapshot.processState]) this.#last.delete(key);
    else this.#last.set(key, next);
    return {
      ...snapshot,
      ...(currentTurn && { currentTurn: changed(currentTurn) }),
      ...(subagentTurns && {
        subagentTurns: subagentTurns.map(({ activityId, turn }) => ({ activityId, turn: changed(turn) })),
      }),
    };
  }
}

const hasEnded: Partial<Record<ProcessState, true>> = { sleeping: true, stopped: true };

function changedPlaces(items: Items, last: Items): number[] {
  const places: number[] = [];
  for (let place = 0; place < items.length; place++) if (items[place] !== last[place]) places.push(place);
  return places;
}
