import { translate } from '#pages/messages/locale.ts';
import { useAgentLifecycleStore } from './lifecycle-requests.ts';
import { useMainAgent } from './main-agent.ts';

export function useSubAgentDeletion() {
  const { askToDelete } = useMainAgent();
  /** Answers whether the main agent was asked. The agent disappears when it has done so. */
  const requestDeleteSubAgent = (agentId: string, name: string): Promise<boolean> =>
    askToDelete(
      useAgentLifecycleStore(),
      { type: 'delete_agent', agentId },
      translate('agentLifecycle.deleteInstruction', { name }),
    );
  return { requestDeleteSubAgent };
}
