import { boundedWait } from '#app-shared/base/clock.ts';
import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { isSameSession, type PermissionMode, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { isText, type JsonObject, objectIn, textIn } from '../../kit/json.ts';
import {
  changedPathsOf,
  type CodexAppServerClient,
  type CodexInteraction,
  CodexJsonRpcError,
  type CodexNotification,
  codexThreadIdOf,
  readCodexRolloutToolOutputs,
} from '../adapters/codex/index.ts';
import type { CodexEventConverter } from '../adapters/unified/codex/codex-event-converter.ts';
import { normalizeErrorReport } from '../adapters/unified/errors.ts';
import { codexProposedDiff } from '../adapters/unified/proposed-changes.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { shortErrorCode } from '../diagnostics/index.ts';
import type { DispatchError, DispatchOutcome, NativeRuntimeHandle } from '../contract/native-runtime.ts';
import type { McpStartupTracker } from './mcp-startup.ts';
import type { NativeLaunchOptions, NativeLaunchRequest } from './native-launch.ts';
import { AgentPermissionMode, codexTurnPermissionSettings } from '../adapters/permission-modes.ts';
import type { RuntimeOutput } from './runtime-output.ts';

export interface CodexRuntimeParts {
  request: NativeLaunchRequest;
  options: NativeLaunchOptions;
  output: RuntimeOutput;
  client: CodexAppServerClient;
  /** Under which the process manager knows the process. */
  sessionKey: string;
  session: SessionRef;
  /** Where Codex writes the log of the thread. */
  rolloutPath: string | undefined;
  converter: CodexEventConverter;
  mcpStartup: McpStartupTracker;
  appliedRouteEvidence: RouteEvidence;
}

const LAST_WORDS_MS = 3000;
const FIRST_NEWS_MS = 2000;

/** One Codex thread in a process of its own. */
export class CodexRuntime implements NativeRuntimeHandle {
  readonly session: SessionRef;
  readonly runtimeInstanceId: string;
  readonly appliedRouteEvidence: RouteEvidence;
  readonly mcpStartup: McpStartupTracker;
  readonly #parts: CodexRuntimeParts;
  readonly #permissionMode: AgentPermissionMode;
  /** The latest mode that Codex was told. */
  #requestedMode: PermissionMode;
  /** What Codex waits for, with the turn that it belongs to. */
  readonly #prompts = new Map<CodexInteraction['nativeRequestId'], string | undefined>();
  /** The files of the changes that have begun, by item: Codex asks whether it may go on without naming them. */
  readonly #proposedChanges = new Map<string | undefined, { paths: string[]; diff: string | undefined }>();
  /** Codex has written the latest message down. */
  #isNoted = Promise.withResolvers<void>();
  #runningTurn: { readonly id: string; readonly ended: PromiseWithResolvers<void> } | undefined;
  /** The messages that Codex has not answered. One that stood still may take them long after. */
  readonly #unanswered = new Set<unknown>();
  /** The running turns of subagents, by thread. */
  readonly #subagentTurns = new Map<string, string>();
  /** The commands that run, with the turns that began them. */
  readonly #commands = new Map<unknown, unknown>();
  readonly #cancelledCommands = new Set<unknown>();
  /** What the running turn is just saying, by item. */
  readonly #unfinishedWords = new Map<string, string>();
  #wordsKept: Promise<void> = Promise.resolve();
  #isStopped = false;

  constructor(parts: CodexRuntimeParts) {
    this.#parts = parts;
    this.session = parts.session;
    this.runtimeInstanceId = parts.output.runtimeInstanceId;
    this.appliedRouteEvidence = parts.appliedRouteEvidence;
    this.mcpStartup = parts.mcpStartup;
    this.#requestedMode = parts.request.permissionMode;
    this.#permissionMode = new AgentPermissionMode(parts.request.permissionMode);
    parts.client.setInteractionHandler((interaction) => this.#ask(interaction));
  }

  // ---- What session execution asks ----

  async sendNative(
    input: Parameters<NativeRuntimeHandle['sendNative']>[0],
    mode: PermissionMode,
  ): Promise<DispatchOutcome> {
    const { client, options, output } = this.#parts;
    const { operationId, content } = input;
    if (input.vendorType !== 'codex' || !isSameSession(input.session, this.session)) {
      throw new Error('provider_unavailable');
    }
    const permissions = this.#permissionMode.isIn(mode) ? undefined : codexTurnPermissionSettings(mode);
    if (permissions) {
      this.#requestedMode = mode;
      this.#permissionMode.doubt();
    }
    const turn = { operationId, threadId: this.#threadId, input: content, permissions };
    // Codex tells why a turn fails before it ends it, and until then adds to that turn whatever comes.
    if (this.#runningTurn) await boundedWait(this.#runningTurn.ended.promise, LAST_WORDS_MS, options).catch(() => {});
    this.#isNoted = Promise.withResolvers();
    try {
      const turnId = await output.write(operationId, 'turn_start_response', () => client.turnStart(turn));
      return { status: 'accepted', turnId: turnId ?? operationId };
    } catch (error) {
      if (error instanceof CodexJsonRpcError) return { status: 'rejected', error: dispatchError(error) };
      // The message may be at work: it must not be sent twice.
      this.#unanswered.add(operationId);
      return { status: 'acceptance_unknown' };
    }
  }

  /** Codex by itself forgets a message that is stopped at once, and lets the subagents of the turn work on. */
  async interrupt({ turnId }: { turnId: string }): Promise<void> {
    const { client, options } = this.#parts;
    await boundedWait(this.#isNoted.promise, FIRST_NEWS_MS, options).catch(() => {});
    const interrupted = client.turnInterrupt({ threadId: this.#threadId, turnId });
    for (const [threadId, itsTurnId] of this.#subagentTurns) {
      client.turnInterrupt({ threadId, turnId: itsTurnId }).catch(() => {});
    }
    await interrupted;
  }

  /** Also one that a turn has left running, a server for example. */
  get runsCommands(): boolean {
    return this.#commands.size > 0;
  }

  discardAcceptanceUnknown(): void {}

  /** The next message carries it. */
  changeModel(modelId: string, reasoningEffort?: string): void {
    this.#parts.client.setModelForNextTurn(modelId, reasoningEffort);
  }

  discoverSkills(): Promise<JsonObject> {
    return this.#parts.client.skillsList({ cwds: [this.#parts.request.workingDirectory], forceReload: true });
  }

  mutateSession(mutation: Parameters<NativeRuntimeHandle['mutateSession']>[0]): Promise<JsonObject> {
    const { client } = this.#parts;
    if (mutation.method === 'rename') return client.setThreadName(this.#threadId, mutation.name);
    return mutation.method === 'archive'
      ? client.archiveThread(this.#threadId)
      : client.unarchiveThread(this.#threadId);
  }

  async stop(): Promise<void> {
    const { codexProcessManager, clock } = this.#parts.options;
    await boundedWait(this.#breakOff(), LAST_WORDS_MS, { clock }).catch(() => {});
    this.#fallSilent();
    await codexProcessManager.closeSession(this.#parts.sessionKey);
  }

  /** Codex answers the request before it tells that the turn has ended, and takes its words only then. */
  async #breakOff(): Promise<void> {
    const turn = this.#runningTurn;
    if (turn) {
      await this.interrupt({ turnId: turn.id });
      await turn.ended.promise;
    }
    await this.#wordsKept;
  }

  async forceKillTree(runtimeInstanceId: string): Promise<void> {
    if (runtimeInstanceId !== this.runtimeInstanceId) throw new Error('runtime_instance_mismatch');
    this.#fallSilent();
    await this.#parts.options.codexProcessManager.forceKillSessionTree(this.#parts.sessionKey, runtimeInstanceId);
  }

  #fallSilent(): void {
    this.#isStopped = true;
    this.mcpStartup.cancel();
    this.#parts.client.setInteractionHandler(undefined);
  }

  get #threadId(): string {
    return this.session.nativeSessionId;
  }

  // ---- What Codex tells ----

  hear(notification: CodexNotification): void {
    const { request, output, converter } = this.#parts;
    const { method, params } = notification;
    if (this.#isStopped) return;
    if (method === 'skills/changed') {
      output.trace('adapter', notification);
      request.onNativeComposerEvent({ vendorType: 'codex', notification });
    }
    // Also those of subagents, which have threads of their own.
    this.#withdrawPrompts(notification);
    this.#noteFileChange(notification);
    this.#followSubagents(notification);
    const isNews = this.#followCommands(notification);
    if (codexThreadIdOf(params) !== this.#threadId || !isNews) return;

    output.trace('adapter', notification);
    this.#keepWords(notification);
    if (method === 'thread/settings/updated') this.#confirmPermissionMode(objectIn(params.threadSettings));
    const inputs = [...converter.convert(notification), ...this.#acceptLate(notification)];
    output.pass(inputs, notification);
    void this.#recoverToolOutput(notification, inputs);
  }

  #acceptLate({ params }: CodexNotification): RuntimeInput[] {
    const turnId = textIn(params.turnId);
    const operationId = textIn(objectIn(params.item).clientId);
    if (!turnId || !operationId || !this.#unanswered.delete(operationId)) return [];
    return [{ type: 'input.accepted', operationId, turnId }];
  }

  /** Codex tells its settings only when they have changed, and sometimes after it has taken the message. */
  #confirmPermissionMode({ approvalPolicy, sandboxPolicy }: JsonObject): void {
    const requested = codexTurnPermissionSettings(this.#requestedMode);
    const isConfirmed =
      approvalPolicy === requested.approvalPolicy && objectIn(sandboxPolicy).type === requested.sandboxPolicy.type;
    if (!isConfirmed || this.#permissionMode.isIn(this.#requestedMode)) return;
    this.#permissionMode.confirm(this.#requestedMode);
    this.#parts.request.onPermissionModeConfirmed(this.runtimeInstanceId, this.#requestedMode);
  }

  /** Codex forgets an answer that is cut off, so it is told what the user has read. */
  #keepWords({ method, params }: CodexNotification): void {
    if (method.startsWith('item/')) this.#isNoted.resolve();
    const id = String(params.itemId ?? objectIn(params.item).id);
    const turnId = textIn(objectIn(params.turn).id);
    if (method === 'turn/started' && turnId) {
      this.#runningTurn = { id: turnId, ended: Promise.withResolvers() };
    } else if (method === 'item/agentMessage/delta') {
      this.#unfinishedWords.set(id, (this.#unfinishedWords.get(id) ?? '') + (textIn(params.delta) ?? ''));
    } else if (method === 'item/completed') this.#unfinishedWords.delete(id);
    // It says them once more.
    else if (method === 'error' && params.willRetry === true) this.#unfinishedWords.clear();
    if (method !== 'turn/completed') return;
    const words = [...this.#unfinishedWords.values()].join('\n\n');
    const isCutOff = objectIn(params.turn).status !== 'completed' && words !== '';
    this.#unfinishedWords.clear();
    if (isCutOff) this.#wordsKept = this.#parts.client.addAnswer(this.#threadId, words).catch(() => {});
    this.#runningTurn?.ended.resolve();
    this.#runningTurn = undefined;
  }

  #followSubagents({ method, params }: CodexNotification): void {
    const threadId = codexThreadIdOf(params);
    const turnId = textIn(objectIn(params.turn).id);
    if (!threadId || threadId === this.#threadId || !turnId) return;
    if (method === 'turn/started') this.#subagentTurns.set(threadId, turnId);
    if (method === 'turn/completed') this.#subagentTurns.delete(threadId);
  }

  /** False for the late end of a command that was cancelled with its turn: Codex would call it failed. */
  #followCommands({ method, params }: CodexNotification): boolean {
    const { id, type } = objectIn(params.item);
    const turn = objectIn(params.turn);
    if (method === 'item/started' && type === 'commandExecution') this.#commands.set(id, params.turnId);
    if (method === 'turn/completed' && turn.status === 'interrupted') {
      void this.#endCommands(codexThreadIdOf(params)!, turn.id).catch(() => {});
    }
    if (method !== 'item/completed') return true;
    this.#commands.delete(id);
    return !this.#cancelledCommands.delete(id);
  }

  /** Codex by itself lets the commands of an interrupted turn go on. */
  async #endCommands(threadId: string, turnId: unknown): Promise<void> {
    const { client } = this.#parts;
    const ended = [...this.#commands].filter(([, itsTurnId]) => itsTurnId === turnId).map(([id]) => id);
    if (ended.length === 0) return;
    for (const id of ended) {
      this.#commands.delete(id);
      this.#cancelledCommands.add(id);
    }
    const running = await client.runningCommands(threadId);
    const own = running.filter(({ itemId }) => ended.includes(itemId));
    await Promise.all(own.map(({ processId }) => client.terminateCommand(threadId, processId)));
  }

  /** A prompt ends without an answer when Codex says so, or with its turn. */
  #withdrawPrompts({ method, params }: CodexNotification): void {
    const isOver = {
      'serverRequest/resolved': (id: unknown) => id === params.requestId,
      'turn/completed': (_: unknown, turnId?: string) => turnId === textIn(objectIn(params.turn).id),
    }[method];
    if (!isOver) return;
    for (const [id, turnId] of this.#prompts) {
      if (isOver(id, turnId)) this.#parts.request.onInteractionCancelled(this.runtimeInstanceId, id);
    }
  }

  #noteFileChange({ method, params }: CodexNotification): void {
    const item = objectIn(params.item);
    if (item.type !== 'fileChange') return;
    const id = textIn(item.id);
    if (method !== 'item/started') this.#proposedChanges.delete(id);
    else this.#proposedChanges.set(id, { paths: changedPathsOf(item), diff: codexProposedDiff(item) });
  }

  #withProposedChanges({ request, itemId }: CodexInteraction): InteractionRequest {
    if (request.kind !== 'permission' || request.subject !== 'file_change') return request;
    const { paths = [], diff } = this.#proposedChanges.get(itemId) ?? {};
    return { ...request, targetPath: [request.targetPath ?? [], paths].flat().join(', ') || undefined, diff };
  }

  async #ask(interaction: CodexInteraction): Promise<InteractionResponse> {
    const { request, output, converter } = this.#parts;
    const { nativeRequestId, threadId, turnId } = interaction;
    const answer = Promise.withResolvers<InteractionResponse>();
    let published: InteractionRequest | undefined;
    const show = (opened: boolean): void => {
      if (published) output.pass(converter.convertInteraction({ threadId, turnId, request: published }, opened));
    };
    const close = (): void => {
      if (this.#prompts.delete(nativeRequestId)) show(false);
    };

    this.#prompts.set(nativeRequestId, turnId);
    try {
      const shown = await request.onInteraction({
        runtimeInstanceId: this.runtimeInstanceId,
        nativeRequestId,
        request: this.#withProposedChanges(interaction),
        async respond(response) {
          close();
          answer.resolve(response);
        },
        expire() {
          close();
          answer.reject(new Error('interaction_expired'));
        },
      });
      if (this.#prompts.has(nativeRequestId)) {
        published = shown;
        show(true);
      }
    } catch (error) {
      this.#prompts.delete(nativeRequestId);
      answer.reject(error);
    }
    return answer.promise;
  }

  /** Codex shortens long results of MCP tools, and pictures with them; its log has them whole. */
  async #recoverToolOutput({ method, params }: CodexNotification, inputs: readonly RuntimeInput[]): Promise<void> {
    const { rolloutPath, output, converter } = this.#parts;
    const item = objectIn(params.item);
    const [turnId, callId] = [textIn(params.turnId), textIn(item.id)];
    const isResult = method === 'item/completed' && item.type === 'mcpToolCall' && item.status === 'completed';
    if (!isResult || !rolloutPath || !turnId || !callId) return;
    const hasMedia = inputs.some((input) => input.type === 'item.completed' && input.item.type === 'generated_media');
    if (hasMedia || !isShortened(item.result)) return;
    try {
      const outputs = await readCodexRolloutToolOutputs(rolloutPath, new Set([callId]));
      if (outputs.has(callId)) output.pass(converter.convertToolOutput(turnId, callId, outputs.get(callId)));
    } catch (error) {
      output.emit({ level: 'warn', event: 'codex.mcp_media_recovery_failed', error });
    }
  }
}

const isShortened = (value: unknown): boolean =>
  isText(value) ? value.includes('chars truncated') : Object.values(Object(value) as JsonObject).some(isShortened);

function dispatchError(error: unknown): DispatchError {
  const { category, code, stage, context } = normalizeErrorReport({
    message: error instanceof Error ? error.message : 'input_delivery_failed',
    code: shortErrorCode(error),
    context: { nativeSource: 'codex' },
    source: 'protocol',
  });
  return { category, code: code ?? 'input_delivery_failed', retryable: false, stage, context };
}
