import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { RemoteOperation } from '#shared-types/local-cli-chat/remote-operations.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { AccountBinding } from '../authentication/index.ts';
import type { SessionIndexEntry } from '../history/index.ts';
import { SessionIndex } from '../history/session-index.ts';
import type { LocalCliChatOperations } from '../LocalCliChatHost.ts';
import { ProjectCoordinator } from '../projects/index.ts';
import { createProjectStore } from '../projects/project-store.ts';
import { RemoteDirectorySelector, type RemoteDirectoryPage } from './directory-selector.ts';
import { type RemoteExecutionContext, RemoteWorkspace, type RemoteWorkspaceOptions } from './index.ts';
import { OperationReceipts } from './operation-receipts.ts';

const claude = { vendorType: 'claude_code', nativeSessionId: 'c' } as const;
const codex = { vendorType: 'codex', nativeSessionId: 'x' } as const;

/** A computer with one session of each agent, in "work/app" and "work/old", and a browser that is paired with it. */
async function pair(
  operations: Partial<Record<keyof LocalCliChatOperations, unknown>> = {},
  more: Partial<RemoteWorkspaceOptions> = {},
) {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'remote-')));
  onTestFinished(() => rm(folder, { recursive: true }));
  const root = join(folder, 'work');
  const make = (...names: string[]) => Promise.all(names.map((name) => mkdir(join(root, name), { recursive: true })));
  await make('app', 'old');
  const readerOf = (session: { vendorType: VendorType; nativeSessionId: string }, name: string) => {
    const place = { workingDirectory: join(root, name), normalizedWorkingDirectory: join(root, name) };
    const entry = { session, ...place, title: name, titleSource: 'native', archived: false, updatedAtMs: 5 };
    const entries = [entry as SessionIndexEntry];
    return { readIndex: async () => ({ vendorType: session.vendorType, status: 'available', entries }) as const };
  };
  const index = new SessionIndex({
    readers: [readerOf(claude, 'app'), readerOf(codex, 'old')],
    homeDirectory: '/none',
  });
  const store = createProjectStore(folder);
  const projects = new ProjectCoordinator({ store, sessionIndex: index });
  const options = {
    operations: operations as LocalCliChatOperations,
    projects,
    index,
    directories: new RemoteDirectorySelector(async () => [root]),
    drafts: { assertRemoteDraftOwner() {}, setProjectMetadata() {} } as unknown as RemoteWorkspaceOptions['drafts'],
    onProjectsChanged: vi.fn(),
    readUnread: async () => ({ revision: 3, sessions: [claude, codex] }),
    getModelCatalog: async () => ({ schemaVersion: 1 as const, catalogRevision: 1, suppliers: [] }),
    modelsArrived: async () => {},
    getSubscriptionAvailability: async () => undefined,
    ...more,
  };
  const workspace = new RemoteWorkspace(options);
  const binding = new AccountBinding(() => true);
  binding.bind({ accountId: 'ada', authEpoch: 'e1', windowId: 1 });
  const access = { lasts: true };
  const connect = (connectionGeneration: string): RemoteExecutionContext => ({
    principal: {
      computerId: 'pc',
      authorizationId: 'b',
      authorizationGeneration: '1',
      routeGeneration: '1',
      connectionGeneration,
    },
    accountContext: binding.capture()!,
    remoteAdmissionLease: { assertCurrent: () => access.lasts },
  });
  const context = connect('1');
  /** The data, or the code of the refusal. */
  async function ask<Data = Record<string, unknown>>(
    operation: string,
    input: object = {},
    as = context,
  ): Promise<Data> {
    const answer = await workspace.dispatchAuthorizedOperation(operation as RemoteOperation, input, as);
    return (answer.ok ? answer.data : answer.error.code) as Data;
  }
  const browse = (directoryId?: string, paging: object = {}) =>
    ask<RemoteDirectoryPage>('listProjectDirectories', { pageSize: 100, directoryId, ...paging });
  async function idOf(...names: string[]): Promise<string> {
    let { directoryId } = (await browse()).items[0]!;
    for (const name of names) ({ directoryId } = (await browse(directoryId)).items.find((item) => item.name === name)!);
    return directoryId;
  }
  return { ...options, root, make, store, projects, workspace, binding, access, context, connect, ask, browse, idOf };
}

const namesIn = ({ items }: { items: { name: string }[] }): string[] => items.map(({ name }) => name);

describe('the folders of the computer', () => {
  test('are shown by their names only, and under the same ids again', async () => {
    const { root, make, browse, idOf, ask, connect, workspace, context } = await pair();
    await make('Zoo/inner', 'bad\nname');
    await writeFile(join(root, 'file'), '');
    await symlink(join(root, 'Zoo'), join(root, 'link'));
    await symlink(join(root, 'file'), join(root, 'link to a file'));
    const top = await idOf();
    const [first, again] = [await browse(top), await browse(top)];
    expect(namesIn(first)).toEqual(['app', 'link', 'old', 'Zoo']);
    expect([again.items, again.listingRevision === first.listingRevision]).toEqual([first.items, false]);
    const inner = await browse(await idOf('link', 'inner'));
    expect(inner).toMatchObject({ items: [], hasMore: false, parentId: await idOf('link') });
    expect(namesIn({ items: inner.breadcrumbs })).toEqual(['work', 'link', 'inner']);
    expect(JSON.stringify([first, inner])).not.toContain(root);

    const { nextCursor } = await browse(top, { pageSize: 1 });
    for (const refused of [
      await browse(await idOf('app'), { cursor: nextCursor }),
      await browse(top, { cursor: `${first.listingRevision}:abc` }),
      await ask('listProjectDirectories', { pageSize: 1, directoryId: top }, connect('2')),
    ]) {
      expect(refused).toBe('directory_selection_expired');
    }
    workspace.releaseRemoteContext(context);
    expect(await browse(top)).toBe('directory_selection_expired');
  });

  test('can be walked where there are thousands', async () => {
    const { make, browse, idOf } = await pair();
    await make(...Array.from({ length: 3000 }, (_, n) => `app/${String(n).padStart(4, '0')}`));
    const app = await idOf('app');
    let page = await browse(app);
    expect(await browse(page.items[0]!.directoryId)).toMatchObject({ directory: { name: '0000' } });
    while (page.hasMore) page = await browse(app, { cursor: page.nextCursor });
    expect(page.items.at(-1)?.name).toBe('2999');
    expect(namesIn(await browse(page.parentId))).toEqual(['app', 'old']);
  });

  test('are not taken for others when a link on the way leads elsewhere', async () => {
    const { root, make, browse, idOf, ask, store } = await pair();
    await make('app/src', 'old/src');
    await symlink(join(root, 'app'), join(root, 'link'));
    const [directoryId, old] = [await idOf('link', 'src'), await idOf('old')];
    await rm(join(root, 'link'));
    await symlink(join(root, 'old'), join(root, 'link'));
    expect(await ask('createProject', { operationId: '1', name: 'A', directoryId })).toBe('directory_changed');
    expect((await store.read('ada')).projects).toEqual([]);
    await rm(join(root, 'old'), { recursive: true });
    expect(await browse(old)).toBe('directory_missing');
  });
});

describe('projects', () => {
  test('are made, found, renamed and hidden; what only Codex has worked in is none', async () => {
    const { make, ask, idOf, onProjectsChanged } = await pair();
    const list = (input = {}) =>
      ask<{ items: { name: string }[]; nextCursor?: string }>('listProjects', { pageSize: 9, ...input });
    expect(await list()).toMatchObject({
      items: [{ name: 'app', directoryName: 'app', directoryExists: true, count: 1 }],
    });
    await make('new');
    const create = async (operationId: string) =>
      ask<{ project: { projectId: string } }>('createProject', {
        operationId,
        name: 'été Plans',
        directoryId: await idOf('new'),
      });
    const { projectId } = (await create('1')).project;
    expect(await create('2')).toEqual({ status: 'project_root_conflict', existingProjectName: 'été Plans' });
    expect(namesIn(await list({ query: '  E\u0301TÉ ' }))).toEqual(['été Plans']);

    const { nextCursor: cursor } = await list({ pageSize: 1 });
    expect(namesIn(await list({ cursor }))).toEqual(['app']);
    expect(await ask('updateProject', { operationId: '3', projectId, name: 'Plans' })).toMatchObject({
      project: { name: 'Plans' },
    });
    for (const stale of [{ cursor }, { cursor: 'x' }, { catalogRevision: 0 }, { indexRevision: 'x' }]) {
      expect(await list(stale)).toBe('history_changed');
    }
    await ask('updateProject', { operationId: '4', projectId, hidden: true });
    expect(namesIn(await list())).toEqual(['app']);
    expect(await ask('updateProject', { operationId: '5', projectId, name: 'B' })).toBe('project_not_found');
    expect(await ask('createDraftSession', { operationId: '6', projectId })).toBe('project_not_found');
    expect(onProjectsChanged).toHaveBeenCalledTimes(3);
  });

  test('stay as they are when the access ends right before the change is stored', async () => {
    const { ask, idOf, store, access } = await pair();
    const directoryId = await idOf('old');
    const update = store.update.bind(store);
    vi.spyOn(store, 'update').mockImplementation((...change) => ((access.lasts = false), update(...change)));
    expect(await ask('createProject', { operationId: '1', name: 'A', directoryId })).toBe(
      'remote_authorization_revoked',
    );
    expect((await store.read('ada')).projects).toEqual([]);
  });

  test('give a draft its folder', async () => {
    const createDraftSession = vi.fn(() => succeeded({ draftId: 'd' }));
    const { root, ask, projects } = await pair({ createDraftSession });
    const projectId = (await projects.list('ada', 'claude_code')).projects[0]!.id;
    const input = { operationId: '1', permissionMode: 'ask' };
    expect(await ask('createDraftSession', { ...input, projectId })).toEqual({
      draftId: 'd',
      project: { projectId, name: 'app' },
    });
    expect(createDraftSession).toHaveBeenCalledWith(
      { ...input, persistenceMode: 'persistent', workingDirectory: join(root, 'app') },
      expect.objectContaining({
        accountId: 'ada',
        remoteOwner: { kind: 'remote', computerId: 'pc', authorizationId: 'b' },
      }),
    );
    await rm(join(root, 'app'), { recursive: true });
    expect(await ask('createDraftSession', { ...input, projectId })).toBe('working_directory_missing');
  });
});

describe('sessions', () => {
  const runtimes = [claude, codex, { ...claude, nativeSessionId: 'temporary' }].map((session) => ({
    session,
    runtimeInstanceId: 'r',
  }));
  const getSnapshot = () => succeeded({ runtimes });

  test('are those of Claude Code that the account has, with their projects', async () => {
    const deleteSession = vi.fn();
    const { ask } = await pair({ getSnapshot, deleteSession });
    const own = [{ session: claude, project: { name: 'app' } }];
    expect(await ask('getSnapshot')).toMatchObject({ runtimes: own, unread: { revision: 3, sessions: [claude] } });
    expect(await ask('listSessions', { scope: 'all_recent', pageSize: 9 })).toMatchObject({ items: own });
    expect(await ask('listSessions', { scope: 'all_recent', pageSize: 9, cursor: 'x' })).toBe('history_changed');
    for (const { session } of runtimes.slice(1)) {
      expect(await ask('deleteSession', { operationId: session.nativeSessionId, session })).toBe('session_not_visible');
    }
    expect(deleteSession).not.toHaveBeenCalled();
  });

  test('lose a turn only in the process that the browser has seen', async () => {
    const cancelTurn = vi.fn((_input: object) => succeeded(undefined));
    const { ask } = await pair({ getSnapshot, cancelTurn });
    const turn = { operationId: '1', session: claude, turnId: 't' };
    expect(await ask('cancelTurn', { ...turn, runtimeInstanceId: 'before its sleep' })).toBe('runtime_not_found');
    await ask('cancelTurn', { ...turn, runtimeInstanceId: 'r' });
    expect(cancelTurn.mock.calls.map(([input]) => input)).toEqual([turn]);
  });

  test('are renamed once, however often the request comes', async () => {
    const renaming = Promise.withResolvers<ResultEnvelope<undefined>>();
    const renameSession = vi.fn(() => renaming.promise);
    const { ask } = await pair({ renameSession });
    const rename = (name: string) => ask('renameSession', { operationId: '1', session: claude, name });
    const both = Promise.all([rename('A'), rename('A')]);
    expect(await rename('B')).toBe('invalid_request');
    renaming.resolve(errorResult('session_busy'));
    expect([...(await both), await rename('A')]).toEqual(['session_busy', 'session_busy', 'session_busy']);
    expect(renameSession).toHaveBeenCalledOnce();
  });
});

test('an option whose value the browser must not read is chosen by its name', async () => {
  const options = ['/home/ann/a.txt', 'No'].map((value) => ({ value, label: value }));
  const questions = [{ questionId: 'q1', prompt: 'Which?', secret: false, options }];
  const interactions = [{ interactionId: 'i', kind: 'question', prompt: 'Which?', questions }];
  const respondToInteractionRequest = vi.fn(() => succeeded(undefined));
  const getSnapshot = () => succeeded({ runtimes: [{ session: claude, interactions }] });
  const { ask } = await pair({ getSnapshot, respondToInteractionRequest });
  const answers = [{ questionId: 'q1', values: ['option-1', 'No', 'My own'] }];
  await ask('respondToInteractionRequest', {
    session: claude,
    interactionId: 'i',
    response: { kind: 'question', answers },
  });
  expect(respondToInteractionRequest).toHaveBeenCalledWith(
    expect.objectContaining({
      response: { kind: 'question', answers: [{ questionId: 'q1', values: ['/home/ann/a.txt', 'No', 'My own'] }] },
    }),
    expect.anything(),
  );
});

test('a browser gets nothing beyond its operations, its access and its sign-in', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { ask, access, binding } = await pair({
    listSessionGroups: () => ((access.lasts = false), succeeded({ items: [] })),
    listMessages: () => Promise.reject(new Error('EIO: /home/ada/secret')),
    forkSession: () => errorResult('invalid_request', 'fork_boundary_missing'),
  });
  for (const name of ['setSessionPinned', 'constructor']) expect(await ask(name)).toBe('type_denied');
  expect(await ask('submitMessage')).toBe('unsupported_capability');
  expect(await ask('listMessages', { session: claude })).toBe('request_failed');
  expect(await ask('forkSession', { session: claude })).toBe('fork_boundary_missing');
  expect(await ask('listSessionGroups')).toBe('authentication_required');
  access.lasts = true;
  binding.bind({ accountId: 'ada', authEpoch: 'e2', windowId: 1 });
  expect(await ask('getWorkspaceCapabilities')).toBe('authentication_required');
});

test('suppliers come with the models that Claude Code can use, and the plan with its state', async () => {
  const model = (modelId: string) => ({
    modelId,
    displayName: modelId,
    reasoningEfforts: [],
    modelGroup: '',
    maximumOutputTokens: 9,
    iconUrl: 'x',
  });
  const summary = (supplierId: string, vendorType = 'claude_code') => ({
    supplierId,
    displayName: supplierId,
    vendorType,
    compatibleModelIds: ['a'],
  });
  const known = [
    { supplierId: 'plan', supplierKind: 'official', models: [model('a'), model('b')] },
    { supplierId: 'own', supplierKind: 'custom', baseUrl: 'https://private', models: [] },
  ];
  const { ask } = await pair(
    {
      listExecutionSelectionOptions: () =>
        succeeded({
          suppliers: [summary('plan'), summary('own'), summary('other', 'codex')],
          productDefaults: { codex: {} },
          newSessionSelection: { vendorType: 'codex' },
        }),
    },
    {
      getModelCatalog: async () => ({ schemaVersion: 1, catalogRevision: 7, suppliers: known as never }),
      getSubscriptionAvailability: async () => false,
    },
  );
  const models = [{ modelId: 'a', displayName: 'a', reasoningEfforts: [], maximumOutputTokens: 9 }];
  expect(await ask('listExecutionSelectionOptions')).toEqual({
    catalogRevision: 7,
    productDefaults: {},
    suppliers: [
      { ...summary('plan'), supplierKind: 'official', available: false, models },
      { ...summary('own'), supplierKind: 'custom', models: [] },
    ],
  });
});

test('receipts make room for new ones, but never by forgetting work that still runs', async () => {
  const receipts = new OperationReceipts<void>();
  const first = Promise.withResolvers<void>();
  const never = () => new Promise<void>(() => {});
  const ending = receipts.run('0', '0', '', () => first.promise);
  for (let n = 1; n < 32; n++) void receipts.run(`${n}`, '0', '', never);
  for (let n = 1; n < 128; n++) void receipts.run('1', `${n}`, '', never);
  expect(() => receipts.run('32', '0', '', never)).toThrow('busy');
  expect(() => receipts.run('1', '128', '', never)).toThrow('busy');
  first.resolve();
  await ending;
  await expect(receipts.run('32', '0', '', async () => {})).resolves.toBeUndefined();
});
