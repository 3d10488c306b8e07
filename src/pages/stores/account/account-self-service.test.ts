// @vitest-environment happy-dom
import { describe, expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import type { CreditSummary } from './account-self-service-api.ts';
import { useAccountSelfServiceStore } from './account-self-service.ts';
import { deriveSubscriptionCard } from '#pages/stores/billing/subscription-card.ts';

/**
 * Keys of the test service are method and full path, with `/api/app` in front of the paths that
 * the API objects use.
 */
const usage = 'GET /api/app/token-metering/usage-summary';
const profile = 'GET /api/app/account-self-service/profile';
/**
 * `usedQuota` is left out and the balance is negative on purpose; the displayed texts below depend
 * on both.
 */
const settled = { pending: false, remainingQuota: 1234.5, totalQuota: 2000, accountCreditBalance: -5 };

describe('credits', () => {
  it('that are being settled are read six times, and a call in between begins anew', async () => {
    const { service, requests } = startTestPage();
    vi.useFakeTimers();
    service[usage] = () => ({ ...settled, pending: true });
    const account = useAccountSelfServiceStore();
    // A minute is longer than the whole series of readings, so the count it returns is final.
    const readTimes = async () => {
      await vi.advanceTimersByTimeAsync(60_000);
      return requests.length;
    };

    // Two calls at the same time share one request, as the count of 1 below shows.
    await Promise.all([account.loadCreditSummary(), account.loadCreditSummary()]);
    // The answer does carry figures, but while it is pending they are provisional and placeholders
    // are shown.
    expect([account.creditLoading, account.remainingCreditsText, account.creditUsageText]).toEqual([
      true,
      '--',
      '-- / --',
    ]);
    // The next reading is due after 1,500 ms: at 1,499 there is still one request, one millisecond
    // later there are two.
    await vi.advanceTimersByTimeAsync(1_499);
    expect(requests).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(requests).toHaveLength(2);
    void account.loadCreditSummary();
    // The call in between drops the rest of the old series and starts a full one: 2 requests
    // before it and 6 from it make 8. Had the old series gone on, there would be more.
    expect(await readTimes()).toBe(2 + 6);

    service[usage] = () => settled;
    await account.loadCreditSummary();
    // An unknown figure shows as `--` beside the known total, and the balance of -5 is shown as 0.
    expect([account.remainingCreditsText, account.creditUsageText, account.accountCreditsText]).toEqual([
      '1,234.5',
      '-- / 2,000',
      '0',
    ]);
  });

  it('whose answer never comes can be asked for again', async () => {
    const { service } = startTestPage();
    vi.useFakeTimers();
    service[usage] = () => new Promise<never>(() => {});
    const account = useAccountSelfServiceStore();
    const lost = account.loadCreditSummary();
    // The request never settles, so only the store's own time limit can end the load; by 15
    // seconds it has.
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await lost).toEqual(account.creditSummaryError);
    service[usage] = () => settled;
    expect(await account.loadCreditSummary()).toBeNull();
    expect([account.creditSummary, account.creditSummaryError]).toEqual([settled, null]);
  });
});

it('nothing that was under way reaches the next account', async () => {
  const { service, requests } = startTestPage();
  vi.useFakeTimers();
  // All four routes wait for this one promise, so every answer arrives after the account has
  // ended.
  const answers = Promise.withResolvers<object>();
  for (const route of [usage, profile, 'GET /api/app/user-device', 'POST /api/app/account-self-service/avatar']) {
    service[route] = () => answers.promise;
  }
  const account = useAccountSelfServiceStore();
  const work = [account.loadCreditSummary(), account.loadProfile(), account.loadDevices()];
  const upload = account.uploadAvatar(new File(['x'], 'me.png'));
  // Not awaited: the loading marks have to be cleared at once, while the requests are still open.
  void endAccount();
  expect([account.creditSummaryLoading, account.profileLoading, account.devicesLoading]).toEqual([false, false, false]);
  // A pending answer would start further readings if it were accepted, which is why a minute
  // passes before the check.
  answers.resolve({ ...settled, pending: true });
  await Promise.all(work);
  await upload;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([account.creditSummary, account.profile, account.devices]).toEqual([null, null, []]);
  // The finished upload must not go on to save its picture in the profile of the next account.
  expect(requests.filter(({ method }) => method === 'PUT')).toEqual([]);
});

it('a device that could not be removed stays in the list, with the reason; one that is gone was removed', async () => {
  const { service } = startTestPage();
  service['GET /api/app/user-device'] = () => [{ id: 'a/b', machineId: 'm', status: 'online' }];
  service['POST /api/app/user-device/a%2Fb/revoke'] = () => reply(409, { error: { code: 'App:X', message: 'No.' } });
  const account = useAccountSelfServiceStore();
  await account.loadDevices();
  // The change of status finds the device by its machine id, not by its `id`.
  account.applyDeviceStatusChange('m', 'offline');
  expect(await account.revokeDevice('a/b')).toEqual({ code: 'App:X', message: 'No.' });
  expect(account.devices).toEqual([{ id: 'a/b', machineId: 'm', status: 'offline' }]);
  // The service still refuses the removal with 409, but the list no longer has the device. That
  // counts as success, so the result is null.
  service['GET /api/app/user-device'] = () => [];
  expect(await account.revokeDevice('a/b')).toBeNull();
  expect(account.devices).toEqual([]);
});

it('the user can leave without service and desktop', async () => {
  startTestPage();
  // The teardown rejects and no answer is set up here for the logout request. `backendLogout`
  // still has to resolve and clear its mark, having tried the teardown once.
  const logoutTeardownDaemon = vi.fn(async () => Promise.reject(new Error('no daemon')));
  vi.stubGlobal('desktopApi', { logoutTeardownDaemon });
  const account = useAccountSelfServiceStore();
  await account.backendLogout();
  expect([account.loggingOut, logoutTeardownDaemon.mock.calls.length]).toEqual([false, 1]);
});

/**
 * The time is passed in, so an end at 11:00 is past and the result does not depend on the clock.
 */
const now = Date.parse('2026-12-26T12:00:00Z');
/**
 * The percentage stays at 10 even when the window is reached, so the cases prove that the flag
 * decides.
 */
const window = (reached: boolean) => ({ enabled: true, usedPercent: 10, reached, resetAt: null });
const promotion = { promoRemainingQuota: 10, promoCreditsActive: true };
// The rows also fix the precedence: an expired status wins over an active paid plan, and the
// monthly limit over the five-hour one when both are reached.
it.each<[string, Partial<CreditSummary> | null, string, string | null, boolean]>([
  ['nothing known', null, 'not_subscribed', 'buy_plan', false],
  ['an end that a paid plan does not hide', { subscriptionStatus: 'expired' }, 'expired', 'renew_plan', false],
  [
    'both allowances used up',
    { monthlyWindow: window(true), fiveHourWindow: window(true), upgradeAvailable: true },
    'monthly_limited',
    'upgrade_plan',
    false,
  ],
  ['the shorter one used up', { fiveHourWindow: window(true) }, 'five_hour_limited', 'contact_support', false],
  ['promotion credits without an end', promotion, 'active', null, true],
  ['past ones', { ...promotion, promoCreditsExpiresAt: '2026-12-26T11:00:00Z' }, 'active', null, false],
  ['ones with an end that is no time', { ...promotion, promoCreditsExpiresAt: 'soon' }, 'active', null, false],
])('the card of the subscription tells %s', (_, summary, state, primaryAction, promoAvailable) => {
  // null passes through as null. Any other row starts as a settled, paid account, and its own
  // members come last so that they can override that.
  const known = summary && { pending: false, hasActivePaidSubscription: true, ...summary };
  expect(deriveSubscriptionCard(known, now)).toMatchObject({ state, primaryAction, promoAvailable });
});
