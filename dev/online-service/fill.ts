/*
 * Fills a workspace with made-up messages, agents and groups in any number. Everything is written
 * straight into the records, without hubs, so nobody is notified. Names, texts and states follow
 * from the position in the loop, so each run gives the same pattern. Groups take in the agents
 * that exist at that time, so fillAgents has to run before fillGroups if its agents are to be
 * members.
 */
import { createAgent } from './records/agents.ts';
import { type Channel, createGroup, type Member } from './records/conversations.ts';
import type { Workspace } from './records/workspace.ts';
import { storeMessage } from './write-message.ts';

const MINUTE = 60_000;
const LINES = [
  'Good morning, everybody.',
  'Has somebody seen the **draft**?',
  'It lies in the folder of the team. I have changed two sentences.',
  'Thank you. I read it at noon.',
  '```ts\nconst answer = 42;\n```',
  '| Day | Who |\n| --- | --- |\n| Monday | Noor |\n| Friday | Writer |',
];
const REPLIES_EVERY = 40;

/** Messages of the past that nobody is told of; every now and then one with a thread. */
export function fillChannel(channel: Channel, count: number): void {
  const writers = channel.members;
  // Members take turns in the order of the list, which must not be empty if there are messages to
  // write.
  const writerOf = (place: number): Member => writers[place % writers.length]!;
  // Messages lie one minute apart, and the last one is a minute old.
  const start = Date.now() - count * MINUTE;
  let root: string | undefined;
  for (let place = 0; place < count; place++) {
    const { memberId: senderId, memberType: senderType, memberName: senderName } = writerOf(place);
    // Message 0 starts a thread and message 1 answers it; 2 to 39 stand alone, then 40 starts the
    // next thread and 41 answers that.
    const isReply = root !== undefined && place % REPLIES_EVERY === 1;
    const message = storeMessage(channel, {
      senderId,
      senderType,
      senderName,
      content: `${LINES[place % LINES.length]} (${place + 1})`,
      creationTime: new Date(start + place * MINUTE).toISOString(),
      threadRootId: isReply ? root : undefined,
    });
    root = place % REPLIES_EVERY === 0 ? message.id : root;
  }
}

/** Agents in every state. */
export function fillAgents({ agents }: Workspace, count: number): void {
  // The states repeat every five agents, so places 3, 8 and 13 are "gone" and carry an error
  // message.
  const states = ['alive', 'standby', 'placed', 'gone', 'spawning'] as const;
  for (let place = 0; place < count; place++)
    agents.push(
      createAgent({
        name: `Helper ${place + 1}`,
        description: place % 3 ? 'Helps where it can' : null,
        defaultAvatarType: (place % 8) + 1,
        vendorType: place % 2 ? 'codex' : 'claude_code',
        placementStatus: states[place % states.length]!,
        errorMessage: states[place % states.length] === 'gone' ? 'The computer was turned off.' : null,
      }),
    );
}

/** Groups with all the agents, and nothing said in them. */
export function fillGroups(workspace: Workspace, count: number): void {
  for (let place = 0; place < count; place++) {
    const group = createGroup(`${workspace.id} ${place}`, workspace.agents, `Group ${place + 1}`);
    // The people are taken from the first channel that is not a direct one. Without such a channel
    // the group has agents only.
    const people = workspace.channels.find(({ type }) => type !== 'dm')?.members ?? [];
    const ofPeople = people.filter(({ memberType }) => memberType === 'human');
    // Each group gets its own copies, including own; shared objects would carry a pin or a read
    // mark from one group into the others.
    group.members.unshift(...ofPeople.map((member) => ({ ...member, channelId: group.id, own: { ...member.own } })));
    workspace.channels.push(group);
  }
}
