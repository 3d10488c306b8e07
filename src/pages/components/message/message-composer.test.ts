// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { UiDialog } from '#pages/kit/controls/index.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { useConnectionState } from '#pages/messaging/connection/connection-state.ts';
import type { ChannelMember } from '#pages/messaging/records.ts';
import { attachmentApi } from '#pages/messaging/writing/attachment-api.ts';
import type { MessageSendSnapshot } from '#pages/messaging/writing/draft.ts';
import { createMessageSendInterruptedError } from '#pages/messaging/writing/send-interrupted.ts';
import { useUploadStore } from '#pages/messaging/writing/upload-store.ts';
import { getPlatformAdapter, setPlatformAdapter } from '#pages/platform/index.ts';
import { useAgentStore } from '#pages/workspace/agents/agent-store.ts';
import type { CloudAgent } from '#pages/workspace/records.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';
import MessageComposer from './MessageComposer.vue';

// A composer left mounted could still take the focus or show its options in the document of the
// next test.
enableAutoUnmount(afterEach);
// Several tests search the whole document, so what an earlier one left in the body has to go. The
// expected texts are English.
beforeEach(() => {
  document.body.replaceChildren();
  useLocale().setLocale('en');
  // The connection state is shared between tests, and one of them sets it to reconnecting.
  useConnectionState().setConnected();
});

const agent = (id: string, name: string, more: Partial<CloudAgent> = {}) =>
  ({ id, name, archiveStatus: 'active', placementStatus: 'alive', vendorType: 'claude_code', ...more }) as CloudAgent;
/**
 * Members carry no name here; the names in the mention tests come from the agents in the store.
 */
const member = (memberId: string) => ({ channelId: 'a', memberId, memberType: 'agent' }) as ChannelMember;

/**
 * Mounts a composer for channel a with two agents as members. The workspace and the agents are
 * loaded before the mount, so names and vendor types are known from the first keystroke. The given
 * props come last and replace the defaults.
 */
async function openComposer(props: Partial<InstanceType<typeof MessageComposer>['$props']> = {}) {
  const page = startTestPage();
  setPlatformAdapter({ ...getPlatformAdapter(), getFileLocalPath: async () => '' });
  page.service['GET /api/app/workspace/default'] = () => ({ id: 'w' });
  page.service['GET /api/app/workspace-machine'] = () => ({ items: [] });
  await useWorkspaceStore().load();
  // Reads the request log anew at each call, and counts refused posts as well as accepted ones.
  const posts = (): { channelId: string; content: string; clientRequestId: string; mentionedUserIds?: string[] }[] =>
    page.requests
      .filter(({ method, path }) => method === 'POST' && path.endsWith('/message'))
      .map(({ body }) => JSON.parse(body));
  let seq = 0;
  // Echoes what was sent. The id is built first and raises the counter, so the first answer has id
  // m1 with seq 1, the second m2 with seq 2.
  page.service['POST /api/app/message'] = ({ body }) => ({
    ...JSON.parse(body),
    id: `m${(seq += 1)}`,
    seq,
    creationTime: '',
  });
  // The vendor types differ on purpose: the file test expects a refusal that names Otto alone.
  const items = [agent('otto', 'Otto'), agent('petra', 'Petra', { vendorType: 'codex' })];
  page.service['GET /api/app/agents'] = () => ({ items, totalCount: items.length });
  await useAgentStore().fetchAgents({ workspaceId: 'w' });
  const composer = mount(MessageComposer, {
    props: { channelId: 'a', channelType: 'private', channelMembers: [member('otto'), member('petra')], ...props },
    attachTo: document.body,
  });
  const field = composer.get('textarea');
  // Replaces the whole text instead of adding to it. The caret goes to the end before the input
  // event, as typing would leave it.
  const write = async (text: string): Promise<void> => {
    field.element.value = text;
    field.element.setSelectionRange(text.length, text.length);
    await field.trigger('input');
    await flushPromises();
  };
  // Flushing lets everything run that can; a send held back by an open promise in a test stays
  // held.
  const press = async (key: string, more = {}): Promise<void> => {
    await field.trigger('keydown', { key, ...more });
    await flushPromises();
  };
  const toasts = (): string[] => useUiFeedbackStore().toasts.map(({ message }) => message);
  return { ...page, composer, field, write, press, posts, toasts };
}

it('leaves the keyboard in a dialog that has been opened over it, and takes it afterwards', async () => {
  const { composer, field } = await openComposer();
  composer.vm.offerFocus();
  await flushPromises();
  expect(document.activeElement).toBe(field.element);
  // The field gives up the focus first, so that the last expectation is not met by a dialog that
  // merely puts the focus back where it found it.
  field.element.blur();
  const dialog = mount(UiDialog, {
    props: { open: true, title: 'Settings' },
    slots: { default: '<input>' },
    attachTo: document.body,
  });
  await flushPromises();
  const input = document.querySelector('input')!;
  input.focus();
  // This offer comes while the dialog is open and must not pull the focus out of its input. No
  // further offer follows, yet the field has the focus once the dialog is closed.
  composer.vm.offerFocus();
  await flushPromises();
  expect(document.activeElement).toBe(input);
  await dialog.setProps({ open: false });
  await flushPromises();
  expect(document.activeElement).toBe(field.element);
});

describe('sending', () => {
  it('goes to where the message was written, and leaves what is written elsewhere', async () => {
    // Keeps the message in the state of leaving until the test resolves it.
    const allowed = Promise.withResolvers<boolean>();
    const { composer, write, press, posts, requests } = await openComposer({
      onBeforeSend: () => allowed.promise,
    });
    useChannelStore().draftAt({ channelId: 'b' }).text.value = 'for b';
    await write('for a');
    await press('Enter');
    // The second Enter falls in the wait and must not lead to a second post.
    await press('Enter');
    // The composer already shows channel b when the send is allowed, so the message has to
    // remember where it was written.
    await composer.setProps({ channelId: 'b' });
    allowed.resolve(true);
    await flushPromises();
    expect(posts().map(({ content }) => content)).toEqual(['for a']);
    expect(requests.at(-1)!.path).toContain('message');
    expect(composer.get('textarea').element.value).toBe('for b');
    expect(useChannelStore().draftAt({ channelId: 'a' }).text.value).toBe('');
  });

  it('leaves what is written meanwhile for the next message, also when it fails', async () => {
    // Collects the answer function of each pending question, so that a test decides when and how a
    // send goes on.
    const asked: ((isAllowed: boolean) => void)[] = [];
    const onBeforeSend = () => new Promise<boolean>((answer) => asked.push(answer));
    const { write, press, posts, field } = await openComposer({ onBeforeSend });
    const sendAndWriteOn = async (isAllowed: boolean): Promise<void> => {
      await press('Enter');
      // The field is emptied and stays writable at once, before the send has been allowed.
      expect([field.element.value, field.element.readOnly]).toEqual(['', false]);
      await write('the next');
      asked.pop()!(isAllowed);
      await flushPromises();
    };
    await write('hello');
    await sendAndWriteOn(true);
    expect([posts()[0]!.content, field.element.value]).toEqual(['hello', 'the next']);
    await write('again');
    await sendAndWriteOn(false);
    // The refused text returns in front of what was written meanwhile, on a line of its own. The
    // count stays at one because the refused message was not posted.
    expect([posts().length, field.element.value]).toEqual([1, 'again\nthe next']);
  });

  it('sends what is written and sent meanwhile right behind it, and not with one that stays', async () => {
    const asked: ((isAllowed: boolean) => void)[] = [];
    const onBeforeSend = () => new Promise<boolean>((answer) => asked.push(answer));
    const { composer, write, press, posts, field } = await openComposer({ onBeforeSend });
    const answer = async (isAllowed: boolean): Promise<void> => {
      asked.pop()!(isAllowed);
      await flushPromises();
    };
    // The second text is sent while the first still waits for its answer, so it has to queue
    // behind it.
    for (const text of ['ok', 'thanks']) {
      await write(text);
      await composer.get('.ui-send').trigger('click');
    }
    // Two answers are needed: the queued message is put to onBeforeSend as well.
    await answer(true);
    await answer(true);
    expect([posts().map(({ content }) => content), field.element.value]).toEqual([['ok', 'thanks'], '']);
    for (const text of ['no', 'thanks']) {
      await write(text);
      await press('Enter');
    }
    await answer(false);
    // One refusal settles both. No question is left open, so 'thanks' was not asked about after
    // 'no' stayed, and both texts are back in the field in their order.
    expect([asked, field.element.value]).toEqual([[], 'no\nthanks\n']);
  });

  it('sends what is written in a row while a message leaves in lines of their own', async () => {
    const departure = Promise.withResolvers<boolean>();
    const { write, press, posts, field } = await openComposer({ onBeforeSend: () => departure.promise });
    for (const text of ['ok', 'thanks', 'bye']) {
      // Builds on what the field holds, because write alone would replace what the last Enter left
      // there.
      await write(field.element.value + text);
      await press('Enter');
    }
    departure.resolve(true);
    await flushPromises();
    // The first message leaves alone; the two written while it was held go together as one message
    // of two lines.
    expect(posts().map(({ content }) => content)).toEqual(['ok', 'thanks\nbye']);
  });

  it('does not try a message again because Enter was pressed twice', async () => {
    const departure = Promise.withResolvers<void>();
    const onSend = vi.fn(() => departure.promise);
    const { write, press } = await openComposer({ onSend });
    await write('hello');
    // Both keystrokes come before the rejection. A second Enter that was remembered would send the
    // returned text again as soon as the first try fails.
    for (const key of ['Enter', 'Enter']) await press(key);
    departure.reject(new Error('Not now'));
    await flushPromises();
    expect(onSend).toHaveBeenCalledOnce();
  });

  it('takes the next message already while the first one leaves for a conversation of its own', async () => {
    // The promise never settles, so the first message is on its way for the whole test.
    const { write, press, field } = await openComposer({ onSend: () => new Promise(() => {}) });
    await write('hello');
    await press('Enter');
    // The value of a textarea is not part of textContent, so the 'hello' found here is drawn
    // beside the field, which is free for the next text.
    expect([field.element.readOnly, field.element.parentElement!.textContent]).toEqual([false, 'hello']);
    await write('and then?');
    // What is written during a departure is kept apart from the text that is leaving, in the
    // draft's own place for the next message.
    expect(useChannelStore().draftAt({ channelId: 'a' }).next.value).toBe('and then?');
  });

  it('keeps the message and its id for the next try', async () => {
    const { write, press, posts, service, field, toasts } = await openComposer();
    // The accepting answer is put aside, so that the second try can succeed where the first was
    // refused.
    const accept = service['POST /api/app/message']!;
    service['POST /api/app/message'] = () => reply(400, { error: { message: 'Not now' } });
    await write('hello');
    await press('Enter');
    expect(toasts()).toContain('Not now');
    expect(field.element.value).toBe('hello');
    service['POST /api/app/message'] = accept;
    await press('Enter');
    // Both tries are in the log, which lets their ids be compared. The same id marks the second as
    // a repetition of the first, not as another message.
    const [first, second] = posts();
    expect(second!.clientRequestId).toBe(first!.clientRequestId);
    expect(field.element.value).toBe('');
  });

  it.each([
    [
      'the connection is lost',
      () => useConnectionState().setReconnecting(),
      'Connection lost. Please wait for reconnection.',
    ],
    ['a file is on its way', () => void useUploadStore().startUpload('a', new File(['x'], 'a.txt')), undefined],
  ])('waits while %s', async (_, happen, told) => {
    // The composer is opened and the upload replaced before the event happens, since both events
    // work on stores that need the test page.
    const { write, press, posts, toasts, field } = await openComposer();
    // The upload never ends, so the file stays on its way while Enter is pressed.
    vi.spyOn(attachmentApi, 'uploadWithProgress').mockReturnValue(new Promise(() => {}));
    happen();
    await write('hello');
    await press('Enter');
    // In both cases nothing is posted and the text stays. Only the lost connection is told; a
    // running upload is waited for without a toast.
    expect([posts(), toasts(), field.element.value]).toEqual([[], told ? [told] : [], 'hello']);
  });

  it('says nothing of a message that its host has stopped', async () => {
    // An ordinary refusal brings a toast, as in the test of the next try. This error is told apart
    // from it and only gives the text back.
    const onSend = vi.fn(async () => {
      throw createMessageSendInterruptedError();
    });
    const { write, press, posts, toasts, field } = await openComposer({ onSend });
    await write('hello');
    await press('Enter');
    expect(onSend).toHaveBeenCalledWith('hello', undefined, undefined, expect.any(String));
    expect([posts(), toasts(), field.element.value]).toEqual([[], [], 'hello']);
  });
});

describe('mentions', () => {
  // Looks in the whole document, so it does not matter where the list of options is drawn.
  const options = (): string[] =>
    Array.from(document.querySelectorAll('[role=option]'), ({ textContent }) => textContent!);

  it('are found with the keyboard, sent, and end with their name', async () => {
    const { write, press, posts, field } = await openComposer();
    await write('ask @');
    expect(options()).toEqual(['Otto', 'Petra']);
    await write('ask @pe');
    // With the list open, Enter chooses the option instead of sending. The chosen name gets a
    // space behind it, and the list closes.
    await press('Enter');
    expect(field.element.value).toBe('ask @Petra ');
    expect(options()).toEqual([]);
    await write('ask @Petra and @');
    await press('Tab');
    await write(`${field.element.value.replace('@Petra', '@Petr')}please`);
    await press('Enter');
    expect(posts()).toMatchObject([{ content: 'ask @Petr and @Otto please', mentionedUserIds: ['otto'] }]);
  });

  it('need not be chosen where a typed name says enough', async () => {
    const { composer, write, press, posts } = await openComposer();
    // A name directly behind a Chinese character counts as a mention; one inside something like a
    // mail address does not.
    await write('请@Petra and ann@Otto.com');
    await press('Enter');
    const namesake = { ...member('noor'), memberType: 'human', memberName: 'Petra' } as const;
    await composer.setProps({ channelMembers: [member('otto'), member('petra'), namesake] });
    await write('@Petra and @Otto, please');
    await press('Enter');
    expect(posts().map(({ mentionedUserIds }) => mentionedUserIds)).toEqual([['petra'], ['otto']]);
  });

  it('of a single agent are its skills', async () => {
    const { write, service } = await openComposer({ channelType: 'dm', channelMembers: [member('otto')] });
    service['GET /api/app/agents/otto/runtime-tools'] = () => ({ available: true, tools: [{ name: 'pdf-tables' }] });
    await write('@');
    // Otto is the only member, and he is not offered himself.
    expect(options()).toEqual(['pdf-tables']);
  });
});

describe('files', () => {
  const pick = async (composer: Awaited<ReturnType<typeof openComposer>>['composer'], files: File[]): Promise<void> => {
    // A plain event has no clipboard, so one is attached that holds the files and no text.
    const event = new Event('paste', { cancelable: true });
    Object.assign(event, { clipboardData: { files, getData: () => '' } });
    composer.get('textarea').element.dispatchEvent(event);
    await flushPromises();
  };

  it('are taken up to ten, and only those that every agent reads', async () => {
    const { composer, toasts } = await openComposer();
    vi.spyOn(attachmentApi, 'uploadWithProgress').mockReturnValue(new Promise(() => {}));
    const slides = 'application/vnd.openxmlformats-officedocument.presentationml.presentation';
    // Two refusals with different reasons: the slides fail for one agent, who is named, and the
    // program fails for its type.
    await pick(composer, [new File(['x'], 'plan.pptx', { type: slides }), new File(['x'], 'a.exe')]);
    expect(toasts()).toEqual(["Otto's model doesn't support plan.pptx", 'This file type is not supported']);
    await pick(
      composer,
      Array.from({ length: 13 }, (_, place) => new File(['x'], `${place}.txt`)),
    );
    // The two refused files took no place, so ten of the thirteen are kept. The three too many
    // share one toast.
    expect(useUploadStore().getChannelUploads('a')).toHaveLength(10);
    expect(toasts().slice(2)).toEqual(['Too many attachments. Maximum 10 attachments per message']);
  });

  it('leave alone behind a message that is on its way', async () => {
    const departure = Promise.withResolvers<boolean>();
    const { composer, write, press, posts } = await openComposer({ onBeforeSend: () => departure.promise });
    await write('look');
    await press('Enter');
    // This upload ends at once. One still running would hold back the message that carries the
    // file.
    vi.spyOn(attachmentApi, 'uploadWithProgress').mockResolvedValue({
      id: 'f',
      filename: 'a.txt',
      mimeType: 'text/plain',
      sizeBytes: 1,
    });
    await pick(composer, [new File(['x'], 'a.txt')]);
    await press('Enter');
    departure.resolve(true);
    await flushPromises();
    // The file was added after 'look' had been sent, so it goes with the next message, which may
    // have files and no text.
    expect(posts()).toMatchObject([{ content: 'look' }, { content: '', attachmentIds: ['f'] }]);
  });

  it('of a kept message come back, and leave with its arrival', async () => {
    const { composer, field } = await openComposer();
    // Stands for a message that was kept elsewhere, with its file already uploaded and the id of
    // its request.
    const snapshot: MessageSendSnapshot = {
      content: 'hello @Otto',
      attachments: [{ id: 'f', filename: 'a.pdf', mimeType: 'application/pdf', sizeBytes: 1 }],
      mentionedAgents: [{ id: 'otto', name: 'Otto' }],
      mentionedSkills: [],
      clientRequestId: 'r1',
    };
    expect(composer.vm.restoreSendSnapshot(snapshot)).toBe(true);
    await flushPromises();
    expect(composer.text()).toContain('a.pdf');
    // An unknown request id is answered with false and leaves the restored text alone. Only the id
    // of the snapshot clears the text and the files.
    expect(composer.vm.confirmSendSnapshot('other')).toBe(false);
    expect(field.element.value).toBe('hello @Otto');
    expect(composer.vm.confirmSendSnapshot('r1')).toBe(true);
    await flushPromises();
    expect([field.element.value, useUploadStore().getChannelUploads('a')]).toEqual(['', []]);
  });
});
