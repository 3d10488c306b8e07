// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApp } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { messageService } from '#pages/messaging/message-service.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { usePendingFirstMessageStore } from '#pages/messaging/writing/pending-first-message.ts';
import { useChannelPlace } from './channel-place.ts';

/**
 * The routes need a component, but only the address matters here, so it renders nothing.
 */
const none = { render: () => null };
const channel = (id: string) => ({ id, name: id, type: 'private' as const, createdAt: '2026-01-01T00:00:00Z' });

/**
 * One object serves all the tests. Its confirm call is the one checked, as the sign that a first
 * message got through.
 */
const composer = {
  restoreSendSnapshot: vi.fn(() => true),
  confirmSendSnapshot: vi.fn(() => true),
  hasRealWorkingAgents: () => false,
};

/** A page at this address, of an account with the channels "a" and "b". */
async function openAt(address: string, service: ReturnType<typeof startTestPage>['service'] = {}) {
  const page = startTestPage();
  // These answers go in before the page opens. The channel and message entries set below overwrite
  // equal keys, so a test that needs others there changes the returned service afterwards.
  Object.assign(page.service, service);
  const channels = ['a', 'b'].map(channel);
  page.service['GET /api/app/channel'] = () => channels;
  for (const each of channels) {
    page.service[`GET /api/app/channel/${each.id}`] = () => each;
    page.service[`GET /api/app/channel/${each.id}/members`] = () => [];
  }
  page.service['GET /api/app/message'] = () => ({ items: [], hasMore: false });
  vi.spyOn(messageService, 'join').mockResolvedValue(undefined);
  vi.spyOn(messageService, 'leave').mockResolvedValue(undefined);
  const auth = useAuthStore();
  // Replaces the getters of the store with fixed answers, so the page counts as signed in without
  // a login.
  for (const name of ['isAuthenticated', 'canBootstrapAuthenticatedData'])
    Object.defineProperty(auth, name, { get: () => true });
  Object.defineProperty(auth, 'userId', { get: () => 'ann' });

  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/channels', name: 'channels', component: none },
      { path: '/channels/:channelId', name: 'channel', component: none },
      { path: '/channels/:channelId/threads/:threadId', name: 'channel-thread', component: none },
    ],
  });
  // The address is settled before mounting, so the composable starts on the route that the test
  // names.
  await router.push(address);
  let place!: ReturnType<typeof useChannelPlace>;
  // The composable runs inside a component's setup because the router is injected there. Mounting
  // is synchronous, so place is set once mount returns.
  const app = createApp({ setup: () => ((place = useChannelPlace(() => composer)), () => null) }).use(router);
  app.mount(document.createElement('div'));
  onTestFinished(() => app.unmount());
  // Redirects take several asynchronous steps, so the path is polled rather than read once.
  const isAt = (path: string) => vi.waitFor(() => expect(router.currentRoute.value.path).toBe(path));
  return { ...page, router, place, isAt };
}

it('shows the first channel, and the next one when the open one is gone', async () => {
  const { service, requests, isAt } = await openAt('/channels');
  // The bare address names no channel and leads to the first in the list.
  await isAt('/channels/a');
  service['DELETE /api/app/channel/a'] = () => undefined;
  await useChannelStore().deleteChannel('a');
  await isAt('/channels/b');
  // The address alone is not enough; the channel now shown must also have been loaded.
  await vi.waitFor(() => expect(requests.some(({ path }) => path === '/api/app/channel/b')).toBe(true));
});

it('a late answer about a channel that was left says nothing about the one on the screen', async () => {
  const { service, place, router } = await openAt('/channels/b');
  // Holds the answer for "a" until the user is back on "b", so its 404 arrives for a channel no
  // longer open.
  const held = Promise.withResolvers<Response>();
  service['GET /api/app/channel/a'] = () => held.promise;
  await router.push('/channels/a');
  await router.push('/channels/b');
  held.resolve(reply(404));
  await vi.waitFor(() => expect(useChannelStore().messagesLoading).toBe(false));
  expect(place.problem.value).toBeNull();

  // The same 404 does count while "a" is the open channel, which shows that the silence above came
  // from leaving it.
  service['GET /api/app/channel/a'] = () => reply(404);
  await router.push('/channels/a');
  await vi.waitFor(() => expect(place.problem.value).toBe('unavailable'));
  service['GET /api/app/channel/a'] = () => reply(500);
  // The two problems differ: a 404 means the channel is unavailable, while a 500 is a failure that
  // retrying may cure.
  await place.retry();
  expect(place.problem.value).toBe('failed');
});

it('a channel that went in an outage is said to be gone, and shown again when it is back', async () => {
  const { service, place } = await openAt('/channels/a');
  const channels = useChannelStore();
  await vi.waitFor(() => expect(channels.currentChannel?.id).toBe('a'));
  // Kept so that the channel can come back later with its original answer.
  const known = service['GET /api/app/channel/a']!;
  service['GET /api/app/channel'] = () => [channel('b')];
  service['GET /api/app/channel/a'] = () => reply(404);
  // The list now lacks "a" although its page is open, as after missing the news of its removal.
  await channels.refreshChannelsSilently();
  await vi.waitFor(() => expect(place.problem.value).toBe('unavailable'));
  service['GET /api/app/channel/a'] = known;
  // Putting the channel back in the list is enough: the page clears the problem and opens it again
  // without a navigation.
  channels.upsertLocalChannel(channel('a'));
  await vi.waitFor(() => expect(place.problem.value).toBeNull());
  await vi.waitFor(() => expect(channels.currentChannel?.id).toBe('a'));
});

it('a channel that is not in the list yet is opened once', async () => {
  const { service, requests, router } = await openAt('/channels/a');
  const channels = useChannelStore();
  await vi.waitFor(() => expect(channels.currentChannel?.id).toBe('a'));
  service['GET /api/app/channel/c'] = () => channel('c');
  service['GET /api/app/channel/c/members'] = () => [];
  await router.push('/channels/c');
  await vi.waitFor(() => expect(channels.currentChannel?.id).toBe('c'));
  // Opening an unlisted channel must not lead to a second load of the same channel.
  expect(requests.filter(({ path }) => path === '/api/app/channel/c')).toHaveLength(1);
});

it('a thread that is not of this channel is told of, and the channel stays', async () => {
  const { service, router, isAt } = await openAt('/channels/a');
  // The thread belongs to "b", while the address below puts it under "a".
  const message = { id: 't', channelId: 'b', seq: 1, senderType: 'human', senderId: 'ann', creationTime: '' };
  service['GET /api/app/thread/t'] = () => ({ threadId: 't', channelId: 'b', rootMessage: message, summary: {} });
  service['GET /api/app/thread/t/replies'] = () => ({ items: [], hasMore: false });
  await router.push('/channels/a/threads/t');
  await isAt('/channels/a');
  // Exactly one error is told, and the address has dropped the thread but kept the channel.
  expect(useUiFeedbackStore().toasts.map(({ type }) => type)).toEqual(['error']);
});

it('a first message that was on its way when the page was loaded anew is sent again as the same one', async () => {
  // The request id is what identifies the message across attempts, so it has to survive the reload
  // unchanged.
  const snapshot = {
    content: 'Hello',
    attachments: [],
    mentionedAgents: [],
    mentionedSkills: [],
    clientRequestId: 'request',
  };
  const record = { version: 1, userId: 'ann', phase: 'sending', channelId: 'a', createdAt: Date.now(), snapshot };
  const stored = () => parseJson(sessionStorage.getItem('varlune_pending_first_message')) as typeof record | undefined;
  // Stored before the page opens, as a reload in the middle of sending would leave it.
  sessionStorage.setItem('varlune_pending_first_message', JSON.stringify(record));
  const refused = await openAt('/channels/a', { 'POST /api/app/message': () => reply(400) });
  // The refusal turns the record back into a draft instead of deleting it, so the text is not
  // lost.
  await vi.waitFor(() => expect(stored()?.phase).toBe('draft'));
  expect(composer.confirmSendSnapshot).not.toHaveBeenCalled();

  const { draftAt } = useChannelStore();
  // The draft with an empty channel id is where the first message was written. It still holds the
  // sent "Hello" and a line typed after it.
  const guide = draftAt({ channelId: '' });
  guide.attempt.value = { clientRequestId: 'request', texts: [] };
  guide.text.value = 'Hello\nWritten behind it';
  // The target channel has a draft of its own, which the moved text must not overwrite.
  draftAt({ channelId: 'a' }).text.value = 'Half a thought';
  // From here the service accepts the message and echoes the body, so the request id comes back
  // with it.
  refused.service['POST /api/app/message'] = ({ body }) => ({ ...JSON.parse(body), id: 'm', channelId: 'a', seq: 1 });
  usePendingFirstMessageStore().setPhase('transitioning');
  // Leaving and returning makes the page take up the pending message a second time, now in the
  // phase set above.
  await refused.router.push('/channels/b');
  await refused.router.push('/channels/a');
  await vi.waitFor(() => expect(stored()).toBeUndefined());
  expect(composer.confirmSendSnapshot).toHaveBeenCalledWith('request');
  const sent = refused.requests.filter(({ method }) => method === 'POST').map(({ body }) => JSON.parse(body));
  // Both attempts carry the same id, so they can be recognised as one message rather than two.
  expect(sent.map(({ clientRequestId }) => clientRequestId)).toEqual(['request', 'request']);
  // Only what was not sent moves over: "Hello" is cut off, and the rest is added on a new line
  // after the channel's own draft.
  await vi.waitFor(() => expect(draftAt({ channelId: 'a' }).text.value).toBe('Half a thought\nWritten behind it'));
  expect(guide.text.value).toBe('');
});
