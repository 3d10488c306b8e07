/** What the items of both agents have in common, live and read back. */
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf, ItemStatus, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';
import type { ResolveSkillDisplayName } from '../claude/claude-skill-identity.ts';
import { normalizeErrorReport } from './errors.ts';
import type { ResolveInlineMedia, ResolveResource } from './local-resources.ts';
import { countIn, isInterruptMarkerText, present } from '../native-values.ts';
import { truncateToByteBudget } from './public-text-budget.ts';

/** Where the host looks up what an agent only names. */
export interface ItemResolvers {
  resolveResource?: ResolveResource;
  resolveInlineMedia?: ResolveInlineMedia;
  resolveMcpToolDisplayName?: (toolName: string) => string | undefined;
  resolveClaudeSkillDisplayName?: ResolveSkillDisplayName;
}

/**
 * `commonFields` copies these one by one, so a field added here reaches the items only if it is
 * added there as well.
 */
export interface ItemOrigin {
  turnId: string;
  status: ItemStatus;
  startedAt?: string;
  completedAt?: string;
  actor?: UnifiedContentItem['actor'];
  parentItemId?: string;
  taskId?: string;
}

/** What a caller passes with every native record. */
export interface ItemConversionContext extends ItemOrigin, ItemResolvers {
  assistantStage?: ContentItemOf<'assistant_message'>['stage'];
  workingDirectory?: string;
}

export type CommonFields = ItemOrigin & { itemId: string };

/**
 * Picks fields by name instead of spreading, because the context that callers pass also holds
 * resolvers and a working directory, which do not belong in an item.
 */
export const commonFields = (itemId: string, context: ItemOrigin): CommonFields => {
  const { turnId, status, startedAt, completedAt, actor, parentItemId, taskId } = context;
  return { itemId, turnId, status, startedAt, completedAt, actor, parentItemId, taskId };
};

/**
 * Keeps only the name of the native type. The content of the record is not carried along.
 */
export const unsupportedItem = (common: CommonFields, nativeType: string): ContentItemOf<'unsupported'> => ({
  ...common,
  type: 'unsupported',
  nativeType,
});

type RetryDetails = NonNullable<ContentItemOf<'notice'>['retry']>;

/** The service did not answer, and is asked again. */
export function retryNotice(turnId: string, details: RetryDetails): ContentItemOf<'notice'> {
  // The id is fixed per turn, so all retries of `t1` share `t1:upstream-retry` instead of piling
  // up under new ids. The message repeats the code, and `retry` is left out when no detail is
  // known.
  const retry = present(details);
  return {
    itemId: `${turnId}:upstream-retry`,
    turnId,
    status: 'running',
    type: 'notice',
    level: 'warning',
    code: 'upstream_service_retrying',
    message: 'upstream_service_retrying',
    ...(Object.keys(retry).length > 0 && { retry }),
  };
}

// ---- Messages ----

export const assistantParts = (text: unknown): MessagePart[] =>
  isText(text) && !isInterruptMarkerText(text) ? [{ type: 'text', text }] : [];

export function reasoningSummaries(summary: unknown): string[] {
  // A single text is treated as a list of one.
  const entries = isText(summary) ? [summary] : listIn(summary);
  return entries.flatMap((entry) => {
    const { text, content } = objectIn(entry);
    // The first readable text wins, and an entry with none yields an empty list that `flatMap`
    // drops: `['a', { text: 'b' }, {}]` gives `a` and `b`.
    return textIn(entry) ?? textIn(text) ?? textIn(content) ?? [];
  });
}

/** Messages and thoughts may turn out empty. Everything else shows that something happened. */
export function hasPublicContent(item: UnifiedContentItem): boolean {
  // Thoughts are judged by count alone, messages by their parts: one part that shows something is
  // enough, and a message without parts has none.
  if (item.type === 'reasoning') return item.summaries.length > 0;
  return item.type !== 'assistant_message' || item.parts.some(showsSomething);
}

/**
 * Anything but text counts at once. Text that is blank or just the marker of an interrupt does
 * not.
 */
const showsSomething = (part: MessagePart): boolean =>
  part.type !== 'text' || (part.text.trim() !== '' && !isInterruptMarkerText(part.text));

/** Whether the agent has answered, so that the turn was not in vain. */
export const hasFinalAssistantAnswer = (items: readonly UnifiedContentItem[]): boolean =>
  items.some(
    (item) =>
      item.type === 'assistant_message' &&
      item.actor !== 'subagent' &&
      item.stage === 'final' &&
      item.parts.some((part) => part.type !== 'text' || part.text.trim() !== ''),
  );

// ---- Tools ----

type ToolCategory = NonNullable<ContentItemOf<'tool_call'>['category']>;

/**
 * Keys must be in lower case, since `toolCategory` lowers the name before it looks here.
 */
const categoryOfTool: ReadonlyMap<string, ToolCategory> = new Map([
  ['read', 'file_read'],
  ['glob', 'search'],
  ['grep', 'search'],
  ['search', 'search'],
  ['websearch', 'web'],
  ['webfetch', 'web'],
  ['web_search', 'web'],
  ['imageview', 'image_view'],
  ['image_view', 'image_view'],
]);

/**
 * The MCP prefix is tested before the table. `Grep` gives `search`, an unlisted `Bash` gives
 * `builtin`, and an empty name gives `other`.
 */
export function toolCategory(name = ''): ToolCategory {
  const known = name.toLowerCase();
  if (known.startsWith('mcp__')) return 'mcp';
  return categoryOfTool.get(known) ?? (known ? 'builtin' : 'other');
}

/**
 * The two agents name their fields differently, so several are tried in turn. `??` moves on only
 * at null or undefined: an empty text in `arguments` ends the search and `input` is not read. The
 * `call` fields are spread after the common ones, and the actor is `tool` unless the origin names
 * one.
 */
export const toolCallItem = (
  common: CommonFields,
  call: Pick<ContentItemOf<'tool_call'>, 'callId' | 'toolName' | 'category' | 'displayName'>,
  native: JsonObject,
): ContentItemOf<'tool_call'> => ({
  ...common,
  actor: common.actor ?? 'tool',
  type: 'tool_call',
  ...call,
  inputSummary: inputSummary(native.arguments ?? native.input ?? native.query),
  outputSummary: outputSummary(native.result ?? native.output ?? native.action),
  durationMs: countIn(native.durationMs),
  error: toolError(native.error),
});

/**
 * The order of the names is the preference: `{ description: 'List files', command: 'ls' }` is
 * summed up as `List files`.
 */
const inputSummary = (input: unknown): string | undefined =>
  publicText(
    isText(input)
      ? input
      : firstText(input, ['description', 'command', 'file_path', 'path', 'pattern', 'query', 'url', 'prompt']),
  );

/**
 * The blocks under `content` are read only if none of the named fields holds a text.
 */
const outputSummary = (output: unknown): string | undefined =>
  publicText(
    isText(output)
      ? output
      : (firstText(output, ['summary', 'message', 'text', 'output']) ?? toolResultText(objectIn(output).content)),
  );

/**
 * An empty text is passed over like a missing one, and the next name is tried.
 */
const firstText = (value: unknown, names: string[]): string | undefined =>
  names.map((name) => textIn(objectIn(value)[name])).find(Boolean);

/**
 * An empty text becomes undefined, so a call without output has no summary at all. Anything else
 * is cut to the byte budget.
 */
export const publicText = (text: string | undefined): string | undefined =>
  text ? truncateToByteBudget(text) : undefined;

/** The texts of a tool's result, which is a text or a list of blocks. */
export function toolResultText(content: unknown): string {
  if (isText(content)) return content;
  // Blocks without text, such as pictures, leave no empty line behind: a text `a`, a picture and a
  // text `b` give two lines.
  const texts = listIn(content).flatMap((block) => {
    const { text, content: inner } = objectIn(block);
    return textIn(block) ?? textIn(text) ?? textIn(inner) ?? [];
  });
  return texts.join('\n');
}

/**
 * Only an object counts as an error; null and plain values give undefined. An object without a
 * readable message gets a general one.
 */
export function toolError(error: unknown): UnifiedError | undefined {
  if (!isObject(error)) return undefined;
  const { message, code } = error;
  return normalizeErrorReport({ message: textIn(message) ?? 'Native tool failed', code: textIn(code), source: 'tool' });
}

export type TaskStatus = ContentItemOf<'task'>['taskStatus'];

export function nativeTaskStatus(itemStatus: ItemStatus, { error, status }: JsonObject): TaskStatus {
  const native = isText(status) ? status.toLowerCase() : '';
  // Failure is tested first and wins over an item that counts as completed. The loose comparison
  // lets `error: null` pass as no error, which finished records may carry.
  if (error != null || native === 'failed' || native === 'error') return 'failed';
  if (itemStatus === 'completed' || native === 'completed') return 'completed';
  // What is left is neither failed nor done. A cancelled item whose record has no status, for
  // example, ends up as `pending`.
  return itemStatus === 'running' || native === 'running' || native === 'in_progress' ? 'in_progress' : 'pending';
}
