import { tmpdir } from 'node:os';
import { expect, test, vi } from 'vitest';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type {
  ComposerCommand,
  NewSessionSelection,
  SubmitMessageResult,
} from '#shared-types/local-cli-chat/results.ts';
import type { PermissionMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { CapabilitiesByVendor, DraftSession, SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import { ProcessRevisionClock } from '../runtime/event-outlet.ts';
import type { StoredSessionContext } from './existing-session-context.ts';
import {
  InteractionOperations,
  type InteractionOperationsOptions,
  type LocalSessionExecution,
} from './interaction-operations.ts';
import type { RuntimeCallbacks, RuntimeLaunchRequest } from '../contract/native-runtime.ts';
import type { DraftPort, RemoteBrowser } from '../contract/ports.ts';
import { FakeAgent } from './testing/fake-agent.ts';
import type { NewChat } from './live-sessions.ts';
import { fakeRecord } from './testing/fake-record.ts';
import { FakeLease } from './testing/featured-sessions.ts';
import { liveSessions } from './testing/surroundings.ts';

const session: SessionRef = { vendorType: 'claude_code', nativeSessionId: 'session-1' };
const stored: StoredSessionContext = {
  permissionMode: 'ask',
  workingDirectory: '/work',
  sendability: { canSend: true },
};
const supplier = (supplierId: string, compatibleModelIds: string[]) => ({
  supplierId,
  displayName: supplierId,
  vendorType: 'claude_code' as const,
  compatibleModelIds,
  maximumContextWindowTokensByModel: {},
  maximumOutputTokensByModel: {},
});

type CreateExecution = InteractionOperationsOptions['createExecution'];

/** Everything that the operations stand on; without a controller of its own, one that does nothing by itself. */
function setUp(createExecution?: CreateExecution, revisionClock = new ProcessRevisionClock()) {
  const world = {
    locale: 'en-US',
    isSignedIn: true,
    remote: undefined as RemoteBrowser | undefined,
    context: stored as StoredSessionContext | undefined,
    live: undefined as ReturnType<LocalSessionExecution['getRuntime']>,
    records: [] as ReturnType<LocalSessionExecution['getRuntimes']>,
    product: undefined as SelectionChoice | undefined,
    remembered: undefined as NewSessionSelection | undefined,
    submitted: succeeded({ status: 'accepted', session, turnId: 't' }) as ResultEnvelope<SubmitMessageResult>,
    normalize: async (selection: SelectionChoice): Promise<SelectionChoice | undefined> => selection,
    stopped: Promise.resolve(),
    folder: 'trusted' as string | undefined,
    modes: [] as PermissionMode[],
    accepted: vi.fn<() => void>(),
    listCommands: vi.fn<() => Promise<ComposerCommand[]>>(async () => []),
    registerFiles: vi.fn<InteractionOperationsOptions['inputFiles']['registerInputFiles']>(async () => succeeded([])),
    prepare: vi.fn<() => Promise<ResultEnvelope<undefined>>>(async () => succeeded(undefined)),
    newChats: [] as (NewChat | string)[],
  };
  let drafts!: DraftPort;
  const execution: Partial<LocalSessionExecution> = {
    callerOf: () => ({
      check() {
        if (!world.isSignedIn) throw new Error('authentication_required');
      },
    }),
    getRuntime: () => world.live,
    getRuntimes: () => world.records,
    getRuntimeSnapshot: (wanted) => world.records.find((record) => record.session === wanted)?.snapshot,
    getInactiveExecutionSelection: () => undefined,
    setPermissionMode({ permissionMode }) {
      world.modes.push(permissionMode);
      return succeeded(undefined);
    },
    submitMessage: async () => world.submitted,
    prepareSessionRuntime: world.prepare,
    prepareNewChat: (chat) => void world.newChats.push(chat),
    leaveNewChat: async () => void world.newChats.push('left'),
    commitSessionDeletion: () => {},
    stopAll: () => world.stopped,
  };
  const claude = { temporarySession: false };
  const operations = new InteractionOperations({
    revisionClock,
    createExecution(ports) {
      drafts = ports.drafts;
      return createExecution?.(ports) ?? (execution as LocalSessionExecution);
    },
    catalog: {
      listAvailable: async ({ vendorType }) =>
        vendorType === 'codex'
          ? []
          : [supplier('own', ['a', 'b', 'small']), supplier('twice', ['a']), supplier('twice', ['a'])],
      normalizeSelection: ({ selection }) => world.normalize(selection),
      getCatalogRevision: () => 7,
      getProductDefault: async () => world.product,
      getNewSessionSelection: async () => world.remembered,
      setNewSessionSelection: async ({ vendorType, selection }) =>
        void (world.remembered = { vendorType, ...selection }),
    },
    existingSessions: { resolve: async () => world.context },
    defaultWorkingDirectory: {
      resolve: async (contextId) => `/chats/${contextId}`,
      lend: async (contextId) => `/chats/${contextId}`,
      takeBack: async (contextId) => void world.newChats.push(`${contextId} given back`),
    },
    stateOfFolder: async () => world.folder,
    getCapabilities: () => ({ claude_code: claude, codex: {} }) as CapabilitiesByVendor,
    remoteCaller: { current: () => world.remote },
    readLocale: () => world.locale,
    inputFiles: { registerInputFiles: world.registerFiles },
    composerCommands: { list: world.listCommands },
    onDraftAcceptedSelection: world.accepted,
  });
  const create = async (more = {}, directory?: string) => {
    const request = { operationId: 'o', supplierId: 'own', modelId: 'a', permissionMode: 'ask' as const, ...more };
    const result = await operations.drafts.createDraftSession(request, directory, 'ada');
    return result.ok ? result.data : result.error.code;
  };
  const snapshot = () => {
    const result = operations.getSnapshot();
    if (!result.ok) throw new Error('no snapshot');
    return result.data;
  };
  return { world, operations, drafts, create, snapshot };
}

const browser = (authorizationId: string): RemoteBrowser => ({
  accountId: 'ada',
  authEpoch: 'epoch-1',
  computerId: 'computer',
  authorizationId,
  isCurrent: () => true,
});

test('a draft needs a model that is on offer, and gets a folder', async () => {
  const { create, snapshot, world } = setUp();
  expect(await create({ composerContextId: 'chat' })).toMatchObject({
    workingDirectory: '/chats/chat',
    catalogRevision: 7,
  });
  expect(await create({}, tmpdir())).toMatchObject({ workingDirectory: tmpdir(), projectRoot: tmpdir() });
  expect(await create({}, '/does/not/exist')).toBe('working_directory_missing');
  expect(await create({ supplierId: 'twice' })).toBe('provider_unavailable');
  expect(await create({ persistenceMode: 'ephemeral' })).toBe('unsupported_capability');
  world.isSignedIn = false;
  expect(await create()).toBe('authentication_required');
  expect(snapshot()).toMatchObject({ revision: 2, drafts: [{}, {}] });
});

test('a page that loads anew hears of turns that ended with their agent, which nobody may have stored', () => {
  const { snapshot, world } = setUp();
  world.records = (['completed', 'interrupted', 'failed'] as const).map((status) => {
    const currentTurn = { turnId: status, status, itemsView: 'full' as const, items: [] };
    return fakeRecord({ snapshot: { session: { ...session, nativeSessionId: status }, currentTurn } });
  });
  expect(snapshot().runtimes.map(({ currentTurn }) => currentTurn?.turnId)).toEqual(['interrupted', 'failed']);
});

test('commands are listed for the folder that the draft will get', async () => {
  const { create, operations, world } = setUp();
  const context = { contextId: 'chat', supplierId: 'own', modelId: 'a' };
  await operations.listComposerCommands({ context });
  const { workingDirectory } = (await create({ composerContextId: 'chat' })) as DraftSession;
  await operations.listComposerCommands({ context: { ...context, workingDirectory: '/work' }, query: 'x' });
  expect(world.listCommands.mock.calls).toEqual([
    [{ context: { ...context, workingDirectory } }, '', undefined],
    [{ context: { ...context, workingDirectory: '/work', projectRoot: '/work' } }, 'x', undefined],
  ]);
});

test('the latest choice of a model counts, whichever answer comes last', async () => {
  const { create, operations, snapshot, world } = setUp();
  const { draftId } = (await create()) as DraftSession;
  const slow = Promise.withResolvers<SelectionChoice>();
  world.normalize = async (selection) => (selection.modelId === 'a' ? slow.promise : selection);
  const choose = (modelId: string) =>
    operations.changeExecutionSelection({ operationId: 'o', draftId, supplierId: 'own', modelId });
  const first = choose('a');
  expect(await choose('b')).toEqual({ ok: true, data: undefined });
  slow.resolve({ supplierId: 'own', modelId: 'a' });
  expect(await first).toEqual({ ok: true, data: undefined });
  expect(snapshot().drafts).toMatchObject([{ modelId: 'b' }]);
});

test('a draft is sent once, and becomes a session when the agent has the message', async () => {
  const { create, operations, drafts, snapshot, world } = setUp();
  const { draftId } = (await create()) as DraftSession;
  const submit = () => operations.submitMessage({ operationId: 'o', draftId, text: 'Hi', resourceIds: [] });
  const [sent, again] = await Promise.all([submit(), submit()]);
  expect([sent.ok, again]).toMatchObject([true, { error: { code: 'busy' } }]);

  const { error } = errorResult('input_acceptance_unknown');
  world.submitted = succeeded({ status: 'acceptance_unknown', session, error });
  await submit();
  expect(await submit()).toMatchObject({ error: { code: 'busy' } });

  const selection = { vendorType: 'claude_code', supplierId: 'own', modelId: 'a', catalogRevision: 7 } as const;
  await drafts.accepted({ draftId, session, text: 'Hi', resources: [], selection, persistenceMode: 'persistent' });
  expect(world.accepted).toHaveBeenCalledWith(expect.objectContaining({ draftId, session, title: 'Hi', selection }));
  expect(snapshot().drafts).toEqual([]);
});

test('a chat that begins with files alone is titled in the language of the pages', () => {
  const { drafts, world } = setUp();
  const titles = ['en-US', 'zh-CN'].map((locale) => {
    world.locale = locale;
    return drafts.titleOf(' ', [
      { resourceId: 'r', kind: 'file', name: 'a', preview: 'none', availability: 'available' },
    ]);
  });
  expect(titles).toEqual(['File', '文件']);
});

test('a paired browser works on its own drafts only', async () => {
  const { create, operations, snapshot, world } = setUp();
  const ofWindow = (await create()) as DraftSession;
  world.remote = browser('phone');
  const { draftId } = (await create()) as DraftSession;
  const prepare = async () => ({
    workingDirectory: '/project',
    project: { projectId: 'p', name: 'Project' },
    assertCurrent: () => {},
  });
  const moved = await operations.drafts.updateDraftProject(draftId, 'move', prepare);
  expect(moved).toMatchObject({ data: { projectRoot: '/project', project: { name: 'Project' } } });
  const failing = () => Promise.reject(new Error('directory_changed'));
  expect(await operations.drafts.updateDraftProject(draftId, 'fail', failing)).toMatchObject({ ok: false });
  expect(snapshot().drafts).toMatchObject([
    { draftId, workingDirectory: '/project', projectUpdate: { operationId: 'fail', state: 'failed' } },
  ]);
  const change = { draftId: ofWindow.draftId, permissionMode: 'full_access' } as const;
  expect(await operations.drafts.setDraftPermissionMode(change)).toMatchObject({
    error: { code: 'draft_not_mutable' },
  });
  world.remote = browser('tablet');
  expect(snapshot().drafts).toEqual([]);
  world.remote = undefined;
  expect(snapshot().drafts).toHaveLength(2);
});

test('a new chat that is written to gets its agent in the folder of its draft, unless the user has left it', async () => {
  const { create, operations, world } = setUp();
  const chat = { contextId: 'chat', supplierId: 'own', modelId: 'a', persistenceMode: 'persistent' } as const;
  const write = (place = {}) => operations.prepareNewChat({ operationId: 'o', ...chat, ...place });
  await write();
  await write({ workingDirectory: '/project' });
  const draft = await create({ composerContextId: 'chat' });
  expect(world.newChats).toMatchObject([
    { workingDirectory: typeof draft === 'object' && draft.workingDirectory },
    { workingDirectory: '/project', projectRoot: '/project' },
  ]);
  const written = write();
  await operations.setActiveSession({ operationId: 'o', session });
  await written;
  expect(world.newChats.slice(2)).toEqual(['left', 'chat given back']);
});

test('a session that is written to gets its agent, and the mode of the account unless it has one of its own', async () => {
  const { operations, snapshot, world } = setUp();
  const show = (shown?: SessionRef) =>
    operations.setActiveSession({ operationId: 'o', ...(shown && { session: shown }), writing: true });
  await operations.setActiveSession({ operationId: 'o', session });
  world.folder = undefined;
  await show(session);
  expect(world.prepare).not.toHaveBeenCalled();
  world.folder = 'trusted';
  await show(session);
  expect(world.prepare).toHaveBeenCalledTimes(1);
  world.live = { ...fakeRecord(), accountModeAtStart: 'ask' };
  await show(session);
  world.context = { ...stored, permissionMode: 'full_access', sendability: { canSend: false } };
  await show(session);
  world.live = fakeRecord({ snapshot: { permissionMode: 'full_access' } });
  await show(session);
  expect(world.modes).toEqual(['ask', 'ask', 'ask', 'full_access']);
  expect(world.prepare).toHaveBeenCalledTimes(2);

  world.live = world.context = undefined;
  expect(await show({ ...session, nativeSessionId: 'unknown' })).toMatchObject({
    error: { code: 'native_session_missing' },
  });
  expect(snapshot().activeSession).toEqual(session);
  operations.commitSessionDeletion(session);
  expect(snapshot()).not.toHaveProperty('activeSession');
});

test('files are for the session that they name, whatever is on screen by then', async () => {
  const { operations, world } = setUp();
  await operations.setActiveSession({ operationId: 'o', session });
  const other = { ...session, nativeSessionId: 'session-2' };
  await operations.registerInputFiles({ operationId: 'o', files: [] }, 1);
  await operations.registerInputFiles({ operationId: 'o', session: other, files: [] }, 1);
  expect(world.registerFiles.mock.calls.map(([, , target]) => target)).toEqual([session, other]);
});

test('the agent of a session that is written to goes on starting when the request has been answered', async () => {
  const launch = Promise.withResolvers<void>();
  const live = liveSessions({ onNativeSessionResolved: () => launch.promise });
  const { operations } = setUp(() => live.controller);
  const lease = new FakeLease();
  await operations.setActiveSession({ operationId: 'o', session, writing: true }, lease);
  lease.isCurrent = false;
  launch.resolve();
  await vi.waitFor(() => expect(live.controller.getRuntime(session)?.runtime).toBeDefined());
});

test('a choice that is gone is named, and nothing takes its place by itself', async () => {
  const { operations, world } = setUp();
  const resolved = async () => {
    const result = await operations.resolveExecutionSelection({ session });
    return result.ok && [result.data.status, result.data.selection?.modelId];
  };
  world.product = { supplierId: 'own', modelId: 'a' };
  expect(await resolved()).toEqual(['unavailable', undefined]);
  world.context = { ...stored, supplierId: 'own', modelId: 'b' };
  expect(await resolved()).toEqual(['resolved', 'b']);
  const gone = { vendorType: 'claude_code', supplierId: 'gone', modelId: 'a', catalogRevision: 1 } as const;
  world.live = fakeRecord({ snapshot: { selection: gone } });
  expect(await resolved()).toEqual(['unavailable', 'a']);

  world.remembered = { vendorType: 'claude_code', supplierId: 'gone', modelId: 'a' };
  const options = await operations.listExecutionSelectionOptions();
  expect(options).toMatchObject({ data: { productDefaults: { claude_code: world.product } } });
  expect(options).not.toHaveProperty('data.newSessionSelection');
});

test('a slow end of one sign-in leaves the next one alone', async () => {
  const { create, operations, snapshot, world } = setUp();
  await create();
  const slow = Promise.withResolvers<void>();
  world.stopped = slow.promise;
  const stopping = operations.stopAll();
  expect(snapshot().drafts).toEqual([]);
  await create();
  await operations.setActiveSession({ operationId: 'o', session });
  slow.resolve();
  await stopping;
  expect(snapshot()).toMatchObject({ activeSession: session, drafts: [{}] });
});

test('a draft becomes a session whose agent can ask, until the sign-in ends', async () => {
  const revisionClock = new ProcessRevisionClock();
  let agent!: FakeAgent;
  let callbacks!: RuntimeCallbacks;
  const start = async (request: RuntimeLaunchRequest, given: RuntimeCallbacks) => {
    callbacks = given;
    return (agent = new FakeAgent(request, given));
  };
  const live = (ports: Parameters<CreateExecution>[0]) =>
    liveSessions({ ...ports, revisionClock, runtimeFactory: { start } }).controller;
  const { create, operations, snapshot, world } = setUp(live, revisionClock);
  const { draftId } = (await create({ modelId: 'small' })) as DraftSession;
  const sent = await operations.submitMessage({ operationId: 'o', draftId, text: 'Hi', resourceIds: [] });
  expect(sent).toMatchObject({ ok: true, data: { status: 'accepted', session: agent.session } });
  expect(world.accepted).toHaveBeenCalledOnce();
  expect(snapshot()).toMatchObject({
    drafts: [],
    runtimes: [{ currentTurn: { status: 'running', items: [{ parts: [{ text: 'Hi' }] }] } }],
  });

  const respond = vi.fn<() => Promise<void>>(async () => {});
  const expire = vi.fn<() => void>();
  const request = { interactionId: '', kind: 'confirmation', title: 'Go on?', prompt: 'Go on?' } as const;
  const prompt = { runtimeInstanceId: agent.runtimeInstanceId, request, respond, expire };
  const [first] = await Promise.all(
    ['1', '2'].map((nativeRequestId) => callbacks.onInteraction({ ...prompt, nativeRequestId })),
  );
  const answer = { kind: 'confirmation', confirmed: true } as const;
  await operations.interactions.respond(agent.session, first!.interactionId, answer);
  expect(respond).toHaveBeenCalledWith(answer);
  expect(snapshot().runtimes).toMatchObject([{ presentationState: 'waiting_interaction', interactions: [{}] }]);

  await operations.stopAll();
  expect([agent.alive, expire.mock.calls.length, snapshot().runtimes]).toEqual([false, 1, []]);
});
