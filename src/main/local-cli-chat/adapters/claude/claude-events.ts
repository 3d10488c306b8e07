import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import { isClaudeResultErrorSubtype } from '#shared-types/local-cli-chat/native-errors.ts';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import { isObject, type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';
import { membersIn, withValues } from '../../../kit/json-members.ts';
import { isInterruptMarkerText } from '../native-values.ts';

/**
 * Claude Code repeats whole files, and whatever data an MCP server has sent, beside the results of its tools. Nobody
 * asks for them.
 */
export const unneededOfToolResult: readonly string[] = ['originalFile', 'file', 'structuredContent'];

/** Shorter lines are read at once. */
const LONG_LINE = 256 * 1024;

/** A line of a live session as an object; nothing when it is none. */
export function readClaudeLine(text: string): JsonObject | undefined {
  try {
    const line: unknown = JSON.parse(text.length < LONG_LINE ? text : withoutUnneeded(text));
    return isObject(line) ? line : undefined;
  } catch {
    return undefined;
  }
}

function withoutUnneeded(text: string): string {
  const result = [...membersIn(text)].find(({ name }) => name === 'tool_use_result');
  const members = result ? [...membersIn(text, result.start)] : [];
  const unneeded = members.filter(({ name }) => unneededOfToolResult.includes(name));
  return withValues(
    text,
    unneeded.map((member) => [member, 'null']),
  );
}

const originKinds = ['human', 'channel', 'peer', 'task-notification', 'coordinator', 'auto-continuation'] as const;
export interface ClaudeNativeOrigin {
  kind: (typeof originKinds)[number] | 'unknown';
  subkind?: string;
}

export interface ClaudeToolResult {
  toolUseId: string;
  content: unknown;
  isError: boolean;
  /** Of a changed file: its changed lines, and how it was changed. */
  diff?: string;
  operationType?: string;
}

interface MessageSource {
  uuid?: string;
  parentToolUseId?: string;
  taskId?: string;
  origin?: ClaudeNativeOrigin;
}

/** What one line of Claude Code says. `event` is the whole line where a reader may need more of it. */
export type ClaudeLineEvent =
  | { type: 'tool_result'; results: ClaudeToolResult[]; parentToolUseId?: string }
  | ({ type: 'user'; message: JsonObject; isMeta: boolean } & MessageSource)
  | ({ type: 'assistant'; message: JsonObject; event: JsonObject; actualModel?: string } & MessageSource)
  | { type: 'system'; subtype?: string; event: JsonObject }
  /** Its own question, its answer to ours, or a question that it withdraws. */
  | { type: 'control'; direction: 'request' | 'response' | 'cancel'; requestId?: string; event: JsonObject }
  | { type: 'stream'; event: JsonObject; parentToolUseId?: string; parentAgentId?: string }
  | {
      type: 'command_lifecycle';
      commandUuid: string;
      state: 'queued' | 'started' | 'completed';
      event: JsonObject;
    }
  | {
      type: 'result';
      success: boolean;
      cancelled: boolean;
      sessionId?: string;
      /** In a live session `costUsd` is the cost of this turn, in a line by itself the cost of the session so far. */
      usage?: TokenUsage;
      origin?: ClaudeNativeOrigin;
      event: JsonObject;
    }
  | { type: 'known'; nativeType: string; event: JsonObject }
  | { type: 'unsupported'; nativeType: string };

/** What the host itself observes of a session. */
export type ClaudeSessionEvent =
  | { type: 'exit'; code: number | null; signal: string | null; expected: boolean }
  | {
      type: 'diagnostic';
      source: 'stdout' | 'stderr';
      code: 'partial_line' | 'invalid_json' | 'stderr';
      message: string;
    }
  | { type: 'input.accepted'; operationId: string; turnId: string; startedAt?: string }
  | { type: 'input.acceptance_unknown'; operationId: string; error: UnifiedError };

export type ClaudeNativeEvent = ClaudeLineEvent | ClaudeSessionEvent;
export type ClaudeEventOf<Type extends ClaudeNativeEvent['type']> = Extract<ClaudeNativeEvent, { type: Type }>;

/** Sorts a line of a live or stored session. Never fails. */
export function classifyClaudeEvent(line: JsonObject): ClaudeLineEvent {
  const nativeType = typeof line.type === 'string' ? line.type : 'unknown';
  const classify = Object.hasOwn(classifiers, nativeType) ? classifiers[nativeType] : undefined;
  return classify?.(line) ?? { type: 'unsupported', nativeType };
}

const classifiers: Record<string, (line: JsonObject) => ClaudeLineEvent | undefined> = {
  user: (line) => {
    const message = objectIn(line.message);
    const results = toolResults(message, line.tool_use_result);
    if (results.length > 0) return { type: 'tool_result', results, parentToolUseId: textIn(line.parent_tool_use_id) };
    return { type: 'user', message, isMeta: line.isMeta === true, ...messageSource(line) };
  },
  assistant: (line) => {
    const message = objectIn(line.message);
    return { type: 'assistant', message, event: line, actualModel: textIn(message.model), ...messageSource(line) };
  },
  system: (line) => ({ type: 'system', subtype: textIn(line.subtype), event: line }),
  control_request: (line) => control('request', line),
  control_response: (line) => control('response', line),
  control_cancel_request: (line) => control('cancel', line),
  stream_event: (line) => ({
    type: 'stream',
    event: isObject(line.event) ? line.event : line,
    parentToolUseId: textIn(line.parent_tool_use_id),
    parentAgentId: textIn(line.parent_agent_id),
  }),
  command_lifecycle: (line) => {
    // Follows the result of a failed or interrupted turn, which has said it all.
    if (line.state === 'cancelled') return known(line);
    const commandUuid = textIn(line.command_uuid);
    const state = commandStates.find((known) => known === line.state);
    return commandUuid && state ? { type: 'command_lifecycle', commandUuid, state, event: line } : undefined;
  },
  result: (line) => ({
    type: 'result',
    success: line.is_error !== true && line.subtype !== 'error' && !isClaudeResultErrorSubtype(line.subtype),
    cancelled:
      line.subtype === 'cancelled' ||
      line.stop_reason === 'interrupt' ||
      line.terminal_reason === 'aborted_streaming' ||
      line.terminal_reason === 'aborted_tools',
    sessionId: textIn(line.session_id),
    usage: resultUsage(line),
    origin: normalizeClaudeOrigin(line.origin),
    event: line,
  }),
  tool_progress: known,
  hook_started: known,
  hook_progress: known,
  hook_response: known,
};

const commandStates = ['queued', 'started', 'completed'] as const;

function known(line: JsonObject): ClaudeLineEvent {
  return { type: 'known', nativeType: String(line.type), event: line };
}

function control(direction: 'request' | 'response' | 'cancel', line: JsonObject): ClaudeLineEvent {
  const requestId = textIn(line.request_id) ?? textIn(objectIn(line.response).request_id);
  return { type: 'control', direction, requestId, event: line };
}

const messageSource = (line: JsonObject): MessageSource => ({
  uuid: textIn(line.uuid),
  parentToolUseId: textIn(line.parent_tool_use_id),
  taskId: textIn(line.task_id),
  origin: normalizeClaudeOrigin(line.origin),
});

function toolResults(message: JsonObject, native: unknown): ClaudeToolResult[] {
  const { structuredPatch, type, content: text } = objectIn(native);
  const changedLines = listIn(structuredPatch).flatMap((part) => listIn(objectIn(part).lines));
  const isNew = type === 'create' && typeof text === 'string';
  const diff = isNew ? headOfNewFile(text) : changedLines.filter((line) => typeof line === 'string').join('\n');
  return listIn(message.content).flatMap((block) => {
    const { type: kind, tool_use_id: toolUseId, content, is_error: isError } = objectIn(block);
    if (kind !== 'tool_result' || typeof toolUseId !== 'string') return [];
    return { toolUseId, content, isError: isError === true, diff: diff || undefined, operationType: textIn(type) };
  });
}

/** The user has stopped the tool, or refused to let it run. */
const wasRejected =
  /^(?:The user doesn't want to proceed with this tool use\.|(?:Permission denied|Confirmation declined) by the user$)/;

export function claudeToolResultStatus({ isError, content }: ClaudeToolResult): 'completed' | 'failed' | 'cancelled' {
  if (!isError) return 'completed';
  if (typeof content !== 'string') return 'failed';
  return wasRejected.test(content) || isInterruptMarkerText(content) ? 'cancelled' : 'failed';
}

/** Tells how many lines there are, and leaves them out: a new file may be long. */
const headOfNewFile = (text: string): string =>
  `@@ -0,0 +1,${text.split('\n').length - (/(?:^|\n)$/.test(text) ? 1 : 0)} @@`;

export function normalizeClaudeOrigin(origin: unknown): ClaudeNativeOrigin | undefined {
  const { kind, subkind } = typeof origin === 'string' ? { kind: origin } : objectIn(origin);
  if (typeof kind !== 'string') return undefined;
  return { kind: originKinds.find((known) => known === kind) ?? 'unknown', subkind: textIn(subkind) };
}

const usageFields = {
  inputTokens: 'input_tokens',
  cacheCreationInputTokens: 'cache_creation_input_tokens',
  cachedInputTokens: 'cache_read_input_tokens',
  outputTokens: 'output_tokens',
} as const;

export function parseClaudeUsage(native: unknown): TokenUsage {
  const counts = objectIn(native);
  const usage: TokenUsage = {};
  for (const [field, name] of Object.entries(usageFields)) {
    const count = counts[name];
    if (!isAmount(count)) continue;
    usage[field as keyof typeof usageFields] = count;
    usage.totalTokens = (usage.totalTokens ?? 0) + count;
  }
  return usage;
}

function resultUsage({ usage: native, total_cost_usd: costUsd }: JsonObject): TokenUsage | undefined {
  const usage = { ...parseClaudeUsage(native), ...(isAmount(costUsd) && { costUsd }) };
  return Object.keys(usage).length > 0 ? usage : undefined;
}

const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0;
