/*
 * Works out which agents are busy with a conversation, what to show meanwhile, and whether the
 * user can stop the work. The conversation's agents are looked up and filtered by `key`; the
 * result decides between real agents and a placeholder taken from the response feedback. Once an
 * agent is seen working, the feedback is told to give way.
 */
import { computed, reactive, shallowRef, watch, type ComputedRef } from 'vue';
import { canBeStopped, selectWorkingAgents, type TickerAgent } from '#pages/components/agent/ticker/working-agents.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { useResponseFeedbackStore } from '#pages/messaging/delivery/response-feedback.ts';
import type { Mentions } from '#pages/messaging/writing/draft.ts';
import { useAgents } from './agents.ts';

/** Who works on what is asked in a conversation, and how the user stops them. `key` is that of the wait for an answer. */
export function useAgentsAtWork(
  key: ComputedRef<string>,
  agents: ComputedRef<Mentions['agents']>,
  isDirect: () => boolean,
) {
  const { t } = useTranslation();
  const known = useAgents();
  const feedback = useResponseFeedbackStore();

  const working = computed(() => {
    const members = agents.value.map(({ id, name }) => known.workingAgent(id, name));
    return selectWorkingAgents(
      members,
      members.map(({ id }) => id),
      key.value,
    );
  });
  const isBusy = computed(() => working.value.length > 0);
  /** Until one of them is seen at work, somebody is said to be answering. */
  const shown = computed<readonly TickerAgent[]>(() => {
    if (isBusy.value || !feedback.hasFeedback(key.value)) return working.value;
    // A direct conversation names its agent; a group, or an agent with an empty name, gets the
    // general wording.
    const name = (isDirect() && agents.value[0]?.name) || t('agent.workStatus.genericAgent');
    return [{ id: `feedback:${key.value}`, name, workStatus: 'responding' }];
  });
  // Watches the key as well as the count, so moving between two conversations with equally many
  // working agents still hands over. `immediate` covers agents already at work at the start.
  watch(
    [key, () => working.value.length],
    ([conversation, count]) => {
      if (count > 0) feedback.takeOver(conversation);
    },
    { immediate: true },
  );

  // Stopping is offered in direct conversations alone, and for an agent that is in the loaded
  // list.
  const stoppable = computed(() => {
    const agent = isDirect() && agents.value[0] ? known.agentWith(agents.value[0].id) : undefined;
    return agent && canBeStopped(agent, key.value) ? agent : undefined;
  });
  const isStopping = shallowRef(false);

  async function stop(): Promise<void> {
    if (isStopping.value || !stoppable.value) return;
    isStopping.value = true;
    // The rejection becomes a warning here, so the next line still runs and another attempt is
    // possible.
    await known.abortTurn(stoppable.value.id).catch(() => uiToast.warn(t('chat.abortTurnFailed')));
    isStopping.value = false;
  }

  return reactive({ isBusy, shown, stoppable, isStopping, stop });
}
