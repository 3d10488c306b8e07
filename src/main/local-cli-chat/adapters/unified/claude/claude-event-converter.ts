import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { IDENTIFIER_MAXIMUM } from '#shared-types/codec.ts';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { TurnOrigin, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { ClaudeSessionActivityProjector } from '../../../activity/claude-session-activity-projector.ts';
import type { ClaudeEventOf, ClaudeNativeEvent } from '../../claude/claude-events.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../../kit/json.ts';
import {
  claudeTurnOrigin,
  itemCompleted,
  scheduledOrigin,
  streamContradiction,
  turnEvidence,
  turnStarted,
} from './claude-inputs.ts';
import { ClaudeFileTracker } from './claude-file-tracker.ts';
import { ClaudeInteractionItems } from './claude-interaction-items.ts';
import {
  isLocalCommandAssistant,
  localCommandAnswer,
  localCommandContextUsage,
  localCommandNotice,
  parseLocalCommandOutput,
} from './claude-local-commands.ts';
import { modelCapabilityConfirmation, type ModelCapabilityConfirmation } from './claude-model-usage.ts';
import { ClaudeSubagentConverter } from './claude-subagent-converter.ts';
import { claudeRetryNotice, hookVerdict, ignoredClaudeSystemSubtypes } from './claude-system-events.ts';
import { ClaudeTurn, type ClaudeTurnOptions, SYNTHETIC_MODEL } from './claude-turn.ts';
import { ClaudeUsageTracker } from './claude-usage-tracker.ts';
import type { ItemResolvers } from '../content-items.ts';
import { compactionOf, contextUsageFromEvent } from '../context-usage.ts';
import { nativeProtocolError } from '../execution-items.ts';
import { countIn, present } from '../../native-values.ts';
import type { ConvertedInput, TurnCompletion } from '../runtime-inputs.ts';

export interface ClaudeEventConverterOptions extends ItemResolvers, Pick<ClaudeTurnOptions, 'onMcpToolLifecycle'> {
  nativeSessionId?: string;
  workingDirectory?: string;
  /** The session's own, so that its activities and their messages have the same ids. */
  activityProjector?: ClaudeSessionActivityProjector;
  onModelCapabilityConfirmation?: (confirmation: ModelCapabilityConfirmation) => void;
  /** The context window of the route that the session was started on. */
  routeContextWindowTokens?: number;
  isResumed?: boolean;
}

/** Tells what one live session of Claude Code reports in the vocabulary of sessions. */
export class ClaudeEventConverter {
  readonly #options: ClaudeEventConverterOptions;
  readonly #projector: ClaudeSessionActivityProjector;
  readonly #subagents: ClaudeSubagentConverter;
  readonly #files: ClaudeFileTracker;
  readonly #usage: ClaudeUsageTracker;
  readonly #internalOperations = new Set<string>();
  /** Late news of a message does not move it into another turn. */
  readonly #turnOfMessage = new BoundedMap<string, string>({ entries: 1024, order: 'added' });
  readonly #compactions = new Set<string>();
  readonly #interactions = new ClaudeInteractionItems();
  #turn: ClaudeTurn | undefined;
  /** The turn that was said to be completed before its result has come. */
  #unconfirmed: { turnId: string; answers: UnifiedContentItem[] } | undefined;
  /** Claude Code tells when it begins with a message; older ones do not. */
  #tellsBeginnings = false;
  /** The message that Claude Code has, but has not begun with. It may have begun a turn by itself just before. */
  #waitingTurnId: string | undefined;
  /** Claude Code has prepared a turn that nobody has asked for. It begins when the model is asked. */
  #isWakingUp = false;
  /** What streams now belongs to an earlier turn. */
  #ignoresStream = false;
  #sequence = 0;

  constructor(options: ClaudeEventConverterOptions = {}) {
    const nativeSessionId = options.nativeSessionId ?? 'unresolved-session';
    this.#options = options;
    this.#files = new ClaudeFileTracker(options);
    this.#usage = new ClaudeUsageTracker(options.routeContextWindowTokens, options.isResumed);
    this.#projector =
      options.activityProjector ?? new ClaudeSessionActivityProjector({ ...options, nativeSessionId, live: true });
    this.#subagents = new ClaudeSubagentConverter(nativeSessionId, options);
  }

  getActivityProjector(): ClaudeSessionActivityProjector {
    return this.#projector;
  }

  /** Ahead of a message that the system sends for its own purpose: the user sees nothing of its turn but that it runs. */
  registerInternalControlOperation(operationId: string): void {
    this.#internalOperations.add(operationId);
  }

  discardInternalControlOperation(operationId: string): void {
    this.#internalOperations.delete(operationId);
  }

  confirmContextWindowTokens(tokens: number | undefined): void {
    this.#usage.confirmWindow(tokens);
  }

  setRouteContextWindowTokens(tokens: number | undefined): void {
    this.#usage.setRouteWindow(tokens);
  }

  openInteraction(request: InteractionRequest): ConvertedInput[] {
    return this.#interactions.open(request, this.#turn?.turnId);
  }

  completeInteraction(request: InteractionRequest): ConvertedInput[] {
    return this.#interactions.complete(request, this.#turn?.turnId);
  }

  // ---- Events ----

  /** `raw`: the line that the event was read from. */
  convert(event: ClaudeNativeEvent, raw: JsonObject = lineOf(event)): ConvertedInput[] {
    const isTrigger = this.#projector.isScheduledTrigger(event, raw);
    const inputs = this.#convertContent(event, raw, isTrigger);
    const isOfMainAgent = !parentOf(event) && raw.parent_agent_id == null && !raw.isSidechain;
    if ((event.type === 'assistant' || event.type === 'system') && isOfMainAgent) {
      const change = contextUsageFromEvent(raw, Date.now());
      if (change) inputs.push({ type: 'context.usage.changed', change });
    }
    const isUserTrigger = isTrigger && event.type === 'user';
    const observed = isUserTrigger ? { ...event, origin: scheduledOrigin } : event;
    if (this.#projector.observe(observed, raw)) inputs.push(...this.#activityInputs());
    return inputs;
  }

  #activityInputs(): ConvertedInput[] {
    return [
      { type: 'session_activity.changed', summary: this.#projector.getSummary() },
      { type: 'background_tasks.changed', tasks: this.#projector.getLegacyBackgroundTasks() },
    ];
  }

  #convertContent(event: ClaudeNativeEvent, raw: JsonObject, isTrigger: boolean): ConvertedInput[] {
    const parentToolUseId = parentOf(event);
    if (parentToolUseId) return this.#subagents.convert(parentToolUseId, event);
    if (event.type === 'input.accepted') return this.#acceptInput(event);
    if (event.type === 'input.acceptance_unknown') {
      const { operationId, error } = event;
      this.#internalOperations.delete(operationId);
      return [{ type: 'input.acceptance_unknown', operationId, error }];
    }
    const isInternal = this.#turn?.origin === 'internal_control';
    if (event.type === 'result') {
      const inputs = this.#completeTurn(event);
      return isInternal ? inputs.filter(({ type }) => type === 'turn.completed') : inputs;
    }
    if (isInternal) return [];
    switch (event.type) {
      case 'user':
        return this.#convertUser(isTrigger ? { ...event, origin: undefined } : event);
      case 'assistant':
        return this.#convertAssistant(event, raw);
      case 'stream':
        return this.#convertStream(event, raw);
      case 'tool_result':
        return event.results.flatMap((result) => this.#turn?.addToolResult(result) ?? []);
      case 'system':
        return this.#convertSystem(event.subtype, raw);
      case 'command_lifecycle':
        return this.#followCommand(event, isTrigger);
      case 'unsupported':
        return this.#unsupported(event.nativeType);
      default:
        return [];
    }
  }

  #acceptInput({ operationId, turnId, startedAt }: ClaudeEventOf<'input.accepted'>): ConvertedInput[] {
    const isInternal = this.#internalOperations.delete(operationId);
    const origin = isInternal ? 'internal_control' : 'human';
    const { turn } = this.#startTurn(turnId, origin);
    this.#waitingTurnId = this.#tellsBeginnings ? turnId : undefined;
    return [
      { type: 'input.accepted', operationId, turnId, ...(isInternal && { origin }) },
      turnStarted(turn, startedAt),
    ];
  }

  // ---- Turns ----

  #startTurn(turnId: string, origin: TurnOrigin): { turn: ClaudeTurn; isNew: boolean } {
    if (this.#turn?.turnId === turnId) {
      if (origin !== 'unknown_native') this.#turn.origin = origin;
      return { turn: this.#turn, isNew: false };
    }
    this.#unconfirmed = undefined;
    this.#isWakingUp = false;
    this.#ignoresStream = false;
    this.#turn = new ClaudeTurn(turnId, origin, { ...this.#options, files: this.#files });
    return { turn: this.#turn, isNew: true };
  }

  #endTurn({ turnId }: ClaudeTurn): ConvertedInput[] {
    this.#turn = undefined;
    this.#ignoresStream = false;
    this.#files.clear();
    return this.#interactions.endTurn(turnId);
  }

  #ownTurnId(raw: JsonObject): string {
    return identifierIn(raw.uuid) ?? `claude-native:${++this.#sequence}`;
  }

  /** Claude Code goes on by itself when a task in the background has ended. */
  #startOwnTurn(raw: JsonObject): ConvertedInput[] {
    return this.#turn ? [] : [turnStarted(this.#startTurn(this.#ownTurnId(raw), 'task_notification').turn)];
  }

  /** The life of a message that Claude Code works through, or of a prompt that it sends itself. */
  #followCommand({ commandUuid, state }: ClaudeEventOf<'command_lifecycle'>, isTrigger: boolean): ConvertedInput[] {
    if (state === 'started' && identifierIn(commandUuid)) {
      this.#tellsBeginnings = true;
      if (commandUuid === this.#waitingTurnId) this.#waitingTurnId = undefined;
      const hasEnded = !this.#turn && this.#unconfirmed?.turnId === commandUuid;
      if (hasEnded) return [];
      const { turn, isNew } = this.#startTurn(commandUuid, isTrigger ? 'scheduled' : 'unknown_native');
      return isNew ? [turnStarted(turn)] : [];
    }
    const turn = this.#turn;
    if (state !== 'completed' || turn?.turnId !== commandUuid) return [];
    const hadAnswer = turn.hasFinalAnswer();
    const settled = turn.settleToolUses('completed');
    const hasFailed = settled.hadFailure && !hadAnswer;
    const answers = hasFailed ? [] : turn.preliminaryAnswers();
    const promoted = hasFailed ? [] : turn.promoteFinalCandidates();
    const closed = this.#endTurn(turn);
    this.#unconfirmed = { turnId: commandUuid, answers };
    return [
      ...settled.inputs,
      ...closed,
      ...promoted,
      {
        type: 'turn.completed',
        turnId: commandUuid,
        ...(hasFailed ? { status: 'failed', error: nativeProtocolError() } : { status: 'completed' }),
      },
    ];
  }

  #completeTurn(result: ClaudeEventOf<'result'>): ConvertedInput[] {
    const { event: line } = result;
    const origin = claudeTurnOrigin(result.origin);
    const command = identifierIn(line.command_uuid);
    const running = this.#turn;
    const isOfOwnTurn = result.origin?.kind === 'task-notification' && !result.cancelled;
    if (running && running.turnId === this.#waitingTurnId && isOfOwnTurn) {
      this.#usage.finishTurn(result, running.models);
      return running.demoteAnswers();
    }
    const unconfirmed = !running && (!command || command === this.#unconfirmed?.turnId) ? this.#unconfirmed : undefined;
    const turn = running ?? this.#startTurn(unconfirmed?.turnId ?? command ?? this.#ownTurnId(line), origin).turn;
    const { turnId } = turn;

    const nativeStatus = result.cancelled ? 'cancelled' : result.success ? 'completed' : 'failed';
    const actualModel = modelIn(line);
    if (actualModel) turn.models.add(actualModel);
    const usage = this.#usage.finishTurn(result, turn.models);
    const confirmation = modelCapabilityConfirmation(line, turn.models);
    if (confirmation) this.#options.onModelCapabilityConfirmation?.(confirmation);
    const hasUsed = turn.origin !== 'local_command' || turn.models.size > 0;

    const hadAnswer = turn.hasFinalAnswer();
    const settled = turn.settleToolUses(nativeStatus);
    const lacksResults = nativeStatus === 'completed' && settled.hadFailure && !hadAnswer;
    const status = lacksResults ? 'failed' : nativeStatus;
    const promoted = status === 'completed' ? turn.promoteFinalCandidates() : [];
    const deleted = nativeStatus === 'completed' ? this.#files.deletedSince(turnId, `${turnId}:final`) : [];
    const demoted = status === 'completed' ? [] : (unconfirmed?.answers ?? []);
    const { window } = this.#usage;
    const closed = this.#endTurn(turn);
    const begun: ConvertedInput[] =
      running === undefined ? (unconfirmed ? [] : [turnStarted(turn)]) : turnEvidence({ turnId, origin });
    return [
      ...begun,
      ...settled.inputs,
      ...closed,
      ...[...demoted, ...deleted].map(itemCompleted),
      ...promoted,
      ...(window ? [{ type: 'context.usage.changed', change: { kind: 'window', ...window } } as const] : []),
      {
        type: 'turn.completed',
        ...present<TurnCompletion>({
          turnId,
          status,
          refineTerminal: unconfirmed ? true : undefined,
          actualModel,
          reasoningEffort: identifierIn(line.reasoning_effort) ?? identifierIn(line.reasoningEffort),
          durationMs: countIn(line.duration_ms),
          usage: hasUsed && usage?.totalTokens ? usage : undefined,
          error: lacksResults ? nativeProtocolError() : nativeStatus === 'failed' ? turn.errorOf(line) : undefined,
        }),
      },
    ];
  }

  // ---- Messages ----

  /** The user's own messages are known already. What is left are answers of slash commands, and prompts of others. */
  #convertUser({ message, uuid, isMeta, origin: nativeOrigin }: ClaudeEventOf<'user'>): ConvertedInput[] {
    if (this.#turn) {
      const output = isText(message.content) ? parseLocalCommandOutput(message.content)?.text : undefined;
      if (!output) return [];
      const { turnId } = this.#turn;
      this.#turn.origin = 'local_command';
      const answer = localCommandAnswer(turnId, uuid ?? `${turnId}:local-command:${++this.#sequence}`, output);
      return [...turnEvidence({ turnId, origin: 'local_command' }), ...this.#turn.complete([answer])];
    }
    const origin = claudeTurnOrigin(nativeOrigin);
    if (!isMeta && origin === 'unknown_native') return [];
    return [turnStarted(this.#startTurn(this.#ownTurnId({ uuid }), origin).turn)];
  }

  #convertAssistant(event: ClaudeEventOf<'assistant'>, raw: JsonObject): ConvertedInput[] {
    const { message, uuid, origin, taskId } = event;
    const messageId = textIn(message.id);
    const model = modelIn(message);
    const isSynthetic = message.model === SYNTHETIC_MODEL;
    const isLocalCommand = isSynthetic && isLocalCommandAssistant(raw);
    const owner = this.#turnOfMessage.get(messageId ?? '');
    const isLate = owner !== undefined && owner !== this.#turn?.turnId;
    if (isLate || (uuid && this.#turn?.keptMessageIds.has(uuid))) return [];

    const firstId = identifierIn(uuid) ?? `${identifierIn(messageId) ?? 'claude'}:turn`;
    const { turn, isNew } = this.#turn
      ? { turn: this.#turn, isNew: false }
      : this.#startTurn(firstId, claudeTurnOrigin(origin));
    const { turnId } = turn;
    if (messageId) this.#turnOfMessage.set(messageId, turnId);
    this.#ignoresStream = false;
    if (turn.noteError(message, raw)) return [];

    if (isLocalCommand) turn.origin = 'local_command';
    if (model) turn.models.add(model);
    const isOfSubagent = raw.parent_agent_id != null;
    return [
      ...(isNew ? [turnStarted(turn)] : []),
      ...turnEvidence({ turnId, actualModel: model }),
      ...(isLocalCommand ? turnEvidence({ turnId, origin: 'local_command', ...localCommandContextUsage(raw) }) : []),
      ...(isSynthetic || isOfSubagent ? [] : this.#countContext(message.usage, messageId ?? turn.latestMessageId, raw)),
      ...turn.addMessage(message, {
        isStreamed: true,
        isOfSubagent,
        taskId: taskId && this.#projector.activityIdOfTask(taskId),
      }),
    ];
  }

  #convertStream(
    { event, parentToolUseId, parentAgentId }: ClaudeEventOf<'stream'>,
    raw: JsonObject,
  ): ConvertedInput[] {
    // Subagents are heard through their finished messages.
    if (parentToolUseId || parentAgentId) return [];
    const type = textIn(event.type) ?? 'unknown';
    if (type === 'message_start') return [...this.#startOwnTurn(raw), ...this.#beginMessage(event)];
    if (!this.#turn) return [streamContradiction('stream event has no active turn')];
    return this.#ignoresStream ? [] : this.#continueMessage(this.#turn, type, event);
  }

  #beginMessage(event: JsonObject): ConvertedInput[] {
    const turn = this.#turn;
    if (!turn) return [];
    const { turnId } = turn;
    const message = objectIn(event.message);
    const messageId = textIn(message.id) ?? `${turnId}:assistant`;
    const owner = this.#turnOfMessage.get(messageId);
    this.#ignoresStream = owner !== undefined && owner !== turnId;
    if (this.#ignoresStream) return [];
    this.#turnOfMessage.set(messageId, turnId);
    turn.beginMessage(messageId);
    const actualModel = modelIn(message);
    if (actualModel) turn.models.add(actualModel);
    return [
      ...turnEvidence({ turnId, actualModel }),
      ...(message.model === SYNTHETIC_MODEL ? [] : this.#countContext(message.usage, messageId, event)),
    ];
  }

  #continueMessage(turn: ClaudeTurn, type: string, event: JsonObject): ConvertedInput[] {
    const index = Number.isSafeInteger(event.index) ? Number(event.index) : -1;
    switch (type) {
      case 'content_block_start': {
        const block = objectIn(event.content_block);
        if (index >= 0 && textIn(block.type)) return turn.beginBlock(index, block);
        return [streamContradiction('content block start is invalid', turn.turnId)];
      }
      case 'content_block_delta':
        return turn.growBlock(index, objectIn(event.delta));
      case 'content_block_stop':
        return turn.endBlock(index);
      case 'message_delta': {
        const hasAnswered = objectIn(event.delta).stop_reason === 'end_turn';
        return [
          ...this.#countContext(event.usage, turn.latestMessageId, event),
          ...(hasAnswered ? turn.promoteFinalCandidates() : []),
        ];
      }
      case 'message_stop':
        return turn.endMessage();
      default:
        return this.#unsupported(`stream:${type}`);
    }
  }

  #countContext(usage: unknown, messageId: string, event: JsonObject): ConvertedInput[] {
    const count = this.#turn && this.#usage.countResponse(usage, messageId, event);
    if (!this.#turn || !count) return [];
    return [
      ...turnEvidence({ turnId: this.#turn.turnId, usage: { contextUsedTokens: count.usedTokens } }),
      { type: 'context.usage.changed', change: { kind: 'count', count } },
    ];
  }

  // ---- System events ----

  #convertSystem(subtype: string | undefined, raw: JsonObject): ConvertedInput[] {
    if (subtype === 'init') this.#isWakingUp = !this.#turn;
    if (this.#isWakingUp && subtype === 'status' && raw.status === 'requesting') return this.#startOwnTurn(raw);
    if (subtype === 'compact_boundary') return this.#compactContext(raw);
    if (ignoredClaudeSystemSubtypes.has(subtype)) return [];
    const turn = this.#turn;
    if (!turn) return [];
    if (subtype === 'api_retry') {
      const notice = claudeRetryNotice(turn.turnId, raw);
      return notice ? [...turn.discardMessage(), itemCompleted(notice)] : [];
    }
    const verdict = hookVerdict(raw);
    if (verdict) return turn.complete([localCommandAnswer(turn.turnId, this.#ownTurnId(raw), verdict)]);
    if (subtype !== 'local_command_output') return this.#unsupported(subtype ? `system:${subtype}` : 'system');
    const notice = localCommandNotice(turn.turnId, raw);
    return notice ? [itemCompleted(notice)] : [];
  }

  #compactContext(raw: JsonObject): ConvertedInput[] {
    const uuid = textIn(raw.uuid);
    if (uuid && this.#compactions.has(uuid)) return [];
    if (uuid) this.#compactions.add(uuid);
    const { metadata, ...usage } = compactionOf(raw);
    const change: ConvertedInput = { type: 'context.usage.changed', change: { kind: 'compaction', ...usage } };
    const turn = this.#turn;
    if (!turn) return [change];
    const kept = objectIn(metadata.preserved_messages ?? metadata.preservedMessages);
    const { turnId } = turn;
    turn.keptMessageIds = new Set([kept.uuids, kept.all_uuids, kept.allUuids].flatMap(listIn).filter(isText));
    const itemId = uuid ?? `${turnId}:context-compaction:${++this.#sequence}`;
    return [
      change,
      ...turn.complete([{ itemId, turnId, status: 'completed', actor: 'runtime', type: 'context_compaction' }]),
    ];
  }

  #unsupported(nativeType: string): ConvertedInput[] {
    if (!this.#turn) return [];
    const { turnId } = this.#turn;
    const itemId = `${turnId}:unsupported:${++this.#sequence}`;
    return [itemCompleted({ itemId, turnId, status: 'completed', type: 'unsupported', nativeType })];
  }
}

const lineOf = (event: ClaudeNativeEvent): JsonObject => ('event' in event && isObject(event.event) ? event.event : {});

/** The tool use whose subagent has said or done this. */
const parentOf = (event: ClaudeNativeEvent): string | undefined =>
  event.type === 'assistant' || event.type === 'tool_result' || event.type === 'user'
    ? event.parentToolUseId
    : undefined;

const modelIn = ({ model }: JsonObject): string | undefined =>
  model === SYNTHETIC_MODEL ? undefined : identifierIn(model);

/** What turns are known by, and named with. */
function identifierIn(value: unknown): string | undefined {
  const identifier = textIn(value);
  return identifier && identifier.length <= IDENTIFIER_MAXIMUM ? identifier : undefined;
}
