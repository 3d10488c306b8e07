// @vitest-environment happy-dom
import { describe, expect, it, vi } from 'vitest';
import { reply, startTestPage, type ServiceRequest } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { getPlatformAdapter, setPlatformAdapter } from '#pages/platform/index.ts';
import { openHostedPaymentAction } from './hosted-payment.ts';
import { useSubscriptionUpgradeStore } from './subscription-upgrade.ts';
import type { UpgradeOrder } from './upgrade-orders.ts';

const root = '/api/app/subscription-upgrade';
const link = 'https://checkout.stripe.com/pay/1#secret';
const paymentAction = { type: 'hosted_payment_action', url: link } as const;
const refusal = (reason: string) => reply(409, { error: { code: `App:SubscriptionUpgrade:${reason}`, message: '' } });

const orderOf = (status: UpgradeOrder['status'], stateVersion = 1, more: Partial<UpgradeOrder> = {}): UpgradeOrder => ({
  id: 'x',
  status,
  stateVersion,
  targetPlan: { id: 'max', skuCode: 'max', code: 'max', name: 'Max' },
  sourcePlan: { name: 'Pro' },
  paidQuota: { totalUnits: 10, usedUnits: 1, remainingUnits: 9 },
  paymentAction: null,
  ...more,
});

function open() {
  const page = startTestPage();
  vi.useFakeTimers();
  const desktop = {
    prepareCheckoutReturn: vi.fn(async () => ({
      successUrl: 'http://127.0.0.1:1/s',
      cancelUrl: 'http://127.0.0.1:1/c',
    })),
    updateCheckoutReturnExpiry: vi.fn(async () => true),
    openExternal: vi.fn(),
  };
  setPlatformAdapter({ ...getPlatformAdapter(), ...desktop });
  const { service, requests } = page;
  const answer = (route: string, ...answers: (object | undefined)[]) => {
    service[route] = () => (answers.length > 1 ? answers.shift() : answers[0]);
  };
  answer(`GET ${root}/active`, undefined);
  const count = (path: string) => requests.filter((request) => request.path.endsWith(path)).length;
  const store = useSubscriptionUpgradeStore();
  /** Holds the order, as far as the service has got. */
  const hold = async (order: UpgradeOrder) => {
    answer(`GET ${root}/active`, order);
    answer(`GET ${root}/${order.id}`, order);
    await store.restoreActive();
    await vi.advanceTimersByTimeAsync(0);
    store.stopPolling();
    answer(`GET ${root}/active`, undefined);
  };
  return { ...page, ...desktop, answer, count, store, hold };
}
const keyOf = ({ body }: ServiceRequest): string => (JSON.parse(body) as { idempotencyKey: string }).idempotencyKey;

it('an upgrade: confirmed, paid in the browser, followed to its end; then the plan is read once', async () => {
  const { store, answer, count, openExternal } = open();
  answer(`POST ${root}/confirm`, { order: orderOf('stripe_processing'), paymentAction });
  answer(`GET ${root}/x`, orderOf('stripe_processing'), orderOf('payment_confirmed', 2), orderOf('completed', 3));
  const result = await store.confirmForCurrentPlatform('max');
  expect(await store.executePaymentAction(result?.paymentAction)).toBe(true);
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(link);

  await vi.advanceTimersByTimeAsync(0);
  expect(store.order?.paymentAction).toEqual(paymentAction);
  await vi.advanceTimersByTimeAsync(2_000);
  expect([store.order?.status, store.order?.paymentAction, store.canCancel]).toEqual([
    'payment_confirmed',
    null,
    false,
  ]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([store.order, store.canStartAttempt, count('/x'), count('/subscription/current')]).toEqual([null, true, 3, 1]);
});

it('a payment that never comes back is followed for two minutes, and again when the user continues', async () => {
  const { store, hold, count } = open();
  await hold(orderOf('stripe_processing', 1, { paymentAction }));
  await store.executePaymentAction();
  await vi.advanceTimersByTimeAsync(600_000);
  const reads = count('/x');
  expect(reads).toBeGreaterThan(55);
  expect(reads).toBeLessThan(65);
  await store.executePaymentAction();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(count('/x')).toBe(reads + 6);
  expect(store.canCancel).toBe(true);
});

describe('a confirmation', () => {
  it('of unknown fate is repeated with its key; another plan gets another one', async () => {
    const { store, requests } = open();
    for (const plan of ['max', 'max', 'plus']) await store.confirmForCurrentPlatform(plan);
    const [first, second, third] = requests.filter(({ path }) => path.endsWith('/confirm')).map(keyOf);
    expect(second).toBe(first);
    expect(third).not.toBe(first);
    expect(store.error).toEqual({ code: null, messageKey: 'subscriptionUpgrade.errors.generic' });
  });

  it('is sent once, however often it is asked for', async () => {
    const { store, answer, count, prepareCheckoutReturn } = open();
    answer(`POST ${root}/confirm`, { order: orderOf('stripe_processing', 1, { paymentAction }) });
    const answers = await Promise.all(Array.from({ length: 10 }, () => store.confirmForCurrentPlatform('max')));
    expect(answers.filter(Boolean)).toHaveLength(1);
    expect([count('/confirm'), prepareCheckoutReturn.mock.calls.length]).toEqual([1, 1]);
  });

  it('is not sent for the account that signed in meanwhile', async () => {
    const { store, count, prepareCheckoutReturn } = open();
    const prepared = Promise.withResolvers<{ successUrl: string; cancelUrl: string }>();
    prepareCheckoutReturn.mockReturnValue(prepared.promise);
    const confirmation = store.confirmForCurrentPlatform('max');
    void endAccount();
    prepared.resolve({ successUrl: 's', cancelUrl: 'c' });
    expect([await confirmation, count('/confirm'), store.error, store.confirming]).toEqual([null, 0, null, false]);
  });

  it('whose key belongs to an order that is over gets another one', async () => {
    const { store, answer, requests } = open();
    const conflict = 'IDEMPOTENCY_KEY_CONFLICT';
    answer(`POST ${root}/confirm`, refusal(conflict), refusal(conflict));
    for (const plan of ['max', 'max']) await store.confirmForCurrentPlatform(plan);
    const keys = requests.filter(({ path }) => path.endsWith('/confirm')).map(keyOf);
    expect(new Set(keys).size).toBe(2);
    expect(store.error?.messageKey).toBe('subscriptionUpgrade.errors.idempotencyKeyConflict');
  });

  it('that another order stands in the way of shows that order', async () => {
    const { store, answer } = open();
    answer(`POST ${root}/confirm`, refusal('ACTIVE_UPGRADE_EXISTS'));
    answer(`GET ${root}/active`, orderOf('stripe_processing', 1, { id: 'other', paymentAction }));
    await store.confirmForCurrentPlatform('max');
    expect([store.order?.id, store.error?.messageKey]).toEqual([
      'other',
      'subscriptionUpgrade.errors.activeUpgradeExists',
    ]);
  });
});

describe('answers that cross', () => {
  it.each<[UpgradeOrder, UpgradeOrder, string]>([
    [orderOf('restoring', 4), orderOf('failed', 4), 'failed'],
    [orderOf('compensation_pending', 4), orderOf('restoring', 4), 'compensation_pending'],
    [orderOf('gateway_finalizing', 4), orderOf('completed', 3), 'gateway_finalizing'],
  ])('leave the newest record: %#', async (held, late, status) => {
    const { store, hold, answer } = open();
    await hold(held);
    answer(`GET ${root}/x`, late);
    await store.queryOrder();
    expect(store.order?.status).toBe(status);
  });

  it('do not take an order away that was made after the question', async () => {
    const { store, service, answer } = open();
    const none = Promise.withResolvers<undefined>();
    service[`GET ${root}/active`] = () => none.promise;
    const restored = store.restoreActive();
    answer(`POST ${root}/confirm`, { order: orderOf('stripe_processing', 1, { paymentAction }) });
    await store.confirmForCurrentPlatform('max');
    none.resolve(undefined);
    await restored;
    expect(store.order?.id).toBe('x');
  });

  it('leave the estimate for the plan looked at last', async () => {
    const { store, service } = open();
    const estimates = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
    const asked = estimates.values();
    service[`POST ${root}/preview`] = () => asked.next().value!.promise;
    const previews = [store.loadPreview('max'), store.loadPreview('plus')];
    await vi.advanceTimersByTimeAsync(0);
    estimates[1]!.resolve({ currency: 'second' });
    await previews[1];
    expect(store.previewing).toBe(false);
    estimates[0]!.resolve({ currency: 'first' });
    await previews[0];
    expect(store.preview?.currency).toBe('second');
  });
});

it('an expired way to pay is asked for anew, and told when there is none', async () => {
  const { store, hold, answer, openExternal } = open();
  const expired = { ...paymentAction, expiresAt: new Date(Date.now() + 3_000).toISOString() };
  await hold(orderOf('stripe_processing', 1, { paymentAction: expired }));
  expect(await store.executePaymentAction()).toBe(false);
  expect(store.paymentErrorKey).toBe('subscriptionUpgrade.errors.paymentActionUnavailable');
  answer(`GET ${root}/x`, orderOf('stripe_processing', 2, { paymentAction }));
  expect(await store.executePaymentAction()).toBe(true);
  expect([store.paymentErrorKey, openExternal.mock.calls.length]).toEqual([null, 1]);
});

it('what kept the user from paying an order is not said of the next one', async () => {
  const { store, hold, answer } = open();
  await hold(orderOf('stripe_processing'));
  await store.executePaymentAction();
  expect(store.paymentErrorKey).not.toBeNull();
  answer(`GET ${root}/x`, orderOf('failed', 2));
  await store.queryOrder();
  answer(`POST ${root}/confirm`, { order: orderOf('stripe_processing', 1, { id: 'next', paymentAction }) });
  await store.confirmForCurrentPlatform('max');
  expect([store.order?.id, store.paymentErrorKey]).toEqual(['next', null]);
});

it('a refused cancellation changes nothing and is told', async () => {
  const { store, hold, answer } = open();
  await hold(orderOf('freezing'));
  answer(`POST ${root}/x/cancel`, refusal('ORDER_NOT_CANCELLABLE'));
  expect(await store.cancel()).toBeNull();
  expect([store.order?.status, store.error?.messageKey]).toEqual([
    'freezing',
    'subscriptionUpgrade.errors.orderNotCancellable',
  ]);
});

const path = '/payment/subscription-upgrade/';
const id = '0b9d3c52-6f0f-4f6e-8a52-3f1a3c0f7b11';
it.each([
  [`https://varlune.example${path}action/t-1_x/`, true],
  [`https://varlune.example${path}return?orderId=${id}`, true],
  [`https://varlune.example${path}return?orderId=1`, false],
  [`https://varlune.example${path}action/a/b`, false],
  [`https://varlune.example${path}action/a#b`, false],
  [`https://elsewhere.example${path}action/a`, false],
  [`http://varlune.example${path}action/a`, false],
  [`https://me:secret@varlune.example${path}action/a`, false],
  [`http://localhost:8080${path}action/a`, true],
  [`http://192.168.1.7${path}action/a`, true],
  [`http://192.169.1.7${path}action/a`, false],
  [`http://172.31.0.1${path}action/a`, true],
  [`ftp://localhost${path}action/a`, false],
  ['https://checkout.stripe.com/c/pay#fragment', true],
  ['http://checkout.stripe.com/c/pay', false],
  ['no link', false],
])('the payment link %s is followed: %s', (address, accepted) => {
  const { openExternal } = open();
  const hosts = { serverOrigin: 'https://varlune.example', checkoutHost: 'checkout.stripe.com' };
  expect(openHostedPaymentAction(address, hosts).accepted).toBe(accepted);
  expect(openExternal).toHaveBeenCalledTimes(accepted ? 1 : 0);
});
