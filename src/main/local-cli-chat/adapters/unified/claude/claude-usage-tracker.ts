import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import type { ClaudeEventOf } from '../../claude/claude-events.ts';
import { isTokenCount } from '../../claude/claude-launch-settings.ts';
import { isObject, type JsonObject } from '../../../../kit/json.ts';
import {
  type ClaudeTokenCounts,
  contextWindowOfModels,
  modelUsageForModels,
  readClaudeModelUsage,
} from './claude-model-usage.ts';
import { contextUsageFromUsage, timestampOf } from '../context-usage.ts';
import { present } from '../../native-values.ts';
import type { ContextUsageChange } from '../runtime-inputs.ts';

type CountChange = Extract<ContextUsageChange, { kind: 'count' }>;
type WindowChange = Extract<ContextUsageChange, { kind: 'window' }>;

const inputFields = ['input_tokens', 'cache_creation_input_tokens', 'cache_read_input_tokens'];

/** How many tokens a session has used, and how large its context window is. */
export class ClaudeUsageTracker {
  #routeWindow: number | undefined;
  #confirmedWindow: number | undefined;
  /** By model, since the session began. */
  readonly #totals = new Map<string, ClaudeTokenCounts>();
  /** Of a resumed session Claude Code counts on, and only the first result tells from where. */
  #knowsTotals: boolean;
  /** What the latest responses have reported so far: a later report may name only some of the figures. */
  readonly #responses = new BoundedMap<string, { reported: JsonObject; count: number }>({ entries: 64 });

  constructor(routeWindow?: number, isResumed = false) {
    this.setRouteWindow(routeWindow);
    this.#knowsTotals = !isResumed;
  }

  /** The session goes on with another model: what was confirmed before no longer holds. */
  setRouteWindow(tokens: number | undefined): void {
    this.#confirmedWindow = undefined;
    this.#routeWindow = windowIn(tokens);
  }

  confirmWindow(tokens: number | undefined): void {
    this.#confirmedWindow = windowIn(tokens);
  }

  get window(): Omit<WindowChange, 'kind'> | undefined {
    if (this.#confirmedWindow) return { windowTokens: this.#confirmedWindow, source: 'native' };
    return this.#routeWindow ? { windowTokens: this.#routeWindow, source: 'configured' } : undefined;
  }

  /** The tokens in the context after a response, unless it has told them before. */
  countResponse(usage: unknown, messageId: string, event: JsonObject): CountChange['count'] | undefined {
    if (!isObject(usage)) return undefined;
    const named = inputFields.filter((field) => usage[field] !== undefined);
    const known = this.#responses.get(messageId);
    const reported = { ...known?.reported, ...Object.fromEntries(named.map((field) => [field, usage[field]])) };
    const usedTokens = named.length > 0 ? contextUsageFromUsage(reported) : undefined;
    if (usedTokens === undefined) return undefined;
    this.#responses.set(messageId, { reported, count: usedTokens });
    if (known?.count === usedTokens) return undefined;
    const { windowTokens, source: windowSource } = this.window ?? {};
    return present({
      freshness: 'ready',
      usedTokens,
      source: 'native_response',
      windowTokens,
      windowSource,
      observedAt: timestampOf(event),
    } as const);
  }

  /** What the turn has used, and the window of the model that has answered it. */
  finishTurn({ usage: ownUsage, event }: ClaudeEventOf<'result'>, models: Iterable<string>): TokenUsage | undefined {
    this.#confirmedWindow = contextWindowOfModels(event, models) ?? this.#confirmedWindow;
    const usage = { ...ownUsage, ...(!countsTokens(ownUsage) && this.#usedSinceLastTurn(event, models)) };
    for (const { key, usage: totals } of readClaudeModelUsage(event)) {
      if (!totals) continue;
      this.#totals.set(key, totals);
      this.#knowsTotals = true;
    }
    const { windowTokens } = this.window ?? {};
    const complete = { ...usage, ...(windowTokens && { contextWindowTokens: windowTokens }) };
    return Object.keys(complete).length > 0 ? complete : undefined;
  }

  #usedSinceLastTurn(result: JsonObject, models: Iterable<string>): TokenUsage | undefined {
    const entry = this.#knowsTotals ? modelUsageForModels(result, models) : undefined;
    return entry?.usage && modelUsageDelta(entry.usage, this.#totals.get(entry.key));
  }
}

const windowIn = (tokens: number | undefined): number | undefined =>
  tokens !== undefined && isTokenCount(tokens) ? tokens : undefined;

const countsTokens = ({ costUsd: _, ...counts }: TokenUsage = {}): boolean =>
  Object.values(counts).some((count) => count > 0);

/** Nothing when the session has begun to count anew. */
export function modelUsageDelta(current: ClaudeTokenCounts, previous: ClaudeTokenCounts = {}): TokenUsage | undefined {
  const fields = Object.keys(current) as (keyof ClaudeTokenCounts)[];
  const delta: TokenUsage = {};
  let totalTokens = 0;
  for (const field of fields) {
    const used = (current[field] ?? 0) - (previous[field] ?? 0);
    if (used < 0) return undefined;
    delta[field] = used;
    totalTokens += used;
  }
  return fields.length > 0 ? { ...delta, totalTokens } : undefined;
}
