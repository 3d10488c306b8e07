// @vitest-environment happy-dom
import { DOMWrapper, enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { useSubscriptionRefundStore } from '#pages/stores/billing/subscription-refund.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import CancelConfirmDialog from './CancelConfirmDialog.vue';
import RefundDialog from './RefundDialog.vue';

enableAutoUnmount(afterEach);

/**
 * The dialogs are searched for in the document body, since they are not rendered inside the
 * mounted wrapper.
 */
const body = () => new DOMWrapper(document.body);
const button = (text: string) =>
  body()
    .findAll('[role=dialog] button')
    .find((one) => one.text() === text)!;

/**
 * Opens the refund dialog with the given answers of the service; an answer left out has no
 * handler. The dialog is mounted closed and opened only after the capability was asked for, so the
 * tests go through the opening itself.
 */
async function openRefund(quote?: object, capability?: object) {
  const page = startTestPage();
  page.service['GET /api/app/billing/paywall'] = () => ({
    plans: [{ skus: [{ skuCode: 'plus-monthly', displayName: ' Plus ' }] }],
  });
  if (quote) page.service['GET /api/app/subscription-refund/quote'] = () => quote;
  if (capability) page.service['GET /api/app/subscription-refund/capability'] = () => capability;
  const dialog = mount(RefundDialog, { props: { modelValue: false } });
  await useSubscriptionRefundStore().loadCapability();
  await dialog.setProps({ modelValue: true });
  await flushPromises();
  return { ...page, dialog };
}

it('a refund is offered with every amount in its currency', async () => {
  // The final amount is the one quoted and is not worked out from the others: 60 less 6 would be
  // 54, but 47.41 is shown. The ratio 0.12345 is 12.345 percent and is rounded to 12.35%.
  await openRefund({
    eligible: true,
    skuCode: 'plus-monthly',
    billingPeriod: 'monthly',
    targetKind: 'active_plan',
    currency: 'EUR',
    actualPaidAmount: 60,
    feeAmount: 6,
    estimatedRefundAmount: 47.41,
    remainingPoints: 6160,
    totalPoints: 6500,
    unusedQuotaRatio: 0.12345,
    pendingCoupledRefundAmount: 20,
  });
  const rows = body()
    .findAll('dl > div')
    .map((row) => row.findAll('dt, dd').map((cell) => cell.text()));
  expect(rows).toEqual([
    ['Plus / monthly', ''],
    ['Refund target', 'Active plan'],
    ['Remaining credits / Total credits', '6160 / 6500'],
    ['Unused quota ratio', '12.35%'],
    ['Pending plan refund', '€20.00 will also be refunded.'],
    ['Amount paid', '€60.00'],
    ['Service fee', '- €6.00'],
    ['Final refund amount', '- €47.41'],
  ]);
  // No capability was given here, and an eligible quote alone does not enable the button.
  expect(button('Submit refund request').attributes('disabled')).toBeDefined();
});

// A refund of zero goes before the code that comes with it. Without a code in the quote, the
// reason is taken from the capability, and an unknown code gets the general words. If there is no
// quote, the dialog says that it cannot be loaded, whatever the capability allows.
it.each([
  [{ eligible: false, zeroRefund: true, ineligibilityCode: 'window_expired' }, {}, /no refundable unused quota/],
  [{ eligible: false }, { disabledReasonCode: 'window_expired' }, /refund window has expired/],
  [{ eligible: false }, {}, /not eligible/],
  [{ eligible: false, ineligibilityCode: 'a_new_reason' }, {}, /not eligible/],
  [undefined, { submissionEnabled: true }, /cannot be loaded right now/],
  [undefined, undefined, /cannot be loaded right now/],
])('no refund for %o with %o', async (quote, capability, told) => {
  await openRefund(quote, capability);
  expect(body().get('[role=dialog]').text()).toMatch(told);
  expect(body().find('dl').exists()).toBe(false);
});

it('an offer that did not come can be asked for once more', async () => {
  const { service } = await openRefund();
  // The handler is added only now, so the first attempt has failed and the retry is what brings
  // the offer. A quote that says no more than "eligible" is enough to show the list.
  service['GET /api/app/subscription-refund/quote'] = () => ({ eligible: true });
  await button('Retry').trigger('click');
  await flushPromises();
  expect(body().find('dl').exists()).toBe(true);
});

it('an open offer follows what becomes of the plan elsewhere', async () => {
  const { service } = await openRefund({ eligible: true, estimatedRefundAmount: 18 }, { submissionEnabled: true });
  service['GET /api/app/subscription-refund/quote'] = () => ({ eligible: true, estimatedRefundAmount: 45 });
  // Only the capability is loaded again, yet the open dialog has to show the new quote of 45 and
  // not the old 18. Without a currency in the quote the sum is in dollars.
  await useSubscriptionRefundStore().loadCapability();
  await flushPromises();
  expect(body().get('.ui-sum').text()).toContain('$45.00');
});

/**
 * Puts a subscription into the store before the dialog is mounted, so the dialog opens with a
 * known plan. The returned sent reads the bodies of all POST requests so far, which shows both
 * what was sent and how often.
 */
async function openCancellation(subscription: object) {
  const page = startTestPage();
  page.service['GET /api/app/subscription/current'] = () => subscription;
  page.service['POST /api/app/subscription/cancel'] = () => undefined;
  await useSubscriptionStore().fetchCurrentSubscription();
  const dialog = mount(CancelConfirmDialog, { props: { modelValue: true } });
  await flushPromises();
  const choose = (text: string) =>
    body()
      .findAll('[role=radio]')
      .find((one) => one.text() === text)!
      .trigger('click');
  const sent = () => page.requests.filter(({ method }) => method === 'POST').map((one) => JSON.parse(one.body));
  return { dialog, choose, sent };
}

it('a plan is cancelled for a reason; words belong to "something else" only', async () => {
  const { dialog, choose, sent } = await openCancellation({ planType: 'pro', status: 'active' });
  await choose('Too expensive');
  // Choosing the same reason again takes it back, so the button is disabled as if none had been
  // chosen.
  await choose('Too expensive');
  expect(button('Cancel Subscription').attributes('disabled')).toBeDefined();
  await choose('Something else');
  await body().get('textarea').setValue('moving');
  // Changing to another reason drops the words along with their field: "moving" must not come back
  // when "Something else" is chosen again.
  await choose('Too expensive');
  expect(body().find('textarea').exists()).toBe(false);
  await choose('Something else');
  expect(body().get('textarea').element.value).toBe('');
  await body().get('textarea').setValue(' done ');
  await button('Cancel Subscription').trigger('click');
  await flushPromises();
  // One request in all, with the note trimmed from " done " to "done".
  expect(sent()).toEqual([{ reason: 'something_else', note: 'done' }]);
  expect(dialog.emitted('update:modelValue')).toEqual([[false]]);
});

it('in the grace period a cancellation counts at once', async () => {
  // The period still has an end date here, but in the grace period it does not put the
  // cancellation off.
  await openCancellation({ planType: 'pro', status: 'grace_period', currentPeriodEnd: '2026-12-20T12:00:00Z' });
  expect(body().get('[role=dialog]').text()).toMatch(/takes effect immediately/);
});
