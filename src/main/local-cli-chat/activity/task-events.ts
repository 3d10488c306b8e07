/** What Claude Code tells about a task while it runs. */
import { type JsonObject, objectIn } from '../../kit/json.ts';
import { countIn } from '../adapters/native-values.ts';
import { type ActivityRecord, hasEnded, startOf } from './activity-records.ts';
import {
  DESCRIPTION,
  endStatusIn,
  millisecondsBetween,
  nativeTimestamp,
  nativeTokenUsage,
  normalizeActivityText,
  SHORT,
  TITLE,
} from './activity-values.ts';

/**
 * The caller has to add the three fields left out here, as this code does not derive them.
 */
type Task = Omit<ActivityRecord, 'activityId' | 'ordinal' | 'nativeTaskId'>;

/**
 * Merges one event into what was known of the task and returns the result without storing it. With
 * no previous record, the event and the fallbacks must supply everything.
 */
export function taskOf(
  raw: JsonObject,
  previous: ActivityRecord | undefined,
  ownKind: ActivityRecord['kind'],
  isLive: boolean,
): Task {
  // Some values may come inside a patch; those at the top level of the event win.
  const patch = objectIn(raw.patch);
  const kind = previous?.kind ?? ownKind;
  // An end is final: a late event saying "running" cannot reopen a completed task. Otherwise an
  // event without an end status keeps the previous status, or starts at running.
  const status =
    previous && hasEnded(previous)
      ? previous.status
      : (endStatusIn(raw.status ?? patch.status) ?? previous?.status ?? 'running');
  const at = nativeTimestamp(raw);
  // Stays undefined while the task runs, so no completion time or computed duration arises from a
  // mere progress event.
  const endedAt = status === 'running' ? undefined : at;
  const description = raw.description ?? patch.description;
  const title = normalizeActivityText(description, TITLE);
  const subagentType = normalizeActivityText(raw.subagent_type ?? raw.subagentType, SHORT);
  const usage = objectIn(raw.usage);
  // Progress tells what the task is at, not what it is.
  const keepsTitle = kind === 'subagent' || raw.subtype === 'task_progress';
  // Only an explicit false means foreground; a missing flag counts as background. The mode of a
  // known task wins over both.
  const isForeground = kind === 'subagent' && (raw.is_backgrounded ?? raw.isBackgrounded) === false;
  return {
    kind,
    title:
      (keepsTitle ? (previous?.title ?? title) : (title ?? previous?.title)) ??
      (kind === 'subagent' ? (subagentType ?? 'Subagent') : 'Background task'),
    status,
    stoppable: status === 'running' && isLive,
    mode: previous?.mode ?? (isForeground ? 'foreground' : 'background'),
    description: previous?.description ?? normalizeActivityText(description, DESCRIPTION),
    subagentType: previous?.subagentType ?? subagentType,
    model: previous?.model,
    taskType: previous?.taskType ?? normalizeActivityText(raw.task_type ?? raw.taskType, SHORT),
    toolName: normalizeActivityText(raw.last_tool_name ?? raw.tool_name, SHORT) ?? previous?.toolName,
    startedAt: previous?.startedAt ?? startOf(status, at),
    completedAt: endedAt ?? previous?.completedAt,
    durationMs:
      countIn(usage.duration_ms ?? usage.durationMs) ??
      previous?.durationMs ??
      millisecondsBetween(previous?.startedAt, endedAt),
    resultSummary: normalizeActivityText(raw.summary, DESCRIPTION),
    usage: nativeTokenUsage(usage) ?? previous?.usage,
    nativeAgentId: previous?.nativeAgentId,
    childTranscriptAvailable: previous?.childTranscriptAvailable,
  };
}
