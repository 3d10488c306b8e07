import { randomUUID } from 'node:crypto';
import type { Hubs } from './hubs.ts';
import type { Agent } from './records/agents.ts';
import type { Channel, Delivery, Message, ProcessingItem } from './records/conversations.ts';

/** Every agent is told of the message and has done nothing with it yet. */
export function addRecipients(channel: Channel, message: Message, agents: readonly Agent[]): void {
  const { id, creationTime: lastStatusChangedAt } = message;
  const items = agents.map(
    (agent) => ({ agentId: agent.id, agentName: agent.name, status: 'unread', lastStatusChangedAt }) as const,
  );
  channel.processing.set(id, items);
  channel.deliveries.set(
    id,
    agents.map((agent) => createDelivery(id, agent.id)),
  );
}

/** How far an agent is with a message; those who have joined the channel are told. */
export function moveProcessing(
  hubs: Pick<Hubs, 'tell'>,
  channel: Channel,
  messageId: string,
  agentId: string,
  status: ProcessingItem['status'],
  failureReason?: ProcessingItem['failureReason'],
): void {
  const item = channel.processing.get(messageId)?.find((one) => one.agentId === agentId);
  if (!item) return;
  const now = new Date(Math.max(Date.now(), Date.parse(item.lastStatusChangedAt) + 1)).toISOString();
  Object.assign(item, { status, lastStatusChangedAt: now, failureReason });
  if (status !== 'unread') item[`${status}At`] = now;
  hubs.tell(channel.id, 'MessageStatusChanged', { messageId, ...item });
}

/** How far a message is on its way to an agent. */
export function moveDelivery(
  hubs: Pick<Hubs, 'tell'>,
  channel: Channel,
  delivery: Delivery,
  changes: Partial<Delivery>,
): void {
  const publicStatusRevision = delivery.publicStatusRevision + 1;
  Object.assign(delivery, changes, { publicStatusRevision, stateChangedAt: new Date().toISOString() });
  hubs.tell(channel.id, 'MessageTargetDeliveryStatusChanged', delivery);
}

export const createDelivery = (messageId: string, agentId: string): Delivery => ({
  messageId,
  agentId,
  targetReceiptId: randomUUID(),
  status: 'pending',
  stateChangedAt: new Date().toISOString(),
  resolution: 'none',
  evidence: 'unknown',
  secondaryStatus: 'none',
  secondaryResolution: 'none',
  duplicateExecutionRisk: false,
  duplicateExecutionConfirmed: false,
  retryAvailable: false,
  retryAttemptId: null,
  publicStatusRevision: 1,
});
