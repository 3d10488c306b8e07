/** What the messages show of the agents that write and receive them. */
import { computed } from 'vue';
import { useAgentStore } from '#pages/workspace/agent-store.ts';
import type { AgentRuntimeTools } from '#pages/workspace/records.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';

export function useAgents() {
  const store = useAgentStore();
  const workspaceId = computed(() => useWorkspaceStore().workspace?.id);
  return {
    agents: computed(() => store.agents),
    agentWith: (agentId: string) => store.agents.find(({ id }) => id === agentId),
    workspaceId,
    toolsOf: (agentId: string): AgentRuntimeTools | undefined => store.runtimeToolsByAgentId.get(agentId),
    areToolsLoading: (agentId: string): boolean => store.isOperationLoading(agentId, 'runtimeTools'),
    loadTools: (agentId: string): void =>
      void (workspaceId.value && store.fetchRuntimeTools(agentId, workspaceId.value)),
    abortTurn: store.abortTurn,
  };
}
