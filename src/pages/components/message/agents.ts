/** What the messages show of the agents that write and receive them. */
import { computed } from 'vue';
import type { CloudAgent } from '#pages/workspace/records.ts';

export interface RuntimeTools {
  readonly available: boolean;
  readonly tools: readonly { readonly name: string; readonly description?: string }[];
}

export function useAgents() {
  const agents = computed<readonly CloudAgent[]>(() => []);
  const workspaceId = computed<string | undefined>(() => undefined);
  return {
    agents,
    agentWith: (agentId: string) => agents.value.find(({ id }) => id === agentId),
    workspaceId,
    toolsOf: (_agentId: string): RuntimeTools | undefined => undefined,
    areToolsLoading: (_agentId: string): boolean => false,
    loadTools: (_agentId: string): void => {},
    abortTurn: async (_agentId: string): Promise<void> => {},
  };
}
