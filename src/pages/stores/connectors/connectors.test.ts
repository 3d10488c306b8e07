// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import type { ConnectorSnapshot } from '#shared-types/connectors.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { builtIn, snapshotOf, startConnectorsHost } from '#pages/views/plugins/testing.ts';
import { useConnectorsStore } from './connectors.ts';

const REDDIT = 'tikhub:reddit';
/**
 * A promise that the test settles by hand, to choose when and in which order the host answers.
 */
const later = () => Promise.withResolvers<ResultEnvelope<ConnectorSnapshot>>();

/**
 * Starts with revision 4 loaded and the store subscribed. The status is a function, as it has to
 * be read anew after each step.
 */
async function open() {
  const world = startConnectorsHost(snapshotOf(4));
  const store = useConnectorsStore();
  await store.initialize();
  return { ...world, store, status: () => store.builtIns[0]?.status };
}

it('keeps the newest state, and a change counts although its answer was overtaken', async () => {
  const { store, push, host, listeners } = await open();
  await store.initialize();
  // Revision 3 is older than the held 4 and is dropped. The second initialize above must not have
  // added a second listener.
  push(snapshotOf(3));
  expect([listeners.size, store.snapshot?.revision]).toEqual([1, 4]);
  push(snapshotOf(6));
  // The answer carries revision 5 while 6 is already held: the store keeps 6, yet reports true
  // because the host did make the change.
  host.importCustom.mockResolvedValue(succeeded(snapshotOf(5)));
  expect([await store.importCustom([]), store.snapshot?.revision]).toEqual([true, 6]);
});

it('of two quick changes of one connector the later tells how it went', async () => {
  const { store, host, status } = await open();
  const [on, off] = [later(), later()];
  host.setBuiltIn.mockReturnValueOnce(on.promise).mockReturnValueOnce(off.promise);
  const connecting = store.setBuiltIn(REDDIT, true);
  expect(status()).toBe('connecting');
  const disconnecting = store.setBuiltIn(REDDIT, false);
  // The host now says 'connected', but the second change is still running and its status covers
  // the host's. The first change finds that its entry was replaced and leaves it alone.
  on.resolve(succeeded(snapshotOf(5, { builtIns: [builtIn('reddit', { status: 'connected' })] })));
  expect([await connecting, status()]).toEqual([true, 'disconnecting']);
  off.resolve(succeeded(snapshotOf(6)));
  expect([await disconnecting, status()]).toEqual([true, 'disconnected']);
  // The expected revision is the snapshot's bindingRevision, 7, and not its revision, 4. The
  // catalog version goes along only when a connector is switched on.
  expect(host.setBuiltIn.mock.calls.flat()).toEqual([
    { id: REDDIT, enabled: true, expectedRevision: 7, expectedCatalogVersion: 'v1' },
    { id: REDDIT, enabled: false, expectedRevision: 7 },
  ]);
});

it('a failure stays on its connector until news come', async () => {
  const { store, host, push, signInCheck } = await open();
  const shown = () => [store.customs[0]?.status, store.error?.code];
  host.deleteCustom.mockResolvedValue(errorResult('connector_failed'));
  expect([await store.deleteCustom('custom_notes'), ...shown()]).toEqual([false, 'failed', 'connector_failed']);
  // The same revision 4 again is enough to clear the error and the failed mark.
  push(snapshotOf(4));
  expect(shown()).toEqual(['disconnected', undefined]);

  // Forgets the read made by the opening, so that exactly the one caused by 'connector_not_found'
  // is counted. That code means the list held here is out of date.
  host.getSnapshot.mockClear();
  host.deleteCustom.mockResolvedValue(errorResult('connector_not_found'));
  await store.deleteCustom('custom_notes');
  expect(host.getSnapshot).toHaveBeenCalledOnce();

  // Without a sign-in the host is not called at all, but the change still counts as failed on its
  // connector.
  signInCheck.mockResolvedValue(false);
  await store.setCustomEnabled('custom_notes', true);
  expect([...shown(), host.setCustomEnabled.mock.calls]).toEqual(['failed', 'authentication_required', []]);
});

it('what cannot be disconnected is shown as connected', async () => {
  const { store, host, push, status } = await open();
  push(snapshotOf(5, { builtIns: [builtIn('reddit', { status: 'connected' })] }));
  // A failed disconnection removes its entry instead of marking it as failed, so the host's
  // 'connected' shows again.
  host.setBuiltIn.mockResolvedValue(errorResult('connector_failed'));
  expect([await store.setBuiltIn(REDDIT, false), status()]).toEqual([false, 'connected']);
});

it('after a start without the service it is asked until it answers', async () => {
  const { host } = startConnectorsHost(snapshotOf(1));
  vi.useFakeTimers();
  const gone = errorResult('connector_failed');
  // The first failure meets the load in start, the next two meet the polling. The fourth read
  // succeeds and ends it, although 600 seconds would leave room for 30 intervals of 20 seconds.
  host.getSnapshot.mockResolvedValueOnce(gone).mockResolvedValueOnce(gone).mockResolvedValueOnce(gone);
  await useConnectorsStore().start();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(host.getSnapshot).toHaveBeenCalledTimes(4);
});

it('shows the tools that were asked for last', async () => {
  const { store } = await open();
  // The second call makes the first one's ticket outdated before either answer is in, so 'a'
  // reports false and its tools are dropped.
  expect(await Promise.all([store.loadTools('a'), store.loadTools('b')])).toEqual([false, true]);
  expect(store.toolList?.connectorId).toBe('b');
  const loaded = store.loadTools('c');
  // Clearing ends the loading state at once, and the answer that comes later must not fill the
  // list again.
  store.clearTools();
  expect([await loaded, store.toolList, store.toolListLoading]).toEqual([false, null, false]);
});

it('nothing of an account reaches the next one', async () => {
  const { store, host, listeners, status } = await open();
  const [change, load] = [later(), later()];
  host.setBuiltIn.mockReturnValue(change.promise);
  host.getSnapshot.mockReturnValueOnce(load.promise);
  const waiting = [store.setBuiltIn(REDDIT, true), store.initialize()];
  // The load has to have taken its held promise before the account ends; otherwise the initialize
  // below would get it.
  await vi.waitUntil(() => store.loading);
  await endAccount();
  expect([store.snapshot, store.loading, listeners.size]).toEqual([null, false, 0]);

  await store.initialize();
  // Both late answers arrive when the next account is already loaded. Revision 9 would win over 4
  // if it were compared, and the failure would leave an error and a failed mark.
  change.resolve(errorResult('connector_failed'));
  load.resolve(succeeded(snapshotOf(9)));
  expect(await Promise.all(waiting)).toEqual([false, false]);
  expect([store.snapshot?.revision, store.error, status(), listeners.size]).toEqual([4, null, 'disconnected', 1]);
});
