import { useRouter } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';
import { useChannelStore } from '../channels/channel-store.ts';
import { usePlace } from '../channels/place.ts';

type Question = { readonly content: string; readonly clientRequestId: string; readonly metadata?: string };
type Owner = readonly [userId: string, workspaceId: string];

/** The requests for deletions that have not arrived yet. */
interface Deletions {
  getDeleteRequestId(id: string, ...owner: Owner): string;
  completeDelete(id: string): void;
  pruneForScope(...owner: Owner): void;
}

/** Groups and agents are deleted by the main agent, which is asked in the user's conversation with it. */
export function useMainAgent() {
  const router = useRouter();
  const channels = useChannelStore();
  const notePlace = usePlace();

  async function openConversation(navigate: 'push' | 'replace' = 'push'): Promise<string> {
    const isStillThere = notePlace();
    const { id: channelId } = await channels.startDm();
    if (!isStillThere()) return channelId;
    channels.setCurrentChannel(channelId);
    await router[navigate]({ name: 'channel', params: { channelId } }).catch(() => {});
    return channelId;
  }

  async function ask({ content, ...options }: Question): Promise<void> {
    await channels.sendMessage(await openConversation(), content, [], [], options);
  }

  /** Answers whether the main agent was asked. A new try within half an hour makes the same request. */
  async function askToDelete(
    requests: Deletions,
    command: { readonly type: 'delete_group'; groupId: string } | { readonly type: 'delete_agent'; agentId: string },
    content: string,
  ): Promise<boolean> {
    const owner = await findRequestOwner(requests);
    if (!owner) return false;
    const id = command.type === 'delete_group' ? command.groupId : command.agentId;
    const clientRequestId = requests.getDeleteRequestId(id, ...owner);
    const metadata = JSON.stringify({ varluneCommand: { ...command, clientRequestId } });
    await ask({ content, clientRequestId, metadata });
    requests.completeDelete(id);
    return true;
  }

  return { openConversation, ask, askToDelete };
}

/** Whose requests are being made; nothing without an account or a workspace. */
export async function findRequestOwner(requests: Pick<Deletions, 'pruneForScope'>): Promise<Owner | null> {
  const { userId } = useAuthStore();
  const workspaces = useWorkspaceStore();
  if (userId && !workspaces.workspace) await workspaces.load();
  const workspaceId = workspaces.workspace?.id;
  if (!userId || !workspaceId) return null;
  requests.pruneForScope(userId, workspaceId);
  return [userId, workspaceId];
}
