// @vitest-environment happy-dom
import { expect, it, test } from 'vitest';
import { useLocale } from '#pages/messages/locale.ts';
import { agentDisplayStatus, agentStatusLabel } from './agent-status.ts';

// Each row gives placement, work, standby time, machine link and the expected status. The
// placement decides first, so a thinking agent that is being killed is still 'stopping', and the
// link matters to 'standby' alone. 'placed' has no case of its own and ends as 'offline'.
test.each([
  ['spawning', 'thinking', '2027-01-01', true, 'waking'],
  ['spawning', undefined, null, true, 'starting'],
  ['standby', undefined, null, false, 'device_offline'],
  ['standby', 'thinking', null, true, 'sleeping'],
  ['alive', 'tool_call', null, false, 'executing'],
  ['alive', 'starting', null, true, 'preparing'],
  ['alive', undefined, null, true, 'online'],
  ['killing', 'thinking', null, true, 'stopping'],
  ['gone', 'thinking', null, true, 'offline'],
  ['placed', undefined, null, true, 'offline'],
] as const)('%s and %s since %s, linked: %s, is %s', (placement, work, standbyAt, isLinked, expected) => {
  expect(agentDisplayStatus(placement, work, standbyAt, isLinked)).toBe(expected);
});

it('says why an agent is not there, as far as it is known', () => {
  useLocale().setLocale('en');
  const labels = [null, '', 'No disk', 'x: wake_failed'].map((reason) => agentStatusLabel('offline', reason));
  // `wake_failed` is found anywhere in the reason, here behind 'x: ', and gives two lines instead
  // of the raw text.
  expect(labels).toEqual(['offline', '', 'No disk', 'Wake failed\nSend a message to retry']);
  expect(agentStatusLabel('online', 'No disk')).toBe('idle');
});
