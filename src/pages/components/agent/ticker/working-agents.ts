import type { CloudAgent } from '#pages/workspace/records.ts';

/** Beside the agents of the service an entry for a message that nobody is seen to work on yet. */
export interface TickerAgent {
  readonly id: string;
  readonly name: string;
  readonly workStatus: 'starting' | 'thinking' | 'tool_call' | 'background_task' | 'waiting' | 'responding';
  /** In milliseconds, like the next one. */
  readonly workStatusStartedAt?: number;
  readonly workStatusUpdatedAt?: number;
  readonly backgroundTaskCount?: number;
}

export type WorkingAgent = Pick<CloudAgent, 'id' | 'name'> & Partial<CloudAgent>;

/** Those that are busy in the conversation, then those that it waits for. */
export function selectWorkingAgents(
  agents: readonly WorkingAgent[],
  agentIds: readonly string[],
  channelId: string,
): TickerAgent[] {
  const members = agentIds.flatMap((id) => agents.find((agent) => agent.id === id) ?? []);
  const entries = members.flatMap((agent) => entryOf(agent, channelId) ?? []);
  return [
    ...entries.filter(({ workStatus }) => workStatus !== 'waiting'),
    ...entries.filter(({ workStatus }) => workStatus === 'waiting'),
  ];
}

function entryOf(agent: WorkingAgent, channelId: string): TickerAgent | undefined {
  const { id, name, placementStatus = 'alive', workStatus = 'idle', backgroundTasks = [] } = agent;
  const entry = {
    id,
    name,
    workStatusUpdatedAt: agent.workStatusUpdatedAt,
    backgroundTaskCount: backgroundTasks.length,
  };
  const isHere = !agent.workChannelId || agent.workChannelId === channelId;
  const works = workStatus !== 'idle' || backgroundTasks.length > 0;
  if (placementStatus === 'alive' && works && isHere && !agent.workMaintenance)
    return {
      ...entry,
      workStatus: workStatus === 'idle' ? 'background_task' : workStatus,
      workStatusStartedAt: agent.workStatusStartedAt ?? undefined,
    };
  const canWait = placementStatus === 'alive' || placementStatus === 'spawning';
  return canWait && isQueued(agent, channelId) ? { ...entry, workStatus: 'waiting' } : undefined;
}

const isQueued = ({ workQueueDepth, workQueuedChannelIds, workNextChannelId }: WorkingAgent, channelId: string) =>
  (workQueueDepth ?? 0) > 0 &&
  (workQueuedChannelIds?.length ? workQueuedChannelIds.includes(channelId) : workNextChannelId === channelId);

/** What a stop would end in this conversation, and nothing of another one. */
export const canBeStopped = (agent: WorkingAgent, channelId: string): boolean =>
  agent.placementStatus === 'alive' &&
  (((agent.workStatus === 'thinking' || agent.workStatus === 'tool_call') &&
    (!agent.workChannelId || agent.workChannelId === channelId)) ||
    isQueued(agent, channelId));
