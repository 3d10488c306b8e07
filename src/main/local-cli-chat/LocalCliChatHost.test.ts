import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { Emitter } from '#app-shared/base/emitter.ts';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import type { Sender, ShellWindow } from '#desktop/index.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import { LocalCliOperationError, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import { localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { ProcessState } from '#shared-types/local-cli-chat/snapshots.ts';
import { workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { createHostChannel } from '../../preload/channel.ts';
import { createLocalCliChatBridge } from '../../preload/local-cli-chat-bridge.ts';
import type { DocumentEnd } from '../desktop.ts';
import { PageChannels, pushToPage } from '../page-channels.ts';
import { noopLocalCliDiagnostics } from './diagnostics/index.ts';
import { createPageOriginMatcher } from './ipc/sender-validation.ts';
import { type LocalCliChatOperations, LocalCliChatHost } from './LocalCliChatHost.ts';

const MINUTE = 60_000;
const SESSION = { vendorType: 'claude_code', nativeSessionId: 's1' } as const;
const RENAME = { operationId: 'o1', session: SESSION, name: 'Plan' };

/** The page of the main window, from its bridge on, and a host behind it. */
function start(operations: LocalCliChatOperations = {}) {
  const clock = new ManualClock(Date.parse('2026-01-01T00:00:00Z'));
  const channels = new PageChannels();
  const documentEnd = new Emitter<DocumentEnd>();
  let receive = (_text: string): void => {};
  const window = { id: 1, page: 7, isOpen: true, push: (text: string) => (receive(text), true) };
  const main = window as unknown as ShellWindow;
  const services = {
    operations,
    onAuthenticationAuthorized: vi.fn(),
    clearPendingForWindow: vi.fn<(closed: object) => unknown>(),
    stopAll: vi.fn<() => unknown>(),
  };
  const desktop = new FakeDesktop();
  const host = new LocalCliChatHost({
    channels,
    mainWindow: {
      current: main,
      push: (channel, ...values) => pushToPage(main, channel, ...values),
      onDocumentEnd: (listener) => documentEnd.on(listener),
    },
    isTrustedFrameUrl: createPageOriginMatcher('https://varlune.invalid/'),
    desktop,
    diagnostics: noopLocalCliDiagnostics,
    revisions: { current: () => 40, next: () => 41 },
    clock,
  });
  host.registerRequestHandlers(services);

  const sender: Sender = { window: main, page: 7, url: 'https://varlune.invalid/chat', mainFrame: true };
  const connect = (from: Partial<Sender> = {}) =>
    createHostChannel({
      request: (text) => channels.answer(text, { ...sender, ...from }),
      requestSync: () => '',
      onPush: (listener) => (receive = listener),
      pathOf: async () => '',
    });
  const line = connect();
  const page = createLocalCliChatBridge(line);
  const signIn = (accountId = 'ada') =>
    page.initializeAuthenticationState({
      state: 'authenticated',
      accountId,
      expiresAt: new Date(clock.now() + 60 * MINUTE).toISOString(),
      accessToken: 'token',
    });
  const signOut = () => page.syncAuthenticationState({ state: 'unauthenticated' });
  return { clock, window, host, desktop, services, documentEnd, connect, line, page, signIn, signOut };
}

const codeOf = (answer: unknown): string | undefined => (answer as { error?: { code?: string } }).error?.code;

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

describe('a request of the page', () => {
  test('is refused in a form that the page understands, whatever it asks for', async () => {
    const { line } = start();
    for (const [name, entry] of Object.entries(localCliChatChannels)) {
      if (entry.kind === 'stream') continue;
      const answer = await line.invoke(channelOf('localCliChat', name), {}, 'too much');
      const expected = entry.admission === 'open' ? 'invalid_request' : 'authentication_required';
      expect([name, codeOf(answer), entry.result.safeParse(answer).success]).toEqual([name, expected, true]);
    }
  });

  test.each<[string, Partial<Sender>]>([
    ['an embedded frame', { mainFrame: false }],
    ['a second window', { window: { id: 2, page: 7, isOpen: true } as ShellWindow }],
    ['a document that the window no longer shows', { page: 6 }],
    ['a foreign address', { url: 'https://varlune.invalid.example/chat' }],
  ])('is refused to %s, even the sign-in', async (_, from) => {
    const { connect, signIn } = start({ renameSession: () => succeeded(undefined) });
    await signIn();
    const stranger = connect(from);
    expect(codeOf(await stranger.invoke('localCliChat.renameSession', RENAME))).toBe('authentication_required');
    const state = { state: 'unauthenticated' };
    const answer = await stranger.invoke('localCliChat.initializeAuthenticationState', state);
    expect(codeOf(answer)).toBe('authentication_required');
  });

  test.each<[string, unknown[]]>([
    ['nothing', []],
    ['two values', [RENAME, RENAME]],
    ['an unknown field', [{ ...RENAME, force: true }]],
  ])('with %s does not reach its operation', async (_, values) => {
    const renameSession = vi.fn();
    const { line, signIn } = start({ renameSession });
    await signIn();
    expect(codeOf(await line.invoke('localCliChat.renameSession', ...values))).toBe('invalid_request');
    expect(codeOf(await line.invoke('localCliChat.listProjects', {}))).toBe('invalid_request');
    expect(renameSession).not.toHaveBeenCalled();
  });

  test.each<[string, LocalCliChatOperations['renameSession'], string]>([
    ['is missing', undefined, 'unsupported_capability'],
    ['answers nothing', () => undefined, 'unsupported_capability'],
    ['fails in a known way', () => Promise.reject(new LocalCliOperationError('tool', 'busy')), 'busy'],
    ['fails', () => Promise.reject(new Error('/home/ada/secret')), 'request_failed'],
    ['answers out of form', () => ({ ...succeeded(undefined), extra: 1 }) as never, 'invalid_bridge_response'],
  ])('whose operation %s hears so', async (_, renameSession, code) => {
    const { page, signIn } = start({ renameSession });
    await signIn();
    expect(codeOf(await page.renameSession(RENAME))).toBe(code);
  });

  test('gets a list without the entries that cannot be shown', async () => {
    const project = (id: string, rootPath: string) => ({
      id,
      name: id,
      rootPaths: [rootPath],
      createdAt: 0,
      updatedAt: 0,
      pinned: false,
      hidden: false,
      count: 0,
      matchedGroupKeys: [],
    });
    const projects = [project('a', '/a'), project('b', `/${'b'.repeat(600)}`)];
    const { page, signIn } = start({ listProjects: () => succeeded({ revision: 1, projects }) });
    await signIn();
    expect(await page.listProjects()).toEqual(succeeded({ revision: 1, projects: [project('a', '/a')] }));
  });

  test('goes on only when the folder that it names is there', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'chat-host-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    const file = join(folder, 'notes.txt');
    await writeFile(file, '');
    const { page, signIn } = start({
      createProject: () => succeeded({ revision: 1, projects: [] }),
      listComposerCommands: () => succeeded([]),
    });
    await signIn();
    const context = { contextId: 'c', vendorType: 'codex', supplierId: 's', modelId: 'm' } as const;
    const answers = [folder, file].flatMap((workingDirectory) => [
      page.createProject({ operationId: 'o1', name: 'Notes', workingDirectory }),
      page.listComposerCommands({ context: { ...context, workingDirectory } }),
    ]);
    const missing = 'working_directory_missing';
    expect((await Promise.all(answers)).map(codeOf)).toEqual([undefined, undefined, missing, missing]);
    expect(codeOf(await page.listComposerCommands({ context }))).toBeUndefined();
  });
});

describe('the end of a sign-in', () => {
  test('keeps what was asked for under it from the next account', async () => {
    const history = Promise.withResolvers<never>();
    const { page, signIn, signOut } = start({ listMessages: () => history.promise });
    await signIn('ada');
    const answer = page.listMessages({ session: SESSION, itemsView: 'full' });
    await signOut();
    await signIn('bob');
    history.resolve(succeeded({ secret: 'of ada' }) as never);
    expect(codeOf(await answer)).toBe('authentication_required');
  });

  test('stops the agents and waits for changes that are under way', async () => {
    const started = Promise.withResolvers<AbortSignal>();
    const rename = Promise.withResolvers<void>();
    const { page, services, signIn, signOut } = start({
      async renameSession(_, { lease }) {
        started.resolve(lease.signal);
        await rename.promise;
        expect(lease.assertCurrent()).toBe(false);
        return succeeded(undefined);
      },
    });
    await signIn();
    const renamed = page.renameSession(RENAME);
    const signal = await started.promise;
    const signedOut = vi.fn();
    const leaving = signOut().then(signedOut);
    await settled();
    expect(signal.aborted).toBe(true);
    expect(services.stopAll).toHaveBeenCalledOnce();
    expect(services.clearPendingForWindow).toHaveBeenCalledWith(expect.objectContaining({ accountId: 'ada' }));
    expect(signedOut).not.toHaveBeenCalled();
    rename.resolve();
    expect(codeOf(await renamed)).toBe('authentication_required');
    await leaving;
  });

  test('does not wait for what the user may choose in a dialog', async () => {
    const { desktop, host, page, signIn } = start();
    const open = vi.spyOn(desktop.dialogs, 'open').mockReturnValue(new Promise(() => {}));
    await signIn();
    const choice = page.selectWorkingDirectory();
    await expect.poll(() => open.mock.calls).toHaveLength(1);
    await host.stopAll();
    expect(codeOf(await choice)).toBe('authentication_required');
  });

  test('is complete after 15 seconds, whatever hangs or fails', async () => {
    const { clock, services, signIn, signOut } = start();
    services.clearPendingForWindow.mockImplementation(() => {
      throw new Error('no');
    });
    services.stopAll.mockReturnValue(new Promise(() => {}));
    await signIn();
    const signedOut = vi.fn();
    void signOut().then(signedOut);
    await clock.advance(14_999);
    expect(signedOut).not.toHaveBeenCalled();
    await clock.advance(1);
    expect(signedOut).toHaveBeenCalledWith(succeeded(undefined));
    expect(console.warn).toHaveBeenCalledTimes(2);
    expect(console.warn).toHaveBeenCalledWith('[local chat] authentication_cleanup_failed');
  });

  test('comes with that of its page only when no other one comes, and with that of the program', async () => {
    const { clock, window, host, services, documentEnd, signIn } = start();
    const event = { schemaVersion: 1, revision: 4, type: 'session_index.invalidated', indexRevision: 'r1' } as const;
    await signIn();
    for (const returns of [true, false]) {
      window.page = 8;
      documentEnd.emit({ windowId: 1, reason: 'lost' });
      await settled();
      expect(host.currentAccountContext()).toMatchObject({ accountId: 'ada', windowId: 1, accessToken: 'token' });
      expect(host.publish('event', event)).toBe(false);
      expect(services.stopAll).not.toHaveBeenCalled();
      window.page = 7;
      if (returns) await signIn();
    }
    await clock.advance(MINUTE);
    expect(host.currentAccountContext()).toBeUndefined();
    expect(services.stopAll).toHaveBeenCalledOnce();

    await signIn();
    await Promise.all([host.stopAll(), host.stopAll()]);
    expect(services.clearPendingForWindow).toHaveBeenCalledTimes(2);
    expect(services.stopAll).toHaveBeenCalledTimes(2);
  });
});

test('news reach the page while it is signed in, without what it cannot read', async () => {
  const { host, page, signIn, signOut } = start();
  const event = { schemaVersion: 1, revision: 4, type: 'session_index.invalidated', indexRevision: 'r1' } as const;
  expect(host.publish('event', event)).toBe(false);
  await signIn();
  const listener = vi.fn();
  page.subscribeEvents(listener);
  expect(host.publish('event', { ...event, extra: 1 } as typeof event)).toBe(true);
  expect(host.publish('event', { ...event, schemaVersion: 2 } as never)).toBe(false);
  expect(listener.mock.calls).toEqual([[event]]);
  await signOut();
  expect(host.publish('event', event)).toBe(false);
});

test('a running turn is told whole, but an item crosses the line only when it is new to the document', async () => {
  const { host, window, documentEnd, page, signIn } = start();
  const push = vi.spyOn(window, 'push');
  const heard: UnifiedEvent[] = [];
  const listen = async () => {
    await signIn();
    page.subscribeEvents((event) => heard.push(event));
  };
  const items = ['one', 'two', 'three'].map((text): UnifiedContentItem => ({
    itemId: text,
    turnId: 't1',
    status: 'completed',
    type: 'plan',
    text,
  }));
  const [one, two, three] = items as [UnifiedContentItem, UnifiedContentItem, UnifiedContentItem];
  let processState: ProcessState = 'running';
  const tell = (...items: UnifiedContentItem[]) => {
    const event = snapshotChange(items, processState);
    expect(host.publish('event', event)).toBe(true);
    expect(heard.at(-1)).toEqual(event);
    return ['one', 'two', 'three'].filter((text) => push.mock.lastCall![0].includes(`"text":"${text}"`));
  };

  await listen();
  expect(tell(one, two)).toEqual(['one', 'two']);
  expect(tell(one, two, three)).toEqual(['three']);
  expect(tell(one, { ...two, status: 'failed' }, three)).toEqual(['two']);
  expect(tell(one)).toEqual([]);
  processState = 'sleeping';
  expect([tell(one), tell(one)]).toEqual([[], ['one']]);
  processState = 'running';
  expect([tell(one), tell(one)]).toEqual([['one'], []]);
  documentEnd.emit({ windowId: 1, reason: 'replaced' });
  await settled();
  await listen();
  expect(tell(one)).toEqual(['one']);
});

const snapshotChange = (items: UnifiedContentItem[], processState: ProcessState): UnifiedEvent => ({
  schemaVersion: 1,
  revision: 1,
  sequence: 1,
  type: 'runtime.snapshot.changed',
  session: SESSION,
  runtimeInstanceId: 'r1',
  snapshot: {
    ...workingSession,
    session: SESSION,
    runtimeInstanceId: 'r1',
    processState,
    currentTurn: { turnId: 't1', status: 'running', itemsView: 'full', items },
    subagentTurns: [{ activityId: 'a1', turn: { turnId: 't2', status: 'running', itemsView: 'full', items: [] } }],
  },
});

test('the page is asked for a new token before the one that the host holds expires', async () => {
  const { clock, line, signIn } = start();
  const refresh = vi.fn();
  line.on('remoteAccess.authenticationRefresh', refresh);
  await signIn();
  await clock.advance(56 * MINUTE);
  expect(refresh).toHaveBeenCalledWith({ accountId: 'ada', authEpoch: expect.any(String), forceRefresh: true });
});

test('subscribers hear the news without a page, each whatever the others do, until they leave', () => {
  const { host } = start();
  const heard: unknown[] = [];
  host.publicEvents.subscribe(() => {
    throw new Error('broken');
  });
  const leave = host.publicEvents.subscribe((event) => heard.push(event));
  const event = { schemaVersion: 1, revision: 40, type: 'session_index.invalidated', indexRevision: 'i' } as const;
  host.publish('event', event);
  host.publish('event', { ...event, schemaVersion: 2 } as unknown as UnifiedEvent);
  host.publish('unreadChanged', { type: 'unread.changed', revision: 3, sessions: [SESSION] });
  leave();
  host.publish('event', event);
  expect(heard).toEqual([event, { schemaVersion: 1, revision: 41, type: 'session_unread.changed', unreadRevision: 3 }]);
  expect(host.publicEvents.watermark).toBe(40);
});

test('who acts under a sign-in loses it for good with its end', async () => {
  const { host, signIn, signOut } = start();
  expect(host.captureProductionAccountContext()).toBeUndefined();
  for (const end of [() => signIn('bob'), signOut]) {
    await signIn();
    const { assertCurrent, signal } = host.captureProductionAccountContext()!.runtimeAuthorization;
    expect([assertCurrent(), signal.aborted]).toEqual([true, false]);
    await end();
    expect([assertCurrent(), signal.aborted]).toEqual([false, true]);
  }
  expect(host.captureProductionAccountContext()).toBeUndefined();
});
