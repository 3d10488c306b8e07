/*
 * Runs BrowserReturns against real servers on the loopback address, with fetch and raw sockets in
 * the part of the browser. The injected openExternal hands the sign-in address to the test instead
 * of opening it, and a manual clock drives the time limits. Each test gets its own folder and its
 * own instance, and some replace the instance to play a restart.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { BrowserReturns } from './index.ts';

/**
 * The ampersand tests the encoding: left bare in the query, it would split the id and add a
 * parameter to the list of names that the first test compares.
 */
const CLIENT = { provider: 'google', clientId: 'client & id' };

describe('the browser comes back', () => {
  let clock: ManualClock;
  let locale: string;
  let returns: BrowserReturns;
  let openExternal: (url: string) => Promise<unknown>;
  let opened: PromiseWithResolvers<URL>;
  let folder: string;

  // Called again within a test to play a restart: the new instance shares only the checkout file
  // and the clock with the old one. Port 0 lets the system choose a free port.
  const begin = () =>
    new BrowserReturns({
      authorizationEndpoint: 'https://accounts.example/o/oauth2/v2/auth',
      // Wrapped in a function so that a test can still swap openExternal after the instance is
      // built; the locale below works the same way.
      openExternal: (url) => openExternal(url),
      readLocale: () => locale,
      checkoutFile: join(folder, 'checkout.json'),
      clock,
      signInPort: 0,
    });

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'browser-returns-'));
    clock = new ManualClock(Date.parse('2026-01-01'));
    locale = 'en-US';
    opened = Promise.withResolvers();
    // Reads the variable at the time of the call, so it settles whichever promise is current then.
    openExternal = async (url) => opened.resolve(new URL(url));
    returns = begin();
  });

  afterEach(async () => {
    // Must come first, as open servers and their timers would outlive the test. The checkout file
    // is written without being awaited, so the removal below may meet a write under way and
    // retries.
    returns.close();
    await rm(folder, { recursive: true, maxRetries: 3 });
  });

  /** Starts a sign-in and answers what the browser was sent to and how it can come back. */
  const start = async (prompt?: string) => {
    // A promise settles only once. Without a new one, a second sign-in would get the address of
    // the first.
    opened = Promise.withResolvers();
    // Not awaited here: the result comes only after the browser returns, which the caller has yet
    // to play.
    const result = returns.startSignIn({ ...CLIENT, prompt });
    const url = await opened.promise;
    const redirectUri = url.searchParams.get('redirect_uri')!;
    const state = url.searchParams.get('state')!;
    const callback = (query: Record<string, string>) => fetch(`${redirectUri}?${new URLSearchParams(query)}`);
    return { result, url, redirectUri, state, callback };
  };

  test('a sign-in answers the code with what the token endpoint asks for', async () => {
    const { result, url, redirectUri, state, callback } = await start('select account');
    expect([...url.searchParams.keys()]).toEqual([
      'client_id',
      'redirect_uri',
      'response_type',
      'scope',
      'state',
      'code_challenge',
      'code_challenge_method',
      'prompt',
    ]);
    expect(url.search).toContain('scope=openid+email+profile');
    expect(redirectUri).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/callback$/);

    // A refusal without a code lets the user try again.
    const refused = await callback({ error: 'server_error' });
    // The sign-in survives this answer, which is why the callback below can still succeed on the
    // same port.
    expect([refused.status, await refused.text()]).toEqual([400, expect.stringContaining('Login Failed')]);

    const page = await callback({ code: 'the code', state });
    expect([page.status, page.headers.get('content-type')]).toEqual([200, 'text/html; charset=utf-8']);
    expect(await page.text()).toContain('Login Successful');
    const answer = await result;
    expect(answer).toMatchObject({ success: true, code: 'the code', redirectUri });
    const verifier = answer.success ? answer.codeVerifier : '';
    // The challenge sent at the start has to be the SHA-256 of the verifier handed out at the end,
    // in base64url; otherwise the token endpoint would refuse the code.
    expect(createHash('sha256').update(verifier).digest('base64url')).toBe(url.searchParams.get('code_challenge'));
    // The server is gone after the success, so the request itself fails instead of getting an
    // error page.
    await expect(callback({ code: 'again', state })).rejects.toThrow();
  });

  // Both cases carry a wrong state. A refusal counts as the user's cancellation all the same,
  // while a code with a foreign state is turned down and does not show up in the result.
  test.each([
    ['the user refuses', { error: 'access_denied', state: 'wrong' }, 'user_cancelled', '登录取消'],
    ['another sign-in comes back', { code: 'stolen', state: 'wrong' }, 'state_mismatch', '登录失败'],
  ])('%s: the sign-in ends without a code', async (_case, query, reason, title) => {
    // Traditional Chinese locales get the one Chinese table there is, marked zh-CN.
    locale = 'zh-TW';
    const { result, callback } = await start();
    const text = await (await callback(query)).text();
    expect(text).toContain(title);
    expect(text).toContain('lang="zh-CN"');
    expect(await result).toEqual({ success: false, reason });
  });

  test('a sign-in ends when nobody comes back, and then frees what still waits', async () => {
    const { result, redirectUri } = await start();
    const open = () => connect(Number(new URL(redirectUri).port), '127.0.0.1');
    // One connection sends a request that gets no answer, the other sends nothing, as when a
    // browser connects ahead of time. Both must be cut when the sign-in ends.
    const [socket, openedAheadOfTime] = [open(), open()];
    socket.write('GET /favicon.ico HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n');
    // The listeners are in place before the time runs out, so no close event is missed. The error
    // handler keeps a connection reset from failing the test.
    const closed = Promise.all(
      [socket, openedAheadOfTime].map(
        (one) => new Promise((resolve) => one.on('close', resolve).on('error', () => {})),
      ),
    );
    // One millisecond short of the limit of 60,000; the single millisecond further down completes
    // it.
    await clock.advance(59_999);
    // Sockets run on real time, which the manual clock does not move, so this gives the request
    // time to arrive.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(socket.readyState).toBe('open');
    await clock.advance(1);
    expect(await result).toEqual({ success: false, reason: 'timeout' });
    await closed;
  });

  test('a sign-in that is cancelled or replaced leaves the next one alone', async () => {
    const first = await start();
    // Starting again cancels the first sign-in, whose result therefore settles without any
    // callback.
    const second = await start();
    expect(await first.result).toEqual({ success: false, reason: 'user_cancelled' });
    returns.cancelSignIn();
    expect(await second.result).toEqual({ success: false, reason: 'user_cancelled' });

    openExternal = () => Promise.reject(new Error('no browser'));
    expect(await returns.startSignIn(CLIENT)).toEqual({ success: false, reason: 'server_error' });
    expect(await returns.startSignIn({ provider: 'other' })).toEqual({ success: false, reason: 'unknown_provider' });
  });

  test('a payment returns once, within its time, also after a visit to the cancel page', async () => {
    // Zero is a valid moment, so the false comes from there being no payment yet.
    expect(returns.updateCheckoutExpiry(0)).toBe(false);
    const first = await returns.beginCheckout();
    const { successUrl, cancelUrl } = await returns.beginCheckout();
    // The first page never got an expiry, so beginning the second checkout closed its server.
    await expect(fetch(first.successUrl)).rejects.toThrow();

    expect((await fetch(new URL('/other', successUrl))).status).toBe(404);
    expect(await (await fetch(cancelUrl)).text()).toContain('Payment Failed');
    expect(await (await fetch(successUrl)).text()).toContain('Payment Successful');
    // A visit to the cancel page leaves the server open, but the success page ends it.
    await expect(fetch(cancelUrl)).rejects.toThrow();
    expect(returns.updateCheckoutExpiry('2026-01-02')).toBe(true);

    const next = await returns.beginCheckout();
    expect(returns.updateCheckoutExpiry('no date')).toBe(false);
    // A moment in the past is accepted and does not close the page at once: it still answers after
    // 999 ms and is gone after 1000.
    expect(returns.updateCheckoutExpiry('2025-01-01')).toBe(true);
    await clock.advance(999);
    expect((await fetch(new URL('/other', next.successUrl))).status).toBe(404);
    await clock.advance(1);
    await expect(fetch(next.cancelUrl)).rejects.toThrow();
  });

  test('payments that are made on an earlier page, or after a restart, return too', async () => {
    const openPage = async (count: number): Promise<string> => {
      const { successUrl } = await returns.beginCheckout();
      // The expiry is what keeps a page: without it, the next checkout would close this server and
      // the file would not list it.
      returns.updateCheckoutExpiry('2026-01-02');
      const kept = async () => JSON.parse(await readFile(join(folder, 'checkout.json'), 'utf8')) as unknown;
      // The file is written in the background, so the test waits until it holds one entry for each
      // page so far.
      await vi.waitFor(async () => expect(await kept()).toHaveLength(count));
      return successUrl;
    };
    const pay = async (successUrl: string) =>
      expect(await (await fetch(successUrl)).text()).toContain('Payment Successful');
    // The elements are evaluated in order, each awaited before the next, so the counts 1, 2 and 3
    // hold.
    const [first, second, successUrl] = [await openPage(1), await openPage(2), await openPage(3)];
    await pay(first);
    returns.close();
    returns = begin();
    // Listens again on the ports from the file, so the addresses handed out before the restart
    // still work.
    await returns.resumeCheckout();
    await pay(second);
    await pay(successUrl);

    returns.close();
    // One day takes the clock from January 1 to exactly January 2, the saved expiry. An expiry
    // equal to now already counts as past, so no server is resumed.
    await clock.advance(86_400_000);
    returns = begin();
    await returns.resumeCheckout();
    await expect(fetch(successUrl)).rejects.toThrow();
  });
});
