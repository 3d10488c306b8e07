// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { createMemoryHistory, createRouter, RouterView } from 'vue-router';
import { UiDialog } from '#pages/kit/controls/index.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/codecs.ts';
import { provideModelCatalog } from '#pages/local-cli-chat/index.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { quietPorts } from '#pages/local-cli-chat/testing/quiet-ports.ts';
import LocalCliChatView from './LocalCliChatView.vue';
import LocalCliWorkspaceView from './LocalCliWorkspaceView.vue';

// Each mounted page sits in the one document.body, so it has to go after each test or the next one
// would find its elements and its focus.
enableAutoUnmount(afterEach);

/** The whole workbench of a user with one session. */
async function open() {
  // The host's answers are set before the chat starts, and the session is added first, so that the
  // list already holds it when the page comes up.
  const host = new FakeHost();
  const { ref: stored } = host.addSession('stored');
  host.answers.listProductResources = () => succeeded({ items: [], revision: '1' });
  const { chat } = await startChatPage(host);
  // Every media query answers yes, whatever it asks. The stub has to stand before the mount,
  // because views may already ask during their setup.
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }));
  // The child's path is absolute: the chat is rendered inside the workspace view although its
  // address does not begin with /local-cli/.
  const children = [{ path: '/local-cli-chat', name: 'local-cli-chat', component: LocalCliChatView }];
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/local-cli', component: LocalCliWorkspaceView, children }],
  });
  // The route is settled before the mount, so the first rendering already has both nested views.
  await router.push('/local-cli-chat');
  // Focus only works on elements that are in the document, and most of these tests look at
  // document.activeElement.
  const page = mount(RouterView, { attachTo: document.body, global: { plugins: [router] } });
  await flushPromises();

  // Looks in the page anew on each call, so a result reflects the DOM of that moment. Content that
  // is mounted apart from the page, such as a separate dialog, is not found.
  const find = (part: string) => page.find(`[data-skin-id="${part}"]`);
  const press = async (part: string): Promise<void> => {
    // A part that does not exist makes trigger throw, so a press also proves that its button was
    // there. Trigger does not move the focus as a real click would.
    await find(part).trigger('click');
    await flushPromises();
  };
  // The mode is a function because data-status changes during a test; a value read here would stay
  // that of the start.
  return { host, chat, page, stored, find, press, mode: () => find('localCliChatView-root').attributes('data-status') };
}

/**
 * Writes and sends a message as the user would. It returns only once send has settled, so a test
 * whose host holds back its answer must not await it straight away, or it would hang.
 */
const say = async (chat: Awaited<ReturnType<typeof open>>['chat'], text: string): Promise<void> => {
  chat.updateText(text);
  await chat.send({ selection: { supplierId: 's', modelId: 'm' } });
  await flushPromises();
};

it('leads from the list to a conversation and back to a new chat, where the next key writes', async () => {
  const { press, mode, chat } = await open();
  expect(mode()).toBe('guide');
  await press('localCliWorkspaceSidebar-session');
  expect([mode(), chat.activeSession?.nativeSessionId]).toEqual(['chat', 'stored']);
  await press('localCliWorkspaceSidebar-newChat');
  // The simulated click moves no focus, so a focused TEXTAREA here is the work of the page.
  expect([mode(), document.activeElement?.tagName]).toEqual(['guide', 'TEXTAREA']);
});

it('who was on the page as a whole writes in the conversation to which he is taken', async () => {
  const { page, chat, stored } = await open();
  // So it is for somebody whose button went with the former conversation.
  const main = page.find('main').element;
  // A main element takes no focus by itself; with a tabIndex of -1 focus() works on it, though the
  // Tab key does not stop there.
  main.tabIndex = -1;
  main.focus();
  await chat.selectSession({ session: stored });
  await flushPromises();
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
});

it('a first message that comes back into the new chat on the screen leaves the keyboard there', async () => {
  const { host, chat, press } = await open();
  // The draft session stays in the making until the test settles this promise, which leaves time
  // to press the new chat button in between.
  const held = Promise.withResolvers<ReturnType<typeof errorResult>>();
  host.answers.createDraftSession = () => held.promise;
  // Not awaited here: say waits for the held answer, which is given three steps further down.
  const sent = say(chat, 'first');
  await flushPromises();
  await press('localCliWorkspaceSidebar-newChat');
  held.resolve(errorResult('provider_unavailable'));
  await sent;
  await flushPromises();
  // The refused text is back in the editor now on the screen, and the focus was not lost when it
  // arrived.
  expect([chat.activeEditor.text, document.activeElement?.tagName]).toEqual(['first', 'TEXTAREA']);
});

it('an incognito chat ends with its mode, and keeps the user when it cannot be ended', async () => {
  const { host, chat, press, mode, find } = await open();
  await press('localCliWorkspaceSidebar-incognito');
  // A boolean attribute that is present reads as an empty string and an absent one as undefined,
  // so '' means that the sidebar cannot be used.
  expect([mode(), find('cliSidebarNav-root').attributes('inert')]).toEqual(['incognito-guide', '']);
  await say(chat, 'psst');
  // The session that sending has just added to the host is the last one. The test marks it as
  // ephemeral itself, before its turn is finished.
  const session = host.sessions.at(-1)!;
  session.persistenceMode = 'ephemeral';
  host.finish(session);
  await flushPromises();

  // The first attempt to close is refused: the chat must stay ephemeral and one toast must tell of
  // it. Only then does the host get an answer that ends the session.
  host.answers.endTemporarySession = () => errorResult('busy');
  await press('localCliChatView-incognitoClose');
  expect([chat.activePersistenceMode, useUiFeedbackStore().toasts.length]).toEqual(['ephemeral', 1]);
  const end = vi.fn(() => succeeded({ status: 'ended' as const }));
  host.answers.endTemporarySession = end;
  await press('localCliChatView-incognitoClose');
  // The spy was put in after the refusal, so its one call is the second press alone.
  expect([mode(), find('cliSidebarNav-root').attributes('inert'), end.mock.calls.length]).toEqual([
    'guide',
    undefined,
    1,
  ]);
});

it('a session that is opened from elsewhere never looks incognito', async () => {
  const { chat, stored, press, find } = await open();
  // Incognito is switched on first, so that there is a mode which opening the stored session has
  // to end.
  await press('localCliWorkspaceSidebar-incognito');
  await chat.selectSession({ session: stored });
  await flushPromises();
  expect([find('localCliChatView-incognitoClose').exists(), find('cliSidebarNav-root').attributes('inert')]).toEqual([
    false,
    undefined,
  ]);
});

it('what the user looks at is read, at the second try if need be', async () => {
  const { host, chat, stored, press } = await open();
  // The page has to count as looked at both for code that asks hasFocus and for code that listens
  // to the focus event.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  window.dispatchEvent(new Event('focus'));
  const busy = errorResult('busy', 'busy', 'protocol', true);
  // The first call gets the busy result and later ones succeed, so two calls mean one refusal and
  // one repetition.
  const mark = vi.fn(() => succeeded(undefined)).mockReturnValueOnce(busy as never);
  host.answers.markSessionRead = mark;
  host.markUnread([stored], 7);
  await flushPromises();
  // The session is unread but not open yet, and having the window in focus is not enough to mark
  // it.
  expect(mark).not.toHaveBeenCalled();
  await press('localCliWorkspaceSidebar-session');
  // Polled because the second attempt need not come within the same flush as the first.
  await expect.poll(() => mark.mock.calls.length).toBe(2);
  expect(mark).toHaveBeenLastCalledWith(expect.objectContaining({ throughRevision: 7 }), expect.anything());
  expect(chat.unreadSessionKeys.size).toBe(0);
});

it('messages stand in the order in which they were sent, and none looks as if the busy agent had it', async () => {
  const { host, chat, page, press, find } = await open();
  await press('localCliWorkspaceSidebar-session');
  // Nothing finishes the first message's turn, so the agent is still busy when the second one is
  // sent and has to queue.
  for (const text of ['at once', 'queued']) await say(chat, text);
  // This submission never settles, which keeps the third message on its way for the rest of the
  // test. Hence it is sent without await.
  host.answers.submitMessage = () => new Promise(() => {});
  void say(chat, 'on its way');
  await flushPromises();
  const pending = () =>
    page.findAll('[data-skin-id="localCliHistoryTimeline-local-cli-history-pending"]').map((message) => message.text());
  // Both the waiting message and the one still being submitted must read as queued, in the order
  // of sending. The first message is not among them.
  await expect
    .poll(pending)
    .toEqual([expect.stringMatching(/^queued.*Queued/), expect.stringMatching(/^on its way.*Queued/)]);
  expect(find('localCliChatView-queue').text()).toContain('2');
});

it('a sidebar that makes room for files leaves the keyboard where it is, unless it was in the sidebar', async () => {
  const { press, find } = await open();
  await press('localCliWorkspaceSidebar-session');
  // The element itself is kept, so that the later comparison proves that the very same button
  // still has the focus.
  const files = find('localCliSessionActions-files').element as HTMLElement;
  files.focus();
  await press('localCliSessionActions-files');
  expect([find('cliSidebarNav-root').attributes('inert'), document.activeElement]).toEqual(['', files]);
  // From here on the focused button belongs to what the press changes, so the keyboard has to move
  // to the text field, first on expanding and then on collapsing.
  (find('localCliChatView-expandSidebar').element as HTMLElement).focus();
  await press('localCliChatView-expandSidebar');
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
  (find('localCliWorkspaceSidebar-collapse').element as HTMLElement).focus();
  await press('localCliWorkspaceSidebar-collapse');
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
});

it('leaves the keyboard in a dialog when the chat finds back after an outage, and when a file is dropped', async () => {
  // Read anew on each synchronization, so setting it to true later ends the outage without another
  // catalog.
  let isReached = false;
  const { catalog } = quietPorts(new FakeHost());
  // Provided before the page opens, since the chat's first start must already meet the failure.
  provideModelCatalog(() => ({ ...catalog, synchronizeOfficialModelCatalog: async () => isReached }));
  const { chat, page } = await open();
  expect(chat.status).toBe('error');
  mount(UiDialog, { props: { open: true, title: 'Settings' }, slots: { default: '<input>' }, attachTo: document.body });
  await flushPromises();
  // The dialog is mounted apart from the page, so it is looked up in the whole document.
  const input = document.querySelector<HTMLElement>('.ui-dialog input')!;
  expect(document.activeElement).toBe(input);
  isReached = true;
  await chat.initialize(true);
  await flushPromises();
  // The textarea is asked for as well: it exists again and could have taken the focus, but the
  // dialog's input keeps it.
  expect([chat.status, page.find('textarea').exists(), document.activeElement]).toEqual(['ready', true, input]);
  const files = [new File(['x'], 'shot.png')];
  const dataTransfer = { types: ['Files'], items: [], files };
  // A plain event with a dataTransfer put on it stands in for a real drop, and goes to the
  // document rather than to an element.
  document.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer }));
  await flushPromises();
  expect([chat.activeEditor.pendingFiles.length, document.activeElement]).toEqual([1, input]);
});
