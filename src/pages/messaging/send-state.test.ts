// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { onNewsMissed, readMissedNews } from './connection/missed-news.ts';
import { useResponseFeedbackStore } from './delivery/response-feedback.ts';
import { useTargetDeliveryStore } from './delivery/target-delivery-store.ts';
import type { TargetDelivery } from './delivery/target-delivery.ts';
import { useAgentLifecycleStore, useGroupLifecycleStore } from './lifecycle/lifecycle-requests.ts';

const minute = 60_000;

// An id is asked for again under the same person and workspace, and the test compares the answers
// over time, a reload, a pruning and the end of the account.
it('a request to the main agent keeps its id for half an hour, over a reload, for one workspace', () => {
  startTestPage();
  sessionStorage.clear();
  vi.useFakeTimers();
  const create = (workspaceId = 'w'): string => useGroupLifecycleStore().beginCreate('ann', workspaceId);
  const first = create();
  const remove = useGroupLifecycleStore().getDeleteRequestId('g', 'ann', 'w');
  vi.advanceTimersByTime(29 * minute);
  // A fresh Pinia over the same `sessionStorage` plays the reload: the stores lose what they held
  // in memory, so equal ids can come only from the storage.
  setActivePinia(createPinia());
  expect([create(), useGroupLifecycleStore().getDeleteRequestId('g', 'ann', 'w')]).toEqual([first, remove]);
  // This makes 30 minutes since the first call. The use at minute 29 did not prolong the term, or
  // `second` would still equal `first`.
  vi.advanceTimersByTime(minute);
  const second = create();
  expect(second).not.toBe(first);
  expect(create('other')).not.toBe(second);

  const agents = useAgentLifecycleStore();
  const known = agents.getDeleteRequestId('a', 'ann', 'w');
  // Pruning keeps the ids of the scope that it names and drops those of others: `w` survives its
  // own pruning and is gone after the one for `other`.
  agents.pruneForScope('ann', 'w');
  expect(agents.getDeleteRequestId('a', 'ann', 'w')).toBe(known);
  agents.pruneForScope('ann', 'other');
  expect(agents.getDeleteRequestId('a', 'ann', 'w')).not.toBe(known);
  void endAccount();
  expect([sessionStorage.length, useGroupLifecycleStore().beginCreate('ann', 'other')]).not.toContain(second);
});

it('what was just sent shows as answered for until an agent takes over, or nobody does', async () => {
  startTestPage();
  vi.useFakeTimers();
  const feedback = useResponseFeedbackStore();
  // Marking a send that was never begun leaves no trace, so an unknown id cannot make a channel
  // look busy.
  feedback.markSending('guide', 'never begun');
  expect(feedback.hasFeedback('guide')).toBe(false);
  feedback.beginSend('guide', 'one');
  feedback.bindChannel('guide', 'guide');
  // The second binding moves the send on: `one` began under `guide` and is committed under `dm`,
  // which is why `guide` shows nothing at the end.
  feedback.bindChannel('guide', 'dm');
  feedback.commitSend('dm', 'one');
  feedback.beginSend('dm', 'two');
  // The failure of `two` takes back just that send. `one` is committed and still waits, so `dm`
  // goes on showing feedback.
  feedback.failSend('dm', 'two');
  expect([feedback.hasFeedback('guide'), feedback.hasFeedback('dm')]).toEqual([false, true]);
  // No agent takes over here, so the feedback has to end by time alone.
  await vi.advanceTimersByTimeAsync(5 * minute);
  expect(feedback.hasFeedback('dm')).toBe(false);
});

it('the newest word about a delivery counts, and a decision names what the user has seen', async () => {
  const { service, requests } = startTestPage();
  // The cast lets a test name only the fields that matter to it; revision and overrides are what
  // differs between snapshots.
  const snapshot = (publicStatusRevision: number, more: Partial<TargetDelivery> = {}): TargetDelivery =>
    ({
      messageId: 'm',
      agentId: 'a',
      targetReceiptId: 'first',
      status: 'pending',
      resolution: 'none',
      publicStatusRevision,
      ...more,
    }) as never;
  const store = useTargetDeliveryStore();
  const shown = () =>
    store.getSnapshots('m').map((each) => `${each.targetReceiptId} ${each.publicStatusRevision} ${each.resolution}`);
  const path = '/api/app/messages/m/target-deliveries';
  // Held back by hand, so that news from the hub can arrive while the read is still under way.
  const answer = Promise.withResolvers<TargetDelivery[]>();
  service[`GET ${path}`] = () => answer.promise;

  // News of a message that nobody has loaded is not kept. Were revision 9 remembered, it would
  // beat the later 3 and 4, and the summary below would count a pending delivery.
  store.handleTargetDeliveryStatusChanged(snapshot(9));
  expect(store.getSummary('m')).toBeNull();
  const load = store.fetchTargetDeliveries('m', 'w');
  store.handleTargetDeliveryStatusChanged(snapshot(4, { status: 'ambiguous' }));
  // The answer is older than the news that overtook it: 3 loses against 4. The next news has
  // revision 4 again and changes nothing either, so `ambiguous` stays.
  answer.resolve([snapshot(3)]);
  await load;
  store.handleTargetDeliveryStatusChanged(snapshot(4, { status: 'failed' }));
  expect(store.getSummary('m')).toMatchObject({ total: 1, ambiguous: 1 });

  // The decision answers with two snapshots: the old delivery, now `retrying` at the same revision
  // 4, and its successor, which names it in `retryOfTargetReceiptId`.
  const [originalSnapshot, effectiveSnapshot] = [
    snapshot(4, { resolution: 'retrying', status: 'failed' }),
    snapshot(1, { targetReceiptId: 'retry', retryOfTargetReceiptId: 'first' }),
  ];
  service[`POST ${path}/a/resolve`] = () => ({ originalSnapshot, effectiveSnapshot });
  await store.resolve('m', 'a', 'first', 'w', 4, 'retry', true);
  expect(shown()).toEqual(['first 4 retrying', 'retry 1 none']);
  // Both are held, but the retried one no longer counts: one pending delivery in total, and no
  // failed one.
  expect(store.getSummary('m')).toMatchObject({ total: 1, pending: 1, failed: 0 });
  const order = { targetReceiptId: 'first', expectedStatusRevision: 4, resolution: 'retry', confirmed: true };
  expect(JSON.parse(requests.at(-1)!.body)).toMatchObject(order);

  const status = 'delivered';
  // Both revisions are higher than those held, 6 over 4 and 2 over 1, and neither snapshot speaks
  // of a retry any more, so both count.
  service[`GET ${path}`] = () => [snapshot(6, { status }), snapshot(2, { status, targetReceiptId: 'retry' })];
  await store.catchUp();
  expect(store.getSummary('m')).toMatchObject({ total: 2, delivered: 2 });
});

it('missed news are read until they are there, once for however many reasons', async () => {
  startTestPage();
  vi.useFakeTimers();
  const works = vi.fn();
  // Rejects twice and then succeeds, so it needs three calls in its first round.
  const fails = vi.fn().mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'));
  const leave = [onNewsMissed(works), onNewsMissed(fails)];
  // The first call starts a round; the other two come while it runs and share one round after it.
  const rounds = [readMissedNews(), readMissedNews(), readMissedNews()];
  await vi.advanceTimersByTimeAsync(3_000);
  await Promise.all(rounds);
  // `works` runs once in each of the two rounds and is not repeated for the other's failures.
  // `fails` runs three times in the first round and once in the second, which makes four.
  expect([works.mock.calls.length, fails.mock.calls.length]).toEqual([2, 4]);
  for (const end of leave) end();
  await readMissedNews();
  expect(works).toHaveBeenCalledTimes(2);
});
