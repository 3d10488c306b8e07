// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { useSubscriptionStore } from './subscription.ts';

const current = 'GET /api/app/subscription/current';
const records = 'GET /api/app/subscription/payment-records';

/** Each request is answered when and as the test says. */
function open(route: string) {
  const page = startTestPage();
  const asked: PromiseWithResolvers<object>[] = [];
  page.service[route] = () => {
    const answer = Promise.withResolvers<object>();
    asked.push(answer);
    return answer.promise;
  };
  const isAsked = (times: number) => vi.waitUntil(() => asked.length === times);
  return { ...page, asked, isAsked, store: useSubscriptionStore() };
}

it('of answers that cross the one asked for last stays; a later failure does not spoil an earlier answer', async () => {
  const { store, asked, isAsked } = open(current);
  const reads = [store.fetchCurrentSubscription(), store.fetchCurrentSubscription(), store.fetchCurrentSubscription()];
  await isAsked(3);
  asked[1]!.resolve({ planType: 'plus-monthly' });
  await reads[1];
  asked[0]!.resolve({ planType: 'pro-monthly' });
  expect(await reads[0]).toMatchObject({ planType: 'pro-monthly' });
  expect(store.loading).toBe(true);
  asked[2]!.resolve(reply(503));
  expect(await reads[2]).toBeNull();
  expect([store.currentSubscription?.planType, store.loading, store.error?.code]).toEqual([
    'plus-monthly',
    false,
    null,
  ]);
});

it('an answer for an account that has left is dropped', async () => {
  const { store, asked, isAsked } = open(current);
  const read = store.fetchCurrentSubscription();
  await isAsked(1);
  void endAccount();
  const next = store.fetchCurrentSubscription();
  await isAsked(2);
  asked[0]!.resolve({ planType: 'max-yearly' });
  expect([await read, store.currentSubscription, store.loading]).toEqual([null, null, true]);
  asked[1]!.resolve({ status: 'active' });
  await next;
  expect([store.currentSubscription?.planType, store.loading]).toEqual(['free', false]);
});

it('what the service asks the former user before it switches is not asked the next one', async () => {
  const { store, asked, isAsked } = open('POST /api/app/subscription/switch-token-mode');
  const switching = store.switchTokenMode('local');
  await isAsked(1);
  void endAccount();
  asked[0]!.resolve({ switched: false, requiresConfirmation: true, runningAgents: [{ name: 'Otto' }] });
  expect(await switching).toBeNull();
});

it.each([
  ['App:Subscription:AlreadyActive', 'x', /already have|已/],
  ['App:Other:Thing', 'In the words of the service.', /^In the words of the service\.$/],
])('%s "%s" is told to the user', async (code, message, told) => {
  const { store, service } = open(current);
  service['POST /api/app/subscription/cancel'] = () => reply(400, { error: { code, message } });
  service[current] = () => ({ planType: 'pro-monthly', status: 'active' });
  expect(await store.cancelSubscription({ reason: 'price' })).toBe(false);
  expect(store.error).toEqual({ code, message: expect.stringMatching(told) });
});

it('without a query the page of payments on the screen is read anew, as its filters say', async () => {
  startTestPage();
  const read = vi.fn(async (_address: URL) => new Response('{"items":[],"totalCount":0}'));
  vi.stubGlobal('fetch', read);
  const store = useSubscriptionStore();
  await store.fetchPaymentRecords({ skipCount: 0, status: '', type: 'refund' });
  await store.fetchPaymentRecords();
  expect(read.mock.calls.map(([address]) => address.search)).toEqual(Array(2).fill('?skipCount=0&type=refund'));
  expect(records).toContain(read.mock.calls[0]?.[0].pathname);
});

it('a larger plan is looked for above the present one', async () => {
  const { store, service } = open(current);
  const plan = (planType: string, sortOrder: number, more = {}) => ({
    planType,
    sortOrder,
    launched: true,
    purchasable: true,
    ...more,
  });
  service['GET /api/app/subscription/plans'] = () => [plan('plus', 2), plan('max', 3, { purchasable: false })];
  service[current] = () => ({ planType: 'plus' });
  await store.fetchPlans();
  expect(store.hasUpgradablePlan).toBe(true);
  await store.fetchCurrentSubscription();
  expect(store.hasUpgradablePlan).toBe(false);
});

it.each([
  ['lost', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['the refusal of a second sending', () => reply(400, { error: { code: 'App:Subscription:CannotCancel' } })],
])('a cancellation has happened although its answer was %s', async (_, answer) => {
  const { store, service } = open(current);
  service['POST /api/app/subscription/cancel'] = answer;
  service[current] = () => ({ planType: 'pro-monthly', status: 'cancelled' });
  expect([await store.cancelSubscription({ reason: 'price' }), store.error]).toEqual([true, null]);
});

it('a change that the service makes after the user was told that it failed is shown', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { store, service, asked, isAsked } = open('PUT /api/app/subscription/overage-policy');
  service[current] = () => ({ planType: 'pro-monthly', overagePolicy: 'cap' });
  const change = store.updateOveragePolicy('auto_track_a_fallback');
  await isAsked(1);
  await vi.advanceTimersByTimeAsync(15_000);
  expect([await change, store.currentSubscription?.overagePolicy]).toEqual([false, 'cap']);
  service[current] = () => ({ planType: 'pro-monthly', overagePolicy: 'auto_track_a_fallback' });
  asked[0]!.resolve({});
  await vi.waitFor(() => expect(store.currentSubscription?.overagePolicy).toBe('auto_track_a_fallback'));
});
