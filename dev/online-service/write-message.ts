import { randomUUID } from 'node:crypto';
import type { Hubs } from './hubs.ts';
import { type Channel, type Message, messageRecordOf, threadSummaryOf } from './records/conversations.ts';
import { peopleIn } from './telling.ts';

export type NewMessage = Omit<Message, 'id' | 'channelId' | 'seq' | 'creationTime'>;

/** Stores a message and tells it, whoever has written it. */
export function writeMessage(hubs: Hubs, channel: Channel, message: NewMessage): Message {
  const written = storeMessage(channel, message);
  tellChannel(hubs, channel, 'ReceiveMessage', messageRecordOf(channel, written));
  if (written.threadRootId) tellReply(hubs, channel, written);
  return written;
}

/** Stores a message that nobody hears of, as in an outage. */
export function storeMessage(channel: Channel, message: NewMessage & { creationTime?: string }): Message {
  const seq = (channel.messages.at(-1)?.seq ?? 0) + 1;
  const creationTime = new Date().toISOString();
  const written: Message = { creationTime, ...message, id: randomUUID(), channelId: channel.id, seq };
  channel.messages.push(written);
  if (written.threadRootId) rootOf(written, channel).threadSummary = threadSummaryOf(channel, written.threadRootId);
  for (const { own } of peopleIn(channel)) own.isHidden = false;
  return written;
}

/** Adds the ids by which the way of a message to its answer is measured. */
export const withTrace = (metadata: string | undefined, trace: Record<string, string | undefined>): string =>
  JSON.stringify({ ...(JSON.parse(metadata ?? '{}') as object), varluneTrace: trace });

/** Takes a message back: its text is gone, its place stays. */
export function recallMessage(hubs: Hubs, channel: Channel, message: Message): void {
  message.recalledAt = new Date().toISOString();
  delete message.content;
  tellChannel(hubs, channel, 'MessageRecalled', { channelId: channel.id, messageId: message.id });
}

function tellReply(hubs: Hubs, channel: Channel, reply: Message): void {
  const { id, threadSummary } = rootOf(reply, channel);
  hubs.tell(id, 'ThreadMessageReceived', messageRecordOf(channel, reply));
  tellChannel(hubs, channel, threadSummary?.replyCount === 1 ? 'ThreadCreated' : 'ThreadUpdated', threadSummary);
}

const tellChannel = (hubs: Hubs, channel: Channel, event: string, news: unknown): void =>
  hubs.tellWidely(
    channel.id,
    peopleIn(channel).map(({ memberId }) => memberId),
    event,
    news,
  );

const rootOf = ({ threadRootId }: Message, { messages }: Channel): Message =>
  messages.find(({ id }) => id === threadRootId)!;
