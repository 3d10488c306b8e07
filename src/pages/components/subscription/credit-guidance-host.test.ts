// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { provideAccountServices } from '#pages/stores/billing/account-services.ts';
import { useCreditGuidanceStore } from '#pages/stores/billing/credit-guidance.ts';
import { useSettingsDialogStore } from '#pages/stores/settings-dialog.ts';
import CreditGuidanceHost from './CreditGuidanceHost.vue';

enableAutoUnmount(afterEach);
// Provided anew for each test, since one of them takes both away.
beforeEach(() => provideAccountServices({ PlanSelectDialog: {}, PromoRedemptionPanel: {} }));

/**
 * Starts a page with the given subscription and opens the dialog of one category. The answers and
 * the category are set before mounting, so the host finds them at once. Parts are looked up in the
 * whole document, because the dialogs are not found below the mounted host.
 */
async function open(category: 'never_paid' | 'credits_exhausted' | 'plan_expired', subscription: object = {}) {
  const { service } = startTestPage();
  service['GET /api/app/subscription/current'] = () => subscription;
  // The trial price of 1 and the price of 0 must not count as the cheapest. Of 50 and 19.5 the
  // lower one is left, and it brings its own currency: €19.50.
  service['GET /api/app/billing/paywall'] = () => ({
    plans: [
      { isTrial: true, skus: [{ priceAmount: 1 }] },
      { isTrial: false, skus: [{ priceAmount: 0 }, { priceAmount: 50 }, { priceAmount: 19.5, currency: 'EUR' }] },
    ],
  });
  const guidance = useCreditGuidanceStore();
  guidance.dialogCategory = category;
  mount(CreditGuidanceHost);
  await flushPromises();
  const part = (id: string) => document.querySelector<HTMLElement>(`[data-skin-id="${id}"]`);
  return { guidance, part };
}

it('a new user sees the cheapest real price and gets from the dialog to his own key', async () => {
  const { guidance, part } = await open('never_paid');
  expect(part('creditGuidanceDialog-priceAmount')?.textContent).toBe('€19.50');
  expect(document.activeElement).toBe(part('creditGuidanceDialog-primaryAction'));
  // The second of the secondary actions is the one for a key of one's own. It dismisses this
  // dialog and opens the settings at the model providers.
  document.querySelectorAll<HTMLElement>('[data-skin-id="creditGuidanceDialog-secondaryAction"]')[1]?.click();
  await flushPromises();
  const { isOpen, activeSection } = useSettingsDialogStore();
  expect([guidance.dialogDismissed, isOpen, activeSection]).toEqual([true, true, 'model-providers']);
});

it('only the ways are offered that lead somewhere', async () => {
  // Overrides what was provided before the test. Without plans and codes only "Configure" is left,
  // and it takes the focus that otherwise goes to the primary action.
  provideAccountServices({ PlanSelectDialog: undefined, PromoRedemptionPanel: undefined });
  const { part } = await open('never_paid');
  const buttons = [...part('creditGuidanceDialog-options')!.querySelectorAll('button')];
  expect(buttons.map((button) => button.textContent.trim())).toEqual(['Configure']);
  expect(document.activeElement).toBe(buttons[0]);
});

const ended = { planType: 'pro-monthly', status: 'expired', currentPeriodEnd: '2026-12-20T12:00:00Z' };
// An expired plan is told of only while the subscription itself says "expired"; used-up credits
// are told of for an active plan, but only with a known end of the period. Undefined stands for no
// dialog at all.
it.each([
  ['plan_expired', ended, /Pro-monthly.*Dec 20, 2026/],
  ['plan_expired', { ...ended, status: 'active' }, undefined],
  ['credits_exhausted', { ...ended, status: 'active' }, /Pro-monthly.*Dec 20, 2026/],
  ['credits_exhausted', { ...ended, currentPeriodEnd: null }, undefined],
] as const)('%s with %o says %s', async (category, subscription, told) => {
  const { part } = await open(category, subscription);
  const text = part('confirmDialog-shell')?.querySelector('p')?.textContent;
  if (told) expect(text).toMatch(told);
  else expect(text).toBeUndefined();
});
