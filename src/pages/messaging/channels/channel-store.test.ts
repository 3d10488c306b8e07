// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { nextTick } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { installWritingWatch } from '#pages/kit/controls/index.ts';
import type { Channel, ChannelMember, ChannelMessage } from '../records.ts';
import { useUploadStore } from '../writing/upload-store.ts';
import { useChannelStore } from './channel-store.ts';

/**
 * All are created at the same moment, so a test about order has to add what makes the difference.
 */
const channel = (id: string, more: Partial<Channel> = {}): Channel => ({
  id,
  name: id,
  type: 'private',
  createdAt: '2026-03-01T10:00:00Z',
  ...more,
});
/**
 * The number is also the second of the creation time: message 3 is written at 12:00:03, after
 * message 2. This holds for numbers below 60.
 */
const message = (channelId: string, seq: number, more: Partial<ChannelMessage> = {}): ChannelMessage => ({
  id: `${channelId}${seq}`,
  channelId,
  seq,
  content: `word ${seq}`,
  senderType: 'human',
  senderId: 'ann',
  creationTime: `2026-03-01T12:00:${String(seq).padStart(2, '0')}Z`,
  ...more,
});
const member = (memberId: string, lastReadSeq: number): ChannelMember => ({
  channelId: 'a',
  memberId,
  memberType: 'human',
  role: 'member',
  lastReadSeq,
  joinedAt: '',
});

/**
 * The service knows two messages in channel a, both by ann. She has read up to 2 and bob up to 1.
 */
function open(channels: readonly Channel[] = [channel('a'), channel('b')]) {
  const page = startTestPage();
  Object.assign(page.service, {
    'GET /api/app/channel': () => channels,
    'GET /api/app/message': () => ({ items: [message('a', 1), message('a', 2)], hasMore: false }),
    'GET /api/app/channel/a': () => channel('a'),
    'GET /api/app/channel/a/members': () => [member('ann', 2), member('bob', 1)],
  });
  const store = useChannelStore();
  const idsInOrder = (): string => store.channels.map(({ id }) => id).join(' ');
  // In `/api/app/channel/a/read` the fifth piece, after the empty one before the first slash, is
  // the channel id. A request without a body leaves a space at the end.
  const sent = (part: string): string[] =>
    page.requests.filter(({ path }) => path.endsWith(part)).map(({ path, body }) => `${path.split('/')[4]} ${body}`);
  return { ...page, store, idsInOrder, sent };
}

it('pinned channels come first, then those in which somebody has written last', async () => {
  const { store, idsInOrder } = open([channel('a'), channel('b'), channel('c')]);
  await store.fetchChannels();
  // Nobody has written yet, so the creation time decides, and this one is a day younger.
  store.upsertLocalChannel(channel('new', { createdAt: '2026-03-02T10:00:00Z' }));
  expect(idsInOrder()).toBe('new a b c');
  store.handleReceiveMessage(message('c', 2));
  store.handleReceiveMessage(message('b', 1));
  // Left before the message was written.
  store.upsertLocalChannel(channel('c'));
  expect(idsInOrder()).toBe('c b new a');
  store.handleChannelPinned({ channelId: 'a', pinnedAt: '2026-03-01T10:00:00.1Z' });
  // 120 milliseconds against 100, so b was pinned later. A comparison by character codes would say
  // the opposite, because Z comes after 2.
  store.handleChannelPinned({ channelId: 'b', pinnedAt: '2026-03-01T10:00:00.12Z' });
  expect(idsInOrder()).toBe('b a c new');
  store.handleChannelUnpinned({ channelId: 'b' });
  // Without its pin, b goes back to where its message of 12:00:01 puts it, behind c with 12:00:02.
  expect(idsInOrder()).toBe('a c b new');
});

it('an older answer about a channel does not take back what the list has just told', async () => {
  const list = Promise.withResolvers<Channel[]>();
  const { store, service } = open([channel('a', { lastMessage: message('a', 1) })]);
  await store.fetchChannels();
  service['GET /api/app/channel'] = () => list.promise;
  // This reading is held open, so that the channel is told of while the list is still on its way.
  const reading = store.fetchChannels();
  store.upsertLocalChannel(channel('a', { lastMessage: message('a', 1), unreadCount: 1 }));
  // The list knows the message of 12:00:02 and the other answer only that of 12:00:01, so both the
  // text and the count have to be the list's.
  list.resolve([channel('a', { lastMessage: message('a', 2), unreadCount: 2 })]);
  await reading;
  expect(store.channels).toMatchObject([{ lastMessage: { content: 'word 2' }, unreadCount: 2 }]);
});

it('a list that could not be read after an outage is read again', async () => {
  const { store, service } = open();
  // A 503 is no refusal, so the list still counts as unread and the outcome as incomplete.
  service['GET /api/app/channel'] = () => reply(503, {});
  expect(await store.catchUp(false)).toMatchObject({ isIncomplete: true });
  service['GET /api/app/channel'] = () => [];
  expect(await store.catchUp(false)).toMatchObject({ isIncomplete: false });
});

it('a hidden channel stays in the list as long as it is open, and there', async () => {
  // The list of the service names b alone; a comes in only because it is opened, and each later
  // reading has to ask for it separately.
  const { store, service, idsInOrder } = open([channel('b')]);
  await store.fetchChannels();
  await store.openChannel('a');
  await store.refreshChannelsSilently();
  expect([store.currentChannel?.id, idsInOrder()]).toEqual(['a', 'a b']);
  service['GET /api/app/channel/a'] = () => reply(404);
  await store.refreshChannelsSilently();
  // `currentChannel` is looked up in the list, so it turns null as soon as the entry is gone.
  expect([store.currentChannel, idsInOrder()]).toEqual([null, 'b']);
});

it('a channel that has gone stays for whoever writes there, also when the list is read', async () => {
  const { store, service, idsInOrder } = open();
  await store.fetchChannels();
  store.setCurrentChannel('a');
  Object.assign(service, { 'GET /api/app/channel': () => [channel('b')], 'GET /api/app/channel/a': () => reply(404) });
  installWritingWatch(document);
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  // The clock is replaced before the key is pressed, so that the pause in writing is measured on
  // the false one.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  // Not awaited: the reading waits for the pause, which comes only when the clock is moved below.
  void store.refreshChannelsSilently();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(idsInOrder()).toBe('a b');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(idsInOrder()).toBe('b');
});

it('a removed channel gives way to the next one, a deleted group to none', async () => {
  const { store } = open();
  await store.fetchChannels();
  store.setCurrentChannel('a');
  store.handleChannelHidden({ channelId: 'a' });
  expect(store.currentChannelId).toBe('b');
  store.handleGroupDeleted('b');
  expect([store.currentChannelId, store.channels]).toEqual([null, []]);
  // An archived group is not taken in, an active one is, so only a returns.
  store.handleGroupRecovered({ groupId: 'b', channel: channel('b', { status: 'archived' }) });
  store.handleGroupRecovered({ groupId: 'a', channel: channel('a', { status: 'active' }) });
  expect(store.channels.map(({ id }) => id)).toEqual(['a']);
});

it('only what is seen counts as read, in each channel up to the newest message', async () => {
  const { store, sent, service } = open();
  for (const id of ['a', 'b']) service[`PUT /api/app/channel/${id}/read`] = () => undefined;
  await store.fetchChannels();
  vi.useFakeTimers();
  store.setCurrentChannel('a');
  store.handleReceiveMessage(message('a', 3));
  await vi.advanceTimersByTimeAsync(600);
  // The channel is current, but no page has said that it can be seen, so nothing is reported.
  expect(sent('/read')).toEqual([]);

  store.pageSeen = true;
  // Message 5 comes before 4, and the user changes to b before the delay is over. Still one
  // request for each channel is expected, with its highest number.
  store.handleReceiveMessage(message('a', 5));
  store.handleReceiveMessage(message('a', 4));
  store.setCurrentChannel('b');
  store.handleReceiveMessage(message('b', 7));
  await vi.advanceTimersByTimeAsync(600);
  expect(sent('/read')).toEqual(['a {"seq":5}', 'b {"seq":7}']);

  service['GET /api/app/channel'] = () => [channel('a', { unreadCount: 1 }), channel('b', { unreadCount: 1 })];
  await store.catchUp(false);
  // Both channels have an unread message, but only b is current and seen.
  expect(sent('/mark-read')).toEqual(['b ']);
  // Counted before the user looked, told after.
  store.upsertLocalChannel(channel('b', { unreadCount: 1 }));
  // The new entry reaches the watcher of the store only in the next tick.
  await nextTick();
  expect(sent('/mark-read')).toEqual(['b ', 'b ']);
});

it('what was read on another device is unread no more, what came after the user had left still is', async () => {
  const { store, service } = open([channel('a', { unreadCount: 2 }), channel('b')]);
  service['POST /api/auth/token'] = () => grantFor('ann');
  // The news below counts as the user's own only if the store knows who is logged in.
  await useAuthStore().loginWithOtp('', '');
  await store.fetchChannels();
  service['GET /api/app/channel'] = () => [channel('a', { unreadCount: 1 }), channel('b')];
  // The news carries no count, so the store has to fetch the list, which now says 1.
  store.handleMessageRead({ channelId: 'a', memberId: 'ann', lastReadSeq: 1 });
  await vi.waitFor(() => expect(store.channels[0]?.unreadCount).toBe(1));

  store.pageSeen = true;
  store.setCurrentChannel('a');
  store.handleReceiveMessage(message('a', 2));
  const isRead = Promise.withResolvers<undefined>();
  // The answer is held back until the user has left the channel.
  service['POST /api/app/channel/a/mark-read'] = () => isRead.promise;
  await nextTick();
  store.setCurrentChannel('b');
  service['GET /api/app/channel'] = () => [channel('a', { unreadCount: 3 }), channel('b')];
  // The channel is no longer seen when the answer arrives. Setting its count to zero would hide
  // what came since; the 3 of the service has to show.
  isRead.resolve(undefined);
  await vi.waitFor(() => expect(store.channels.find(({ id }) => id === 'a')?.unreadCount).toBe(3));
});

it('readers are counted once, whichever way they are told', async () => {
  const { store } = open();
  await store.openChannel('a');
  // The members are read beside the messages and `openChannel` does not wait for them.
  await vi.waitUntil(() => store.currentMembersReady);
  const counts = (): unknown[] => store.currentMessages.map(({ readCount }) => readCount ?? 0);
  // Ann wrote both messages and is not counted as her own reader. Bob has read up to 1, so the
  // first message has one reader and the second none.
  await vi.waitFor(() => expect(counts()).toEqual([1, 0]));
  // The first news moves bob to 2. The repeated one and the late 1 must change nothing.
  for (const lastReadSeq of [2, 2, 1]) store.handleMessageRead({ channelId: 'a', memberId: 'bob', lastReadSeq });
  store.handleMessageRead({ channelId: 'a', memberId: 'ann', lastReadSeq: 9 });
  expect(counts()).toEqual([1, 1]);
});

it('a channel that is gone says so; another failure stays what it is', async () => {
  const { store, service } = open();
  service['GET /api/app/message'] = () => reply(404, { error: { code: 'App:Channel:NotFound' } });
  // The code of the service has to survive the change into the other error.
  const gone = { name: 'ChannelUnavailableError', channelId: 'a', code: 'App:Channel:NotFound' };
  await expect(store.fetchMessages('a')).rejects.toMatchObject(gone);
  service['GET /api/app/message'] = () => reply(403);
  await expect(store.fetchMessages('a')).rejects.toMatchObject({ status: 403 });
  expect(store.messagesLoading).toBe(false);
});

it('what one account was told never reaches the next', async () => {
  const { store, service } = open();
  const answer = Promise.withResolvers<Channel[]>();
  service['GET /api/app/channel'] = () => answer.promise;
  const load = store.fetchChannels();
  store.setCurrentChannel('a');
  store.handleReceiveMessage(message('a', 1));
  // The account ends while its list is still on the way; the answer that follows must neither fill
  // the list nor disturb the loading state.
  void endAccount();
  answer.resolve([channel('a')]);
  await load;
  expect([store.channels, store.currentChannelId, store.currentMessages, store.loading]).toEqual([[], null, [], false]);
});

it('a first message whose answer was lost is known again where it was written', async () => {
  const { store } = open();
  // The channel does not exist yet, so the draft is kept under an empty id.
  const { text, attempt, send } = store.draftAt({ channelId: '' });
  text.value = 'Hello';
  await expect(
    send(
      async () => true,
      {},
      () => Promise.reject(new Error('no answer')),
    ),
  ).rejects.toThrow();
  text.value = 'Hello and good morning';
  // The message arrives in channel a and is matched with the draft by its request id. Only the
  // sent "Hello" is taken from the field; what was written afterwards stays.
  store.handleReceiveMessage(message('a', 1, { content: 'Hello', clientRequestId: attempt.value!.clientRequestId }));
  expect(text.value).toBe('and good morning');
});

it('what is written in a channel or thread is there again after a reload, and is not sent twice', async () => {
  const { service, requests } = open();
  // Outlives the stores, as the kept text outlives a page.
  const texts = new Map<string, string>();
  const keptText = {
    read: async (account: string) => texts.get(account) ?? null,
    write: async ({ accountId, text }: { accountId: string; text: string }) => void texts.set(accountId, text),
  };
  vi.stubGlobal('varlune', { ...window.varlune, keptText });
  service['POST /api/auth/token'] = () => grantFor('ann');
  const load = async () => {
    // A new pinia stands for the reload: whatever was only in memory is gone.
    setActivePinia(createPinia());
    const store = useChannelStore();
    await useAuthStore().loginWithOtp('', '');
    await nextTick();
    return store;
  };
  const [place, thread] = [{ channelId: 'a' }, { channelId: 'a', threadRootId: 'a1' }];

  const before = await load();
  const draft = before.draftAt(place);
  draft.text.value = 'Hello @Writer';
  draft.mentions.value = { agents: [{ id: 'w', name: 'Writer' }], skills: [] };
  before.draftAt(thread).text.value = 'a reply';
  // Never answered, so the page goes while the message is still being sent.
  service['POST /api/app/message'] = () => new Promise<never>(() => {});
  void draft.send(async () => true);
  const isPosted = () => requests.find(({ method, path }) => method === 'POST' && path === '/api/app/message');
  const { clientRequestId } = JSON.parse((await vi.waitUntil(isPosted)).body) as { clientRequestId: string };
  // Without the request id in the kept text, the reloaded page could not know the message again.
  await vi.waitUntil(() => texts.get('ann')?.includes(clientRequestId));

  const after = await load();
  const restored = after.draftAt(place);
  await vi.waitFor(() => expect(restored.text.value).toBe('Hello @Writer'));
  expect(restored.mentions.value.agents).toEqual([{ id: 'w', name: 'Writer' }]);
  expect(after.draftAt(thread).text.value).toBe('a reply');

  // The message had arrived after all, with the file that was attached then.
  const uploads = useUploadStore();
  const files = ['early', 'late'].map((id) => ({ id, filename: id, mimeType: 'text/plain', sizeBytes: 1 }));
  uploads.restoreCompletedUploads('a', files);
  // The message names only the early file. Its request id clears the field of the channel and that
  // upload, while the late file and the reply in the thread stay.
  const sent = message('a', 2, { content: 'Hello @Writer', clientRequestId, attachments: ['early'] });
  service['GET /api/app/message'] = () => ({ items: [sent], hasMore: false });
  await after.openChannel('a');
  expect([restored.text.value, after.draftAt(thread).text.value]).toEqual(['', 'a reply']);
  expect(uploads.getChannelUploads('a')).toMatchObject([{ attachmentId: 'late' }]);
});
