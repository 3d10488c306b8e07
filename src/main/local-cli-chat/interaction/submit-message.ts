import { boundedWait, type Clock } from '#app-shared/base/clock.ts';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import { errorResult, LocalCliOperationError, type UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { ErrorCategory, ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type { SubmitMessageResult } from '#shared-types/local-cli-chat/results.ts';
import { sessionHostKey, type SessionRef, type VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession, SelectionChoice, VendorCapabilities } from '#shared-types/local-cli-chat/snapshots.ts';
import { type LocalCliDiagnostics, redactingDiagnostics } from '../diagnostics/index.ts';
import { publicReason, toErrorResult } from './execution-errors.ts';
import type {
  AuthorizationLease,
  Caller,
  ComposerCommandPort,
  DraftPort,
  MessageOwner,
  MessageResourcePort,
  RemoteAdmission,
} from '../contract/ports.ts';
import type { LiveSessions } from './live-sessions.ts';
import type { DispatchContext } from './message-dispatch.ts';
import type { PersistenceGuard } from './persistence-guard.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';
import type { QueuedMessage, SubmitOutcome } from './session-input-queue.ts';
import type { SessionRecords } from './session-records.ts';

const LIMIT_CHECK_MS = 10_000;

/** Who sends, and for whom. */
export interface Sender {
  owner: MessageOwner;
  caller: Caller;
  lease?: AuthorizationLease;
  presentation?: 'internal_control';
}

export interface SubmitMessageOptions {
  clock: Clock;
  diagnostics: LocalCliDiagnostics;
  drafts: DraftPort;
  resources: MessageResourcePort;
  commands: ComposerCommandPort;
  managedCliRegistry: {
    getCapabilities(vendorType: VendorType): Pick<VendorCapabilities, 'imageInput' | 'regularFileInput'>;
  };
  /** Whether the user's subscription still allows a message. */
  limitGate: { check(supplierId: string): Promise<{ ok: true } | { ok: false; error: UnifiedError }> };
  remoteCaller: RemoteAdmission;
  recordMessageSent(message: {
    vendorType: VendorType;
    selection: SelectionChoice;
    occurredAt: string;
    /** Absent for a message of a paired browser. */
    windowId?: number | undefined;
    authorization?: AuthorizationLease;
  }): void;
  /** Tells of a failure that does not concern the message. */
  guard: PersistenceGuard;
  records: SessionRecords;
  sessions: LiveSessions;
}

/** The way of a message from the page into the queue of its session. */
export class MessageSubmission {
  readonly #options: SubmitMessageOptions;
  /** From the first check to the answer. */
  readonly #underWay = new Set<string>();
  /** Messages enter the queue of their session as they came, however long the checks of each take. */
  readonly #arrivals = new KeyedSerialQueue<string>();

  constructor(options: SubmitMessageOptions) {
    this.#options = options;
  }

  get underWay(): string[] {
    return [...this.#underWay];
  }

  async submit(request: SubmitMessageRequest, sender: Sender): Promise<ResultEnvelope<SubmitMessageResult>> {
    const { operationId, session, draftId, resourceIds } = request;
    const submit = { diagnosticId: operationId, operationId, vendorType: session?.vendorType };
    const counts = { draft: draftId !== undefined, resourceCount: resourceIds.length };
    this.#diagnosticsOf(request).emit({ level: 'info', event: 'submit.received', ...submit, ...counts });
    if ((session === undefined) === (draftId === undefined)) return errorResult('invalid_request');
    if (this.#underWay.has(operationId)) return errorResult('session_busy');
    this.#underWay.add(operationId);
    const caller = { ...sender.caller, check: () => refusing(() => sender.caller.check()) };
    try {
      caller.check();
      return session
        ? await this.#toSession(session, request, { ...sender, caller })
        : await this.#throughDraft(draftId!, request, { ...sender, caller });
    } catch (failure) {
      return toErrorResult(failure);
    } finally {
      this.#underWay.delete(operationId);
    }
  }

  #diagnosticsOf({ session, draftId }: SubmitMessageRequest): LocalCliDiagnostics {
    const { diagnostics, drafts, records } = this.#options;
    const persistenceMode = session ? records.persistenceModeOf(session) : drafts.get(draftId ?? '')?.persistenceMode;
    return persistenceMode === 'ephemeral' ? redactingDiagnostics(diagnostics) : diagnostics;
  }

  async #toSession(
    session: SessionRef,
    request: SubmitMessageRequest,
    sender: Sender,
  ): Promise<ResultEnvelope<SubmitMessageResult>> {
    const { sessions } = this.#options;
    refusing(() => sessions.assertUsable(session));
    const admission = sessions
      .supplierOf(session)
      .then((supplierId) => this.#admit({ session }, supplierId, request, sender));
    admission.catch(() => {});
    const sent = await this.#arrivals.run(sessionHostKey(session), async () => {
      const message = await admission;
      const record = await sessions.getOrResume(session, sender.caller);
      sender.caller.check();
      refusing(() => sessions.assertUsable(session));
      // Its deletion has begun, and been given up, while the agent started.
      if (record.released) throw refusal('session_busy');
      assertSendable(record);
      return { record, outcome: this.#send(record, message, sender) };
    });
    return resultOf(sent.record.session, request.operationId, await sent.outcome);
  }

  async #throughDraft(
    draftId: string,
    request: SubmitMessageRequest,
    sender: Sender,
  ): Promise<ResultEnvelope<SubmitMessageResult>> {
    const draft = this.#options.drafts.get(draftId);
    if (!draft) throw refusal('native_session_missing', 'protocol', { message: 'draft_missing' });
    const message = await this.#admit({ draft }, draft.supplierId, request, sender);
    const record = await this.#options.sessions.startDraft(draft, sender);
    let outcome: SubmitOutcome | undefined;
    try {
      sender.caller.check();
      outcome = await this.#send(record, message, sender);
      // Nobody would see a message wait in a session that does not exist yet.
      if (outcome.status === 'queued') throw refusal('provider_unavailable', 'model', { retryable: true });
    } finally {
      if (outcome?.status !== 'accepted') void record.release().catch(() => {});
    }
    if (outcome.status === 'accepted') await this.#finishDraft(draftId, request, sender.owner, message.parts, record);
    return resultOf(record.session, message.operationId, outcome);
  }

  /** Everything that can be said against a message before it needs an agent. */
  async #admit(
    target: { session?: SessionRef; draft?: DraftSession },
    supplierId: string,
    request: SubmitMessageRequest,
    { owner, caller, presentation }: Sender,
  ): Promise<QueuedMessage<DispatchContext>> {
    const { operationId, text, composerCommandId: commandId } = request;
    const { clock, limitGate, sessions, commands } = this.#options;
    const { vendorType } = (target.session ?? target.draft)!;
    caller.check();
    // A silent service must not keep anybody from writing.
    const limit = await boundedWait(limitGate.check(supplierId), LIMIT_CHECK_MS, { clock }).catch(() => undefined);
    caller.check();
    if (limit && !limit.ok) throw refusal(limit.error.code!, limit.error.category, limit.error);
    refusing(() => sessions.launchTarget(vendorType));
    const command = commandId === undefined ? undefined : await commands.resolve({ ...target, commandId, text });
    if (vendorType === 'claude_code' && !command && LEAVES_SESSION.test(text)) throw refusal('unsupported_capability');
    caller.check();
    const resources = await this.#resourcesOf(target, request, owner);
    caller.check();
    this.#assertAccepted(vendorType, resources);
    const parts: MessagePart[] = resources.map((resource) => ({ type: 'resource', resource }));
    // Without the sign it would no longer be the text that the history tells.
    if (text.trim() !== '') parts.unshift({ type: 'text', text: command?.codexSkill ? `/${text}` : text });
    if (parts.length === 0) throw refusal('invalid_request', 'protocol', { message: 'empty_message' });
    const context: DispatchContext = {
      owner,
      ...(target.draft && { draftId: target.draft.draftId }),
      ...(presentation && { presentation }),
      ...(command && { command }),
    };
    return { operationId, parts, context };
  }

  async #resourcesOf(
    { session, draft }: { session?: SessionRef; draft?: DraftSession },
    { resourceIds }: SubmitMessageRequest,
    owner: MessageOwner,
  ): Promise<ResourceDescriptor[]> {
    if (resourceIds.length === 0) return [];
    const known = draft
      ? draft.resources
      : unwrapped(await this.#options.resources.resolveDescriptorsForInput({ owner, resourceIds, session: session! }));
    return resourceIds.map((id) => {
      const resource = known.find(({ resourceId }) => resourceId === id);
      if (!resource) throw refusal('unsupported_capability', 'protocol', { message: 'resource_unavailable' });
      return resource;
    });
  }

  #assertAccepted(vendorType: VendorType, resources: readonly ResourceDescriptor[]): void {
    if (resources.length === 0) return;
    const { imageInput, regularFileInput } = this.#options.managedCliRegistry.getCapabilities(vendorType);
    if (!resources.every(({ kind }) => (kind === 'image' ? imageInput : regularFileInput))) {
      throw refusal('unsupported_capability');
    }
  }

  async #send(
    record: SessionRuntimeRecord,
    { operationId, parts, context }: QueuedMessage<DispatchContext>,
    { owner, lease }: Sender,
  ): Promise<SubmitOutcome> {
    refusing(() => this.#options.sessions.launchTarget(record.vendorType));
    // From here on a remote client that loses its access no longer stops the message.
    this.#options.remoteCaller.commit();
    const { presentation: origin } = context;
    const outcome = new Promise<SubmitOutcome>((answer) =>
      record.queue.submit(operationId, parts, { context, answer, ...(origin && { origin }) }),
    );
    const { supplierId, modelId, requestedReasoningEffort } = record.selection;
    this.#options.recordMessageSent({
      vendorType: record.vendorType,
      selection: { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) },
      occurredAt: new Date(this.#options.clock.now()).toISOString(),
      ...(typeof owner === 'number' && { windowId: owner }),
      ...(lease && { authorization: lease }),
    });
    return outcome;
  }

  async #finishDraft(
    draftId: string,
    { text, resourceIds }: SubmitMessageRequest,
    owner: MessageOwner,
    parts: readonly MessagePart[],
    record: SessionRuntimeRecord,
  ): Promise<void> {
    const { drafts, guard, resources: registry } = this.#options;
    const { session, persistenceMode } = record;
    const resources = parts.flatMap((part) => (part.type === 'resource' ? [part.resource] : []));
    const selection = record.snapshot.selection ?? record.selection;
    await guard('draft_accepted', session, async () => {
      const bound = await registry.bindToSession(owner, draftId, session, resourceIds);
      if (!bound.ok) throw new Error('resource_binding_failed');
    });
    await guard('draft_accepted', session, () =>
      drafts.accepted({ draftId, session, text, resources, selection, persistenceMode }),
    );
    // A paired browser that has looked before the session was listed knows nothing of it.
    record.repeatSnapshot();
    const title = drafts.titleOf(text, resources);
    if (title !== '') record.publishSessionEvent({ type: 'title.changed', title, titleSource: 'temporary' });
  }
}

/** After these Claude Code stores whatever is said under another session, where nobody would find it again. */
const LEAVES_SESSION = /^\s*\/(?:clear|reset|new)(?!\S)/;

const refusal = (
  code: string,
  category: ErrorCategory = 'protocol',
  extra: Partial<UnifiedError> = {},
): LocalCliOperationError => new LocalCliOperationError(category, code, extra);

/** What speaks against a message before its agent starts, or after, is no failure of the agent's process. */
function refusing<T>(check: () => T): T {
  try {
    return check();
  } catch (failure) {
    const { code = '', category } = toErrorResult(failure).error;
    throw category === 'process' ? refusal(code) : failure;
  }
}

function unwrapped<T>(result: ResultEnvelope<T>): T {
  if (result.ok) return result.data;
  throw refusal(result.error.code ?? 'unsupported_capability', result.error.category, result.error);
}

/** A new message tries again what has failed before, and may wait behind a running turn for what the user still has to do. */
function assertSendable(record: SessionRuntimeRecord): void {
  const { queue, turnRuns, snapshot } = record;
  if (queue.pausedReason === 'mcp_reload_failed') queue.continueQueue();
  const { pausedReason } = queue;
  if (turnRuns && (pausedReason === 'restart_failed' || pausedReason === 'selection_required')) return;
  if (pausedReason === 'selection_required') throw refusal('unsupported_capability', 'process');
  const { canSend, reason } = snapshot.sendability;
  // The others wait for credits.
  if (canSend && pausedReason === 'provider_unavailable') return;
  if (queue.state === 'paused') throw refusal('provider_unavailable', 'model', { retryable: true });
  if (!canSend) throw refusal(publicReason(reason), 'process');
}

function resultOf(
  session: SessionRef,
  diagnosticId: string,
  outcome: SubmitOutcome,
): ResultEnvelope<SubmitMessageResult> {
  switch (outcome.status) {
    case 'accepted':
      return { ok: true, data: { status: 'accepted', session, turnId: outcome.turnId } };
    case 'queued':
      return { ok: true, data: { status: 'queued', session, queueItemId: outcome.queueItemId } };
    case 'acceptance_unknown': {
      const { error } = errorResult('input_acceptance_unknown', undefined, 'protocol', false, { diagnosticId });
      return { ok: true, data: { status: 'acceptance_unknown', session, error } };
    }
    case 'rejected': {
      const { category, code, retryable } = outcome.error;
      return errorResult(code, undefined, category, retryable, { diagnosticId });
    }
  }
}
