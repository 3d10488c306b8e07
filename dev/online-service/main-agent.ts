import { isChinese } from '../models/team.ts';
import { archiveAgent, tellAgentChange } from './agent-placement.ts';
import { openChannel } from './channel-members.ts';
import type { Hubs } from './hubs.ts';
import { createAgent } from './records/agents.ts';
import { agentAsMember, type Channel, channelRecordOf, createChannel, type Message } from './records/conversations.ts';
import { personAsMember, type Workspace } from './records/workspace.ts';
import { tellPeople } from './telling.ts';

interface Command {
  type: string;
  groupId?: string;
  agentId?: string;
}

const WORDS = {
  en: {
    done: 'That is done.',
    unknown: 'I do not find it any more.',
    purpose: 'With pleasure. What is the team for?',
    proposal: (purpose: string) =>
      `For “${purpose}” I propose **Planner**, who keeps the list, and **Writer**, who writes. Shall I create the team?`,
    created: (name: string) => `The team “${name}” is ready.`,
  },
  zh: {
    done: '已完成。',
    unknown: '已经找不到了。',
    purpose: '好的。这个团队的目标是什么？',
    proposal: (purpose: string) =>
      `针对“${purpose}”，我建议由 **Planner** 管理清单、**Writer** 负责写作。要创建这个团队吗？`,
    created: (name: string) => `团队“${name}”已创建。`,
  },
};
const CREATE_REQUEST = /help me create a team|创建(一个)?团队/i;
const APPROVAL = /^\W*(yes|ok|sure|go|create|approve|please|好|可以|同意|是|创建)/i;

/** What only the main agent does: it makes groups, and deletes groups and agents. Answers what it says, if it was meant. */
export function doDuty(hubs: Hubs, workspace: Workspace, channel: Channel, message: Message): string | undefined {
  const { content = '', metadata = '{}' } = message;
  const { varluneCommand: command } = JSON.parse(metadata) as { varluneCommand?: Command };
  const words = isChinese(content) ? WORDS.zh : WORDS.en;
  if (command) return carryOut(hubs, workspace, command) ? words.done : words.unknown;
  if (CREATE_REQUEST.test(content)) return words.purpose;

  const before = channel.messages.filter(({ seq }) => seq < message.seq).slice(-2);
  const [purpose, said] = before.map((other) => other.content ?? '');
  if (before.at(-1)?.senderType !== 'agent' || said === undefined || purpose === undefined) return undefined;
  if ([WORDS.en.purpose, WORDS.zh.purpose].includes(said)) return words.proposal(content);
  const isProposal = [WORDS.en.proposal(purpose), WORDS.zh.proposal(purpose)].includes(said);
  if (!isProposal || !APPROVAL.test(content)) return undefined;
  createTeam(hubs, workspace, message.senderId, purpose);
  return words.created(purpose);
}

function carryOut(hubs: Hubs, workspace: Workspace, { type, groupId, agentId }: Command): boolean {
  const group = workspace.channels.find(({ id, status }) => id === groupId && status === 'active');
  const agent = workspace.agents.find(({ id, archiveStatus }) => id === agentId && archiveStatus === 'active');
  if (type === 'delete_group' && group && group.type !== 'dm') deleteGroup(hubs, group);
  else if (type === 'delete_agent' && agent && !agent.isMain) archiveAgent(hubs, workspace, agent);
  else return false;
  return true;
}

export function deleteGroup(hubs: Hubs, group: Channel): void {
  group.status = 'deleted';
  tellPeople(hubs, group, 'GroupDeleted', () => ({ groupId: group.id }));
}

export function recoverGroup(hubs: Hubs, group: Channel): void {
  group.status = 'active';
  const newsFor = (personId: string) => ({ groupId: group.id, channel: channelRecordOf(group, personId) });
  tellPeople(hubs, group, 'GroupRecovered', newsFor);
}

function createTeam(hubs: Hubs, workspace: Workspace, ownerId: string, purpose: string): void {
  const team = ['Planner', 'Writer'].map((name) => {
    const known = workspace.agents.find((agent) => agent.name === name && agent.archiveStatus === 'active');
    if (known) return known;
    const agent = createAgent({ name, placementStatus: 'alive', sourceChannelName: purpose });
    workspace.agents.push(agent);
    tellAgentChange(hubs, workspace, agent, 'created');
    return agent;
  });
  const members = [...workspace.agents.filter(({ isMain }) => isMain), ...team].map(agentAsMember);
  const owner = workspace.people.filter(({ id }) => id === ownerId).map(personAsMember);
  const group = createChannel({ name: purpose.slice(0, 50), type: 'private' }, [
    ...owner.map((person) => ({ ...person, role: 'owner' as const })),
    ...members,
  ]);
  openChannel(hubs, workspace.channels, group);
}
