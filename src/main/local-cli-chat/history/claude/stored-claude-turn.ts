/*
 * Puts one past turn together from stored records and turns it into the unified shape. A turn is
 * opened from its first record, then gathers messages, assistant blocks and tool results in an
 * ordered map of items, while separate fields collect models, token usage, failures and times.
 * Assistant records must come before the results of the tools they call, because a result is
 * matched to a call that is already pending. A result record, if there is one, fixes the status;
 * without it the status is worked out at the end from what was gathered. The finished turn can
 * then be asked for the record at which a fork may begin.
 */
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import type {
  ContentItemOf,
  TurnOrigin,
  TurnStatus,
  UnifiedContentItem,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, wordsIn } from '../../../kit/json.ts';
import {
  type ClaudeEventOf,
  type ClaudeToolResult,
  claudeToolResultStatus,
  parseClaudeUsage,
} from '../../adapters/claude/claude-events.ts';
import {
  claudeToolOutput,
  claudeToolPath,
  convertClaudeBlockWithProjections,
  isClaudeFileTool,
} from '../../adapters/unified/claude/claude-content.ts';
import {
  type ClaudeErrorEvidence,
  claudeNativeErrorEvidence,
  claudeResultErrorMessage,
  claudeTerminalReason,
  claudeTurnError,
  mergeClaudeErrorEvidence,
  syntheticErrorDetail,
} from '../../adapters/unified/claude/claude-errors.ts';
import { claudeFileChangeType, claudeToolUseId } from '../../adapters/unified/claude/claude-file-tracker.ts';
import {
  isLocalCommandAssistant,
  localCommandAnswer,
  localCommandContextUsage,
} from '../../adapters/unified/claude/claude-local-commands.ts';
import { ClaudeMessageBlockLedger } from '../../adapters/unified/claude/claude-message-block-ledger.ts';
import { contextWindowOfModels } from '../../adapters/unified/claude/claude-model-usage.ts';
import { SYNTHETIC_MODEL } from '../../adapters/unified/claude/claude-turn.ts';
import {
  hasFinalAssistantAnswer,
  hasPublicContent,
  type ItemConversionContext,
  type ItemResolvers,
  toolResultText,
} from '../../adapters/unified/content-items.ts';
import { contextUsageFromUsage } from '../../adapters/unified/context-usage.ts';
import {
  type ExecutionItem,
  isExecutionItem,
  markExecutionItemRunning,
  nativeProtocolError,
  settleExecutionItem,
} from '../../adapters/unified/execution-items.ts';
import { projectFileChanges } from '../../adapters/unified/file-changes.ts';
import { countIn, present, timeIn } from '../../adapters/native-values.ts';
import { publishableItem } from '../../adapters/unified/publishable-item.ts';
import { projectToolResultMedia } from '../../adapters/unified/tool-media.ts';
import { isIncompleteTail, isStopHookCompleted } from './claude-compacted-history.ts';
import { isUntrustedHistoryTimestamp } from './claude-history-timing.ts';
import { uuidOf } from './claude-transcript.ts';
import { historyTurnOrigin } from './claude-user-prompts.ts';

export interface StoredTurnOptions extends ItemResolvers {
  workingDirectory: string;
  itemsView: UnifiedTurn['itemsView'];
  /**
   * Turns the task id found in a record into an activity id; without it, items carry no task id.
   */
  activityIdOfTask?: (nativeTaskId: string) => string;
}

export interface TurnOpening {
  turnId: string;
  origin: TurnOrigin;
  /** The slash command that it begins with. */
  commandText?: string;
}

type AssistantMessage = ContentItemOf<'assistant_message'>;

/** One turn while it is put together from the records that Claude Code has stored of it. */
export class StoredClaudeTurn {
  readonly turnId: string;
  readonly commandText: string | undefined;
  origin: TurnOrigin;
  /** A result has said how it ended: what follows belongs to another turn. */
  isSealed = false;
  /** Claude Code has taken up a session that was cut off here. */
  hadNoResponse = false;

  readonly #options: StoredTurnOptions;
  /**
   * Insertion order is the order of the turn. Setting a known id again keeps its place, so an item
   * can be updated late without moving.
   */
  readonly #items = new Map<string, UnifiedContentItem>();
  /** The items that tools have, by the keys of their calls. */
  readonly #idOfCall = new Map<string, string>();
  readonly #ledger = new ClaudeMessageBlockLedger();
  readonly #models = new Set<string>();
  /**
   * Kept by message key, so a message stored in several records replaces its own figures instead
   * of being counted twice.
   */
  readonly #usages = new Map<string, TokenUsage>();
  /**
   * File calls still waiting for their result. The input is kept because the diff may have to be
   * built from it.
   */
  readonly #fileCalls = new Map<string, { toolName: string; path: string; input: JsonObject }>();
  /**
   * Paths that file tools have changed in this turn. A command can be reported as deleting these
   * alone, and a path leaves the set once its deletion is noted.
   */
  readonly #writtenFiles = new Set<string>();
  readonly #pendingToolUses = new Set<string>();
  /** So many items stand before the latest result of a tool: what was said among them was no answer yet. */
  #itemsBeforeResult = 0;
  /**
   * Main-agent answers whose message stopped with "end_turn". They are final whatever follows
   * them.
   */
  readonly #explicitFinals = new Set<string>();
  /** Which record holds each answer: there a new session can begin. */
  readonly #recordOfAnswer = new Map<string, string>();
  readonly #stopHookCompleted = new Set<string>();
  readonly #errorDetails: string[] = [];
  #errorEvidence: ClaudeErrorEvidence | undefined;
  #error: UnifiedError | undefined;
  /**
   * Undefined until a record settles it; finish then falls back on failures and open calls.
   */
  #status: Exclude<TurnStatus, 'running'> | undefined;
  readonly #startedAt: string | undefined;
  #completedAt: string | undefined;
  /**
   * Once true it stays true, and finish then leaves out the completion time.
   */
  #hasUntrustedTime: boolean;
  #durationMs: number | undefined;
  /**
   * The latest figures win here, whereas the usage by message is summed.
   */
  readonly #context: Pick<TokenUsage, 'contextUsedTokens' | 'contextWindowTokens'> = {};

  constructor(record: JsonObject, { turnId, origin, commandText }: TurnOpening, options: StoredTurnOptions) {
    this.turnId = turnId;
    this.origin = origin;
    this.commandText = commandText;
    this.#options = options;
    // Only a starting value: a later cancel or result replaces it.
    if (isIncompleteTail(record)) this.#status = 'interrupted';
    this.#startedAt = trustedTimeOf(record);
    this.#hasUntrustedTime = isUntrustedHistoryTimestamp(record);
  }

  add(added: UnifiedContentItem): void {
    const item = publishableItem(added);
    const known = this.#items.get(item.itemId);
    const isSameKind = known?.type === item.type;
    // The same id with the same type is merged, so fields that only the earlier item had survive,
    // as when a running tool is settled. With another type the new item replaces the old one
    // whole, in the same place.
    this.#items.set(item.itemId, isSameKind ? ({ ...known, ...item } as UnifiedContentItem) : item);
    // Results name the call and not the item, so this link must exist before a result arrives.
    if (isExecutionItem(item)) this.#idOfCall.set(callKeyOf(item), item.itemId);
  }

  get #endsWithAnswer(): boolean {
    // User messages and subagent text are passed over: an answer followed by a tool call does not
    // count as the end, but one followed by a user message does.
    const last = [...this.#items.values()].findLast((item) => isMainAnswer(item) || isExecutionItem(item));
    return last !== undefined && isMainAnswer(last);
  }

  /** It has neither been answered, nor stopped, nor has it failed. */
  get awaitsAnswer(): boolean {
    // An interrupted turn may still be waiting; only a cancelled one is ruled out by its status.
    const hasAnswer = [...this.#items.values()].some(isMainAnswer);
    return !hasAnswer && this.#status !== 'cancelled' && this.#errorDetails.length === 0;
  }

  get hasOnlyUserMessages(): boolean {
    // Also true while there are no items at all.
    return [...this.#items.values()].every(({ type }) => type === 'user_message');
  }

  /** Before the agent has said anything. */
  addToMessage(parts: readonly MessagePart[]): void {
    // The parts are added only while the user message is the sole item; otherwise the call changes
    // nothing.
    const [message, other] = this.#items.values();
    if (message?.type === 'user_message' && !other) this.add({ ...message, parts: [...message.parts, ...parts] });
  }

  /** The user has stopped the agent. */
  cancel(record: JsonObject): void {
    // After a result the outcome is fixed, and without a user message there is nothing here to
    // stop.
    if (this.isSealed || ![...this.#items.values()].some(({ type }) => type === 'user_message')) return;
    this.#status = 'cancelled';
    this.#completeAt(record);
  }

  /** What a slash command has said. */
  addCommandOutput(record: JsonObject, itemId: string, output: string): void {
    this.origin = 'local_command';
    this.#noteCommandContext(record);
    this.#completeAt(record);
    this.add({ ...localCommandAnswer(this.turnId, itemId, output), completedAt: trustedTimeOf(record) });
  }

  holdsAnswer(recordUuid: string | undefined): boolean {
    // An answer split over several records is known by the record that was noted last for it.
    return recordUuid !== undefined && [...this.#recordOfAnswer.values()].includes(recordUuid);
  }

  setDuration(durationMs: unknown): void {
    // The first usable value stays, though a duration in the result record still overrides it.
    this.#durationMs ??= countIn(durationMs);
  }

  // ---- Answers ----

  addAssistant(record: JsonObject, message: JsonObject, position: number): void {
    const uuid = uuidOf(record);
    // The message id comes first so that all records of one message share a key, and with it their
    // item ids and usage. The position is the last resort that keeps ids distinct within the turn.
    const key = wordsIn(message.id) ?? uuid ?? `${this.turnId}:assistant:${position}`;
    const isOfSubagent = isSubagentRecord(record);
    const isCommand = message.model === SYNTHETIC_MODEL && isLocalCommandAssistant(record);
    // Synthetic messages are noted first, since that may set hadNoResponse, which the next check
    // reads. Only command output goes on to become items. A real message from the main agent
    // clears earlier failures; one from a subagent does not.
    if (message.model === SYNTHETIC_MODEL) {
      this.#noteSynthetic(record, message, isCommand);
      if (!isCommand || this.hadNoResponse) return;
    } else if (!isOfSubagent) this.#forgetFailure();
    this.#completeAt(record, isOfSubagent);
    const model = wordsIn(message.model);
    if (model && model !== SYNTHETIC_MODEL) this.#models.add(model);
    // Claude Code does not count what it was stopped in.
    const isCounted = !isCommand && record.isAbortedMidStream !== true;
    if (isCounted) this.#countUsage(key, message.usage, isOfSubagent);

    // Plain text is wrapped as a single block so that both forms take the same path.
    const blocks = isText(message.content) ? [{ type: 'text', text: message.content }] : listIn(message.content);
    for (const { index, block } of this.#ledger.resolveAssistantBlocks(key, blocks.filter(isObject))) {
      // Message "m1" with block index 2 gives the item id "m1:2". The same block stored again gets
      // the same id and is merged by add.
      for (const item of this.#convertBlock(block, `${key}:${index}`, record, isOfSubagent)) {
        this.add(item);
        if (uuid && !isCommand && isMainAnswer(item)) this.#recordOfAnswer.set(item.itemId, uuid);
      }
    }
    // A subagent finishing its own message does not end the turn, and without a uuid there is no
    // record to fork from.
    if (isOfSubagent || !uuid) return;
    if (isStopHookCompleted(record)) this.#stopHookCompleted.add(uuid);
    if (message.stop_reason === 'end_turn') this.#endWith(key, uuid);
  }

  /** What no model has written: the output of a command, or a failure. */
  #noteSynthetic(record: JsonObject, message: JsonObject, isCommand: boolean): void {
    const words = toolResultText(message.content).trim();
    // No result is stored, and not every failure sounds like one.
    const marked = record.isApiErrorMessage === true ? words : undefined;
    // Command output is never treated as a failure. Otherwise a recognised error text comes first,
    // then the words of a record marked as an API error.
    const detail = isCommand ? undefined : (syntheticErrorDetail(message) ?? marked);
    if (isCommand) {
      this.origin = 'local_command';
      this.#noteCommandContext(record);
    }
    const evidence = claudeNativeErrorEvidence(record, false);
    if (marked) evidence.context.nativeReason = claudeTerminalReason(marked);
    this.#errorEvidence = mergeClaudeErrorEvidence(this.#errorEvidence, evidence);
    if (words === 'No response requested.') this.hadNoResponse = true;
    // Evidence has been merged by now, but only a detail makes the turn count as failed.
    if (!detail) return;
    this.#errorDetails.push(detail);
    this.#completeAt(record);
  }

  /** The model has gone on after it: Claude Code compacts a context that is full, and continues an answer that is cut. */
  #forgetFailure(): void {
    this.#errorDetails.length = 0;
    this.#errorEvidence = undefined;
  }

  #noteCommandContext(record: JsonObject): void {
    const { actualModel, usage } = localCommandContextUsage(record) ?? {};
    if (actualModel) this.#models.add(actualModel);
    // Without usage in the record this copies nothing, and the earlier figures stay.
    Object.assign(this.#context, usage);
  }

  #countUsage(key: string, native: unknown, isOfSubagent: boolean): void {
    const usage = parseClaudeUsage(native);
    // A record without figures must not wipe those already stored for the same message.
    if (Object.keys(usage).length > 0) this.#usages.set(key, usage);
    // Subagent tokens count towards the sum, but a subagent fills its own context, not the one
    // shown for this turn.
    const contextUsedTokens = isOfSubagent ? undefined : contextUsageFromUsage(native);
    if (contextUsedTokens !== undefined) this.#context.contextUsedTokens = contextUsedTokens;
  }

  #convertBlock(block: JsonObject, itemId: string, record: JsonObject, isOfSubagent: boolean): UnifiedContentItem[] {
    // resolveResource and activityIdOfTask are taken out of the spread so that the context below
    // decides on them itself.
    const { resolveResource, activityIdOfTask, workingDirectory, ...resolvers } = this.#options;
    const toolUseId = claudeToolUseId(block);
    // This also registers the file call, which the later result needs to report the change.
    const isFileCall = toolUseId !== undefined && this.#beginFileCall(toolUseId, block);
    const taskId = wordsIn(record.task_id);
    const context: ItemConversionContext = {
      ...resolvers,
      workingDirectory,
      turnId: this.turnId,
      status: toolUseId ? 'running' : 'completed',
      assistantStage: 'unspecified',
      completedAt: trustedTimeOf(record),
      // What became of the file is known when the tool has ended.
      resolveResource: isFileCall ? undefined : resolveResource,
      actor: isOfSubagent ? 'subagent' : 'main_agent',
      parentItemId: wordsIn(record.parent_tool_use_id),
      taskId: taskId && activityIdOfTask?.(taskId),
    };
    const items = convertClaudeBlockWithProjections(block, itemId, context).filter(hasPublicContent);
    // Execution items are marked as running and pending here; other items from the same block pass
    // unchanged.
    return toolUseId
      ? items.map((item) => (isExecutionItem(item) ? this.#beginToolUse(toolUseId, item) : item))
      : items;
  }

  #endWith(messageKey: string, recordUuid: string): void {
    for (const item of this.#items.values()) {
      // The colon keeps message "m1" from claiming "m10:0". If a message spans two records and the
      // second one ends it, answers from the first are moved to the second, so a fork begins after
      // the whole message.
      if (!isMainAnswer(item) || !item.itemId.startsWith(`${messageKey}:`)) continue;
      this.#explicitFinals.add(item.itemId);
      this.#recordOfAnswer.set(item.itemId, recordUuid);
    }
  }

  // ---- Tools ----

  #beginFileCall(toolUseId: string, { name, input }: JsonObject): boolean {
    const call = objectIn(input);
    const path = claudeToolPath(call);
    // Without a path or a known file tool the call is handled as an ordinary tool, and no file
    // change will come from it.
    if (!isText(name) || !isClaudeFileTool(name) || !path) return false;
    this.#fileCalls.set(toolUseId, { toolName: name, path, input: call });
    return true;
  }

  /** A tool that has ended stays so when its call is stored again. */
  #beginToolUse(toolUseId: string, item: ExecutionItem): UnifiedContentItem {
    const known = this.#executionOf(callKeyOf(item));
    // Going back to running would make the call pending again, with no further result to settle
    // it.
    if (known && known.status !== 'running') return known;
    this.#pendingToolUses.add(toolUseId);
    // The known item id is kept so that add updates the existing item instead of adding a second
    // one.
    return { ...markExecutionItemRunning(item), itemId: known?.itemId ?? item.itemId };
  }

  addToolResult(result: ClaudeToolResult): void {
    const { toolUseId, content } = result;
    const status = claudeToolResultStatus(result);
    // Only the first result for a pending call settles it: delete returns false for a repeated or
    // unknown one. The lookup relies on the item's call key being the tool-use id.
    const pending = this.#pendingToolUses.delete(toolUseId) && this.#executionOf(toolUseId);
    if (pending) {
      const output = status === 'cancelled' ? undefined : claudeToolOutput(content);
      this.add(settleExecutionItem(pending, status, 'tool', output));
      // Taken after the settled item is stored. With a user message, a command and a text between
      // call and result the size is 3, so the text at index 2 falls before the mark.
      this.#itemsBeforeResult = this.#items.size;
    }
    const { resolveResource, resolveInlineMedia } = this.#options;
    const call = this.#items.get(toolUseId);
    if (call?.type === 'tool_call' && (resolveResource || resolveInlineMedia)) {
      const context = { turnId: this.turnId, status, resolveResource, resolveInlineMedia };
      for (const item of projectToolResultMedia(call, content, context)) this.add(item);
    }
    for (const item of this.#fileChangeOf(result)) this.add(item);
    // Only a command that completed is searched for deletions; the item from before settling still
    // holds its command text.
    if (pending && pending.type === 'command_execution' && status === 'completed') this.#noteRemovedBy(pending);
  }

  /** A file may also have gone since: the command must have named it. */
  #noteRemovedBy({ callId, command = '' }: Extract<ExecutionItem, { type: 'command_execution' }>): void {
    const { resolveResource, workingDirectory } = this.#options;
    // Without a resolver nothing can tell whether a file still exists, so no deletion is claimed.
    if (!resolveResource) return;
    const isRemoved = removalBy(command);
    // Both must hold: the command names the path, and the file can no longer be resolved. The name
    // match is loose, and the second test keeps files that are still there from being reported.
    const removed = [...this.#writtenFiles].filter((path) => isRemoved(path) && !resolveResource(path, 'file'));
    // Forgotten here so that a later command does not report the same deletion again.
    for (const path of removed) this.#writtenFiles.delete(path);
    const changes = removed.map((path) => ({ path, changeType: 'deleted' }));
    const place = { turnId: this.turnId, itemId: `${callId}:file-deletions`, status: 'completed' } as const;
    const context = { ...place, workingDirectory, resolveResource };
    for (const item of projectFileChanges({ success: true, changes }, context)) this.add(item);
  }

  #fileChangeOf({ toolUseId, content, isError, operationType, diff }: ClaudeToolResult): UnifiedContentItem[] {
    const { resolveResource, workingDirectory } = this.#options;
    const call = this.#fileCalls.get(toolUseId);
    // Dropped whether or not a change follows, so a repeated result cannot report it twice.
    this.#fileCalls.delete(toolUseId);
    const changeType = call && claudeFileChangeType(call.toolName, content, isError, operationType);
    if (!changeType || !resolveResource) return [];
    this.#writtenFiles.add(call.path);
    // The diff from the result is preferred; the one built from the input is a fallback for edits.
    const changedLines = diff ?? diffOfCall(call);
    const changes = [{ path: call.path, changeType, ...(changedLines && { diff: changedLines }) }];
    const context = {
      turnId: this.turnId,
      itemId: toolUseId,
      status: 'completed',
      workingDirectory,
      resolveResource,
    } as const;
    // The change takes the tool-use id, so if the call's item has that id, add puts the change in
    // its place instead of listing both.
    return projectFileChanges({ success: true, changes }, context).map((item) =>
      item.type === 'file_change' ? { ...item, itemId: toolUseId, actor: 'tool' } : item,
    );
  }

  #executionOf(callKey: string): ExecutionItem | undefined {
    // The item id may differ from the call key, and another type may since have replaced the item,
    // hence the lookup through the map and the check after it.
    const item = this.#items.get(this.#idOfCall.get(callKey) ?? '');
    return item && isExecutionItem(item) ? item : undefined;
  }

  // ---- The end ----

  addResult({ cancelled, success, event: line }: ClaudeEventOf<'result'>): void {
    this.#completeAt(line);
    // The duration from the result wins; an earlier one is kept if the result has none.
    this.#durationMs = countIn(line.duration_ms) ?? this.#durationMs;
    this.origin = historyTurnOrigin(line, this.origin);
    // Depends on the models collected so far, so the assistant records must have been added
    // before.
    this.#context.contextWindowTokens = contextWindowOfModels(line, this.#models) ?? this.#context.contextWindowTokens;
    // Overrides any earlier status, including an interrupted start, and cancellation counts before
    // success.
    this.#status = cancelled ? 'cancelled' : success ? 'completed' : 'failed';
    if (this.#status === 'failed') {
      // Built now because finish no longer has the result record.
      const evidence = mergeClaudeErrorEvidence(this.#errorEvidence, claudeNativeErrorEvidence(line, true));
      this.#error = this.#errorFrom(line, evidence);
    }
    this.isSealed = true;
  }

  finish(): UnifiedTurn {
    // An open call means the turn was cut off, unless a message has explicitly ended it.
    const hasOpenCall = this.#pendingToolUses.size > 0 && this.#explicitFinals.size === 0;
    const wasCutOff = hasOpenCall || (this.hadNoResponse && !this.commandText && !this.#endsWithAnswer);
    // A recorded status comes first, then collected failures, then signs of a cut-off; completion
    // is what remains.
    const rawStatus =
      this.#status ?? (this.#errorDetails.length > 0 ? 'failed' : wasCutOff ? 'interrupted' : 'completed');
    const wasStopped = rawStatus === 'cancelled' || rawStatus === 'interrupted';
    const isDangling = !wasStopped && this.#pendingToolUses.size > 0;
    const items = this.#finalItems(wasStopped, rawStatus === 'completed' && !isDangling);
    // Take a command without a result and no final answer. If no result record came either, the
    // turn is interrupted and the command cancelled. If a result reported success, the command is
    // settled as failed and the turn becomes failed with a protocol error.
    const lacksResults = rawStatus === 'completed' && isDangling && !hasFinalAssistantAnswer(items);
    const status = lacksResults ? 'failed' : rawStatus;
    // A function, so that an error is built only for a failed turn.
    const failure = (): UnifiedError => (lacksResults ? nativeProtocolError() : (this.#error ?? this.#errorFrom({})));
    // The context figures are spread last so that the latest state replaces any sum of the same
    // field.
    const usage = { ...sumOf(this.#usages.values()), ...present({ ...this.#context }) };
    return present<UnifiedTurn>({
      turnId: this.turnId,
      status,
      itemsView: this.#options.itemsView,
      items,
      error: status === 'failed' ? failure() : undefined,
      actualModel: this.#models.size === 1 ? [...this.#models][0] : undefined,
      usage: Object.keys(usage).length > 0 ? usage : undefined,
      startedAt: this.#startedAt,
      completedAt: this.#hasUntrustedTime ? undefined : this.#completedAt,
      durationMs: this.#durationMs,
      origin: this.origin,
    });
  }

  /** The record after which a fork of the finished turn begins. */
  forkBoundaryOf({ status, items }: UnifiedTurn, isFollowed: boolean): string | undefined {
    // The stage "final" is given out by finish, so this needs the finished turn and not the raw
    // items.
    const answer = items.findLast((item) => isMainAnswer(item) && item.stage === 'final' && hasWords(item));
    const uuid = answer && this.#recordOfAnswer.get(answer.itemId);
    // Finish may say "completed" merely because nothing spoke against it. A fork needs a firmer
    // sign: a result, a following turn, an explicit end or a completed stop hook on the record of
    // this answer.
    const hasEnded =
      this.isSealed || isFollowed || this.#explicitFinals.size > 0 || (uuid && this.#stopHookCompleted.has(uuid));
    return status === 'completed' && hasEnded ? uuid : undefined;
  }

  #finalItems(wasStopped: boolean, hasEndedWell: boolean): UnifiedContentItem[] {
    const settled = [...this.#items.values()].map((item) => {
      // Calls that never got a result are closed here, so that no item of a finished turn is left
      // running on their account.
      const isOpen = isExecutionItem(item) && this.#pendingToolUses.has(callKeyOf(item));
      return isOpen ? settleExecutionItem(item, wasStopped ? 'cancelled' : 'failed', 'protocol') : item;
    });
    // With user, text, command, text the last tool is at index 2, so answers from index 3 on may
    // be final and the first text is progress. The second value covers text stored between a call
    // and its result, which stands after the tool but was said before the outcome was known.
    const answerStart = Math.max(settled.findLastIndex(isExecutionItem) + 1, this.#itemsBeforeResult);
    return settled.map((item, index) => {
      if (!isMainAnswer(item)) return item;
      // In a turn that did not end well, only explicitly ended answers are final.
      const isFinal = this.#explicitFinals.has(item.itemId) || (hasEndedWell && index >= answerStart);
      return { ...item, stage: isFinal ? 'final' : 'progress' };
    });
  }

  #errorFrom(line: JsonObject, evidence = this.#errorEvidence): UnifiedError {
    // Finish passes an empty record, so the message then rests on the collected details.
    const known = evidence ?? { context: { nativeSource: 'claude' } };
    return claudeTurnError(claudeResultErrorMessage(line, this.#errorDetails), known);
  }

  /** A copied record tells when it was copied, which hides when the turn has ended. */
  #completeAt(record: JsonObject, isOfSubagent = false): void {
    if (isUntrustedHistoryTimestamp(record)) {
      this.#completedAt = undefined;
      // A copied subagent record clears the time only until a later trusted one sets it; one from
      // the main agent rules it out for good.
      this.#hasUntrustedTime ||= !isOfSubagent;
    } else this.#completedAt = trustedTimeOf(record) ?? this.#completedAt;
  }
}

/**
 * The loose comparison treats null like a missing field: both mean the main agent.
 */
export const isSubagentRecord = (record: JsonObject): boolean =>
  record.parent_tool_use_id != null || record.parent_agent_id != null;

const trustedTimeOf = (record: JsonObject): string | undefined =>
  isUntrustedHistoryTimestamp(record) ? undefined : timeIn(record.timestamp);

const isMainAnswer = (item: UnifiedContentItem): item is AssistantMessage =>
  item.type === 'assistant_message' && item.actor === 'main_agent';

const hasWords = ({ parts }: AssistantMessage): boolean =>
  parts.some((part) => part.type === 'text' && part.text.trim() !== '');

/**
 * Execution items without a callId are known by their own item id.
 */
const callKeyOf = (item: ExecutionItem): string => ('callId' in item ? item.callId : item.itemId);

/** Tells whether a command takes a file away: by its name, with others that are called alike, or with its folder. */
function removalBy(command: string): (path: string) => boolean {
  // Quotes and slashes become spaces and the ends are padded, so that names match whole: " a.ts "
  // is found in "rm src/a.ts" but not in "rm data.ts". Names with spaces work too, since the text
  // is not split.
  const words = (text: string): string => ` ${text.replace(/["'\\/]/g, ' ')} `;
  // Brings paths to one form with a slash at both ends: "./src//a.ts" becomes "/src/a.ts/", so a
  // folder matches only by its full name.
  const places = (text: string): string => `/${text.split(/[\\/]/).filter(isFolderOrFile).join('/')}/`;
  // "cd src && rm a.ts" is split into its single commands, and only " rm a.ts" is kept. Words of
  // other commands cannot then count as removed files.
  const parts = command
    .split(/[\n;&|]+/)
    .filter((part) => /^\s*(?:git\s+)?(?:rm|mv|unlink|del|remove-item)\s/i.test(part));
  const spoken = parts.map(words);
  // Every word is tried, options included. An empty word or "." becomes "//", which does not occur
  // in the place of a named file, so neither matches everything.
  const named = parts.flatMap((part) => part.replace(/["']/g, '').split(/\s+/)).map(places);
  return (path) => {
    const place = places(path);
    const name = words(path.split(/[\\/]/).at(-1)!);
    // The name alone also finds a file removed after a change of folder, at the price of matching
    // namesakes elsewhere. The place finds files under a removed folder: "rm -r src" gives
    // "/src/", which is in "/w/src/a.ts/".
    return spoken.some((part) => part.includes(name)) || named.some((meant) => isWithin(place, meant));
  };
}

const isFolderOrFile = (name: string): boolean => name !== '' && name !== '.';

/** "*" stands for anything. */
function isWithin(place: string, meant: string): boolean {
  const star = meant.indexOf('*');
  if (star === -1) return place.includes(meant);
  return place.includes(meant.slice(0, star)) && place.endsWith(meant.slice(meant.lastIndexOf('*') + 1));
}

/** For a result that does not show the change itself. */
function diffOfCall({ toolName, input }: { toolName: string; input: JsonObject }): string | undefined {
  const { old_string: before, new_string: after } = input;
  // Only edit tools that carry both texts can show a change from their input.
  if (!/edit$/i.test(toolName) || !isText(before) || !isText(after)) return undefined;
  // The old text "a\nb" and the new text "c" give the lines "-a", "-b" and "+c", without hunk
  // headers or surrounding lines.
  const marked = (sign: string, text: string) => text.split(/\r?\n/).map((line) => sign + line);
  return [...marked('-', before), ...marked('+', after)].join('\n');
}

function sumOf(usages: Iterable<TokenUsage>): TokenUsage {
  const sum: TokenUsage = {};
  for (const usage of usages) {
    for (const [name, count] of Object.entries(usage) as [keyof TokenUsage, number][]) {
      // A field that no message reports stays absent instead of becoming zero, which lets finish
      // leave out an empty usage.
      sum[name] = (sum[name] ?? 0) + count;
    }
  }
  return sum;
}
