/*
 * Runs the hub against a real online service started for each test, in a page made of stubs.
 * `open` has to come first: it starts the service, publishes its address through a fake `document`
 * and only then loads the page modules, so that hub, auth store and account scope belong to the
 * same fresh set. The tests replace the store's token method and then watch the connection through
 * its start, an outage and the end of the account.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startOnlineService } from '#dev/online-service/index.ts';

async function open() {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  // Answers any selector with the service's origin, so the modules find the address whichever
  // element they ask for.
  const page = { documentElement: {}, querySelector: () => ({ content: service.origin }) };
  vi.stubGlobal('document', Object.assign(new EventTarget(), page));
  vi.stubGlobal('window', new EventTarget());
  onTestFinished(() => void vi.unstubAllGlobals());
  // The page learns the service's address when it is loaded.
  vi.resetModules();
  const [{ createHub }, { useAuthStore }, { endAccount }] = await Promise.all([
    import('./hub.ts'),
    import('#pages/auth/index.ts'),
    import('#pages/kit/account-scope.ts'),
  ]);
  setActivePinia(createPinia());
  return { service, createHub, useAuthStore, endAccount };
}

it('the end of a sign-in does not wait for a hub that waits for the token of that sign-in', async () => {
  const { createHub, useAuthStore, endAccount } = await open();
  const hub = createHub('/api/signalr-hubs/subscription');
  const ended = Promise.withResolvers<void>();
  // Puts the end of the account inside the wait for the token. If `endAccount` waited for the hub
  // to finish starting, each would wait for the other and the test would run into its time limit.
  vi.spyOn(useAuthStore(), 'getValidAccessToken').mockImplementation(async () => {
    await endAccount().then(ended.resolve);
    return { success: false, error: 'permanent' };
  });
  await expect(hub.start()).rejects.toThrow();
  await ended.promise;
});

it('a hub outlives an outage with its handlers and ends with the account', async () => {
  const { service, createHub, useAuthStore, endAccount } = await open();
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

  // Only the timeouts are faked, to skip the pauses between attempts to reconnect. `setImmediate`
  // stays real, as the connection needs actual turns of the event loop.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // Each round moves the fake clock by 500 ms and then gives the network one real turn; 5 seconds
  // of waiting take ten rounds.
  const timePassesUntil = async (isReached: () => boolean) => {
    while (!isReached()) {
      await vi.advanceTimersByTimeAsync(500);
      await new Promise((resolve) => setImmediate(resolve));
    }
  };
  service.setOnline(false);
  // Waits until the loss has been noticed; with the service back too early there might be no
  // outage to recover from.
  await timePassesUntil(() => hub.current()?.state === 'Disconnected');
  service.setOnline(true);
  await timePassesUntil(() => missed.mock.calls.length === 1);
  // Pushed once the hub has reported its return, so `changed`, attached to the connection before
  // the outage, must have been carried over to be called.
  service.push('subscription', account, 'OnUsageSummaryChanged');
  await timePassesUntil(() => changed.mock.calls.length === 1);

  await endAccount();
  expect(hub.current()).toBeNull();
});
