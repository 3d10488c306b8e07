import type { Account, Device } from './account.ts';
import { type Agent, createAgents } from './agents.ts';
import type { AuditEvent } from './audit.ts';
import {
  agentAsMember,
  type Channel,
  createChannel,
  createGroup,
  memberOf,
  type NewMember,
  type Upload,
} from './conversations.ts';
import { newStamp, stableId } from './ids.ts';
import type { Memory } from './memories.ts';

/** What the people of a workspace have together. The first of them owns it. */
export interface Workspace {
  id: string;
  name: string;
  status: 'active' | 'archived';
  concurrencyStamp: string;
  creationTime: string;
  people: Account[];
  channels: Channel[];
  agents: Agent[];
  auditLog: AuditEvent[];
  memories: Memory[];
  uploads: Upload[];
}

/** Its ids are the same in every run. */
export function createWorkspace(key: string): Workspace {
  const id = stableId('workspace', key);
  const agents = createAgents(id);
  return {
    id,
    name: 'My workspace',
    status: 'active',
    concurrencyStamp: newStamp(),
    creationTime: new Date().toISOString(),
    people: [],
    channels: [createGroup(id, agents)],
    agents,
    auditLog: [],
    memories: [],
    uploads: [],
  };
}

export const createDirectChannel = (account: Account, agent: Agent): Channel =>
  createChannel({ id: stableId('direct', account.id, agent.id), name: agent.name, type: 'dm' }, [
    { ...personAsMember(account), role: 'owner' },
    agentAsMember(agent),
  ]);

/** The conversation of this account with an agent. */
export const directChannelOf = ({ id, workspace }: Account, agentId: string): Channel | undefined =>
  workspace.channels.find(
    (channel) =>
      channel.type === 'dm' && channel.status === 'active' && memberOf(channel, id) && memberOf(channel, agentId),
  );

export const mainAgentOf = ({ agents }: Workspace): Agent | undefined =>
  agents.find(({ isMain, archiveStatus }) => isMain && archiveStatus === 'active');

export const machinesOf = ({ people }: Workspace): Device[] => people.flatMap(({ devices }) => devices);

/** What this account sees of its workspace. */
export function workspaceRecordOf({ id: accountId, workspace }: Account) {
  const { id, name, status, concurrencyStamp, creationTime, people } = workspace;
  return {
    id,
    name,
    status,
    currentUserRole: people[0]?.id === accountId ? 'owner' : 'member',
    concurrencyStamp,
    creationTime,
    memberCount: people.length,
    mainAgentId: mainAgentOf(workspace)?.id,
  };
}

export const personAsMember = ({ id, profile }: Account): NewMember => ({
  memberId: id,
  memberType: 'human',
  memberName: profile.displayName,
});
