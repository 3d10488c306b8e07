/*
 * Keeps one synchronized member list for each channel that was asked for, and changes it by the
 * user's actions and by news from the hub. A list begins with `refresh`; until then news about its
 * channel has no effect. Adding and removing wait for the service and then change the list here,
 * without reading it again. Views take the lists from `all` or `of`, which follow each change.
 */
import { computed, shallowReactive } from 'vue';
import { answerForAccount } from '#pages/kit/account-scope.ts';
import type { AgentStatusNews, MessageReadNews } from '../connection/hub-news.ts';
import type { ChannelMember } from '../records.ts';
import { createSyncedList, type SyncedList } from '../synced-list.ts';
import { channelApi, type MemberKey } from './channel-api.ts';

/** Who is in the channels of one account, and how far each has read. */
export function createChannelMembers() {
  const lists = shallowReactive(new Map<string, SyncedList<ChannelMember>>());

  function refresh(channelId: string): Promise<void> {
    // A list that is there is refreshed, not replaced. A new one is stored before its answer
    // comes, so that news in between finds it.
    const list = lists.get(channelId) ?? createSyncedList(() => answerForAccount(channelApi.listMembers(channelId)));
    lists.set(channelId, list);
    return list.refresh();
  }

  // Empty also for a channel not read yet; `all` tells the two apart, because it leaves such a
  // channel out.
  const of = (channelId: string): readonly ChannelMember[] => lists.get(channelId)?.entries.value ?? [];

  // The same member may be told twice, by the answer to `add` and by the hub. The second time the
  // array is returned unchanged.
  function include(member: ChannelMember): void {
    lists
      .get(member.channelId)
      ?.apply((members) => (members.some((other) => isSame(other, member)) ? members : [...members, member]));
  }

  function exclude({ channelId, ...member }: MemberKey & Pick<ChannelMember, 'channelId'>): void {
    lists.get(channelId)?.apply((members) => members.filter((other) => !isSame(other, member)));
  }

  // Looks at the id alone, unlike `isSame`, since the news that leads here is not matched by a
  // member type.
  function change(channelId: string, memberId: string, changeOf: (member: ChannelMember) => Partial<ChannelMember>) {
    lists
      .get(channelId)
      ?.apply((members) =>
        members.map((member) => (member.memberId === memberId ? { ...member, ...changeOf(member) } : member)),
      );
  }

  return {
    /** Those that were read. */
    all: computed(() => {
      const read = Array.from(lists).filter(([, { isLoaded }]) => isLoaded.value);
      return new Map(read.map(([channelId, { entries }]) => [channelId, entries.value]));
    }),
    of,
    refresh,
    drop: (channelId: string): void => void lists.delete(channelId),

    async add(channelId: string, memberId: string, memberType: ChannelMember['memberType']): Promise<void> {
      await answerForAccount(channelApi.addMember(channelId, { memberId, memberType }));
      const joinedAt = new Date().toISOString();
      include({ channelId, memberId, memberType, role: 'member', lastReadSeq: 0, joinedAt });
    },
    async remove(channelId: string, memberId: string, memberType: ChannelMember['memberType']): Promise<void> {
      await answerForAccount(channelApi.removeMember(channelId, { memberId, memberType }));
      exclude({ channelId, memberId, memberType });
    },

    noteJoined: ({ channelId, member }: { readonly channelId: string; readonly member: ChannelMember }): void =>
      include({ ...member, channelId }),
    noteLeft: exclude,
    noteAgentStatus({ channelId, agentId, status, statusDisplay }: AgentStatusNews): void {
      change(channelId, agentId, () => ({ agentStatus: status, agentStatusDisplay: statusDisplay }));
    },
    /** Answers how far the member had read before. */
    noteRead({ channelId, memberId, lastReadSeq }: MessageReadNews): number {
      // Must be taken before the change, which overwrites it. An unknown member counts as having
      // read nothing.
      const before = of(channelId).find((member) => member.memberId === memberId)?.lastReadSeq ?? 0;
      // News may come late: after 2, a 1 leaves the member at 2.
      change(channelId, memberId, (member) => ({ lastReadSeq: Math.max(member.lastReadSeq, lastReadSeq) }));
      return before;
    },
  };
}

const isSame = (one: MemberKey, other: MemberKey): boolean =>
  one.memberId === other.memberId && one.memberType === other.memberType;
