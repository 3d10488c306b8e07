/*
 * Asks the subscription store for the switch without force first, and repeats the call with force
 * only once the user has agreed to interrupt the agents named in the answer. One flag for the
 * whole module is held from before the first call until the end, so a switch requested meanwhile
 * ends as 'busy' without a call. An error thrown on the way reaches the caller, with the flag
 * released.
 */
import { ref } from 'vue';
import { uiConfirm } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import type { TokenMode, TokenModeSwitchResult } from './subscription-api.ts';
import { useSubscriptionStore } from './subscription.ts';

export type TokenModeSwitchOutcome = 'switched' | 'cancelled' | 'failed' | 'busy';

const switchingTokenMode = ref(false);

/** The one way in which the pages change who pays for the agents' models. */
export const useTokenModeSwitch = () => ({ switchingTokenMode, switchTokenModeWithConfirmation });

/** Agents that are at work would be interrupted, so the user is asked. */
async function switchTokenModeWithConfirmation(mode: TokenMode): Promise<TokenModeSwitchOutcome> {
  if (switchingTokenMode.value) return 'busy';
  switchingTokenMode.value = true;
  try {
    const { switchTokenMode } = useSubscriptionStore();
    const answer = await switchTokenMode(mode, false);
    if (isDone(answer)) return 'switched';
    const agents = answer?.runningAgents ?? [];
    // Neither done nor a question that can be put to the user: no answer, one that claims both, or
    // one that names no agents.
    if (!answer || answer.switched || !answer.requiresConfirmation || agents.length === 0) return 'failed';
    const isAgreed = await uiConfirm({
      title: translate('subscription.switchRunningTitle'),
      message: translate('subscription.switchRunningBody', {
        count: agents.length,
        agents: agents.map(({ name }) => name).join(', '),
      }),
      confirmText: translate('subscription.switchRunningConfirm'),
    });
    if (!isAgreed) return 'cancelled';
    return isDone(await switchTokenMode(mode, true)) ? 'switched' : 'failed';
  } finally {
    switchingTokenMode.value = false;
  }
}

const isDone = (answer: TokenModeSwitchResult | null): boolean =>
  answer !== null && answer.switched && !answer.requiresConfirmation && !answer.runningAgents?.length;
