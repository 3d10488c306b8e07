// @vitest-environment happy-dom
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useAuthStore } from './index.ts';
import { grantFor, reply, startTestPage, tokenFor } from './testing.ts';

/**
 * Sign-ins with a code and renewals share this key, so a test swaps the answer between two calls
 * to decide what the next one gets.
 */
const token = 'POST /api/auth/token';

/**
 * Restoring comes first, so that nothing read from the storage can mix with the sign-in under
 * test. The account comes from the granted token and not from the email, which stays the same for
 * every account.
 */
async function signedIn(account = 'mara') {
  const page = startTestPage();
  const auth = useAuthStore();
  await auth.restore();
  page.service[token] = () => grantFor(account);
  await auth.loginWithOtp('mara@example.com', '123456');
  // Sign-ins go to the same address, so only the grant type in the body tells a renewal apart.
  const refreshes = () => page.requests.filter(({ body }) => body.includes('grant_type=refresh_token'));
  return { ...page, auth, refreshes };
}
/**
 * A timer fires after the promise callbacks already queued, which gives work that nobody awaits,
 * such as saving the tokens, the chance to finish.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
/**
 * Expects base64 around JSON. An entry left as plain JSON would make `atob` throw, so a successful
 * read also shows that the entry went through the encryption of the test page.
 */
const stored = () => JSON.parse(atob(localStorage.getItem('varlune_auth') ?? 'bnVsbA==')) as unknown;

describe('a token', () => {
  it('is renewed from 95 % of its life on, once for all who ask together', async () => {
    // Only the clock is faked. Real timers keep running, so waits inside the store still end.
    vi.useFakeTimers({ toFake: ['Date'] });
    const start = Date.now();
    const { auth, service, refreshes } = await signedIn();
    expect(auth.expiresAt).toBe(start + 3_600_000);

    // The token lives 3,600,000 ms, and 95 % of that is 3,420,000. One millisecond earlier the
    // held token must still be handed out without a request.
    vi.setSystemTime(start + 3_419_999);
    expect(await auth.getValidAccessToken()).toEqual({ success: true, token: tokenFor('mara') });
    expect(refreshes()).toHaveLength(0);

    service[token] = () => grantFor('mara', '2');
    vi.setSystemTime(start + 3_420_000);
    // All ten calls start before the first answer arrives and hold the same refresh token, so they
    // must join one request and get the same new token.
    const results = await Promise.all(Array.from({ length: 10 }, () => auth.getValidAccessToken()));
    expect(new Set(results.map((result) => result.success && result.token))).toEqual(new Set([tokenFor('mara', '2')]));
    expect(refreshes()).toHaveLength(1);
  });

  it('keeps its refresh token when the service sends no new one', async () => {
    const { auth, service, refreshes } = await signedIn();
    service[token] = () => ({ access_token: tokenFor('mara', '2'), expires_in: 3600 });
    await auth.getValidAccessToken(true);
    await auth.getValidAccessToken(true);
    // Index 1 is the second renewal. It can only send the original refresh token if the first
    // renewal carried it over from the request.
    expect(refreshes()[1]?.body).toContain('refresh_token=refresh-mara');
    expect(stored()).toMatchObject({ refreshToken: 'refresh-mara' });
  });

  // Each row gives the title, the answer to the renewal, whether the sign-in survives it, and the
  // error once the old token has run out too. Of these answers, only `invalid_grant` is final.
  it.each([
    ['refused for good', () => reply(400, { error: 'invalid_grant' }), false, 'permanent'],
    ['out of service', () => reply(503), true, 'temporary'],
    ['answered with nonsense', () => ({}), true, 'temporary'],
    ['not reached', () => Promise.reject(new TypeError('offline')), true, 'temporary'],
  ])('whose renewal is %s ends the sign-in or not', async (_, answer, staysSignedIn, error) => {
    vi.useFakeTimers({ toFake: ['Date'] });
    const { auth, service } = await signedIn();
    service[token] = answer;
    // The old token has nearly an hour left, so a failed renewal still succeeds with it. The final
    // refusal is left out here because it would end the sign-in before the clock moves.
    if (staysSignedIn) expect(await auth.getValidAccessToken(true)).toEqual({ success: true, token: tokenFor('mara') });
    // Exactly one lifetime later the old token counts as expired, so nothing is left to fall back
    // on and the error itself becomes visible.
    vi.setSystemTime(Date.now() + 3_600_000);
    expect(await auth.getValidAccessToken()).toEqual({ success: false, error });
    expect(auth.isSignedOut).toBe(!staysSignedIn);
    expect(stored() === null).toBe(!staysSignedIn);
    expect(useUiFeedbackStore().activeConfirm === null).toBe(staysSignedIn);
  });

  it('that nothing can renew ends the sign-in, which says why', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    const { auth, service } = await signedIn();
    // The grant for the second account has no refresh token. The one held for the first account
    // must not be carried over, or the expired token would look renewable.
    service[token] = () => ({ access_token: tokenFor('noor'), expires_in: 3600 });
    await auth.loginWithOtp('noor@example.com', '123456');
    vi.setSystemTime(Date.now() + 3_600_000);
    expect(await auth.getValidAccessToken()).toEqual({ success: false, error: 'permanent' });
    expect([auth.isSignedOut, useUiFeedbackStore().activeConfirm?.mode]).toEqual([true, 'alert']);
  });
});

describe('signing out', () => {
  it('is final for a renewal under way, and the host hears of nothing else', async () => {
    const { auth, service, host, hostStates } = await signedIn();
    const answer = Promise.withResolvers<object>();
    const hostIsDone = Promise.withResolvers<void>();
    service[token] = () => answer.promise;
    // The host is held back so that the renewal finishes while the sign-out is still waiting,
    // which is the order that could bring the old sign-in back.
    host.answer = async () => {
      await hostIsDone.promise;
      return { ok: true, data: undefined };
    };
    const renewal = auth.getValidAccessToken(true);
    const signedOut = auth.logout();
    // Checked without awaiting anything: page and storage must be empty as soon as `logout`
    // returns.
    expect([auth.accessToken, auth.refreshToken, stored()]).toEqual([null, null, null]);

    answer.resolve(grantFor('mara', '2'));
    // The late grant is dropped. The error is "temporary" because the service did not refuse, and
    // no token is left to fall back on.
    expect(await renewal).toEqual({ success: false, error: 'temporary' });
    hostIsDone.resolve();
    await signedOut;
    await settled();
    expect(hostStates.at(-1)).toEqual({ state: 'unauthenticated' });
    expect(stored()).toBeNull();
  });

  it('happens again after a new sign-in, though the host still ends the first one', async () => {
    const { auth, host } = await signedIn();
    // A host that never answers blocks its queue for good. The sign-in below therefore never
    // settles and cannot be awaited; the test watches `isAuthenticated` instead.
    host.answer = () => new Promise(() => {});
    void auth.logout();
    void auth.loginWithOtp('mara@example.com', '123456');
    await vi.waitUntil(() => auth.isAuthenticated);
    // The promise of the first sign-out is still pending. Merely returning it here would leave the
    // new tokens in place.
    void auth.logout();
    expect(auth.isAuthenticated).toBe(false);
  });
});

it('another account finds every store empty, the same one keeps them', async () => {
  const { auth, service } = await signedIn('mara');
  const accountsAtReset: unknown[] = [];
  // Records who is signed in at the moment the stores are reset. The listener is removed when the
  // test ends, so that it does not hear of later accounts.
  onTestFinished(onAccountEnd(() => void accountsAtReset.push(auth.userId)));
  const ticket = accountTicket();
  service[token] = () => grantFor('mara', '2');
  await auth.getValidAccessToken(true);
  expect(ticket.isCurrent).toBe(true);
  service[token] = () => grantFor('noor');
  await auth.loginWithOtp('noor@example.com', '123456');
  // One entry shows that the renewal for the same account reset nothing, and its null shows that
  // the old account was gone before the reset while the new one had not yet been set.
  expect(accountsAtReset).toEqual([null]);
  expect(ticket.isCurrent).toBe(false);
});

describe('the sign-in in the storage', () => {
  it('is read again, and a readable one of earlier versions is encrypted at once', async () => {
    startTestPage();
    localStorage.setItem(
      'varlune_auth',
      JSON.stringify({ accessToken: tokenFor('mara'), expiresAt: Date.now() + 9999 }),
    );
    const auth = useAuthStore();
    // Before `restore` has finished, the store must not claim that the user is signed out, since
    // the storage has not been read.
    expect(auth.isSignedOut).toBe(false);
    await auth.restore();
    expect(auth.userId).toBe('mara');
    expect(stored()).toMatchObject({ accessToken: tokenFor('mara'), refreshAt: null });
  });

  it('is left out where the system keeps no secrets', async () => {
    startTestPage();
    // Without encryption the entry must go instead of staying readable, while the sign-in lives on
    // in memory for this run.
    vi.stubGlobal('varlune', { secureStorage: { encrypt: async () => ({ status: 'unavailable' }) } });
    localStorage.setItem('varlune_auth', JSON.stringify({ accessToken: tokenFor('mara') }));
    const auth = useAuthStore();
    await auth.restore();
    expect(auth.userId).toBe('mara');
    expect(localStorage.getItem('varlune_auth')).toBeNull();
  });

  it('waits until this computer is a device; giving that up gives up the sign-in', async () => {
    const { service } = startTestPage();
    const auth = useAuthStore();
    service[token] = () => grantFor('mara');
    auth.beginDeviceRegistration();
    await auth.loginWithOtp('mara@example.com', '123456');
    // Signed in, yet neither ready to load the account's data nor stored, because the device is
    // still missing.
    expect([auth.isAuthenticated, auth.canBootstrapAuthenticatedData, stored()]).toEqual([true, false, null]);
    auth.cancelDeviceRegistration();
    expect(auth.isAuthenticated).toBe(false);

    auth.beginDeviceRegistration();
    await auth.loginWithOtp('mara@example.com', '123456');
    auth.completeDeviceRegistration();
    // Saving is not awaited by `completeDeviceRegistration`, so the storage is looked at one timer
    // later.
    await settled();
    expect([auth.canBootstrapAuthenticatedData, stored()]).toMatchObject([true, { refreshToken: 'refresh-mara' }]);
  });
});

it('a host that has forgotten the sign-in is told anew', async () => {
  const { auth, host, hostStates } = await signedIn();
  expect(auth.localCliAuthenticationGeneration).toBe(1);
  const error = { category: 'authentication', code: 'authentication_required', message: '', retryable: false } as const;
  const answers = [{ ok: false, error } as const];
  // The first call is refused and each later one accepted: the update fails, then the state is
  // handed over from the start, which raises the generation from 1 to 2.
  host.answer = async () => answers.pop() ?? { ok: true, data: undefined };
  hostStates.length = 0;
  expect(await auth.ensureLocalCliAuthentication()).toBe(true);
  expect(hostStates.map(({ state }) => state)).toEqual(['authenticated', 'authenticated']);
  expect(auth.localCliAuthenticationGeneration).toBe(2);
});

it('one-time codes: the service tells how long to wait, three failures show more help', async () => {
  const { service } = startTestPage();
  const auth = useAuthStore();
  const send = 'POST /api/auth/email-otp/send';
  const error = { code: 'Tessimor:Auth:OtpSendTooFrequent', data: { retryAfterSeconds: 42 } };
  service[send] = () => reply(429, { error });
  expect(await auth.sendOtp('mara@example.com')).toBe(false);
  // Being asked to wait is no failure of the service, so the streak stays at 0 and the countdown
  // takes the 42 seconds from the reply.
  expect([auth.otpCountdown, auth.otpFailureStreak]).toEqual([42, 0]);
  expect(auth.otpError).toContain('42');

  service[send] = () => reply(500);
  // Three replies with status 500 bring the streak to 3, where the hint appears; the next success
  // sets it back to 0.
  for (let time = 0; time < 3; time++) await auth.sendOtp('mara@example.com');
  expect(auth.otpShowFallbackHint).toBe(true);
  service[send] = () => ({});
  expect(await auth.sendOtp('mara@example.com')).toBe(true);
  expect([auth.otpCountdown, auth.otpShowFallbackHint, auth.otpError]).toEqual([60, false, null]);

  // Who has gone back enters the code that he has, as long as it was not used.
  service[send] = () => reply(429, { error });
  auth.resetOtpState();
  expect(await auth.sendOtp('mara@example.com')).toBe(true);
  expect([auth.otpCountdown, auth.otpError]).toEqual([42, null]);
  service['POST /api/auth/token'] = () => grantFor('mara');
  expect(await auth.loginWithOtp('mara@example.com', '123456')).toBe(true);
  // The sign-in has used up the code, so the same 429 reply that counted as success before is now
  // a failure.
  expect(await auth.sendOtp('mara@example.com')).toBe(false);
});
