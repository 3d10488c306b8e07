import { randomUUID } from 'node:crypto';
import type { Attachment, Channel, Message, Upload } from './records/conversations.ts';
import { messageRecordOf, repliesTo, rootsOf } from './records/conversations.ts';
import { channelOf } from './channel-routes.ts';
import type { HubMethods } from './hubs.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';
import { withTrace, writeMessage } from './write-message.ts';

const PAGE_SIZE = 50;

interface NewMessage extends Pick<Message, 'content' | 'clientRequestId' | 'metadata'> {
  attachmentIds?: string[];
  mentionedUserIds?: string[];
}

export const messageRoutes: Routes<AccountCall> = {
  'GET /message'(call) {
    const channel = channelOf(call, call.query.get('channelId'));
    return pageOf(channel, rootsOf(channel), call.query);
  },
  'POST /message': (call, message: NewMessage) => post(call, channelOf(call, call.query.get('channelId')), message),

  'GET /thread'({ account, query }) {
    const threads = account.workspace.channels
      .filter(({ status, members }) => status === 'active' && members.some(({ memberId }) => memberId === account.id))
      .flatMap((channel) =>
        rootsOf(channel)
          .filter(({ id, threadSummary }) => threadSummary && !channel.archivedThreads.has(id))
          .map((root) => threadOf(channel, root)),
      )
      .sort((one, other) => (other.summary.lastReplyAt ?? '').localeCompare(one.summary.lastReplyAt ?? ''));
    const start = Number(query.get('skipCount') ?? 0);
    return { items: threads.slice(start, start + Number(query.get('maxResultCount') ?? PAGE_SIZE)) };
  },
  'GET /thread/{id}': (call) => threadOf(...rootOf(call)),
  'POST /thread/{id}/archive'(call) {
    const [channel, root] = rootOf(call);
    channel.archivedThreads.add(root.id);
  },
  'GET /thread/{id}/replies'(call) {
    const [channel, root] = rootOf(call);
    return pageOf(channel, repliesTo(channel, root.id), call.query);
  },
  'POST /thread/{id}/replies'(call, message: NewMessage) {
    const [channel, root] = rootOf(call);
    return post(call, channel, message, root.id);
  },
};

export const threadHubMethods = (channelsFor: (accountId: string) => readonly Channel[]): HubMethods => ({
  'messaging JoinThread'({ accountId, groups }, threadId) {
    const isKnown = channelsFor(accountId).some((channel) => rootsOf(channel).some(({ id }) => id === threadId));
    if (!isKnown) return { joined: false, errorCode: 'App:Thread:RootNotFound' };
    groups.add(String(threadId));
    return { joined: true, threadId };
  },
  'messaging LeaveThread': ({ groups }, threadId) => void groups.delete(String(threadId)),
});

function post(call: AccountCall, channel: Channel, message: NewMessage, threadRootId?: string) {
  const { account, hubs, agentTurns } = call;
  const { content, clientRequestId, metadata, attachmentIds = [], mentionedUserIds = [] } = message;
  const known = channel.messages.find((other) => clientRequestId && other.clientRequestId === clientRequestId);
  if (known && threadRootId && known.content !== content) throw new ServiceError(409, 'App:Thread:IdempotencyConflict');
  if (known) return messageRecordOf(channel, known);

  const written = writeMessage(hubs, channel, {
    senderType: 'human',
    senderId: account.id,
    senderName: account.profile.displayName,
    content,
    clientRequestId,
    metadata: withTrace(metadata, { traceId: randomUUID() }),
    threadRootId,
    attachments: attachmentIds.map((id) => attachmentOf(call, id)),
    mentions: mentionedUserIds.map((mentionedId) => ({ mentionedId })),
  });
  agentTurns.take(account.workspace, channel, written);
  return messageRecordOf(channel, written);
}

function attachmentOf({ account }: AccountCall, id: string): Attachment {
  const upload = account.workspace.uploads.find(({ attachmentId }) => attachmentId === id);
  if (!upload) throw new ServiceError(404, 'App:Attachment:NotFound');
  return withoutContent(upload);
}

const withoutContent = ({ content: _, ...attachment }: Upload): Attachment => attachment;

/** After a number the messages that follow next, otherwise the newest ones. */
function pageOf(channel: Channel, all: readonly Message[], query: URLSearchParams) {
  if (query.has('afterSeq') && query.has('beforeSeq')) throw new ServiceError(400, 'App:Messaging:InvalidCursorParams');
  const limit = Number(query.get('limit') ?? PAGE_SIZE);
  const after = Number(query.get('afterSeq') ?? -Infinity);
  const before = Number(query.get('beforeSeq') ?? Infinity);
  const asked = all.filter(({ seq }) => seq > after && seq < before);
  const items = query.has('afterSeq') ? asked.slice(0, limit) : asked.slice(-limit);
  return {
    items: items.map((message) => messageRecordOf(channel, message)),
    hasMore: items.length > 0 && items[0] !== all[0],
  };
}

function rootOf({ account, parameters }: AccountCall): [channel: Channel, root: Message] {
  for (const channel of account.workspace.channels) {
    const message = channel.messages.find(({ id }) => id === parameters.id);
    if (!message || channel.status !== 'active') continue;
    if (!channel.members.some(({ memberId }) => memberId === account.id))
      throw new ServiceError(403, 'App:Channel:NotMember');
    // What was answered before it was recalled keeps its thread.
    const isRoot = !message.threadRootId && (!message.recalledAt || message.threadSummary);
    if (!isRoot) throw new ServiceError(400, 'App:Thread:InvalidRoot');
    if (message.senderType === 'system') throw new ServiceError(400, 'App:Thread:RootNotSupported');
    return [channel, message];
  }
  throw new ServiceError(404, 'App:Thread:RootNotFound');
}

const threadOf = (channel: Channel, root: Message) => ({
  threadId: root.id,
  channelId: channel.id,
  channelName: channel.name,
  rootMessage: messageRecordOf(channel, root),
  summary: root.threadSummary ?? { threadId: root.id, channelId: channel.id, replyCount: 0, lastReplyAt: undefined },
});
