/*
 * Decides which orders the user may give to agents, sends them through the agent store and tells
 * him how they ended. The store answers with a result or with nothing; tell makes a toast and a
 * boolean of that, and confirmOrder makes a rejection of a false one. The switch to another
 * runtime is built from the same pieces and also keeps the model choices for the old and the new
 * runtime. Agents can change in the store during a wait, so the switch looks them up anew.
 */
import { computed } from 'vue';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { uiConfirm, uiToast, type ConfirmOptions } from '#pages/kit/ui-feedback.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { useModelDefinitions } from '#pages/stores/models/official-models.ts';
import type { CloudAgent } from '../records.ts';
import { useWorkspaceStore } from '../workspace-store.ts';
import {
  getAgentModelPreference,
  pickAgentModelChoice,
  rememberAgentModelPreference,
} from './agent-model-preferences.ts';
import type { AgentVendor } from './agent-runtimes.ts';
import { useAgentStore } from './agent-store.ts';

/**
 * While this holds, switchRuntime only warns and gives no order.
 */
export const isInTransition = ({ placementStatus }: Pick<CloudAgent, 'placementStatus'>): boolean =>
  placementStatus === 'spawning' || placementStatus === 'killing';

/** What the user may order the agents of the workspace to do, and how he hears of it. */
export function useAgentOrders() {
  const agents = useAgentStore();
  const workspace = useWorkspaceStore();
  // Empty while there is no workspace. As '' is falsy, resume, kill and switchRuntime then do
  // nothing.
  const workspaceId = computed(() => workspace.workspace?.id ?? '');
  const mayOperate = computed(() => workspace.canManage && !workspace.isArchived);
  const isOperable = ({ archiveStatus }: CloudAgent): boolean => mayOperate.value && archiveStatus === 'active';

  /** Answers whether the order was taken. After a conflict there is nothing to tell: the screen shows how it is. */
  function tell(result: unknown, done: string): boolean {
    // A conflict shows as a missing result with agents.error at null: neither branch runs, and the
    // answer is false.
    if (result) uiToast.success(done);
    else if (agents.error) uiToast.error(agents.error.message);
    return Boolean(result);
  }

  /** Asks first. The question stays open while the order is not taken. */
  const confirmOrder = (question: ConfirmOptions, order: () => Promise<boolean>): Promise<boolean> =>
    uiConfirm({
      ...question,
      async onConfirm() {
        // An order that is not taken answers false instead of throwing, so the rejection that
        // keeps the question open has to be made here.
        if (!(await order())) throw new Error('not taken');
      },
    });

  async function resume(agent: CloudAgent): Promise<void> {
    if (workspaceId.value) tell(await agents.resumeAgent(agent, workspaceId.value), 'Agent 已请求启动');
  }

  async function kill(agent: CloudAgent): Promise<void> {
    if (workspaceId.value) tell(await agents.killAgent(agent, workspaceId.value), 'Agent 已请求停止');
  }

  return {
    workspaceId,
    mayOperate,
    mayArchive: computed(() => workspace.canArchive && !workspace.isArchived),
    isOperable,
    // A 'gone' agent can be started as well as a 'placed' one. For one that is alive, spawning or
    // being killed this is false.
    canResume: (agent: CloudAgent) =>
      isOperable(agent) && (agent.placementStatus === 'placed' || agent.placementStatus === 'gone'),
    canKill: (agent: CloudAgent) => isOperable(agent) && agent.placementStatus === 'alive',
    resume,
    kill,
    tell,
    confirmOrder,
  };
}

interface SwitchTexts {
  readonly transitioning: string;
  readonly submitted: string;
  readonly question: ConfirmOptions;
}

/** Puts an agent on another runtime, with the model that it last had there. */
export function useRuntimeSwitch(texts: () => SwitchTexts) {
  const { t } = useTranslation();
  const agents = useAgentStore();
  const { workspaceId, tell, confirmOrder } = useAgentOrders();
  const { getModelsForVendor, refresh } = useModelDefinitions();

  return async function switchRuntime(agent: CloudAgent, vendorType: AgentVendor): Promise<void> {
    // Taken before the first wait, to be compared after it.
    const account = accountTicket();
    if (!workspaceId.value || agents.isOperationLoading(agent.id, 'switchVendor')) return;
    await agents.prepare(agent, 'switchVendor', refresh);
    // The agent as the store has it at this moment. The one handed in serves when the list does
    // not hold it, as after a search that leaves it out.
    const now = (): CloudAgent => agents.agents.find(({ id }) => id === agent.id) ?? agent;
    const isSwitched = (): boolean => now().vendorType === vendorType;
    // Preferences are stored by account, so going on after a change of account would write this
    // choice among those of somebody else.
    if (!account.isCurrent || isSwitched()) return;
    // With models a and b on offer, a remembered b gives b, while a remembered c that is gone
    // gives a, the first one. Only an empty list gives nothing.
    const choice = pickAgentModelChoice(getModelsForVendor(vendorType), getAgentModelPreference(agent.id, vendorType));
    if (!choice) return void uiToast.error(t('agentDetails.vendorSwitch.noAvailableModel'));
    const { modelName, reasoningEffort } = agent;
    // Kept under the old runtime, so that switching back finds this model again. It is stored
    // before the question is put, and so also when the user then declines.
    if (modelName) rememberAgentModelPreference(agent.id, agent.vendorType, { modelName, reasoningEffort });

    const { transitioning, submitted, question } = texts();
    const order = async (confirmed: boolean): Promise<boolean> => {
      // Somebody else was faster, or only the answer was lost: it would be restarted once more.
      if (isSwitched()) return true;
      const { modelName: model, reasoningEffort: effort } = choice;
      const result = await agents.switchVendor(agent, workspaceId.value, vendorType, model, effort, confirmed);
      // A choice is remembered for the new runtime only once the order was taken.
      if (result) rememberAgentModelPreference(agent.id, vendorType, choice);
      // Without a result it still counts as taken if the agent has meanwhile arrived on the wanted
      // runtime, so that the question can close.
      return tell(result, submitted) || isSwitched();
    };
    // Looks at the state after the wait, not at the one on the agent handed in. Only an 'alive'
    // agent needs the user's consent, which goes along as confirmed; one that is 'gone', for
    // example, is switched at once with false.
    if (isInTransition(now())) uiToast.warn(transitioning);
    else if (now().placementStatus === 'alive') await confirmOrder(question, () => order(true));
    else await order(false);
  };
}
