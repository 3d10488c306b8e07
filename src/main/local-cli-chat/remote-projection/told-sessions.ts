import type {
  RemoteContentItem,
  RemoteEvent,
  RemoteRuntimeSnapshot,
  RemoteTurn,
} from '#shared-types/local-cli-chat/remote-runtime.ts';
import { sha256Base64Url } from '../../kit/hash.ts';

interface Told {
  readonly state: string;
  /** By turn and item, what was told of it last. */
  readonly items: Map<string, string>;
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
  isNews(event: RemoteEvent): boolean {
    if (!('runtimeInstanceId' in event)) return true;
    const key = `${event.session.nativeSessionId}\0${event.runtimeInstanceId}`;
    const told = this.#told.get(key);
    if (event.type === 'item.started' || event.type === 'item.completed') {
      told?.items.set(keyOf(event.item), fingerprintOf(event.item, event.type === 'item.started'));
    }
    if (event.type !== 'runtime.snapshot.changed') return true;
    const next = toldBy(event.snapshot);
    this.#told.set(key, next);
    return told?.state !== next.state || !isSame(told.items, next.items);
  }
}

function toldBy({ currentTurn, subagentTurns, ...state }: RemoteRuntimeSnapshot): Told {
  const turns = [currentTurn, ...(subagentTurns ?? []).map(({ turn }) => turn)].filter((turn) => turn !== undefined);
  const items = turns.flatMap((turn) =>
    turn.items.map((item) => [keyOf(item), fingerprintOf(item, turn.status === 'running')] as const),
  );
  return { state: JSON.stringify([state, turns.map(withoutItems)]), items: new Map(items) };
}

/** The figures of a running turn change all the time; its end tells them. */
function withoutItems({ items: _, durationMs, usage, ...turn }: RemoteTurn): object {
  return turn.status === 'running' ? turn : { ...turn, durationMs, usage };
}

const keyOf = ({ turnId, itemId }: RemoteContentItem): string => `${turnId}\0${itemId}`;

/** Text that grows is told piece by piece. */
function fingerprintOf(item: RemoteContentItem, isTurnRunning: boolean): string {
  const isGrowing = isTurnRunning && item.status === 'running';
  const grows = ['parts', 'summaries', 'text', 'outputSummary'];
  return sha256Base64Url(JSON.stringify(item, (key, value) => (isGrowing && grows.includes(key) ? undefined : value)));
}

function isSame(told: ReadonlyMap<string, string>, next: ReadonlyMap<string, string>): boolean {
  const before = [...told];
  return (
    before.length === next.size &&
    [...next].every(([key, item], place) => before[place]![0] === key && before[place]![1] === item)
  );
}
