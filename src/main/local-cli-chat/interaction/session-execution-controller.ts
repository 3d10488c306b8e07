import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { errorResult, type ResultEnvelope, succeeded, type VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type { SubmitMessageResult } from '#shared-types/local-cli-chat/results.ts';
import {
  type PermissionMode,
  type PersistenceMode,
  sessionHostKey,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/session.ts';
import type {
  DraftSession,
  ExecutionSelection,
  RuntimeSnapshot,
  SelectionChoice,
  Sendability,
  SubagentTurn,
  VendorCapabilities,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { computeSessionHash } from '../diagnostics/index.ts';
import { publicReason, SessionExecutionError, toErrorResult } from './execution-errors.ts';
import { ExecutionSelections } from './execution-selection.ts';
import type { NativeRuntimeFactory } from '../runtime/native-runtime-factory.ts';
import type {
  AuthorizationLease,
  Caller,
  MessageOwner,
  RuntimeRecord,
  SessionDeletionPreparation,
  SessionExecution,
} from '../contract/ports.ts';
import { hasConfigurationTrouble, observeServers, RuntimeConfiguration } from './runtime-configuration.ts';
import { type RuntimeHost, SessionRuntimeRecord, type SessionStart } from './runtime-record.ts';
import { MessageSubmission, type Sender, type SubmitMessageOptions } from './submit-message.ts';
import { normalizedSelection, resolveSelection, type SupplierCatalog } from './supplier-catalog.ts';

const ENRICHMENT_MS = 10_000;

/** Where and with what a stored session goes on. */
export interface ExistingSessionContext extends Partial<SelectionChoice> {
  permissionMode: PermissionMode;
  workingDirectory: string;
  projectRoot?: string;
  sendability: Sendability;
}

export interface SessionExecutionOptions
  extends
    Pick<RuntimeHost, 'revisionClock' | 'outlet' | 'diagnostics' | 'lifecycle' | 'interactions' | 'features'>,
    Pick<SubmitMessageOptions, 'drafts' | 'resources' | 'commands' | 'nativeInputMapper' | 'limitGate'>,
    Pick<SubmitMessageOptions, 'resolveDefaultPermissionMode' | 'remoteCaller' | 'recordMessageSent'> {
  clock?: Clock;
  runtimeFactory: Pick<NativeRuntimeFactory, 'start'>;
  managedCliRegistry: {
    getLaunchTarget(
      vendorType: VendorType,
    ): { ok: true; executablePath: string; registrationId: string } | { ok: false };
    getCapabilities(vendorType: VendorType): VendorCapabilities;
  };
  catalog: SupplierCatalog;
  existingSessions: { resolve(session: SessionRef): Promise<ExistingSessionContext | undefined> };
  sessionMcpPreferences: {
    readDisabled(session: SessionRef, persistenceMode: PersistenceMode): Promise<readonly string[]>;
    deleteSession(session: SessionRef): Promise<void>;
    clearEphemeral(session: SessionRef): void;
  };
  /** Adds to a turn that failed at a usage limit what the service knows about the limit. */
  limitErrorEnricher: {
    shouldEnrich(input: RuntimeInput, supplierId: string): boolean;
    enrich(input: RuntimeInput): Promise<RuntimeInput>;
  };
  /** The first process of a session has started. A failure stops it again. */
  onNativeSessionResolved(start: ResolvedSession): Promise<void>;
  onExecutionSelectionCommitted(choice: {
    session: SessionRef;
    selection: ExecutionSelection;
    persistenceMode: PersistenceMode;
  }): Promise<void> | void;
  onPersistenceDiagnostic(failure: { operation: string; session: SessionRef; error: unknown }): void;
}

export interface ResolvedSession {
  session: SessionRef;
  workingDirectory: string;
  projectRoot?: string;
  operation: 'start' | 'resume';
  persistenceMode: PersistenceMode;
}

/** Owns every session in use. */
export class SessionExecutionController implements SessionExecution {
  readonly selections: ExecutionSelections;
  readonly configuration: RuntimeConfiguration;
  readonly #options: SessionExecutionOptions;
  readonly #host: RuntimeHost;
  readonly #submission: MessageSubmission;
  /** A record leaves this table only when its process is gone. */
  readonly #records = new Map<string, SessionRuntimeRecord>();
  readonly #deleting = new Set<string>();
  /** Renewed when everything is stopped: what was asked for before then belongs to a sign-in that has ended. */
  readonly #signIn = new Scope();

  constructor(options: SessionExecutionOptions) {
    const { clock = systemClock, catalog } = options;
    this.#options = options;
    const records = (): SessionRuntimeRecord[] => this.getRuntimes();
    const storeSelection = (session: SessionRef, selection: ExecutionSelection): Promise<void> =>
      this.#guard('execution_selection_committed', session, () => {
        const persistenceMode = this.getPersistenceMode(session);
        return options.onExecutionSelectionCommitted({ session, selection, persistenceMode });
      });
    this.configuration = new RuntimeConfiguration({
      clock,
      catalog,
      records,
      storeSelection,
      endTemporaryRuntime: (record) => this.#endTemporary(record),
    });
    this.selections = new ExecutionSelections({
      catalog,
      configuration: this.configuration,
      records,
      recordOf: (session) => this.getRuntime(session),
      storeSelection,
    });
    this.#submission = new MessageSubmission({
      ...options,
      clock,
      capabilitiesOf: (vendorType) => options.managedCliRegistry.getCapabilities(vendorType),
      guard: (operation, session, action) => this.#guard(operation, session, action),
      assertUsable: (session) => this.#assertUsable(session),
      persistenceModeOf: (session) => this.getPersistenceMode(session),
      supplierOf: (session) => this.#supplierOf(session),
      launchTarget: (vendorType) => this.#launchTarget(vendorType),
      getOrResume: (session, caller) => this.getOrResumeRuntime(session, caller),
      startDraft: (draft, sender) => this.#startDraft(draft, sender),
    });
    this.#host = {
      ...options,
      clock,
      launchTarget: (vendorType) => this.#launchTarget(vendorType),
      launch: (request, callbacks, caller) => options.runtimeFactory.start(request, callbacks, caller),
      enter: (record, session) => this.#enter(record, session),
      leave: (record) => this.#leave(record),
      sharedConfiguration: (selection) => this.configuration.shared(selection),
      bringInLine: async (record) => (await this.configuration.apply(record)) === 'applied',
      processStarted: observeServers,
      catchUp: (record) => this.configuration.catchUp(record),
      prepareMessage: (record, message) => this.#submission.prepare(record, message),
      followAccountMode: (record) => this.#submission.followAccountMode(record),
      enrich: (input, supplierId) => this.#enrich(input, supplierId, clock),
    };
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
    const record = this.#records.get(sessionHostKey(session));
    return record?.started && !record.released ? record : undefined;
  }

  getRuntimes(): SessionRuntimeRecord[] {
    return [...this.#records.values()].filter(({ started, released }) => started && !released);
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
    return this.getRuntime(session)?.persistenceMode ?? 'persistent';
  }

  async prepareSessionRuntime(session: SessionRef, operationId?: string): Promise<VoidResult> {
    try {
      await this.getOrResumeRuntime(session, this.callerOf(undefined, operationId));
      return succeeded(undefined);
    } catch (failure) {
      return toErrorResult(failure);
    }
  }

  async getOrResumeRuntime(session: SessionRef, caller: Caller): Promise<SessionRuntimeRecord> {
    this.#assertUsable(session);
    const record = await this.#open(session, caller);
    // An agent that is slow to answer amid its work is not replaced for that.
    if (record.started && record.turnRuns) return record;
    // Its model has been deleted: there is nothing to start it with until the user chooses another.
    if (record.started && !record.snapshot.selection) return record;
    try {
      await record.slot.up(caller);
    } catch (failure) {
      caller.check();
      this.#assertUsable(session);
      throw failure;
    }
    if (hasConfigurationTrouble(record) && !record.turnRuns) await this.configuration.applyNow(record);
    return record;
  }

  async putToSleep(session: SessionRef): Promise<void> {
    const record = this.#records.get(sessionHostKey(session));
    await record?.slot.down('sleep', () => record.started && !record.turnRuns);
  }

  async #open(session: SessionRef, caller: Caller): Promise<SessionRuntimeRecord> {
    const key = sessionHostKey(session);
    let start: SessionStart | undefined;
    for (;;) {
      const record = this.#records.get(key);
      if (record && !record.released) {
        if (record.started) return record;
        // A first start that has failed is tried again with what the session has by now: its model may be gone.
        const isStarting = record.slot.isBusy;
        if (start && !isStarting) record.selection = start.selection;
        if (start || isStarting) {
          this.selections.takeOver(record, session);
          return record;
        }
      }
      // What an earlier sign-in has left behind ends first.
      if (record?.released) await record.release();
      else if (start) this.#records.set(key, new SessionRuntimeRecord(start, this.#host));
      else start = await this.#startOf(session);
      caller.check();
      this.#assertUsable(session);
    }
  }

  async #startOf(session: SessionRef): Promise<SessionStart> {
    const { vendorType, nativeSessionId } = session;
    const context = await this.#options.existingSessions.resolve(session);
    if (!context) throw new SessionExecutionError('native_session_missing');
    const { permissionMode, workingDirectory, projectRoot, sendability } = context;
    if (!sendability.canSend) throw new SessionExecutionError(publicReason(sendability.reason));
    const selection =
      this.selections.inactive(session).selection ?? (await this.#publishedSelection(vendorType, context));
    return {
      vendorType,
      nativeSessionId,
      persistenceMode: 'persistent',
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      permissionMode,
      selection,
    };
  }

  async #publishedSelection(
    vendorType: VendorType,
    { supplierId, modelId, requestedReasoningEffort }: Partial<SelectionChoice>,
  ): Promise<ExecutionSelection> {
    if (!supplierId || !modelId) throw new SessionExecutionError('provider_unavailable');
    const { catalog } = this.#options;
    const wanted = { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
    const choice = await normalizedSelection(catalog, vendorType, wanted);
    await resolveSelection(catalog, vendorType, choice);
    return { ...choice, vendorType, catalogRevision: await catalog.getCatalogRevision() };
  }

  async #startDraft(draft: DraftSession, { caller, owner }: Sender): Promise<SessionRuntimeRecord> {
    const { vendorType, persistenceMode } = draft;
    const { temporarySession } = this.#options.managedCliRegistry.getCapabilities(vendorType);
    if (persistenceMode === 'ephemeral' && !temporarySession) {
      throw new SessionExecutionError('unsupported_capability');
    }
    const selection = await this.#publishedSelection(vendorType, draft);
    const accountMode = await this.#options.resolveDefaultPermissionMode();
    caller.check();
    const record = new SessionRuntimeRecord({ ...draft, selection }, this.#host);
    // A paired browser has chosen the mode for this chat alone.
    if (typeof owner !== 'number') record.accountModeAtStart = accountMode;
    try {
      await record.slot.up(caller);
      return record;
    } catch (failure) {
      void record.release().catch(() => {});
      caller.check();
      throw failure;
    }
  }

  async #enter(record: SessionRuntimeRecord, session: SessionRef): Promise<void> {
    const key = sessionHostKey(session);
    const isNew = this.#records.get(key) !== record;
    if (isNew && this.#records.has(key)) throw new Error('Local CLI session runtime is already active');
    const { workingDirectory, projectRoot, persistenceMode } = record;
    await this.#options.onNativeSessionResolved({
      session,
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      operation: isNew ? 'start' : 'resume',
      persistenceMode,
    });
    const disabled = await this.#options.sessionMcpPreferences.readDisabled(session, persistenceMode);
    record.disabledMcpServerNames = new Set(disabled);
    this.selections.takeOver(record, session);
    this.#records.set(key, record);
  }

  #leave(record: SessionRuntimeRecord): void {
    for (const [key, own] of this.#records) if (own === record) this.#records.delete(key);
    this.#options.lifecycle.forgetSession(record);
  }

  #launchTarget(vendorType: VendorType): { executablePath: string; registrationId: string } {
    const target = this.#options.managedCliRegistry.getLaunchTarget(vendorType);
    if (!target.ok) throw new SessionExecutionError('vendor_unavailable');
    return target;
  }

  #assertUsable(session: SessionRef): void {
    if (this.#deleting.has(sessionHostKey(session))) throw new SessionExecutionError('session_busy');
  }

  /** The one that the next message runs on, whatever the session has used so far. */
  async #supplierOf(session: SessionRef): Promise<string> {
    const chosen = this.getRuntime(session)?.selection ?? this.selections.inactive(session).selection;
    return (chosen ?? (await this.#startOf(session)).selection).supplierId;
  }

  #enrich(input: RuntimeInput, supplierId: string, clock: Clock): Promise<RuntimeInput> | undefined {
    const { limitErrorEnricher } = this.#options;
    if (!limitErrorEnricher.shouldEnrich(input, supplierId)) return undefined;
    // Everything that the agent says next waits for it.
    return boundedWait(limitErrorEnricher.enrich(input), ENRICHMENT_MS, { clock }).catch(() => input);
  }

  /** What is only written down for later must not fail what has been done. */
  async #guard(operation: string, session: SessionRef, action: () => Promise<void> | void): Promise<void> {
    try {
      await action();
    } catch (error) {
      this.#options.onPersistenceDiagnostic({ operation, session, error });
    }
  }

  // ---- Messages and turns ----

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
    const key = sessionHostKey(session);
    if (this.#deleting.has(key)) return { status: 'busy' };
    this.#deleting.add(key);
    let isFenced = true;
    const release = (): void => {
      if (isFenced) this.#deleting.delete(key);
      isFenced = false;
    };
    const record = this.#records.get(key);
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
    const record = this.#records.get(sessionHostKey(session));
    if (!record) return true;
    return record.persistenceMode === 'ephemeral' && this.#endTemporary(record);
  }

  async #endTemporary(record: SessionRuntimeRecord): Promise<boolean> {
    try {
      await record.release();
      this.#options.sessionMcpPreferences.clearEphemeral(record.session);
      return true;
    } catch {
      return false;
    }
  }

  /** Ends what there is now. What the next sign-in begins meanwhile is not touched. */
  async stopAll(): Promise<void> {
    this.#signIn.renew();
    this.selections.forgetAll();
    await this.#options.lifecycle.stopAll();
  }
}
