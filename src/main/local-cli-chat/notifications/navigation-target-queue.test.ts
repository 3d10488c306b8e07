/*
 * Exercises the queue through its public methods, with a manual clock in place of real time so
 * that the lease can run out at once. The cases share one fresh queue each and cover whose target
 * comes next, how unshown targets return, when a target is pushed, and what the bound drops. Note
 * that asking for the next target also leases it and registers the asking page, so the order of
 * the expectations matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { NavigationTargetQueue } from './navigation-target-queue.ts';

const ada = { accountId: 'ada', authEpoch: 'e1', windowId: 1 };
/**
 * The same account and window under a later sign-in; the queue must treat it as a different
 * holder.
 */
const adaAgain = { ...ada, authEpoch: 'e2' };
const bob = { ...ada, accountId: 'bob' };
const to = (nativeSessionId: string) => ({ session: { vendorType: 'claude_code', nativeSessionId } as const });

let clock: ManualClock;
let queue: NavigationTargetQueue;
beforeEach(() => {
  clock = new ManualClock();
  queue = new NavigationTargetQueue(clock);
});

const next = (authorization = ada) => queue.leaseNext(authorization)?.target.session.nativeSessionId;

test('each account gets its own targets, one at a time', () => {
  queue.enqueue('bob', to('b1'));
  queue.enqueue('ada', to('a1'));
  queue.enqueue('ada', to('a2'));
  const lease = queue.leaseNext(ada)!;
  expect(lease.target).toEqual(to('a1'));
  // a2 is waiting, but a1 is still leased and only one lease can exist.
  expect(next()).toBeUndefined();
  expect(queue.acknowledge(adaAgain, lease)).toBe(false);
  expect(queue.acknowledge(ada, { ...lease, navigationId: 'another' })).toBe(false);
  expect(queue.acknowledge(ada, lease)).toBe(true);
  expect(next()).toBe('a2');
  // Bob's page takes over as holder, which hands ada's leased a2 back to the queue.
  expect(next(bob)).toBe('b1');
});

test('what is not shown comes back first: released, forgotten, or left by an earlier sign-in', async () => {
  queue.enqueue('ada', to('a1'));
  queue.enqueue('ada', to('a2'));
  const first = queue.leaseNext(ada)!;
  expect(queue.release(ada, first)).toBe(true);
  const second = queue.leaseNext(ada)!;
  // A new lease of the same target keeps its navigation id.
  expect(second).toMatchObject({ navigationId: first.navigationId, target: to('a1') });
  // Exactly the length of a lease, so the timer fires and the late acknowledgement is refused.
  await clock.advance(30_000);
  expect(queue.acknowledge(ada, second)).toBe(false);
  expect(next()).toBe('a1');
  expect(next(adaAgain)).toBe('a1');
  queue.clearAuthorization(adaAgain);
  expect(next()).toBe('a1');
  // With bob signed in by now, ada's targets are dropped; the call before named no successor and
  // kept them.
  queue.clearAuthorization(ada, bob);
  expect(next()).toBeUndefined();
});

test('a target is pushed to the page that is there, or waits for it', () => {
  const pushed: string[] = [];
  const enqueue = (id: string, current: typeof ada | undefined, arrives = true) =>
    queue.enqueueAndPublish('ada', to(id), current, (_, { target }) => {
      pushed.push(target.session.nativeSessionId);
      return arrives;
    });
  expect(enqueue('a1', ada)).toBe('pending');
  queue.registerRenderer(ada);
  expect(enqueue('a2', undefined)).toBe('pending');
  expect(enqueue('a3', adaAgain)).toBe('pending');
  // The page was there but publish returned false, so a1 goes back to the front and is pushed
  // again with a5.
  expect(enqueue('a4', ada, false)).toBe('pending');
  expect(enqueue('a5', ada)).toBe('published');
  expect(pushed).toEqual(['a1', 'a1']);
});

test('the oldest of more than a hundred are dropped, never the one that is being shown', () => {
  queue.enqueue('ada', to('held'));
  const held = queue.leaseNext(ada)!;
  // The held target counts towards the bound: 1 leased and 100 waiting make 101, so a0, the oldest
  // waiting, is dropped.
  for (let index = 0; index < 100; index++) queue.enqueue('ada', to(`a${index}`));
  queue.acknowledge(ada, held);
  expect(next()).toBe('a1');
});
