/** The items of one turn of Claude Code, or of one subagent's conversation. */
import { isDeepStrictEqual } from 'node:util';
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { ContentItemOf, ItemStatus, TurnOrigin, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { type ClaudeToolResult, claudeToolResultStatus } from '../../claude/claude-events.ts';
import { isObject, isText, type JsonObject, listIn, textIn } from '../../../../kit/json.ts';
import { isInterruptMarkerText } from '../../native-values.ts';
import { claudeToolOutput, convertClaudeBlockWithProjections } from './claude-content.ts';
import {
  type ClaudeErrorEvidence,
  claudeNativeErrorEvidence,
  claudeResultErrorMessage,
  claudeTurnError,
  hasEvidence,
  mergeClaudeErrorEvidence,
  syntheticErrorDetail,
} from './claude-errors.ts';
import { type ClaudeFileTracker, claudeToolUseId } from './claude-file-tracker.ts';
import { itemCompleted, itemStarted } from './claude-inputs.ts';
import { isLocalCommandAssistant } from './claude-local-commands.ts';
import { ClaudeMessageBlockLedger } from './claude-message-block-ledger.ts';
import {
  hasFinalAssistantAnswer,
  hasPublicContent,
  type ItemConversionContext,
  type ItemResolvers,
} from '../content-items.ts';
import {
  type ExecutionItem,
  isExecutionItem,
  markExecutionItemRunning,
  settleExecutionItem,
} from '../execution-items.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';
import { projectToolResultMedia } from '../tool-media.ts';

export interface McpToolLifecycleReport {
  turnId: string;
  toolUseId: string;
  toolName: string;
  status: ItemStatus;
  /** What the tool's result says, when there is one. */
  isError?: boolean;
}

export interface ClaudeTurnOptions extends ItemResolvers {
  workingDirectory?: string;
  files: ClaudeFileTracker;
  onMcpToolLifecycle?: (report: McpToolLifecycleReport) => void;
}

type AssistantMessage = ContentItemOf<'assistant_message'>;

export class ClaudeTurn {
  readonly turnId: string;
  origin: TurnOrigin;
  /** The models that have answered. */
  readonly models = new Set<string>();
  /** Messages that Claude Code keeps when it compacts its context, and then sends again. */
  keptMessageIds: ReadonlySet<string> = new Set();

  readonly #options: ClaudeTurnOptions;
  readonly #ledger = new ClaudeMessageBlockLedger();
  /** The response that is being written, and the latest one. */
  #writtenMessageId: string | undefined;
  #latestMessageId: string | undefined;
  /** By the message that came in their place: responses that have broken off. */
  readonly #brokenOff = new Map<string, string>();

  readonly #answers = new Map<string, AssistantMessage>();
  /** What the agent has said since it last used a tool: its final answer, if the turn ends here. */
  readonly #finalCandidates = new Set<string>();
  readonly #completed = new Map<string, UnifiedContentItem>();
  /** Streamed thoughts that have no public words yet. */
  readonly #silentThoughts = new Set<string>();
  readonly #openToolUses = new Map<string, ExecutionItem>();
  readonly #endedToolUses = new Set<string>();
  /** Tool uses that were begun in a response that may still break off. */
  readonly #unfinishedToolUses = new Set<string>();
  readonly #errorDetails: string[] = [];
  #errorEvidence: ClaudeErrorEvidence | undefined;

  constructor(turnId: string, origin: TurnOrigin, options: ClaudeTurnOptions) {
    this.turnId = turnId;
    this.origin = origin;
    this.#options = options;
  }

  get latestMessageId(): string {
    return this.#writtenMessageId ?? this.#latestMessageId ?? `${this.turnId}:assistant`;
  }

  // ---- A response while it is written ----

  beginMessage(messageId: string): void {
    this.#writtenMessageId = messageId;
    this.#latestMessageId = messageId;
  }

  /** Whole blocks have come by now. One that broke off never will: Claude Code goes on from there with another message. */
  endMessage(): ConvertedInput[] {
    this.#writtenMessageId = undefined;
    return this.#cancelUnfinishedToolUses();
  }

  beginBlock(index: number, native: JsonObject): ConvertedInput[] {
    const block = { ...native };
    const itemId = `${this.latestMessageId}:${index}`;
    const toolUseId = claudeToolUseId(block);
    this.#ledger.setStreamBlock(this.latestMessageId, index, block);
    if (toolUseId && !this.#endedToolUses.has(toolUseId)) this.#unfinishedToolUses.add(toolUseId);
    this.#options.files.begin(block);
    const items = this.#convert(block, itemId, 'running');
    if (!isSilentThought(items)) return this.#publish(items, false, toolUseId);
    this.#silentThoughts.add(itemId);
    return [];
  }

  growBlock(index: number, delta: JsonObject): ConvertedInput[] {
    const block = this.#ledger.getStreamBlock(this.latestMessageId, index);
    const text = block && publicStreamDeltaText(block, delta);
    if (!text) return [];
    const itemId = `${this.latestMessageId}:${index}`;
    if (delta.type === 'text_delta') block.text = (isText(block.text) ? block.text : '') + text;
    else block.summary = grownSummary(listIn(block.summary), text);
    if (this.#silentThoughts.delete(itemId)) return this.#publish(this.#convert(block, itemId, 'running'), false);
    for (const part of this.#answers.get(itemId)?.parts ?? []) if (part.type === 'text') part.text += text;
    return [{ type: 'item.delta', turnId: this.turnId, itemId, delta: { kind: 'text', text } }];
  }

  endBlock(index: number): ConvertedInput[] {
    const block = this.#ledger.getStreamBlock(this.latestMessageId, index);
    if (!block) return [];
    const itemId = `${this.latestMessageId}:${index}`;
    this.#silentThoughts.delete(itemId);
    const items = this.#convert(block, itemId, 'completed').filter(hasPublicContent);
    return this.#publish(items, true, claudeToolUseId(block));
  }

  /** The response is asked for anew. What was said of it is dropped with the notice that tells so. */
  discardMessage(): ConvertedInput[] {
    for (const itemId of this.#finalCandidates) {
      this.#answers.delete(itemId);
      this.#completed.delete(itemId);
    }
    this.#finalCandidates.clear();
    this.#silentThoughts.clear();
    for (const messageId of [this.#writtenMessageId, this.#latestMessageId]) {
      if (messageId) this.#ledger.discardMessage(messageId);
    }
    this.#writtenMessageId = undefined;
    this.#latestMessageId = undefined;
    return this.#cancelUnfinishedToolUses();
  }

  /** No result will ever come for them. */
  #cancelUnfinishedToolUses(): ConvertedInput[] {
    const items = [...this.#unfinishedToolUses].flatMap((toolUseId) => this.#openToolUses.get(toolUseId) ?? []);
    for (const toolUseId of this.#unfinishedToolUses) this.#openToolUses.delete(toolUseId);
    this.#unfinishedToolUses.clear();
    return this.#settle(items, 'cancelled');
  }

  // ---- Finished messages ----

  /** `isStreamed`: whether the partial messages are seen as well, so that blocks may have been shown already. */
  addMessage(
    message: JsonObject,
    { isStreamed, isOfSubagent = false, taskId }: { isStreamed: boolean; isOfSubagent?: boolean; taskId?: string },
  ): ConvertedInput[] {
    const nativeId = textIn(message.id);
    const abandoned = nativeId && isStreamed ? this.#replaceBrokenOff(nativeId, message) : [];
    const messageId = this.#brokenOff.get(nativeId ?? '') ?? nativeId ?? this.latestMessageId;
    if (nativeId) this.#latestMessageId = messageId;
    const blocks = claudeMessageBlocks(message);
    const isShown = blocks.map((block, position) => {
      const shownAs = isStreamed ? this.#ledger.coveredStreamMessageId(messageId, position, block) : undefined;
      return shownAs !== undefined && shownAs !== messageId;
    });
    const isFinal = message.stop_reason === 'end_turn' && !isOfSubagent;
    const actor = isOfSubagent ? 'subagent' : 'main_agent';
    const context = { assistantStage: isFinal ? 'final' : 'progress', actor, taskId } as const;
    const added = this.#ledger.resolveAssistantBlocks(messageId, blocks, !isStreamed).flatMap(({ index, block }, i) => {
      if (isShown[i]) return [];
      const toolUseId = claudeToolUseId(block);
      if (toolUseId) this.#unfinishedToolUses.delete(toolUseId);
      this.#options.files.begin(block);
      const items = this.#convert(block, `${messageId}:${index}`, 'completed', context).filter(hasPublicContent);
      return this.#publish(items, true, toolUseId);
    });
    return [...abandoned, ...added, ...(isFinal ? this.promoteFinalCandidates() : [])];
  }

  /** When a response breaks off, Claude Code may ask for it again and send it whole, under another id. */
  #replaceBrokenOff(nativeId: string, { model }: JsonObject): ConvertedInput[] {
    const written = this.#writtenMessageId;
    const isOther = written !== nativeId && !this.#ledger.isStreamed(nativeId) && model !== SYNTHETIC_MODEL;
    if (!written || !isOther) return [];
    this.#brokenOff.set(nativeId, written);
    this.#writtenMessageId = undefined;
    return this.#cancelUnfinishedToolUses();
  }

  /** What the agent has said last was its answer. */
  promoteFinalCandidates(): ConvertedInput[] {
    const answers = [...this.#finalCandidates].flatMap((itemId) => this.#answers.get(itemId) ?? []);
    return this.complete(
      answers.filter(hasPublicContent).map((item) => ({ ...item, status: 'completed', stage: 'final' })),
    );
  }

  /** The answers that `promoteFinalCandidates` would make final now. */
  preliminaryAnswers(): AssistantMessage[] {
    return [...this.#finalCandidates]
      .flatMap((itemId) => this.#answers.get(itemId) ?? [])
      .filter((item) => item.stage !== 'final' && hasPublicContent(item))
      .map((item) => ({ ...item, status: 'completed', stage: 'progress' }));
  }

  /** What the agent has said so far was no answer to the user's message. */
  demoteAnswers(): ConvertedInput[] {
    const answers = [...this.#answers.values()].filter(hasPublicContent);
    const demoted = this.complete(answers.map((item) => ({ ...item, status: 'completed', stage: 'progress' })));
    this.#finalCandidates.clear();
    return demoted;
  }

  hasFinalAnswer(): boolean {
    return hasFinalAssistantAnswer([...this.#answers.values()]);
  }

  // ---- Tools ----

  addToolResult(result: ClaudeToolResult): ConvertedInput[] {
    const { toolUseId, content, isError } = result;
    const status = claudeToolResultStatus(result);
    const begun = this.#openToolUses.get(toolUseId);
    const open = begun && status !== 'completed' ? this.#options.files.asUnapplied(begun) : begun;
    const earlier = this.#completed.get(toolUseId);
    this.#openToolUses.delete(toolUseId);
    this.#endedToolUses.add(toolUseId);
    const output = status === 'cancelled' ? undefined : claudeToolOutput(content);
    const settled = open && settleExecutionItem(open, status, 'tool', output);

    const toolCall = settled?.type === 'tool_call' ? settled : earlier?.type === 'tool_call' ? earlier : undefined;
    const media = toolCall ? projectToolResultMedia(toolCall, content, this.#context(status)) : [];
    const files = this.#options.files.changeOf(result, this.turnId);
    const fileChange = files.find((item) => item.type === 'file_change');
    const item: UnifiedContentItem | undefined = fileChange
      ? { ...fileChange, itemId: open?.itemId ?? toolUseId, actor: 'tool' }
      : (media.find(({ type }) => type === 'tool_call') ?? settled);
    // A picture in the result makes it a view of that picture.
    if (open?.type === 'tool_call' && item?.type === 'tool_call') {
      this.#report({ ...item, category: open.category }, isError);
    }
    return this.complete([
      ...(item ? [item] : []),
      ...this.#options.files.deletedBy(result, this.turnId),
      ...[...files, ...media].filter(({ type }) => type === 'generated_media'),
    ]);
  }

  /** No more results come. Answers also whether a tool has failed for that reason. */
  settleToolUses(status: 'completed' | 'failed' | 'cancelled'): { inputs: ConvertedInput[]; hadFailure: boolean } {
    const open = [...this.#openToolUses.values()];
    this.#openToolUses.clear();
    const settledAs = status === 'cancelled' ? 'cancelled' : 'failed';
    return { inputs: this.#settle(open, settledAs), hadFailure: settledAs === 'failed' && open.length > 0 };
  }

  /** Tools whose results never came. */
  #settle(items: readonly ExecutionItem[], status: 'failed' | 'cancelled'): ConvertedInput[] {
    const { files } = this.#options;
    const settled = items.map((item) => settleExecutionItem(files.asUnapplied(item), status, 'protocol'));
    settled.forEach((item) => this.#report(item));
    return this.complete(settled);
  }

  #report(item: UnifiedContentItem, isError?: boolean): void {
    if (item.type !== 'tool_call' || item.category !== 'mcp') return;
    const { turnId, callId: toolUseId, toolName, status } = item;
    try {
      this.#options.onMcpToolLifecycle?.({
        turnId,
        toolUseId,
        toolName,
        status,
        ...(isError !== undefined && { isError }),
      });
    } catch {
      // Whoever listens must not stop the conversation.
    }
  }

  // ---- Errors ----

  /** Claude Code writes failures into the conversation like answers. Answers whether the message is one. */
  noteError(message: JsonObject, line: JsonObject): boolean {
    if (message.model !== SYNTHETIC_MODEL || isLocalCommandAssistant(line)) return false;
    const detail = syntheticErrorDetail(message);
    const evidence = claudeNativeErrorEvidence(line, false);
    if (detail) this.#errorDetails.push(detail);
    this.#errorEvidence = mergeClaudeErrorEvidence(this.#errorEvidence, evidence);
    return detail !== undefined || hasEvidence(evidence);
  }

  /** Why the turn has failed, as far as its messages and its result tell. */
  errorOf(result: JsonObject): UnifiedError | undefined {
    const evidence = mergeClaudeErrorEvidence(this.#errorEvidence, claudeNativeErrorEvidence(result, true));
    return evidence && claudeTurnError(claudeResultErrorMessage(result, this.#errorDetails), evidence);
  }

  // ---- Publishing ----

  #context(status: ItemStatus): ItemConversionContext {
    return { ...this.#options, turnId: this.turnId, status };
  }

  #convert(block: JsonObject, itemId: string, status: ItemStatus, more?: Partial<ItemConversionContext>) {
    const context = { ...this.#context(status), assistantStage: 'progress', actor: 'main_agent', ...more } as const;
    return convertClaudeBlockWithProjections(block, itemId, context);
  }

  /** A tool in a message only runs: its result completes it. */
  #publish(items: readonly UnifiedContentItem[], isFinished: boolean, toolUseId?: string): ConvertedInput[] {
    const begun: ConvertedInput[] = [];
    const finished: UnifiedContentItem[] = [];
    for (const item of items) {
      if (toolUseId && isExecutionItem(item)) begun.push(...this.#beginToolUse(toolUseId, item));
      else if (isFinished) finished.push(item);
      else begun.push(this.#start(item));
    }
    return [...begun, ...this.complete(finished)];
  }

  #beginToolUse(toolUseId: string, item: ExecutionItem): ConvertedInput[] {
    const open = this.#openToolUses.get(toolUseId);
    const running = { ...markExecutionItemRunning(item), itemId: open?.itemId ?? item.itemId };
    if (this.#endedToolUses.has(toolUseId) || this.#completed.has(running.itemId)) return [];
    this.#openToolUses.set(toolUseId, running);
    if (isDeepStrictEqual(open, running)) return [];
    this.#report(running);
    return [this.#start(running)];
  }

  #start(item: UnifiedContentItem): ConvertedInput {
    this.#track(item);
    return itemStarted(item);
  }

  /** Tells only what is new about the items. */
  complete(items: readonly UnifiedContentItem[]): ConvertedInput[] {
    items.forEach((item) => this.#track(item));
    return items.flatMap((item): ConvertedInput[] => {
      if (isDeepStrictEqual(this.#completed.get(item.itemId), item)) return [];
      this.#completed.set(item.itemId, item);
      return [itemCompleted(item)];
    });
  }

  #track(item: UnifiedContentItem): void {
    if (item.actor === 'subagent') return;
    if (isExecutionItem(item)) this.#finalCandidates.clear();
    if (item.type !== 'assistant_message') return;
    this.#answers.set(item.itemId, item);
    this.#finalCandidates.add(item.itemId);
  }
}

/** By which Claude Code marks the messages that no model has written. */
export const SYNTHETIC_MODEL = '<synthetic>';

const claudeMessageBlocks = ({ content }: JsonObject): JsonObject[] =>
  isText(content) ? [{ type: 'text', text: content }] : listIn(content).filter(isObject);

const isSilentThought = (items: readonly UnifiedContentItem[]): boolean =>
  items.length === 1 && items[0]?.type === 'reasoning' && items[0].summaries.length === 0;

function publicStreamDeltaText(block: JsonObject, { type, text }: JsonObject): string | undefined {
  if (!isText(text)) return undefined;
  if (type === 'text_delta') return block.type === 'text' && !isInterruptMarkerText(text) ? text : undefined;
  return type === 'summary_text_delta' || type === 'reasoning_summary_delta' ? text : undefined;
}

function grownSummary(summary: readonly unknown[], text: string): unknown[] {
  const last = summary.at(-1);
  return [...summary.slice(0, -1), (isText(last) ? last : '') + text];
}
