import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { boundedWait, type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import {
  type ManagedCliInvocation,
  resolveManagedCliInvocation,
} from '../../../provisioning/managed-cli-invocation.ts';
import type { ClaudePermissionMode } from '../permission-modes.ts';
import { StartedProgram, type ProcessEnd } from '../../../kit/started-program.ts';
import {
  buildClaudeCliArguments,
  type ClaudeArguments,
  type ClaudeEnvironment,
  claudeSessionEnvironment,
  secretsOf,
} from './claude-command-line.ts';
import { ANSWER_MS, ClaudeConnection, type ClaudeConnectionOptions, type ControlRequest } from './claude-connection.ts';
import type { ClaudeEventOf } from './claude-events.ts';
import {
  applyClaudeExecutionSelection,
  type ClaudeExecutionSelection,
  type ClaudeFlagSettings,
  isTokenCount,
} from './claude-launch-settings.ts';
import {
  type ClaudeMcpServer,
  isMcpServersAnswer,
  isMcpStatusAnswer,
  isPluginsAnswer,
  isSkillsAnswer,
  type McpServersAnswer,
  type McpServerStatus,
  type NativeTitleOutcome,
  type NativeTitleResult,
  type SkillsAnswer,
  titleOutcome,
} from './control-answers.ts';
import { isObject, jsonIn, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';
import {
  adoptConfirmedRouteSettings,
  effectiveMaxContextTokens,
  isModelOrEffortCommand,
  routeSettingsConfirmed,
  type SettingsAnswer,
  withFreeEffort,
} from './route-settings.ts';

export interface ClaudeSessionOptions
  extends ClaudeArguments, ClaudeEnvironment, Pick<ClaudeConnectionOptions, 'onEvent' | 'onProtocolTrace'> {
  workingDirectory: string;
  /** The route of the session. Applied and confirmed at the start, and checked before every message. */
  launchSettings?: ClaudeFlagSettings;
  /** Asks for the text of subagents; a Claude Code that cannot forward it runs without. */
  forwardSubagentText?: boolean;
  onSubagentForwardingUnavailable?: (reason: 'rejected' | 'timeout') => void;
  onContextWindowConfirmed?: (tokens: number) => void;
  clock?: Clock;
}

const PLUGIN_RELOADS = 20;
const PLUGIN_RELOAD_PAUSE_MS = 250;

const confirmation = (of: string) => ({
  timeout: `${of}_confirmation_timeout`,
  mismatch: `${of}_confirmation_mismatch`,
});

const changesModelOrEffort = (content: readonly object[]): boolean =>
  content.some((block) => isModelOrEffortCommand(textIn(objectIn(block).text) ?? ''));

async function hasChosenRetention(): Promise<boolean> {
  const settings = await readFile(join(homedir(), '.claude', 'settings.json'), 'utf8').catch(() => '');
  return objectIn(jsonIn(settings)).cleanupPeriodDays !== undefined;
}

/** One Claude Code process that speaks JSON lines. A closed session never opens again. */
export class ClaudeSession {
  /** Fails, and ends Claude Code, when it does not take its settings. */
  readonly ready: Promise<void>;
  readonly #options: ClaudeSessionOptions;
  readonly #clock: Clock;
  readonly #process: StartedProgram;
  readonly #connection: ClaudeConnection;
  /** The generation that each open title request belongs to. */
  readonly #titles = new Map<string, string>();
  #routeSettings: ClaudeFlagSettings | undefined;
  #nativeSelectionNeedsRefresh = false;
  #isSending = false;
  #isClosed = false;
  #hasEnded = false;
  #expectsExit = false;
  /** Unknown at first for a resumed session: Claude Code goes on counting. */
  #costSoFar: number | undefined;

  /** Starts Claude Code and answers when it is ready. Takes over the credential snapshot. */
  static async create(options: ClaudeSessionOptions): Promise<ClaudeSession> {
    const session = await ClaudeSession.start(options);
    await session.ready;
    return session;
  }

  /** Claude Code takes a while to start. What it is asked meanwhile it answers in that order, as soon as it can. */
  static async start(options: ClaudeSessionOptions): Promise<ClaudeSession> {
    try {
      const args = buildClaudeCliArguments({ ...options, hasChosenRetention: await hasChosenRetention() });
      const invocation = await resolveManagedCliInvocation('claude_code', options.cliPath, args);
      return new ClaudeSession(options, invocation);
    } catch (error) {
      options.credentialSnapshot?.dispose();
      throw error;
    }
  }

  private constructor(options: ClaudeSessionOptions, { file, args }: ManagedCliInvocation) {
    const { workingDirectory: cwd, clock = systemClock, bridgeBinding } = options;
    this.#options = options;
    this.#clock = clock;
    this.#routeSettings = options.launchSettings;
    this.#costSoFar = options.resume ? undefined : 0;

    const env = claudeSessionEnvironment(options, file);
    bridgeBinding?.assertCurrent();
    this.#process = new StartedProgram(file, args, { cwd, env, clock });
    this.#connection = new ClaudeConnection(this.#process, {
      clock,
      secrets: secretsOf(options),
      onEvent: (event, line) => options.onEvent(event.type === 'result' ? this.#withCostOfTurn(event) : event, line),
      onProtocolTrace: options.onProtocolTrace,
    });
    void this.#process.ended.then((end) => this.#finish(end));
    this.ready = this.#initialize();
    this.ready.catch(() => {});
  }

  async #initialize(): Promise<void> {
    const { launchSettings, forwardSubagentText } = this.#options;
    try {
      // Asked together, so that an agent that hangs costs one wait.
      await Promise.all([
        forwardSubagentText && this.#forwardSubagentText(),
        launchSettings && this.#applyRouteSettings(launchSettings, confirmation('launch_settings')),
      ]);
    } catch (error) {
      await this.forceStop().catch(() => {});
      throw error;
    }
  }

  async #forwardSubagentText(): Promise<void> {
    const failures = {
      timeout: 'subagent_forwarding_initialization_timeout',
      mismatch: 'subagent_forwarding_initialization_rejected',
    };
    try {
      // Each task can be stopped by itself. Unless Claude Code knows, a stop of the turn ends all subagents.
      const payload = { forwardSubagentText: true, perTaskStopAffordance: true };
      await this.#request({ subtype: 'initialize', payload, ...failures });
    } catch (error) {
      const { message } = error as Error;
      if (!Object.values(failures).includes(message)) throw error;
      this.#options.onSubagentForwardingUnavailable?.(message === failures.timeout ? 'timeout' : 'rejected');
    }
  }

  // ---- Messages ----

  /**
   * Writes one user message, after `ensureRouteSettings`. It is accepted, and "input.accepted" told, as soon as Claude
   * Code has all of it.
   */
  async sendNative({ operationId, content }: { operationId: string; content: readonly object[] }) {
    this.#assertOpen();
    if (this.#isSending) throw new Error('Claude session already has a waiting acceptance');
    this.#isSending = true;
    try {
      const uuid = randomUUID();
      // Claude Code answers some commands before the write is known to be over.
      const startedAt = new Date().toISOString();
      await this.#connection.write({
        type: 'user',
        message: { role: 'user', content },
        parent_tool_use_id: null,
        uuid,
      });
      this.#nativeSelectionNeedsRefresh ||= changesModelOrEffort(content);
      this.#connection.deliver({ type: 'input.accepted', operationId, turnId: uuid, startedAt });
      return { outboundUuid: uuid };
    } finally {
      this.#isSending = false;
    }
  }

  /** Asks for it; the turn's result tells whether it helped. */
  async interruptCurrentTurn(): Promise<void> {
    this.#assertOpen();
    const request = { subtype: 'interrupt' };
    await this.#connection.tell({ type: 'control_request', request_id: randomUUID(), request });
  }

  /** Answers a question of Claude Code. */
  async writeControlResponse(response: object): Promise<void> {
    this.#assertOpen();
    await this.#connection.tell({ type: 'control_response', response });
  }

  // ---- The route: credential, model, effort, limits ----

  async applyExecutionSelection(
    selection: ClaudeExecutionSelection & { availableModels?: readonly string[] },
  ): Promise<void> {
    if (!isTokenCount(selection.maximumContextWindowTokens)) throw new Error('unsupported_capability');
    await this.#applyRouteSettings(applyClaudeExecutionSelection(this.#routeSettings ?? { env: {} }, selection), {
      timeout: 'execution_selection_confirmation_timeout',
      mismatch: 'unsupported_capability',
    });
  }

  /** Applies settings and makes sure that they have taken effect. */
  async #applyRouteSettings(
    settings: ClaudeFlagSettings,
    failures: { timeout: string; mismatch: string },
  ): Promise<void> {
    const [, answer] = await Promise.all([
      this.#request({ subtype: 'apply_flag_settings', payload: { settings }, ...failures }),
      this.#requestSettings((found) => routeSettingsConfirmed(found, settings), failures.mismatch),
    ]);
    this.#routeSettings = settings;
    const tokens = effectiveMaxContextTokens(answer);
    if (tokens !== undefined) this.#options.onContextWindowConfirmed?.(tokens);
  }

  /** Before a message: the user's own settings or commands may have changed the route. */
  async ensureRouteSettings(content: readonly object[]): Promise<void> {
    this.#assertOpen();
    if (!this.#routeSettings) return;
    const answer = await this.#requestSettings(({ effective }) => isObject(effective), 'route_settings_check_failed');
    const wanted = this.#nativeSelectionNeedsRefresh
      ? adoptConfirmedRouteSettings(this.#routeSettings, answer)
      : this.#routeSettings;
    const settings = changesModelOrEffort(content) ? withFreeEffort(wanted) : wanted;
    if (routeSettingsConfirmed(answer, settings)) this.#routeSettings = settings;
    else {
      await this.#applyRouteSettings(settings, {
        timeout: 'route_settings_refresh_timeout',
        mismatch: 'route_settings_refresh_failed',
      });
    }
    this.#nativeSelectionNeedsRefresh = false;
  }

  #requestSettings(accepts: (answer: SettingsAnswer) => boolean, mismatch: string): Promise<SettingsAnswer> {
    return this.#request({
      subtype: 'get_settings',
      accepts: (answer): answer is SettingsAnswer => accepts(answer),
      timeout: 'execution_selection_confirmation_timeout',
      mismatch,
    });
  }

  // ---- Other controls ----

  async setPermissionMode(mode: ClaudePermissionMode): Promise<void> {
    await this.#request({
      subtype: 'set_permission_mode',
      payload: { mode },
      accepts: (answer): answer is JsonObject => answer.mode === mode,
      ...confirmation('permission_mode'),
    });
  }

  /** Replaces the session's MCP servers, which are named by their keys. */
  setMcpServers(servers: Record<string, ClaudeMcpServer>): Promise<McpServersAnswer> {
    return this.#request({
      subtype: 'mcp_set_servers',
      payload: { servers },
      accepts: isMcpServersAnswer,
      ...confirmation('mcp_server'),
    });
  }

  async mcpServerStatus(): Promise<McpServerStatus[]> {
    const { mcpServers } = await this.#request({
      subtype: 'mcp_status',
      accepts: isMcpStatusAnswer,
      ...confirmation('mcp_status'),
    });
    return mcpServers.map(({ name, displayName, status }) => ({ name, status, ...(displayName && { displayName }) }));
  }

  async toggleMcpServer(serverName: string, enabled: boolean): Promise<void> {
    if (serverName.trim() === '') throw new Error('invalid_mcp_server_name');
    await this.#request({
      subtype: 'mcp_toggle',
      payload: { serverName, enabled },
      ...confirmation('mcp_toggle'),
    });
  }

  reloadSkills(): Promise<SkillsAnswer> {
    return this.#request({
      subtype: 'reload_skills',
      accepts: isSkillsAnswer,
      ...confirmation('skill_reload'),
    });
  }

  /** Reloads until the plugin is there, or gone, as expected: a change on disk is seen with some delay. */
  async reloadPlugins(expected?: { source: string; enabled: boolean; version?: string }): Promise<void> {
    for (let reload = 1; reload <= PLUGIN_RELOADS; reload++) {
      if (reload > 1) await delay(PLUGIN_RELOAD_PAUSE_MS, this.#clock);
      const { plugins, error_count: errors } = await this.#request({
        subtype: 'reload_plugins',
        accepts: isPluginsAnswer,
        timeout: 'plugin_reload_confirmation_timeout',
        mismatch: 'plugin_reload_confirmation_mismatch',
      });
      if (errors !== 0) throw new Error('plugin_reload_failed');
      if (!expected) return;
      const plugin = plugins.filter(isObject).find(({ source }) => source === expected.source);
      const hasVersion = expected.version === undefined || plugin?.version === expected.version;
      if (expected.enabled ? plugin && hasVersion : !plugin) return;
    }
    throw new Error('plugin_reload_state_mismatch');
  }

  async stopTask(taskId: string): Promise<void> {
    if (taskId === '') throw new Error('invalid_task_id');
    await this.#request({
      subtype: 'stop_task',
      payload: { task_id: taskId },
      ...confirmation('stop_task'),
    });
  }

  getContextUsage(detail: 'summary' | 'full'): Promise<JsonObject> {
    return this.#request({
      subtype: 'get_context_usage',
      payload: { detail },
      accepts: (answer): answer is JsonObject => Object.keys(answer).length > 0,
      timeout: 'context_usage_timeout',
      mismatch: 'context_usage_invalid_response',
    });
  }

  // ---- Titles ----

  async isSessionTitleGenerationEnabled(): Promise<boolean> {
    const { effective } = await this.#requestSettings(
      (answer) => isObject(answer.effective),
      'title_settings_confirmation_mismatch',
    );
    return objectIn(objectIn(effective).env).CLAUDE_CODE_DISABLE_TERMINAL_TITLE !== '1';
  }

  /**
   * Has Claude Code name the session; the title itself is found in the stored session. The answer comes within a limited
   * time, `onSettled` hears of a later one too.
   */
  async generateSessionTitle(request: {
    generationId: string;
    description: string;
    onSettled: (result: NativeTitleResult) => void;
  }): Promise<NativeTitleResult> {
    this.#assertOpen();
    const { generationId, description, onSettled } = request;
    const requestId = randomUUID();
    const start = this.#clock.now();
    const result = (outcome: NativeTitleOutcome): NativeTitleResult => {
      return { requestId, outcome, durationMs: this.#clock.now() - start };
    };
    this.#titles.set(requestId, generationId);
    const settled = this.#connection
      .ask('generate_session_title', { description, persist: true }, { id: requestId, limitMs: Infinity })
      .then(titleOutcome, () => 'closed' as const)
      .finally(() => this.#titles.delete(requestId))
      .then(result);
    settled.then(onSettled).catch(() => {});
    return boundedWait(settled, ANSWER_MS, { clock: this.#clock }).catch(() => result('wait_timed_out'));
  }

  /** By the user. */
  async rename(title: string): Promise<void> {
    await this.#request({
      subtype: 'rename_session',
      payload: { title, source: 'host' },
      ...confirmation('rename_session'),
    });
  }

  discardNativeTitleGeneration(generationId: string): void {
    for (const [requestId, generation] of this.#titles) {
      if (generation === generationId) this.#connection.abandon(requestId);
    }
  }

  // ---- The end ----

  /** Lets Claude Code end by itself, and ends it when it does not. */
  async sleep(): Promise<void> {
    if (this.#expectEnd()) await this.#process.close();
  }

  /** Ends Claude Code and all that it has started, at once. */
  async forceStop(): Promise<void> {
    if (this.#expectEnd()) await this.#process.kill();
  }

  /** False when it has ended: its process id may belong to somebody else by now. */
  #expectEnd(): boolean {
    this.#isClosed = true;
    if (!this.#hasEnded) this.#expectsExit = true;
    return !this.#hasEnded;
  }

  #finish({ exitCode: code, signal, error }: ProcessEnd): void {
    this.#isClosed = true;
    this.#hasEnded = true;
    this.#options.credentialSnapshot?.dispose();
    this.#routeSettings = undefined;
    this.#connection.end(error);
    this.#connection.deliver({ type: 'exit', code, signal, expected: this.#expectsExit });
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new Error('Claude session is closed');
  }

  async #request<Answer extends JsonObject>(request: ControlRequest<Answer>): Promise<Answer> {
    this.#assertOpen();
    return this.#connection.request(request);
  }

  #withCostOfTurn(result: ClaudeEventOf<'result'>): ClaudeEventOf<'result'> {
    const total = result.usage?.costUsd;
    if (total === undefined) return result;
    const before = this.#costSoFar;
    this.#costSoFar = total;
    const costUsd = before === undefined ? undefined : total < before ? total : total - before;
    return { ...result, usage: { ...result.usage, costUsd } };
  }
}
