import { computed } from 'vue';
import { serverContentUrl } from '#pages/kit/service-origin.ts';
import type { CloudAgent } from '../records.ts';
import { useAgentStore } from './agent-store.ts';

export type AgentFace = Pick<CloudAgent, 'name' | 'avatarUrl' | 'defaultAvatarType' | 'isMain'>;
/** For an `Avatar`. */
export const avatarOf = ({ name, avatarUrl, defaultAvatarType, isMain }: Partial<AgentFace> = {}) =>
  ({ type: 'agent', name, src: serverContentUrl(avatarUrl), defaultAvatarType, isMainAgent: isMain }) as const;

export type AgentFaces = ReadonlyMap<string, AgentFace>;

/** By their ids. The same map as long as no agent looks different: their work changes all the time. */
export function useAgentFaces() {
  const store = useAgentStore();
  return computed<AgentFaces>((former) => {
    const next = new Map(
      [...store.agents, ...store.archivedAgents].map(({ id, name, avatarUrl, defaultAvatarType, isMain }) => [
        id,
        { name, avatarUrl, defaultAvatarType, isMain },
      ]),
    );
    const isSame = former?.size === next.size && JSON.stringify([...former]) === JSON.stringify([...next]);
    return isSame ? former : next;
  });
}
