import { computed } from 'vue';
import { useChannelStore } from '#pages/messaging/channel-store.ts';
import type { Channel } from '#pages/messaging/records.ts';
import { useAgentStore } from '#pages/workspace/agent-store.ts';
import type { CloudAgent } from '#pages/workspace/records.ts';

/** The agents with whom the account talks. */
export function useChannelAgents() {
  const agents = useAgentStore();
  const channels = useChannelStore();
  const byId = computed(() => new Map(agents.agents.map((agent) => [agent.id, agent])));

  /** By membership where the members are known, since an agent may have got another name. */
  function dmAgentOf({ id, name, type }: Channel): CloudAgent | undefined {
    if (type !== 'dm') return undefined;
    const member = channels.members.get(id)?.find(({ memberType }) => memberType === 'agent');
    return member ? byId.value.get(member.memberId) : agents.agents.find((agent) => agent.name === name);
  }

  return { agentWith: (agentId: string) => byId.value.get(agentId), dmAgentOf };
}
