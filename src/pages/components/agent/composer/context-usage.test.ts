/*
 * Checks how the fill level of an agent's context is worked out. The two sources are tested apart:
 * a single count with its freshness for Claude Code, and a list of turns, searched from the newest
 * back, for Codex. Each row changes one thing in a valid base case and names the percent expected,
 * where undefined means that no share may be shown.
 */
import { expect, it } from 'vitest';
import type { ContextUsage, RouteEvidence, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { contextUsageDisplayOf, contextUsageFromTurns, formatCompactTokenCount } from './context-usage.ts';

/**
 * The report is ready here, so a row with `native_report` passes as freshly reported without
 * setting anything else.
 */
const count = (changes: Partial<ContextUsage['count']>): ContextUsage => ({
  count: { freshness: 'ready', usedTokens: 50, windowTokens: 100, ...changes },
  report: { freshness: 'ready' },
  refresh: { state: 'idle' },
});

// 120 of 100 tokens gives no share from an ordinary count, but is capped at 100 when the agent
// reports it.
it.each([
  ['half full', {}, 50],
  ['out of date', { freshness: 'stale' }, undefined],
  ['more than fits', { usedTokens: 120 }, undefined],
  ['more than fits, as the agent itself reports', { usedTokens: 120, source: 'native_report' }, 100],
  ['without a known window', { windowTokens: undefined }, undefined],
] as const)('the share of a context that is %s', (_, changes, percent) => {
  expect(contextUsageDisplayOf(count(changes)).percent).toBe(percent);
});

/**
 * Its window of 200 differs from the 100 in `counted`, so the percent shows which window was used:
 * 50 of 200 is 25.
 */
const route: RouteEvidence = {
  vendorType: 'codex',
  supplierId: 'openai',
  canonicalModelId: 'gpt-7',
  maximumContextWindowTokens: 200,
};
/**
 * Has neither usage nor origin, so as a completed turn it ends the search with nothing.
 */
const turn = (changes: Partial<UnifiedTurn>): UnifiedTurn => ({
  turnId: 'turn',
  status: 'completed',
  itemsView: 'full',
  items: [],
  ...changes,
});
const counted = turn({ usage: { contextUsedTokens: 50, contextWindowTokens: 100 } });
const compaction = { type: 'context_compaction', itemId: 'item', turnId: 'turn', status: 'completed' } as const;

it.each<[string, UnifiedTurn[], RouteEvidence, number | undefined]>([
  ['the newest count', [counted], route, 50],
  ['the one before a running turn', [counted, turn({ status: 'running' })], route, 50],
  ['nothing after a turn without a count', [counted, turn({})], route, undefined],
  ['nothing after a compaction', [counted, turn({ items: [compaction] })], route, undefined],
  ['a share of the known window', [turn({ usage: { contextUsedTokens: 50 } })], route, 25],
  ['the count of the same model', [{ ...counted, actualModel: ' GPT-7 ' }], route, 50],
  ['nothing of another model', [{ ...counted, actualModel: 'gpt-6' }], route, undefined],
  ['nothing once another window is wanted', [counted], { ...route, maximumContextWindowTokens: 300 }, undefined],
])('a Codex session tells %s', (_, turns, desired, percent) => {
  expect(contextUsageFromTurns(turns, route, desired).percent).toBe(percent);
});

it.each([
  [999, '999'],
  [1000, '1k'],
  [1549, '1.5k'],
  [5_000_000, '5,000k'],
])('%d tokens in a small place', (tokens, text) => expect(formatCompactTokenCount(tokens, 'en')).toBe(text));
