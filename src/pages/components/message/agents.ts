/** What messages show and need of the agents that write and receive them. */
import { computed } from 'vue';
import type { WorkingAgent } from '#pages/components/agent/ticker/working-agents.ts';
import { useAgentStore } from '#pages/workspace/agents/agent-store.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';

export function useAgents() {
  const store = useAgentStore();
  const workspace = useWorkspaceStore();
  const byId = computed(() => new Map(store.agents.map((agent) => [agent.id, agent])));
  const toolsOf = (agentId: string) => store.runtimeToolsByAgentId.get(agentId);
  const areToolsLoading = (agentId: string): boolean => store.isOperationLoading(agentId, 'runtimeTools');

  return {
    agents: computed(() => store.agents),
    agentWith: (agentId: string) => byId.value.get(agentId),
    /** Of an agent that the loaded list may lack. */
    workingAgent: (id: string, name: string): WorkingAgent => byId.value.get(id) ?? { id, name, ...store.workOf(id) },
    toolsOf,
    areToolsLoading,
    /** `again` for an agent that was asleep when it was asked. */
    loadTools(agentId: string, again = false): void {
      const workspaceId = workspace.workspace?.id;
      const tools = toolsOf(agentId);
      const isWanted = !tools || (again && !tools.available);
      if (workspaceId && isWanted && !areToolsLoading(agentId)) void store.fetchRuntimeTools(agentId, workspaceId);
    },
    abortTurn: (agentId: string) => store.abortTurn(agentId),
  };
}
