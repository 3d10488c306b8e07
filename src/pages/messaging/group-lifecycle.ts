/*
 * Turns the making and deleting of groups into messages to the main agent, and brings the stores
 * and the route into line once a group is deleted or recovered. Both requests find the owner, take
 * a request id from the lifecycle store, open the conversation and send. The id is marked complete
 * only after the sending, so a failed try leaves it open. The two `converge` methods change local
 * state and the page, and ask the main agent for nothing.
 */
import { useRouter } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { workspaceApi } from '#pages/client/workspace-api.ts';
import { translate } from '#pages/messages/locale.ts';
import { useChannelStore } from './channel-store.ts';
import type { GroupRecoveredNews } from './hub-news.ts';
import { useGroupLifecycleStore } from './lifecycle-requests.ts';
import { useThreadListStore } from './thread-list-store.ts';
import { useThreadStore } from './thread-store.ts';

type MessageToMainAgent = { readonly content: string; readonly clientRequestId: string; readonly metadata?: string };

/**
 * Outside the function, so it holds for every caller of `useGroupLifecycle`: a second request
 * during the first answers false.
 */
let isCreating = false;

/** Groups are made and deleted by the main agent, which is asked in the user's conversation with it. */
export function useGroupLifecycle() {
  const router = useRouter();
  const channels = useChannelStore();

  /** Whose requests are being made; nothing without an account or a workspace. */
  async function findOwner(): Promise<[userId: string, workspaceId: string] | null> {
    const { userId } = useAuthStore();
    const workspace = userId ? await workspaceApi.getDefault().catch(() => undefined) : undefined;
    if (!userId || !workspace) return null;
    // Has to come before an id is taken, which both callers do only after this method.
    useGroupLifecycleStore().pruneForScope(userId, workspace.id);
    return [userId, workspace.id];
  }

  async function openMainAgentDm(navigate: 'push' | 'replace' = 'push'): Promise<string> {
    const { id: channelId } = await channels.startDm();
    channels.setCurrentChannel(channelId);
    // A failed navigation is ignored: the conversation exists by then, and its id is still needed
    // for sending.
    await router[navigate]({ name: 'channel', params: { channelId } }).catch(() => {});
    return channelId;
  }

  async function askMainAgent({ content, ...options }: MessageToMainAgent): Promise<void> {
    await channels.sendMessage(await openMainAgentDm(), content, [], [], options);
  }

  /** Answers whether the main agent was asked. A new try within half an hour asks for the same group. */
  async function createGroupViaIvra(): Promise<boolean> {
    if (isCreating) return false;
    isCreating = true;
    try {
      const owner = await findOwner();
      if (!owner) return false;
      const requests = useGroupLifecycleStore();
      const clientRequestId = requests.beginCreate(...owner);
      await askMainAgent({ content: translate('groupLifecycle.createPrompt'), clientRequestId });
      // Not reached when the sending throws; the error goes to the caller, and `finally` alone
      // frees the way for a new try.
      requests.completeCreate();
      return true;
    } finally {
      isCreating = false;
    }
  }

  async function requestDeleteGroup(groupId: string, name: string): Promise<boolean> {
    const owner = await findOwner();
    if (!owner) return false;
    const requests = useGroupLifecycleStore();
    const clientRequestId = requests.getDeleteRequestId(groupId, ...owner);
    const content = translate('groupLifecycle.deleteInstruction', { name });
    // The text gives the group only by its name, so the metadata carries its id, with the same
    // request id as the message.
    const metadata = JSON.stringify({ varluneCommand: { type: 'delete_group', groupId, clientRequestId } });
    await askMainAgent({ content, clientRequestId, metadata });
    requests.completeDelete(groupId);
    return true;
  }

  /** Who was reading there goes on with the main agent; on other pages nobody is moved. */
  async function convergeAfterGroupDeleted(channelId: string): Promise<void> {
    // Read first, because `handleGroupDeleted` below may change the current channel.
    const wasCurrent = channels.currentChannelId === channelId;
    useThreadListStore().removeByChannelId(channelId);
    const thread = useThreadStore();
    if (thread.detail?.channelId === channelId) thread.closeThread();
    channels.handleGroupDeleted(channelId);
    const isOnScreen = router.currentRoute.value.params.channelId === channelId;
    if (!wasCurrent || !isOnScreen) return;
    // Replacing keeps the deleted group's page out of the browser history. If the conversation
    // cannot be opened, the channel list takes its place.
    await openMainAgentDm('replace').catch(() => router.replace({ name: 'channels' }));
  }

  function convergeAfterGroupRecovered(news: GroupRecoveredNews): void {
    // The deletion took the group's threads out of the list, so it is fetched again; a failure
    // there is ignored.
    channels.handleGroupRecovered(news);
    useThreadListStore()
      .fetchThreadList()
      .catch(() => {});
  }

  return { createGroupViaIvra, requestDeleteGroup, convergeAfterGroupDeleted, convergeAfterGroupRecovered };
}
