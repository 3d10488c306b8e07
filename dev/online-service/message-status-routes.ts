import { randomUUID } from 'node:crypto';
import { channelOf } from './channel-routes.ts';
import { createDelivery, moveDelivery } from './message-progress.ts';
import type { Channel, Member, Message, ProcessingItem } from './records/conversations.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

const RESOLVED = {
  assume_delivered: { status: 'delivered', resolution: 'assumed', evidence: 'unknown', retryAvailable: false },
  terminate: { status: 'terminated', reason: 'user_terminated', retryAvailable: false },
} as const;

export const messageStatusRoutes: Routes<AccountCall> = {
  'GET /message/{id}/read-status'(call) {
    const [{ members }, { senderId, seq }] = messageOf(call);
    const others = members.filter(({ memberId }) => memberId !== senderId);
    const recordOf = ({ memberId, memberType, memberName }: Member) => ({
      memberId,
      memberType,
      displayName: memberName,
    });
    const readers = others.filter(({ lastReadSeq }) => lastReadSeq >= seq);
    const unreadMembers = others.filter(({ lastReadSeq }) => lastReadSeq < seq).map(recordOf);
    return { readCount: readers.length, readMembers: readers.map(recordOf), unreadMembers };
  },
  'GET /message/message-processing-status/{id}'(call) {
    const [channel, { id }] = messageOf(call);
    const items = channel.processing.get(id) ?? [];
    return { totalRecipients: items.length, items };
  },
  'GET /message/message-processing-summaries/{id}'(call) {
    const { processing } = channelOf(call);
    const asked = call.query.getAll('messageIds').filter((id) => processing.has(id));
    return Object.fromEntries(asked.map((id) => [id, summaryOf(processing.get(id)!)]));
  },

  'GET /messages/{id}/target-deliveries'(call) {
    const [channel, { id }] = messageOf(call);
    return channel.deliveries.get(id) ?? [];
  },
  'POST /messages/{id}/target-deliveries/{agentId}/resolve'(call, order: Resolution) {
    const [channel, message] = messageOf(call);
    const deliveries = channel.deliveries.get(message.id) ?? [];
    const original = deliveries.find(({ targetReceiptId }) => targetReceiptId === order.targetReceiptId);
    if (!original) throw new ServiceError(404, 'App:MessageDelivery:NotFound');
    if (original.publicStatusRevision !== order.expectedStatusRevision)
      throw new ServiceError(409, 'App:MessageDelivery:StaleStatusRevision');
    if (order.resolution !== 'retry') {
      moveDelivery(call.hubs, channel, original, RESOLVED[order.resolution]);
      return { effectiveSnapshot: original, originalSnapshot: original };
    }

    const retry = createDelivery(message.id, original.agentId);
    retry.retryOfTargetReceiptId = original.targetReceiptId;
    deliveries.push(retry);
    const link = { retrySuccessorTargetReceiptId: retry.targetReceiptId, retryAttemptId: randomUUID() };
    moveDelivery(call.hubs, channel, original, { ...link, resolution: 'retrying', retryAvailable: false });
    call.agentTurns.retry(call.account.workspace, channel, message, retry);
    return { effectiveSnapshot: retry, originalSnapshot: original };
  },
};

interface Resolution {
  targetReceiptId: string;
  expectedStatusRevision: number;
  resolution: 'retry' | 'assume_delivered' | 'terminate';
}

const summaryOf = (items: readonly ProcessingItem[]) => ({
  totalRecipients: items.length,
  readCount: items.filter(({ status }) => status !== 'unread' && status !== 'failed').length,
  processedCount: items.filter(({ status }) => status === 'processed').length,
});

function messageOf(call: AccountCall): [channel: Channel, message: Message] {
  const { channels } = call.account.workspace;
  for (const { id: channelId, messages } of channels) {
    const message = messages.find(({ id }) => id === call.parameters.id);
    if (message) return [channelOf(call, channelId), message];
  }
  throw new ServiceError(404, 'App:Message:NotFound');
}
