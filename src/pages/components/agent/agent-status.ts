/*
 * Turns an agent's placement, work and machine link into the one status a user sees, and that
 * status into words. `agentDisplayStatus` picks the status and `agentStatusLabel` finds its text,
 * where the reason of a failure can replace the plain word for an offline agent. `indicatorOf`
 * hands on the raw fields instead of a finished status, and adds the tooltip for work in the
 * background.
 */
import { translate, type MessageKey } from '#pages/messages/locale.ts';
import type { CloudAgent, Placement, WorkStatus } from '#pages/workspace/records.ts';
import { taskTypeText } from './task-type.ts';

export type AgentDisplayStatus =
  | 'online'
  | 'thinking'
  | 'executing'
  | 'preparing'
  | 'starting'
  | 'stopping'
  | 'sleeping'
  | 'waking'
  | 'offline'
  | 'device_offline';

const labels: Readonly<Record<AgentDisplayStatus, MessageKey>> = {
  online: 'agent.workStatus.idle',
  thinking: 'agent.workStatus.thinking',
  executing: 'agent.workStatus.toolCall',
  preparing: 'agent.workStatus.starting',
  starting: 'agent.placementStatus.spawning',
  stopping: 'agent.placementStatus.killing',
  sleeping: 'agent.displayStatus.sleeping',
  waking: 'agent.displayStatus.waking',
  offline: 'agent.placementStatus.gone',
  device_offline: 'agent.displayStatus.deviceOffline',
};

/** What a user sees of where an agent is and what it does. */
export function agentDisplayStatus(
  placement: Placement['placementStatus'],
  work?: WorkStatus['workStatus'] | null,
  standbyAt?: string | null,
  isMachineLinked = true,
): AgentDisplayStatus {
  switch (placement) {
    case 'spawning':
      // A standby time marks the start as a return from standby. Null and undefined both mean that
      // there was none.
      return standbyAt == null ? 'starting' : 'waking';
    case 'standby':
      return isMachineLinked ? 'sleeping' : 'device_offline';
    case 'killing':
      return 'stopping';
    case 'alive':
      // Work that is missing or has no entry here falls back to 'online', which is labelled as
      // idle.
      return (
        ({ starting: 'preparing', thinking: 'thinking', tool_call: 'executing' } as const)[work as string] ?? 'online'
      );
    default:
      return 'offline';
  }
}

export function agentStatusLabel(status: AgentDisplayStatus, errorMessage?: string | null): string {
  // The reason counts for an offline agent alone. An empty one is not null and is returned as it
  // is.
  if (status !== 'offline' || errorMessage == null) return translate(labels[status]);
  if (!errorMessage.includes('wake_failed')) return errorMessage;
  return `${translate('agent.goneReason.wakeFailed')}\n${translate('agent.goneReason.wakeFailedRetryHint')}`;
}

/** An agent as `AgentStatusIndicator` shows it, with its work in the background. */
export const indicatorOf = (agent: CloudAgent, daemonConnected: boolean) => ({
  status: agent.placementStatus,
  workStatus: agent.workStatus,
  standbyAt: agent.standbyAt,
  errorMessage: agent.errorMessage,
  daemonConnected,
  backgroundTaskCount: agent.backgroundTasks?.length,
  backgroundTaskTooltip: backgroundTaskTooltip(agent),
});

/** Names the one task in the background, or counts them. */
export function backgroundTaskTooltip({ backgroundTasks = [] }: WorkStatus): string {
  const [task] = backgroundTasks;
  // No list and an empty list both end here, with an empty tooltip.
  if (!task) return '';
  const { length: count } = backgroundTasks;
  if (count > 1) return translate('agent.backgroundTask.multiple', { count });
  return translate('agent.backgroundTask.single', { type: taskTypeText(task.taskType), desc: task.description });
}
