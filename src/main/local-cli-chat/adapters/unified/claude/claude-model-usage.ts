/** The result of a turn lists every model of the session. Which of them has answered the turn? */
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import { isObject, isText, type JsonObject } from '../../../../kit/json.ts';
import { countIn, finiteIn, present } from '../../native-values.ts';

export type ClaudeTokenCounts = Pick<
  TokenUsage,
  'inputTokens' | 'cacheCreationInputTokens' | 'cachedInputTokens' | 'outputTokens'
>;

export interface ClaudeModelUsageEntry {
  /**
   * As the result spells it, which may differ from the name that the model answers under, as
   * `sonnet[1m]` does from `sonnet`.
   */
  key: string;
  canonicalModel?: string;
  contextWindowTokens?: number;
  /** Counted since the session began. */
  usage?: ClaudeTokenCounts;
}

export interface ModelCapabilityConfirmation {
  /**
   * The name from the given models, not the key of the entry.
   */
  actualModel: string;
  contextWindowTokens: number;
}

export function readClaudeModelUsage(result: JsonObject): ClaudeModelUsageEntry[] {
  const models = result.modelUsage ?? result.model_usage;
  if (!isObject(models)) return [];
  return Object.entries(models).flatMap(([key, entry]) => {
    if (!isObject(entry)) return [];
    // A window of 0 counts as missing, so the other spelling is still tried.
    const contextWindowTokens = positiveIn(entry.contextWindow) ?? positiveIn(entry.context_window);
    const usage = usageIn(entry);
    const canonicalModel = [entry.canonicalModel, entry.canonical_model].find(isText);
    // Entries that tell nothing must go here, because `selectModelUsage` takes a sole entry when
    // no model is named, and an empty one would spoil that.
    return contextWindowTokens || usage ? present({ key, canonicalModel, contextWindowTokens, usage }) : [];
  });
}

function usageIn(entry: JsonObject): ClaudeTokenCounts | undefined {
  // Takes the first spelling with a usable count: `inputTokens: -1` with `input_tokens: 7` gives
  // 7. The comparison with undefined keeps a count of 0 from being passed over.
  const first = (...names: string[]) => names.map((name) => countIn(entry[name])).find((count) => count !== undefined);
  const usage = present<ClaudeTokenCounts>({
    inputTokens: first('inputTokens', 'input_tokens', 'input'),
    cacheCreationInputTokens: first('cacheCreationInputTokens', 'cache_creation_input_tokens', 'cacheCreation'),
    cachedInputTokens: first('cacheReadInputTokens', 'cache_read_input_tokens', 'cacheRead'),
    outputTokens: first('outputTokens', 'output_tokens', 'output'),
  });
  return Object.keys(usage).length > 0 ? usage : undefined;
}

const positiveIn = (value: unknown): number | undefined => {
  const number = finiteIn(value);
  return number !== undefined && number > 0 ? number : undefined;
};

/** Nothing when several models have answered, or when it cannot be told which. */
export function selectModelUsage(
  entries: readonly ClaudeModelUsageEntry[],
  models: Iterable<string>,
): ClaudeModelUsageEntry[] {
  // The set makes one model out of repeated names, so `opus` twice still counts as a single model.
  const [model, ...others] = new Set(models);
  if (others.length > 0) return [];
  if (model === undefined) return entries.length === 1 ? [...entries] : [];
  // Can give several entries, such as one with the key `sonnet` and one whose canonical name is
  // `sonnet`. The callers decide what that means.
  return entries.filter(({ key, canonicalModel }) => key === model || canonicalModel === model);
}

export function modelUsageForModels(result: JsonObject, models: Iterable<string>): ClaudeModelUsageEntry | undefined {
  const selected = selectModelUsage(readClaudeModelUsage(result), models);
  // Two matching entries have separate counts, so neither is taken.
  return selected.length === 1 ? selected[0] : undefined;
}

export function contextWindowOfModels(result: JsonObject, models: Iterable<string>): number | undefined {
  const selected = selectModelUsage(readClaudeModelUsage(result), models);
  // Unlike the usage, the window may come from several entries if they agree: 1000 and 1000 give
  // 1000, 1000 and 500 give nothing.
  const windows = new Set(selected.flatMap(({ contextWindowTokens }) => contextWindowTokens ?? []));
  return windows.size === 1 ? [...windows][0] : undefined;
}

export function modelCapabilityConfirmation(
  result: JsonObject,
  models: Iterable<string>,
): ModelCapabilityConfirmation | undefined {
  // `models` is walked here and again in the call below, so it must be iterable more than once,
  // like an array or a set. A generator would be used up, and the second walk would see no model
  // at all.
  const [actualModel, ...others] = new Set(models);
  const contextWindowTokens = modelUsageForModels(result, models)?.contextWindowTokens;
  const isConfirmed = actualModel !== undefined && others.length === 0 && contextWindowTokens !== undefined;
  return isConfirmed ? { actualModel, contextWindowTokens } : undefined;
}
