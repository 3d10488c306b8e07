/*
 * Collects the token usage of chosen turns from log lines that are fed in one at a time, in the
 * order of the log. RolloutTurnUsage reads the events, and its TurnCursor says which wanted turn
 * they belong to; token counts outside such a turn are ignored. The result builds up in usages,
 * keyed by turn id.
 */
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import { isObject, type JsonObject, objectIn, textIn, jsonIn } from '../../../kit/json.ts';
import { countIn, finiteIn, present } from '../../adapters/native-values.ts';

/** What each of these turns used, from the log of its thread. Older threads tell it nowhere else. */
export class RolloutTurnUsage {
  readonly usages = new Map<string, TokenUsage>();
  readonly #turns: TurnCursor;

  constructor(turnIds: readonly string[]) {
    this.#turns = new TurnCursor(turnIds);
  }

  read(line: string): void {
    // A cheap test of the text that spares parsing the many lines that cannot matter.
    if (!line.includes('task_') && !line.includes('token_count')) return;
    const record = objectIn(jsonIn(line));
    // The event is either wrapped in a payload or is the record itself, and the turn id may stand
    // on either level in either spelling.
    const event = isObject(record.payload) ? record.payload : record;
    const turnId = [event.turn_id, event.turnId, record.turn_id, record.turnId].map(textIn).find(Boolean);
    const type = textIn(event.type) ?? record.type;
    if (type === 'task_started') this.#turns.start(turnId);
    else if (type === 'task_complete') this.#turns.complete(turnId);
    else if (type === 'token_count' && this.#turns.current) {
      const usage = usageIn(isObject(event.info) ? event.info : objectIn(record.info));
      // A later count of the same turn replaces the earlier one, so the last one stays.
      if (usage) this.usages.set(this.#turns.current, usage);
    }
  }
}

/** Follows the wanted turns through the log, which does not always name them. */
class TurnCursor {
  readonly #turnIds: readonly string[];
  readonly #claimed = new Set<string>();
  #next = 0;
  current: string | undefined;

  constructor(turnIds: readonly string[]) {
    this.#turnIds = turnIds;
  }

  start(turnId: string | undefined): void {
    const isNext = (id: string, index: number): boolean => index >= this.#next && !this.#claimed.has(id);
    // An id that is wanted wins; otherwise the next turn in the list is taken. With turns a, b and
    // c, a start that names b sets #next to 2, so a following start without an id means c.
    this.current = this.#turnIds.find((id) => id === turnId) ?? this.#turnIds.find(isNext);
    if (!this.current) return;
    this.#claimed.add(this.current);
    // Never moves back, even when a turn from further up the list is named again.
    this.#next = Math.max(this.#next, this.#turnIds.indexOf(this.current) + 1);
  }

  complete(turnId: string | undefined): void {
    // An end that names another turn leaves the current one open; an end without an id closes it.
    if (!turnId || turnId === this.current) this.current = undefined;
  }
}

function usageIn(info: JsonObject): TokenUsage | undefined {
  // The usage of the last request is read, not a running total.
  const last = isObject(info.last_token_usage) ? info.last_token_usage : info.lastTokenUsage;
  if (!isObject(last)) return undefined;
  const count = (name: string, otherName: string): number | undefined =>
    countIn(finiteIn(last[name]) ?? last[otherName]);
  const window = [info.model_context_window, info.modelContextWindow, last.modelContextWindow].map(countIn);
  const totalTokens = count('total_tokens', 'totalTokens');
  const usage = present<TokenUsage>({
    contextWindowTokens: window.find((tokens) => tokens !== undefined),
    contextUsedTokens: totalTokens,
    inputTokens: count('input_tokens', 'inputTokens'),
    cacheCreationInputTokens: count('cache_write_input_tokens', 'cacheWriteInputTokens'),
    cachedInputTokens: count('cached_input_tokens', 'cachedInputTokens'),
    outputTokens: count('output_tokens', 'outputTokens'),
    reasoningTokens: count('reasoning_output_tokens', 'reasoningOutputTokens'),
    totalTokens,
  });
  // Undefined instead of an empty object, so that read does not overwrite an earlier count with
  // nothing.
  return Object.keys(usage).length > 0 ? usage : undefined;
}
