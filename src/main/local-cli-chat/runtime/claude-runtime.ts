import { whileWanted } from '#app-shared/base/abort.ts';
import { systemClock } from '#app-shared/base/clock.ts';
import type { ContextUsage, ContextUsageReport } from '#shared-types/local-cli-chat/activity.ts';
import { isSameSession, type PermissionMode, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { ClaudeSessionActivityProjector } from '../activity/claude-session-activity-projector.ts';
import {
  classifyClaudeEvent,
  type ClaudeEventOf,
  type ClaudeNativeEvent,
  claudeRouteModel,
  ClaudeSession,
  type ClaudeSessionOptions,
  findLatestClaudeMessage,
  isClaudeSessionContinuedElsewhere,
  removeClaudeSessionWithoutMessages,
  substituteMissingClaudeRecords,
} from '../adapters/claude/index.ts';
import { type JsonObject, objectIn, textIn } from '../../kit/json.ts';
import { splitAttachmentReferences } from '../adapters/unified/attachment-texts.ts';
import type { ClaudeEventConverter } from '../adapters/unified/claude/claude-event-converter.ts';
import { parseContextUsageReport } from '../adapters/unified/context-usage.ts';
import type { DispatchOutcome, NativeRuntimeHandle, RuntimeMcpServer } from '../contract/native-runtime.ts';
import { ClaudeOwnTurns } from './claude-own-turns.ts';
import { ClaudePrompts } from './claude-prompts.ts';
import {
  type McpStartupTracker,
  mergeBuiltInMcpServers,
  startClaudeMcpStartup,
  toClaudeMcpServerMap,
} from './mcp-startup.ts';
import type { NativeLaunchOptions, NativeLaunchRequest } from './native-launch.ts';
import { AgentPermissionMode, claudePermissionMode } from '../adapters/permission-modes.ts';
import type { RuntimeOutput } from './runtime-output.ts';

export const DEFAULT_CONTEXT_WINDOW = 200_000;

export interface ClaudeRuntimeParts {
  request: NativeLaunchRequest;
  options: NativeLaunchOptions;
  output: RuntimeOutput;
  session: SessionRef;
  activity: ClaudeSessionActivityProjector;
  converter: ClaudeEventConverter;
  appliedRouteEvidence: RouteEvidence;
  bridgeGeneration: number | undefined;
}

/** One Claude Code process with its session. */
export class ClaudeRuntime implements NativeRuntimeHandle {
  readonly session: SessionRef;
  readonly runtimeInstanceId: string;
  readonly appliedRouteEvidence: RouteEvidence;
  readonly bridgeGeneration: number | undefined;
  mcpStartup!: McpStartupTracker;
  initialContextUsage?: ContextUsage;
  nativeTitleGenerationEnabled = false;
  readonly #parts: ClaudeRuntimeParts;
  readonly #permissionMode: AgentPermissionMode;
  readonly #prompts: ClaudePrompts;
  readonly #ownTurns: ClaudeOwnTurns;
  #claude!: ClaudeSession;
  /** The mode that the user has chosen last. */
  #wantedMode: PermissionMode;
  readonly #attachedFiles = new Set<string>();
  #mcpServerNames: string[] = [];
  #isInitialized = false;
  #startedAt = 0;

  constructor(parts: ClaudeRuntimeParts) {
    const { request, output, session, converter } = parts;
    this.#parts = parts;
    this.session = session;
    this.runtimeInstanceId = output.runtimeInstanceId;
    this.appliedRouteEvidence = parts.appliedRouteEvidence;
    this.bridgeGeneration = parts.bridgeGeneration;
    this.#wantedMode = request.permissionMode;
    this.#permissionMode = new AgentPermissionMode(request.permissionMode);
    this.#ownTurns = new ClaudeOwnTurns(parts.options.clock ?? systemClock);
    this.#prompts = new ClaudePrompts({
      runtimeInstanceId: this.runtimeInstanceId,
      ask: (interaction) => request.onInteraction(interaction),
      cancel: (requestId) => request.onInteractionCancelled(this.runtimeInstanceId, requestId),
      answer: (response) => this.#claude.writeControlResponse(response),
      show: (prompt, opened) =>
        output.pass(opened ? converter.openInteraction(prompt) : converter.completeInteraction(prompt)),
      mayLeavePlans: () => this.#wantedMode === 'full_access',
      isAttached: (path) => this.#attachedFiles.has(path),
      onAnswerFailed: (error) =>
        output.emit({ level: 'error', event: 'native.interaction.auto_response.failed', error }),
    });
  }

  // ---- The launch ----

  /** A session that cannot be read back starts all the same, without what it did before. */
  async restore(): Promise<void> {
    const { request, options, activity, session } = this.#parts;
    if (request.operation !== 'resume') return;
    try {
      const stored = await options.claudeSessions.getSessionHistoryMessages(session.nativeSessionId);
      this.initialContextUsage = stored.contextUsage;
      for (const path of stored.attachedFiles ?? []) this.#attachedFiles.add(path);
      for (const message of stored.activityMessages) activity.replay(classifyClaudeEvent(message), message);
      await substituteMissingClaudeRecords(session.nativeSessionId, stored.substitutes);
    } catch {
      return;
    }
  }

  /** All that Claude Code does before its first message is asked for at once: it takes a while to start. */
  async start(sessionOptions: Omit<ClaudeSessionOptions, 'onEvent' | 'onContextWindowConfirmed'>): Promise<void> {
    const { request, output, activity, converter, options } = this.#parts;
    activity.interruptUnresolvedActivities();
    this.#tellActivity();
    const isBegunAnew = request.operation === 'start' && request.nativeSessionId !== undefined;
    if (isBegunAnew) await removeClaudeSessionWithoutMessages(this.session.nativeSessionId).catch(() => {});
    if (request.persistenceMode === 'ephemeral') {
      await options.temporarySessions.note(this.session.nativeSessionId).catch(() => {});
    }
    request.signal?.throwIfAborted();
    this.#startedAt = Date.now();
    this.#claude = await ClaudeSession.start({
      ...sessionOptions,
      onEvent: (event, line) => this.#hear(event, line),
      onContextWindowConfirmed: (tokens) => converter.confirmContextWindowTokens(tokens),
      // They start while Claude Code does.
      mcpServers: toClaudeMcpServerMap(options.claudeBuiltInMcpServers ?? []),
    });
    this.#startMcpServers();
    const isTitled = this.#isTitled();
    // Killed amid its start, Claude Code would leave locks and keys in the user's home.
    const giveUp = (): void => void this.#claude.sleep().catch(() => {});
    try {
      await whileWanted(request.signal, giveUp, () => this.#claude.ready);
    } catch (error) {
      this.mcpStartup.cancel();
      throw error;
    }
    if (request.operation === 'resume' && activity.activateRestoredSchedules()) {
      output.pass([{ type: 'session_activity.changed', summary: activity.getSummary() }]);
    }
    this.nativeTitleGenerationEnabled = await isTitled;
  }

  #startMcpServers(): void {
    const { request, output } = this.#parts;
    const { diagnosticId, operation, mcpServers = [] } = request;
    const servers = this.#withBuiltIns(mcpServers);
    this.#mcpServerNames = servers.map(({ key }) => key);
    this.mcpStartup = startClaudeMcpStartup(this.#claude, servers, (record) =>
      output.emit({ diagnosticId, operation, ...record }),
    );
  }

  async #isTitled(): Promise<boolean> {
    const { request, output } = this.#parts;
    if (request.persistenceMode === 'ephemeral') return false;
    try {
      return await this.#claude.isSessionTitleGenerationEnabled();
    } catch {
      output.emit({ level: 'info', event: 'native_title.skipped', reason: 'settings_unavailable' });
      return false;
    }
  }

  // ---- Messages and turns ----

  async sendNative(
    input: Parameters<NativeRuntimeHandle['sendNative']>[0],
    mode: PermissionMode,
    turnRuns: () => boolean,
  ): Promise<DispatchOutcome | undefined> {
    const { converter, output } = this.#parts;
    const { operationId } = input;
    if (input.vendorType !== 'claude_code' || !isSameSession(input.session, this.session)) {
      throw new Error('provider_unavailable');
    }
    await this.#applyPermissionMode(mode);
    await this.#claude.ensureRouteSettings(input.content);
    // Last of all: Claude Code may begin a turn while it is asked for anything.
    await this.#ownTurns.begun(turnRuns);
    if (turnRuns()) return undefined;

    for (const block of input.content) {
      if (block.type !== 'text') continue;
      for (const path of splitAttachmentReferences(block.text).paths) this.#attachedFiles.add(path);
    }
    if (input.presentation === 'internal_control') converter.registerInternalControlOperation(operationId);
    try {
      const { outboundUuid: turnId } = await output.write(operationId, 'native_write_completed', () =>
        this.#claude.sendNative(input),
      );
      return { status: 'accepted', turnId };
    } catch (error) {
      converter.discardInternalControlOperation(operationId);
      throw error;
    }
  }

  async #applyPermissionMode(mode: PermissionMode): Promise<void> {
    this.#wantedMode = mode;
    if (this.#permissionMode.isIn(mode)) return;
    this.#permissionMode.doubt();
    await this.#claude.setPermissionMode(claudePermissionMode(mode));
    this.#permissionMode.confirm(mode);
    this.#parts.request.onPermissionModeConfirmed(this.runtimeInstanceId, mode);
  }

  /** "Allow for the session" may have made Claude Code freer than the mode it was given. */
  permissionModeChosen(): void {
    this.#permissionMode.doubt();
  }

  isContinuedElsewhere(): Promise<boolean> {
    return isClaudeSessionContinuedElsewhere(this.session.nativeSessionId, this.#startedAt);
  }

  interrupt(): Promise<void> {
    return this.#claude.interruptCurrentTurn();
  }

  /** A message is accepted when it is written: there is never one in doubt. */
  discardAcceptanceUnknown(): void {}

  async changeModel(
    modelId: string,
    requestedReasoningEffort: string | undefined,
    maximumContextWindowTokens: number | undefined = DEFAULT_CONTEXT_WINDOW,
    maximumOutputTokens?: number,
    availableModels?: readonly string[],
  ): Promise<void> {
    await this.#claude.applyExecutionSelection({
      model: claudeRouteModel(modelId, { maximumContextWindowTokens }),
      requestedReasoningEffort,
      maximumContextWindowTokens,
      maximumOutputTokens,
      availableModels,
    });
    this.#parts.converter.setRouteContextWindowTokens(maximumContextWindowTokens);
  }

  async getContextUsage(detail: ContextUsageReport['detail']): Promise<ContextUsageReport> {
    const { clock = systemClock } = this.#parts.options;
    return parseContextUsageReport(await this.#claude.getContextUsage(detail), detail, clock.now());
  }

  generateSessionTitle({
    turnId,
    generationId,
    description,
  }: Parameters<NonNullable<NativeRuntimeHandle['generateSessionTitle']>>[0]) {
    const { runtimeInstanceId } = this;
    return this.#claude.generateSessionTitle({
      generationId,
      description,
      onSettled: (result) =>
        this.#parts.request.onNativeTitleControlSettled({ runtimeInstanceId, generationId, turnId, ...result }),
    });
  }

  discardNativeTitleGeneration(generationId: string): void {
    this.#claude.discardNativeTitleGeneration(generationId);
  }

  async mutateSession(mutation: Parameters<NativeRuntimeHandle['mutateSession']>[0]): Promise<void> {
    if (mutation.method !== 'rename') throw new Error('unsupported_claude_session_mutation');
    await this.#parts.options.claudeSessions.renameSession(this.session.nativeSessionId, mutation.name);
    // It writes its own titles again and again, and the newest counts.
    await this.#claude.rename(mutation.name).catch(() => {});
  }

  // ---- Skills, plugins and MCP servers ----

  discoverSkills() {
    return this.#claude.reloadSkills();
  }

  listPlugins(): Promise<JsonObject[]> {
    return this.#parts.options.claudePlugins.list(this.#program);
  }

  getPluginDetails(pluginKey: string, scope: string): Promise<JsonObject> {
    return this.#parts.options.claudePlugins.getDetails(this.#program, pluginKey, scope);
  }

  managePlugin(request: { pluginKey: string; scope: string; action: string }, isCurrent: () => boolean): Promise<void> {
    return this.#parts.options.claudePlugins.manage(this.#program, request, isCurrent);
  }

  async reloadPlugins(pluginKey: string): Promise<void> {
    const plugins = await this.listPlugins();
    const plugin = plugins.find(({ id, enabled }) => id === pluginKey && enabled === true);
    await this.#claude.reloadPlugins({
      source: pluginKey,
      enabled: plugin !== undefined,
      version: textIn(plugin?.version),
    });
  }

  get #program() {
    const { executablePath: cliPath, workingDirectory } = this.#parts.request;
    if (!cliPath) throw new Error('vendor_unavailable');
    return { cliPath, workingDirectory };
  }

  /** Servers that are switched off are unknown to Claude Code, but not to the user. */
  async getMcpServerStatus(): Promise<{ name: string; status: string; displayName?: string }[]> {
    const { resolveMcpServerDisplayName: displayNameOf = () => undefined } = this.#parts.options;
    const known = await this.#claude.mcpServerStatus();
    const names = new Set(known.map(({ name }) => name));
    const disabled = this.#mcpServerNames.filter((name) => !names.has(name));
    return [...known, ...disabled.map((name) => ({ name, status: 'disabled', displayName: undefined }))].map(
      ({ name, status, displayName }) => ({ name, status, displayName: displayNameOf(name) ?? displayName ?? name }),
    );
  }

  async applyMcpServers(
    servers: readonly RuntimeMcpServer[],
    disabledNames: readonly string[] = [],
  ): Promise<string[]> {
    const merged = this.#withBuiltIns(servers);
    const enabled = merged.filter(({ key }) => !disabledNames.includes(key));
    const { errors } = await this.#claude.setMcpServers(toClaudeMcpServerMap(enabled));
    this.#mcpServerNames = merged.map(({ key }) => key);
    return Object.keys(errors);
  }

  #withBuiltIns(servers: readonly RuntimeMcpServer[]): RuntimeMcpServer[] {
    return mergeBuiltInMcpServers(servers, this.#parts.options.claudeBuiltInMcpServers ?? []);
  }

  // ---- Activity ----

  getActivitySummary() {
    return this.#parts.activity.getSummary();
  }

  resolveNativeActivityTask(activityId: string): string | undefined {
    return this.#parts.activity.getNativeTaskId(activityId);
  }

  resolveNativeScheduledActivity(activityId: string): string | undefined {
    return this.#parts.activity.getNativeCronId(activityId);
  }

  isActivityRunningAndStoppable(activityId: string): boolean {
    return this.#parts.activity.isRunningAndStoppable(activityId);
  }

  isActivityScheduledAndStoppable(activityId: string): boolean {
    return this.#parts.activity.isScheduledAndStoppable(activityId);
  }

  stopActivity(nativeTaskId: string): Promise<void> {
    return this.#claude.stopTask(nativeTaskId);
  }

  clearActivityMappings(): void {
    if (this.#parts.activity.clearLiveMappings()) this.#tellActivity();
  }

  interruptActivities(): void {
    if (this.#parts.activity.interruptUnresolvedActivities()) this.#tellActivity();
  }

  #tellActivity(): void {
    const { activity, output } = this.#parts;
    output.pass([
      { type: 'session_activity.changed', summary: activity.getSummary() },
      { type: 'background_tasks.changed', tasks: activity.getLegacyBackgroundTasks() },
    ]);
  }

  // ---- The end ----

  /** What an interrupted turn has said is kept; one that is cut off leaves nothing, after seconds of waiting. */
  async stop(): Promise<void> {
    this.mcpStartup.cancel();
    await this.interrupt().catch(() => {});
    await this.#claude.sleep();
    await this.#leaveNothing();
  }

  async forceKillTree(runtimeInstanceId: string): Promise<void> {
    if (runtimeInstanceId !== this.runtimeInstanceId) throw new Error('runtime_instance_mismatch');
    this.mcpStartup.cancel();
    await this.#claude.forceStop();
    await this.#leaveNothing();
  }

  async #leaveNothing(): Promise<void> {
    const isTemporary = this.#parts.request.persistenceMode === 'ephemeral';
    if (isTemporary) await this.#parts.options.temporarySessions.clear(this.session.nativeSessionId);
  }

  // ---- What Claude Code tells ----

  #hear(event: ClaudeNativeEvent, line?: JsonObject): void {
    const { request, output, converter } = this.#parts;
    const operationId = 'operationId' in event ? event.operationId : undefined;
    output.trace('adapter', event, { operationId });
    this.#noteStart(event);
    this.#ownTurns.follow(event);
    this.#hearPrompts(event);

    output.pass(converter.convert(event, line), line, operationId);
    request.onNativeComposerEvent({ vendorType: 'claude_code', event });
    if (event.type === 'result') void this.#noteScheduledRun(event);
    if (event.type === 'exit') {
      this.clearActivityMappings();
      void this.#leaveNothing();
      output.exited({ expected: event.expected, exitCode: event.code, signal: event.signal });
    }
  }

  /** Which of several scheduled prompts Claude Code has sent itself stands only in the session's file. */
  async #noteScheduledRun(result: ClaudeEventOf<'result'>): Promise<void> {
    const { activity } = this.#parts;
    const promptId = activity.takeUnknownPrompt();
    if (!promptId) return;
    const record = await findLatestClaudeMessage(this.session.nativeSessionId, promptId).catch(() => undefined);
    if (activity.noteScheduledRun(objectIn(record?.message).content, result)) this.#tellActivity();
  }

  #noteStart(event: ClaudeNativeEvent): void {
    if (this.#isInitialized || event.type !== 'system' || event.subtype !== 'init') return;
    this.#isInitialized = true;
    const { request, output } = this.#parts;
    output.emit({ level: 'info', event: 'native.initialize.completed', diagnosticId: request.diagnosticId });
  }

  #hearPrompts(event: ClaudeNativeEvent): void {
    if (event.type === 'result') this.#prompts.endTurn();
    if (event.type === 'exit') this.#prompts.endAll();
    if (event.type !== 'control' || !event.requestId) return;
    if (event.direction === 'cancel') this.#prompts.withdraw(event.requestId);
    if (event.direction === 'request') this.#prompts.take(event.requestId, objectIn(event.event));
  }
}
