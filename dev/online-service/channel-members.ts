/*
 * Changes who is in a channel and how far each member has read, and tells the people concerned.
 * Each function alters the channel in place and sends its news through the hubs; calls that would
 * change nothing end early and send nothing.
 */
import {
  type Channel,
  channelRecordOf,
  createMember,
  memberOf,
  memberRecordOf,
  type NewMember,
} from './records/conversations.ts';
import { type Teller, tellPeople } from './telling.ts';

export function addMember(hubs: Teller, channel: Channel, newMember: NewMember): void {
  if (memberOf(channel, newMember.memberId)) return;
  const member = { ...createMember(channel, newMember), joinedAt: new Date().toISOString() };
  channel.members.push(member);
  const news = { channelId: channel.id, member: memberRecordOf(member) };
  tellPeople(hubs, channel, 'MemberJoined', () => news);
  // The newcomer gets the whole channel as that person sees it; agents get no such push.
  if (member.memberType === 'human')
    hubs.push('messaging', member.memberId, 'ChannelCreated', channelRecordOf(channel, member.memberId));
}

export function removeMember(hubs: Teller, channel: Channel, memberId: string): void {
  const member = memberOf(channel, memberId);
  if (!member) return;
  const news = { channelId: channel.id, memberId, memberType: member.memberType };
  // Told before the list is filtered, while the member who leaves is still in the channel.
  tellPeople(hubs, channel, 'MemberLeft', () => news);
  channel.members = channel.members.filter((other) => other !== member);
  if (member.memberType === 'human') hubs.push('messaging', memberId, 'ThreadAccessRevoked', { channelId: channel.id });
}

/** A new conversation, told to the people in it. */
export function openChannel(hubs: Teller, channels: Channel[], channel: Channel): void {
  channels.push(channel);
  tellPeople(hubs, channel, 'ChannelCreated', (personId) => channelRecordOf(channel, personId));
}

/** What has been read is told to everybody; only people's marks show in the channel list. */
export function readUpTo(hubs: Teller, channel: Channel, memberId: string, seq: number): void {
  const member = memberOf(channel, memberId);
  // Caps the mark at the newest message, so Infinity means "everything" and an empty channel gives
  // 0. Marks only move forward: with 7 as the newest, Infinity sets 7, and a later 3 is ignored.
  const lastReadSeq = Math.min(seq, channel.messages.at(-1)?.seq ?? 0);
  if (!member || lastReadSeq <= member.lastReadSeq) return;
  member.lastReadSeq = lastReadSeq;
  tellPeople(hubs, channel, 'MessageRead', () => ({ channelId: channel.id, memberId, lastReadSeq }));
}
