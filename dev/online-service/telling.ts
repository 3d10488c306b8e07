import type { Hubs } from './hubs.ts';
import type { Channel, Member } from './records/conversations.ts';
import type { Workspace } from './records/workspace.ts';

export type Teller = Pick<Hubs, 'push'>;

/** Tells an event to everybody in the workspace. */
export function tellWorkspace(hubs: Teller, { people }: Workspace, event: string, ...values: unknown[]): void {
  for (const { id } of people) hubs.push('messaging', id, event, ...values);
}

export const peopleIn = ({ members }: Channel): Member[] => members.filter(({ memberType }) => memberType === 'human');

/** Tells an event to the people in a channel, whether their pages have joined it or not. */
export function tellPeople(
  hubs: Teller,
  channel: Channel,
  event: string,
  valueFor: (personId: string) => unknown,
): void {
  for (const { memberId } of peopleIn(channel)) hubs.push('messaging', memberId, event, valueFor(memberId));
}
