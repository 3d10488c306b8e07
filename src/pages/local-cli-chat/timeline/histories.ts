/** The histories of all sessions of the page; only those used last keep their stored turns. */
import type { SessionHistory, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from '../bridge-calls.ts';
import { sessionKeyOf, toSessionRef, type SessionKey } from '../keys.ts';
import { HistoryMemoryCache } from './history-memory-cache.ts';
import { createHistory, type History } from './history.ts';

/**
 * The bridge and the page's say in the matter are handed in; `loaded` here is told of full
 * readings only, not of earlier turns fetched later.
 */
export interface HistoriesPorts {
  readonly calls: BridgeCalls;
  loaded(history: SessionHistory): void;
  isOnScreen(session: SessionRef): boolean;
}

export function createHistories({ calls, loaded, isOnScreen }: HistoriesPorts) {
  const bySession = new Map<SessionKey, History>();
  const memory = new HistoryMemoryCache();

  // The same key gives the same History until `forget`, so all who ask share its refs.
  function of(session: SessionRef): History {
    const key = sessionKeyOf(session);
    const known = bySession.get(key);
    if (known) return known;
    const history = createHistory({
      session: toSessionRef(session),
      listMessages: (part) =>
        calls.plain((api) => api.listMessages({ session: toSessionRef(session), itemsView: 'full', ...part })),
      loaded(stored) {
        // Recorded before pruning, so that the newest history is the last candidate to go.
        memory.record(key, stored);
        prune();
        loaded(stored);
      },
      extended(earlier) {
        memory.extend(key, earlier);
        prune();
      },
    });
    bySession.set(key, history);
    return history;
  }

  function prune(): void {
    const mustStay = (key: SessionKey): boolean => {
      const { session, seen, loading, isAwaited } = bySession.get(key)!;
      // Any one of these keeps the stored turns, even if the limits stay exceeded.
      return isOnScreen(session) || seen.value.turns.length > 0 || loading.value || isAwaited();
    };
    // The cache has dropped these keys already. The History itself stays in `bySession`, emptied
    // and outdated, so the next `open` reads it again.
    for (const key of memory.prune(mustStay)) bySession.get(key)!.unload();
  }

  /** The session is looked at: its history is the last to go. */
  function open(session: SessionRef): Promise<boolean> {
    memory.touch(sessionKeyOf(session));
    return of(session).refresh();
  }

  function forget(session: SessionRef): void {
    const key = sessionKeyOf(session);
    memory.remove(key);
    bySession.delete(key);
  }

  // `outdate` reads nothing itself: each history is read anew at its next `refresh`.
  return { of, open, forget, outdate: () => bySession.forEach((history) => history.outdate()) };
}
