/*
 * Keeps one document per account of the native sessions it has started, with their places, times
 * and credit failures. The codec in the upper half brings files of version 1 and 2 to the current
 * shape and refuses records that break its rules. The recording methods of the store build a new
 * session list, which `#change` wraps in a document with the next revision and `mutate` hands to
 * `AccountStore`. Failures of the store leave as one error class with a small set of codes. The
 * function at the end ties a recorded activity to reloading and publishing the index.
 */
import type { rename } from 'node:fs/promises';
import { join } from 'node:path';
import {
  identifierValue,
  type Infer,
  integerValue,
  listOf,
  objectValue,
  optional,
  record,
  refined,
  refuse,
  RuntimeCodecError,
  defineCodec,
  type Validator,
} from '#shared-types/codec.ts';
import { type SessionRef, sessionHostKey, vendorType } from '#shared-types/local-cli-chat/session.ts';
import { AccountStore, AccountStoreError } from '../../kit/account-store.ts';
import { CodedError } from '../../kit/errors.ts';

/**
 * The string is trimmed before the check, so outer spaces do not count toward `maximum`, and ' '
 * is judged as an empty string. Other values go on unchanged for the inner validator to judge.
 */
const trimmed = (maximum: number): Validator<string> => {
  const identifier = identifierValue(maximum);
  return (value) => identifier(typeof value === 'string' ? value.trim() : value);
};
const count = integerValue();

const session = record({ vendorType, nativeSessionId: trimmed(512) });
const workingDirectory = trimmed(4096);
const creditExhaustion = record({ turnId: trimmed(512), availableCredits: count });
export interface CreditExhaustion extends Infer<typeof creditExhaustion> {}

/**
 * Two rules go beyond the shape: a turn has at most one credit entry, and the last activity is not
 * before the creation. Equal times pass.
 */
const ownedSession = refined(
  record({
    session,
    workingDirectory,
    projectRoot: optional(trimmed(4096)),
    createdAt: count,
    lastActivityAt: count,
    creditExhaustions: refined(listOf(creditExhaustion), (entries) =>
      assertDistinct(entries.map(({ turnId }) => turnId)),
    ),
  }),
  ({ createdAt, lastActivityAt }) => assertInOrder(createdAt, lastActivityAt),
);
/** A native session that an account has started. */
export interface SessionOwnershipRecord extends Infer<typeof ownedSession> {}

const withoutCredits = record({ session, workingDirectory, createdAt: count, lastActivityAt: count });
const withoutActivity = record({ session, workingDirectory, createdAt: count, lastSeenAt: count });

/** Earlier versions of the file, by their number. */
const recordOfVersion: Record<number, Validator<SessionOwnershipRecord>> = {
  1: (value) => {
    const { lastSeenAt, ...owned } = withoutActivity(value);
    assertInOrder(owned.createdAt, lastSeenAt);
    // The old `lastSeenAt` is checked and then dropped, because seeing a session is not taken as
    // activity. A record created at 100 and last seen at 900 gets 100 as its last activity.
    return { ...owned, lastActivityAt: owned.createdAt, creditExhaustions: [] };
  },
  2: (value) => {
    const owned = withoutCredits(value);
    assertInOrder(owned.createdAt, owned.lastActivityAt);
    return { ...owned, creditExhaustions: [] };
  },
  3: ownedSession,
};

export interface SessionOwnershipDocument {
  version: 3;
  revision: number;
  sessions: SessionOwnershipRecord[];
}

const documentCodec = defineCodec((value): SessionOwnershipDocument => {
  // The version has to be known before the rest is parsed, as it picks the validator of the
  // records. A missing one becomes NaN, which has no entry in the table, and is refused.
  const version = Number(objectValue(value).version);
  const owned = recordOfVersion[version] ?? refuse('unknown version', '.version');
  const document = record({ version: count, revision: count, sessions: listOf(owned, Infinity) })(value);
  // `find` stops at the first match, so a second record of the same session would never be
  // updated.
  assertDistinct(document.sessions.map((entry) => sessionHostKey(entry.session)));
  // Only the version is raised. A file of version 1 and revision 4 is read as version 3, still of
  // revision 4.
  return { ...document, version: 3 };
});

function assertDistinct(keys: string[]): void {
  // The set drops repeated keys: 't1', 't2', 't1' leaves two of three and is refused. An empty
  // list passes.
  if (new Set(keys).size < keys.length) refuse('expected distinct entries');
}

function assertInOrder(earlier: number, later: number): void {
  if (later < earlier) refuse('expected times in order');
}

type StorageFailure =
  | 'invalid_account_id'
  | 'invalid_session_ownership_document'
  | 'session_ownership_unavailable'
  | 'session_ownership_revision_must_increase';

export class LocalCliSessionOwnershipStorageError extends CodedError<StorageFailure> {
  override readonly name = 'LocalCliSessionOwnershipStorageError';
}

/** What a caller has seen of a session. */
export interface SessionObservation {
  session: SessionRef;
  /** Epoch milliseconds; the current time when left out. */
  observedAt?: number;
}

export interface SessionPlace {
  workingDirectory: string;
  projectRoot?: string | undefined;
}

/**
 * An absent or empty `projectRoot` is left out instead of being set to undefined. Spread over a
 * known record, such a place therefore keeps the root noted earlier.
 */
const placeOf = ({ workingDirectory: directory, projectRoot }: SessionPlace) => ({
  workingDirectory: directory,
  ...(projectRoot && { projectRoot }),
});

/** Which of the native sessions on this computer each account has started, and when they were last active. */
export class SessionOwnershipStore {
  readonly #store: AccountStore<SessionOwnershipDocument>;
  readonly #now: () => number;

  constructor(userDataDirectory: string, now: () => number = Date.now, move?: typeof rename) {
    this.#now = now;
    this.#store = new AccountStore({
      folder: join(userDataDirectory, 'local-cli', 'session-ownership'),
      parse: documentCodec.parse,
      // The first change to an account without a file gives revision 1.
      empty: () => ({ version: 3, revision: 0, sessions: [] }),
      whenInvalid: 'fail',
      now,
      rename: move,
    });
  }

  pathFor(accountId: string): string {
    // This method is synchronous, so it cannot go through `reporting`, which returns a promise.
    try {
      return this.#store.pathFor(accountId);
    } catch (failure) {
      throw toStorageError(failure);
    }
  }

  read(accountId: string): Promise<Readonly<SessionOwnershipDocument>> {
    return reporting(() => this.#store.view(accountId));
  }

  /** `change` builds the next document, of a higher revision, from a copy of the current one. */
  mutate(
    accountId: string,
    change: (document: SessionOwnershipDocument) => SessionOwnershipDocument,
  ): Promise<SessionOwnershipDocument> {
    return reporting(() => this.#store.update(accountId, change));
  }

  /** Registers a session, or notes where a known one works now. */
  upsert(accountId: string, given: SessionObservation & SessionPlace): Promise<SessionOwnershipDocument> {
    const place = placeOf(given);
    return this.#change(accountId, (sessions) => {
      const known = find(sessions, given.session);
      // Only the place is replaced. Both times and the credit entries stay, and `observedAt` has
      // no effect on a known session.
      if (known) return sessions.map((owned) => (owned === known ? { ...owned, ...place } : owned));
      return [...sessions, this.#newRecord(given, place)];
    });
  }

  /** With a place it also registers a session that could not be written down when it began. */
  recordActivity(
    accountId: string,
    observation: SessionObservation & Partial<SessionPlace>,
  ): Promise<SessionOwnershipDocument> {
    const { workingDirectory: directory, projectRoot } = observation;
    return this.#change(accountId, (sessions) => {
      const active = find(sessions, observation.session);
      // An observation that comes late cannot move the time back: with 100 stored, 50 leaves 100
      // and 250 gives 250. This also keeps the activity from falling before the creation.
      if (active) active.lastActivityAt = Math.max(active.lastActivityAt, this.#timeOf(observation));
      // A known session does not take over a place given here; that is left to `upsert`. An
      // unknown one without a directory is not registered, yet the revision still goes up.
      if (active || directory === undefined) return sessions;
      return [...sessions, this.#newRecord(observation, placeOf({ workingDirectory: directory, projectRoot }))];
    });
  }

  /** What was left on the account when a turn failed for want of credits. */
  recordCreditExhaustion(
    accountId: string,
    { session: failed, ...given }: CreditExhaustion & { session: SessionRef },
  ): Promise<SessionOwnershipDocument> {
    return reporting(async () => {
      // Parsing comes first, so a malformed entry is refused before the store is asked for
      // anything. It also trims the turn id, which the comparison below relies on. Inside
      // `reporting`, the refusal gets its code.
      const exhaustion = defineCodec(creditExhaustion).parse(given);
      return this.#change(accountId, (sessions) => {
        const owned = find(sessions, failed);
        if (owned) {
          // A repeated turn replaces its earlier entry and moves to the end: t1 with 5, t2 with 4,
          // then t1 with 3 leaves t2 with 4 and t1 with 3.
          const others = owned.creditExhaustions.filter(({ turnId }) => turnId !== exhaustion.turnId);
          owned.creditExhaustions = [...others, exhaustion];
        }
        return sessions;
      });
    });
  }

  /** The session was deleted. */
  forget(accountId: string, deleted: SessionRef): Promise<SessionOwnershipDocument> {
    return this.#change(accountId, (sessions) => {
      const forgotten = find(sessions, deleted);
      // For an unknown session `forgotten` is undefined, which equals no record, so the whole list
      // is kept.
      return sessions.filter((owned) => owned !== forgotten);
    });
  }

  #change(
    accountId: string,
    change: (sessions: SessionOwnershipRecord[]) => SessionOwnershipRecord[],
  ): Promise<SessionOwnershipDocument> {
    // The revision goes up by one even if `change` returns the same sessions, since the store
    // refuses a document whose revision has not increased.
    return this.mutate(accountId, ({ version, revision, sessions }) => ({
      version,
      revision: revision + 1,
      sessions: change(sessions),
    }));
  }

  #newRecord(observation: SessionObservation, place: SessionPlace): SessionOwnershipRecord {
    const time = this.#timeOf(observation);
    const times = { createdAt: time, lastActivityAt: time };
    return { session: { ...observation.session }, ...place, ...times, creditExhaustions: [] };
  }

  /**
   * Fractions are cut off and negative times become 0, so 250.9 is stored as 250 and -5 as 0.
   */
  #timeOf({ observedAt = this.#now() }: SessionObservation): number {
    return Math.max(Math.trunc(observedAt), 0);
  }
}

/**
 * The given id is trimmed because the codec trims the stored ones; ' thread-1 ' finds 'thread-1'.
 */
function find(sessions: SessionOwnershipRecord[], { vendorType: vendor, nativeSessionId }: SessionRef) {
  const id = nativeSessionId.trim();
  return sessions.find((owned) => owned.session.nativeSessionId === id && owned.session.vendorType === vendor);
}

/**
 * It takes a function, not a promise, so that an error thrown before the first promise exists is
 * converted too. Without the `await` a rejection would pass by the catch block.
 */
async function reporting<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (failure) {
    throw toStorageError(failure);
  }
}

function toStorageError(cause: unknown): LocalCliSessionOwnershipStorageError {
  // `recordCreditExhaustion` nests one `reporting` in another. An error converted by the inner one
  // must keep its code here, or it would end as 'session_ownership_unavailable'.
  if (cause instanceof LocalCliSessionOwnershipStorageError) return cause;
  return new LocalCliSessionOwnershipStorageError(codeOf(cause), { cause });
}

/**
 * A refusal by the codec that arrives unwrapped means an invalid document. Of the errors of the
 * account store two codes have a counterpart here; the others, and failures of any other kind,
 * count as unavailable.
 */
function codeOf(failure: unknown): StorageFailure {
  if (failure instanceof RuntimeCodecError) return 'invalid_session_ownership_document';
  if (!(failure instanceof AccountStoreError)) return 'session_ownership_unavailable';
  if (failure.code === 'revision_must_increase') return 'session_ownership_revision_must_increase';
  return failure.code === 'invalid_account_id' ? failure.code : 'session_ownership_unavailable';
}

/** What the recording of an activity touches beside the store. */
export interface ActivityContext {
  /** Is it still the account that the activity belongs to? */
  isCurrent(): boolean;
  reloadIndex(): Promise<string>;
  publish(indexRevision: string): void;
}

/**
 * The account may change during each wait, so it is checked before the write, after it and after
 * the reload. A write already made stays, as it went to the file of `accountId`. The three
 * functions are taken out of their object and called without it, so they must not depend on
 * `this`.
 */
export async function recordSessionActivity(
  store: SessionOwnershipStore,
  accountId: string,
  activity: Parameters<SessionOwnershipStore['recordActivity']>[1],
  { isCurrent, reloadIndex, publish }: ActivityContext,
): Promise<void> {
  if (!isCurrent()) return;
  await store.recordActivity(accountId, activity);
  if (!isCurrent()) return;
  const indexRevision = await reloadIndex();
  if (isCurrent()) publish(indexRevision);
}
