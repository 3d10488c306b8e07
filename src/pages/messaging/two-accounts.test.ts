/*
 * Runs a service and two signed-in pages in one process and checks that both pages show the ids
 * that the service holds, in the same order. The line is cut twice, for a moment and for a
 * pretended hour, and messages are written to the channel while it is away. Each cut waits until
 * Ann's page has noticed it before anything is written, and each comparison waits until the pages
 * have caught up.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { fillChannel } from '#dev/online-service/fill.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { rootsOf } from '#dev/online-service/records/conversations.ts';
import { refusalReply } from '#dev/online-service/routes.ts';
import { writeMessage } from '#dev/online-service/write-message.ts';
import type { Conversation } from './conversation.ts';
import { openOtherPage, openPage } from './testing/live-page.ts';

const minute = 60_000;
const negotiation = 'POST /api/signalr-hubs/messaging/negotiate';

it('two people of one workspace read the same, after a moment without a line as after an hour with 250 messages', async () => {
  // The hour would end the tokens.
  const service = await startOnlineService({ secure: false, agentsAnswer: false, accessTokenSeconds: 36_000 });
  onTestFinished(() => service.stop());
  const channel = service.shareWorkspace('ann@our.team', 'bob@our.team').channels.find(({ type }) => type !== 'dm')!;
  // The refusal is set before the line is dropped. The other way round a page could negotiate a
  // new line at once, and the messages written next would not be missed.
  const disconnect = (): void => {
    service.faults.set(negotiation, { reply: refusalReply(503, 'App:Busy') });
    service.hubs.drop('messaging');
  };
  const reconnect = (): void => service.faults.clear(negotiation);
  const { session, channels } = await openPage(service, 'ann@our.team');
  const bob = await openOtherPage(service, 'bob@our.team');
  const channelId = channel.id;
  // Read from the service's own records at each call, so a comparison inside `waitFor` follows
  // messages that were added meanwhile. Replies in threads are not among them.
  const there = (): string[] => rootsOf(channel).map(({ id }) => id);
  const idsIn = (conversation: Pick<Conversation, 'messages'>): string[] =>
    conversation.messages.value.map(({ id }) => id);
  const readByAnn = (): string[] => channels.currentMessages.map(({ id }) => id);
  // Needs `bob.openChannel` to have run, as no channel is shown before.
  const readByBob = (): string[] => idsIn(bob.shownChannel.value!);
  // Goes through the draft as a user's message does: `send` takes the text from the draft, and the
  // callback allows it without asking.
  const writeAsBob = async (text: string): Promise<void> => {
    const draft = bob.draftAt({ channelId });
    draft.text.value = text;
    await draft.send(async () => true);
  };

  await channels.fetchChannels();
  await session.connect();
  await Promise.all([channels.openChannel(channelId), bob.openChannel(channelId)]);
  await channels.sendMessage(channelId, 'Good morning');
  await writeAsBob('Hello Ann');
  await vi.waitFor(() => expect([readByAnn(), readByBob()]).toEqual([there(), there()]));
  expect(channels.channels.find(({ id }) => id === channelId)?.lastMessage?.content).toBe('Hello Ann');

  // A moment: what is written meanwhile reaches nobody, and one message arrives while the line returns.
  disconnect();
  await vi.waitFor(() => expect(session.connState.state.value).toBe('reconnecting'));
  fillChannel(channel, 3);
  reconnect();
  await writeAsBob('Are you there?');
  await vi.waitFor(() => expect(session.connState.state.value).toBe('connected'));
  await vi.waitFor(() => expect([readByAnn(), readByBob()]).toEqual([there(), there()]));

  // An hour: Ann begins with the newest messages and finds the rest as she scrolls back.
  disconnect();
  await vi.waitFor(() => expect(session.connState.state.value).toBe('reconnecting'));
  fillChannel(channel, 250);
  // The real function is taken before it is replaced, since the replacement calls it and would
  // otherwise call itself without end.
  const now = Date.now;
  // Only the time of day jumps ahead by 60 minutes. Timers go on in real time, so the test does
  // not wait for the hour.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 60 * minute);
  onTestFinished(() => void vi.restoreAllMocks());
  reconnect();
  await writeAsBob('It was a long hour');
  await vi.waitFor(() => expect(session.connState.state.value).toBe('connected'));
  // After the long gap Ann's page holds just the newest 50, not all that she has missed.
  await vi.waitFor(() => expect(readByAnn()).toEqual(there().slice(-50)));
  // A pushed message has to join at the end although older ones are still missing further up.
  writeMessage(service.hubs, channel, { senderType: 'human', senderId: 'noor', content: 'And I am here too' });
  await vi.waitFor(() => expect(readByAnn().at(-1)).toBe(there().at(-1)));
  // Each call brings older messages, until the service has no more. The comparison after it would
  // show a gap, a double or a wrong order where the pages meet.
  while (channels.currentHasMoreOlder) await channels.loadOlderMessages(channelId);
  expect(readByAnn()).toEqual(there());
  await vi.waitFor(() => expect(readByBob()).toEqual(there()));
});
