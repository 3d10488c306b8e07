import { SingleFlight } from '#app-shared/base/queues.ts';
import type { ContextUsage } from '#shared-types/local-cli-chat/activity.ts';
import { errorResult, type FailedResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionHistory, TemporaryState } from '#shared-types/local-cli-chat/listings.ts';
import { type PersistenceMode, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession, RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';

/** Under whom a draft was made: what grows out of it belongs to nobody else, not even to the same user's next sign-in. */
interface TemporaryDraftClaim {
  accountId: string;
  authEpoch: string;
}

export interface TemporarySessionRecord extends TemporaryDraftClaim {
  session: SessionRef;
  title: string;
  workingDirectory: string;
  createdAt: string;
  updatedAt: string;
  state: TemporaryState;
  /** In the order in which they began, each as last seen. */
  turns: UnifiedTurn[];
  contextUsage?: ContextUsage;
}

/** Where an event of a session may go. */
export type EventRoute = { kind: 'persistent' } | { kind: 'temporary'; accountId: string } | { kind: 'drop' };

/**
 * Chats that leave nothing behind. Their agents keep no history, so the host remembers them while they last, and
 * afterwards that they have ended.
 */
export class TemporarySessionRegistry {
  readonly #now: () => number;
  readonly #drafts = new Map<string, TemporaryDraftClaim>();
  readonly #records = new Map<string, TemporarySessionRecord>();
  readonly #ended = new Set<string>();
  readonly #owners = new Map<string, TemporaryDraftClaim>();

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  rememberDraft(accountId: string, authEpoch: string, draft: Pick<DraftSession, 'draftId' | 'persistenceMode'>): void {
    if (draft.persistenceMode === 'ephemeral') this.#drafts.set(draft.draftId, { accountId, authEpoch });
  }

  discardDraft(accountId: string, draftId: string): boolean {
    return this.ownsDraft(accountId, draftId) && this.#drafts.delete(draftId);
  }

  ownsDraft(accountId: string, draftId: string): boolean {
    return this.#drafts.get(draftId)?.accountId === accountId;
  }

  /** Nothing for a draft of an ordinary session. */
  acceptDraft({
    draftId,
    session,
    title,
    workingDirectory,
    snapshot,
  }: {
    draftId: string;
    session: SessionRef;
    title: string;
    workingDirectory: string;
    snapshot?: RuntimeSnapshot;
  }): TemporarySessionRecord | undefined {
    const claim = this.#drafts.get(draftId);
    this.#drafts.delete(draftId);
    if (!claim) return undefined;
    const now = this.#time();
    const record: TemporarySessionRecord = {
      ...claim,
      session: { ...session },
      title,
      workingDirectory,
      createdAt: now,
      updatedAt: now,
      state: 'active',
      turns: [],
    };
    this.#records.set(keyOf(claim.accountId, session), record);
    this.#owners.set(sessionHostKey(session), claim);
    if (snapshot) this.observe(claim.accountId, snapshot);
    return structuredClone(record);
  }

  /** The snapshot is kept as it is: nobody changes one that was told. */
  observe(accountId: string, { session, persistenceMode, contextUsage, currentTurn }: RuntimeSnapshot): void {
    const record = this.#active(accountId, session);
    if (!record || persistenceMode !== 'ephemeral') return;
    if (contextUsage) record.contextUsage = contextUsage;
    if (currentTurn) {
      const known = record.turns.findIndex(({ turnId }) => turnId === currentTurn.turnId);
      record.turns.splice(known < 0 ? record.turns.length : known, 1, currentTurn);
    }
    record.updatedAt = this.#time();
  }

  updateTitle(accountId: string, session: SessionRef, title: string): void {
    const record = this.#active(accountId, session);
    if (record) Object.assign(record, { title, updatedAt: this.#time() });
  }

  /** Its runtime has stopped. */
  markEnded(accountId: string, session: SessionRef): void {
    const record = this.#find(accountId, session);
    if (record && record.state !== 'ending') this.#enter(record, 'ended');
  }

  beginEnding(accountId: string, session: SessionRef): 'ready' | 'ended' | 'missing' {
    if (this.#ended.has(keyOf(accountId, session))) return 'ended';
    const record = this.#find(accountId, session);
    if (!record) return 'missing';
    this.#enter(record, 'ending');
    return 'ready';
  }

  /** It may be tried again. */
  failEnding(accountId: string, session: SessionRef): void {
    const record = this.#find(accountId, session);
    if (record) this.#enter(record, 'ending');
  }

  completeEnding(accountId: string, session: SessionRef): void {
    const key = keyOf(accountId, session);
    this.#records.delete(key);
    this.#ended.add(key);
  }

  isTemporary(accountId: string, session: SessionRef): boolean {
    const key = keyOf(accountId, session);
    return this.#records.has(key) || this.#ended.has(key);
  }

  resolveEventRoute(
    session: SessionRef,
    accountId: string | undefined,
    authEpoch: string | undefined,
    persistenceMode: PersistenceMode,
  ): EventRoute {
    const owner = this.#owners.get(sessionHostKey(session));
    if (!owner && persistenceMode !== 'ephemeral') return { kind: 'persistent' };
    const isOwners = accountId && authEpoch && (!owner || isSameClaim(owner, { accountId, authEpoch }));
    return isOwners && this.#active(accountId, session) ? { kind: 'temporary', accountId } : { kind: 'drop' };
  }

  /** Stands in front of the messages to sessions. */
  async submitMessage<T>(
    accountId: string,
    authEpoch: string,
    { session }: { session?: SessionRef },
    next: () => Promise<T>,
  ): Promise<T | FailedResult> {
    const owner = session && this.#owners.get(sessionHostKey(session));
    if (!owner) return next();
    if (!isSameClaim(owner, { accountId, authEpoch })) {
      return errorResult('authentication_required', undefined, 'authentication');
    }
    return this.#active(accountId, session) ? next() : errorResult('native_session_missing');
  }

  getState(accountId: string, session: SessionRef): TemporaryState | undefined {
    return this.#find(accountId, session)?.state;
  }

  getHistory(accountId: string, session: SessionRef): SessionHistory | undefined {
    const record = this.#find(accountId, session);
    if (!record) return undefined;
    const { session: own, title, workingDirectory, createdAt, updatedAt, state, turns, contextUsage } = record;
    return {
      session: own,
      persistenceMode: 'ephemeral',
      temporaryState: state,
      title,
      titleSource: 'temporary',
      workingDirectory,
      createdAt,
      updatedAt,
      turns: [...turns],
      ...(contextUsage && { contextUsage }),
    };
  }

  /** Stands in front of the stored histories. */
  async listMessages(
    accountId: string | undefined,
    session: SessionRef,
    next: () => Promise<ResultEnvelope<SessionHistory>>,
  ): Promise<ResultEnvelope<SessionHistory>> {
    const history = accountId && this.getHistory(accountId, session);
    if (history) return succeeded(history);
    return accountId && this.isTemporary(accountId, session) ? errorResult('native_session_missing') : next();
  }

  /** Everything ends. That it was there is remembered. */
  clear(): void {
    for (const key of this.#records.keys()) this.#ended.add(key);
    this.#drafts.clear();
    this.#records.clear();
  }

  #find(accountId: string, session: SessionRef): TemporarySessionRecord | undefined {
    return this.#records.get(keyOf(accountId, session));
  }

  #active(accountId: string, session: SessionRef): TemporarySessionRecord | undefined {
    const record = this.#find(accountId, session);
    return record?.state === 'active' ? record : undefined;
  }

  #enter(record: TemporarySessionRecord, state: TemporaryState): void {
    record.state = state;
    record.updatedAt = this.#time();
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }
}

const keyOf = (accountId: string, session: SessionRef): string => `${accountId}\0${sessionHostKey(session)}`;

const isSameClaim = (a: TemporaryDraftClaim, b: TemporaryDraftClaim): boolean =>
  a.accountId === b.accountId && a.authEpoch === b.authEpoch;

/** One ending of a session at a time; whoever asks meanwhile gets its outcome. */
export class SingleFlightOperations<T> {
  readonly #running = new SingleFlight<string, T>();

  run(accountId: string, session: SessionRef, operation: () => Promise<T>): Promise<T> {
    return this.#running.run(keyOf(accountId, session), operation);
  }

  clear(): void {
    this.#running.clear();
  }
}
