import { ref, watch } from 'vue';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { useWorkspaceStore } from '../workspace-store.ts';
import { useAgentStore } from './agent-store.ts';

/** For a page with a panel of an agent's details. Asking for the same agent again closes them. */
export function useAgentDetails() {
  const agents = useAgentStore();
  const workspace = useWorkspaceStore();
  const detailsOpen = ref(false);
  watch(
    () => workspace.workspace?.id,
    () => (detailsOpen.value = false),
  );

  async function toggleDetails(agentId: string): Promise<void> {
    const workspaceId = workspace.workspace?.id;
    if (!workspaceId) return;
    const isShown = agents.detailIntentAgentId === agentId;
    if (detailsOpen.value && isShown) return void (detailsOpen.value = false);
    if (!isShown) agents.clearSelectedAgent();
    detailsOpen.value = true;
    const agent = await agents.fetchAgentDetail(agentId, workspaceId);
    if (!agent && agents.error) uiToast.error(agents.error.message);
    // Also in an outage, for what it hides is read after it.
    if (agents.detailIntentAgentId === agentId) await agents.fetchRuntimeTools(agentId, workspaceId);
  }

  return { detailsOpen, toggleDetails };
}
