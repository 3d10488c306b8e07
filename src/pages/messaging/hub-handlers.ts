/*
 * Subscribes the stores of channels, threads, deliveries, tasks and cards to the events of the
 * messaging hub. Plain news goes straight to a store's handler, while news that takes a
 * conversation away from the reader first lets writing in progress come to rest. New channels and
 * threads also get a folder through the platform adapter, where there is one. It has to be called
 * synchronously in a component's setup, because the subscriptions end with the effect scope that
 * is active at that moment.
 */
import { useAuthStore } from '#pages/auth/index.ts';
import { pauseInWriting } from '#pages/kit/controls/writing.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/index.ts';
import { useActionCardStore, useTaskStore } from '#pages/workspace/pushed-records.ts';
import { useChannelStore } from './channels/channel-store.ts';
import { noteReturn, useLeaveAfterWriting } from './channels/leave-after-writing.ts';
import { onHubEvent } from './connection/messaging-hub.ts';
import { useMessageProcessingStatusStore } from './delivery/processing-status-store.ts';
import { useResponseFeedbackStore } from './delivery/response-feedback.ts';
import { useTargetDeliveryStore } from './delivery/target-delivery-store.ts';
import { useThreadListStore } from './threads/thread-list-store.ts';
import { useThreadStore } from './threads/thread-store.ts';

/** Brings what the hub tells of conversations to their stores, for the time of the calling component. */
export function listenToConversations(): void {
  const channels = useChannelStore();
  const thread = useThreadStore();
  const threads = useThreadListStore();
  const leaveAfterWriting = useLeaveAfterWriting();

  onHubEvent('ReceiveMessage', channels.handleReceiveMessage);
  onHubEvent('ThreadMessageReceived', (message) => channels.conversations.receive(message));
  onHubEvent('MessageRead', channels.handleMessageRead);
  // The same message may stand in a channel, in the open thread and as the root in the thread
  // list, so three handlers are attached to the one event.
  for (const store of [channels, thread, threads]) onHubEvent('MessageRecalled', store.handleMessageRecalled);
  onHubEvent('ChannelResponseUnavailable', ({ channelId, clientRequestId }) =>
    useResponseFeedbackStore().consumeTerminal(channelId, clientRequestId),
  );
  onHubEvent('MessageStatusChanged', useMessageProcessingStatusStore().handleMessageStatusChanged);
  onHubEvent('MessageTargetDeliveryStatusChanged', useTargetDeliveryStore().handleTargetDeliveryStatusChanged);

  for (const event of ['ThreadCreated', 'ThreadUpdated'] as const)
    onHubEvent(event, (summary) => {
      thread.handleThreadSummary(summary);
      void threads.upsertFromSummary(summary);
    });
  // A second handler for the same event, apart from the loop, because an update of a thread needs
  // no new folder.
  onHubEvent('ThreadCreated', ({ channelId, threadId }) => {
    if (channelId && threadId) ensureFolder({ kind: 'thread', channelId, threadRootMessageId: threadId });
  });
  onHubEvent('ThreadAccessRevoked', async ({ channelId }) => {
    threads.removeByChannelId(channelId);
    // Only an open thread of this very channel is worth waiting for; the list entries are already
    // gone by then.
    if (thread.detail?.channelId === channelId) await pauseInWriting();
    thread.handleThreadAccessRevoked(channelId);
  });

  onHubEvent('ChannelCreated', (channel) => {
    noteReturn(channel.id);
    channels.upsertLocalChannel(channel);
    // A direct conversation is put in the list and ends here, without a folder or a new read of
    // the threads.
    if (channel.type === 'dm') return;
    ensureFolder({ kind: 'channel', channelId: channel.id });
    // Whoever joins a group finds its threads.
    threads.fetchThreadList().catch(() => {});
  });
  onHubEvent('ChannelUpdated', ({ channelId, channel }) => channels.updateLocalChannel(channelId, channel));
  onHubEvent('ChannelArchived', ({ channelId }) =>
    leaveAfterWriting(channelId, () => channels.removeLocalChannel(channelId)),
  );
  onHubEvent('ChannelHidden', channels.handleChannelHidden);
  onHubEvent('ChannelPinned', channels.handleChannelPinned);
  onHubEvent('ChannelUnpinned', channels.handleChannelUnpinned);
  onHubEvent('MemberJoined', channels.handleMemberJoined);
  onHubEvent('MemberLeft', (news) => {
    const leave = (): void => channels.handleMemberLeft(news);
    // Only the user's own departure closes the channel for him and so waits for his writing; when
    // others leave, the member list changes at once.
    return news.memberId === useAuthStore().userId ? leaveAfterWriting(news.channelId, leave) : leave();
  });
  onHubEvent('AgentStatusChanged', channels.handleAgentStatusChanged);

  onHubEvent('TaskUpdated', useTaskStore().handleTaskUpdate);
  onHubEvent('ActionCardUpdated', useActionCardStore().handleCardUpdate);
}

type Adapter = NonNullable<ReturnType<typeof getOptionalPlatformAdapter>>;

/** Agents find the files of a conversation in a folder of its own. */
function ensureFolder(scope: Parameters<Adapter['ensureWorkspace']>[0]): void {
  // Without an adapter, or with one that has no `ensureWorkspace`, the chain gives undefined,
  // which `Promise.resolve` turns into something `catch` can be called on. A rejected call is
  // dropped, so news goes on without the folder.
  Promise.resolve(getOptionalPlatformAdapter()?.ensureWorkspace?.(scope)).catch(() => {});
}
