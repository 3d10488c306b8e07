/*
 * Plays a person in the groups of a workspace. Every 15 seconds a look marks all active groups as
 * read, and every twelfth look, so about every three minutes, also writes a line in the first
 * group. Each look sets the timer for the next one.
 */
import { systemClock } from '#app-shared/base/clock.ts';
import { readUpTo } from './channel-members.ts';
import type { Hubs } from './hubs.ts';
import type { Account } from './records/account.ts';
import { writeMessage } from './write-message.ts';

const READ_MS = 15_000;
const READS_BEFORE_WORDS = 12;
const LINES = [
  'Does anybody know where the pictures are?',
  'Found them, thank you.',
  'I am away for lunch.',
  'The page looks good on my phone.',
  'Shall we meet at four?',
];

/** Somebody who reads along in the groups and now and then says something. The answer sends him home. */
export function sitDown(hubs: Hubs, { id, profile, workspace }: Account): () => void {
  let reads = 0;
  const look = (): void => {
    reads += 1;
    const groups = workspace.channels.filter(({ type, status }) => type !== 'dm' && status === 'active');
    for (const group of groups) readUpTo(hubs, group, id, Infinity);
    const [group] = groups;
    if (group && reads % READS_BEFORE_WORDS === 0) {
      // Look 12 gives the first line, look 24 the second, and look 72 starts over with the first.
      const content = LINES[(reads / READS_BEFORE_WORDS - 1) % LINES.length]!;
      writeMessage(hubs, group, { senderType: 'human', senderId: id, senderName: profile.displayName, content });
    }
    cancel = systemClock.after(READ_MS, look);
  };
  let cancel = systemClock.after(READ_MS, look);
  // Calls whatever cancel holds at that moment, since each look replaces it; returning cancel
  // itself would only stop the first timer.
  return () => cancel();
}
