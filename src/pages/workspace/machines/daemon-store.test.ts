// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { useConnectionState } from '#pages/messaging/connection/connection-state.ts';
import { readMissedNews } from '#pages/messaging/connection/missed-news.ts';
import { useDaemonStore } from './daemon-store.ts';

it('a computer counts as lost when that is certain, and is reported when it had been there', async () => {
  vi.useFakeTimers();
  const { service } = startTestPage();
  // Read anew at each request, so a later assignment changes what the service answers from then
  // on.
  let connected = false;
  service['GET /api/app/machines'] = () => [{ machineId: 'this' }];
  service['GET /api/app/machines/this/status'] = () => ({
    machineId: 'this',
    connected,
    changedAt: new Date().toISOString(),
  });
  const hub = useConnectionState();
  const daemon = useDaemonStore();
  // The state of the link, whether it is certainly down, and whether a loss is being reported.
  const now = () => [daemon.connectionState, daemon.isDown, daemon.disconnectedAt > 0];

  daemon.startPolling();
  hub.setConnected();
  // A first connection has 15 seconds. After 10 nothing is certain yet; after 20 the computer
  // counts as down, but no loss is reported, because it was never there.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(now()).toEqual(['disconnected', false, false]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(now()).toEqual(['disconnected', true, false]);
  connected = true;
  await daemon.checkStatus();
  expect(now()).toEqual(['connected', false, false]);

  // Who leaves the workspace hears of no computer.
  hub.setDisconnected();
  expect(now()).toEqual(['disconnected', false, false]);
  hub.setConnected();
  expect(now()).toEqual(['connected', false, false]);
  connected = false;
  // Nobody asks for a check here, so the polling itself has to notice the change.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(now()).toEqual(['disconnected', true, true]);
});

it('after an outage the computer is asked for until the service answers', async () => {
  vi.useFakeTimers();
  const { service } = startTestPage();
  // Created only so that it listens for missed news; its state does not matter here.
  useDaemonStore();
  const list = vi
    .fn<() => object>(() => [])
    .mockImplementationOnce(() => {
      throw new Error('not yet');
    });
  service['GET /api/app/machines'] = list;
  // Not awaited yet: the second attempt waits for a timer, and the fake clock moves only when the
  // next line advances it.
  const round = readMissedNews();
  await vi.advanceTimersByTimeAsync(1_000);
  await round;
  // One request that failed and one that was answered; after the answer there is no third.
  expect(list).toHaveBeenCalledTimes(2);
});
