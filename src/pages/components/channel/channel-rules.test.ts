/*
 * Checks the rules behind the channel views without mounting a component: the order of
 * conversations, the words of a preview, and how members are listed, offered and changed. Small
 * builders make records that hold little more than the rules read, and casts cover the rest. The
 * fixtures of the member tests are shared and are not modified.
 */
import { describe, expect, it, vi } from 'vitest';
import type { Channel, ChannelMember, ThreadDetail } from '#pages/messaging/records.ts';
import type { CloudAgent } from '#pages/workspace/records.ts';
import { orderChannelList } from './channel-list.ts';
import {
  applyMembershipChanges,
  buildAgentCandidates,
  buildGroupMemberRows,
  computeMembershipChanges,
} from './group-members.ts';
import { previewWordsOf } from './preview-words.ts';

describe('the list of conversations', () => {
  // The second argument is the time of the last message, not of creation. What is passed in more
  // wins, so an explicit undefined takes the last message away.
  const channel = (id: string, at: string, more: Partial<Channel> = {}): Channel => ({
    id,
    name: id,
    type: 'private',
    createdAt: '2026-01-01T00:00:00Z',
    lastMessage: { id, senderType: 'human', senderId: 'ann', creationTime: at },
    ...more,
  });
  const thread = (threadId: string, lastReplyAt: string): ThreadDetail =>
    ({ threadId, rootMessage: { creationTime: '' }, summary: { lastReplyAt } }) as ThreadDetail;

  it('begins with the main agent, then come the pinned ones, then the others among the threads', () => {
    // The fractions differ in length on purpose: compared as text, .12Z would come after
    // .1234567Z, because Z sorts behind the digit 3. The pins carry pinnedAt values in the
    // opposite order to their activity, which shows that pinnedAt does not count.
    const channels = [
      channel('late', '2026-05-01T10:00:00.12Z'),
      channel('later', '2026-05-01T10:00:00.1234567Z'),
      channel('old pin', '2026-01-01T00:00:00Z', { isPinned: true, pinnedAt: '2026-06-01T00:00:00Z' }),
      channel('new pin', '2026-04-01T00:00:00Z', { isPinned: true, pinnedAt: '2026-02-01T00:00:00Z' }),
      channel('new', '', { lastMessage: undefined }),
      channel('main', '', { type: 'dm', lastMessage: undefined }),
    ];
    const threads = [thread('b', '2026-05-01T10:00:00.12Z'), thread('z', '2026-05-01T10:00:00.12Z')];
    const entries = orderChannelList(channels, threads, ({ id }) => id === 'main');
    // The entries b, late and z share one time and therefore stand by id, threads and channels
    // mixed. The one called new has no message and falls back to its creation in January, which
    // puts it last.
    expect(entries.map(({ id }) => id)).toEqual(['main', 'new pin', 'old pin', 'later', 'b', 'late', 'z', 'new']);
    // The third is the main conversation, which counts as pinned although its record does not say
    // so.
    expect(entries.filter((entry) => entry.kind === 'channel' && entry.pinned)).toHaveLength(3);
  });

  // A picture gives its alternative text, or a general word when it has none. The rule of three
  // dashes leaves no text at all, so the content itself is shown.
  it.each([
    ['See **it** in `a_b.ts`', 'See it in a_b.ts'],
    ['![A cat](/api/app/attachment/0b0d5a4e-1111-4222-8333-123456789abc/content)', 'A cat'],
    ['![](/api/app/attachment/0b0d5a4e-1111-4222-8333-123456789abc/content)', 'Attachment'],
    ['---', '---'],
  ])('shows %j as words', (content, words) => expect(previewWordsOf(content)).toBe(words));
});

describe('the members of a group', () => {
  const member = (memberId: string, memberType: 'human' | 'agent', role = 'member', memberName?: string) =>
    ({ memberId, memberType, role, memberName }) as ChannelMember;
  const agent = (id: string, more: Partial<CloudAgent> = {}) => ({ id, name: id, ...more }) as CloudAgent;
  // The member gone has no agent record, so its name can come from the membership alone.
  // Conversely, idle is an agent that has not joined.
  const members = [
    member('writer', 'agent'),
    member('gone', 'agent', 'member', 'Gone'),
    member('lead', 'agent', 'admin'),
    member('bob', 'human', 'member', 'Bob'),
    member('ann', 'human', 'owner'),
  ];
  const agents = [agent('writer'), agent('lead', { isMain: true, placementStatus: 'standby' }), agent('idle')];

  it('are shown with what they are known by, and whom the group needs stands first', () => {
    // Machine 2 was linked 0.01 seconds after machine 1, which a comparison as text would turn
    // round. Machine 3 is the latest of all but inactive, so it must not be picked.
    const machine = { ownerUserId: 'ann', isActive: true, os: 'linux', status: 'online' };
    const machines = [
      { ...machine, machineId: '1', machineName: 'old', associatedAt: '2026-05-01T10:00:00.5Z' },
      { ...machine, machineId: '2', machineName: 'newest', associatedAt: '2026-05-01T10:00:00.51Z' },
      { ...machine, machineId: '3', machineName: 'off', associatedAt: '2026-06-01T10:00:00Z', isActive: false },
    ];
    const rows = buildGroupMemberRows(members, agents, machines, {
      currentUserId: 'ann',
      currentUserName: 'Ann',
      humanDescription: 'owner',
      unknownHumanName: '?',
      unknownAgentName: '?',
    });
    // Neither standby nor a missing status is among the shown ones, so both appear as placed. Ann
    // owns the group and is the current user, hence the machine in her row alone.
    expect(rows.map(({ name, isFixed, status, machineName }) => [name, isFixed, status, machineName])).toEqual([
      ['Ann', true, 'alive', 'newest'],
      ['Bob', false, 'alive', undefined],
      ['lead', true, 'placed', undefined],
      ['Gone', false, 'placed', undefined],
      ['writer', false, 'placed', undefined],
    ]);
  });

  it('can be chosen from all active agents and those that are members already', () => {
    // The archived agent is no member and drops out, while gone stays on offer because it has
    // joined.
    const candidates = buildAgentCandidates([...agents, agent('old', { archiveStatus: 'archived' })], members, '?');
    expect(candidates.agents.map(({ id }) => id)).toEqual(['lead', 'gone', 'writer', 'idle']);
    expect([candidates.baselineSelectedIds, candidates.fixedAgentIds]).toEqual([['writer', 'gone', 'lead'], ['lead']]);
  });

  it('change as far as the user has touched them, and up to the first failure', async () => {
    // Here c is new and named twice but added once, and a is taken out. Nothing happens to b,
    // which ended where it began, to lead, which is fixed, or to d, which was staged but not
    // touched.
    const changes = computeMembershipChanges(
      ['a', 'b', 'lead'],
      ['b', 'c', 'd'],
      ['c', 'a', 'b', 'lead', 'c'],
      ['lead'],
    );
    expect(changes).toEqual({ toAdd: ['c'], toRemove: ['a'] });
    const made: string[] = [];
    const add = async (id: string) => {
      if (id === 'broken') throw new Error('refused');
      made.push(id);
    };
    // The refresh fails as well, and that must not turn the answer false into a rejection.
    const [remove, refresh] = [vi.fn(), vi.fn(async () => Promise.reject(new Error('no line')))];
    const ports = { add, remove, refresh };
    // The first addition stands, the second throws, and so neither the third nor the removal is
    // tried.
    expect(await applyMembershipChanges({ toAdd: ['one', 'broken', 'two'], toRemove: ['a'] }, ports)).toBe(false);
    expect([made, remove.mock.calls, refresh.mock.calls.length]).toEqual([['one'], [], 1]);
  });
});
