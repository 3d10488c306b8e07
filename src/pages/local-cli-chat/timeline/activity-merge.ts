/** What a session has under way, from its stored history and from the running agent. */
import type { ActivityEntry, SessionActivitySummary } from '#shared-types/local-cli-chat/codecs.ts';
import { mergeByKey } from '../merge-by-key.ts';

/**
 * With one side absent the other is returned as it is; with both absent the result is undefined.
 */
export function mergeSessionActivitySummaries(
  stored: SessionActivitySummary | undefined,
  live: SessionActivitySummary | undefined,
): SessionActivitySummary | undefined {
  if (!stored || !live) return stored ?? live;
  return {
    revision: live.revision,
    plan: { ...live.plan, steps: mergeByKey(stored.plan.steps, live.plan.steps, ({ activityId }) => activityId) },
    subagents: mergeActivityEntries(stored.subagents, live.subagents),
    backgroundTasks: mergeActivityEntries(stored.backgroundTasks, live.backgroundTasks),
    skillInvocations: mergeByKey(stored.skillInvocations, live.skillInvocations, keyOf),
    mcpInvocations: mergeByKey(stored.mcpInvocations, live.mcpInvocations, keyOf),
  };
}

const keyOf = ({ capabilityKey }: { capabilityKey: string }): string => capabilityKey;

function mergeActivityEntries(stored: readonly ActivityEntry[], live: readonly ActivityEntry[]): ActivityEntry[] {
  const known = new Map(stored.map((entry) => [entry.activityId, entry]));
  // Entries known to both sides are settled before `mergeByKey` runs, because the choice between
  // them needs run counts and times, not just the key.
  const merged = live.map((entry) => {
    const other = known.get(entry.activityId);
    return other ? mergeActivityEntry(other, entry) : entry;
  });
  return mergeByKey(stored, merged, ({ activityId }) => activityId);
}

/** Whichever has seen more runs; only the running agent knows what can be stopped. */
function mergeActivityEntry(stored: ActivityEntry, live: ActivityEntry): ActivityEntry {
  // A missing count ranks below zero runs. Counts of 3 and 2 give 1, so stored wins; 2 and 2 give
  // 0, and the times decide. With no readable time on either side the difference is NaN, which
  // fails the test below, so live wins.
  const ahead = (stored.runCount ?? -1) - (live.runCount ?? -1) || lastActivityTime(stored) - lastActivityTime(live);
  if (ahead > 0) return { ...stored, stoppable: live.stoppable };
  const { startedAt, completedAt, durationMs, description } = stored;
  // Live is assigned last, so these stored fields only fill in keys that live does not have.
  return Object.assign({ startedAt, completedAt, durationMs, description }, live);
}

function lastActivityTime({ lastRunAt, lastRunStartedAt, completedAt, startedAt }: ActivityEntry): number {
  const times = [lastRunAt, lastRunStartedAt, completedAt, startedAt].map((time) => Date.parse(time ?? ''));
  // Takes the first readable time in the order above, not the latest; -Infinity lets an entry with
  // a time beat one without.
  return times.find((time) => !Number.isNaN(time)) ?? -Infinity;
}
