/** What Claude Code tells about its activities, as their records take it. */
import { cutUnits } from '#app-shared/base/text.ts';
import type { ActivityEntry } from '#shared-types/local-cli-chat/activity.ts';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import { isText, type JsonObject, listIn, objectIn } from '../../kit/json.ts';
import { countIn, present, timeIn } from '../adapters/native-values.ts';

export type ActivityIdKind = 'subagent' | 'background_task' | 'plan' | 'scheduled_task';

/** The same activity has the same id, live and read back. */
export const publicActivityId = (nativeSessionId: string, kind: ActivityIdKind, nativeId: string): string =>
  `claude-activity:${sha256Base64Url(['claude_code', nativeSessionId, kind, nativeId].join('\0'))}`;

/** One line that fits its label, or nothing. */
export function normalizeActivityText(value: unknown, limit: number): string | undefined {
  if (!isText(value)) return undefined;
  const line = value
    .normalize('NFC')
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .trim();
  return cutUnits(line, limit) || undefined;
}

export const TITLE = 256;
export const DESCRIPTION = 2048;
export const NATIVE_ID = 512;
export const SHORT = 128;

/** When something happened, as far as the event says so. */
export const nativeTimestamp = (raw: JsonObject): string | undefined =>
  timeIn(raw.timestamp ?? raw.created_at ?? raw.updated_at ?? objectIn(raw.patch).end_time);

export const backgroundTaskIdIn = (native: JsonObject): string | undefined =>
  normalizeActivityText(native.backgroundTaskId ?? native.background_task_id, NATIVE_ID);

/** Of the input of a tool: the agent does not wait for its end. */
export const runsInBackground = (input: JsonObject): boolean =>
  [input.run_in_background, input.isAsync, input.is_async].includes(true) || backgroundTaskIdIn(input) !== undefined;

/** From one time to a later one, if both are known. */
export function millisecondsBetween(from: string | undefined, to: string | undefined): number | undefined {
  return from && to ? Math.max(Date.parse(to) - Date.parse(from), 0) : undefined;
}

export function nativeTokenUsage(value: unknown): TokenUsage | undefined {
  const native = objectIn(value);
  const usage = present<TokenUsage>({
    totalTokens: countIn(native.total_tokens ?? native.totalTokens),
    inputTokens: countIn(native.input_tokens ?? native.inputTokens),
    outputTokens: countIn(native.output_tokens ?? native.outputTokens),
  });
  return Object.keys(usage).length > 0 ? usage : undefined;
}

/** The words of a message. */
export function activityMessageText(content: unknown, limit = DESCRIPTION): string | undefined {
  const texts = listIn(content).flatMap((block) => {
    const { type, text } = objectIn(block);
    return type === 'text' && isText(text) ? text : [];
  });
  return normalizeActivityText(isText(content) ? content : texts.join('\n\n'), limit);
}

type EndStatus = Extract<ActivityEntry['status'], 'completed' | 'failed' | 'cancelled'>;

const endStatusOf: Readonly<Record<string, EndStatus>> = {
  completed: 'completed',
  success: 'completed',
  done: 'completed',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
  stopped: 'cancelled',
  killed: 'cancelled',
};

export const endStatusIn = (native: unknown): EndStatus | undefined =>
  isText(native) && Object.hasOwn(endStatusOf, native) ? endStatusOf[native] : undefined;

export interface TaskNotification {
  status: EndStatus;
  taskIds: string[];
  toolUseId?: string;
  resultSummary?: string;
  totalTokens?: number;
  durationMs?: number;
}

/** What stands in the elements of this name, from left to right. */
export function* contentsOf(text: string, name: string): Generator<string> {
  const [opening, closing] = [`<${name}>`, `</${name}>`];
  for (let place = 0; ;) {
    const start = text.indexOf(opening, place) + opening.length;
    const end = start < opening.length ? -1 : text.indexOf(closing, start);
    if (end < 0) return;
    yield text.slice(start, end);
    place = end + closing.length;
  }
}

/** How Claude Code tells itself that a task has ended. */
export function parseTaskNotification(text: string): TaskNotification | undefined {
  if (!text.includes('<task-notification>')) return undefined;
  const all = (name: string, limit: number): string[] =>
    [...contentsOf(text, name)].flatMap((value) => normalizeActivityText(value, limit) ?? []);
  const number = (name: string): number | undefined => countIn(Number(all(name, 32)[0] ?? NaN));
  const status = endStatusIn(all('status', 32)[0]);
  return (
    status && {
      status,
      taskIds: [...new Set(all('task-id', NATIVE_ID))],
      toolUseId: all('tool-use-id', NATIVE_ID)[0],
      resultSummary: all('result', DESCRIPTION)[0] ?? all('summary', DESCRIPTION)[0],
      totalTokens: number('subagent_tokens'),
      durationMs: number('duration_ms'),
    }
  );
}
