/*
 * Changes an agent's records in place and tells the workspace in the same call, so listeners hear
 * of a change once the record holds it. Placement and work status are kept apart, except that an
 * agent that is gone is also set idle. Archiving builds on this: it moves the agent to gone, then
 * clears up its channels and tells the outcome last.
 */
import { randomUUID } from 'node:crypto';
import { removeMember } from './channel-members.ts';
import type { Agent } from './records/agents.ts';
import { type Channel, memberOf } from './records/conversations.ts';
import { newStamp } from './records/ids.ts';
import type { Workspace } from './records/workspace.ts';
import { type Teller, tellPeople, tellWorkspace } from './telling.ts';

export const placementOf = ({ id: agentId, placementStatus, placementConcurrencyStamp }: Agent) => ({
  agentId,
  placementStatus,
  placementConcurrencyStamp,
});

/** Moves an agent and tells it. */
export function placeAgent(
  hubs: Teller,
  workspace: Workspace,
  agent: Agent,
  placementStatus: Agent['placementStatus'],
  errorMessage: string | null = null,
) {
  // Each change is at least 1 ms later than the one before, even within the same millisecond or
  // when the clock steps back, so the times give the order of changes.
  const now = new Date(Math.max(Date.now(), Date.parse(agent.stateChangedAt) + 1)).toISOString();
  const changes = { placementStatus, errorMessage, stateChangedAt: now, placementConcurrencyStamp: newStamp() };
  Object.assign(agent, changes);
  if (placementStatus === 'alive') Object.assign(agent, { lastAliveAt: now, lastActiveAt: now, standbyAt: null });
  if (placementStatus === 'standby') Object.assign(agent, { standbyAt: now, standbyReason: 'idle' });
  // Read only now, so that the event carries what the lines above have just set.
  const { stateChangedAt, standbyAt, standbyReason, lastActiveAt } = agent;
  const placement = { placementStatus, stateChangedAt, errorMessage, standbyAt, standbyReason, lastActiveAt };
  const place = { workspaceId: workspace.id, agentId: agent.id };
  tellWorkspace(hubs, workspace, 'AgentPlacementStatusChanged', { ...place, ...placement });
  if (placementStatus === 'gone') setWork(hubs, workspace, agent, 'idle');
  return placementOf(agent);
}

/** Lets an agent work, or rest, and tells it. */
export function setWork(
  hubs: Teller,
  workspace: Workspace,
  agent: Agent,
  workStatus: Agent['workStatus'],
  channelId: string | null = null,
): void {
  const timestamp = Math.max(Date.now(), agent.workStatusUpdatedAt + 1);
  // The start is kept while the agent goes from one busy status to the next: starting at 5000 and
  // thinking at 5400 both give 5000. Idle clears it.
  const workStatusStartedAt = workStatus === 'idle' ? null : (agent.workStatusStartedAt ?? timestamp);
  const workChannelId = workStatus === 'idle' ? null : channelId;
  Object.assign(agent, { workStatus, workStatusStartedAt, workStatusUpdatedAt: timestamp, workChannelId });
  // The queue fields come from the agent, so a caller that changes them has to do so before
  // calling setWork.
  const change = {
    agentId: agent.id,
    workStatus,
    channelId,
    timestamp,
    queueDepth: agent.workQueueDepth ?? 0,
    nextChannelId: agent.workNextChannelId,
    queuedChannelIds: agent.workQueuedChannelIds,
    maintenance: agent.workMaintenance,
    backgroundTasks: agent.backgroundTasks,
    backgroundTaskSessionId: agent.backgroundTaskSessionId,
  };
  tellWorkspace(hubs, workspace, 'AgentWorkStatusChanged', { agents: [change] });
}

export function archiveAgent(hubs: Teller, workspace: Workspace, agent: Agent): void {
  agent.archiveStatus = 'archived';
  placeAgent(hubs, workspace, agent, 'gone');
  for (const channel of workspace.channels) {
    // A direct conversation is closed as a whole; any other channel goes on without the agent.
    if (channel.type !== 'dm') removeMember(hubs, channel, agent.id);
    else if (memberOf(channel, agent.id)) archiveChannel(hubs, channel);
  }
  const operation = { lifecycleOperationId: randomUUID(), status: 'completed' };
  const place = { workspaceId: workspace.id, agentId: agent.id };
  tellWorkspace(hubs, workspace, 'AgentLifecycleOperationChanged', { ...place, operation });
  tellAgentChange(hubs, workspace, agent, 'archived');
}

function archiveChannel(hubs: Teller, channel: Channel): void {
  channel.status = 'deleted';
  tellPeople(hubs, channel, 'ChannelArchived', () => ({ channelId: channel.id }));
}

export const tellAgentChange = (
  hubs: Teller,
  workspace: Workspace,
  { id: agentId }: Agent,
  changeType: 'created' | 'updated' | 'archived',
): void => tellWorkspace(hubs, workspace, 'AgentChanged', { workspaceId: workspace.id, agentId, changeType });
