import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { reactive, watch } from 'vue';
import { systemClock } from '#app-shared/base/clock.ts';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/codecs.ts';
import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { ChatPorts } from './bridge-calls.ts';
import { createAccountChat } from './chat.ts';
import { recentSessions } from './records.ts';
import { FakeHost, type FakeSession, textOf } from './testing/fake-host.ts';
import { quietPorts } from './testing/quiet-ports.ts';

const selection = { supplierId: 'supplier', modelId: 'model' };
const text = (words: string) => [{ type: 'text' as const, text: words }];

async function open(host = new FakeHost(), ports: Partial<ChatPorts> = {}) {
  const account = createAccountChat({ ...quietPorts(host), ...ports });
  onTestFinished(account.end);
  const chat = account.surface;
  await chat.initialize();
  const shownTexts = () => chat.activeTimelineTurns.value.flatMap(({ items }) => items.map(textOf));
  return { host, chat, shownTexts };
}

/** An answer that the test gives when it likes. */
const later = <T>() => Promise.withResolvers<T>();

/** What one page has kept, the next one reads. */
function keepTexts() {
  const texts = new Map<string, string>();
  const kept = (readings: number): ChatPorts['kept'] => ({
    texts: new Map(texts),
    files: new Map(),
    readings,
    keep: (address, words) => void texts.set(address, words),
    keepFiles() {},
  });
  return { texts, kept };
}

/** The program is started again. */
async function reopen(host: FakeHost, session: FakeSession, kept: ReturnType<typeof keepTexts>['kept']) {
  host.end(session);
  const page = await open(host, { kept: kept(1) });
  await page.chat.selectSession({ session: session.ref });
  await settled();
  return page;
}

describe('sending', () => {
  test('text written while a new chat departs stays for the next message', async () => {
    const { host, chat } = await open();
    const draft = later<ReturnType<typeof errorResult>>();
    host.answers.createDraftSession = () => draft.promise;
    chat.updateText('first');
    const sent = chat.send({ selection });
    await settled();
    expect(chat.activeEditor.value.text).toBe('');
    expect(chat.activeSubmissions.value).toMatchObject([{ text: 'first' }]);
    expect(chat.pendingChats.value).toMatchObject([{ failed: false, submission: { text: 'first' } }]);

    chat.updateText('second');
    draft.resolve(errorResult('working_directory_missing'));
    expect(await sent).toMatchObject({ ok: false });
    expect(chat.activeEditor.value.text).toBe('first\n\nsecond');
    expect(chat.activeSubmissions.value).toMatchObject([{ error: { code: 'working_directory_missing' } }]);
    expect(chat.pendingChats.value).toEqual([]);

    delete host.answers.createDraftSession;
    chat.updateText('both');
    await chat.send({ selection });
    expect(host.arrivals).toMatchObject([{ text: 'both' }]);
    expect(chat.activeSession.value).toEqual(host.arrivals[0]!.session);
  });

  test('a chat whose first message failed keeps its row until its text is cleared away', async () => {
    const { host, chat } = await open();
    host.answers.registerInputFiles = () => errorResult('invalid_local_resource');
    chat.updateText('with a file');
    chat.addFiles([new File(['gone'], 'gone.txt')]);
    await chat.send({ selection });
    const { operationId } = chat.activeSubmissions.value[0]!;
    await chat.startNewChat();
    expect(chat.pendingChats.value).toMatchObject([{ failed: true }]);
    await chat.openPendingChat(operationId);
    chat.updateText('');
    chat.removeFile(chat.activeEditor.value.pendingFiles[0]!.localId);
    await chat.startNewChat();
    expect(chat.pendingChats.value).toEqual([]);
  });

  test('messages that are entered while the first is on its way follow it, in their order', async () => {
    const { host, chat } = await open(new FakeHost((name) => name === 'submitMessage'));
    for (const words of ['first', 'second', 'third']) {
      chat.updateText(words);
      void chat.send({ selection });
      void chat.send({ selection });
    }
    await settled();
    expect(chat.activeEditor.value.text).toBe('');
    expect(chat.activeSubmissions.value.map(({ text }) => text)).toEqual(['first', 'second', 'third']);
    expect(chat.pendingChats.value).toMatchObject([{ submission: { text: 'first' } }]);
    while (host.requests.length > 0) {
      host.requests.pop()!.answer();
      await settled();
    }
    const session = chat.activeSession.value;
    expect(host.arrivals).toEqual(['first', 'second', 'third'].map((text) => ({ text, session })));
  });

  test('of messages on their way when the page goes, those that the host lacks return to the composer', async () => {
    const { texts, kept } = keepTexts();
    const host = new FakeHost((name) => name === 'submitMessage');
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    for (const words of ['first', 'second', 'third']) {
      account.surface.updateText(words);
      void account.surface.send({ selection });
    }
    await settled();
    const [first] = host.requests;
    await account.surface.startNewChat({ workingDirectory: '/work' });
    account.surface.updateText('elsewhere');
    void account.surface.send({ selection });
    await settled();
    first!.serve();
    host.store(host.sessions[0]!);
    account.end();

    const { chat, shownTexts } = await open(host, { kept: kept(1) });
    await settled();
    expect(chat.activeEditor.value.text).toBe('elsewhere');
    expect(chat.activeWorkingDirectory.value).toBe('/work');
    await chat.selectSession({ session: host.sessions[0]!.ref });
    expect(shownTexts()).toEqual(['first']);
    expect(chat.activeSubmissions.value).toEqual([]);
    expect(chat.activeEditor.value.text).toBe('second\n\nthird');
    await settled();
    expect([...texts.values()].filter(Boolean).toSorted()).toEqual(['/work', 'elsewhere', 'second\n\nthird']);
  });

  test.each([
    { ended: 'before its agent has stored the message', isStored: false, isAnswered: true },
    { ended: 'before it could tell of the session', isStored: true, isAnswered: false },
    { ended: 'so, and left the disk busy', isStored: true, isAnswered: false, isBusy: true },
  ])('the first message of a chat is there once, in one place, when the program ended $ended', async (moment) => {
    const { texts, kept } = keepTexts();
    const before = new FakeHost((name) => !moment.isAnswered && name === 'submitMessage');
    const account = createAccountChat({ ...quietPorts(before), kept: kept(0) });
    await account.surface.initialize();
    await account.surface.startNewChat({ workingDirectory: '/work' });
    account.surface.updateText('first');
    void account.surface.send({ selection });
    await settled();
    account.end();
    before.requests[0]?.serve();

    const host = new FakeHost();
    if (moment.isStored) host.addSession('stored', before.sessions[0]!.turns);
    const refuse = ({ scope }: { scope: string }) => {
      if (scope === 'working_directory') delete host.answers.listSessions;
      return errorResult('request_failed', undefined, 'process', true);
    };
    if (moment.isBusy) host.answers.listSessions = refuse;
    const { chat } = await open(host, { kept: kept(1) });
    await settled();
    expect(chat.activeSession.value).toBeUndefined();
    expect(chat.activeEditor.value.text).toBe(moment.isStored ? '' : 'first');
    if (!moment.isStored) expect(chat.activeWorkingDirectory.value).toBe('/work');
    const left = moment.isStored ? [] : ['first', '/work'];
    await vi.waitFor(() => expect([...texts.values()].filter(Boolean)).toEqual(left));
    expect(chat.activeEditor.value.text).toBe(left[0] ?? '');
  });

  test('a message from a paired browser is not lost when the program ends before its agent has stored it', async () => {
    const { texts, kept } = keepTexts();
    const host = new FakeHost();
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const [stored, lost] = ['stored', 'lost'].map((name) => host.addSession(name));
    for (const session of [stored!, lost!]) {
      host.submit(session, `first:${session.ref.nativeSessionId}`, text('first'));
      host.finish(session);
      host.submit(session, `second:${session.ref.nativeSessionId}`, text('second'));
    }
    host.store(stored!);
    host.finish(stored!);
    await settled();
    account.end();
    for (const session of [stored!, lost!]) host.end(session);

    const { chat, shownTexts } = await open(host, { kept: kept(1) });
    for (const [session, shown, written] of [
      [stored!, ['first', 'second'], ''],
      [lost!, ['first'], 'second'],
    ] as const) {
      await chat.selectSession({ session: session.ref });
      await settled();
      expect([shownTexts(), chat.activeEditor.value.text]).toEqual([shown, written]);
    }
    expect([...texts.values()].filter(Boolean)).toEqual(['second']);
  });

  test('a skill of Codex that was picked is known by what its history tells of it', async () => {
    const { kept } = keepTexts();
    const host = new FakeHost((name) => name === 'submitMessage');
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const session = host.addSession('skilled');
    await account.surface.selectSession({ session: session.ref });
    const skill = { commandId: '1', label: 'greet', invocation: 'greet', source: 'codex_skill' } as const;
    account.surface.selectComposerCommand(skill);
    void account.surface.send({ selection });
    await settled();
    expect(account.surface.activeSubmissions.value).toMatchObject([{ text: '/greet ' }]);
    account.end();
    host.submit(session, 'renumbered', text('/greet'));
    session.stored = session.turns.map((turn) => ({
      ...turn,
      status: 'completed',
      items: turn.items.map((item) => ({ ...item, itemId: 'stored' })),
    }));

    const { chat } = await reopen(host, session, kept);
    expect(chat.activeEditor.value.text).toBe('');
  });

  test('a message is not lost when its agent was killed so early that its store has an empty turn', async () => {
    const { kept } = keepTexts();
    const host = new FakeHost();
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const session = host.addSession('early');
    await account.surface.selectSession({ session: session.ref });
    account.surface.updateText('first');
    // The answer is there before the turn.
    vi.spyOn(host, 'publish').mockImplementationOnce(() => {});
    await account.surface.send({ selection });
    host.publish(session);
    session.stored = session.turns.map((turn) => ({ ...turn, items: [] }));
    host.crash(session);
    await settled();
    account.end();

    const { chat } = await reopen(host, session, kept);
    expect(chat.activeEditor.value.text).toBe('first');
  });

  test('of equal messages, those that no agent got are in the composer after the program was killed', async () => {
    const { kept } = keepTexts();
    const host = new FakeHost();
    let now = Date.now();
    host.clock = () => now;
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const session = host.addSession('busy');
    session.isRenumbered = true;
    for (const operationId of ['1', '2', '3', '4']) host.submit(session, operationId, text('go on'));
    now += 5000;
    host.finish(session);
    host.store(session);
    await settled();
    account.end();

    const { chat, shownTexts } = await reopen(host, session, kept);
    expect([shownTexts(), chat.activeEditor.value.text]).toEqual([['go on', 'go on'], 'go on\n\ngo on']);
  });

  test('a message that its agent got does not return when the turn before it had just begun as the page ended', async () => {
    const { kept } = keepTexts();
    const host = new FakeHost();
    let now = Date.now();
    host.clock = () => now;
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const session = host.addSession('quick');
    session.isRenumbered = true;
    for (const words of ['first', 'second', 'third']) host.submit(session, words, text(words));
    await settled();
    account.end();
    now += 500;
    host.finish(session);
    host.finish(session);
    host.store(session);

    const { chat, shownTexts } = await open(host, { kept: kept(1) });
    await chat.selectSession({ session: session.ref });
    await settled();
    expect([shownTexts(), chat.activeEditor.value.text]).toEqual([['first', 'second', 'third'], '']);
  });

  test('an answered message does not return when its agent tells that it began in the second before', async () => {
    const { texts, kept } = keepTexts();
    const host = new FakeHost();
    host.clock = () => Date.parse('2027-01-01T00:00:01.004Z');
    const account = createAccountChat({ ...quietPorts(host), kept: kept(0) });
    await account.surface.initialize();
    const session = host.addSession('whole seconds');
    session.isRenumbered = true;
    host.submit(session, '1', text('first'));
    host.publish(session, { ...session.turns[0]!, startedAt: '2027-01-01T00:00:00.000Z' });
    host.finish(session);
    host.store(session);
    await settled();
    account.end();

    const { chat } = await reopen(host, session, kept);
    expect([chat.activeEditor.value.text, ...texts.values()].filter(Boolean)).toEqual([]);
  });

  test('what a paired browser says in an incognito chat is not written down, also when that has ended', async () => {
    const { texts, kept } = keepTexts();
    const { host, chat } = await open(new FakeHost(), { kept: kept(1) });
    const incognito = host.addSession('incognito');
    incognito.persistenceMode = 'ephemeral';
    host.submit(incognito, 'operation', text('secret'));
    host.signIn([]);
    host.revision++;
    void chat.recoverFromForeground();
    await settled();
    expect([...texts.values()].filter(Boolean)).toEqual([]);
  });

  test('files of a paired browser are kept while their message waits, also beside an own one of that name', async () => {
    const ofHost = 'From the phone';
    const lost: string[] = [];
    vi.stubGlobal('fetch', async (address: string, { headers }: { headers: { range: string } }) => {
      if (address.endsWith('lost')) lost.push(address);
      const start = Number(/\d+/.exec(headers.range)![0]);
      return new Response(ofHost.slice(start, start + 10), { status: lost.includes(address) ? 404 : 206 });
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    const own = new File(['Own'], 'image.png');
    const files = new Map([['chat:new', [{ file: own }]]]);
    const keepFiles = vi.fn<ChatPorts['kept']['keepFiles']>();
    const { host, chat } = await open(new FakeHost(), { kept: { ...keepTexts().kept(1), files, keepFiles } });
    const session = host.addSession('session');
    host.submit(session, 'first', text('first'));
    const resource = {
      resourceId: 'handle',
      kind: 'image',
      name: 'image.png',
      sizeBytes: ofHost.length,
      preview: 'image',
      availability: 'available',
    } as const;
    const lostResource = { ...resource, resourceId: 'lost', name: 'lost.png' };
    host.submit(session, 'second', [
      ...text('second'),
      { type: 'resource', resource: lostResource },
      { type: 'resource', resource },
    ]);
    const kept = () => keepFiles.mock.calls.flatMap(([, given]) => given).find(({ resourceId }) => resourceId);
    await vi.waitFor(() => expect(kept()).toMatchObject({ resourceId: 'handle' }));
    expect(await kept()!.file.text()).toBe(ofHost);
    chat.updateText('third');
    await settled();
    expect(lost).toHaveLength(1);
  });

  test('a first message does not return to a page that was loaded anew while its agent still starts', async () => {
    const { texts, kept } = keepTexts();
    texts.set(`chat-waiting:1/${new Date().toISOString()}/new:before`, 'first');
    const host = new FakeHost();
    const snapshot = await host.bridge.getSnapshot();
    const sendingOperationIds = ['1'];
    host.answers.getSnapshot = () => (snapshot.ok ? succeeded({ ...snapshot.data, sendingOperationIds }) : snapshot);
    const clock = new ManualClock();
    const { chat } = await open(host, { kept: kept(1), clock });
    await clock.advance(5000);
    expect(chat.activeEditor.value.text).toBe('');
    expect(chat.pendingChats.value).toMatchObject([{ failed: false, submission: { text: 'first' } }]);

    delete host.answers.getSnapshot;
    host.revision++;
    await clock.advance(5000);
    expect(chat.activeEditor.value.text).toBe('first');
  });

  test('a message counts as failed only when the host no longer starts an agent for it', async () => {
    const clock = new ManualClock();
    const { host, chat } = await open(new FakeHost(), { clock });
    const snapshot = await host.bridge.getSnapshot();
    const sendingOperationIds: string[] = [];
    host.answers.getSnapshot = () =>
      snapshot.ok ? succeeded({ ...snapshot.data, revision: ++host.revision, sendingOperationIds }) : snapshot;
    host.answers.submitMessage = ({ operationId }) => {
      sendingOperationIds.push(operationId);
      return errorResult('request_failed');
    };
    chat.updateText('first');
    await chat.send({ selection });
    await clock.advance(5000);
    expect(chat.activeSubmissions.value).toMatchObject([{ text: 'first', error: undefined }]);

    sendingOperationIds.pop();
    await clock.advance(5000);
    expect(chat.activeSubmissions.value).toMatchObject([{ text: 'first', error: { code: 'request_failed' } }]);
    expect(chat.activeEditor.value.text).toBe('first');
  });

  test('a message whose clock was set back while it was on its way does not return beside its turn', async () => {
    const { texts, kept } = keepTexts();
    const host = new FakeHost();
    const clock = { ...systemClock, now: () => Date.now() + 3_600_000 };
    const account = createAccountChat({ ...quietPorts(host), clock, kept: kept(0) });
    await account.surface.initialize();
    account.surface.updateText('first');
    await account.surface.send({ selection });
    await settled();
    account.end();
    const [session] = host.sessions;
    session!.isRenumbered = true;
    host.store(session!);
    host.end(session!);

    const { chat } = await open(host, { kept: kept(1) });
    await settled();
    expect([chat.activeEditor.value.text, ...texts.values()].filter(Boolean)).toEqual([]);
  });

  test('what several new chats were sending when the program was killed returns to one each', async () => {
    const { kept } = keepTexts();
    const account = createAccountChat({ ...quietPorts(new FakeHost(() => true)), kept: kept(0) });
    void account.surface.initialize();
    const sent = ['first', 'second', 'third'];
    for (const words of sent) {
      void account.surface.startNewChat();
      account.surface.updateText(words);
      void account.surface.send({ selection });
      await settled();
    }
    account.end();

    let { chat } = await open(new FakeHost(), { kept: kept(1) });
    await settled();
    // The page after it knows them from their composers.
    ({ chat } = await open(new FakeHost(), { kept: kept(2) }));
    await settled();
    const found = [chat.activeEditor.value.text];
    for (const { operationId, failed } of chat.pendingChats.value) {
      expect(failed).toBe(true);
      await chat.openPendingChat(operationId);
      found.push(chat.activeEditor.value.text);
    }
    expect(found.toSorted()).toEqual(sent);
  });

  test('a text that the host would refuse stays with a reason, and half a character holds up none', async () => {
    const { host, chat } = await open();
    chat.updateText('x'.repeat(1024 * 1024 + 1));
    expect(await chat.send({ selection })).toMatchObject({ error: { code: 'context_limit_exceeded' } });
    expect(chat.activeEditor.value).toMatchObject({ errorCode: 'context_limit_exceeded' });
    expect(host.arrivals).toEqual([]);

    chat.updateText('cut \ud83d');
    await chat.send({ selection });
    expect(host.arrivals).toMatchObject([{ text: 'cut \ufffd' }]);
  });

  test('what waits behind a message that fails returns with it', async () => {
    const { host, chat } = await open();
    host.answers.submitMessage = () => errorResult('busy');
    const sent = ['first', 'second', 'third'].map((words) => {
      chat.updateText(words);
      return chat.send({ selection });
    });
    chat.updateText('fourth');
    await Promise.all(sent);
    expect(chat.activeEditor.value.text).toBe('first\n\nsecond\n\nthird\n\nfourth');
    expect(chat.activeSubmissions.value).toMatchObject([{ text: 'first', error: { code: 'busy' } }]);
  });

  test.for([
    [true, ['one', 'two'], 'thr'],
    [false, [], 'onetwothr'],
  ] as const)('each Enter during a preflight ends a message (allowed: %s)', async ([isAllowed, arrived, left]) => {
    const { host, chat } = await open();
    const preflight = later<boolean>();
    const sent = ['one', 'one', 'onetwo'].map((held) => {
      chat.updateText(held);
      return chat.send({ selection, mayLeave: () => preflight.promise });
    });
    chat.updateText('onetwothr');
    preflight.resolve(isAllowed);
    await Promise.all(sent);
    expect(host.arrivals.map(({ text }) => text)).toEqual(arrived);
    expect(chat.activeEditor.value.text).toBe(left);
  });

  test.for([
    ['is cancelled returns', 'cancelled', 'second', []],
    ['is taken out without a word leaves', undefined, '', []],
    ['fails returns', 'failed', 'second', [{ error: { code: 'input_delivery_failed' } }]],
  ] as const)('a queued message that %s while the turn goes on', async ([, status, written, shown]) => {
    const { host, chat } = await open();
    for (const words of ['first', 'second']) {
      chat.updateText(words);
      await chat.send({ selection });
    }
    const session = host.sessions[0]!;
    const { operationId, parts } = session.queue.pop()!;
    const place = { session: session.ref, runtimeInstanceId: 'runtime', sequence: 1 };
    if (status) host.emit({ type: 'input.settled', ...place, operationId, parts, status });
    host.publish(session);
    await settled();
    expect([chat.activeEditor.value.text, chat.activeSubmissions.value]).toMatchObject([written, shown]);
  });

  test('one stop gives back all that waits, in its order, and ends what was on its way', async () => {
    const { host, chat, shownTexts } = await open();
    const send = (words: string) => {
      chat.updateText(words);
      chat.addFiles([new File([], words)]);
      return chat.send({ selection });
    };
    await send('first');
    host.submit(host.sessions[0]!, 'elsewhere', text('from a paired browser'));
    for (const words of ['second', 'third']) await send(words);
    const answer = later<Awaited<ReturnType<typeof host.bridge.submitMessage>>>();
    host.answers.submitMessage = () => answer.promise;
    const underWay = send('fourth');
    void send('fifth');
    await settled();
    chat.updateText('sixth');

    const session = host.sessions[0]!;
    const stopped: string[] = [];
    host.answers.cancelTurn = ({ turnId }) => {
      stopped.push(turnId);
      return succeeded(undefined);
    };
    void chat.cancelCurrentTurn(session.ref, 'running');
    const waiting = session.queue.splice(0);
    host.finish(session, 'cancelled');
    for (const { operationId, parts } of waiting) {
      const item = {
        itemId: `user:${operationId}`,
        turnId: `input:${operationId}`,
        status: 'completed' as const,
        parts,
      };
      const { turnId } = item;
      const items = [{ ...item, type: 'user_message' as const }];
      session.turns.push({ turnId, status: 'cancelled', itemsView: 'full', items });
      host.publish(session);
      const place = { session: session.ref, runtimeInstanceId: 'runtime', sequence: 1 };
      host.emit({ type: 'input.settled', ...place, operationId, parts, status: 'cancelled' });
    }
    answer.resolve(succeeded({ status: 'accepted', session: session.ref, turnId: 'late' }));
    await underWay;
    const { text: written, resources, pendingFiles } = chat.activeEditor.value;
    expect(written.split('\n\n')).toEqual(['from a paired browser', 'second', 'third', 'fifth', 'sixth']);
    const files = [...resources, ...pendingFiles.map(({ file }) => file)].map(({ name }) => name);
    expect(files).toEqual(['second', 'third', 'fifth']);
    expect(shownTexts()).toEqual(['first']);
    expect(stopped).toEqual(['running', 'late']);
  });

  test('the same words sent several times are shown as often', async () => {
    const { host, chat, shownTexts } = await open();
    let now = Date.now();
    host.clock = () => now;
    for (let times = 0; times < 4; times++) {
      chat.updateText('yes');
      await chat.send({ selection });
    }
    for (const turns of [1, 2, 3, 4]) {
      await settled();
      const counts = [shownTexts(), chat.activeQueue.value, chat.activeSubmissions.value].map(({ length }) => length);
      expect(counts).toEqual([turns, 4 - turns, 0]);
      now += 1000;
      host.finish(host.sessions[0]!);
    }
  });

  test('a turn whose end was not seen stays while the history is read, also of an agent that tells whole seconds', async () => {
    const { host, chat, shownTexts } = await open();
    const now = Date.now();
    host.clock = () => now;
    chat.updateText('one');
    await chat.send({ selection });
    const session = host.sessions[0]!;
    host.finish(session);
    host.store(session);
    await chat.refreshActiveSession();
    host.submit(session, 'two', text('two'));
    session.turns.push({ ...session.turns.pop()!, status: 'completed' });
    host.answers.listMessages = () => new Promise(() => {});
    host.submit(session, 'three', text('three'));
    expect(shownTexts()).toEqual(['one', 'two', 'three']);
  });

  test('what waited when its agent died is in the composer, and not in the conversation too', async () => {
    const { host, chat, shownTexts } = await open();
    for (const words of ['first', 'second', 'third']) {
      chat.updateText(words);
      await chat.send({ selection });
    }
    const session = host.sessions[0]!;
    const { error } = errorResult('process_exited_unexpectedly');
    const waiting = session.queue.splice(0);
    host.publish(session, { ...session.turns.at(-1)!, status: 'interrupted', error });
    for (const { operationId, parts } of waiting) {
      const place = { session: session.ref, runtimeInstanceId: 'runtime', sequence: 1 };
      host.emit({ type: 'input.settled', ...place, operationId, parts, status: 'failed', error });
      expect([...shownTexts(), ...chat.activeSubmissions.value]).toEqual(['first']);
      const turnId = `input:${operationId}`;
      const item = { itemId: `user:${operationId}`, turnId, type: 'user_message', status: 'completed', parts } as const;
      session.turns.push({ turnId, status: 'failed', itemsView: 'full', items: [item], error });
      host.publish(session);
      expect([...shownTexts(), ...chat.activeSubmissions.value]).toEqual(['first']);
    }
    expect(chat.activeEditor.value.text).toBe('second\n\nthird');
    await chat.send({ selection });
    expect(shownTexts().filter((words) => words === 'second')).toEqual([]);
  });

  test('equal messages that ended with their agent keep a place each, until it takes one after all', async () => {
    const host = new FakeHost();
    const session = host.addSession('stopped');
    const { chat, shownTexts } = await open(host);
    await chat.selectSession({ session: session.ref });
    const now = new Date().toISOString();
    for (const id of ['1', '2', '3']) {
      const turn = { turnId: `input:${id}`, status: 'failed' as const, startedAt: now, completedAt: now };
      const message = { itemId: `user:${id}`, turnId: turn.turnId, status: 'completed' as const, parts: text('yes') };
      session.turns.push({ ...turn, itemsView: 'full', items: [{ ...message, type: 'user_message' }] });
      host.publish(session);
    }
    await settled();
    expect(shownTexts()).toEqual(['yes', 'yes', 'yes']);
    const place = { session: session.ref, runtimeInstanceId: 'runtime', sequence: 1 };
    host.emit({ type: 'input.accepted', ...place, operationId: '1', turnId: 'late' });
    expect(shownTexts()).toEqual(['yes', 'yes']);
  });

  test('what another conversation holds is not sent when it is opened during the preflight', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('other');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    chat.updateText('do not send');
    await chat.startNewChat();
    chat.updateText('send');
    const preflight = later<boolean>();
    const sent = chat.send({ selection, mayLeave: () => preflight.promise });
    await chat.selectSession({ session });
    preflight.resolve(true);
    expect(await sent).toBeUndefined();
    expect(host.arrivals).toEqual([]);
    expect(chat.activeEditor.value.text).toBe('do not send');
  });

  test('a message that the agent refuses returns, although it stood in the queue', async () => {
    const host = new FakeHost();
    const session = host.addSession('busy');
    const { chat } = await open(host);
    await chat.selectSession({ session: session.ref });
    host.answers.submitMessage = ({ operationId }) => {
      session.turns.push({ turnId: 'earlier', status: 'running', itemsView: 'full', items: [] });
      host.submit(session, operationId, text('hello'));
      session.queue = [];
      host.publish(session);
      return errorResult('composer_command_expired');
    };
    chat.selectComposerCommand({ commandId: '1', label: '/x', invocation: '/x', source: 'claude_command' });
    await chat.send();
    expect(chat.activeEditor.value).toMatchObject({ text: '/x ', staleComposerCommandInvocation: '/x' });
    expect(chat.activeEditor.value.composerCommand).toBeUndefined();
  });

  test('a command stays picked when the agent tells of others and still has it', async () => {
    const host = new FakeHost();
    const session = host.addSession('starting').ref;
    const { chat } = await open(host);
    await chat.selectSession({ session });
    const command = { commandId: '1', label: 'x', invocation: '/x', source: 'claude_skill' } as const;
    const tell = (): void => host.emit({ type: 'composer_commands.changed', cacheKey: 'claude_code:1', session });
    chat.selectComposerCommand(command);
    host.answers.listComposerCommands = () => succeeded([{ ...command, commandId: '2' }]);
    tell();
    await expect.poll(() => chat.activeEditor.value.composerCommand?.commandId).toBe('2');
    expect(chat.activeEditor.value).toEqual(expect.not.objectContaining({ staleComposerCommandInvocation: '/x' }));
    host.answers.listComposerCommands = () => succeeded([]);
    tell();
    await settled();
    expect(chat.activeEditor.value).toMatchObject({ text: '/x ', staleComposerCommandInvocation: '/x' });
  });

  test('commands stay picked in two chats whose agents start at once', async () => {
    const host = new FakeHost();
    const sessions = ['one', 'two'].map((name) => host.addSession(name).ref);
    const { chat } = await open(host);
    const command = { commandId: '1', label: 'x', invocation: '/x', source: 'claude_skill' } as const;
    for (const session of sessions) {
      await chat.selectSession({ session });
      chat.selectComposerCommand(command);
    }
    host.answers.listComposerCommands = () => succeeded([{ ...command, commandId: '2' }]);
    for (const session of sessions)
      host.emit({ type: 'composer_commands.changed', cacheKey: 'claude_code:1', session });
    for (const session of sessions) {
      await chat.selectSession({ session });
      await expect.poll(() => chat.activeEditor.value.composerCommand?.commandId).toBe('2');
    }
  });

  test.for([true, false])(
    'what the agent refuses returns once, and can be sent again (first message: %s)',
    async (isFirst) => {
      const host = new FakeHost();
      const { chat, shownTexts } = await open(host);
      if (!isFirst) await chat.selectSession({ session: host.addSession('old').ref });
      host.answers.submitMessage = async ({ operationId, session: ref }) => {
        const session = host.sessions[0] ?? host.addSession('new');
        const item = { queueItemId: '1', operationId, parts: text('hello'), enqueuedAt: new Date().toISOString() };
        session.queue = [{ ...item, admission: 'immediate', state: 'waiting_acceptance' }];
        host.publish(session);
        await settled();
        const place = { session: session.ref, runtimeInstanceId: 'runtime', sequence: 1 };
        host.emit({ type: 'input.settled', ...place, operationId, parts: item.parts, status: 'failed' });
        session.queue = [];
        host.publish(session);
        if (!ref) host.sessions = [];
        return errorResult('input_delivery_failed');
      };
      chat.updateText('hello');
      await chat.send({ selection });
      await settled();
      expect(chat.activeEditor.value.text).toBe('hello');
      expect(chat.activeSubmissions.value).toMatchObject([{ error: { code: 'input_delivery_failed' } }]);
      expect(chat.activeSession.value).toEqual(isFirst ? undefined : host.sessions[0]!.ref);

      delete host.answers.submitMessage;
      await chat.send({ selection });
      await settled();
      expect(shownTexts()).toEqual(['hello']);
    },
  );

  test('a message that was given up while nobody listened returns when the page does', async () => {
    const { host, chat, shownTexts } = await open();
    for (const words of ['first', 'second']) {
      chat.updateText(words);
      await chat.send({ selection });
    }
    chat.disposePage();
    const [session] = host.sessions;
    session!.queue = [];
    host.finish(session!);
    host.store(session!);
    await chat.initialize();
    await vi.waitFor(() => expect(chat.activeEditor.value.text).toBe('second'));
    expect(shownTexts()).toEqual(['first']);
  });

  test('a new chat forgets no message of which nobody knows yet what became of it', async () => {
    const { texts, kept } = keepTexts();
    texts.set(`chat-waiting:1/${new Date().toISOString()}/new`, 'under way');
    const former = reactive(kept(0));
    const { host, chat } = await open(undefined, { kept: former });
    const search = later<ReturnType<typeof errorResult>>();
    host.answers.listSessions = () => search.promise;
    Object.assign(former, { readings: 1 });
    await settled();
    await chat.startNewChat();
    search.resolve(errorResult('history_read_failed'));
    await settled();
    expect(chat.activeEditor.value.text).toBe('under way');
  });

  test('files go as handles, and come back as files when the handles and the draft are void', async () => {
    const signIn = reactive({ ...quietPorts(new FakeHost()).signIn });
    const { host, chat } = await open(undefined, { signIn });
    const file = new File(['1'], 'notes.txt');
    host.answers.submitMessage = () => errorResult('session_busy');
    chat.addFiles([file]);
    await chat.send({ selection });
    expect(chat.activeEditor.value).toMatchObject({ pendingFiles: [], resources: [{ name: 'notes.txt' }] });

    signIn.localCliAuthenticationGeneration++;
    await chat.initialize();
    expect(chat.activeEditor.value).toMatchObject({ pendingFiles: [{ file }], resources: [] });
    expect(chat.activeDraft.value).toBeUndefined();
  });

  test('files that had to wait are for the session that they were written in, not for the one on screen', async () => {
    const host = new FakeHost((name) => name === 'submitMessage');
    const { ref: session } = host.addSession('written');
    const { ref: other } = host.addSession('opened');
    const { chat } = await open(host);
    const targets: unknown[] = [];
    host.answers.registerInputFiles = (request) => {
      targets.push(request.session);
      return succeeded([]);
    };
    await chat.selectSession({ session });
    chat.updateText('first');
    void chat.send();
    chat.updateText('second');
    chat.addFiles([new File(['1'], 'notes.txt')]);
    void chat.send();
    await chat.selectSession({ session: other });
    host.requests.pop()!.answer();
    await settled();
    expect(targets).toEqual([session]);
  });

  test('another folder means another draft', async () => {
    const { host, chat } = await open();
    host.answers.submitMessage = () => errorResult('session_busy');
    chat.chooseWorkingDirectory('/a');
    chat.updateText('hello');
    await chat.send({ selection });
    expect(chat.activeDraft.value).toMatchObject({ workingDirectory: '/a' });
    chat.chooseWorkingDirectory('/b');
    expect(chat.activeDraft.value).toBeUndefined();
    expect(chat.activeEditor.value.text).toBe('hello');
    await chat.send({ selection });
    expect(chat.activeDraft.value).toMatchObject({ workingDirectory: '/b' });
  });

  test('who comes back to what he has half written for a project finds it there, and an empty new chat has none', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('looked at');
    const { chat } = await open(host);
    const comeBack = async (): Promise<string | undefined> => {
      await chat.selectSession({ session });
      await chat.startNewChat();
      return chat.activeWorkingDirectory.value;
    };
    chat.chooseWorkingDirectory('/a');
    chat.updateText('hello');
    expect(await comeBack()).toBe('/a');
    chat.updateText('');
    expect(await comeBack()).toBeUndefined();
  });

  test('an answer that nobody understands is looked up before the text returns', async () => {
    const { host, chat, shownTexts } = await open();
    const session = host.addSession('new');
    await chat.selectSession({ session: session.ref });
    host.answers.submitMessage = ({ operationId }) => {
      host.submit(session, operationId, text('arrived'));
      return errorResult('invalid_bridge_response');
    };
    chat.updateText('arrived');
    await chat.send();
    await settled();
    expect(shownTexts()).toEqual(['arrived']);
    expect(chat.activeEditor.value.text).toBe('');

    host.finish(session);
    host.answers.submitMessage = () => errorResult('invalid_bridge_response');
    chat.updateText('lost');
    await chat.send();
    await vi.waitFor(() => expect(chat.activeEditor.value.text).toBe('lost'));
  });
});

test.for([true, false])(
  'when nobody knows what became of a message, the host is asked (in its queue: %s)',
  async (isQueued) => {
    const host = new FakeHost();
    const { chat } = await open(host);
    host.answers.submitMessage = ({ operationId }) => {
      const error = errorResult('input_acceptance_unknown').error;
      if (!isQueued) return succeeded({ status: 'acceptance_unknown', error });
      const session = host.addSession('new');
      const item = { queueItemId: '1', operationId, parts: text('hello'), enqueuedAt: new Date().toISOString() };
      session.queue = [{ ...item, admission: 'immediate', state: 'acceptance_unknown', error }];
      host.publish(session);
      return succeeded({ status: 'acceptance_unknown', session: session.ref, error });
    };
    chat.updateText('hello');
    await chat.send({ selection });
    await settled();
    expect(chat.activeEditor.value.text).toBe(isQueued ? '' : 'hello');
    expect(chat.activeQueue.value).toHaveLength(isQueued ? 1 : 0);
    const failed = isQueued ? [] : [{ error: { code: 'input_acceptance_unknown' } }];
    expect(chat.activeSubmissions.value).toMatchObject(failed);
    await chat.startNewChat();
    expect(chat.activeSubmissions.value).toEqual([]);
  },
);

describe('following the host', () => {
  test('a message leaves while thousands of stored sessions are still being listed', async () => {
    const host = new FakeHost();
    host.answers.listSessions = () => new Promise(() => {});
    const { surface: chat, end } = createAccountChat(quietPorts(host));
    onTestFinished(end);
    void chat.initialize();
    await settled();
    expect([chat.status.value, chat.sessionListFor(recentSessions).status]).toEqual(['ready', 'loading']);
    chat.updateText('first');
    await chat.send({ selection });
    expect(host.arrivals).toMatchObject([{ text: 'first' }]);
  });

  test('events behind a gap wait for one snapshot, and each counts once', async () => {
    const host = new FakeHost();
    const session = host.addSession('streaming');
    host.submit(session, 'op', text('go'));
    const { chat, shownTexts } = await open(host);
    await chat.selectSession({ session: session.ref });
    host.speak(session, 'a');
    const read = vi.fn();
    host.answers.getSnapshot = () => {
      read();
      delete host.answers.getSnapshot;
      return host.bridge.getSnapshot();
    };
    host.revision++;
    host.speak(session, 'b');
    host.speak(session, 'c');
    await settled();
    expect(read).toHaveBeenCalledTimes(1);
    expect(shownTexts()).toEqual(['go', 'abc']);
  });

  test('text waits for the next frame, or until there is much of it', async () => {
    const host = new FakeHost();
    const session = host.addSession('streaming');
    host.submit(session, 'op', text('go'));
    let draw = (): void => {};
    const { chat, shownTexts } = await open(host, { createFrames: (task) => ({ request: () => (draw = task) }) });
    await chat.selectSession({ session: session.ref });
    host.speak(session, 'a');
    await settled();
    chat.resetDeltaProjectionMetrics();
    for (let count = 1; count < 128; count++) host.speak(session, 'b');
    expect(shownTexts()).toEqual(['go', 'a']);
    expect(chat.deltaProjectionMetrics()).toMatchObject({ groupCount: 0, pendingEventCount: 127, idle: false });
    host.speak(session, 'b');
    expect(shownTexts()).toEqual(['go', `a${'b'.repeat(128)}`]);
    host.speak(session, 'c');
    draw();
    expect(shownTexts()).toEqual(['go', `a${'b'.repeat(128)}c`]);
    expect(chat.deltaProjectionMetrics()).toMatchObject({ groupCount: 2, commitCount: 2, peakPendingEventCount: 128 });
  });

  test('text for an item that takes none asks for a snapshot', async () => {
    const host = new FakeHost();
    const session = host.addSession('tool');
    host.submit(session, 'op', text('go'));
    const { chat } = await open(host);
    const call = { itemId: 'call', turnId: session.turns[0]!.turnId, status: 'running' as const, callId: 'call' };
    const [turn] = session.turns;
    host.publish(session, { ...turn!, items: [{ ...call, type: 'tool_call', toolName: 'Read' }] });
    const place = { session: session.ref, runtimeInstanceId: 'runtime:tool', sequence: 1, turnId: turn!.turnId };
    const say = (kind: 'text' | 'output') =>
      host.emit({ type: 'item.delta', ...place, itemId: 'call', delta: { kind, text: 'x' } });
    const read = vi.spyOn(host, 'hold');
    say('output');
    await settled();
    expect(chat.snapshot.value!.runtimes[0]!.currentTurn!.items).toMatchObject([{ outputSummary: 'x' }]);
    expect(read).not.toHaveBeenCalled();
    say('text');
    await settled();
    expect(read).toHaveBeenCalledWith('getSnapshot', expect.anything());
  });

  test('a title told during a reading that covers it is kept', async () => {
    const host = new FakeHost();
    const session = host.addSession('1');
    const { chat } = await open(host);
    const snapshot = await host.bridge.getSnapshot();
    const reading = later<typeof snapshot>();
    host.answers.getSnapshot = () => reading.promise;
    void chat.reconcileSnapshot();
    host.emit({ type: 'title.changed', session: session.ref, title: 'Better', titleSource: 'native' });
    delete host.answers.getSnapshot;
    reading.resolve(await host.bridge.getSnapshot());
    await settled();
    expect(chat.sessionListFor(chat.selectedGroup.value).items).toMatchObject([{ title: 'Better' }]);
  });

  test('a reading that fails is repeated, and the stream survives a start without models', async () => {
    const clock = new ManualClock();
    const host = new FakeHost();
    const session = host.addSession('1');
    const synchronizeOfficialModelCatalog = vi.fn(async () => true);
    const catalog = { ...quietPorts(host).catalog, synchronizeOfficialModelCatalog };
    const { chat } = await open(host, { clock, catalog });
    host.answers.getSnapshot = () => errorResult('session_busy');
    host.revision++;
    host.publish(session);
    await clock.advance(1000);
    delete host.answers.getSnapshot;
    await clock.advance(1000);
    expect(chat.snapshot.value!.runtimes).toHaveLength(1);

    synchronizeOfficialModelCatalog.mockResolvedValueOnce(false);
    await chat.initialize(true);
    expect(chat.status.value).toBe('error');
    host.submit(session, 'op', text('go'));
    expect(chat.snapshot.value!.runtimes[0]!.currentTurn).toBeDefined();
    await chat.recoverFromForeground();
    expect(chat.status.value).toBe('ready');
  });

  test('a start without the online service says so, and is repeated until it works', async () => {
    const clock = new ManualClock();
    const host = new FakeHost();
    const { signIn, catalog } = quietPorts(host);
    const reached = { signIn: false, models: false };
    const { chat } = await open(host, {
      clock,
      signIn: {
        ...signIn,
        localCliAuthenticationErrorCode: 'authentication_verification_unavailable',
        ensureLocalCliAuthentication: async () => reached.signIn,
      },
      catalog: { ...catalog, synchronizeOfficialModelCatalog: async () => reached.models },
    });
    const statuses: string[] = [];
    watch(chat.status, (status) => statuses.push(status), { flush: 'sync', immediate: true });
    expect(chat.error.value?.code).toBe('authentication_verification_unavailable');
    reached.signIn = true;
    await clock.advance(60_000);
    expect(chat.error.value?.code).toBe('model_catalog_synchronization_failed');
    reached.models = true;
    await clock.advance(10_000);
    expect(statuses).toEqual(['error', 'ready']);
  });

  test('providers of the user that cannot be read are not taken for a lost connection', async () => {
    const { catalog } = quietPorts(new FakeHost());
    const { error } = errorResult('model_catalog_unavailable');
    const unreadable = { ...catalog, error, synchronizeOfficialModelCatalog: async () => false };
    const { chat } = await open(new FakeHost(), { catalog: unreadable });
    expect(chat.error.value).toEqual(error);
  });

  test('after an exit that did not happen the chat goes on by itself, and the host may count anew', async () => {
    const clock = new ManualClock();
    const host = new FakeHost();
    host.addSession('1');
    host.revision = 100;
    const { chat } = await open(host, { clock });
    chat.beginExit();
    host.answers.getSnapshot = () => errorResult('request_failed');
    await chat.initialize();
    await clock.advance(20_000);
    expect(host.listener).toBeUndefined();
    delete host.answers.getSnapshot;
    host.revision = 3;
    await clock.advance(5000);
    expect(chat).toMatchObject({ status: { value: 'ready' }, exiting: { value: false }, latestRevision: { value: 3 } });
  });
});

describe('what is on screen', () => {
  test('an incognito chat that is left before its first message has arrived is ended all the same', async () => {
    const host = new FakeHost((name) => name === 'submitMessage');
    const { ref: session } = host.addSession('other');
    const end = (host.answers.endTemporarySession = vi.fn(() => succeeded({ status: 'ended' as const })));
    const { chat } = await open(host);
    await chat.startNewChat({ persistenceMode: 'ephemeral' });
    chat.updateText('psst');
    void chat.send({ selection });
    await settled();
    await chat.selectSession({ session });
    host.requests.pop()!.answer();
    await settled();
    expect(end.mock.calls).toMatchObject([[{ session: host.arrivals[0]!.session }, expect.anything()]]);
  });

  test('an agent is asked about itself and its folder once it has said its first words', async () => {
    const { host, chat } = await open();
    const asked: string[] = [];
    host.answers.refreshContextUsage = () => (asked.push('usage'), succeeded(undefined));
    host.answers.getSessionGitSummary = () => (asked.push('git'), errorResult('native_session_missing'));
    chat.updateText('hello');
    await chat.send({ selection });
    await settled();
    expect(asked).toEqual([]);
    host.speak(host.sessions[0]!, 'Hi');
    await settled();
    expect(asked).toEqual(['usage', 'git']);
  });

  test('a fork opens unless the user has opened something else', async () => {
    const host = new FakeHost();
    const [one, two, fork] = ['1', '2', 'fork'].map((id) => host.addSession(id).ref);
    const { chat } = await open(host);
    await chat.selectSession({ session: one! });
    const answer = later<ReturnType<typeof succeeded<{ operationId: string; session: typeof fork & object }>>>();
    host.answers.forkSession = () => answer.promise;
    const forked = chat.forkSession(one!, 'turn');
    expect(chat.forkSession(one!, 'turn')).toBe(forked);
    expect(chat.isForkingTurn(one!, 'turn')).toBe(true);
    await chat.selectSession({ session: two! });
    answer.resolve(succeeded({ operationId: '1', session: fork! }));
    expect(await forked).toMatchObject({ error: { code: 'session_selection_superseded' } });
    expect(chat.activeSession.value).toEqual(two);
    expect(chat.isForkingTurn(one!, 'turn')).toBe(false);
  });

  test('a new name shows before the host has read all its sessions, and goes when it was refused', async () => {
    const host = new FakeHost();
    const { ref } = host.addSession('1');
    const { chat } = await open(host);
    const titles = () => chat.sessionListFor(recentSessions).items.map(({ title }) => title);
    const answer = later<ReturnType<typeof errorResult>>();
    host.answers.renameSession = () => answer.promise;
    const renamed = chat.renameSession(ref, 'Better');
    expect(titles()).toEqual(['Better']);
    await chat.loadSessions(recentSessions);
    expect(titles()).toEqual(['Better']);
    answer.resolve(errorResult('native_operation_failed'));
    await renamed;
    expect(titles()).toEqual(['About 1']);
  });

  test.for(['archiveSession', 'deleteSession'] as const)(
    '%s takes it out of its list before the host has read all of them, and puts it back when that was refused',
    async (name) => {
      const host = new FakeHost();
      const { ref } = host.addSession('1');
      const { chat } = await open(host);
      const count = () => chat.sessionListFor(recentSessions).items.length;
      const answer = later<ReturnType<typeof errorResult>>();
      host.answers[name] = () => answer.promise;
      const refused = chat[name](ref);
      await chat.loadSessions(recentSessions);
      expect(count()).toBe(0);
      answer.resolve(errorResult('session_busy'));
      await refused;
      await vi.waitFor(() => expect(count()).toBe(1));
    },
  );

  test('a deleted session is gone from the screen and from every later list', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    // So it is when another device has been faster.
    const answer = later<ReturnType<typeof errorResult>>();
    host.answers.deleteSession = () => answer.promise;
    const deleted = chat.deleteSession(session);
    chat.updateText('what comes next');
    answer.resolve(errorResult('native_session_missing'));
    expect(await deleted).toEqual(succeeded(undefined));
    expect([chat.activeSession.value, chat.activeEditor.value.text]).toEqual([undefined, 'what comes next']);
    await chat.loadSessions();
    expect(chat.sessionListFor(chat.selectedGroup.value).items).toEqual([]);
  });

  test('a session that cannot be deleted yet stays on screen', async () => {
    const host = new FakeHost();
    const session = host.addSession('working');
    host.submit(session, 'op', text('go'));
    const { chat } = await open(host);
    await chat.selectSession({ session: session.ref });
    host.answers.deleteSession = () => errorResult('session_busy');
    expect(await chat.deleteSession(session.ref)).toEqual(errorResult('session_busy'));
    expect(chat.activeSession.value).toEqual(session.ref);
  });

  test('what is being written for a session that somebody else deletes stays on screen', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('shared');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    chat.updateText('half a thought');
    host.sessions = [];
    await host.bridge.setActiveSession({ operationId: crypto.randomUUID() });
    await chat.reconcileSnapshot();
    await settled();
    expect([chat.activeSession.value, chat.activeEditor.value.text]).toEqual([undefined, 'half a thought']);
  });

  test('a folder that is gone is told of until it is back', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { chat } = await open(host);
    const shop = { id: 'shop', name: 'shop', rootPaths: ['/work'], createdAt: 1, updatedAt: 1, count: 1 };
    const project = { ...shop, pinned: false, hidden: false, matchedGroupKeys: [], directoryExists: false };
    host.answers.listProjects = () => succeeded({ revision: 1, projects: [{ ...project }] });
    await chat.loadProjects();
    expect(chat.workingDirectoryMissing.value).toBe(false);
    await chat.selectSession({ session });
    await settled();
    expect(chat.workingDirectoryMissing.value).toBe(true);
    project.directoryExists = true;
    await chat.refreshActiveSession();
    expect(chat.workingDirectoryMissing.value).toBe(false);
  });

  test('a folder that the host has made for a chat is no project, and its agent works there all the same', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    host.answers.listSessions = () => errorResult('history_source_unavailable');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    await settled();
    const folders = () => [chat.activeWorkingDirectory.value, chat.agentWorkingDirectory.value];
    expect(folders()).toEqual([undefined, '/work']);
    const shop = { id: 'shop', name: 'shop', rootPaths: ['/work'], createdAt: 1, updatedAt: 1, count: 1 };
    const project = { ...shop, pinned: false, hidden: false, matchedGroupKeys: [], directoryExists: true };
    host.answers.listProjects = () => succeeded({ revision: 1, projects: [project] });
    await chat.loadProjects();
    expect(folders()).toEqual(['/work', '/work']);
  });

  test('an incognito chat ends when the user opens another one', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { chat } = await open(host);
    const ended = vi.fn(() => succeeded({ status: 'ended' as const }));
    host.answers.endTemporarySession = ended;
    await chat.startNewChat({ persistenceMode: 'ephemeral' });
    expect(chat.activePersistenceMode.value).toBe('ephemeral');
    chat.updateText('secret');
    await chat.send({ selection });
    expect(chat.pendingChats.value).toEqual([]);
    const { activeSession } = chat;
    const temporary = activeSession.value;
    host.sessions.at(-1)!.persistenceMode = 'ephemeral';
    await chat.selectSession({ session });
    expect(chat.activePersistenceMode.value).toBe('persistent');
    expect(ended).toHaveBeenCalledWith(expect.objectContaining({ session: temporary }), expect.anything());
  });

  test('so it does after the page was loaded anew, but not one that is open elsewhere', async () => {
    const stored = new Map<string, string>();
    vi.stubGlobal('sessionStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { kept } = keepTexts();
    const ended = (host.answers.endTemporarySession = vi.fn(() => succeeded({ status: 'ended' as const })));
    const elsewhere = host.addSession('2');
    const { chat: former } = await open(host, { kept: kept(1) });
    await former.startNewChat({ persistenceMode: 'ephemeral' });
    former.updateText('secret');
    await former.send({ selection });
    const own = host.sessions.at(-1)!;
    own.persistenceMode = elsewhere.persistenceMode = 'ephemeral';
    host.finish(own);

    const { chat } = await open(host, { kept: kept(1) });
    expect(chat.activeSession.value).toEqual(own.ref);
    await chat.selectSession({ session });
    expect(ended).toHaveBeenCalledOnce();
    expect(ended).toHaveBeenCalledWith(expect.objectContaining({ session: own.ref }), expect.anything());

    await chat.startNewChat();
    await settled();
    const { chat: later } = await open(host, { kept: kept(1) });
    expect(later.activeSession.value).toBeUndefined();
  });

  test('130 stored turns show in steps of 50, with what is not stored yet', async () => {
    const host = new FakeHost();
    const turns = Array.from({ length: 130 }, (_, place) => ({
      turnId: `t${place}`,
      status: 'completed' as const,
      itemsView: 'full' as const,
      items: [],
    }));
    const session = host.addSession('long', turns);
    const { chat } = await open(host);
    await chat.selectSession({ session: session.ref });
    await settled();
    host.submit(session, 'op', text('go'));
    const shown = [chat.activeTimelineTurns.value.length];
    for (let step = 0; step < 2; step++) {
      chat.showEarlierHistory();
      await settled();
      shown.push(chat.activeTimelineTurns.value.length);
    }
    expect(shown).toEqual([51, 101, 131]);
    expect(chat.hasEarlierTimelineTurns.value).toBe(false);
  });

  test('a page that loads anew while the agent of a new chat has stored nothing yet reports no failure', async () => {
    const host = new FakeHost();
    const session = host.addSession('new');
    host.submit(session, 'first', text('hello'));
    host.answers.listMessages = () => errorResult('native_history_pending');
    const { chat, shownTexts } = await open(host);
    await chat.selectSession({ session: session.ref });
    await settled();
    expect([chat.activeHistoryState.value.status, shownTexts()]).toEqual(['idle', ['hello']]);
  });

  test('what was said in a terminal is there when the user comes back, also in the chats that he opens next', async () => {
    const host = new FakeHost();
    const turn = { status: 'completed' as const, itemsView: 'full' as const, items: [] };
    const [first, next] = [host.addSession('1'), host.addSession('2')];
    const { chat } = await open(host);
    const openedTurns = async (session: typeof first) => {
      await chat.selectSession({ session: session.ref });
      await settled();
      return chat.activeTimelineTurns.value.length;
    };
    expect([await openedTurns(first), await openedTurns(next)]).toEqual([0, 0]);
    for (const session of [first, next]) session.stored = [{ ...turn, turnId: 'elsewhere' }];
    await chat.recoverFromForeground();
    expect([chat.activeTimelineTurns.value.length, await openedTurns(first)]).toEqual([1, 1]);
  });

  test('what the reader has gone back to stays when the agent ends its turn', async () => {
    const host = new FakeHost();
    const turn = { status: 'completed' as const, itemsView: 'full' as const, items: [] };
    const session = host.addSession(
      'long',
      Array.from({ length: 500 }, (_, place) => ({ ...turn, turnId: `t${place}` })),
    );
    const { chat } = await open(host);
    await chat.selectSession({ session: session.ref });
    for (let step = 0; step < 5; step++) {
      chat.showEarlierHistory();
      await settled();
    }
    const firstShown = () => chat.activeTimelineTurns.value[0]!.turnId;
    expect(firstShown()).toBe('t200');
    host.submit(session, 'op', text('go'));
    host.finish(session);
    await settled();
    expect(chat.activeTimelineTurns.value).toHaveLength(301);
    expect(firstShown()).toBe('t200');
  });

  test.each([100, 330])('of %i stored turns the beginning is fetched when the reader goes back', async (length) => {
    const host = new FakeHost();
    const turn = { status: 'completed' as const, itemsView: 'full' as const, items: [] };
    const session = host.addSession(
      'long',
      Array.from({ length }, (_, place) => ({ ...turn, turnId: `t${place}` })),
    );
    const { chat } = await open(host);
    await chat.selectSession({ session: session.ref });
    await settled();
    expect(chat.activeHistoryState.value.history?.turns).toHaveLength(100);
    for (let shown = 100; chat.hasEarlierTimelineTurns.value; shown += 50) {
      chat.showEarlierHistory();
      await settled();
      expect(chat.activeTimelineTurns.value).toHaveLength(Math.min(shown, length));
    }
    expect(chat.activeTimelineTurns.value[0]?.turnId).toBe('t0');
  });
});

describe('models and permissions', () => {
  test('of two quick choices the second settles, and shows until then', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    const [first, second] = [later<ReturnType<typeof errorResult>>(), later<{ ok: true; data: undefined }>()];
    host.answers.changeExecutionSelection = ({ modelId }) => (modelId === 'a' ? first.promise : second.promise);
    const changes = ['a', 'b'].map((modelId) => chat.changeExecutionSelection(session, { supplierId: 's', modelId }));
    first.resolve(errorResult('session_busy'));
    await changes[0];
    expect(chat.activePendingExecutionSelection.value).toMatchObject({ modelId: 'b' });
    second.resolve({ ok: true, data: undefined });
    await changes[1];
    expect(chat.activePendingExecutionSelection.value).toBeUndefined();
    expect(chat.activeExecutionSelection.value).toMatchObject({ status: 'resolved', selection: { modelId: 'b' } });
  });

  test('what was read before a choice does not take its place', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    await settled();
    const late = later<Awaited<ReturnType<typeof answer>>>();
    const answer = async (modelId: string) =>
      succeeded({ status: 'resolved' as const, suppliers: [], selection: { supplierId: 's', modelId } });
    const answers = [late.promise, answer('new')];
    host.answers.resolveExecutionSelection = () => answers.shift()!;
    host.answers.changeExecutionSelection = () => succeeded(undefined);
    const reading = chat.loadExecutionSelection(session);
    await chat.changeExecutionSelection(session, { supplierId: 's', modelId: 'new' });
    late.resolve(await answer('old'));
    await reading;
    expect(chat.activeExecutionSelection.value.selection?.modelId).toBe('new');
  });

  test('a model that could not be looked up is looked up when the user comes back', async () => {
    const host = new FakeHost();
    const { ref: session } = host.addSession('1');
    host.answers.resolveExecutionSelection = () => errorResult('request_failed');
    const { chat } = await open(host);
    await chat.selectSession({ session });
    await settled();
    expect(chat.activeExecutionSelection.value.status).toBe('error');
    delete host.answers.resolveExecutionSelection;
    await chat.recoverFromForeground();
    await settled();
    expect(chat.activeExecutionSelection.value.status).toBe('resolved');
  });

  test.each([
    ['/effort high', [{ ...selection, requestedReasoningEffort: 'high' }]],
    ['/effort most', []],
    ['/effort auto', [selection]],
    ['/model other', [{ ...selection, modelId: 'other' }]],
  ])('the choice follows what is typed: %s', async (command, expected) => {
    const host = new FakeHost();
    const known = host.addSession('1');
    known.selection = { ...selection, vendorType: 'claude_code', catalogRevision: 1 };
    const models = ['model', 'other'].map((modelId) => ({ modelId, reasoningEfforts: ['medium', 'high'] }));
    const suppliers = [{ supplierId: 'supplier', availableVendorTypes: ['claude_code'], models }];
    const snapshot = { catalogRevision: 1, suppliers } as unknown as ModelCatalogSnapshot;
    const choices: object[] = [];
    host.answers.changeExecutionSelection = (choice) => {
      choices.push(choice);
      return succeeded(undefined);
    };
    await open(host, { catalog: { ...quietPorts(host).catalog, snapshot } });
    host.submit(known, 'o1', text(command));
    host.finish(known);
    await settled();
    expect(choices).toMatchObject(expected);
  });

  test('a model that leaves the catalog stays named', async () => {
    const host = new FakeHost();
    const known = host.addSession('1');
    const session = known.ref;
    const snapshot = (...models: string[]) => {
      const supplier = { supplierId: 'supplier', vendorType: 'claude_code', availableVendorTypes: ['claude_code'] };
      const suppliers = [{ ...supplier, models: models.map((modelId) => ({ modelId })) }];
      return { catalogRevision: 1, suppliers } as unknown as ModelCatalogSnapshot;
    };
    const catalog = reactive({ ...quietPorts(host).catalog, snapshot: snapshot('model') });
    const { chat } = await open(host, { catalog });
    await chat.selectSession({ session });
    await settled();
    expect(chat.activeDesiredRouteEvidence.value).toMatchObject({ canonicalModelId: 'model' });
    catalog.snapshot = snapshot('other');
    expect(chat.activeExecutionSelection.value).toMatchObject({ status: 'unavailable', selection });
    // Its agent still runs with it.
    known.selection = { ...selection, vendorType: 'claude_code', catalogRevision: 1 };
    host.publish(known);
    await settled();
    expect(chat.activeExecutionSelection.value).toMatchObject({ status: 'unavailable', selection });
  });

  test('an agent never looks safer than its next turn may be', async () => {
    const host = new FakeHost();
    const session = host.addSession('1');
    host.answers.getPermissionPreferences = () => errorResult('session_busy');
    const { chat } = await open(host);
    expect(chat.activePermissionMode.value).toBeUndefined();
    const permissionMode = 'full_access';
    host.answers.getPermissionPreferences = () => succeeded({ defaultPermissionMode: permissionMode });
    const place = { session: session.ref, runtimeInstanceId: '1', sequence: 1 };
    host.emit({ type: 'permission.changed', ...place, permissionMode });
    await settled();
    expect(chat.activePermissionMode.value).toBe('full_access');
    await chat.selectSession({ session: session.ref });
    host.publish(session);
    expect(chat.activePermissionMode.value).toBe('full_access');
  });
});
