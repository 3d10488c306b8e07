/*
 * Takes a hub through start, outage, return and the end of the account against the development
 * service. Stubbed globals and a mocked token stand in for the page and its sign-in; once the hub
 * has started, its timers are moved by hand.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startOnlineService } from '#dev/online-service/index.ts';
import { endAccount } from './account-scope.ts';

it('a hub outlives an outage with its handlers and ends with the account', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const page = { documentElement: {}, querySelector: () => ({ content: service.origin }) };
  vi.stubGlobal('document', Object.assign(new EventTarget(), page));
  vi.stubGlobal('window', new EventTarget());
  onTestFinished(() => void vi.unstubAllGlobals());
  // Imported only now, so that modules first evaluated here find the stubbed `document` and
  // `window`.
  const { createHub } = await import('./hub.ts');
  const { useAuthStore } = await import('#pages/auth/index.ts');
  setActivePinia(createPinia());
  const { access_token: token } = service.signIn('mara@example.com');
  vi.spyOn(useAuthStore(), 'getValidAccessToken').mockResolvedValue({ success: true, token });
  const account = service.accountOf('mara@example.com').id;

  const hub = createHub('/api/signalr-hubs/subscription');
  const changed = vi.fn();
  const missed = vi.fn();
  hub.on('OnUsageSummaryChanged', () => expect.unreachable('attached before the start'));
  await hub.start();
  hub.on('OnUsageSummaryChanged', changed);
  hub.onReconnected(missed);

  // `setImmediate` stays real: each round moves the timers by 500 ms, then lets waiting network
  // events through.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const timePassesUntil = async (isReached: () => boolean) => {
    while (!isReached()) {
      await vi.advanceTimersByTimeAsync(500);
      await new Promise((resolve) => setImmediate(resolve));
    }
  };
  service.setOnline(false);
  await timePassesUntil(() => hub.current()?.state === 'Disconnected');
  service.setOnline(true);
  await timePassesUntil(() => missed.mock.calls.length === 1);
  // Pushed only after `missed` was called, so the handler from before the outage has to hear it
  // after the return.
  service.push('subscription', account, 'OnUsageSummaryChanged');
  await timePassesUntil(() => changed.mock.calls.length === 1);

  await endAccount();
  expect(hub.current()).toBeNull();
});
