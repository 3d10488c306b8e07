import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import {
  errorResult,
  type FailedResult,
  type ResultEnvelope,
  succeeded,
  type VoidResult,
} from '#shared-types/local-cli-chat/errors.ts';
import { sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { errorCode, errorMessage } from '../../kit/errors.ts';
import { isThreadOpenElsewhere } from '../adapters/codex/index.ts';
import type { RemoteAdmission, SessionExecution } from '../contract/ports.ts';
import type { ClaudeArchiveMetadataStore } from './claude/claude-archive-metadata.ts';
import type { NativeSessionMutations } from './native-session-mutations.ts';
import type { SessionIndexEntry } from './session-entry.ts';
import type { SessionIndex } from './session-index.ts';
import type { SessionOwnershipStore } from './session-ownership.ts';

export type ActiveMutation = { method: 'rename'; name: string } | { method: 'archive' | 'unarchive' };

export interface SessionMutationOptions {
  native: Pick<NativeSessionMutations, 'rename' | 'fork' | 'delete' | 'setCodexArchived'>;
  index: Pick<SessionIndex, 'findSession' | 'reload' | 'forgetAcceptedSessionProjection'>;
  runtime: { getRuntimeSnapshot(session: SessionRef): RuntimeSnapshot | undefined };
  remoteCaller: RemoteAdmission;
  /** Answers false when no process runs that could carry the change out. */
  activeMutation?: { mutateIfActive(session: SessionRef, change: ActiveMutation): Promise<boolean> };
  /** From now on no title that the agent makes up replaces the user's. */
  manualTitleFence?: { bumpIfActive(session: SessionRef): void };
  deletionRuntime?: Pick<SessionExecution, 'prepareSessionDeletion' | 'commitSessionDeletion'>;
  claudeArchive: Pick<ClaudeArchiveMetadataStore, 'setArchived'>;
  ownership?: Pick<SessionOwnershipStore, 'upsert'>;
  /** Removes what else there is of a session that was deleted. */
  forget?: (accountId: string, deleted: SessionIndexEntry, attachments: readonly string[]) => Promise<unknown>;
  /** The new session goes on with the model of the old one. */
  forkModelSelection?: { inherit(accountId: string, source: SessionRef, forked: SessionRef): Promise<void> };
  onIndexInvalidated?: (indexRevision: string) => void;
}

interface SessionOperation {
  operationId: string;
  session: SessionRef;
}
type ForkResult = ResultEnvelope<SessionOperation>;

/** Forks, renames, archives and deletes sessions, one change after another for each of them. */
export class SessionMutationService {
  readonly #options: SessionMutationOptions;
  readonly #queue = new KeyedSerialQueue<string>();
  readonly #forks = new BoundedMap<string, { fingerprint: string; result: Promise<ForkResult> }>({
    entries: 128,
    order: 'added',
  });

  constructor(options: SessionMutationOptions) {
    this.#options = options;
  }

  /** The same request gives the same new session, however often it is sent. */
  async fork(request: SessionOperation & { turnId: string }, accountId?: string): Promise<ForkResult> {
    const { operationId, session, turnId } = request;
    if (session.vendorType !== 'claude_code') return errorResult('unsupported_capability');
    if (!accountId) return errorResult('authentication_required');
    const key = JSON.stringify([accountId, operationId]);
    const fingerprint = JSON.stringify([session.nativeSessionId, turnId]);
    const known = this.#forks.get(key);
    if (known) {
      return known.fingerprint === fingerprint ? known.result : errorResult('invalid_request', 'operation_id_conflict');
    }
    const result = this.#inTurn(session, () => this.#fork(request, accountId));
    this.#forks.set(key, { fingerprint, result });
    return result;
  }

  rename({ session, name }: SessionOperation & { name: string }, accountId?: string): Promise<VoidResult> {
    return this.#inTurn(session, async () => {
      if (!(await this.#find(session, accountId))) return errorResult('native_session_missing');
      return this.#carryOut(async () => {
        const { native, manualTitleFence, remoteCaller } = this.#options;
        remoteCaller.check();
        if (await this.#mutateIfActive(session, { method: 'rename', name })) return;
        await native.rename(session, name);
        manualTitleFence?.bumpIfActive(session);
      });
    });
  }

  archive(request: SessionOperation, accountId?: string): Promise<VoidResult> {
    return this.#setArchived(request, accountId, true);
  }

  unarchive(request: SessionOperation, accountId?: string): Promise<VoidResult> {
    return this.#setArchived(request, accountId, false);
  }

  async permanentlyDelete({ session }: SessionOperation, accountId?: string): Promise<VoidResult> {
    return this.#inTurn(session, async () => {
      if (this.#isBusy(session)) return errorResult('session_busy');
      if (!isUuidSessionId(session.nativeSessionId)) return errorResult('invalid_request', 'invalid_native_session_id');
      const entry = await this.#find(session, accountId);
      return entry ? this.#delete(entry, accountId) : errorResult('native_session_missing');
    });
  }

  async #fork({ operationId, session, turnId }: SessionOperation & { turnId: string }, accountId: string) {
    const { native, ownership, forkModelSelection } = this.#options;
    const entry = await this.#find(session, accountId);
    if (!entry) return errorResult('native_session_missing');
    const isTemporary = entry.locator.kind === 'accepted_runtime' && entry.temporaryState !== undefined;
    if (entry.persistenceMode === 'ephemeral' || isTemporary) return errorResult('unsupported_capability');
    try {
      const forked = await native.fork(entry, turnId);
      await ownership?.upsert(accountId, { session: forked, workingDirectory: entry.workingDirectory });
      await forkModelSelection?.inherit(accountId, session, forked).catch(() => {});
      await this.#refreshIndex();
      return succeeded({ operationId, session: forked });
    } catch (failure) {
      return mutationErrorResult(failure);
    }
  }

  #setArchived({ session }: SessionOperation, accountId: string | undefined, archived: boolean): Promise<VoidResult> {
    return this.#inTurn(session, async () => {
      if (this.#isBusy(session)) return errorResult('session_busy');
      if (!(await this.#find(session, accountId))) return errorResult('native_session_missing');
      if (this.#isBusy(session)) return errorResult('session_busy');
      return this.#carryOut(async () => {
        const { native, claudeArchive, remoteCaller } = this.#options;
        remoteCaller.check();
        if (session.vendorType === 'claude_code') {
          remoteCaller.commit();
          await claudeArchive.setArchived(session.nativeSessionId, archived);
        } else if (!(await this.#mutateIfActive(session, { method: archived ? 'archive' : 'unarchive' }))) {
          await native.setCodexArchived(session, archived);
        }
      });
    });
  }

  async #delete(entry: SessionIndexEntry, accountId: string | undefined): Promise<VoidResult> {
    const { native, index, deletionRuntime, forget, remoteCaller } = this.#options;
    const { session } = entry;
    let release: (() => void) | undefined;
    try {
      remoteCaller.check();
      const preparation = await deletionRuntime?.prepareSessionDeletion(session);
      if (preparation?.status === 'stop_failed') return errorResult('native_operation_failed', undefined, 'process');
      if (preparation?.status === 'busy' || (!preparation && this.#isBusy(session))) return errorResult('session_busy');
      release = preparation?.release;
      const attachments = await native.delete(session, entry.locator);
      deletionRuntime?.commitSessionDeletion(session);
      if (accountId) index.forgetAcceptedSessionProjection(accountId, session);
      if (accountId) await forget?.(accountId, entry, attachments);
    } catch (failure) {
      release?.();
      return mutationErrorResult(failure);
    }
    // Until the lists know, the session stays held, so that nothing can wake it.
    void this.#refreshIndex()
      .catch(() => {})
      .finally(release);
    return succeeded(undefined);
  }

  async #carryOut(change: () => Promise<void>): Promise<VoidResult> {
    try {
      await change();
      await this.#refreshIndex();
      return succeeded(undefined);
    } catch (failure) {
      return mutationErrorResult(failure);
    }
  }

  async #mutateIfActive(session: SessionRef, change: ActiveMutation): Promise<boolean> {
    return (await this.#options.activeMutation?.mutateIfActive(session, change)) ?? false;
  }

  async #refreshIndex(): Promise<void> {
    const revision = await this.#options.index.reload();
    this.#options.onIndexInvalidated?.(revision);
  }

  #find({ vendorType, nativeSessionId }: SessionRef, accountId?: string): Promise<SessionIndexEntry | undefined> {
    return this.#options.index.findSession(vendorType, nativeSessionId, accountId);
  }

  #isBusy(session: SessionRef): boolean {
    const snapshot = this.#options.runtime.getRuntimeSnapshot(session);
    if (!snapshot) return false;
    const { currentTurn, queue, interactions } = snapshot;
    return currentTurn?.status === 'running' || queue.length > 0 || interactions.length > 0;
  }

  #inTurn<T>(session: SessionRef, change: () => Promise<T>): Promise<T> {
    return this.#queue.run(sessionHostKey(session), change);
  }
}

const isUuidSessionId = (id: string): boolean =>
  /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(id);

function mutationErrorResult(failure: unknown): FailedResult {
  if (errorMessage(failure) === 'remote_authorization_revoked') return errorResult('remote_authorization_revoked');
  if (isThreadOpenElsewhere(failure)) return errorResult('session_open_elsewhere', undefined, 'protocol', true);
  switch (errorCode(failure)) {
    case 'fork_boundary_missing':
      return errorResult('invalid_request', 'fork_boundary_missing');
    case 'provider_unavailable':
      return errorResult('provider_unavailable', undefined, 'process');
    default:
      return errorResult('native_operation_failed', undefined, 'process');
  }
}

/** The service under the names of the operations that the host offers. */
export const sessionMutationPort = (service: SessionMutationService) => ({
  forkSession: service.fork.bind(service),
  renameSession: service.rename.bind(service),
  archiveSession: service.archive.bind(service),
  unarchiveSession: service.unarchive.bind(service),
  deleteSession: service.permanentlyDelete.bind(service),
});
