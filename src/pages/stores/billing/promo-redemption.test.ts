// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { promoResultCode, usePromoRedemptionStore, type PromoRedemption } from './promo-redemption.ts';

const path = '/api/app/promo-redemptions';
/**
 * The result code repeats the status, so a test can tell from resultCode which record the store
 * has taken over.
 */
const record = (redemptionId: string, status = 'succeeded'): PromoRedemption => ({
  redemptionId,
  status,
  resultCode: status,
  nominalGrant: 200,
});
const refusal = (code: string) => reply(400, { error: { code, message: '' } });

/**
 * In the returned object `latest` is a holder that the route reads at each request, so setting
 * `latest.latest` changes the next answer. `service` there is the page's table of routes.
 */
function open(latest?: PromoRedemption) {
  vi.useFakeTimers();
  const page = startTestPage();
  const service = { latest };
  page.service[`GET ${path}/latest`] = () => service.latest ?? reply(204);
  page.service['GET /api/app/token-metering/usage-summary'] = () => ({ pending: false });
  const asked = (route: string): number =>
    page.requests.filter(({ method, path: requested }) => `${method} ${requested}` === route).length;
  return { ...page, latest: service, asked, store: usePromoRedemptionStore() };
}

// In both rows the request itself fails, although the latest record has changed from 'old' to
// 'new'. That change has to count for more than the failure.
it.each([
  ['its answer is lost', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['the browser has sent it twice', () => refusal('App:Promo:AlreadyRedeemed')],
])('a code counts as redeemed when %s', async (_, answer) => {
  const { store, service, latest } = open(record('old'));
  service[`POST ${path}`] = () => {
    latest.latest = record('new');
    return answer();
  };
  expect(await store.submit(' CODE ')).toMatchObject({ redemptionId: 'new' });
  expect(store.resultCode).toBe('succeeded');
});

it('a code that was sent from a panel that is left shows in the next one what came of it', async () => {
  const { store, service, latest } = open(record('old'));
  const answer = Promise.withResolvers<PromoRedemption>();
  service[`POST ${path}`] = () => answer.promise;
  const sent = store.submit('CODE');
  // Called while the code is still on its way. The first caller then gets null and the restoring
  // one gets the new record, so the result is reported to one panel only.
  const restored = store.restoreLatest();
  latest.latest = record('new');
  answer.resolve(record('new'));
  expect([await sent, await restored]).toMatchObject([null, { redemptionId: 'new' }]);
  expect([store.resultCode, store.restoring]).toEqual(['succeeded', false]);
});

it('a refusal is told as such; without any answer a further try finds what came of the first', async () => {
  const { store, service, latest } = open(record('old'));
  // The latest record is still 'old' after this refusal, so nothing was redeemed and the refusal's
  // own code is shown.
  service[`POST ${path}`] = () => refusal('App:Promo:CampaignArchived');
  await store.submit('CODE');
  expect([store.current, store.resultCode, store.isUnanswered]).toEqual([null, 'disabled', false]);

  // The route disappears only once the code is sent, so the store can find neither an answer nor a
  // record afterwards. That is what isUnanswered stands for, in contrast to the refusal above.
  service[`POST ${path}`] = () => {
    delete service[`GET ${path}/latest`];
    return Promise.reject(new TypeError('Failed to fetch'));
  };
  await store.submit('OTHER');
  expect([store.resultCode, store.isUnanswered]).toEqual(['failed', true]);
  // The new record exists before the second try begins and must still be reported as what came of
  // the code.
  latest.latest = record('new');
  service[`GET ${path}/latest`] = () => latest.latest;
  service[`POST ${path}`] = () => refusal('App:Promo:AlreadyRedeemed');
  expect(await store.submit('OTHER')).toMatchObject({ redemptionId: 'new' });
  expect(promoResultCode(new Error('no answer'))).toBe('failed');
});

it('a code that is looked into is read every three seconds until it is settled; credits are read once', async () => {
  const { store, service, asked } = open(record('one', 'processing'));
  // The failed read must not end the polling, nor may 'processing'; the third answer settles it.
  // The 30 seconds leave room for about ten reads, so a count of exactly three shows that it
  // stopped.
  const answers = [reply(503), record('one', 'processing'), record('one')];
  service[`GET ${path}/one`] = () => answers.shift();
  await store.restoreLatest();
  await vi.advanceTimersByTimeAsync(2900);
  expect(asked(`GET ${path}/one`)).toBe(0);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(asked(`GET ${path}/one`)).toBe(3);
  expect([store.resultCode, store.polling]).toEqual(['succeeded', false]);
  expect(asked('GET /api/app/token-metering/usage-summary')).toBe(1);
});

it('nothing is read for a panel that has closed, and no later than the sign-in', async () => {
  const { store, service, asked } = open();
  const answer = Promise.withResolvers<object>();
  service[`POST ${path}`] = () => answer.promise;
  const submission = store.submit('CODE');
  // Lets the waiting promise steps run, so that the submission is under way before the panel is
  // reset.
  await vi.advanceTimersByTimeAsync(0);
  store.reset();
  answer.resolve(record('one', 'processing'));
  // The record says 'processing' and would normally be polled. After the reset it is dropped, and
  // no read follows in the next ten seconds.
  expect(await submission).toBeNull();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([store.polling, asked(`GET ${path}/one`)]).toEqual([false, 0]);

  service[`GET ${path}/latest`] = () => record('one', 'processing');
  // Unlike the 503 in the test before, a 401 ends the polling after one read, though 20 seconds
  // would allow several.
  service[`GET ${path}/one`] = () => reply(401);
  await store.restoreLatest();
  await vi.advanceTimersByTimeAsync(20_000);
  expect([store.polling, asked(`GET ${path}/one`)]).toEqual([false, 1]);
});
