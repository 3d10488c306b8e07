// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage } from '#pages/auth/testing.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { useTargetDeliveryStore } from '#pages/messaging/delivery/target-delivery-store.ts';
import type { TargetDelivery } from '#pages/messaging/delivery/target-delivery.ts';
import type { ChannelMessage } from '#pages/messaging/records.ts';
import MessageList from './MessageList.vue';
import TargetDeliveryPanel from './TargetDeliveryPanel.vue';

// Some tests send key events to the window, where a list left mounted would hear them too.
enableAutoUnmount(afterEach);
beforeEach(() => {
  document.body.replaceChildren();
  useLocale().setLocale('en');
});

/**
 * Place 7 gives an id that ends in 000000000007, with the shape of a UUID.
 */
const idOf = (place: number): string => `00000000-0000-4000-8000-${String(place).padStart(12, '0')}`;
/**
 * Comes from an agent unless told otherwise, so it is a message of somebody else for the reader
 * 'ann'. An explicit undefined in the additions also replaces a default.
 */
const messageAt = (seq: number, more: Partial<ChannelMessage> = {}): ChannelMessage => ({
  id: idOf(seq),
  channelId: 'a',
  seq,
  content: `Message ${seq}`,
  senderType: 'agent',
  senderId: 'otto',
  senderName: 'Otto',
  creationTime: '2026-05-20T12:00:00Z',
  ...more,
});

/**
 * Opens channel a for the reader 'ann', with an empty answer for the processing summaries.
 * Handlers that a test adds to the returned service work only for requests made after this.
 */
async function openList(messages: ChannelMessage[], props: Partial<InstanceType<typeof MessageList>['$props']> = {}) {
  const page = startTestPage();
  page.service['GET /api/app/message/message-processing-summaries/a'] = () => ({});
  const list = mount(MessageList, {
    props: { messages, channelId: 'a', channelType: 'private', currentUserId: 'ann', workspaceId: 'w', ...props },
    attachTo: document.body,
  });
  await flushPromises();
  return { ...page, list };
}
/**
 * Buttons are found by their exact label, since those without text have nothing else to go by.
 */
const named = (list: Awaited<ReturnType<typeof openList>>['list'], name: string) =>
  list.findAll('button').filter((button) => button.attributes('aria-label') === name);

describe('a message', () => {
  it('offers what can be done with it to others, and its thread when it has one', async () => {
    const own = messageAt(1, { senderType: 'human', senderId: 'ann' });
    const { list } = await openList([own, messageAt(2), messageAt(3, { threadSummary: { replyCount: 3 } })]);
    // Three messages but two copy buttons: the reader's own has none.
    expect(named(list, 'Copy')).toHaveLength(2);
    // Only the second message offers to start a thread. The third already has one and shows its
    // count of replies in its place, and both ways emit the same event.
    const [entry, ...others] = named(list, 'Reply in thread');
    expect(others).toEqual([]);
    await entry!.trigger('click');
    await list.get('.ui-replies').trigger('click');
    expect(list.get('.ui-replies').text()).toBe('3 replies');
    expect(list.emitted('open-thread')).toEqual([[idOf(2)], [idOf(3)]]);
    await list.setProps({ channelType: 'dm' });
    expect(list.find('.ui-replies').exists()).toBe(false);
  });

  it('that was taken back is one line', async () => {
    // Without a sender name the line falls back to 'Someone'.
    const { list } = await openList([messageAt(1, { recalledAt: 'now', senderName: undefined, content: undefined })]);
    expect(list.find('article').exists()).toBe(false);
    expect(list.text()).toContain('Someone recalled a message');
  });

  it('shows its files before its pictures, whose names come later when it has only their ids', async () => {
    // The page is set up by hand, because the request has to fail already when the list is
    // mounted.
    const page = startTestPage();
    // The type is left empty, so that the picture is known only by the ending of its name, here in
    // capitals.
    const stored = (id: string, filename: string) => ({ id, filename, mimeType: '', sizeBytes: 1 });
    let isDown = true;
    page.service['GET /api/app/attachment/batch'] = () =>
      isDown ? reply(500) : [stored('p', 'photo.JPG'), stored('f', 'report.pdf')];
    const list = mount(MessageList, { props: { messages: [messageAt(1, { attachments: ['p', 'f'] })] } });
    await flushPromises();
    expect(list.text().match(/Failed to load attachment info/g)).toHaveLength(2);
    isDown = false;
    // The button of the first alert is enough: the retry brings back both files.
    await list.get('[role=alert] button').trigger('click');
    await flushPromises();
    expect(list.text()).not.toContain('Failed');
    expect(list.get('.ui-files').element.firstElementChild!.textContent).toContain('report.pdf');
  });
});

it('asks anew for a picture whose address has run out, and gives up one that is none', async () => {
  // Only the date is faked; promises and real timers go on, so flushing works as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  const picture = {
    attachmentId: 'p',
    fileName: 'a.png',
    contentType: '',
    sizeBytes: 1,
    storagePath: '',
    uploadedAt: '',
  };
  // Starts empty, so that the download handler is in place before the picture is first asked for.
  const { list, service, requests } = await openList([]);
  const asked = () => requests.filter(({ path }) => path.endsWith('/attachment/p/download')).length;
  // The request is in the log before it is answered, so the first address ends in 1 and the second
  // in 2.
  service['GET /api/app/attachment/p/download'] = () => ({ downloadUrl: `http://files/${asked()}` });
  await list.setProps({ messages: [messageAt(1, { attachments: [picture] })] });
  await flushPromises();
  // An hour passes before the first error, which counts as an address run out and is asked for
  // again. The second error comes at the same faked time as the new request, so the picture is
  // given up.
  vi.advanceTimersByTime(3_600_000);
  for (const address of ['http://files/1', 'http://files/2']) {
    expect(list.get('.ui-shot img').attributes('src')).toBe(address);
    await list.get('.ui-shot img').trigger('error');
    await flushPromises();
  }
  expect(list.find('.ui-shot img').exists()).toBe(false);
  expect(asked()).toBe(2);
});

it('draws what has left the view and is there again before the page has heard of either', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  let tell = (_moves: readonly object[]): void => {};
  const observer = { observe() {}, disconnect() {} };
  vi.stubGlobal('IntersectionObserver', function (hear: typeof tell) {
    tell = hear;
    return observer;
  });
  const { list } = await openList([messageAt(1)]);
  const [away, here] = [false, true].map((isIntersecting) => ({ isIntersecting, boundingClientRect: { height: 40 } }));
  // One report can hold several moves of the same element in order, and the last one counts: here
  // and then away hides the message, away and then here draws it.
  for (const moves of [
    [here!, away!],
    [away!, here!],
  ]) {
    tell(moves);
    await flushPromises();
    expect(list.text().includes('Message 1')).toBe(moves.at(-1) === here);
  }

  tell([away!]);
  // The browser's own search finds only what is drawn, so the shortcut has to bring back even what
  // is out of view.
  dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true }));
  await vi.waitFor(() => expect(list.text()).toContain('Message 1'));
});

it('draws long messages above the view when they come near, or are searched for', async () => {
  // The test environment has no layout, so the heights are given: one drawn message of 9000 fills
  // a view of 600, and the others can wait.
  const height = vi.spyOn(Element.prototype, 'scrollHeight', 'get').mockReturnValue(9000);
  const view = vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(600);
  // The spies sit on shared prototypes and would change the measures of later tests.
  onTestFinished(() => [height, view].forEach((spy) => spy.mockRestore()));
  const long = [1, 2, 3, 4].map((seq) => messageAt(seq, { content: 'word '.repeat(2000) }));
  const { list } = await openList(long, { hasMoreOlder: true });
  const drawn = () => list.findAll('article').length;
  expect(drawn()).toBe(1);

  const { element } = list.get('[data-skin-id="messageList-root"]');
  height.mockImplementation(() => 9000 * drawn());
  // The list counts from its end, so upwards is negative. With 9000 drawn and 600 in view the top
  // lies at -8400, and -8000 is 400 away from it, near enough for one more message.
  element.scrollTop = -8000;
  element.dispatchEvent(new Event('scroll'));
  await flushPromises();
  expect(drawn()).toBe(2);
  // Older messages are not asked for while some at hand are still undrawn.
  expect(list.emitted('load-more')).toBeUndefined();

  dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true }));
  await vi.waitFor(() => expect(drawn()).toBe(4));

  element.scrollTop = 0;
  // Another channel starts anew with a single message, although all four had been drawn before.
  await list.setProps({ channelId: 'b', messages: long.map((message) => ({ ...message, channelId: 'b' })) });
  expect(drawn()).toBe(1);

  // A thread is as high as what is drawn of it.
  height.mockReturnValue(600);
  const thread = mount(MessageList, { props: { messages: long, threadRootMessageId: 'a' } });
  expect(thread.findAll('article')).toHaveLength(1);
  await vi.waitFor(() => expect(thread.findAll('article')).toHaveLength(4));
});

it('asks once for the state of each message', async () => {
  const messages = Array.from({ length: 60 }, (_, place) => messageAt(place + 1));
  const { list, requests } = await openList([...messages, { ...messageAt(61), id: 'local-system-1' }]);
  const asked = () => requests.filter(({ path }) => path.includes('summaries')).length;
  // Sixty messages take two requests, so they are asked for in groups and not one by one.
  expect(asked()).toBe(2);
  // The sixty known messages come again with one new. Asking for all of them would take more than
  // one further request.
  await list.setProps({ messages: [...messages, messageAt(62)] });
  await flushPromises();
  expect(asked()).toBe(3);
});

it('follows what is new at its end, and elsewhere only what the reader writes himself', async () => {
  const { list, service } = await openList([messageAt(1)]);
  service['POST /api/auth/token'] = () => grantFor('ann');
  await useAuthStore().loginWithOtp('ann@example.com', '123456');
  const view = list.get('[data-skin-id="messageList-root"]');
  // Puts the reader at a place, lets the list hear of it, adds a message at the end and tells
  // where the view stands then. The messages pile up from call to call.
  const placeAfter = async (place: number, message: ChannelMessage): Promise<number> => {
    view.element.scrollTop = place;
    await view.trigger('scroll');
    await list.setProps({ messages: [...list.props('messages'), message] });
    await flushPromises();
    return view.element.scrollTop;
  };
  // 0 is the end of the list. At -10 the reader counts as being there and is taken along; at -400
  // he is left where he reads, unless the new message is his own.
  expect(await placeAfter(-10, messageAt(2))).toBe(0);
  expect(await placeAfter(-400, messageAt(3))).toBe(-400);
  expect(await placeAfter(-400, messageAt(4, { senderType: 'human', senderId: 'ann' }))).toBe(0);
});

describe('deliveries', () => {
  // A failed delivery that can be tried again, unless told otherwise. Its revision is the one the
  // later order has to send back.
  const delivery = (more: Partial<TargetDelivery>) =>
    ({
      messageId: idOf(1),
      agentId: '12345678-otto',
      targetReceiptId: 'r',
      status: 'failed',
      stateChangedAt: '2026-05-20T12:00:00Z',
      resolution: 'none',
      secondaryStatus: 'none',
      secondaryResolution: 'none',
      retryAvailable: true,
      retryAttemptId: 'attempt',
      publicStatusRevision: 4,
      ...more,
    }) as TargetDelivery;

  // Each row gives a state, the rights of the reader and the buttons expected in their order. A
  // sender may retry but not terminate, which is left to an owner. Once the first delivery has
  // arrived, the state of the retry decides, and then no further retry is offered even though the
  // delivery still allows one.
  it.each<[string, Partial<TargetDelivery>, object, string[]]>([
    ['a failed one, to its sender', {}, { isSender: true }, ['Retry']],
    ['one that cannot be tried again, to an owner', { retryAvailable: false }, { isOwnerOrAdmin: true }, ['Terminate']],
    ['a doubtful one', { status: 'ambiguous' }, { hasAgentOperate: true }, ['Retry', 'Assume delivered']],
    [
      'a doubtful retry',
      { status: 'delivered', secondaryStatus: 'ambiguous' },
      { isSender: true, isOwnerOrAdmin: true },
      ['Assume delivered', 'Terminate'],
    ],
    [
      'a running retry',
      { status: 'delivered', secondaryStatus: 'pending' },
      { isSender: true, isOwnerOrAdmin: true },
      ['Terminate'],
    ],
    ['any, to others', { status: 'ambiguous' }, {}, []],
  ])('offer for %s', async (_, state, rights, actions) => {
    const { panel } = await openPanel(delivery(state), rights);
    expect(panel.text()).toContain('12345678');
    expect(panel.findAll('li footer button').map((button) => button.text())).toEqual(actions);
  });

  it('are decided as they were seen', async () => {
    const { panel, service, requests } = await openPanel(delivery({ status: 'ambiguous' }), { isSender: true });
    // The service answers that the state has changed in the meantime.
    service[`POST /api/app/messages/${idOf(1)}/target-deliveries/12345678-otto/resolve`] = () =>
      reply(409, { error: { code: 'App:MessageDelivery:StaleStatusRevision' } });
    await panel.findAll('li footer button')[0]!.trigger('click');
    // The first click only opens the confirmation; nothing is sent before it is given.
    expect(requests.filter(({ method }) => method === 'POST')).toEqual([]);
    // The dialog is looked for in the document, as it need not lie inside the panel.
    document.querySelector<HTMLElement>('[data-skin-id="confirmDialog-confirm"]')!.click();
    await flushPromises();
    const [order] = requests.filter(({ method }) => method === 'POST').map(({ body }) => JSON.parse(body));
    // The revision sent is the 4 that the panel showed, so the service can tell whether the
    // decision rests on an old state. The attempt id goes as null although the delivery carries
    // one.
    expect(order).toMatchObject({
      resolution: 'retry',
      confirmed: true,
      expectedStatusRevision: 4,
      retryAttemptId: null,
    });
    // The dialog closes on a refusal too, so the next decision starts from a fresh one.
    expect(document.querySelector('[data-skin-id="confirmDialog-confirm"]')).toBeNull();
    // What has changed is read for the next try.
    expect(requests.at(-1)!.method).toBe('GET');
  });

  // Loads the delivery into the store before the panel is mounted. The handler stays in place, so
  // reading again after a refusal gets an answer too.
  async function openPanel(snapshot: TargetDelivery, rights: object) {
    const page = startTestPage();
    page.service[`GET /api/app/messages/${idOf(1)}/target-deliveries`] = () => [snapshot];

    await useTargetDeliveryStore().fetchTargetDeliveries(idOf(1), 'w');
    const panel = mount(TargetDeliveryPanel, {
      props: { messageId: idOf(1), workspaceId: 'w', ...rights },
      attachTo: document.body,
    });
    return { ...page, panel };
  }
});
