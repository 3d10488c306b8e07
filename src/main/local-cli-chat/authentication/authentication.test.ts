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
  expiring.mockReset();
  guard = new LocalCliAuthenticationGuard({
    isShown: ({ page }) => page === shownPage,
    onAuthenticationClosed: closed,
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
    { name: 'names nobody', next: () => account('  '), ok: false },
  ])('ends when the page $name', async ({ next, ok }) => {
    const epoch = await signIn(account('ada'));
    expect(await sync(epoch, 1, next())).toBe(ok);
    expect(guard.accountOf(1)).toBeUndefined();
    expect(closed.mock.calls).toEqual([[{ accountId: 'ada', authEpoch: epoch, windowId: 1 }]]);
    expect(await sync(epoch, 2, account('ada'))).toBe(false);
  });

  test('waits until the one before it is cleared away', async () => {
    await signIn(account('ada'));
    holdClosures();
    const next = signIn(account('bob'));
    await settled();
    expect(guard.accountOf(1)).toBeUndefined();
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
    expect(guard.accountOf(1)).toBeUndefined();
  });

  test('is renewed ahead of its expiry, and outlasts a token for which the service has no successor', async () => {
    const epoch = await signIn(account('ada', 60));
    await clock.advance(54 * MINUTE);
    expect(expiring).not.toHaveBeenCalled();
    await clock.advance(2 * MINUTE);
    expect(expiring).toHaveBeenCalledWith({ accountId: 'ada', authEpoch: epoch, windowId: 1 });

    expect(await sync(epoch, 1, account('ada', 60))).toBe(true);
    expiring.mockClear();
    await clock.advance(50 * MINUTE);
    expect(expiring).not.toHaveBeenCalled();

    await clock.advance(600 * MINUTE);
    expect(guard.authorize(frame)?.authEpoch).toBe(epoch);
    expect(closed).not.toHaveBeenCalled();
    expiring.mockClear();
    expect(await sync(epoch, 2, account('ada', -600))).toBe(true);
    expect(expiring).not.toHaveBeenCalled();
    await clock.advance(MINUTE);
    expect(expiring).toHaveBeenCalledTimes(2);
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

describe('an account whose page has crashed or loads anew', () => {
  const losePage = async (): Promise<string> => {
    const epoch = await signIn(account('ada'));
    guard.expectReturn(1);
    shownPage = 8;
    expect([guard.authorize(frame), guard.accountOf(1)?.authEpoch]).toEqual([undefined, epoch]);
    return epoch;
  };
  const next = { windowId: 1, page: 8 };

  test('goes on as before when the new one is in time and of the same account', async () => {
    const epoch = await losePage();
    await clock.advance(29_000);
    expect(await signIn(account('ada'), next)).toBe(epoch);
    expect(await sync(epoch, 1, account('ada'), next)).toBe(true);
    expect(await sync(epoch, 2, signedOut)).toBe(false);
    await clock.advance(MINUTE);
    expect(guard.authorize(next)?.authEpoch).toBe(epoch);
    expect(closed).not.toHaveBeenCalled();
  });

  test.each<[string, () => unknown]>([
    ['another account comes', () => signIn(account('bob'), next)],
    ['nobody is signed in any more', () => signIn(signedOut, next)],
    ['the window closes', () => guard.closeWindow(1)],
    ['the program ends', () => guard.closeAll()],
    ['no page comes', () => clock.advance(31_000)],
  ])('ends when %s', async (_, step) => {
    const authEpoch = await losePage();
    await step();
    await clock.advance(MINUTE);
    expect(closed.mock.calls).toEqual([[{ accountId: 'ada', authEpoch, windowId: 1 }]]);
    expect(guard.isEpochAuthorized(1, authEpoch)).toBe(false);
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
