import { useRouter } from 'vue-router';
import { translate } from '#pages/messages/locale.ts';
import { useChannelStore } from '../channels/channel-store.ts';
import { noteReturn, useLeaveAfterWriting } from '../channels/leave-after-writing.ts';
import type { GroupRecoveredNews } from '../connection/hub-news.ts';
import { useThreadListStore } from '../threads/thread-list-store.ts';
import { useThreadStore } from '../threads/thread-store.ts';
import { useGroupLifecycleStore } from './lifecycle-requests.ts';
import { findRequestOwner, useMainAgent } from './main-agent.ts';

let isCreating = false;

/** Groups are made and deleted by the main agent, which is asked in the user's conversation with it. */
export function useGroupLifecycle() {
  const router = useRouter();
  const channels = useChannelStore();
  const mainAgent = useMainAgent();
  const leaveAfterWriting = useLeaveAfterWriting();

  /** Answers whether the main agent was asked. A new try within half an hour asks for the same group. */
  async function createGroupViaIvra(): Promise<boolean> {
    if (isCreating) return false;
    isCreating = true;
    try {
      const requests = useGroupLifecycleStore();
      const owner = await findRequestOwner(requests);
      if (!owner) return false;
      const clientRequestId = requests.beginCreate(...owner);
      await mainAgent.ask({ content: translate('groupLifecycle.createPrompt'), clientRequestId });
      requests.completeCreate();
      return true;
    } finally {
      isCreating = false;
    }
  }

  const requestDeleteGroup = (groupId: string, name: string): Promise<boolean> =>
    mainAgent.askToDelete(
      useGroupLifecycleStore(),
      { type: 'delete_group', groupId },
      translate('groupLifecycle.deleteInstruction', { name }),
    );

  const convergeAfterGroupDeleted = (channelId: string): Promise<void> =>
    leaveAfterWriting(channelId, () => leaveGroup(channelId));

  /** Who was reading there goes on with the main agent; on other pages nobody is moved. */
  async function leaveGroup(channelId: string): Promise<void> {
    const wasCurrent = channels.currentChannelId === channelId;
    useThreadListStore().removeByChannelId(channelId);
    const thread = useThreadStore();
    if (thread.detail?.channelId === channelId) thread.closeThread();
    channels.handleGroupDeleted(channelId);
    const isOnScreen = router.currentRoute.value.params.channelId === channelId;
    if (!wasCurrent || !isOnScreen) return;
    await mainAgent.openConversation('replace').catch(() => router.replace({ name: 'channels' }));
  }

  function convergeAfterGroupRecovered(news: GroupRecoveredNews): void {
    noteReturn(news.groupId);
    channels.handleGroupRecovered(news);
    useThreadListStore()
      .fetchThreadList()
      .catch(() => {});
  }

  return { createGroupViaIvra, requestDeleteGroup, convergeAfterGroupDeleted, convergeAfterGroupRecovered };
}
