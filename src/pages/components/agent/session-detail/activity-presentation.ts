/** How the subagents and background tasks of a session are ordered, and what is said of them. */
import type { ActivityEntry, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';
import { formatDateTime, formatTime } from '#pages/kit/date-format.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { taskTypeText } from '../task-type.ts';

/**
 * Turns the activity entries of a session into translated texts, ordered groups and detail rows
 * for display. Small helpers for times, durations and token counts return an empty text or
 * undefined when a value is missing, and the line builders rely on that to leave the piece out.
 * Background tasks are grouped by status and sorted by time, while subagents only have the running
 * ones moved to the front. Durations of subagents and of their turns go through one calculation,
 * which measures running work against the current time.
 */
const { t, locale } = useTranslation();

/** Not a number for what names no time. */
const timeOf = (text = ''): number => Date.parse(text);
/**
 * A missing text is parsed as an empty one, which gives NaN, so undefined counts as no time.
 */
export const isTime = (text: string | undefined): boolean => !Number.isNaN(timeOf(text));
export const joined = (parts: readonly (string | undefined)[], by = ' · '): string => parts.filter(Boolean).join(by);

// ---- Texts of all activities ----

export const statusText = (status: ActivityEntry['status']): string =>
  t(`localCliChat.sessionSummary.status.${status}`);

export function activityDurationText(milliseconds: number | undefined): string {
  if (milliseconds === undefined) return '';
  // Below a minute at least one second is shown: 400 ms rounds to 0 and is raised to 1. From
  // 60,000 ms on it is whole minutes, so 90,000 ms reads as 2.
  return milliseconds < 60_000
    ? t('localCliChat.sessionSummary.seconds', { count: Math.max(1, Math.round(milliseconds / 1000)) })
    : t('localCliChat.sessionSummary.minutes', { count: Math.round(milliseconds / 60_000) });
}

export function compactTokenText(tokens: number | undefined): string {
  if (tokens === undefined) return '';
  const count = tokens.toLocaleString(locale.value, { notation: 'compact', maximumFractionDigits: 1 });
  return t('localCliChat.sessionSummary.tokens', { count });
}

export interface StopTexts {
  readonly label: string;
  readonly text: string;
}
export function stopTexts({ status, title }: ActivityEntry, isStopping: boolean): StopTexts {
  const deed =
    status === 'scheduled' ? (['cancelSchedule', 'cancellingSchedule'] as const) : (['stop', 'stopping'] as const);
  // Index 1 is the form for a stop under way: a scheduled entry that is stopping uses
  // 'cancellingSchedule' for the text and 'cancellingScheduleTarget', which takes the title, for
  // the label.
  const key = `localCliChat.sessionSummary.${deed[isStopping ? 1 : 0]}`;
  return { label: t(`${key}Target`, { title }), text: t(key) };
}

const typeText = ({ taskType, toolName }: ActivityEntry): string =>
  (taskType && taskTypeText(taskType)) || toolName || t('localCliChat.sessionSummary.activityKind.background_task');

// ---- Background tasks ----

const groups = ['running', 'scheduled', 'recent'] as const;
export type ActivityGroup = (typeof groups)[number];

export function groupActivities(entries: readonly ActivityEntry[]) {
  // The order of the constant is the order on screen, and empty groups are dropped. Entries
  // without a usable time count as 0 and, because the sort is stable, keep their given order among
  // themselves.
  return groups
    .map((group) => ({
      group,
      label: t(`localCliChat.sessionSummary.${group}Group`),
      entries: entries.filter(({ status }) => groupOf(status) === group).toSorted((a, b) => newness(b) - newness(a)),
    }))
    .filter((group) => group.entries.length > 0);
}

/**
 * Whatever neither runs nor waits for its schedule is recent, be it completed, failed or
 * cancelled.
 */
const groupOf = (status: ActivityEntry['status']): ActivityGroup =>
  status === 'running' || status === 'scheduled' ? status : 'recent';

/** What names no time comes last. */
const newness = ({ status, startedAt, completedAt }: ActivityEntry): number =>
  timeOf(status === 'running' ? startedAt : completedAt) || 0;

export function backgroundTaskMetaLine(task: ActivityEntry): string {
  const { status, mode, completedAt } = task;
  // A scheduled task shows only its schedule, the readable form before the raw one, and its type
  // if it has neither.
  if (status === 'scheduled') return task.humanSchedule || task.schedule || typeText(task);
  const end = status === 'completed' ? 'completedAt' : 'endedAt';
  return joined([
    typeText(task),
    mode && t(`localCliChat.sessionSummary.mode.${mode}`),
    task.model,
    activityDurationText(task.durationMs),
    compactTokenText(task.usage?.totalTokens),
    status !== 'running' && isTime(completedAt)
      ? t(`localCliChat.sessionSummary.${end}`, { time: formatTime(completedAt) })
      : undefined,
  ]);
}

export function backgroundTaskDetailRows(task: ActivityEntry): { key: string; label: string; value: string }[] {
  const { schedule, humanSchedule, recurring, durable, runCount, lastRunStatus, durationMs, usage } = task;
  const hasSchedule = Boolean(humanSchedule || schedule);
  // Only an explicit false makes a schedule one-time; an unknown value reads as recurring. For
  // retention it is the other way round: without durable the schedule belongs to the session.
  const recurrence = recurring === false ? 'oneTimeSchedule' : 'recurringSchedule';
  const retention = durable ? 'durableSchedule' : 'sessionSchedule';
  // The raw schedule gets a row of its own only beside a readable one; alone it already fills the
  // 'schedule' row.
  const rows = [
    ['taskStatus', statusText(task.status)],
    ['taskType', typeText(task)],
    ['schedule', humanSchedule || schedule],
    ['cronExpression', humanSchedule && schedule],
    ['recurrence', hasSchedule && t(`localCliChat.sessionSummary.${recurrence}`)],
    ['retention', hasSchedule && t(`localCliChat.sessionSummary.${retention}`)],
    ['runCount', runCount?.toString()],
    ['lastRunStatus', lastRunStatus && statusText(lastRunStatus)],
    ['lastRunAt', formatDateTime(task.lastRunAt ?? task.completedAt)],
    ['duration', activityDurationText(durationMs)],
    ['tokenUsage', usage?.totalTokens?.toLocaleString(locale.value)],
  ] as const;
  // Rows with an empty value are left out. A run count of 0 stays, because it has become the text
  // '0' by now.
  return rows.flatMap(([key, value]) =>
    value ? [{ key, label: t(`localCliChat.sessionSummary.${key}`), value }] : [],
  );
}

// ---- Subagents ----

export const orderSubagents = (subagents: readonly ActivityEntry[]): ActivityEntry[] => [
  ...subagents.filter(({ status }) => status === 'running'),
  ...subagents.filter(({ status }) => status !== 'running'),
];

const avatars = [skinIconAssets.subagentChat1, skinIconAssets.subagentChat2, skinIconAssets.subagentChat3];

/** A subagent keeps its picture wherever it is shown. */
export function subagentAvatar(activityId: string): SkinIconAsset {
  let hash = 0;
  for (let place = 0; place < activityId.length; place++) {
    // Math.imul and | 0 keep the hash a signed 32-bit integer at each step. For 'ab' it is 97,
    // then 97 * 31 + 98 = 3105, and 3105 % 3 = 0 picks the first picture.
    hash = (Math.imul(hash, 31) + activityId.charCodeAt(place)) | 0;
  }
  // The hash can be negative, and a negative remainder would find no picture.
  return avatars[Math.abs(hash) % avatars.length]!;
}

export const subagentStatusText = (status: ActivityEntry['status']): string =>
  status === 'running' || status === 'completed'
    ? t(`localCliChat.sessionSummary.subagentSessionStatus.${status}`)
    : statusText(status);

export function subagentDescription(subagent: ActivityEntry): string {
  const { status, description, resultSummary, subagentType, startedAt, lastRunStartedAt, completedAt } = subagent;
  // With completedAt taken away, a subagent that has ended gets a duration only from its
  // durationMs, not from a span between two times. A running one is measured from its start or,
  // without that, from its last run.
  const duration = runDuration({ ...subagent, startedAt: startedAt ?? lastRunStartedAt, completedAt: undefined });
  // The time of the end is preferred; the duration stands in while the subagent runs or when the
  // end gives no text.
  const time = (status !== 'running' && formatTime(completedAt)) || activityDurationText(duration);
  return joined([(description ?? resultSummary ?? subagentType)?.trim(), time]);
}

const subagentTypes = new Map([
  ['claude', 'default'],
  ['general-purpose', 'generalPurpose'],
  ['explore', 'explore'],
  ['plan', 'plan'],
]);

function subagentTypeLabel(type: string | undefined): string {
  if (!type) return t('localCliChat.sessionSummary.activityKind.subagent');
  // ' Explore ' is found as 'explore'; a type that is not in the map is shown as it came.
  const known = subagentTypes.get(type.trim().toLowerCase());
  return known ? t(`localCliChat.sessionSummary.subagentType.${known}`) : type;
}

export const subagentIdentity = (subagent: ActivityEntry, now: number): string =>
  joined([
    subagentTypeLabel(subagent.subagentType),
    subagent.model,
    statusText(subagent.status),
    activityDurationText(runDuration(subagent, now)),
    compactTokenText(subagent.usage?.totalTokens),
  ]);

/** What the answering turn does not tell itself is known of the whole subagent. */
export function subagentTurnFooter(turn: UnifiedTurn, answeredBy: ActivityEntry | undefined, now: number): string {
  const { status, startedAt, completedAt, durationMs, usage } = turn;
  // Each gap is filled on its own, so a turn's own start can be paired with the subagent's end.
  const run = {
    status,
    startedAt: startedAt ?? answeredBy?.startedAt,
    completedAt: completedAt ?? answeredBy?.completedAt,
    durationMs: durationMs ?? answeredBy?.durationMs,
  };
  return joined([
    t(`localCliChat.turnStatus.${status}`),
    compactTokenText(usage?.totalTokens ?? answeredBy?.usage?.totalTokens),
    activityDurationText(runDuration(run, now)),
  ]);
}

type Run = Pick<ActivityEntry, 'startedAt' | 'completedAt' | 'durationMs'> & { readonly status: string };

function runDuration({ status, startedAt, completedAt, durationMs }: Run, now = Date.now()): number | undefined {
  // Running work is measured up to now, whatever durationMs says, and a start that lies in the
  // future gives 0 instead of a negative time.
  if (status === 'running' && isTime(startedAt)) return Math.max(now - timeOf(startedAt), 0);
  // A negative duration is ignored in favour of the span between start and end, which needs both
  // times.
  if (durationMs !== undefined && durationMs >= 0) return durationMs;
  return isTime(startedAt) && isTime(completedAt) ? Math.max(timeOf(completedAt) - timeOf(startedAt), 0) : undefined;
}
