/** How full the context of a Claude Code session is: folded from what the agent tells, live and read back. */
import {
  type ContextStaleReason,
  type ContextUsage,
  type ContextUsageReport,
  contextUsageReportCodec,
} from '#shared-types/local-cli-chat/activity.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';
import { present } from '../native-values.ts';
import type { ContextUsageChange } from './runtime-inputs.ts';

type Count = ContextUsage['count'];
type Report = ContextUsage['report'];
/**
 * The figure and its source travel as a pair, so that spreading one over a count replaces both and
 * a number never keeps the source of another.
 */
type Window = Pick<Count, 'windowTokens' | 'windowSource'>;

/**
 * A function and not a constant, so that each caller gets objects of its own.
 */
export const emptyContextUsage = (): ContextUsage => ({
  count: { freshness: 'unavailable' },
  report: { freshness: 'unavailable' },
  refresh: { state: 'idle' },
});

/** The next state, which shares nothing with what it was made of. */
export const reduceContextUsage = (usage: ContextUsage | undefined, change: ContextUsageChange): ContextUsage =>
  structuredClone(fold(usage ?? emptyContextUsage(), change));

/**
 * Works out the next state without changing the old one, but may reuse parts of it.
 * `reduceContextUsage` clones the result for that reason, while the history reader calls this
 * directly and clones once at its end.
 */
function fold(usage: ContextUsage, change: ContextUsageChange): ContextUsage {
  const { count, report } = usage;
  // For the changes that end a running refresh: a compaction, a report, a failure or staleness. A
  // count, a window or plain figures leave it running.
  const refresh = { state: 'idle' } as const;
  switch (change.kind) {
    case 'count':
      // `foldCount` gets the old report, with the reason it had before this line overwrites that
      // with "turn_changed". It needs that reason to decide whether the report's window still
      // holds.
      return { ...usage, count: foldCount(usage, change.count), report: staleReport(report, 'turn_changed') };
    case 'compaction':
      return { count: foldCompaction(count, change), report: staleReport(report, 'compacted'), refresh };
    case 'window': {
      // A configured window is only the route's stated maximum, so it does not replace what the
      // agent itself told.
      const isKnownBetter = change.source === 'configured' && count.windowSource === 'native';
      // A window needs a count to belong to. After a changed route the old count must not get one
      // either, as it was taken under another limit.
      const counts = count.usedTokens !== undefined && count.staleReason !== 'route_changed' && !isKnownBetter;
      const { windowTokens, source: windowSource } = change;
      return counts ? { ...usage, count: { ...count, windowTokens, windowSource } } : usage;
    }
    case 'structured':
      // A report brings its own total and window, so it takes the path of a queried one and the
      // loose figures beside it are not used.
      return change.report
        ? fold(usage, { kind: 'report', report: change.report, route: change.route })
        : { ...usage, count: foldFigures(count, change) };
    case 'report':
      return {
        count: foldReport(count, change.report, change.route),
        report: { freshness: 'ready', data: change.report },
        refresh,
      };
    case 'stale':
      return { count: staleCount(count, change.reason), report: staleReport(report, change.reason), refresh };
    case 'failed': {
      // A failed query casts doubt only on a count that came from a report. One from a response or
      // a compaction stays as it is.
      const isFromReport = count.source === 'native_report';
      return {
        count: isFromReport ? staleCount(count, 'query_failed') : count,
        report: staleReport(report, 'query_failed'),
        refresh,
      };
    }
    case 'refresh': {
      const { state, detail = 'summary' } = change;
      return { ...usage, refresh: state === 'loading' ? { state, detail } : refresh };
    }
  }
}

/**
 * A new count replaces the old one entirely, including its stale reason, so whatever should
 * survive of the window has to be carried over here.
 */
function foldCount({ count: previous, report }: ContextUsage, count: Count): Count {
  const isFirst = previous.usedTokens === undefined;
  // Only the first count looks at the report. Later ones go by the previous count, which by then
  // has the window if it was usable.
  const reported = breaksContinuity(report.staleReason) ? undefined : report.data?.rawMaxTokens;
  const carried = previous.windowSource === 'native' ? previous.windowTokens : isFirst ? reported : undefined;
  // A native window in the new count wins. Otherwise the old one may be carried if no break came
  // between and the route is the same; a first count has no earlier route to compare.
  const mayCarry =
    count.windowSource !== 'native' &&
    !breaksContinuity(previous.staleReason) &&
    (isFirst || isSameRoute(previous.route, count.route));
  // Only for a count that brings no window, so a configured one of its own is not overwritten by
  // the route's maximum.
  const own = count.windowTokens === undefined ? configuredWindow(count.route) : undefined;
  // Spread last, so a carried native window beats a configured one in the count: 9 was known, the
  // count says 5, and 9 remains. If there is neither, the spread adds nothing.
  return { ...count, ...((mayCarry && nativeWindow(carried)) || own) };
}

function foldCompaction(
  previous: Count,
  { usedTokens, route, observedAt }: Extract<ContextUsageChange, { kind: 'compaction' }>,
): Count {
  // The routes must match even in being absent: a compaction without a route does not keep the
  // window of a count that had one.
  const keepsWindow = isSameRoute(previous.route, route) && !breaksContinuity(previous.staleReason);
  const { windowTokens, windowSource, ...withoutWindow } = previous;
  const window = keepsWindow && windowTokens !== undefined ? { windowTokens, windowSource } : undefined;
  // With the remaining tokens told, this is a fresh count. Its window is the kept one, or else the
  // maximum of the route, as when 10/9 becomes 3/100000 on another route.
  if (isWhole(usedTokens)) {
    const count: Count = { freshness: 'ready', usedTokens, source: 'compaction', route, observedAt };
    return present({ ...count, ...(window ?? configuredWindow(route)) });
  }
  if (previous.usedTokens === undefined) return previous;
  // Without a new figure the old one stays visible but stale, so 10/9 remains 10/9, marked
  // "compacted". A route is written only if one was given, so the known one is not erased.
  return staleCount({ ...withoutWindow, ...window, ...(route && { route }) }, 'compacted');
}

function foldFigures(
  previous: Count,
  { usedTokens, windowTokens, route, observedAt }: Extract<ContextUsageChange, { kind: 'structured' }>,
): Count {
  // A count from a response outranks such figures as long as it is ready and of the same route.
  // After 10 from a response, figures of 4/8 give 10/8: the window is taken, the tokens are not.
  const replaces = isWhole(usedTokens) && !(isMeasured(previous) && isSameRoute(previous.route, route));
  const count: Count = replaces
    ? present<Count>({ freshness: 'ready', usedTokens, source: 'native_report', route, observedAt })
    : previous;
  // A count that was kept may belong to another route, and then this window is not for it.
  if (count.usedTokens === undefined || !isSameRoute(count.route, route)) return count;
  return { ...count, ...(nativeWindow(windowTokens) ?? nativeWindowOf(count) ?? configuredWindow(route)) };
}

/**
 * Takes the report's tokens unless a ready count from a response exists. Once that count is stale,
 * as after a restored history, the report replaces it.
 */
function foldReport(previous: Count, report: ContextUsageReport, route: RouteEvidence | undefined): Count {
  const usedTokens = usedTokensOf(report);
  const count: Count =
    usedTokens === undefined || isMeasured(previous)
      ? previous
      : present<Count>({
          freshness: 'ready',
          usedTokens,
          source: 'native_report',
          observedAt: report.fetchedAt,
          route,
        });
  if (count.usedTokens === undefined) return count;
  // Asks the previous count and not the new one, which has already lost the window and the stale
  // reason this depends on.
  const isContinued = !breaksContinuity(previous.staleReason) && isSameRoute(previous.route, route);
  const known = isContinued ? nativeWindowOf(previous) : undefined;
  // From best to worst: the window in the report, the native one known before, the maximum of the
  // route.
  return { ...count, ...(nativeWindow(report.rawMaxTokens) ?? known ?? configuredWindow(route)) };
}

/** What a response has told is better than what a report says. A compaction tells of the messages alone. */
const isMeasured = ({ freshness, source }: Count): boolean => freshness === 'ready' && source === 'native_response';

/**
 * With a free category listed, the used ones are added up and the total is ignored: 6 used and 50
 * free give 6, even if the total says 99. Without one, the total is taken, which may be undefined.
 */
function usedTokensOf({ categories, totalTokens }: ContextUsageReport): number | undefined {
  if (!categories.some(({ kind }) => kind === 'free')) return totalTokens;
  const used = categories.reduce((sum, { kind, tokens }) => (kind === 'used' ? sum + tokens : sum), 0);
  // Whole numbers can still add up to more than can be held exactly; then no figure is given.
  return isWhole(used) ? used : undefined;
}

/**
 * The newest reason replaces an earlier one. Without tokens there is nothing to go stale and the
 * count stays unavailable.
 */
function staleCount(count: Count, staleReason: ContextStaleReason): Count {
  if (count.usedTokens === undefined) return count;
  const stale: Count = { ...count, freshness: 'stale', staleReason };
  // The window belonged to the old route. For other reasons it stays, to be shown beside the stale
  // tokens. The deletion touches only the copy made above.
  if (staleReason === 'route_changed') {
    delete stale.windowTokens;
    delete stale.windowSource;
  }
  return stale;
}

const staleReport = (report: Report, staleReason: ContextStaleReason): Report =>
  report.data ? { ...report, freshness: 'stale', staleReason } : report;

/**
 * After these reasons a known window may no longer hold, so it is not carried on. A changed turn,
 * a compaction or a failed query does not end it.
 */
const breaksContinuity = (reason: ContextStaleReason | undefined): boolean =>
  reason === 'route_changed' || reason === 'runtime_replaced' || reason === 'history_restored';

/**
 * The maximum is compared too, so the same model with another limit counts as another route. Two
 * absent routes are the same.
 */
const isSameRoute = (a: RouteEvidence | undefined, b: RouteEvidence | undefined): boolean =>
  a?.vendorType === b?.vendorType &&
  a?.supplierId === b?.supplierId &&
  a?.canonicalModelId === b?.canonicalModelId &&
  a?.maximumContextWindowTokens === b?.maximumContextWindowTokens;

/**
 * Zero is treated like an absent window, so that the `??` chains go on to the next candidate.
 */
const nativeWindow = (windowTokens: number | undefined): Window | undefined =>
  windowTokens ? { windowTokens, windowSource: 'native' } : undefined;

const nativeWindowOf = ({ windowTokens, windowSource }: Count): Window | undefined =>
  windowSource === 'native' ? nativeWindow(windowTokens) : undefined;

const configuredWindow = (route: RouteEvidence | undefined): Window | undefined =>
  route?.maximumContextWindowTokens
    ? { windowTokens: route.maximumContextWindowTokens, windowSource: 'configured' }
    : undefined;

/**
 * Lets zero through, but not fractions, negative numbers, null, or digits in a string. Callers
 * that need more than zero check that themselves.
 */
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

// ---- What Claude Code writes ----

const inputFields = ['input_tokens', 'cache_creation_input_tokens', 'cache_read_input_tokens'] as const;

/** The tokens in the context after a response. */
export function contextUsageFromUsage(usage: unknown): number | undefined {
  // Only undefined fields are skipped. A null stays in the list and makes the check below give up,
  // as a partial sum would look like a smaller context.
  const given = inputFields.map((field) => objectIn(usage)[field]).filter((value) => value !== undefined);
  if (!given.every(isWhole)) return undefined;
  const sum = given.reduce((total, tokens) => total + tokens, 0);
  return sum > 0 && isWhole(sum) ? sum : undefined;
}

/** Claude Code's answer to the question how its context is filled. */
export function parseContextUsageReport(
  answer: unknown,
  detail: ContextUsageReport['detail'],
  fetchedAt: number,
): ContextUsageReport {
  const { model, categories, totalTokens, rawMaxTokens, skills, messageBreakdown } = objectIn(answer);
  // Categories that are no list are passed on as they are, so that the codec decides about them
  // and not the mapping.
  const checked = contextUsageReportCodec.safeParse({
    detail,
    fetchedAt,
    model,
    totalTokens,
    rawMaxTokens,
    categories: Array.isArray(categories)
      ? categories.map(objectIn).map(({ name, label, tokens, kind }) => ({ label: name ?? label, tokens, kind }))
      : categories,
  });
  // Overlong skills have to be caught here. Further down, a part that the codec refuses is merely
  // dropped.
  if (!checked.success || hasOverlongSkills(skills)) throw new Error('context_usage_invalid_response');
  // The details are left out when they are not whole.
  return [skillsIn(skills), messageBreakdownIn(messageBreakdown)].reduce<ContextUsageReport>((report, part) => {
    // Each part is tried on top of the report so far, so refused skills do not cost a good
    // breakdown.
    const extended = contextUsageReportCodec.safeParse({ ...report, ...part });
    return extended.success ? extended.data : report;
  }, checked.data);
}

/**
 * More than 512 entries, or a name or source of more than 512 characters, is too long. Values that
 * are no text are left to the codec.
 */
function hasOverlongSkills(skills: unknown): boolean {
  const entries = listIn(objectIn(skills).skillFrontmatter).map(objectIn);
  const isOverlong = (text: unknown): boolean => isText(text) && text.length > 512;
  return entries.length > 512 || entries.some(({ name, source }) => isOverlong(name) || isOverlong(source));
}

function skillsIn(skills: unknown): JsonObject | undefined {
  if (!isObject(skills)) return undefined;
  const { totalSkills, includedSkills, tokens, skillFrontmatter } = skills;
  const entries = Array.isArray(skillFrontmatter)
    ? skillFrontmatter.map(objectIn).map(({ name, source, tokens: own }) => ({ name, source, tokens: own }))
    : skillFrontmatter;
  return { skills: { totalSkills, includedSkills, tokens, entries } };
}

function messageBreakdownIn(breakdown: unknown): JsonObject | undefined {
  if (!isObject(breakdown)) return undefined;
  // Picked by name, so that other fields of the answer do not reach the codec.
  const {
    toolCallTokens,
    toolResultTokens,
    attachmentTokens,
    assistantMessageTokens,
    userMessageTokens,
    redirectedContextTokens,
    unattributedTokens,
  } = breakdown;
  return {
    messageBreakdown: {
      toolCallTokens,
      toolResultTokens,
      attachmentTokens,
      assistantMessageTokens,
      userMessageTokens,
      redirectedContextTokens,
      unattributedTokens,
    },
  };
}

/** Some events say by themselves how full the context is. */
export function contextUsageFromEvent(event: unknown, now?: number): ContextUsageChange | undefined {
  const native = objectIn(event);
  const usage = native.context_usage ?? native.contextUsage;
  if (!isObject(usage)) return undefined;
  // With `??` a null in the first spelling falls through to the second.
  const totalTokens = usage.total_tokens ?? usage.totalTokens;
  const rawMaxTokens = usage.raw_max_tokens ?? usage.rawMaxTokens;
  const observedAt = timestampOf(native);
  // `present` drops what is undefined, which is what lets the check for an empty change below
  // work.
  const change = present({
    usedTokens: isWhole(totalTokens) ? totalTokens : undefined,
    windowTokens: isWhole(rawMaxTokens) && rawMaxTokens > 0 ? rawMaxTokens : undefined,
    report: reportWithin({ ...usage, totalTokens, rawMaxTokens }, observedAt ?? now),
  });
  if (Object.keys(change).length === 0) return undefined;
  return { kind: 'structured', ...change, ...(observedAt !== undefined && { observedAt }) };
}

function reportWithin(usage: JsonObject, at: number | undefined): ContextUsageReport | undefined {
  // A report needs a time it was fetched at. History is read without `now`, so there an event
  // without a timestamp yields its figures alone.
  if (!Array.isArray(usage.categories) || at === undefined) return undefined;
  try {
    return parseContextUsageReport(usage, 'summary', at);
  } catch {
    // A refused report must not cost the figures that stand beside it in the event.
    return undefined;
  }
}

/**
 * Text that is no date parses to NaN, which is not whole, so it gives undefined, as does a time
 * before 1970.
 */
export function timestampOf({ timestamp }: JsonObject): number | undefined {
  const time = isText(timestamp) ? Date.parse(timestamp) : NaN;
  return isWhole(time) ? time : undefined;
}

/** The tokens that remain after a compaction. */
export function compactionOf(event: JsonObject): { usedTokens?: number; metadata: JsonObject } {
  const metadata = objectIn(event.compact_metadata ?? event.compactMetadata);
  const usedTokens = metadata.postTokens ?? metadata.post_tokens;
  // `usedTokens` is left out altogether when unusable, which the fold takes as a compaction with
  // an unknown remainder.
  return { metadata, ...(isWhole(usedTokens) && { usedTokens }) };
}

/** What is known of a stored session, until it runs again. */
export function contextUsageFromHistory(events: Iterable<unknown>): ContextUsage {
  let usage = emptyContextUsage();
  // The last count of each message, by its id. A message stored in several lines with the same
  // count is folded once, so a repeat after a compaction does not undo it: 10, compacted to 3,
  // then the same 10 again stays 3.
  const counted = new Map<unknown, number>();
  /** Of counts that follow each other the last one says it all. */
  let latest: { usedTokens: number; event: JsonObject } | undefined;
  const foldLatest = (): void => {
    if (!latest) return;
    const { usedTokens, event } = latest;
    const source = 'native_response';
    const count = present<Count>({ freshness: 'ready', usedTokens, source, observedAt: timestampOf(event) });
    usage = fold(usage, { kind: 'count', count });
    latest = undefined;
  };
  for (const event of events) {
    // A subagent fills a context of its own, so its counts say nothing about this one.
    if (!isObject(event) || isOfSubagent(event)) continue;
    const isCompaction =
      event.type === 'system' &&
      (event.subtype === 'compact_boundary' || isObject(event.compact_metadata ?? event.compactMetadata));
    if (isCompaction) {
      const { usedTokens } = compactionOf(event);
      // The waiting count came before the compaction. Folded later, it would overwrite the
      // compacted figure.
      foldLatest();
      usage = fold(usage, { kind: 'compaction', usedTokens });
      continue;
    }
    const { id, model, usage: ownUsage } = objectIn(event.message);
    const usedTokens =
      event.type === 'assistant' && model !== '<synthetic>' ? contextUsageFromUsage(ownUsage) : undefined;
    // Without a text id or uuid a repeat cannot be recognised, so such a response is counted each
    // time.
    const key = isText(id) ? id : event.uuid;
    if (usedTokens !== undefined && (!isText(key) || counted.get(key) !== usedTokens)) {
      counted.set(key, usedTokens);
      latest = { usedTokens, event };
    }
    const change = contextUsageFromEvent(event);
    if (!change) continue;
    // Figures of the event itself are weighed against the current count, so the response has to be
    // folded first, even one from this same event.
    foldLatest();
    usage = fold(usage, change);
  }
  foldLatest();
  // The count and any report become stale, and the reason keeps a stored window from being carried
  // into the first live count. This call also makes the clone that the direct folds above left
  // out.
  return reduceContextUsage(usage, { kind: 'stale', reason: 'history_restored' });
}

const isOfSubagent = (event: JsonObject): boolean =>
  Boolean(event.parent_tool_use_id || event.parentToolUseId || event.parent_agent_id || event.isSidechain);
