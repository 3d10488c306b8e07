/*
 * Checks how full a session's context is reckoned to be, first by folding lists of changes and
 * then by reading raw events. Small builders make the changes, the table folds each list from the
 * empty state, and a one-line summary of the result is compared, so a row reads as a story of what
 * came first and what it left behind. The later tests feed plain JSON to the readers that turn it
 * into token counts, reports and changes. The last one runs a whole stored session through both
 * halves.
 */
import { expect, test } from 'vitest';
import { type ContextUsage, type ContextUsageReport, contextUsage } from '#shared-types/local-cli-chat/activity.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { JsonObject } from '../../../kit/json.ts';
import {
  contextUsageFromEvent,
  contextUsageFromHistory,
  contextUsageFromUsage,
  emptyContextUsage,
  parseContextUsageReport,
  reduceContextUsage,
} from './context-usage.ts';
import type { ContextUsageChange } from './runtime-inputs.ts';

/**
 * The maximum here is what shows up as a "configured" window, 200000, when no native one may be
 * used.
 */
const route: RouteEvidence = {
  vendorType: 'claude_code',
  supplierId: 'default:claude_code',
  canonicalModelId: 'claude-sonnet-5',
  maximumContextWindowTokens: 200_000,
};
/**
 * Differs from the first route in model and maximum. Either difference alone would make the fold
 * treat it as another route and drop a carried window.
 */
const otherRoute: RouteEvidence = { ...route, canonicalModelId: 'claude-opus-5', maximumContextWindowTokens: 100_000 };

/**
 * Without a route in `more` the count has none, and two absent routes compare as the same, so most
 * rows can carry a window from one count to the next.
 */
const count = (usedTokens: number, more: Partial<ContextUsage['count']> = {}): ContextUsageChange => ({
  kind: 'count',
  count: { freshness: 'ready', usedTokens, source: 'native_response', ...more },
});
const window = (windowTokens: number, source: 'native' | 'configured' = 'native'): ContextUsageChange => ({
  kind: 'window',
  windowTokens,
  source,
});
const stale = (reason: 'turn_changed' | 'route_changed' | 'runtime_replaced'): ContextUsageChange => ({
  kind: 'stale',
  reason,
});
/**
 * By default the report gives neither a total nor a window, so a row that uses it bare shows that
 * such a report leaves the count unavailable.
 */
const report = (more: Partial<ContextUsageReport> = {}): ContextUsageChange => ({
  kind: 'report',
  report: { detail: 'full', fetchedAt: 5, model: 'claude-sonnet-5', categories: [], ...more },
});

/** "used/window", with where they come from and why they no longer hold. */
function summary({ count: { usedTokens, windowTokens, ...more }, report: told, refresh }: ContextUsage) {
  // Absent parts are filtered out below, so a row names a source or a reason only where there is
  // one. The figures themselves show as "-" instead, to keep "used/window" readable.
  const parts = [`${usedTokens ?? '-'}/${windowTokens ?? '-'}`, more.source, more.windowSource, more.staleReason];
  const ofReport = told.data && `report ${told.staleReason ?? 'ready'}`;
  return [...parts, ofReport, refresh.state === 'loading' ? `loading ${refresh.detail}` : ''].filter(Boolean).join(' ');
}

// The order within a row matters. In the fourth, the native window 9 is lost because the runtime
// was replaced, so the count of 12 takes 200000 from its route. In the seventh, a changed route
// removes the window and a later window of 9 is refused; in the eighth, a changed turn has since
// replaced that reason, so 9 is taken. Where a report holds a free category, its total of 99 gives
// way to the 6 tokens that are used.
test.each<[string, ContextUsageChange[]]>([
  ['-/-', [window(5)]],
  ['10/9 native_response native', [count(10), window(9), window(5, 'configured')]],
  ['12/9 native_response native', [count(10), window(9), count(12, { windowTokens: 5, windowSource: 'configured' })]],
  ['12/200000 native_response configured', [count(10), window(9), stale('runtime_replaced'), count(12, { route })]],
  ['12/7 native_response native report turn_changed', [report({ rawMaxTokens: 7 }), count(12)]],
  ['12/- native_response report turn_changed', [report({ rawMaxTokens: 7 }), stale('runtime_replaced'), count(12)]],
  ['10/- native_response route_changed', [count(10), window(9), stale('route_changed'), window(9)]],
  ['10/9 native_response native turn_changed', [count(10), stale('route_changed'), stale('turn_changed'), window(9)]],
  ['3/9 compaction native', [count(10), window(9), { kind: 'compaction', usedTokens: 3 }]],
  [
    '3/100000 compaction configured',
    [count(10, { route }), window(9), { kind: 'compaction', usedTokens: 3, route: otherRoute }],
  ],
  ['10/9 native_response native compacted', [count(10), window(9), { kind: 'compaction' }]],
  ['-/-', [{ kind: 'compaction' }]],
  ['10/8 native_response native report ready', [count(10), report({ totalTokens: 4, rawMaxTokens: 8 })]],
  ['40/- native_report report ready', [{ kind: 'compaction', usedTokens: 3 }, report({ totalTokens: 40 })]],
  ['4/- native_report query_failed report query_failed', [report({ totalTokens: 4 }), { kind: 'failed' }]],
  ['-/- report ready', [report()]],
  [
    '6/- native_report report ready',
    [
      report({
        totalTokens: 99,
        categories: [
          { label: 'a', tokens: 6, kind: 'used' },
          { label: 'b', tokens: 50, kind: 'free' },
        ],
      }),
    ],
  ],
  ['10/- native_response', [count(10), { kind: 'failed' }]],
  ['10/8 native_response native', [count(10), { kind: 'structured', usedTokens: 4, windowTokens: 8 }]],
  ['4/8 native_report native', [{ kind: 'structured', usedTokens: 4, windowTokens: 8 }]],
  ['-/- loading summary', [{ kind: 'refresh', state: 'loading' }]],
  ['-/-', [{ kind: 'refresh', state: 'loading' }, stale('turn_changed')]],
])('folded: %s', (expected, changes) => {
  const usage = changes.reduce<ContextUsage>(reduceContextUsage, emptyContextUsage());
  expect(summary(usage)).toBe(expected);
  // The shared `contextUsage` has to give back an equal state for each row, so the fold may not
  // produce a shape that it would refuse or alter.
  expect(contextUsage(usage)).toEqual(usage);
});

test('tokens of a response', () => {
  // Output tokens are left out: 500 of them do not change the 10.
  expect(contextUsageFromUsage({ input_tokens: 10, output_tokens: 500 })).toBe(10);
  // What was written to the cache and read from it fills the context too: 10 + 5 + 1 = 16.
  expect(contextUsageFromUsage({ input_tokens: 10, cache_creation_input_tokens: 5, cache_read_input_tokens: 1 })).toBe(
    16,
  );
  // A sum of zero says nothing, and one null field spoils the whole count, although 10 tokens
  // stand beside it.
  for (const usage of [{ input_tokens: 0 }, { input_tokens: 10, cache_read_input_tokens: null }, {}, [], undefined]) {
    expect(contextUsageFromUsage(usage)).toBeUndefined();
  }
});

/**
 * The agent calls it `name`, while the parsed report calls it `label`.
 */
const category = { name: 'Messages', tokens: 4, kind: 'used' };
const answer = (more: JsonObject = {}): JsonObject => ({ model: 'claude-sonnet-5', categories: [category], ...more });

test('a report is taken whole, but for details that are not', () => {
  const skills = {
    totalSkills: 1,
    includedSkills: 1,
    tokens: 2,
    skillFrontmatter: [{ name: 'a', source: 'b', tokens: 2 }],
  };
  const parse = (more?: JsonObject) => parseContextUsageReport(answer(more), 'full', 5);
  // A breakdown with a single figure is not whole, so the expected report has none, while the
  // skills are kept with `skillFrontmatter` renamed to `entries`.
  expect(parse({ totalTokens: 4, skills, messageBreakdown: { toolCallTokens: 1 } })).toEqual({
    detail: 'full',
    fetchedAt: 5,
    model: 'claude-sonnet-5',
    totalTokens: 4,
    categories: [{ label: 'Messages', tokens: 4, kind: 'used' }],
    skills: { totalSkills: 1, includedSkills: 1, tokens: 2, entries: [{ name: 'a', source: 'b', tokens: 2 }] },
  });
  // Negative tokens cost only the skills; the report itself still parses.
  expect(parse({ skills: { ...skills, tokens: -1 } })).not.toHaveProperty('skills');
  // Each of these spoils the whole answer. The limits are met just past their edge: 129
  // categories, and a skill name of 513 characters where 512 are allowed. That name is the one
  // detail here that is refused and not merely left out.
  const refused = [
    { model: '' },
    { categories: Array.from({ length: 129 }, () => category) },
    { categories: [{ ...category, kind: 'other' }] },
    { totalTokens: 1.5 },
    { rawMaxTokens: 0 },
    { skills: { skillFrontmatter: [{ name: 'x'.repeat(513) }] } },
  ];
  for (const more of refused) expect(() => parse(more)).toThrow('context_usage_invalid_response');
});

test('an event may tell the context itself', () => {
  const usage = { total_tokens: 4, raw_max_tokens: 9, model: 'm', categories: [category] };
  // The event has no timestamp, so the given time 7 becomes `fetchedAt`.
  expect(contextUsageFromEvent({ context_usage: usage }, 7)).toMatchObject({
    usedTokens: 4,
    windowTokens: 9,
    report: { fetchedAt: 7, detail: 'summary' },
  });
  // Both spellings of the total are present and `total_tokens` wins, hence 4 and not 1. Categories
  // that are no list cost the report but not the two figures.
  expect(contextUsageFromEvent({ contextUsage: { ...usage, totalTokens: 1, categories: 'none' } })).toEqual({
    kind: 'structured',
    usedTokens: 4,
    windowTokens: 9,
  });
  // Without a usable figure or report there is no change at all, which is different from a change
  // that holds nothing.
  expect(contextUsageFromEvent({ context_usage: {} }, 7)).toBeUndefined();
});

test('a stored session is counted again, without subagents and messages of no model', () => {
  const response = (id: string, input_tokens: number, more: JsonObject = {}) => ({
    type: 'assistant',
    message: { id, model: 'claude-sonnet-5', usage: { input_tokens } },
    ...more,
  });
  const events = [
    response('a', 10),
    response('b', 20),
    response('c', 30, { isSidechain: true }),
    { type: 'assistant', message: { model: '<synthetic>', usage: { input_tokens: 40 } } },
  ];
  // Marking an empty history as restored leaves it empty, since there is no count or report to go
  // stale.
  expect(contextUsageFromHistory([])).toEqual(emptyContextUsage());
  // The 30 of the side chain and the 40 of the synthetic message are passed over, so the 20 of "b"
  // is last. No route is stored, so no window is known.
  expect(summary(contextUsageFromHistory(events))).toBe('20/- native_response history_restored');
  const compacted = { type: 'system', subtype: 'compact_boundary', compact_metadata: { post_tokens: 3 } };
  // The boundary comes after the responses and its 3 replaces their 20.
  expect(summary(contextUsageFromHistory([...events, compacted]))).toBe('3/- compaction history_restored');
});
