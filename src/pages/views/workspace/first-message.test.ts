// @vitest-environment happy-dom
import { flushPromises } from '@vue/test-utils';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createApp, shallowRef } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import { startTestPage } from '#pages/auth/testing.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { usePendingFirstMessageStore } from '#pages/messaging/writing/pending-first-message.ts';
import type { CurrentSubscription } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { useDaemonStore } from '#pages/workspace/machines/daemon-store.ts';
import { useFirstMessage } from './first-message.ts';

// The tests compare the English wording of toasts, and entries left in the session storage would
// be read as earlier messages.
beforeEach(() => {
  useLocale().setLocale('en');
  sessionStorage.clear();
});

/**
 * Without attachments the files count as present when the message is put back, so these tests do
 * not touch uploads.
 */
const message = {
  content: 'Hello',
  attachments: [],
  mentionedAgents: [],
  mentionedSkills: [],
  clientRequestId: 'request',
};
/**
 * Passes the check for credentials as it stands. The tests change one field at a time to make it
 * fail.
 */
const ready = { hasVarluneEntitlement: true, activeTokenMode: 'varlune', credentialStatus: 'active' };
const none = { render: () => null };

/**
 * Mounts the guide flow for a signed-in user against a faked service. A subscription of null plays
 * a service that gives no answer.
 */
async function openGuide(subscription: object | null, isConnected = true) {
  // Set before the mount, so that the pauses between the rounds and the 90-second limit pass only
  // when a test moves the clock.
  vi.useFakeTimers();
  const page = startTestPage();
  // Answers "Hello" whatever text was sent, which the test of the lost answer below relies on.
  page.service['POST /api/app/message'] = () => ({ id: 'm', channelId: 'dm', seq: 1, content: 'Hello' });
  page.service['POST /api/app/channel/start-dm'] = () => ({ id: 'dm', name: 'Varlune', type: 'dm', createdAt: '' });
  const auth = useAuthStore();
  Object.defineProperty(auth, 'userId', { get: () => 'ann' });
  Object.defineProperty(auth, 'isAuthenticated', { get: () => true });
  // Held in a ref that the mock reads at each call, so a test can change the plan while the flow
  // is waiting.
  const current = shallowRef(subscription);
  vi.spyOn(useSubscriptionStore(), 'fetchCurrentSubscription').mockImplementation(
    async () => current.value as CurrentSubscription | null,
  );
  const daemon = useDaemonStore();
  const connected = shallowRef(isConnected);
  Object.defineProperty(daemon, 'connectionState', { get: () => (connected.value ? 'connected' : 'disconnected') });
  // Asking for the status changes nothing here; the connection turns only when a test sets it.
  vi.spyOn(daemon, 'checkStatus').mockResolvedValue(undefined as never);
  // The restoring after the mount waits for a first reading of the kept text and would hang at
  // zero.
  useKeptTextStore().readings = 1;

  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/guide', name: 'guide', component: none },
      { path: '/channels/:channelId', name: 'channel', component: none },
    ],
  });
  await router.push('/guide');
  const composer = { restoreSendSnapshot: () => true };
  let flow!: ReturnType<typeof useFirstMessage>;
  // Can be called again to show the page anew over the same stores, as one test does after
  // unmounting.
  async function show() {
    const app = createApp({ setup: () => ((flow = useFirstMessage(() => composer)), () => null) });
    app.use(router).mount(document.createElement('div'));
    onTestFinished(() => app.unmount());
    await flushPromises();
    return app;
  }
  const app = await show();
  const pending = usePendingFirstMessageStore();
  const toasts = (): string[] => useUiFeedbackStore().toasts.map(({ message: text }) => text);
  const pass = (ms: number): Promise<unknown> => vi.advanceTimersByTimeAsync(ms);
  // The flow handed out here is that of the first mount; showing the page again does not replace
  // it in this object.
  return { ...page, app, show, flow, router, pending, current, connected, toasts, pass };
}

it('waits for the choice of a plan, and is the same message when that is broken off', async () => {
  const { flow, pending } = await openGuide({ ...ready, hasVarluneEntitlement: false });
  expect(await flow.isAllowed(message)).toBe(false);
  expect([flow.isOnboardingOpen.value, pending.pending?.phase]).toEqual([true, 'awaiting_onboarding']);
  // The record stays as an unlocked draft with its request id, so sending it again is not a second
  // message.
  flow.interruptOnboarding();
  expect([pending.pending?.phase, pending.isLocked]).toEqual(['draft', false]);
  expect(pending.pending?.snapshot.clientRequestId).toBe('request');
});

it('leaves by itself once agents can work on this computer, and says only once what it waits for', async () => {
  const { flow, pending, connected, router, toasts, pass } = await openGuide(ready, false);
  expect(await flow.isAllowed(message)).toBe(false);
  // Zero milliseconds are enough for the first round. The plan is ready, so the computer is the
  // one thing it reports.
  await pass(0);
  expect([pending.pending?.phase, toasts().length]).toEqual(['waiting_readiness', 1]);
  await pass(2 * 3000);
  expect(toasts().filter((text) => text.includes('Daemon reconnects')).length).toBeLessThan(2);
  // Noticed at the next round, at most 3000 ms later. The phase then stays at "transitioning",
  // because no conversation page is mounted here to deliver the message.
  connected.value = true;
  await pass(3000);
  expect(pending.pending).toMatchObject({ phase: 'transitioning', channelId: 'dm' });
  expect(router.currentRoute.value.fullPath).toBe('/channels/dm?transition=guide');
});

it.each([
  ['leads to its conversation', false, 1],
  ['leaves alone who has gone elsewhere before it arrived', true, 0],
])('a message %s', async (_, isLeft, moves) => {
  const { app, flow, router, service } = await openGuide(ready);
  const replace = vi.spyOn(router, 'replace');
  // The answer is held back, so that the page can be unmounted between the request and its answer.
  const answer = Promise.withResolvers<object>();
  service['POST /api/app/message'] = () => answer.promise;
  const sending = flow.send('Hello', undefined, undefined, 'request');
  if (isLeft) app.unmount();
  answer.resolve({ id: 'm', channelId: 'dm', content: 'Hello', senderType: 'human', creationTime: '' });
  await sending;
  expect(replace).toHaveBeenCalledTimes(moves);
});

// Each row gives the plan found after onboarding, whether the computer is connected, the chosen
// mode and a part of the expected toast. The first two rows run into the time limit; the last two
// give up in the first round.
it.each([
  ['the plan is not active in time', { ...ready, credentialStatus: 'pending' }, true, 'varlune', 'taking longer'],
  ['the computer is not reached in time', ready, false, 'varlune', 'Daemon is taking longer'],
  ['the own sign-in is not what the service has', ready, true, 'local', "couldn't confirm"],
  ['the service does not answer', null, true, 'varlune', "couldn't confirm"],
] as const)('comes back to its writer when %s', async (_, subscription, isConnected, mode, reason) => {
  // Begins without the entitlement, so the message is saved and onboarding opens; the plan under
  // test takes effect after that.
  const guide = await openGuide({ ...ready, hasVarluneEntitlement: false }, isConnected);
  const { flow, pending, toasts, pass, router } = guide;
  await flow.isAllowed(message);
  guide.current.value = subscription;
  flow.completeOnboarding(mode);
  await pass(0);
  // Forty rounds of 3000 ms make 120 seconds, more than the 90-second limit and the 500 ms before
  // the message is given back.
  for (let waited = 0; pending.isLocked && waited < 40; waited++) await pass(3000);
  expect(pending.pending).toMatchObject({ phase: 'draft', snapshot: message });
  expect(toasts().join()).toContain(reason);
  expect(router.currentRoute.value.path).toBe('/guide');
});

it('takes along what is written behind it, below what its conversation holds', async () => {
  const { flow, router } = await openGuide(ready);
  const { draftAt } = useChannelStore();
  // Stands for text written behind the message while it is being sent.
  draftAt({ channelId: '' }).next.value = 'And then?';
  draftAt({ channelId: 'dm' }).text.value = 'Half a thought';
  await flow.send('Hello', undefined, undefined, 'request');
  expect(router.currentRoute.value.params.channelId).toBe('dm');
  expect(draftAt({ channelId: 'dm' }).text.value).toBe('Half a thought\nAnd then?');
  expect(draftAt({ channelId: '' }).written.value).toBe('');
});

it('takes along what was added after its answer was lost: the service has the earlier text', async () => {
  const { flow } = await openGuide(ready);
  const { draftAt } = useChannelStore();
  const guide = draftAt({ channelId: '' });
  // An earlier attempt sent "Hello" under this id. The text then grows, and the new attempt keeps
  // the id, so the answer confirms "Hello" and leaves "and more" for the conversation.
  guide.restore({ content: 'Hello', clientRequestId: 'request' });
  guide.text.value = 'Hello and more';
  await guide.send(
    async () => true,
    {},
    async ({ content, clientRequestId }) => {
      await flow.send(content, undefined, undefined, clientRequestId);
      return { content };
    },
  );
  expect([draftAt({ channelId: 'dm' }).text.value, guide.written.value]).toEqual(['and more', '']);
});

it('keeps what is written behind it when the page is shown anew while it waits', async () => {
  const { app, flow, show } = await openGuide(ready, false);
  const { text, attempt } = useChannelStore().draftAt({ channelId: '' });
  await flow.isAllowed(message);
  // Set by hand, since the draft's own sending is not run here. The matching id tells the
  // restoring that the draft already belongs to this message.
  attempt.value = { clientRequestId: 'request', texts: [] };
  text.value = 'Hello\nAnd then?';
  app.unmount();
  await show();
  expect(text.value).toBe('Hello\nAnd then?');
});
