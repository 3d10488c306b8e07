// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { expect, it } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { provideAccountServices } from '#pages/stores/billing/account-services.ts';
import PendingMessage from '#pages/components/agent/timeline/PendingMessage.vue';
import { CreditGuidanceBanner } from './index.ts';

/**
 * From UTC-12, where it is 03:00, to UTC+8, where it is 23:00, this moment falls on 26 December,
 * so the expected day also holds in those local times.
 */
const time = '2026-12-26T15:00:00Z';
provideAccountServices({ PlanSelectDialog: {}, PromoRedemptionPanel: {} });

// Each row gives the properties, a pattern for the text and the full list of buttons in their
// order. A network error has no button, as no plan would help, and its given title comes first.
it.each([
  [{ category: 'never_paid' }, /Subscribe to start/, ['Enter code', 'View plans']],
  [{ category: 'credits_exhausted', limitScope: 'weekly', planName: 'Pro' }, /credits for your Pro plan/, ['Upgrade']],
  [{ category: 'credits_exhausted', limitScope: 'five_hour', resetAt: time }, /resets at Dec 26/, ['Upgrade']],
  [{ category: 'plan_expired', expiresAt: time }, /Expires: Dec 26, 2026/, ['Renew']],
  [{ category: 'network_error', titleOverride: 'Offline' }, /^Offline/, []],
] as const)('the banner for %o', (props, told, buttons) => {
  const banner = mount(CreditGuidanceBanner, { props });
  expect(banner.text()).toMatch(told);
  expect(banner.findAll('button').map((button) => button.text())).toEqual(buttons);
});

it('a message that was refused for a used-up allowance says so, and offers the way out', async () => {
  startTestPage();
  // The code serves as the message too, so the words expected below can only come from the code
  // and the scope of the allowance.
  const code = 'subscription_limit_blocked';
  const context = { limitScope: 'five_hour', fiveHourResetAt: time } as const;
  const error = { category: 'rate_limit', code, message: code, retryable: false, context } as const;
  const message = mount(PendingMessage, { props: { id: 'x', parts: [], time, isLeaving: false, error } });
  expect(message.text()).toContain('Five-hour allowance used up');
  await message.get('button').trigger('click');
  // The message only asks for the plans by an event; opening them is left to its parent.
  expect(message.emitted('openPlans')).toHaveLength(1);
});
