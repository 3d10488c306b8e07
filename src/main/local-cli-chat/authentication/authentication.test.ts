import { beforeEach, describe, expect, test, vi } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import type { AuthenticationState } from '#shared-types/local-cli-chat/session.ts';
import { AuthorizationLeases, LocalCliAuthenticationGuard } from './index.ts';
import type { RendererAuthorization } from './index.ts';

const MINUTE = 60_000;
const NOW = Date.parse('2026-01-01T00:00:00Z');
const frame = { windowId: 1, page: 7 };
const signedOut: AuthenticationState = { state: 'unauthenticated' };

let clock: ManualClock;
let shownPage: number;
let finishClosure: (() => void) | undefined;
const closed = vi.fn<(authorization: RendererAuthorization) => unknown>();
const left = vi.fn<(authorization: RendererAuthorization) => void>();
const expiring = vi.fn<(authorization: RendererAuthorization) => void>();
let guard: LocalCliAuthenticationGuard;

const account = (accountId: string, minutes = 60): AuthenticationState => ({
  state: 'authenticated',
  accountId,
  expiresAt: new Date(clock.now() + minutes * MINUTE).toISOString(),
  accessToken: 'token',
});

const signIn = async (state: AuthenticationState, from = frame): Promise<string> => {
  const answer = await guard.initialize(from, state);
  return answer.ok ? answer.data.authEpoch : 'refused';
};

const sync = async (authEpoch: string, authSequence: number, state: AuthenticationState, from = frame) =>
  (await guard.sync(from, { authEpoch, authSequence, state })).ok;

beforeEach(() => {
  clock = new ManualClock(NOW);
  shownPage = frame.page;
  finishClosure = undefined;
  closed.mockReset();
  left.mockReset();
  expiring.mockReset();
  guard = new LocalCliAuthenticationGuard({
    isShown: ({ page }) => page === shownPage,
    onAuthenticationClosed: closed,
    onAccountLeft: left,
    onAuthenticationExpiring: expiring,
    clock,
  });
});

const holdClosures = () => closed.mockImplementation(() => new Promise<void>((resolve) => (finishClosure = resolve)));

describe('the sign-in of a page', () => {
  test('is bound to its document, its epoch and the order of its news', async () => {
    const epoch = await signIn(signedOut);
    expect(guard.authorize(frame)).toBeUndefined();

    expect(await sync(epoch, 1, account(' ada '))).toBe(true);
    expect(guard.authorize(frame)).toMatchObject({ accountId: 'ada', authEpoch: epoch, accessToken: 'token' });
    expect(guard.authorize({ windowId: 1, page: 8 })).toBeUndefined();
    expect(guard.authorize({ windowId: 2, page: 7 })).toBeUndefined();

    expect(await sync(epoch, 1, signedOut)).toBe(false);
    expect(await sync('another', 2, signedOut)).toBe(false);
    expect(await sync(epoch, 2, signedOut, { windowId: 1, page: 8 })).toBe(false);
    expect(guard.isEpochAuthorized(1, epoch)).toBe(true);
    expect(closed).not.toHaveBeenCalled();
  });

  test.each([
    { name: 'signs out', next: () => signedOut, ok: true },
    { name: 'becomes another account', next: () => account('bob'), ok: false },
    { name: 'reports a time that is over', next: () => account('ada', -1), ok: false },
    { name: 'names nobody', next: () => account('  '), ok: false },
  ])('ends when the page $name', async ({ next, ok }) => {
    const epoch = await signIn(account('ada'));
    expect(await sync(epoch, 1, next())).toBe(ok);
    expect(guard.isWindowAuthorized(1)).toBe(false);
    expect(closed.mock.calls).toEqual([[{ accountId: 'ada', authEpoch: epoch, windowId: 1 }]]);
    expect(await sync(epoch, 2, account('ada'))).toBe(false);
  });

  test('goes on under a new epoch when the same account begins again', async () => {
    const first = await signIn(account('ada'));
    const second = await signIn(account('ada'));
    expect(second).not.toBe(first);
    expect(guard.isEpochAuthorized(1, first)).toBe(false);
    expect(guard.isEpochAuthorized(1, second)).toBe(true);
    expect(closed).not.toHaveBeenCalled();
  });

  test('waits until the one before it is cleared away', async () => {
    await signIn(account('ada'));
    holdClosures();
    const next = signIn(account('bob'));
    await settled();
    expect(guard.isWindowAuthorized(1)).toBe(false);
    finishClosure!();
    expect(await next).not.toBe('refused');
    expect(guard.authorize(frame)?.accountId).toBe('bob');
  });

  test('is refused to a document that was replaced while it waited', async () => {
    await signIn(account('ada'));
    holdClosures();
    const closing = guard.closeWindow(1);
    const late = signIn(account('ada'));
    await settled();
    shownPage = 8;
    finishClosure!();
    await closing;
    expect(await late).toBe('refused');
    expect(guard.isWindowAuthorized(1)).toBe(false);
  });

  test('is renewed ahead of its expiry, and ends at it when no new token came', async () => {
    const epoch = await signIn(account('ada', 60));
    await clock.advance(54 * MINUTE);
    expect(expiring).not.toHaveBeenCalled();
    await clock.advance(2 * MINUTE);
    expect(expiring).toHaveBeenCalledWith({ accountId: 'ada', authEpoch: epoch, windowId: 1 });

    expect(await sync(epoch, 1, account('ada', 60))).toBe(true);
    expiring.mockClear();
    await clock.advance(50 * MINUTE);
    expect(expiring).not.toHaveBeenCalled();
    expect(closed).not.toHaveBeenCalled();

    await clock.advance(10 * MINUTE);
    expect(expiring.mock.calls.length).toBeGreaterThan(1);
    expect(closed).toHaveBeenCalledOnce();
    expect(guard.isWindowAuthorized(1)).toBe(false);
  });

  test('ends with the request that comes after a sleep longer than its lifetime', async () => {
    await signIn(account('ada', 60));
    vi.spyOn(clock, 'now').mockReturnValue(NOW + 61 * MINUTE);
    expect(guard.authorize(frame)).toBeUndefined();
    await settled();
    expect(closed).toHaveBeenCalledOnce();
  });

  test('closes in every window, even when the work after it fails', async () => {
    await signIn(account('ada'));
    await signIn(account('bob'), { windowId: 2, page: 7 });
    await signIn(signedOut, { windowId: 3, page: 7 });
    closed.mockRejectedValue(new Error('no'));
    await guard.closeAll();
    expect(closed.mock.calls.map(([{ accountId }]) => accountId)).toEqual(['ada', 'bob']);
    await guard.closeAll();
    expect(closed).toHaveBeenCalledTimes(2);
  });
});

describe('an account whose page loads anew', () => {
  const reload = async () => {
    await signIn(account('ada'));
    await guard.closeWindow(1, { mayReturn: true });
    expect([closed.mock.calls.length, left.mock.calls.length]).toEqual([1, 0]);
  };

  test('has not left when it comes back', async () => {
    await reload();
    await signIn(account('ada'));
    await clock.advance(2 * MINUTE);
    expect(left).not.toHaveBeenCalled();
    closed.mockImplementation(() => expect(left).toHaveBeenCalledOnce());
    await signIn(account('bob'));
    expect(closed).toHaveBeenCalledTimes(2);
  });

  test.each<[string, () => unknown]>([
    ['another one comes', () => signIn(account('bob'))],
    ['nobody is signed in any more', () => signIn(signedOut)],
    ['the window closes', () => guard.closeWindow(1)],
    ['the program ends', () => guard.closeAll()],
    ['the page stays away', () => clock.advance(MINUTE)],
  ])('has left when %s', async (_, next) => {
    await reload();
    await next();
    expect(left.mock.calls).toEqual([[expect.objectContaining({ accountId: 'ada', windowId: 1 })]]);
  });
});

describe('leases', () => {
  test('last as long as the work and the sign-in do, each window for itself', async () => {
    let isAuthorized = true;
    const leases = new AuthorizationLeases(() => isAuthorized);
    const change = leases.acquire({ windowId: 1, authEpoch: 'e' });
    const reading = leases.acquire({ windowId: 1, authEpoch: 'e' }, false);
    const elsewhere = leases.acquire({ windowId: 11, authEpoch: 'e' });
    const longer = change.extend()!;
    change.release();
    expect([change, reading, longer].map((lease) => lease.assertCurrent())).toEqual([false, true, true]);

    isAuthorized = false;
    const revoked = vi.fn();
    void leases.revoke(1).then(revoked);
    await settled();
    expect([change, reading, longer, elsewhere].map(({ signal }) => signal.aborted)).toEqual([
      false,
      true,
      true,
      false,
    ]);
    expect(longer.assertCurrent()).toBe(false);
    expect(longer.extend()).toBeUndefined();
    expect(revoked).not.toHaveBeenCalled();
    longer.release();
    longer.release();
    await settled();
    expect(revoked).toHaveBeenCalledOnce();
  });
});
