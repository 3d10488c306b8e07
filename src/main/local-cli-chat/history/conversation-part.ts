/** Of a long conversation the reader sees the end first, and what stands before it when he goes back. */
import { isObject, type JsonObject } from '../../kit/json.ts';
import { isInterruptMarkerText } from '../adapters/native-values.ts';
import { isEndOfAnswer, isMainChain, isToolResultMessage, uuidOf } from './claude/claude-transcript.ts';
import { classifyClaudeUserPrompt, claudeCommandText, onlyTextOf } from './claude/claude-user-prompts.ts';

export interface ConversationPart {
  /** At least so many, if there are. */
  readonly latestTurns: number;
  /** What an answer has said about the turns before its own. Without it the part ends with the conversation. */
  readonly earlierTurns?: string;
}

/** Where the part stands among the messages. It can be turned into turns without those before it. */
export function placeOfPart(
  messages: readonly unknown[],
  { latestTurns, earlierTurns }: ConversationPart,
): { start: number; end: number } {
  const isOpening = (message: unknown): boolean => isObject(message) && uuidOf(message) === earlierTurns;
  const end = earlierTurns === undefined ? messages.length : Math.max(messages.findIndex(isOpening), 0);
  let start = end;
  for (let turns = 0; start > 0 && turns < latestTurns;) {
    start--;
    if (start === 0 || beginsAnew(messages[start], messages[start - 1])) turns++;
  }
  return { start, end };
}

/** The user asks something, and nothing of what came before is still open. */
function beginsAnew(message: unknown, previous: unknown): boolean {
  if (!isObject(message) || !isObject(previous)) return false;
  return isPlainPrompt(message) && isMainChain(previous) && isEndOfTurn(previous);
}

const isPlainPrompt = (record: JsonObject): boolean =>
  record.type === 'user' &&
  uuidOf(record) !== undefined &&
  isMainChain(record) &&
  !isToolResultMessage(record) &&
  classifyClaudeUserPrompt(record) === 'visible_prompt' &&
  claudeCommandText(record) === undefined &&
  !isInterruptMarkerText(onlyTextOf(record) ?? '');

const isEndOfTurn = (record: JsonObject): boolean =>
  record.type === 'result' ||
  record.subtype === 'turn_duration' ||
  (record.type === 'assistant' && isEndOfAnswer(record));
