// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import type { TokenModeSwitchResult } from './subscription-api.ts';
import { useSubscriptionStore } from './subscription.ts';
import { useTokenModeSwitch } from './token-mode-switch.ts';

const done = { switched: true, requiresConfirmation: false, runningAgents: [] } as TokenModeSwitchResult;
const asks = {
  switched: false,
  requiresConfirmation: true,
  runningAgents: [{ name: 'Otto' }, { name: 'Petra' }],
} as unknown as TokenModeSwitchResult;

// Each row gives the store's answers in order, the user's reply (undefined where no dialog is
// expected), the outcome and the force flag of each call. So [false, true] means that a forced
// call followed the agreement.
it.each([
  ['at once when nobody works', [done], undefined, 'switched', [false]],
  ['after the user has agreed', [asks, done], true, 'switched', [false, true]],
  ['not when he declines', [asks], false, 'cancelled', [false]],
  ['not when the service is silent', [null], undefined, 'failed', [false]],
  ['not when it fails after all', [asks, null], true, 'failed', [false, true]],
  ['not when the answer says both', [{ ...asks, switched: true }], undefined, 'failed', [false]],
])('the agents are paid for in another way %s', async (_, answers, agreement, outcome, forced) => {
  startTestPage();
  const { switchTokenModeWithConfirmation, switchingTokenMode } = useTokenModeSwitch();
  const ask = vi.spyOn(useSubscriptionStore(), 'switchTokenMode');
  for (const answer of answers) ask.mockResolvedValueOnce(answer);
  const feedback = useUiFeedbackStore();

  // Not awaited, so that the first switch still holds the flag when the second one comes. The
  // second must not reach the store, which the list of calls below confirms.
  const result = switchTokenModeWithConfirmation('local');
  expect(await switchTokenModeWithConfirmation('varlune')).toBe('busy');
  if (agreement !== undefined) {
    // The dialog opens only after the first answer has arrived, so the reply has to wait for it.
    await vi.waitFor(() => expect(feedback.activeConfirm?.message).toContain('Otto, Petra'));
    feedback.resolveActiveConfirm(agreement);
  }
  expect(await result).toBe(outcome);
  expect(ask.mock.calls).toEqual(forced.map((force) => ['local', force]));
  // A refusal or failure must release the flag too, or later switches would end as 'busy'.
  expect(switchingTokenMode.value).toBe(false);
});
