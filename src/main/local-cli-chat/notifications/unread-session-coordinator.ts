import { join } from 'node:path';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import {
  defineCodec,
  exactly,
  type Infer,
  integerValue,
  listOf,
  record,
  refined,
  refuse,
} from '#shared-types/codec.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import {
  claudeSessionRef,
  isSameSession,
  sessionListKey,
  type SessionRef,
} from '#shared-types/local-cli-chat/session.ts';
import type { UnreadState } from '#shared-types/local-cli-chat/snapshots.ts';
import { AccountStore } from '../../kit/account-store.ts';

/** The oldest first. An entry remembers the revision that made its session unread. */
const entries = refined(
  listOf(record({ session: claudeSessionRef, unreadRevision: integerValue() }), Infinity),
  (list) => {
    if (new Set(list.map(({ session }) => sessionListKey(session))).size < list.length)
      refuse('expected distinct sessions');
  },
);
const unreadDocument = defineCodec(
  record({ version: exactly(1, 'unknown version'), revision: integerValue(), entries }),
);
interface UnreadSessionsDocument extends Infer<typeof unreadDocument> {}

export type UnreadSessionStore = AccountStore<UnreadSessionsDocument>;

export const createUnreadSessionStore = (userDataDirectory: string): UnreadSessionStore =>
  new AccountStore({
    folder: join(userDataDirectory, 'local-cli', 'unread-sessions'),
    parse: unreadDocument.parse,
    empty: () => ({ version: 1, revision: 0, entries: [] }),
    whenInvalid: 'start_empty',
  });

export interface UnreadProjection extends UnreadState {
  readonly accountId: string;
}

const REMEMBERED_TURNS = 2000;
const nobody: UnreadProjection = { accountId: '', sessions: [], revision: 0 };

/** The sessions of the signed-in account that have finished something while the user was looking elsewhere. */
export class UnreadSessionCoordinator {
  readonly #store: UnreadSessionStore;
  readonly #onChanged: (projection: UnreadProjection) => void;
  readonly #queue = new SerialQueue();
  readonly #seenTurns = new BoundedMap<string, true>({ entries: REMEMBERED_TURNS });
  #accountId: string | undefined;
  #projection = nobody;

  constructor(store: UnreadSessionStore, onChanged: (projection: UnreadProjection) => void) {
    this.#store = store;
    this.#onChanged = onChanged;
  }

  get current(): UnreadProjection {
    return this.#projection;
  }

  activate(accountId: string): Promise<UnreadProjection> {
    if (accountId !== this.#accountId) this.deactivate();
    this.#accountId = accountId;
    return this.#queue.run(async () => {
      try {
        return this.#show(accountId, await this.#store.read(accountId));
      } catch {
        reportDiagnosticCode('unread_session_activate_failed');
        return this.#show(accountId, { revision: 0, entries: [] });
      }
    });
  }

  deactivate(): void {
    this.#accountId = undefined;
    this.#projection = nobody;
    this.#seenTurns.clear();
  }

  /** Marks the session of a turn that has ended. Nothing when that is no news for the account. */
  observe(accountId: string, turn: UnifiedEventOf<'turn.completed'>): Promise<UnreadProjection | undefined> {
    const { session, runtimeInstanceId, turnId, status } = turn;
    const key = `${runtimeInstanceId}:${turnId}`;
    const isStopped = status === 'cancelled' || status === 'interrupted';
    return this.#queue.run(async () => {
      const isNews = session.vendorType === 'claude_code' && !isStopped && accountId === this.#accountId;
      if (!isNews || this.#seenTurns.get(key)) return undefined;
      try {
        const document = await this.#store.update(accountId, ({ version, revision, entries: marked }) => {
          const others = marked.filter((entry) => !isSameSession(entry.session, session));
          const unreadRevision = revision + 1;
          return { version, revision: unreadRevision, entries: [...others, { session, unreadRevision }] };
        });
        if (accountId !== this.#accountId) return undefined;
        this.#seenTurns.set(key, true);
        return this.#show(accountId, document);
      } catch {
        reportDiagnosticCode('unread_session_observe_failed');
        return undefined;
      }
    });
  }

  /** A session that has become unread again after `throughRevision` stays so. */
  markRead(accountId: string, session: SessionRef, throughRevision = Infinity): Promise<UnreadProjection> {
    return this.#queue.run(async () => {
      const document = await this.#store.update(accountId, ({ version, revision, entries: marked }) => {
        const unread = marked.filter(
          (entry) => !isSameSession(entry.session, session) || entry.unreadRevision > throughRevision,
        );
        return unread.length < marked.length ? { version, revision: revision + 1, entries: unread } : undefined;
      });
      return this.#show(accountId, document);
    });
  }

  #show(accountId: string, { revision, entries: marked }: Omit<UnreadSessionsDocument, 'version'>): UnreadProjection {
    if (accountId !== this.#accountId) return this.#projection;
    const isChange = this.#projection.accountId === accountId && revision > this.#projection.revision;
    this.#projection = { accountId, revision, sessions: marked.map(({ session }) => session) };
    if (isChange) this.#onChanged(this.#projection);
    return this.#projection;
  }
}
