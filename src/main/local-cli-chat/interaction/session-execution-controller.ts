import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { errorResult, type ResultEnvelope, succeeded, type VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type { SubmitMessageResult } from '#shared-types/local-cli-chat/results.ts';
import type { PermissionMode, PersistenceMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  ExecutionSelection,
  RuntimeSnapshot,
  SelectionChoice,
  SubagentTurn,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type {
  AuthorizationLease,
  Caller,
  MessageOwner,
  RuntimeRecord,
  SessionDeletionPreparation,
  SessionExecution,
} from '../contract/ports.ts';
import { computeSessionHash } from '../diagnostics/index.ts';
import { SessionExecutionError, toErrorResult } from './execution-errors.ts';
import { ExecutionSelections } from './execution-selection.ts';
import { LiveSessions, type LiveSessionsOptions, type NewChat } from './live-sessions.ts';
import { MessageDispatch, type MessageDispatchOptions } from './message-dispatch.ts';
import { type PersistenceFailure, persistenceGuard } from './persistence-guard.ts';
import { RuntimeConfiguration } from './runtime-configuration.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';
import { SessionRecords } from './session-records.ts';
import { MessageSubmission, type SubmitMessageOptions } from './submit-message.ts';

export interface SessionExecutionOptions
  extends
    Omit<
      LiveSessionsOptions,
      'clock' | 'records' | 'selections' | 'configuration' | 'messages' | 'sessionMcpPreferences'
    >,
    Omit<SubmitMessageOptions, 'clock' | 'diagnostics' | 'records' | 'sessions' | 'guard' | 'managedCliRegistry'>,
    MessageDispatchOptions {
  clock?: Clock;
  sessionMcpPreferences: LiveSessionsOptions['sessionMcpPreferences'] & {
    deleteSession(session: SessionRef): Promise<void>;
    clearEphemeral(session: SessionRef): void;
  };
  onExecutionSelectionCommitted(choice: {
    session: SessionRef;
    selection: ExecutionSelection;
    persistenceMode: PersistenceMode;
  }): Promise<void> | void;
  onPersistenceDiagnostic(failure: PersistenceFailure): void;
}

/**
 * Everything that can be done with sessions. A message goes through the submission, which has its session started, into the
 * session's queue, and from there through the dispatch to the agent.
 */
export class SessionExecutionController implements SessionExecution {
  readonly selections: ExecutionSelections;
  readonly configuration: RuntimeConfiguration;
  readonly #options: SessionExecutionOptions;
  readonly #records = new SessionRecords();
  readonly #sessions: LiveSessions;
  readonly #submission: MessageSubmission;
  readonly #messages: MessageDispatch;
  /** Renewed when everything is stopped: what was asked for before then belongs to a sign-in that has ended. */
  readonly #signIn = new Scope();

  constructor(options: SessionExecutionOptions) {
    this.#options = options;
    const guard = persistenceGuard((failure) => options.onPersistenceDiagnostic(failure));
    const records = this.#records;
    const common = { ...options, clock: options.clock ?? systemClock, guard, records };
    const storeSelection = (session: SessionRef, selection: ExecutionSelection): Promise<void> =>
      guard('execution_selection_committed', session, () => {
        const persistenceMode = records.persistenceModeOf(session);
        return options.onExecutionSelectionCommitted({ session, selection, persistenceMode });
      });
    const configuration = (this.configuration = new RuntimeConfiguration({ ...common, storeSelection }));
    const selections = (this.selections = new ExecutionSelections({ ...common, configuration, storeSelection }));
    const messages = (this.#messages = new MessageDispatch(common));
    const sessions = (this.#sessions = new LiveSessions({ ...common, configuration, selections, messages }));
    this.#submission = new MessageSubmission({ ...common, sessions });
  }

  callerOf(lease?: AuthorizationLease, operationId?: string): Caller {
    const signIn = this.#signIn.ticket();
    return {
      ...(operationId !== undefined && { operationId }),
      check: () => {
        this.#options.remoteCaller.check();
        const isSignedIn = signIn.isCurrent && lease?.assertCurrent() !== false;
        if (!isSignedIn) throw new SessionExecutionError('authentication_required');
      },
    };
  }

  // ---- Sessions in use ----

  getRuntime(session: SessionRef): SessionRuntimeRecord | undefined {
    return this.#records.get(session);
  }

  getRuntimes(): SessionRuntimeRecord[] {
    return this.#records.getAll();
  }

  getRuntimeSnapshot(session: SessionRef): RuntimeSnapshot | undefined {
    return this.getRuntime(session)?.getSnapshot();
  }

  getRuntimeSubagentTurns(session: SessionRef, activityId: string): SubagentTurn['turn'][] | undefined {
    const turns = this.getRuntimeSnapshot(session)?.subagentTurns ?? [];
    const own = turns.find((subagent) => subagent.activityId === activityId && subagent.turn.status === 'running');
    return own && [own.turn];
  }

  getPersistenceMode(session: SessionRef): PersistenceMode {
    return this.#records.persistenceModeOf(session);
  }

  async prepareSessionRuntime(session: SessionRef, operationId?: string): Promise<VoidResult> {
    try {
      await this.getOrResumeRuntime(session, this.callerOf(undefined, operationId));
      return succeeded(undefined);
    } catch (failure) {
      return toErrorResult(failure);
    }
  }

  /** Fails without a word: the first message will tell why. */
  prepareNewChat(chat: NewChat, operationId: string): void {
    this.#sessions.prepareNewChat(chat, this.callerOf(undefined, operationId)).catch(() => {});
  }

  /** Settles when nothing of its agent is left. */
  leaveNewChat(): Promise<void> {
    return this.#sessions.leaveNewChat();
  }

  getOrResumeRuntime(session: SessionRef, caller: Caller): Promise<SessionRuntimeRecord> {
    return this.#sessions.getOrResume(session, caller);
  }

  async putToSleep(session: SessionRef): Promise<void> {
    const record = this.#records.find(session);
    await record?.slot.down('sleep', () => record.started && !record.turnRuns);
  }

  // ---- Messages and turns ----

  get sendingOperationIds(): string[] {
    return this.#submission.underWay;
  }

  submitMessage(
    request: SubmitMessageRequest,
    owner: MessageOwner,
    lease?: AuthorizationLease,
    presentation?: 'internal_control',
  ): Promise<ResultEnvelope<SubmitMessageResult>> {
    const caller = this.callerOf(lease, request.operationId);
    const sender = { owner, caller, ...(lease && { lease }), ...(presentation && { presentation }) };
    return this.#submission.submit(request, sender);
  }

  async cancelTurn({
    operationId,
    session,
    turnId,
  }: {
    operationId: string;
    session: SessionRef;
    turnId: string;
  }): Promise<VoidResult> {
    const record = this.getRuntime(session);
    const turn = record?.snapshot.currentTurn;
    const diagnostics = record?.diagnostics ?? this.#options.diagnostics;
    const report = (level: 'info' | 'warn' | 'error', step: string, fields: Record<string, unknown> = {}): void =>
      diagnostics.emit({
        level,
        event: `turn.cancel.${step}`,
        diagnosticId: operationId,
        operationId,
        vendorType: session.vendorType,
        sessionHash: computeSessionHash(session.nativeSessionId),
        requestedTurnId: turnId,
        ...(record && { runtimeInstanceId: record.snapshot.runtimeInstanceId }),
        ...fields,
      });
    const reject = (code: string, reason: string): VoidResult => {
      report('warn', 'rejected', { reason, currentTurnId: turn?.turnId, currentTurnStatus: turn?.status });
      return errorResult(code);
    };
    report('info', 'received');
    if (!record) return reject('native_session_missing', 'runtime_missing');
    if (!turn) return reject('session_busy', 'turn_missing');
    if (turn.status !== 'running') return reject('session_busy', 'turn_not_running');
    if (turn.turnId !== turnId) return reject('session_busy', 'turn_id_mismatch');
    report('info', 'dispatched');
    try {
      await record.queue.stopCurrentTurn();
      report('info', 'completed');
      return succeeded(undefined);
    } catch (error) {
      report('error', 'failed', { error });
      return errorResult('vendor_unavailable', undefined, 'process', true);
    }
  }

  continueQueue({ session }: { session: SessionRef }): VoidResult {
    const record = this.getRuntime(session);
    if (!record) return errorResult('native_session_missing');
    record.queue.continueQueue();
    return succeeded(undefined);
  }

  cancelQueue({ session }: { session: SessionRef }): VoidResult {
    const record = this.getRuntime(session);
    if (!record) return errorResult('native_session_missing');
    record.queue.cancelQueue();
    return succeeded(undefined);
  }

  // ---- Choices ----

  changeExecutionSelection(
    { session, operationId, ...wanted }: SelectionChoice & { operationId: string; session: SessionRef },
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    return this.selections.changeExecutionSelection(session, wanted, this.callerOf(lease, operationId));
  }

  getInactiveExecutionSelection(session: SessionRef): ExecutionSelection | undefined {
    return this.selections.inactive(session).selection;
  }

  setPermissionMode({ session, permissionMode }: { session: SessionRef; permissionMode: PermissionMode }): VoidResult {
    try {
      this.#options.remoteCaller.check();
    } catch (failure) {
      return toErrorResult(failure);
    }
    this.selections.setPermissionMode(session, permissionMode);
    return succeeded(undefined);
  }

  /** Every session shows at once under which mode its next turn runs. */
  async followAccountMode(): Promise<void> {
    await Promise.all(this.getRuntimes().map((record) => this.#messages.followAccountMode(record)));
  }

  async applyConfiguration({ session }: RuntimeRecord): Promise<boolean> {
    const record = this.getRuntime(session);
    return record?.runtime !== undefined && (await this.configuration.applyNow(record)) === 'applied';
  }

  async setDisabledMcpServers({ session }: RuntimeRecord, names: readonly string[]): Promise<boolean> {
    const record = this.getRuntime(session);
    return record !== undefined && this.configuration.setDisabledMcpServers(record, names);
  }

  // ---- The end of sessions ----

  /** Nobody starts the session again until the preparation is released. */
  async prepareSessionDeletion(session: SessionRef): Promise<SessionDeletionPreparation> {
    const release = this.#sessions.fence(session);
    if (!release) return { status: 'busy' };
    const record = this.#records.find(session);
    if (record?.started && !record.released) {
      const { turnRuns, queue, snapshot } = record;
      if (turnRuns || queue.length > 0 || snapshot.interactions.length > 0) {
        release();
        return { status: 'busy' };
      }
    }
    try {
      await record?.release();
      return { status: 'ready', release };
    } catch {
      release();
      return { status: 'stop_failed' };
    }
  }

  commitSessionDeletion(session: SessionRef): void {
    this.selections.forget(session);
    this.#options.sessionMcpPreferences.deleteSession(session).catch(() => {});
  }

  async endTemporaryRuntime(session: SessionRef): Promise<boolean> {
    const record = this.#records.find(session);
    if (!record) return true;
    return record.persistenceMode === 'ephemeral' && this.configuration.endTemporary(record);
  }

  /** Ends what there is now. What the next sign-in begins meanwhile is not touched. */
  async stopAll(): Promise<void> {
    this.#signIn.renew();
    this.selections.forgetAll();
    await this.#options.lifecycle.stopAll();
  }
}
