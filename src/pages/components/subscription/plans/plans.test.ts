// @vitest-environment happy-dom
import { beforeEach, describe, expect, it } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import { mount } from '@vue/test-utils';
import { startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import type {
  CurrentSubscription,
  Paywall,
  PaywallProduct,
  PaywallSku,
  SubscriptionPlan,
} from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionUpgradeStore } from '#pages/stores/billing/subscription-upgrade.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import type { UpgradeOrder } from '#pages/stores/billing/upgrade-orders.ts';
import { usePlanChoice } from './plan-choice.ts';
import { cardsOf, creditPackCards, periodTabs } from './plan-offers.ts';
import { currentTermMonths, durationLabel, periodEndDate, spansSeveralResets } from './plan-periods.ts';
import { creditsLine, mainPrice, oneTimeLine, priceUnit, saving } from './plan-texts.ts';
import { usePurchase } from './purchase.ts';
import UpgradeOrderDialog from './UpgradeOrderDialog.vue';

/**
 * Tests the plan dialog from paywall data to the guarded purchase and the cancelling of an
 * upgrade. Small factories build SKUs, products and cards, and the cards go through the real
 * mapping, so the tests on texts and choices cover it as well. Tests that touch stores or the
 * service first call startTestPage, then set store state or service answers, and only after that
 * run the code under test. Expected texts are the English messages.
 */
const units = { monthly: 'month', quarterly: 'quarter', yearly: 'year', weekly: 'week' } as const;

/**
 * The part of the code after the hyphen sets the period: "plus-quarterly" gets billingPeriod
 * "quarterly" and unit "quarter". A code without one, such as "free", lasts a month. The fields in
 * more come last and win. The blank highlight is there to be filtered out.
 */
const sku = (skuCode: string, more: Partial<PaywallSku> = {}): PaywallSku =>
  ({
    skuCode,
    billingPeriod: skuCode.split('-')[1] ?? '',
    displayName: '',
    displayHighlights: [' All models ', ' '],
    priceAmount: 20,
    currency: 'USD',
    periodCount: 1,
    periodUnit: units[(skuCode.split('-')[1] ?? '') as keyof typeof units] ?? 'month',
    totalCredits: 1000,
    launched: true,
    saleable: true,
    sortOrder: 0,
    ...more,
  }) as PaywallSku;

/**
 * The monthly credits are copied from the first SKU's total, so a test that sets totalCredits also
 * sets the figure by which upgrades are compared.
 */
const product = (tier: string, skus: PaywallSku[], more: Partial<PaywallProduct> = {}): PaywallProduct =>
  ({ productCode: tier, tier, isTrial: false, monthlyCredits: skus[0]?.totalCredits, skus, ...more }) as PaywallProduct;

const card = (skuCode: string, more?: Partial<PaywallSku>): SubscriptionPlan => {
  // The billing period is forced to monthly so that the card is found in that tab whatever its
  // code. The unit still comes from the code, so card('plus-yearly') lasts a year.
  const paywall = { plans: [product('pro', [sku(skuCode, { ...more, billingPeriod: 'monthly' })])], packs: [] };
  return cardsOf(paywall, 'monthly')[0]!;
};

describe('the paywall', () => {
  // The data is awkward on purpose: the sort orders run backwards, one tier is in capitals, one
  // tier and one pack are unknown, and one pack has no SKU.
  const paywall: Paywall = {
    plans: [
      product('max', [sku('max-monthly', { sortOrder: 3, displayGroupName: ' Each month ' })]),
      product('PLUS', [sku('plus-quarterly'), sku('plus-monthly', { sortOrder: 2 })]),
      product('other', [sku('other-monthly', { sortOrder: 1 })]),
    ],
    packs: [
      product('pack', [sku('a', { sortOrder: 2 })], { productCode: 'pack-large', eligible: false }),
      product('pack', [sku('b')], { productCode: 'pack-odd', eligible: true }),
      product('pack', []),
    ],
  };

  it('becomes tabs with their cards in order', () => {
    // Only the monthly SKU has a group name, which appears trimmed; the other two labels come from
    // the translations.
    expect(periodTabs(paywall).map(({ label }) => label)).toEqual(['Each month', 'Quarterly', 'Yearly']);
    // The unknown tier with sortOrder 1 comes first and is called Pro, the name for tiers that the
    // catalog lacks.
    expect(cardsOf(paywall, 'monthly').map(({ displayName }) => displayName)).toEqual(['Pro', 'Plus', 'Max']);
    expect(cardsOf(paywall, 'quarterly')[0]?.displayHighlights).toEqual(['All models']);
    expect(cardsOf(null, 'monthly')).toEqual([]);
    // With a trial as the only plan, the trial tab is put in front and takes its label and badge
    // from the translations.
    const trial = product('pro', [sku('trial-week')], { isTrial: true });
    expect(periodTabs({ ...paywall, plans: [trial] })[0]).toEqual({ tab: 'trial', label: 'Trial', badge: 'Hot' });
  });

  it('sells credits to those who may buy them', () => {
    const packs = creditPackCards(paywall).map(({ displayName, purchasable }) => [displayName, purchasable]);
    // The unknown pack has sortOrder 0 and comes first under the general title. The large one is
    // saleable, but the user is not eligible. The pack without a SKU gives no row.
    expect(packs).toEqual([
      ['Traffic packs', true],
      ['Large pack', false],
    ]);
  });
});

it('a card tells the price of a month and of the whole term, to the cent', () => {
  const resets = { creditResetPeriodCount: 1, creditResetPeriodUnit: 'month' } as const;
  // The figures fit together: 3 times 18.99 is 56.97, and 59.97 less that is 3, a difference that
  // needs rounding to come out as whole cents.
  const quarter = card('plus-quarterly', {
    priceAmount: 56.97,
    originalPriceAmount: 59.97,
    pricePerResetPeriod: 18.99,
    ...resets,
  });
  expect([mainPrice(quarter), priceUnit(quarter), saving(quarter)]).toEqual(['$18.99', 'Month', 'Save $3']);
  expect(oneTimeLine(quarter)).toEqual({ text: 'Quarter one-time $56.97', formerPrice: '$59.97' });
  expect([creditsLine(quarter), spansSeveralResets(quarter)]).toEqual(['1,000 credits per quarter', true]);
  // An original price equal to the price saves nothing, and a month with a monthly reset spans a
  // single one, so no second price is named.
  const month = card('plus-monthly', { originalPriceAmount: 20, ...resets });
  expect([saving(month), oneTimeLine(month).text]).toEqual([undefined, 'One-time payment, no auto-renewal']);
});

// Each row holds the start, the count, the unit, the last day and the label. From 29 February 2028
// a year leads to a February of 28 days, so the end is 28 - 1, the 27th. The last row has an
// unreadable length and counts as one month.
it.each([
  ['2026-03-15', 1, 'month', '2026-04-14', '1 Month'],
  ['2026-01-31', 1, 'month', '2026-02-27', '1 Month'],
  ['2026-03-01', 1, 'week', '2026-03-07', '1 Week'],
  ['2026-11-30', 1, 'quarter', '2027-02-27', '1 Quarter'],
  ['2028-02-29', 1, 'year', '2029-02-27', '1 Year'],
  ['2026-05-10', 3, 'month', '2026-08-09', '3 Months'],
  ['2026-05-10', 0, 'decade', '2026-06-09', '1 Month'],
])('what begins on %s and lasts %s %s ends on %s', (start, durationValue, unit, end, label) => {
  // The cast lets a unit such as "decade" past the type check, as an unexpected answer of the
  // service would.
  const plan = { durationValue, durationUnit: unit as 'month' };
  // A time without a zone is read as local time, the calendar in which periodEndDate counts; a
  // bare date would be read as UTC.
  expect(periodEndDate(new Date(`${start}T00:00`), plan)).toEqual(new Date(`${end}T00:00`));
  expect(durationLabel(plan)).toBe(label);
});

it('thirty days from the end of January are one month', () => {
  const term = { currentPeriodStart: '2026-01-31T12:00:00Z', currentPeriodEnd: '2026-03-02T12:00:00Z' };
  // No plan is passed, so the 1 can come only from the dates: 30 / 30.4375 rounds up to it.
  expect(currentTermMonths(term as CurrentSubscription, undefined)).toBe(1);
});

describe('the choice of', () => {
  const plans = [card('pro-monthly'), card('free', { priceAmount: 0 })];
  // Puts a subscription into the store, then returns a function that gives a card's permission and
  // label as a pair. paidMode is false here, so whether the user pays depends on the store alone.
  const choose = (subscription: Partial<CurrentSubscription>) => {
    useSubscriptionStore().$patch({
      plans,
      currentSubscription: { status: 'active', ...subscription } as CurrentSubscription,
    });
    const { canStartPlan, planActionLabel } = usePlanChoice(() => false);
    return (plan: SubscriptionPlan) => [canStartPlan(plan), planActionLabel(plan)];
  };
  // The flag is needed beside the plan type, because without it no plan counts as an upgrade.
  const paying = { planType: 'pro-monthly', hasActivePaidSubscription: true };
  // Every case patches the stores, so each starts its own page first. void keeps the hook from
  // returning a value, as Vitest would call a returned function as cleanup.
  beforeEach(() => void startTestPage());

  // The held plan has 1000 credits a month. 2000 for a year is allowed, 500 fails on credits, and
  // 5000 for a week fails on length, 7/30 of a month against 1. Once expired, the same plan is no
  // longer current and can be bought again.
  it.each([
    ['a free user', { planType: 'free' }, 'plus-yearly', 1000, [true, 'Choose plan']],
    ['a free user', { planType: 'free' }, 'free', 0, [false, 'Current']],
    ['a paying user', paying, 'pro-monthly', 1000, [false, 'Current']],
    ['a paying user', paying, 'plus-yearly', 2000, [true, 'Choose plan']],
    ['a paying user', paying, 'plus-monthly', 500, [false, 'Choose plan']],
    ['a paying user', paying, 'max-weekly', 5000, [false, 'Choose plan']],
    ['a user whose plan has ended', { ...paying, status: 'expired' }, 'pro-monthly', 1000, [true, 'Choose plan']],
  ] as const)('%s (%o) in front of %s with %s credits', (_, subscription, code, totalCredits, expected) => {
    expect(choose(subscription)(card(code, { totalCredits }))).toEqual(expected);
  });

  it('a user who is upgrading: only that order goes on', () => {
    const choice = choose(paying);
    // The order is set after choose has returned, which works because the choice reads the store
    // at each call.
    useSubscriptionUpgradeStore().order = {
      status: 'stripe_processing',
      targetPlan: { id: 'plus-monthly' },
    } as UpgradeOrder;
    expect(choice(card('plus-monthly', { totalCredits: 2000 }))).toEqual([true, 'Continue payment']);
    // With 9000 credits and an equal term this plan would be a valid upgrade, so it is the open
    // order that holds it back.
    expect(choice(card('max-monthly', { totalCredits: 9000 }))).toEqual([false, 'Choose plan']);
    // A traffic pack is open to paying users otherwise, yet it waits for the order too.
    expect(choice({ ...card('pack-small'), isTrafficPack: true })[0]).toBe(false);
  });
});

// In the first case the plan is still on offer but already held, so canBuy refuses. In the second
// the paywall has no SKU for it, and the missing offer is reported before canBuy is asked.
it.each([
  [
    'was bought on another device',
    [sku('pro-monthly')],
    'This purchase option is not available for your current plan.',
  ],
  ['is sold no more', [], 'This plan is currently unavailable.'],
])('a plan that %s since its order was opened is not paid', async (_, skus, reason) => {
  const { service, requests } = startTestPage();
  service['GET /api/app/billing/paywall'] = () => ({ plans: [product('pro', skus)], packs: [] });
  service['GET /api/app/subscription/current'] = () => ({ planType: 'pro-monthly', status: 'active' });
  // Reads the store when called, so it sees the subscription that buy has just fetched, not the
  // state at the time of the order.
  const canBuy = () => useSubscriptionStore().currentSubscription?.planType !== 'pro-monthly';
  const { buy } = usePurchase(shallowRef({ plan: card('pro-monthly') }), canBuy);
  await buy();
  expect(
    useUiFeedbackStore()
      .toasts.map(({ message }) => message)
      .join(),
  ).toContain(reason);
  // Only reading requests may have gone out; a payment would need another method.
  expect(requests.filter(({ method }) => method !== 'GET')).toEqual([]);
});

it('whether an upgrade is to be cancelled is no longer asked when it has come to its end', async () => {
  startTestPage();
  const upgrade = useSubscriptionUpgradeStore();
  const order = { id: '1', status: 'stripe_processing', targetPlan: { id: 'plus-monthly' } } as UpgradeOrder;
  upgrade.order = order;
  const props = { plan: card('plus-monthly'), start: new Date(), isOrdered: true };
  // The teleport stub renders the content in place, so that the wrapper can find it.
  const dialog = mount(UpgradeOrderDialog, { props, global: { stubs: { teleport: true } } });
  dialog.getComponent({ name: 'ConfirmDialogShell' }).vm.$emit('cancel');
  // The dialog goes away first, to show that the question outlives it and is still withdrawn when
  // the order ends.
  dialog.unmount();
  const feedback = useUiFeedbackStore();
  expect(feedback.activeConfirm?.title).toBe('Cancel this upgrade?');
  upgrade.order = { ...order, status: 'completed' };
  // Vue runs watchers after the change, not during it, so the result can be checked only a tick
  // later.
  await nextTick();
  expect(feedback.activeConfirm).toBeNull();
});

it('who cancels an upgrade is back at the plans, and reads of no failure', async () => {
  const { service } = startTestPage();
  const upgrade = useSubscriptionUpgradeStore();
  const order = { id: '1', status: 'stripe_processing', targetPlan: { id: 'plus-monthly' } } as UpgradeOrder;
  upgrade.order = order;
  // The service reports a cancelled order with the same status as a failed payment, so the status
  // alone does not tell the two apart.
  service['POST /api/app/subscription-upgrade/1/cancel'] = () => ({ ...order, status: 'failed' });
  const props = { plan: card('plus-monthly'), start: new Date(), isOrdered: true };
  const dialog = mount(UpgradeOrderDialog, { props, global: { stubs: { teleport: true } } });
  await dialog.get('.ui-btn-danger').trigger('click');
  // The click only opens the question; this answers it, and the cancel request follows from that.
  await useUiFeedbackStore().confirm();
  expect(dialog.emitted('close')).toHaveLength(1);
});
