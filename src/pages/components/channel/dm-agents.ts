import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import type { Channel } from '#pages/messaging/records.ts';
import { useAgentFaces } from '#pages/workspace/agents/agent-faces.ts';

/** With which agent a conversation is, and what the list shows of all of them. */
export function useDmAgents() {
  const channels = useChannelStore();
  const faces = useAgentFaces();

  /** By membership where the members are known, since an agent may have got another name. */
  function dmAgentIdOf({ id, name, type }: Channel): string | undefined {
    if (type !== 'dm') return undefined;
    const member = channels.members.get(id)?.find(({ memberType }) => memberType === 'agent');
    return member ? member.memberId : [...faces.value].find(([, face]) => face.name === name)?.[0];
  }

  return { faces, dmAgentIdOf };
}
