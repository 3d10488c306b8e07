// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { useSubscriptionRefundStore } from './subscription-refund.ts';

const path = '/api/app/subscription-refund';
const request = { id: 'one', status: 'pending', stateVersion: 1, submittedAt: '1', concurrencyStamp: 'a' };
/**
 * `fetch` rejects with a TypeError when no answer arrives, so the page cannot tell whether the
 * service has acted.
 */
const lost = () => Promise.reject(new TypeError('Failed to fetch'));
const refused = () => reply(409, { error: { code: 'App:SubscriptionRefund:Conflict', message: '' } });

/**
 * The fake clock starts before the page and the store, so that their waits obey it. The list is
 * read at each request, which lets a test change it later through `list`.
 */
function open() {
  vi.useFakeTimers();
  const page = startTestPage();
  let items: object[] = [];
  page.service[`GET ${path}`] = () => ({ items, totalCount: items.length });
  return { ...page, store: useSubscriptionRefundStore(), list: (...known: object[]) => void (items = known) };
}

it.each([
  ['the answer is lost', lost],
  ['the browser has sent it twice', refused],
])('a request that the service has taken is found when %s', async (_, answer) => {
  const { store, service, list } = open();
  service[`POST ${path}/submit`] = () => {
    // The request appears in the history only after 5 seconds: at 4 seconds the store must still
    // be searching, and at 8 it must have found it.
    setTimeout(() => list(request), 5000);
    return answer();
  };
  const submission = store.submit('other', null);
  await vi.advanceTimersByTimeAsync(4000);
  expect([store.loading, store.submissionProcessing]).toEqual([true, true]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(await submission).toMatchObject({ id: 'one' });
  expect([store.items.length, store.currentRefund?.id, store.loading, store.error]).toEqual([1, 'one', false, null]);
});

it('a failed look at the operation is no refusal', async () => {
  const { store, service } = open();
  const operation = { operationId: 'op', status: 'processing', retryAfterSeconds: 0 };
  // One answer for each look: a gateway failure, still processing, then submitted with the refund.
  // Stopping at the 502 would lose a request that was taken.
  const answers = [reply(502), operation, { ...operation, status: 'submitted', refund: request }];
  service[`POST ${path}/submit`] = () => operation;
  service[`GET ${path}/operation/op`] = () => answers.shift();
  const submission = store.submit('other', null);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await submission).toMatchObject({ id: 'one' });
});

it.each([
  ['refused', refused, false],
  ['never answered', lost, true],
])('a submission that was %s is open only when nobody knows', async (_, answer, isUndecided) => {
  const { store, service } = open();
  service[`POST ${path}/submit`] = answer;
  const submission = store.submit('other', null);
  // Long enough for the store to give up its search of a history that stays empty.
  await vi.advanceTimersByTimeAsync(20_000);
  expect([await submission, store.isUndecided()]).toEqual([null, isUndecided]);
  expect(store.error).not.toBeNull();
});

it('without the history nothing is sent: a former request would pass for the new one', async () => {
  const { store, service, requests } = open();
  // The history cannot be read, so there is nothing to tell a new request from a former one. The
  // submission ends before its POST, and hence nothing is undecided either.
  service[`GET ${path}`] = () => reply(503);
  expect(await store.submit('other', null)).toBeNull();
  expect(requests.some(({ method }) => method === 'POST')).toBe(false);
  expect(store.isUndecided()).toBe(false);
});

it('a withdrawal whose answer was lost has happened; one that came too late shows how the request stands', async () => {
  const { store, service, list } = open();
  list(request);
  await store.loadHistory();
  service[`POST ${path}/one/withdraw`] = lost;
  // The version rises with each state, from 1 to 2 and then 3, as it would at the service. The
  // POST stays lost both times, so only this second look decides between false and true.
  service[`GET ${path}/one`] = () => ({ ...request, status: 'processing', stateVersion: 2 });
  expect([await store.withdraw(store.items[0]!), store.items[0]?.status]).toEqual([false, 'processing']);
  service[`GET ${path}/one`] = () => ({ ...request, status: 'withdrawn', stateVersion: 3 });
  expect([await store.withdraw(store.items[0]!), store.items[0]?.status]).toEqual([true, 'withdrawn']);
});

it('the next account finds nothing of the former one', async () => {
  const { store, service, list } = open();
  // Held open so that the quote is answered after the account has ended.
  const quote = Promise.withResolvers<object>();
  service[`GET ${path}/quote`] = () => quote.promise;
  list(request);
  // No answer is set up for the capability, so the store falls back to its "unavailable" one.
  await Promise.all([store.loadHistory(), store.loadCapability()]);
  expect(store.capability?.disabledReasonCode).toBe('unavailable');
  void store.loadQuote();
  // Lets the request for the quote go out before the account ends.
  await vi.advanceTimersByTimeAsync(0);
  void endAccount();
  quote.resolve({ eligible: true });
  await vi.advanceTimersByTimeAsync(0);
  // `loading` must be false as well: the late end of the former account's call may not disturb the
  // count.
  expect([store.items, store.capability, store.quote, store.loading]).toEqual([[], null, null, false]);
});
