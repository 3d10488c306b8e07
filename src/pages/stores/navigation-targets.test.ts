// @vitest-environment happy-dom
import { effectScope } from 'vue';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { NavigationTarget } from '#shared-types/local-cli-chat/results.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, startTestPage } from '#pages/auth/testing.ts';
import { installWritingWatch } from '#pages/kit/controls/index.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { useNavigationTargets, type OpenSession } from './navigation-targets.ts';

/** The host's side: a queue of which one target at a time is lent, and a returned one comes first again. */
function targetQueue() {
  // An id moves from `waiting` to `lent`, and from there either to `done` when acknowledged or
  // back to the front of `waiting` when released.
  const waiting: string[] = [];
  const done: string[] = [];
  const listeners = new Set<(target: NavigationTarget) => void>();
  let lent: string | undefined;
  const lend = () => {
    // While one target is lent nothing else is given out, so a later click stays in `waiting`
    // until the page settles the first and leases again.
    if (lent !== undefined || waiting.length === 0) return undefined;
    lent = waiting.shift()!;
    const session = { vendorType: 'claude_code', nativeSessionId: lent } as const;
    return { navigationId: lent, leaseId: `lease-${lent}`, target: { session } };
  };
  // Settles whatever is lent and ignores the ids passed in. With nothing lent it answers `stale`,
  // so a second release of the same target cannot put it into the queue twice.
  const settle = (finish: (id: string) => void) => async () => {
    if (lent === undefined) return errorResult('stale');
    finish(lent);
    lent = undefined;
    return succeeded(undefined);
  };
  return {
    done,
    waiting,
    listeners,
    click(id: string) {
      waiting.push(id);
      // Without a listener the click only waits, as it does before the page is ready;
      // `leasePendingNavigationTarget` fetches it later.
      const target = listeners.size > 0 ? lend() : undefined;
      if (target) for (const listener of listeners) listener(target);
    },
    api: {
      subscribeNavigationTargets: (listener: (target: NavigationTarget) => void) => {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      leasePendingNavigationTarget: async () => succeeded(lend()),
      acknowledgeNavigationTarget: settle((id) => done.push(id)),
      releaseNavigationTarget: settle((id) => waiting.unshift(id)),
    },
  };
}

/**
 * Signs in first, because the page does not subscribe without a sign-in. `start` is left to the
 * test, so that it can click before anyone listens.
 */
async function open(openSession: OpenSession) {
  const page = startTestPage();
  const queue = targetQueue();
  Object.assign(getPlatformAdapter().localCliChat, queue.api);
  const auth = useAuthStore();
  page.service['POST /api/auth/token'] = () => grantFor('mara');
  await auth.loginWithOtp('mara@example.com', '123456');
  const root = effectScope();
  // Stopping the scope ends the watcher and the subscription, so that neither outlives its test.
  onTestFinished(() => root.stop());
  const start = () => root.run(() => useNavigationTargets(openSession));
  return { queue, auth, start };
}

it('opens what was clicked before and after the page was ready, in order', async () => {
  const opened: string[] = [];
  const { queue, start } = await open(async ({ nativeSessionId }) => {
    opened.push(nativeSessionId);
    // A missing session counts as used up: it is acknowledged at the first attempt, and the drain
    // goes on to the next target.
    return nativeSessionId === 'deleted' ? errorResult('native_session_missing') : { ok: true };
  });
  queue.click('early');
  queue.click('deleted');
  start();
  await vi.waitUntil(() => queue.done.length === 2);
  queue.click('late');
  await vi.waitUntil(() => queue.done.length === 3);
  expect(opened).toEqual(['early', 'deleted', 'late']);
});

it('a session that cannot be opened keeps no later one waiting', async () => {
  const { queue, start } = await open(async ({ nativeSessionId }) =>
    nativeSessionId === 'broken' ? errorResult('request_failed') : { ok: true },
  );
  start();
  await vi.waitUntil(() => queue.listeners.size > 0);
  queue.click('broken');
  // The first failure has given the target back, and the page does not lease it again by itself.
  await vi.waitUntil(() => queue.waiting.length === 1);
  // This click lends `broken` again, since it stands first. Its second failure drops it by
  // acknowledging it, and the drain that follows leases `good`.
  queue.click('good');
  await vi.waitUntil(() => queue.done.includes('good'));
  expect(queue.done).toEqual(['broken', 'good']);
});

it('a sign-out meanwhile gives the target back', async () => {
  const answer = Promise.withResolvers<{ ok: true }>();
  const { queue, start, auth } = await open(() => answer.promise);
  queue.click('a');
  start();
  // An empty queue means that the target is lent and `openSession` hangs on the unresolved answer.
  await vi.waitUntil(() => queue.waiting.length === 0);
  void auth.logout();
  await vi.waitUntil(() => queue.waiting.length === 1);
  answer.resolve({ ok: true });
  // Gives the late success time to run through. It must not acknowledge the target, and its own
  // release finds nothing lent, so `a` is there once.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect([queue.done, queue.waiting, queue.listeners.size]).toEqual([[], ['a'], 0]);
});

it('whoever clicks a notice amid his words can send the first ones that he writes there', async () => {
  installWritingWatch(document);
  const [former, composer] = [document.createElement('textarea'), document.createElement('textarea')];
  document.body.append(former, composer);
  // Returns false when a listener has prevented the key. That needs `cancelable`, and `bubbles`
  // lets the key reach the document.
  const press = (field: Element, key: string): boolean =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  const { queue, start } = await open(async () => {
    // The field with the half-written words disappears when the other session opens.
    former.remove();
    return { ok: true };
  });
  start();
  former.value = 'Half a th';
  press(former, 'h');
  queue.click('other');
  await vi.waitUntil(() => queue.done.length === 1);
  press(composer, 'o');
  // The Enter must get through unprevented: opening a target calls `endWriting()`, so the words
  // begun in the former field no longer count.
  expect(press(composer, 'Enter')).toBe(true);
});
