// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { effectScope } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { computeReconnectDelay, createConnectionRecovery } from './connection-recovery.ts';
import { useConnectionState } from './connection-state.ts';

const second = 1_000;
const minute = 60 * second;

/**
 * With the random number at 0.5 the spread is 0.8 + 0.4 * 0.5 = 1, so the waits are exact: 45 s
 * after the first failure by the clock, then 60 s, 75 s and 90 s. `connect` fails unless a test
 * says otherwise.
 */
function open() {
  startTestPage();
  vi.useFakeTimers();
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  let isOnline = true;
  vi.spyOn(navigator, 'onLine', 'get').mockImplementation(() => isOnline);
  const renewal = vi.spyOn(useAuthStore(), 'getValidAccessToken').mockResolvedValue({ success: true, token: 't' });
  const connect = vi.fn(async () => Promise.reject(new Error('down')));
  const stop = vi.fn(async () => {});
  const scope = effectScope();
  const recovery = scope.run(() => createConnectionRecovery({ connect, stop, afterConnect() {} }))!;
  onTestFinished(() => scope.stop());
  const network = (name: 'online' | 'offline'): void => {
    // Set before the event goes out, since `attempt` reads `navigator.onLine` while the event is
    // handled.
    isOnline = name === 'online';
    window.dispatchEvent(new Event(name));
  };
  // Gives the count of all `connect` calls since `open`, not of those in this step. With 0 ms it
  // still runs a timer that is due now.
  const after = async (ms: number): Promise<number> => {
    await vi.advanceTimersByTimeAsync(ms);
    return connect.mock.calls.length;
  };
  return { recovery, connect, stop, renewal, network, after };
}

it('tries at once, then ever later, with one new token in each outage', async () => {
  const { recovery, connect, renewal, after } = open();
  recovery.start();
  expect(await after(0)).toBe(1);
  expect(await after(45 * second - 1)).toBe(1);
  expect(await after(1)).toBe(2);
  expect(await after(minute)).toBe(3);
  expect(renewal.mock.calls).toEqual([[true]]);

  // A connection that does not last continues the outage.
  connect.mockResolvedValueOnce(undefined as never);
  await after(75 * second);
  expect(recovery.phase.value).toBe('stopped');
  await after(20 * second);
  // After only 20 s, less than `steadyAfter`, the three failures still count. The fifth attempt
  // makes them four, so the next wait is 30 + 4 * 15 = 90 s; a count begun anew would give 45 s.
  recovery.notifyConnectionClosed();
  expect(await after(0)).toBe(5);
  expect(await after(89 * second)).toBe(5);
  expect(await after(second)).toBe(6);
});

it('a network that comes and goes leads to one attempt in ten seconds, and never to none', async () => {
  const { recovery, network, after } = open();
  recovery.start();
  await after(0);
  network('offline');
  expect(await after(5 * minute)).toBe(1);
  network('online');
  expect(await after(0)).toBe(2);
  network('offline');
  await after(3 * second);
  // Three seconds after the last attempt of this kind, 7 of the 10 are left. The attempt is put
  // off by them, and the second event only sets the same timer again.
  network('online');
  network('online');
  expect(await after(6 * second)).toBe(2);
  expect(await after(second)).toBe(3);
});

it('gives up a start that hangs, and everything when the sign-in has ended', async () => {
  const { recovery, connect, stop, renewal, after } = open();
  connect.mockReturnValueOnce(new Promise<never>(() => {}));
  recovery.start();
  await after(29 * second);
  void recovery.requestManualRecovery();
  expect(await after(0)).toBe(1);
  await after(second);
  expect(stop).toHaveBeenCalledOnce();
  expect(await after(45 * second)).toBe(2);

  // A new start asks for a token again, and a permanent refusal ends the recovery before `connect`
  // is reached.
  recovery.start();
  renewal.mockResolvedValue({ success: false, error: 'permanent' });
  expect(await after(0)).toBe(2);
  expect(recovery.phase.value).toBe('stopped');
});

// The limit of 600 s applies before the spread: 38 failures reach it exactly (30 + 38 * 15), and
// 99 failures can wait 600 * 1.2 = 720 s.
it.each([
  [0, 0, 24_000],
  [0, 1, 36_000],
  [38, 0.5, 600_000],
  [99, 1, 720_000],
])('after %i failures, at %d of the spread, waits %i ms', (failures, random, delay) => {
  expect(computeReconnectDelay(failures, random)).toBe(delay);
});

it('the pages know how long the last outage was, and when to speak of one', async () => {
  startTestPage();
  vi.useFakeTimers();
  const connection = useConnectionState();
  const bannerAfter = (change: () => unknown): boolean => {
    void change();
    return connection.showBanner.value;
  };
  // Before the first connection, reconnecting alone stays silent; the persistent phase shows the
  // banner even then.
  expect(bannerAfter(connection.setReconnecting)).toBe(false);
  expect(bannerAfter(() => connection.setRecoveryPhase('persistent'))).toBe(true);
  connection.setRecoveryPhase('stopped');
  expect(bannerAfter(connection.setConnected)).toBe(false);

  expect(bannerAfter(connection.setReconnecting)).toBe(true);
  await vi.advanceTimersByTimeAsync(2 * second);
  // Within one outage a second call leaves `disconnectedAt` alone, so the duration counts from the
  // first, and the ten minutes after the connection add nothing to it.
  connection.setReconnecting();
  expect(bannerAfter(connection.dismissBanner)).toBe(false);
  connection.setConnected();
  await vi.advanceTimersByTimeAsync(10 * minute);
  expect(connection.disconnectedDuration).toBe(2 * second);
  expect(bannerAfter(connection.setReconnecting)).toBe(true);

  const attempt = Promise.withResolvers<void>();
  const reconnect = vi.fn(() => attempt.promise);
  connection.setReconnectCallback(reconnect);
  void connection.requestReconnect();
  // The first call has already set the loading flag, so this one returns before the callback.
  void connection.requestReconnect();
  expect([reconnect.mock.calls.length, connection.manualReconnectLoading.value]).toEqual([1, true]);
  attempt.resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(connection.manualReconnectLoading.value).toBe(false);
});
