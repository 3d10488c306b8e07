import type { Channel } from '../records.ts';
import { compareTimes } from '../service-time.ts';

/** Pinned ones first, then those in which somebody has written; the newest at the top. */
export const inOrder = (channels: readonly Channel[]): readonly Channel[] =>
  channels.toSorted(
    (a, b) =>
      Number(b.isPinned ?? false) - Number(a.isPinned ?? false) ||
      (a.isPinned
        ? compareTimes(b.pinnedAt, a.pinnedAt)
        : compareTimes(b.lastMessage?.creationTime, a.lastMessage?.creationTime) ||
          (a.lastMessage ? 0 : compareTimes(b.createdAt, a.createdAt))),
  );
