// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult, succeeded, type ComposerCommand, type UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { reactive } from 'vue';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import { provideModelCatalog } from '#pages/local-cli-chat/index.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { ableAgent } from '#shared-types/local-cli-chat/testing.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import type { CreditGuidance } from './credit-preflight.ts';
import { LocalCliWorkspaceComposer } from './index.ts';
import LocalCliNewProjectDialog from './LocalCliNewProjectDialog.vue';

enableAutoUnmount(afterEach);
// Menus and dialogs are looked up in the whole document, so whatever one test left there would be
// found by the next.
beforeEach(() => document.body.replaceChildren());

/**
 * The shown name is the id in capitals, so 'FABLE' in a label proves that the name is displayed
 * and not the id.
 */
const model = (modelId: string) => ({ modelId, displayName: modelId.toUpperCase(), reasoningEfforts: ['low'] });
const supplier = (supplierId: string, ...modelIds: string[]): CatalogSupplier => ({
  supplierId,
  supplierKind: supplierId.startsWith('custom:') ? 'custom' : 'official',
  credentialState: 'managed',
  editable: false,
  vendorType: 'claude_code',
  availableVendorTypes: ['claude_code'],
  displayName: supplierId,
  models: modelIds.map(model),
});
const command = (name: string): ComposerCommand => ({
  commandId: name,
  label: `/${name}`,
  invocation: `/${name}`,
  source: 'claude_command',
});

/**
 * The catalog and the host's answers are in place before the page starts and the composer mounts.
 * The two answers set here replace those of a host that was passed in, so a test that wants other
 * commands has to set them after this call.
 */
async function openComposer({
  suppliers = [supplier('official', 'fable', 'sonnet')],
  props = {},
  host = new FakeHost(),
} = {}) {
  // Reactive, so that a test can put another `snapshot` in its place and see the mounted composer
  // follow.
  const catalog = reactive({
    supported: true,
    snapshot: { schemaVersion: 1 as const, catalogRevision: 1, suppliers },
    error: null,
    initialize: async () => true,
    synchronizeOfficialModelCatalog: async () => true,
  });
  provideModelCatalog(() => catalog);
  const productDefaults = { claude_code: { supplierId: 'official', modelId: 'fable' } };
  host.answers.listExecutionSelectionOptions = () => succeeded({ suppliers: [], productDefaults });
  // Filters by the query: 're' leaves /review and /release in this order, and an empty query
  // leaves all three.
  host.answers.listComposerCommands = ({ query = '' }) =>
    succeeded([command('review'), command('release'), command('compact')].filter(({ label }) => label.includes(query)));
  const page = await startChatPage(host);
  const composer = mount(LocalCliWorkspaceComposer, { props, attachTo: document.body });
  await flushPromises();

  /** Of the conversation on screen. */
  const field = () => composer.get('textarea');
  // Like `press`, it flushes after the event, so that the commands it asks for or the message it
  // sends have been dealt with before a test looks.
  const write = async (text: string): Promise<void> => {
    await field().setValue(text);
    await flushPromises();
  };
  const press = async (key: string, options = {}): Promise<void> => {
    await field().trigger('keydown', { key, ...options });
    await flushPromises();
  };
  // Reads the whole document, so the list is found wherever it is rendered, also outside the
  // composer's own element.
  const options = (): string[] =>
    Array.from(document.querySelectorAll('[role="option"]'), (option) => option.querySelector('.name')!.textContent);
  const arrived = (): string[] => host.arrivals.map(({ text }) => text);
  return { ...page, catalog, composer, field, write, press, options, arrived };
}

describe('writing', () => {
  it('sends with Enter, but not with the Enter of an input method', async () => {
    const { write, press, arrived, field } = await openComposer();
    await write('你好');
    // The Enter that confirms a word of an input method comes with `isComposing` or with key code
    // 229, and Shift+Enter is for a new line. None of the three may send, and the plain one after
    // them must.
    await press('Enter', { isComposing: true });
    await press('Enter', { keyCode: 229 });
    await press('Enter', { shiftKey: true });
    expect(arrived()).toEqual([]);
    await press('Enter');
    expect(arrived()).toEqual(['你好']);
    expect(field().element.value).toBe('');
  });

  it('has a field for each conversation, as undoing reaches into all that was written in one', async () => {
    const host = new FakeHost();
    const { ref } = host.addSession('stored');
    const { chat, write, press, field } = await openComposer({ host });
    const { element } = field();
    await write('begin');
    await press('Enter');
    // The first message turns the new chat into a session, yet it stays the same conversation and
    // keeps its element. A new element here would lose the focus and what can be undone.
    expect([chat.activeSession !== undefined, field().element === element]).toEqual([true, true]);
    await chat.selectSession({ session: ref });
    await flushPromises();
    expect(field().element).not.toBe(element);
  });

  it('goes on after a permission mode was chosen: a space would open the menu again, and the next words choose', async () => {
    const host = new FakeHost();
    host.answers.setDefaultPermissionMode = () => succeeded({ defaultPermissionMode: 'ask' });
    const { composer, field } = await openComposer({ host });
    const trigger = composer.get<HTMLElement>('[data-skin-id="localCliWorkspaceComposer-permissionTrigger"]');
    // A dispatched click does not move the focus as a real one would, so the trigger gets it by
    // hand. The check at the end then proves that the focus went from there to the field.
    trigger.element.focus();
    await trigger.trigger('click');
    await flushPromises();
    document.querySelector<HTMLElement>('[role="menuitemradio"]')!.click();
    await flushPromises();
    expect(document.activeElement).toBe(field().element);
  });

  it('goes on after the project was chosen that stood there already', async () => {
    const { composer, field } = await openComposer();
    const trigger = composer.get<HTMLElement>('[data-skin-id="localCliProjectPicker-trigger"]');
    trigger.element.focus();
    await trigger.trigger('click');
    await flushPromises();
    // The new chat has no project, so this choice changes no value. The focus has to follow the
    // act of choosing, as a watcher on the project would see nothing.
    document.querySelector<HTMLElement>('[data-skin-id="localCliProjectPicker-without"]')!.click();
    await flushPromises();
    expect(document.activeElement).toBe(field().element);
  });

  it('a press on its empty parts goes into the field, and leaves who writes there where he is', async () => {
    const { composer, write, field } = await openComposer();
    await write('hello');
    // Answers the place of the caret, or undefined when the focus is not in the field, so that one
    // number checks both.
    const pressTools = async (): Promise<number | undefined> => {
      await composer.get('.ui-tools').trigger('pointerdown');
      await flushPromises();
      const { element } = field();
      return document.activeElement === element ? element.selectionStart : undefined;
    };
    field().element.blur();
    expect(await pressTools()).toBe(5);
    // The field has the focus by now. A press that always put the caret at the end would answer 5
    // here and not 2.
    field().element.setSelectionRange(2, 2);
    expect(await pressTools()).toBe(2);
  });

  it('finds commands behind a slash that begins a word, and keeps the other text', async () => {
    const { write, press, options, chat, field } = await openComposer();
    await write('please /re');
    expect(options()).toEqual(['/review', '/release']);
    // Behind 'please' a part of a name chooses nothing, so the active index is -1. ArrowUp then
    // counts from 0: (0 - 1 + 2) % 2 is 1, the last of the two, /release.
    await press('ArrowUp');
    await press('Enter');
    expect(chat.activeEditor.composerCommand).toEqual(command('release'));
    expect(field().element.value.trim()).toBe('please');
    expect(options()).toEqual([]);

    // At the very beginning there is no character to delete, so Backspace takes away the picked
    // command and leaves the user's own words.
    field().element.setSelectionRange(0, 0);
    await press('Backspace');
    expect(chat.activeEditor.composerCommand).toBeUndefined();
    expect(chat.activeEditor.text.trim()).toBe('please');
  });

  it('means the command whose name was typed, not one that mentions it', async () => {
    const { host, write, press, chat } = await openComposer();
    // This answer ignores the query and puts 'context-tree' before 'context'. The whole name wins
    // at index 2, although the one before it begins with the same letters.
    host.answers.listComposerCommands = () => succeeded(['compact', 'context-tree', 'context'].map(command));
    await write('/context');
    await press('Enter');
    expect(chat.activeEditor.text).toBe('/context ');
  });

  it('goes on showing commands when an agent tells new ones', async () => {
    const { host, write, press, options } = await openComposer();
    await write('/re');
    expect(options()).toEqual(['/review', '/release']);
    // The new answer has to be there before the event, since the event makes the open menu ask
    // again for the same query.
    host.answers.listComposerCommands = () => succeeded(['review', 'release', 'rewind'].map(command));
    const change = { type: 'composer_commands.changed', cacheKey: 'claude_code:1' } as const;
    host.emit(change);
    await flushPromises();
    expect(options()).toEqual(['/review', '/release', '/rewind']);
    // '/re' stands alone in the field, so the first name that begins with it, /review, is active
    // without an arrow key. Once Enter has picked it, the second change must not open the list
    // again.
    await press('Enter');
    host.emit(change);
    await flushPromises();
    expect(options()).toEqual([]);
  });

  it('takes a slash also while there is no model, and so no agent that has commands', async () => {
    const { composer, write } = await openComposer({ suppliers: [] });
    await write('/re');
    // The placeholder has to go as soon as there is text, whether or not commands could be loaded
    // for it.
    expect(composer.find('.placeholder').exists()).toBe(false);
  });

  it('begins behind a picked command, also when another page has been open meanwhile', async () => {
    // There is no layout in this environment and each width would be 0, so the spy gives 60 for
    // the indent to follow. It sits on the prototype that elements share, and has to be taken off
    // even when the test fails.
    const width = vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(60);
    onTestFinished(() => width.mockRestore());
    const { composer, write, press, field } = await openComposer();
    await write('/review');
    await press('Enter');
    expect(field().element.style.textIndent).toBe('60px');
    composer.unmount();
    // The picked command outlives the first composer in the store. The second one finds it there
    // from the beginning and has to measure it on mounting, without any change to react to.
    const again = mount(LocalCliWorkspaceComposer, { attachTo: document.body });
    await flushPromises();
    expect(again.get('textarea').element.style.textIndent).toBe('60px');
  });

  it('no longer asks for the command that was picked when skills have been installed since', async () => {
    const { host, write, press, chat } = await openComposer();
    await write('/review');
    await press('Enter');
    expect(chat.activeEditor.composerCommand).toMatchObject({ invocation: '/review' });
    host.emit({ type: 'composer_commands.changed', cacheKey: 'claude_code:1' });
    // No flush comes before this, so the command must be gone as soon as the event is told.
    // `expect.anything()` matches neither null nor undefined, so a missing key passes as well as
    // an undefined one.
    expect(chat.activeEditor).toEqual(expect.not.objectContaining({ composerCommand: expect.anything() }));
    expect(chat.activeEditor.text).toBe('/review ');
  });

  it('sends a question that ends in a path, although a command mentions the word', async () => {
    const { host, write, press, arrived } = await openComposer();
    host.answers.listComposerCommands = () => succeeded([command('deploy'), command('api-docs')]);
    // '/api' is a query, as its slash follows a space, and 'api-docs' begins with it. Behind other
    // words just a whole name counts, so nothing is active and Enter is free to send.
    await write('why is it slow at /api');
    await press('Enter');
    expect(arrived()).toEqual(['why is it slow at /api']);
  });

  it.each(['list files in src/', 'look at https://example.com/re'])(
    'sends a text that ends in a path: %s',
    async (text) => {
      const { write, press, options, arrived } = await openComposer();
      await write(text);
      // Both slashes at the end follow a letter, and a query needs a slash at the start or behind
      // white space. The menu stays closed and Enter sends.
      expect(options()).toEqual([]);
      await press('Enter');
      expect(arrived()).toEqual([text]);
    },
  );

  it('brings back what was sent, the newest first, until something is typed', async () => {
    const { write, press, host, field } = await openComposer();
    for (const text of ['first', 'second']) {
      await write(text);
      await press('Enter');
      // Ends the turn before the next message is written, which would otherwise wait in the queue
      // behind it.
      host.finish(host.sessions[0]!);
      await flushPromises();
    }
    const shown = [];
    for (let times = 0; times < 3; times++) {
      await press('ArrowUp');
      shown.push(field().element.value);
    }
    // Three presses meet two messages: the third finds nothing older and stays at 'first'.
    expect(shown).toEqual(['second', 'first', 'first']);
    await write('first thing');
    await press('ArrowUp');
    expect(field().element.value).toBe('first thing');
  });

  it('brings back commands like other texts, and only what the user has typed', async () => {
    const host = new FakeHost();
    // The keys become the texts of the turns, oldest first. 'check the build' is the newest but
    // was scheduled and not typed, so the recall has to pass over it and begin with '/compact'.
    const turns = Object.entries({ old: 'human', '/compact': 'human', 'check the build': 'scheduled' } as const).map(
      ([text, origin], place): UnifiedTurn => {
        const turnId = `turn${place}`;
        const parts = [{ type: 'text' as const, text }];
        const message = { type: 'user_message' as const, itemId: text, turnId, status: 'completed' as const, parts };
        return { turnId, status: 'completed', itemsView: 'full', items: [message], origin };
      },
    );
    const session = host.addSession('session', turns).ref;
    const { chat, write, press, field } = await openComposer({ host });
    await chat.selectSession({ session });
    // A slash opens the menu, and clearing the field leaves no query. The ArrowUp that follows
    // must reach the recall and not a menu that was never dismissed.
    await write('/');
    await write('');
    await press('ArrowUp');
    expect(field().element.value).toBe('/compact');
    // The field now holds '/compact', which would fit a command. The key still has to go on to the
    // older text instead of moving through a list.
    await press('ArrowUp');
    expect(field().element.value).toBe('old');
  });

  it('brings back what a cancelled queue held', async () => {
    const { host, write, press, field } = await openComposer();
    for (const text of ['running', 'waiting']) {
      await write(text);
      await press('Enter');
    }
    const [session] = host.sessions;
    // The first turn was never finished, so 'waiting' is still in the queue when that is emptied
    // from the host's side. The text does not come back into the field by itself, but ArrowUp
    // finds it, and before 'running', as it is newer.
    session!.queue = [];
    host.publish(session!);
    await flushPromises();
    expect(field().element.value).toBe('');
    await press('ArrowUp');
    expect(field().element.value).toBe('waiting');
  });
});

describe('files', () => {
  it('keeps the accepted ones, says why others are refused, and still sends', async () => {
    const host = new FakeHost();
    const { composer, chat, press, write, arrived } = await openComposer({ host });
    // One above the latest revision, so that this snapshot counts as the newer one when the store
    // reconciles.
    const snapshot = { ...chat.snapshot!, revision: chat.latestRevision + 1 };
    const claude = { ...ableAgent, regularFileInput: false };
    host.answers.getSnapshot = () => succeeded({ ...snapshot, capabilities: { claude_code: claude, codex: claude } });
    await chat.reconcileSnapshot();

    const files = [new File(['x'], 'shot.png'), new File(['x'], 'report.pdf')];
    // The focus is put elsewhere first, so that the later check proves that the paste brought it
    // into the field.
    composer.get('button').element.focus();
    await composer.get('textarea').trigger('paste', { clipboardData: { files, getData: () => '' } });
    await flushPromises();
    expect(chat.activeEditor.pendingFiles.map(({ file }) => file.name)).toEqual(['shot.png']);
    expect(document.activeElement).toBe(composer.get('textarea').element);
    expect(composer.get('[role="alert"]').text()).toContain('Regular files are not supported');
    // The refused file was never kept among the pending ones, so it cannot hold back a message
    // that is written afterwards.
    await write('without the report');
    await press('Enter');
    expect(arrived()).toEqual(['without the report']);
  });

  it('show their pictures also when their message comes back', async () => {
    const { host, composer, press, write, chat } = await openComposer();
    host.answers.submitMessage = () => errorResult('local_resource_missing');
    await composer.get('textarea').trigger('paste', {
      clipboardData: { files: [new File(['x'], 'image.png')], getData: () => '' },
    });
    await write('look');
    await press('Enter');
    // After the failed submission the file is a resource and no longer pending. The picture has to
    // be drawn from there too, or it would vanish when the message returns.
    expect(chat.activeEditor).toMatchObject({ text: 'look', resources: [{ name: 'image.png' }], pendingFiles: [] });
    expect(composer.get('img').attributes('alt')).toBe('image.png');
  });

  it.each([
    ['the cells of a spreadsheet, which come with a picture of them', '<table><tr><td>Costs</td></tr></table>', 0],
    ['a picture that comes with its address', '<img src="https://example.com/shot.png">', 1],
  ])('are there after a paste only when meant: %s', async (_, html, count) => {
    const { composer, chat } = await openComposer();
    // File and plain text are the same in both cases, and the HTML alone tells them apart. A table
    // with words means its cells, so no file is kept, while a lone image means the picture, so one
    // is.
    const getData = (type: string): string => (type === 'text/html' ? html : 'Costs');
    const files = [new File(['x'], 'image.png')];
    await composer.get('textarea').trigger('paste', { clipboardData: { files, getData } });
    expect(chat.activeEditor.pendingFiles).toHaveLength(count);
  });
});

describe('the model of a new chat', () => {
  const label = '[data-skin-id="localCliExecutionSelector-trigger"] .ui-cut';

  // The flag takes the usual model, fable, out of the plan, and the choice moves on to what stands
  // behind it. In fable, sonnet that is sonnet. In sonnet, fable nothing follows, and the model
  // before it is not taken instead.
  it.each([
    ['the usual one', false, ['fable', 'sonnet'], 'FABLE'],
    ['the next one that the plan includes', true, ['fable', 'sonnet'], 'SONNET'],
    ['none when the plan includes none', true, ['sonnet', 'fable'], 'Select model'],
  ])('is %s', async (_, fableUpgradeRequired, models, shown) => {
    const suppliers = [supplier('official', ...models)];
    const { composer, write, press, arrived } = await openComposer({ suppliers, props: { fableUpgradeRequired } });
    expect(composer.get(label).text()).toBe(shown);
    await write('go');
    await press('Enter');
    const isRefused = shown === 'Select model';
    // Without a model the message does not leave and one error is shown. With one it leaves, and
    // the empty list demands that there is no toast at all.
    expect(arrived()).toHaveLength(isRefused ? 0 : 1);
    expect(useUiFeedbackStore().toasts).toMatchObject(isRefused ? [{ type: 'error' }] : []);
  });

  it('is none while the chosen one is gone from an own provider, and that one again when it is back', async () => {
    const { chat, catalog, host, composer } = await openComposer();
    const offer = async (...modelIds: string[]): Promise<string> => {
      const suppliers = [supplier('official', 'fable'), supplier('custom:own', ...modelIds)];
      catalog.snapshot = { ...catalog.snapshot, suppliers };
      await flushPromises();
      return composer.get(label).text();
    };
    // The own model has to be on offer before it can be chosen below.
    await offer('mine');
    const remembered: string[] = [];
    host.answers.setNewSessionExecutionSelection = ({ modelId }) => (remembered.push(modelId), succeeded(undefined));
    await chat.setNewSessionExecutionSelection('claude_code', { supplierId: 'custom:own', modelId: 'mine' });
    await offer('other');
    // As whoever comes back from the bill does.
    await chat.loadExecutionSelectionOptions();
    // The two offers run one after the other, as the first is awaited before the second begins.
    // While 'mine' is missing nothing steps in for it, not even 'other' of the same provider.
    expect([await offer('other'), await offer('other', 'mine')]).toEqual(['Select model', 'MINE']);
    // The host is never told to remember 'other', so a gap in the catalog does not overwrite the
    // user's choice.
    expect(remembered).toEqual(['mine', 'mine']);
  });
});

it('has an agent get ready for the new chat of the start, and for each that is asked for or written to', async () => {
  // Idle work runs as a microtask here, so a flush is enough to have it done before the starts are
  // counted.
  vi.stubGlobal('requestIdleCallback', queueMicrotask);
  const host = new FakeHost();
  let starts = 0;
  host.answers.prepareNewChat = () => (starts++, succeeded(undefined));
  const { chat, write } = await openComposer({ host });
  expect(starts).toBe(1);
  await chat.startNewChat();
  await flushPromises();
  expect(starts).toBe(2);
  // Nobody keeps an agent for that long.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  // The clock now stands an hour later, so the agent that was made ready counts as gone, and
  // writing asks for another.
  await write('Hi');
  expect(starts).toBe(3);
});

describe('an Enter that comes before the model is settled', () => {
  it.each([
    ['sends when the host has taken the new one', succeeded(undefined), ['first', 'second']],
    ['keeps the message when the host refuses it', errorResult('provider_unavailable'), ['first']],
  ])('%s', async (_, answer, sent) => {
    const { host, chat, write, press, arrived, field } = await openComposer();
    await write('first');
    await press('Enter');
    // Keeps the change of the model unanswered until the test settles it, so that the second Enter
    // surely falls into the time between.
    const change = Promise.withResolvers<typeof answer>();
    host.answers.changeExecutionSelection = () => change.promise;
    // Not awaited, because it cannot end before `change` is resolved further down.
    void chat.changeExecutionSelection(chat.activeSession!, { supplierId: 'official', modelId: 'sonnet' });
    await write('second');
    await press('Enter');
    expect(arrived()).toEqual(['first']);
    change.resolve(answer);
    await flushPromises();
    expect([arrived(), field().element.value]).toEqual([sent, answer.ok ? '' : 'second']);
  });
});

it('a first message that fails leaves the keyboard where the user has gone meanwhile', async () => {
  const failure = Promise.withResolvers<ReturnType<typeof errorResult>>();
  const host = new FakeHost();
  host.answers.submitMessage = () => failure.promise;
  const { write, press, field } = await openComposer({ host });
  await write('hello');
  await press('Enter');
  // Stands for any other place the user may go to while the message is on its way. The failure
  // brings the text back into the field but must not bring the focus with it.
  const other = document.body.appendChild(document.createElement('input'));
  other.focus();
  failure.resolve(errorResult('vendor_unavailable'));
  await flushPromises();
  expect([field().element.value, document.activeElement]).toEqual(['hello', other]);
});

it('a model that is chosen while the first message leaves is for the next one, which waits for it', async () => {
  // Holds back the requests that the function names. They wait in `requests` until the test
  // answers them, so the first message is still under way while the model is changed.
  const host = new FakeHost((name) => name === 'submitMessage');
  const changed: unknown[] = [];
  host.answers.changeExecutionSelection = ({ session, modelId }) => (
    changed.push([session, modelId]),
    succeeded(undefined)
  );
  const { chat, write, press, arrived } = await openComposer({ host });
  await write('first');
  await press('Enter');
  const choice = { supplierId: 'official', modelId: 'sonnet' };
  void chat.changeDraftExecutionSelection(chat.activeDraft!.draftId, choice);
  await write('second');
  await press('Enter');
  // The chat is still a draft without a session, so there is nothing yet that the host could
  // change the model of.
  expect(changed).toEqual([]);
  // An answer can let the next message go, which adds a request again, so the loop runs until none
  // is left.
  while (host.requests.length > 0) {
    host.requests.pop()!.answer();
    await flushPromises();
  }
  expect([changed, arrived()]).toEqual([[[chat.activeSession, 'sonnet']], ['first', 'second']]);
});

it.each([
  { why: 'could not be looked up, and asks for it again', answer: errorResult('vendor_unavailable'), isAsked: true },
  { why: 'is not there at all', answer: succeeded({ status: 'unavailable' as const, suppliers: [] }), isAsked: false },
])('an Enter says why the message stays when the model of a session $why', async ({ answer, isAsked }) => {
  const host = new FakeHost();
  const { resolveExecutionSelection } = host.answers;
  const { chat, write, press, arrived, field } = await openComposer({ host });
  // Enter comes before the lookup has answered in the first round and after it in the second. Both
  // keep the message and add one error each, so the toasts number 1 and then 2.
  for (const [place, isEarly] of [true, false].entries()) {
    const lookup = Promise.withResolvers<typeof answer>();
    host.answers.resolveExecutionSelection = () => lookup.promise;
    await chat.selectSession({ session: host.addSession(`stored ${isEarly}`).ref });
    if (!isEarly) lookup.resolve(answer);
    await write('go');
    await press('Enter');
    // This settles the early round. In the other the promise has its answer already, and a second
    // one changes nothing.
    lookup.resolve(answer);
    await flushPromises();
    expect([arrived(), field().element.value]).toEqual([[], 'go']);
    expect(useUiFeedbackStore().toasts.map(({ type }) => type)).toEqual(Array(place + 1).fill('error'));
  }
  // That there is no model is an answer and stands. A lookup that failed is open, and the next
  // Enter may try it again.
  if (!isAsked) return;

  // With the host's own answer back in place, one more Enter looks the model up again and sends
  // the text that was kept, without any new typing.
  host.answers.resolveExecutionSelection = resolveExecutionSelection;
  await press('Enter');
  expect([arrived(), field().element.value]).toEqual([['go'], '']);
});

it('a message waits in its field while the model of its session is gone', async () => {
  const host = new FakeHost();
  const selection = { supplierId: 'custom:own', modelId: 'mine' };
  host.answers.resolveExecutionSelection = () => succeeded({ status: 'resolved', suppliers: [], selection });
  const official = supplier('official', 'sonnet');
  const suppliers = [official, supplier('custom:own', 'mine')];
  const { chat, catalog, write, press, arrived } = await openComposer({ host, suppliers });
  await chat.selectSession({ session: host.addSession('stored').ref });
  await flushPromises();
  // The lookup had resolved this model for the session, but its provider is now gone from the
  // catalog, and that has to be enough to keep the message back.
  catalog.snapshot = { ...catalog.snapshot, suppliers: [official] };
  await write('go');
  await press('Enter');
  expect(arrived()).toEqual([]);
  await chat.changeExecutionSelection(chat.activeSession!, { supplierId: 'official', modelId: 'sonnet' });
  await press('Enter');
  expect(arrived()).toEqual(['go']);
});

it('an Enter says why the message stays when the folder of a session is gone, and sends it once that is back', async () => {
  const host = new FakeHost();
  const shop = { id: 'shop', name: 'Shop', rootPaths: ['/work'], createdAt: 1, updatedAt: 1, count: 1 };
  let directoryExists = false;
  // Reads `directoryExists` at each call, so setting the variable is all it takes to bring the
  // folder back.
  host.answers.listProjects = () =>
    succeeded({
      revision: 1,
      projects: [{ ...shop, pinned: false, hidden: false, matchedGroupKeys: [], directoryExists }],
    });
  const { chat, write, press, arrived } = await openComposer({ host });
  await chat.selectSession({ session: host.addSession('stored').ref });
  await write('go');
  await press('Enter');
  expect([arrived(), useUiFeedbackStore().toasts]).toMatchObject([[], [{ type: 'error' }]]);
  directoryExists = true;
  // No event has told the page about the folder, so this Enter has to ask for the projects again
  // itself.
  await press('Enter');
  expect(arrived()).toEqual(['go']);
});

describe('credits', () => {
  const guidance = (state: Awaited<ReturnType<CreditGuidance['preflightOfficialSend']>>['state']): CreditGuidance => ({
    bannerCategory: 'credits_exhausted',
    state,
    handleSupplierKind() {},
    // The state is fixed, while `stale` is asked of the caller at the time of the check, so an
    // attempt that was overtaken is still reported as such.
    preflightOfficialSend: async (_, isCurrent) => ({ state, stale: !isCurrent() }),
  });

  it.each([
    ['available', 1, 0],
    ['credits_exhausted', 0, 1],
  ] as const)('%s: a message leaves or stays where it was written', async (state, sent, reminders) => {
    const { composer, write, press, arrived, field } = await openComposer({
      props: { creditGuidance: guidance(state) },
    });
    await write('go');
    await press('Enter');
    expect(arrived()).toHaveLength(sent);
    expect(field().element.value).toBe(sent ? '' : 'go');
    // `emitted` gives undefined for an event that never came, and the empty list stands in for
    // that.
    expect(composer.emitted('shakeBanner') ?? []).toHaveLength(reminders);
  });

  it.each([
    ['as it was', 'go', 1],
    ['unless it was changed', 'go home', 0],
  ])('a message that credits were lacking for leaves when they have come, %s', async (_, text, sent) => {
    const lacking = guidance('credits_exhausted');
    const { composer, write, press, arrived } = await openComposer({ props: { creditGuidance: lacking } });
    await write('go');
    await press('Enter');
    // A changed text is one the user has not sent yet, so the Enter from before no longer speaks
    // for it.
    if (text !== 'go') await write(text);
    // No further Enter follows: the arrival of credits alone has to send the waiting message.
    await composer.setProps({ creditGuidance: guidance('available') });
    await flushPromises();
    expect(arrived()).toHaveLength(sent);
  });

  it.each([
    ['it leaves also when another page has been open meanwhile', 23, ['go']],
    ['it stays in the composer when they come a day later', 25, []],
  ])('%s', async (_, hours, sent) => {
    // Just the date is faked. Timers stay real, because flushing promises depends on them and
    // would otherwise hang.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const { composer, write, press, arrived } = await openComposer({
      props: { creditGuidance: guidance('credits_exhausted') },
    });
    await write('go');
    await press('Enter');
    composer.unmount();
    // The limit lies between the two rows: after 23 hours the waiting message still leaves, after
    // 25 it does not. The first composer is gone by then, so the waiting has to be kept outside
    // it.
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    mount(LocalCliWorkspaceComposer, { props: { creditGuidance: guidance('available') } });
    await flushPromises();
    expect(arrived()).toEqual(sent);
  });
});

it('the desktop is asked for a folder once, however often that is pressed before its dialog shows', async () => {
  const host = new FakeHost();
  const choice = Promise.withResolvers<{ workingDirectory: string }>();
  const ask = vi.fn(() => choice.promise.then(succeeded));
  host.answers.selectWorkingDirectory = ask;
  await startChatPage(host);
  mount(LocalCliNewProjectDialog, { props: { open: true } });
  const button = document.querySelector<HTMLElement>('[data-skin-id="localCliNewProjectDialog-directory"]')!;
  button.click();
  await flushPromises();
  // The first request is still open, as `choice` has not been resolved. This press must not start
  // a second one.
  button.click();
  choice.resolve({ workingDirectory: '/work/one' });
  // The path shows some steps after the answer, so the test waits for it before it counts the
  // calls.
  await vi.waitFor(() => expect(button.textContent).toContain('/work/one'));
  expect(ask).toHaveBeenCalledTimes(1);
});
