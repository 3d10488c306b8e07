/*
 * Starts the loading that follows a sign-in: workspace, permissions, channels, realtime connection
 * and daemon polling. These run side by side, while threads and agents wait for the workspace,
 * whose id they need. Account tickets stop repeated tries and late steps once the account has
 * ended.
 */
import { watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { usePermissionStore } from '#pages/messaging/permission-store.ts';
import { useRealtimeSession } from '#pages/messaging/realtime-session.ts';
import { useThreadListStore } from '#pages/messaging/threads/thread-list-store.ts';
import { useAgentStore } from './agents/agent-store.ts';
import { useDaemonStore } from './machines/daemon-store.ts';
import { useWorkspaceStore } from './workspace-store.ts';

/**
 * In milliseconds: the wait before agents that are still spawning are read once more.
 */
const startingTime = 3_000;

/** Brings the workspace up for whoever is signed in, and keeps it connected for the time of the calling component. */
export function useWorkspaceSession(): void {
  const auth = useAuthStore();
  const workspaces = useWorkspaceStore();
  const agents = useAgentStore();
  const daemon = useDaemonStore();
  const realtime = useRealtimeSession();

  async function loadWorkspace(): Promise<void> {
    const account = accountTicket();
    const load = async (): Promise<boolean> => {
      if (!workspaces.workspace) await workspaces.load();
      // The store keeps its failure in `error` and does not throw, so this is what tells `persist`
      // whether to try again.
      return workspaces.error === null;
    };
    await persist(load, () => account.isCurrent);
    const workspaceId = workspaces.workspace?.id;
    // The account may have ended during the tries, or the service may have had no workspace to
    // give.
    if (!account.isCurrent || !workspaceId) return;
    void useThreadListStore()
      .fetchThreadList(workspaceId)
      .catch(() => {});
    // A page may have asked for them by now.
    if (!agents.lastQuery)
      await agents.fetchAgents({ workspaceId, archiveStatus: 'active', skipCount: 0, maxResultCount: 50 });
    agents.fetchArchivedAgents();
    // With no agents at all `every` is true as well, so no second reading is planned.
    if (agents.agents.every(({ placementStatus }) => placementStatus !== 'spawning')) return;
    // Takes the query that is the last one by then, so a page that has asked for something else in
    // the meantime keeps its own selection.
    setTimeout(() => account.isCurrent && agents.lastQuery && void agents.fetchAgents(agents.lastQuery), startingTime);
  }

  // Watches the user's id and not just the permission to load, so a change from one user to
  // another starts the loading again. `immediate` covers a user who is already signed in.
  watch(
    () => (auth.canBootstrapAuthenticatedData ? auth.userId : null),
    (userId) => {
      if (userId === null) return;
      const account = accountTicket();
      void loadWorkspace();
      // Until then nobody may write.
      void persist(usePermissionStore().fetchPermissions, () => account.isCurrent);
      void useChannelStore().fetchChannels();
      void realtime.connect();
      daemon.startPolling();
    },
    { immediate: true },
  );
}
