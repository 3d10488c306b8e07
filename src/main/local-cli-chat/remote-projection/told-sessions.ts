import { isDeepStrictEqual } from 'node:util';
import { sessionHostKey } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { PublicEvent } from '../ipc/public-events.ts';

interface Told {
  readonly state: string;
  /** Of the running turns, as they were in the last snapshot. Those that have not changed since are the same objects. */
  readonly items: readonly UnifiedContentItem[];
  /** What has been told of single items since. */
  readonly since: Map<string, UnifiedContentItem>;
}

/**
 * What a browser knows of the running sessions. Every change of one is followed by its whole state, which grows with the
 * turn; mostly the events before it have told everything already.
 */
export class ToldSessions {
  readonly #told = new Map<string, Told>();

  forget(): void {
    this.#told.clear();
  }

  /** Whether the browser learns something from this event. */
  isNews(event: PublicEvent): boolean {
    if (!('runtimeInstanceId' in event)) return true;
    const key = `${sessionHostKey(event.session)}\0${event.runtimeInstanceId}`;
    const told = this.#told.get(key);
    if (event.type === 'item.started' || event.type === 'item.completed')
      told?.since.set(keyOf(event.item), event.item);
    if (event.type !== 'runtime.snapshot.changed') return true;

    const { state, items } = partsOf(event.snapshot);
    const isKnown = (item: UnifiedContentItem, place: number): boolean => {
      if (item === told?.items[place]) return true;
      const latest = told?.since.get(keyOf(item));
      return latest !== undefined && isDeepStrictEqual(withoutGrowth(latest), withoutGrowth(item));
    };
    const isNews = told?.state !== state || items.length < told.items.length || !items.every(isKnown);
    this.#told.set(key, { state, items, since: new Map() });
    return isNews;
  }
}

function partsOf({ currentTurn, subagentTurns = [], contextUsage: _, ...state }: RuntimeSnapshot) {
  const turns = subagentTurns.map(({ turn }) => turn);
  if (currentTurn) turns.unshift(currentTurn);
  return { state: JSON.stringify([state, turns.map(withoutItems)]), items: turns.flatMap(({ items }) => items) };
}

/** The figures of a running turn change all the time; its end tells them. */
function withoutItems({ items: _, durationMs, usage, ...turn }: UnifiedTurn): object {
  return turn.status === 'running' ? turn : { ...turn, durationMs, usage };
}

const keyOf = ({ turnId, itemId }: UnifiedContentItem): string => `${turnId}\0${itemId}`;

const growing = new Set(['parts', 'summaries', 'text', 'outputSummary']);

/** The text of a running item is told piece by piece. */
const withoutGrowth = (item: UnifiedContentItem): object =>
  item.status === 'running' ? Object.fromEntries(Object.entries(item).filter(([key]) => !growing.has(key))) : item;
