/*
 * Merges channels and threads into the single ordered list of conversations. Both become entries
 * that share an id and a time of last activity, are dealt into three groups, and the last two
 * groups are sorted by the same comparison before all are joined. The arrays passed in are left as
 * they are.
 */
import type { Channel, ThreadDetail } from '#pages/messaging/records.ts';
import { compareTimes } from '#pages/messaging/service-time.ts';

interface Entry {
  readonly id: string;
  /** When somebody wrote there last; empty for a place without any time. */
  readonly activityAt: string;
}
export interface ChannelEntry extends Entry {
  readonly kind: 'channel';
  readonly channel: Channel;
  readonly pinned: boolean;
}
export interface ThreadEntry extends Entry {
  readonly kind: 'thread';
  readonly thread: ThreadDetail;
}
export type ChannelListEntry = ChannelEntry | ThreadEntry;

/** The main agent's conversation, the pinned ones, and then the others among the threads. */
export function orderChannelList(
  channels: readonly Channel[],
  threads: readonly ThreadDetail[],
  isMainAgentDm: (channel: Channel) => boolean,
): ChannelListEntry[] {
  const main: ChannelEntry[] = [];
  const pinned: ChannelListEntry[] = [];
  // Threads start among the others, since they are never pinned.
  const others: ChannelListEntry[] = threads.map((thread) => ({
    kind: 'thread',
    id: thread.threadId,
    thread,
    activityAt: thread.summary.lastReplyAt ?? thread.rootMessage.creationTime ?? '',
  }));
  for (const channel of channels) {
    const isMain = isMainAgentDm(channel);
    const entry: ChannelEntry = {
      kind: 'channel',
      id: channel.id,
      channel,
      pinned: isMain || channel.isPinned === true,
      activityAt: channel.lastMessage?.creationTime ?? channel.createdAt ?? '',
    };
    // A main conversation goes here first even when it is pinned too, so it appears once.
    (isMain ? main : entry.pinned ? pinned : others).push(entry);
  }
  // The main group keeps the order of the input.
  return [...main, ...pinned.toSorted(byActivity), ...others.toSorted(byActivity)];
}

/**
 * The arguments are swapped to put the newest first. Equal times fall back to ascending ids, so
 * that the order does not depend on the input.
 */
const byActivity = (a: Entry, b: Entry): number =>
  compareTimes(b.activityAt, a.activityAt) || (a.id < b.id ? -1 : Number(a.id > b.id));
