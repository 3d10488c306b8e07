/*
 * Keeps an account's pins in a store and turns them into rows for display. A pin holds just a
 * session reference and a time; title, folder and archived state are looked up in the session
 * index, and the project name comes from the project store. Listing also tidies up: pins whose
 * session is archived or gone are taken out of the store before the answer is built. Changes go
 * through store.update, whose callback returns a document with the revision raised by one, or
 * undefined when there is nothing to change.
 */
import { type PathStyle, pathStyleOf } from '#app-shared/base/paths.ts';
import { compareTexts } from '#app-shared/base/text.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { PinnedSession, PinnedSessionList } from '#shared-types/local-cli-chat/listings.ts';
import { isSameSession, sessionListKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionIndex, SessionIndexEntry } from '../history/index.ts';
import { toSessionItem } from '../history/session-groups.ts';
import type { ProjectStore, StoredProject } from '../projects/index.ts';
import type { SessionPin, SessionPinDocument, SessionPinStore } from './session-pin-store.ts';

export interface SessionPinCoordinatorOptions {
  readonly store: SessionPinStore;
  readonly projects: Pick<ProjectStore, 'read'>;
  readonly sessionIndex: Pick<SessionIndex, 'findSession' | 'isGone' | 'projectForEntry'>;
  /** Tells the folders that the system made for chats without a project. */
  isImplicitWorkingDirectory(normalizedDirectory: string, style: PathStyle): boolean;
  readonly now?: () => number;
}

/**
 * An undefined entry says that the index did not find the session, which does not yet mean that
 * the session is gone.
 */
interface FoundPin {
  pin: SessionPin;
  entry: SessionIndexEntry | undefined;
}

/** The sessions that an account wants to see first. */
export class SessionPinCoordinator {
  readonly #options: SessionPinCoordinatorOptions;

  constructor(options: SessionPinCoordinatorOptions) {
    this.#options = options;
  }

  async list(accountId: string): Promise<PinnedSessionList> {
    const { store, sessionIndex } = this.#options;
    const document = await store.read(accountId);
    const found = await this.#findEntries(accountId, document);
    const stale: SessionPin[] = [];
    for (const { pin, entry } of found) {
      // A missing entry is not enough to drop a pin, because an agent that cannot be read at the
      // moment yields no entries either. isGone settles that case, while an archived entry is
      // stale at once.
      if (entry ? entry.archived : await sessionIndex.isGone(pin, accountId)) stale.push(pin);
    }
    if (stale.length === 0) return this.#listing(accountId, document, found);
    // The filter works on the document handed to the callback, not on the one read above, so a pin
    // added in between is kept.
    const changed = await store.update(accountId, ({ version, revision, sessions }) => ({
      version,
      revision: revision + 1,
      sessions: sessions.filter((pin) => !stale.some((other) => isSameSession(pin, other))),
    }));
    return this.#listing(accountId, changed);
  }

  async setPinned(accountId: string, session: SessionRef, pinned: boolean): Promise<PinnedSessionList> {
    // Unpinning skips these checks, so a pin can be removed even when the index no longer knows
    // its session.
    if (pinned) {
      const entry = await this.#find(accountId, session);
      if (!entry) throw new LocalCliOperationError('protocol', 'native_session_missing');
      if (entry.archived) throw new LocalCliOperationError('protocol', 'archived_session_cannot_be_pinned');
    }
    const { store, now = Date.now } = this.#options;
    const document = await store.update(accountId, ({ version, revision, sessions }) => {
      const others = sessions.filter((pin) => !isSameSession(pin, session));
      // Reads as (others.length < sessions.length) === pinned, where the left side says whether
      // the session is pinned now. With two pins, one of them this session, others has 1 and 1 < 2
      // is true: pinning again returns undefined, which keeps the revision and the first pinnedAt,
      // while unpinning goes on.
      if (others.length < sessions.length === pinned) return undefined;
      // The codec of the store takes pinnedAt as an integer, hence the truncation of what the
      // clock gives.
      const next = pinned ? [...sessions, { ...session, pinnedAt: Math.trunc(now()) }] : others;
      return { version, revision: revision + 1, sessions: next };
    });
    return this.#listing(accountId, document);
  }

  #find(accountId: string, { vendorType, nativeSessionId }: SessionRef): Promise<SessionIndexEntry | undefined> {
    return this.#options.sessionIndex.findSession(vendorType, nativeSessionId, accountId);
  }

  #findEntries(accountId: string, { sessions }: SessionPinDocument): Promise<FoundPin[]> {
    return Promise.all(sessions.map(async (pin) => ({ pin, entry: await this.#find(accountId, pin) })));
  }

  async #listing(accountId: string, document: SessionPinDocument, found?: FoundPin[]): Promise<PinnedSessionList> {
    const { projects } = await this.#options.projects.read(accountId);
    // Lookups made by list are reused when it removed nothing; otherwise the entries are looked up
    // afresh. A pin without a usable entry gives no row, but stays stored.
    const rows = (found ?? (await this.#findEntries(accountId, document))).flatMap(({ pin, entry }) =>
      entry && !entry.archived ? (this.#rowOf(pin, entry, projects) ?? []) : [],
    );
    // Breaks ties between pins of the same millisecond, so that their order does not hang on the
    // order in which they were stored.
    const keyOf = ({ session }: PinnedSession) => sessionListKey(session);
    return {
      revision: document.revision,
      sessions: rows.toSorted((a, b) => b.pinnedAt - a.pinnedAt || compareTexts(keyOf(a), keyOf(b))),
    };
  }

  /** Nothing for a session of a hidden project. */
  #rowOf({ pinnedAt }: SessionPin, entry: SessionIndexEntry, projects: StoredProject[]): PinnedSession | undefined {
    const { sessionIndex, isImplicitWorkingDirectory } = this.#options;
    const { workingDirectory, normalizedWorkingDirectory } = entry;
    const project = sessionIndex.projectForEntry(entry, projects);
    // The pin itself is kept, so the row comes back once the project is no longer hidden.
    if (projects.some(({ id, hidden }) => hidden && id === project?.projectId)) return undefined;
    const isImplicit = isImplicitWorkingDirectory(normalizedWorkingDirectory, pathStyleOf(workingDirectory));
    return {
      ...toSessionItem(entry),
      ...(isImplicit && { workingDirectory: '' }),
      ...(project && { projectId: project.projectId, projectName: project.name }),
      pinnedAt,
    };
  }
}
