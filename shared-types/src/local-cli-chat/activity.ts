/** What a session has under way beside its turns, and how full the model's context is. */
import {
  boundedListOf,
  checkedFirst,
  defineCodec,
  identifierMatching,
  identifierValue,
  listOf,
  oneOf,
  optional,
  record,
  refined,
  refuse,
} from '../codec.ts';
import type { Infer } from '../codec.ts';
import {
  boolean,
  finiteNumber,
  identifier,
  integer,
  label,
  name,
  positiveInteger,
  shortLabel,
  text,
  title,
  utcTimestamp,
} from '../values.ts';
import { tokenUsage } from './session.ts';
import { routeEvidence } from './turns.ts';

export const publicActivityId = identifierMatching(
  128,
  /^claude-activity:[\w-]{43}$/,
  'expected public Claude activity ID',
);

const planStep = record({
  activityId: publicActivityId,
  title,
  description: optional(label),
  activeForm: optional(title),
  status: oneOf('pending', 'in_progress', 'completed', 'interrupted'),
  createdAt: optional(utcTimestamp),
  updatedAt: optional(utcTimestamp),
});
export interface PlanStep extends Infer<typeof planStep> {}

const activityEntry = record({
  activityId: publicActivityId,
  kind: oneOf('subagent', 'background_task'),
  title,
  description: optional(label),
  status: oneOf('scheduled', 'running', 'completed', 'failed', 'cancelled', 'interrupted'),
  mode: optional(oneOf('foreground', 'background')),
  subagentType: optional(shortLabel),
  model: optional(shortLabel),
  taskType: optional(shortLabel),
  toolName: optional(shortLabel),
  startedAt: optional(utcTimestamp),
  completedAt: optional(utcTimestamp),
  durationMs: optional(finiteNumber),
  usage: optional(tokenUsage),
  resultSummary: optional(label),
  schedule: optional(shortLabel),
  humanSchedule: optional(title),
  recurring: optional(boolean),
  durable: optional(boolean),
  runCount: optional(integer),
  lastRunStatus: optional(oneOf('running', 'completed', 'failed', 'cancelled')),
  lastRunStartedAt: optional(utcTimestamp),
  lastRunAt: optional(utcTimestamp),
  childTranscriptAvailable: optional(boolean),
  stoppable: boolean,
});
export interface ActivityEntry extends Infer<typeof activityEntry> {}

const capabilityInvocation = record({
  capabilityKey: title,
  displayName: title,
  invocationCount: integer,
  lastInvokedAt: optional(utcTimestamp),
  lastStatus: optional(oneOf('running', 'completed', 'failed')),
});
export interface CapabilityInvocation extends Infer<typeof capabilityInvocation> {}

const activityPlan = refined(
  record({ steps: listOf(planStep), completedCount: integer, totalCount: integer }),
  ({ steps, completedCount, totalCount }) => {
    const completed = steps.filter(({ status }) => status === 'completed').length;
    if (totalCount !== steps.length || completedCount !== completed) refuse('counts must match steps');
  },
);
export interface ActivityPlan extends Infer<typeof activityPlan> {}

export const sessionActivitySummary = record(
  {
    revision: identifierValue(128),
    plan: activityPlan,
    subagents: listOf(activityEntry),
    backgroundTasks: listOf(activityEntry),
    skillInvocations: listOf(capabilityInvocation),
    mcpInvocations: listOf(capabilityInvocation),
  },
  ['plan'],
);
export interface SessionActivitySummary extends Infer<typeof sessionActivitySummary> {}

export const backgroundTask = record({
  taskId: identifier,
  status: oneOf('pending', 'running', 'completed', 'failed', 'cancelled'),
  active: boolean,
  taskType: optional(identifier),
  description: optional(text),
  summary: optional(text),
  subagentType: optional(identifier),
  toolName: optional(name),
  progress: optional(finiteNumber),
  usage: optional(tokenUsage),
});
export interface BackgroundTask extends Infer<typeof backgroundTask> {}

// ---- Context usage ----

export const usageDetail = oneOf('summary', 'full');

const contextUsageReport = record({
  detail: usageDetail,
  fetchedAt: integer,
  model: identifier,
  totalTokens: optional(integer),
  rawMaxTokens: optional(positiveInteger),
  categories: boundedListOf(
    record({ label: name, tokens: integer, kind: oneOf('used', 'free', 'buffer', 'deferred') }),
    128,
  ),
  skills: optional(
    record({
      totalSkills: integer,
      includedSkills: integer,
      tokens: integer,
      entries: boundedListOf(record({ name, source: name, tokens: integer }), 512),
    }),
  ),
  messageBreakdown: optional(
    record({
      toolCallTokens: integer,
      toolResultTokens: integer,
      attachmentTokens: integer,
      assistantMessageTokens: integer,
      userMessageTokens: integer,
      redirectedContextTokens: integer,
      unattributedTokens: integer,
    }),
  ),
});
export interface ContextUsageReport extends Infer<typeof contextUsageReport> {}
export const contextUsageReportCodec = defineCodec(contextUsageReport);

const freshness = oneOf('ready', 'stale', 'unavailable');
const staleReason = oneOf(
  'turn_changed',
  'compacted',
  'route_changed',
  'runtime_replaced',
  'query_failed',
  'history_restored',
);
export type ContextStaleReason = Infer<typeof staleReason>;

const usageCount = record({
  freshness,
  usedTokens: optional(integer),
  windowTokens: optional(positiveInteger),
  windowSource: optional(oneOf('native', 'configured')),
  source: optional(oneOf('native_response', 'native_report', 'compaction')),
  observedAt: optional(integer),
  staleReason: optional(staleReason),
  route: optional(routeEvidence),
});
const usageReport = record({
  freshness,
  staleReason: optional(staleReason),
  data: optional(contextUsageReport),
});
const usageRefresh = record({ state: oneOf('idle', 'loading'), detail: optional(usageDetail) });

export const contextUsage = refined(
  checkedFirst(
    { count: usageCount.keys, report: usageReport.keys, refresh: usageRefresh.keys },
    record({ count: usageCount, report: usageReport, refresh: usageRefresh }),
  ),
  ({ count, report, refresh }) => {
    refuseInconsistentFreshness(count, count.usedTokens);
    refuseInconsistentFreshness(report, report.data);
    if (count.freshness === 'unavailable' && Object.keys(count).length > 1) {
      refuse('unavailable count cannot carry data');
    }
    if ((count.windowTokens === undefined) !== (count.windowSource === undefined)) {
      refuse('capacity requires provenance');
    }
    if ((refresh.state === 'loading') !== (refresh.detail !== undefined)) refuse('inconsistent refresh detail');
  },
);
export interface ContextUsage extends Infer<typeof contextUsage> {}

function refuseInconsistentFreshness(
  part: { freshness: Infer<typeof freshness>; staleReason?: ContextStaleReason },
  data: unknown,
): void {
  const hasData = data !== undefined;
  const hasReason = part.staleReason !== undefined;
  if (hasData === (part.freshness === 'unavailable') || hasReason !== (part.freshness === 'stale')) {
    refuse('inconsistent context freshness');
  }
}
