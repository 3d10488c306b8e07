/*
 * Answers the calls of an account about its channels: listing, opening, changing, pinning, hiding,
 * members and read marks. Most handlers start with channelOf, which finds the active channel and
 * checks membership, and then change the records in place. News for everybody in the channel goes
 * through tellPeople or the functions of channel-members, while changes to a member's own settings
 * are pushed to that account alone.
 */
import { addMember, openChannel, readUpTo, removeMember } from './channel-members.ts';
import type { HubMethods } from './hubs.ts';
import {
  agentAsMember,
  type Channel,
  channelRecordOf,
  type Member,
  memberOf,
  memberRecordOf,
} from './records/conversations.ts';
import { createDirectChannel, directChannelOf, mainAgentOf, personAsMember } from './records/workspace.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';
import { tellPeople } from './telling.ts';

export const channelRoutes: Routes<AccountCall> = {
  'GET /channel': ({ account }) =>
    account.workspace.channels
      .filter((channel) => channel.status === 'active' && memberOf(channel, account.id)?.own.isHidden === false)
      .map((channel) => channelRecordOf(channel, account.id)),
  'GET /channel/{id}': (call) => channelRecordOf(channelOf(call), call.account.id),
  'POST /channel/start-dm': (call) => openDirectChannel(call, mainAgentOf(call.account.workspace)?.id ?? ''),
  'POST /channel/dm': (call, { targetMemberId }: { targetMemberId: string }) => ({
    channel: openDirectChannel(call, targetMemberId),
  }),
  'PUT /channel/{id}'(call, { name, description }: Partial<Pick<Channel, 'name' | 'description'>>) {
    const channel = channelOf(call);
    // Only null or a missing field keeps the old value; an empty string replaces it.
    channel.name = name ?? channel.name;
    channel.description = description ?? channel.description;
    const changes = { name: channel.name, description: channel.description };
    tellPeople(call.hubs, channel, 'ChannelUpdated', () => ({ channelId: channel.id, channel: changes }));
    return channelRecordOf(channel, call.account.id);
  },

  'POST /channel/{id}/pin'(call) {
    // The settings in own belong to this one member, so pinning changes nothing for the others.
    const { channelId, own } = ownMemberOf(call);
    own.pinnedAt = new Date().toISOString();
    call.hubs.push('messaging', call.account.id, 'ChannelPinned', { channelId, pinnedAt: own.pinnedAt });
  },
  'POST /channel/{id}/unpin'(call) {
    const { channelId, own } = ownMemberOf(call);
    own.pinnedAt = null;
    call.hubs.push('messaging', call.account.id, 'ChannelUnpinned', { channelId });
  },
  'DELETE /channel/{id}'(call) {
    const { channelId, own } = ownMemberOf(call);
    // Hiding keeps the membership and the messages. The channel drops out of the list of this
    // account, and opening the same direct channel again brings it back.
    own.isHidden = true;
    call.hubs.push('messaging', call.account.id, 'ChannelHidden', { channelId });
  },

  'GET /channel/{id}/members': (call) => channelOf(call).members.map(memberRecordOf),
  'POST /channel/{id}/members'(call, { memberId, memberType }: Pick<Member, 'memberId' | 'memberType'>) {
    const { agents, people } = call.account.workspace;
    // Either search gives false when the type does not fit and undefined when the id is unknown,
    // so one check covers both.
    const agent = memberType === 'agent' && agents.find(({ id }) => id === memberId);
    const person = memberType === 'human' && people.find(({ id }) => id === memberId);
    if (!agent && !person) throw new ServiceError(404, 'App:Member:NotFound');
    // The channel is looked up only now, so an unknown member is reported before an unknown
    // channel. Without an agent the check above guarantees a person, which is why the cast holds.
    addMember(call.hubs, channelOf(call), agent ? agentAsMember(agent) : personAsMember(person as typeof call.account));
  },
  'DELETE /channel/{id}/members/{memberId}'(call) {
    const channel = channelOf(call);
    const { memberId = '' } = call.parameters;
    removeMember(call.hubs, channel, memberId);
  },
  'POST /channel/{id}/mark-read': (call) => markRead(call, Infinity),
  'PUT /channel/{id}/read': (call, { seq }: { seq: number }) => markRead(call, seq),
};

/** A page hears what agents do with the messages of those channels that it has joined. */
export const channelHubMethods = (channelsFor: (accountId: string) => readonly Channel[]): HubMethods => ({
  'messaging JoinChannel'({ accountId, groups }, channelId) {
    // Channels that are unknown, or that the account is not a member of, are passed over without
    // an error.
    const channel = channelsFor(accountId).find(({ id }) => id === channelId);
    if (channel && memberOf(channel, accountId)) groups.add(channel.id);
  },
  'messaging LeaveChannel': ({ groups }, channelId) => void groups.delete(String(channelId)),
});

const markRead = (call: AccountCall, seq: number): void => readUpTo(call.hubs, channelOf(call), call.account.id, seq);

/**
 * Finds or creates the direct channel between the account and an agent, so repeated calls lead to
 * the same channel.
 */
function openDirectChannel({ account, hubs }: AccountCall, agentId: string) {
  const { agents, channels } = account.workspace;
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent) throw new ServiceError(404, 'App:Agent:NotFound');
  const known = directChannelOf(account, agentId);
  // Checked before the channel is shown again, so a hidden channel with an archived agent stays
  // hidden.
  if (agent.archiveStatus === 'archived') throw new ServiceError(409, 'App:Agent:Archived');
  if (known) memberOf(known, account.id)!.own.isHidden = false;
  const channel = known ?? createDirectChannel(account, agent);
  // Only a new channel is added and announced; a known one is already in the list.
  if (!known) openChannel(hubs, channels, channel);
  return channelRecordOf(channel, account.id);
}

/** A channel that the account is in. */
export function channelOf({ account, parameters }: AccountCall, wanted = parameters.id ?? null): Channel {
  const channel = account.workspace.channels.find(({ id }) => id === wanted);
  // A missing channel and one that is not active give the same 404; 403 is left for an active
  // channel without this account.
  if (channel?.status !== 'active') throw new ServiceError(404, 'App:Channel:NotFound');
  if (!memberOf(channel, account.id)) throw new ServiceError(403, 'App:Channel:NotMember');
  return channel;
}

/**
 * The assertion holds because channelOf has already thrown if the account is not a member.
 */
const ownMemberOf = (call: AccountCall): Member => memberOf(channelOf(call), call.account.id)!;
