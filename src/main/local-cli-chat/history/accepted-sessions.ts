import type { PathStyle } from '#app-shared/base/paths.ts';
import type { TemporaryState } from '#shared-types/local-cli-chat/listings.ts';
import { type PersistenceMode, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionIndexEntry } from './session-entry.ts';
import { normalizeWorkingDirectory } from './working-directories.ts';

/** A session that an agent may not list yet, and never will when it is temporary. */
export interface AcceptedSession {
  session: SessionRef;
  title: string;
  workingDirectory: string;
  persistenceMode?: PersistenceMode;
  temporaryState?: TemporaryState;
  /** Epoch milliseconds; the current time when left out. */
  updatedAtMs?: number;
}

/** What the lists show of sessions before their agents do, by account. */
export class AcceptedSessions {
  readonly #ofAccount = new Map<string, Map<string, SessionIndexEntry>>();

  put(accountId: string, accepted: AcceptedSession, style: PathStyle, now: number): void {
    const { session, persistenceMode = 'persistent', temporaryState, updatedAtMs = now } = accepted;
    const workingDirectory = accepted.workingDirectory.trim();
    const sessions = this.#ofAccount.get(accountId) ?? new Map<string, SessionIndexEntry>();
    this.#ofAccount.set(accountId, sessions);
    sessions.set(sessionHostKey(session), {
      session: { ...session },
      persistenceMode,
      ...(temporaryState && { temporaryState }),
      title: accepted.title.trim() || session.nativeSessionId,
      titleSource: 'temporary',
      workingDirectory,
      normalizedWorkingDirectory: normalizeWorkingDirectory(workingDirectory, style),
      updatedAtMs: Math.max(Math.trunc(updatedAtMs), 0),
      archived: false,
      locator: { kind: 'accepted_runtime' },
    });
  }

  /** The account's entries with what is known better here, and with those that are missing there. */
  laidOver(accountId: string, entries: SessionIndexEntry[]): SessionIndexEntry[] {
    const accepted = this.#ofAccount.get(accountId);
    if (!accepted) return entries;
    const missing = new Map(accepted);
    const overlaid = entries.map((entry) => {
      const key = sessionHostKey(entry.session);
      const own = missing.get(key);
      if (!own) return entry;
      missing.delete(key);
      if (own.persistenceMode === 'ephemeral') return own;
      if (entry.titleSource !== 'native') return { ...entry, title: own.title };
      // The agent knows the session by now, and better.
      this.forget(accountId, entry.session);
      return entry;
    });
    return [...overlaid, ...missing.values()];
  }

  forget(accountId: string, session: SessionRef): boolean {
    return this.#ofAccount.get(accountId)?.delete(sessionHostKey(session)) ?? false;
  }

  forgetTemporary(): boolean {
    let hasForgotten = false;
    for (const sessions of this.#ofAccount.values()) {
      for (const [key, { persistenceMode }] of sessions) {
        if (persistenceMode === 'ephemeral') hasForgotten = sessions.delete(key);
      }
    }
    return hasForgotten;
  }
}
