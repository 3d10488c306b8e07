import { Scope } from '#app-shared/base/scope.ts';
import { errorResult, type ResultEnvelope, succeeded, type VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { RegisterInputFilesPayload } from '#shared-types/local-cli-chat/internal-codecs.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type {
  ComposerCommand,
  ExecutionSelectionOptions,
  NewSessionSelection,
  RegisteredInputFile,
  ResolvedExecutionSelection,
  SubmitMessageResult,
} from '#shared-types/local-cli-chat/results.ts';
import { isSameSession, type PermissionMode, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  DraftSession,
  RuntimeSnapshot,
  SelectionChoice,
  WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { ExistingSessionContext, NewChat } from './live-sessions.ts';
import { DraftOperations, type DraftOperationsOptions } from './drafts/draft-operations.ts';
import type { DefaultDraftWorkingDirectory } from './drafts/default-draft-working-directory.ts';
import type { ExistingSessionContextResolver } from './existing-session-context.ts';
import type { PreparedChatOptions } from './prepared-chat.ts';
import { InteractionRegistry } from './interaction-registry.ts';
import { answerOf, outcomeOf, toOperationFailure } from './operation-failure.ts';
import type {
  AuthorizationLease,
  DraftPort,
  InteractionBinding,
  InteractionPort,
  MessageOwner,
  RevisionClock,
  RuntimeRecord,
  SessionDeletionPreparation,
  SessionExecution,
} from '../contract/ports.ts';
import { availableSelection, executionSelectionOptions, type SelectionCatalog } from './selection-options.ts';

/** A new chat that has no draft yet. */
export interface ComposerContext {
  contextId: string;
  supplierId: string;
  modelId: string;
  workingDirectory: string;
  projectRoot?: string;
}

/** Without a folder it gets the one that its draft will get. */
export type ComposerContextRequest = Omit<ComposerContext, 'workingDirectory' | 'projectRoot'> & {
  workingDirectory?: string;
};

export interface ComposerCommandRequest {
  session?: SessionRef;
  draftId?: string;
  context?: ComposerContextRequest;
  query?: string;
}

/** A session that keeps a mode of its own until the account's mode changes. */
export interface LocalSessionExecution extends SessionExecution {
  /** Of the messages that are not answered yet. */
  readonly sendingOperationIds: string[];
  prepareNewChat(chat: NewChat, operationId: string): void;
  leaveNewChat(): Promise<void>;
  getRuntime(session: SessionRef): (RuntimeRecord & { accountModeAtStart?: PermissionMode }) | undefined;
}

export interface InteractionOperationsOptions
  extends Omit<DraftOperationsOptions, 'callerOf' | 'bumpRevision'>, Pick<PreparedChatOptions, 'stateOfFolder'> {
  defaultWorkingDirectory: Pick<DefaultDraftWorkingDirectory, 'resolve' | 'lend' | 'takeBack'>;
  revisionClock: RevisionClock;
  /** The controller gets its drafts and prompts from here. */
  createExecution(ports: { drafts: DraftPort; interactions: InteractionPort }): LocalSessionExecution;
  catalog: SelectionCatalog;
  existingSessions: Pick<ExistingSessionContextResolver, 'resolve'>;
  inputFiles: {
    registerInputFiles(
      payload: RegisterInputFilesPayload,
      owner: MessageOwner,
      session?: SessionRef,
      lease?: AuthorizationLease,
    ): Promise<ResultEnvelope<RegisteredInputFile[]>>;
  };
  composerCommands: {
    list(
      target: { session: SessionRef } | { draft: DraftSession } | { context: ComposerContext },
      query: string,
      lease?: AuthorizationLease,
    ): Promise<ComposerCommand[]>;
  };
}

/** Everything that the local chat asks of session execution. */
export class InteractionOperations {
  readonly drafts: DraftOperations;
  readonly interactions = new InteractionRegistry();
  readonly execution: LocalSessionExecution;
  readonly #options: InteractionOperationsOptions;
  #activeSession: SessionRef | undefined;
  /** Renewed by every request, as only the newest one counts. */
  readonly #activeSessionChoice = new Scope();
  readonly #newSessionChoice = new Scope();
  /** The new chat that an agent was started for. */
  #preparedContextId: string | undefined;

  constructor(options: InteractionOperationsOptions) {
    this.#options = options;
    this.drafts = new DraftOperations({
      ...options,
      callerOf: (lease, operationId) => this.execution.callerOf(lease, operationId),
      bumpRevision: () => this.#bumpRevision(),
    });
    this.execution = options.createExecution({
      drafts: this.drafts,
      interactions: {
        registerRuntime: (binding) => this.#registerRuntime(binding),
        open: (interaction) => this.interactions.open(interaction),
        cancelNative: (runtimeInstanceId, requestId) => this.interactions.cancelNative(runtimeInstanceId, requestId),
      },
    });
  }

  /** What is unread, others know. */
  getSnapshot(): ResultEnvelope<Omit<WorkspaceSnapshot, 'unread'>> {
    return succeeded({
      schemaVersion: 1,
      revision: this.#options.revisionClock.current(),
      ...(this.#activeSession && { activeSession: this.#activeSession }),
      drafts: this.drafts.list(),
      sendingOperationIds: this.execution.sendingOperationIds,
      runtimes: this.#runtimes(),
      capabilities: this.#options.getCapabilities(),
    });
  }

  /**
   * The running agents, and of the sessions without one those whose messages wait for the user, and those that ended amid
   * a turn: what was said in it the agent may not have stored.
   */
  #runtimes(): RuntimeSnapshot[] {
    const running = this.interactions.getRuntimeSnapshots();
    const isTold = ({ session, snapshot: { queue, currentTurn } }: RuntimeRecord): boolean =>
      (queue.length > 0 || currentTurn?.status === 'interrupted' || currentTurn?.status === 'failed') &&
      !running.some((runtime) => isSameSession(runtime.session, session));
    const others = this.execution.getRuntimes().filter(isTold);
    return [...running, ...others.flatMap(({ session }) => this.execution.getRuntimeSnapshot(session) ?? [])];
  }

  // ---- The session on screen ----

  async setActiveSession(
    { operationId, session, writing }: { operationId: string; session?: SessionRef; writing?: boolean },
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    const latest = this.#activeSessionChoice.renew();
    const { execution } = this;
    void this.#leaveNewChat();
    const context = session && (await this.#options.existingSessions.resolve(session));
    const record = session && execution.getRuntime(session);
    if (session && !context && !record) return errorResult('native_session_missing');
    if (!latest.isCurrent) return succeeded(undefined);
    this.#activeSession = session;
    this.#bumpRevision();
    if (!session) return succeeded(undefined);
    // The mode that it has already would count as chosen anew, which ends what the user has allowed for the session.
    const ownMode = record?.accountModeAtStart ?? record?.snapshot.permissionMode;
    if (context && context.permissionMode !== ownMode) {
      const chosen = execution.setPermissionMode({ session, permissionMode: context.permissionMode });
      if (!chosen.ok) return chosen;
    }
    if (!writing || context?.sendability.canSend === false) return succeeded(undefined);
    // Codex starts with an archived session only by taking it back, which needs more than a key.
    const isReady = !context?.acceptedRuntimeProjection && !context?.archived;
    const canStart = record !== undefined || (isReady && (await this.#asksNothing(context)));
    // The message will find the agent running. Should it not start, that message tells why.
    if (canStart && latest.isCurrent && lease?.assertCurrent() !== false) {
      // The start outlasts this request and its lease. The end of the sign-in stops it all the same.
      void execution.prepareSessionRuntime(session, operationId);
    }
    return succeeded(undefined);
  }

  /** A question about the folder would take the keys of whoever is writing. The message asks it. */
  async #asksNothing(context: ExistingSessionContext | undefined): Promise<boolean> {
    const state = context && (await this.#options.stateOfFolder(context.workingDirectory).catch(() => undefined));
    return state !== undefined;
  }

  /** While its first message is written the agent starts. Nobody sees that, and another chat on screen ends it. */
  async prepareNewChat(
    { operationId, ...context }: Omit<NewChat, 'workingDirectory'> & ComposerContextRequest & { operationId: string },
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    const choice = this.#activeSessionChoice.ticket();
    const { defaultWorkingDirectory } = this.#options;
    this.#preparedContextId = context.contextId;
    const chat = await this.#located(context, (contextId) => defaultWorkingDirectory.lend(contextId));
    const isWanted = choice.isCurrent && lease?.assertCurrent() !== false;
    if (isWanted) this.execution.prepareNewChat(chat, operationId);
    return succeeded(undefined);
  }

  async #leaveNewChat(): Promise<void> {
    const contextId = this.#preparedContextId;
    this.#preparedContextId = undefined;
    const isLeft = this.execution.leaveNewChat();
    if (contextId !== undefined) await this.#options.defaultWorkingDirectory.takeBack(contextId, isLeft);
  }

  async registerInputFiles(
    payload: RegisterInputFilesPayload,
    owner: MessageOwner,
    lease?: AuthorizationLease,
  ): Promise<ResultEnvelope<RegisteredInputFile[]>> {
    const { draftId, operationId, session = this.#activeSession } = payload;
    if (draftId !== undefined && !this.drafts.get(draftId)) return errorResult('draft_missing');
    if (draftId === undefined && !session) return errorResult('native_session_missing');
    const caller = this.execution.callerOf(lease, operationId);
    const registered = await this.#options.inputFiles.registerInputFiles(payload, owner, session, lease);
    try {
      caller.check();
    } catch (reason) {
      return toOperationFailure(reason);
    }
    if (!registered.ok || draftId === undefined) return registered;
    const accepted = await this.drafts.acceptRegisteredFilesForTarget(draftId, registered.data);
    return accepted.ok ? registered : accepted;
  }

  // ---- Choices ----

  listExecutionSelectionOptions(): Promise<ResultEnvelope<ExecutionSelectionOptions>> {
    return answerOf(() => executionSelectionOptions(this.#options.catalog).catch(refuseWithoutProvider));
  }

  resolveExecutionSelection({ session }: { session: SessionRef }): Promise<ResultEnvelope<ResolvedExecutionSelection>> {
    const { catalog, existingSessions } = this.#options;
    const inUse =
      this.execution.getRuntime(session)?.snapshot.selection ?? this.execution.getInactiveExecutionSelection(session);
    return answerOf(async () => {
      const choice = inUse ?? (await existingSessions.resolve(session).catch(() => undefined));
      return availableSelection(catalog, session.vendorType, choice).catch(refuseWithoutProvider);
    });
  }

  async changeExecutionSelection(
    request: SelectionChoice & { operationId: string; session?: SessionRef; draftId?: string },
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    const { session, draftId, ...wanted } = request;
    if (session) return this.execution.changeExecutionSelection({ ...wanted, session }, lease);
    if (draftId === undefined) return errorResult('invalid_request');
    return this.drafts.changeExecutionSelection({ ...wanted, draftId }, lease);
  }

  setNewSessionExecutionSelection(
    { operationId, vendorType, ...wanted }: NewSessionSelection & { operationId: string },
    accountId: string,
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    return outcomeOf(async () => {
      const { catalog } = this.#options;
      if (vendorType !== 'claude_code') throw new Error('provider_unavailable');
      const latest = this.#newSessionChoice.renew();
      const caller = this.execution.callerOf(lease, operationId);
      const selection = await catalog.normalizeSelection({ vendorType, selection: wanted });
      if (!selection) throw new Error('provider_unavailable');
      caller.check();
      if (latest.isCurrent) await catalog.setNewSessionSelection({ accountId, vendorType, selection });
    });
  }

  listComposerCommands(
    { session, draftId, context, query = '' }: ComposerCommandRequest,
    lease?: AuthorizationLease,
  ): Promise<ResultEnvelope<ComposerCommand[]>> {
    return answerOf(async () => {
      const { composerCommands } = this.#options;
      if ([session, draftId, context].filter((place) => place !== undefined).length !== 1) {
        throw new Error('invalid_request');
      }
      if (session) return composerCommands.list({ session }, query, lease);
      if (context) return composerCommands.list({ context: await this.#located(context) }, query, lease);
      const draft = draftId === undefined ? undefined : this.drafts.get(draftId);
      if (!draft) throw new Error('native_session_missing');
      return composerCommands.list({ draft }, query, lease);
    });
  }

  // ---- Messages ----

  submitMessage(
    request: SubmitMessageRequest,
    owner: MessageOwner = 0,
    lease?: AuthorizationLease,
  ): Promise<ResultEnvelope<SubmitMessageResult>> {
    const { draftId } = request;
    const send = () => this.execution.submitMessage(request, owner, lease);
    const sent = draftId === undefined ? send() : this.drafts.submit(draftId, send);
    return sent.finally(() => this.#options.revisionClock.next());
  }

  // ---- The end of sessions ----

  prepareSessionDeletion(session: SessionRef): Promise<SessionDeletionPreparation> {
    return this.execution.prepareSessionDeletion(session);
  }

  commitSessionDeletion(session: SessionRef): void {
    this.execution.commitSessionDeletion(session);
    if (!this.#activeSession || !isSameSession(this.#activeSession, session)) return;
    this.#activeSession = undefined;
    this.#bumpRevision();
  }

  /** Ends what there is now. What the next sign-in begins meanwhile is not touched. */
  async stopAll(): Promise<void> {
    const left = this.#leaveNewChat();
    const stopped = this.execution.stopAll();
    this.drafts.discardAll();
    this.interactions.clearAll();
    this.#activeSessionChoice.renew();
    this.#activeSession = undefined;
    this.#bumpRevision();
    await stopped;
    await left;
  }

  #registerRuntime(binding: InteractionBinding): () => void {
    if (binding.revisionClock !== this.#options.revisionClock) throw new Error('revision_clock_mismatch');
    this.#bumpRevision();
    let unregister: (() => void) | undefined = this.interactions.registerRuntime(binding);
    return () => {
      if (!unregister) return;
      unregister();
      unregister = undefined;
      this.#bumpRevision();
    };
  }

  /** A chat without a folder of its own lists its commands for the one that its draft will get. */
  async #located<Context extends ComposerContextRequest>(
    context: Context,
    folderOf = (contextId: string) => this.#options.defaultWorkingDirectory.resolve(contextId),
  ): Promise<Context & { workingDirectory: string; projectRoot?: string }> {
    const { workingDirectory: chosen, contextId } = context;
    if (chosen?.trim()) return { ...context, workingDirectory: chosen, projectRoot: chosen };
    return { ...context, workingDirectory: await folderOf(contextId) };
  }

  /** The workbench looks different now, and no event tells of it. */
  #bumpRevision(): void {
    this.#options.revisionClock.next();
  }
}

function refuseWithoutProvider(): never {
  throw new Error('provider_unavailable');
}
