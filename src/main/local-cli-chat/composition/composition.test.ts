import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { FakeShell } from '#desktop/fake-shell.ts';
import type { ShellOptions } from '#desktop/index.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import type { ArgumentsOf, ResultOf } from '#shared-types/catalogue.ts';
import { type connectorChannels, type modelCatalogChannels } from '#shared-types/extension-channels.ts';
import type { FailedResult } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { isSameSession, type PersistenceMode, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { decodeAnswer, encodeMessage } from '#shared-types/wire.ts';
import type { Desktop } from '../../desktop.ts';
import { ApplicationExit } from '../../exit/index.ts';
import { SecretBox } from '../../kit/secret-box.ts';
import { PageChannels } from '../../page-channels.ts';
import { fullCliCapabilities, ManagedCliRegistry } from '../../provisioning/managed-cli-registry.ts';
import { MainWindow } from '../../window/index.ts';
import { ConnectorRuntimeReconciler } from '../connectors/connector-runtime-reconciler.ts';
import { CredentialChangeCoordinator } from '../credential-resolution/subscription-credential-change.ts';
import { SubscriptionCredentialProvider } from '../credential-resolution/subscription-credential-provider.ts';
import { noopLocalCliDiagnostics } from '../diagnostics/index.ts';
import { CodexThreadReader } from '../history/codex/codex-thread-reader.ts';
import { SessionIndex } from '../history/session-index.ts';
import { TemporarySessionRegistry } from '../history/temporary-session-registry.ts';
import { ComposerCommandDiscovery } from '../interaction/commands/composer-command-discovery.ts';
import { InteractionOperations } from '../interaction/interaction-operations.ts';
import { PermissionPreferencesStorage } from '../interaction/preferences/permission-preferences-storage.ts';
import { SessionMcpPreferences } from '../interaction/preferences/session-mcp-preferences.ts';
import { PluginCatalogClient } from '../local-plugins/plugin-catalog-client.ts';
import { ModelCatalogCoordinator } from '../model-catalog/index.ts';
import { SessionNotifications } from '../notifications/index.ts';
import { LocalResourceRegistry } from '../resources/index.ts';
import { WorkingDirectoryTree } from '../resources/working-directory-tree.ts';
import { LocalModelBridgeProcessManager } from '../runtime/local-model-bridge-process-manager.ts';
import { LocalSkillManagementService } from '../skills/skill-service.ts';
import { composeLocalChat } from './index.ts';

interface Families {
  localCliChat: LocalCliChatChannels;
  modelSettings: typeof modelCatalogChannels;
  connectors: typeof connectorChannels;
}
type Data<Result> = Exclude<Result, FailedResult> extends { data?: infer Value } ? Value : never;

function dataOf<T>(answer: T | string): T {
  if (typeof answer === 'string') throw new Error(answer);
  return answer;
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

let operations = 0;
const operationId = () => `operation-${++operations}`;

/** The whole chat behind a page, with an agent that plays what it is told. */
async function startChat() {
  const home = await mkdtemp(join(tmpdir(), 'chat-'));
  vi.stubEnv('HOME', home);
  const service = await startOnlineService({ secure: false });
  const services = new FakeDesktop();
  services.documentsFolder = join(home, 'documents');

  const registry = new ManagedCliRegistry({ capabilitiesForVendor: () => fullCliCapabilities });
  registry.register('claude_code', await installFakeClaude(join(home, 'bin')), '2.1.277');

  const channels = new PageChannels();
  const pagesOrigin = 'https://pages.invalid';
  const shell = new FakeShell({
    origin: pagesOrigin,
    onRequest: channels.answer,
  } as Partial<ShellOptions> as ShellOptions);
  const mainWindow = new MainWindow({ shell, diagnostics: noopLocalCliDiagnostics, onClosed: () => {} });
  const exit = new ApplicationExit();
  const upgrades = { cancelAndReset: vi.fn(async () => {}) };
  const provisioning = { registry: registry.asReader(), runtime: { binDirectory: join(home, 'node') }, upgrades };
  await composeLocalChat({
    pagesOrigin,
    channels,
    mainWindow,
    services,
    secrets: new SecretBox(services.secrets),
    folders: {
      home,
      product: join(home, 'product'),
      userData: join(home, 'data'),
      codexHome: join(home, 'codex'),
      resources: join(home, 'resources'),
    },
    onlineService: {
      origin: service.origin,
      apiBase: `${service.origin}/api/app`,
      fetch,
      certificateAuthority: undefined,
    },
    provisioning: provisioning as unknown as Desktop['provisioning'],
    exit,
    askBeforeQuitWhile: () => {},
    diagnostics: noopLocalCliDiagnostics,
    serveResources: () => {},
    signedIn: () => {},
    signedOut: async () => {},
  });
  await mainWindow.open();
  onTestFinished(async () => {
    await exit.force();
    await service.stop();
    await rm(home, { recursive: true, force: true });
  });

  const [window] = shell.windows;
  async function ask<Family extends keyof Families, Name extends keyof Families[Family] & string>(
    family: Family,
    name: Name,
    ...input: ArgumentsOf<Families[Family][Name]>
  ): Promise<Data<ResultOf<Families[Family][Name]>> | string> {
    const text = await window!.request(encodeMessage({ channel: `${family}.${name}`, values: input }));
    const answer = decodeAnswer(text) as { ok: true; data: never } | FailedResult;
    return answer.ok ? answer.data : answer.error.code!;
  }
  return { ask, home, service, services, upgrades, window: window! };
}
type Chat = Awaited<ReturnType<typeof startChat>>;

const WHOLE = { pageSize: 50 } as const;

async function signIn({ ask, service }: Chat, accountId: string): Promise<void> {
  const { access_token: accessToken } = service.signIn(`${accountId}@example.com`);
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
  const state = { state: 'authenticated', accountId, expiresAt, accessToken } as const;
  await ask('localCliChat', 'initializeAuthenticationState', state);
}

async function ownProvider({ ask }: Chat): Promise<string> {
  const models = [{ modelId: 'm', displayName: 'M' }];
  const protocol = { protocolSelection: 'anthropic_messages' } as const;
  const provider = { name: operationId(), baseUrl: 'http://127.0.0.1:9', apiKey: 'key', models, ...protocol };
  const catalog = dataOf(await ask('modelSettings', 'createProvider', provider));
  return catalog.suppliers[0]!.supplierId;
}

/** A new chat whose first turn has ended. */
async function talk(chat: Chat, text: string, persistenceMode: PersistenceMode = 'persistent'): Promise<SessionRef> {
  const { ask } = chat;
  const model = { supplierId: await ownProvider(chat), modelId: 'm', permissionMode: 'ask' } as const;
  const wanted = { operationId: operationId(), ...model, persistenceMode };
  const { draftId } = dataOf(await ask('localCliChat', 'createDraftSession', wanted));
  const message = { operationId: operationId(), draftId, text, resourceIds: [] };
  const session = dataOf(await ask('localCliChat', 'submitMessage', message)).session!;
  await vi.waitFor(async () => {
    const { runtimes } = dataOf(await ask('localCliChat', 'getSnapshot'));
    expect(runtimes.find((runtime) => isSameSession(runtime.session, session))?.presentationState).toBe('completed');
  });
  return session;
}

const titles = async ({ ask }: Chat): Promise<string[]> =>
  dataOf(await ask('localCliChat', 'listSessions', { scope: 'recent', ...WHOLE })).items.map(({ title }) => title);

test('a session belongs to the account that began it', async () => {
  const chat = await startChat();
  const { ask } = chat;
  await signIn(chat, 'ada');
  const session = await talk(chat, 'say: hello');
  expect(await titles(chat)).toEqual(['say: hello']);

  await signIn(chat, 'bob');
  expect(await titles(chat)).toEqual([]);
  expect(dataOf(await ask('localCliChat', 'getSnapshot')).runtimes).toEqual([]);
  expect(await ask('localCliChat', 'listMessages', { session, itemsView: 'full' })).toBe('native_session_missing');
  const all = { operationId: operationId(), session, permissionMode: 'full_access' } as const;
  expect(await ask('localCliChat', 'setPermissionMode', all)).toBe('native_session_missing');
  expect(await ask('localCliChat', 'getPermissionPreferences')).toEqual({ defaultPermissionMode: 'ask' });

  await signIn(chat, 'ada');
  const { turns } = dataOf(await ask('localCliChat', 'listMessages', { session, itemsView: 'full' }));
  expect(turns).toHaveLength(1);
});

test('a temporary session leaves nothing, allows nothing that only stored ones have, and ends once', async () => {
  const chat = await startChat();
  const { ask, home, services, window } = chat;
  await signIn(chat, 'ada');
  window.setFocus(false);
  const stored = await talk(chat, 'say: stored');
  const session = await talk(chat, 'say: secret', 'ephemeral');
  const asked = { session, itemsView: 'full' } as const;
  expect(dataOf(await ask('localCliChat', 'listMessages', asked)).turns).toHaveLength(1);
  const about = (one: SessionRef) => ({ operationId: operationId(), session: one });
  const changes = () =>
    Promise.all([
      ask('localCliChat', 'renameSession', { ...about(session), name: 'Name' }),
      ask('localCliChat', 'archiveSession', about(session)),
      ask('localCliChat', 'deleteSession', about(session)),
      ask('localCliChat', 'setSessionPinned', { ...about(session), pinned: true }),
    ]);
  expect(await changes()).toEqual(Array(4).fill('invalid_request'));

  const end = (one: SessionRef) => ask('localCliChat', 'endTemporarySession', about(one));
  expect([...(await Promise.all([end(session), end(session)])), await end(session), await end(stored)]).toEqual([
    ...Array<object>(3).fill({ status: 'ended' }),
    'invalid_request',
  ]);
  expect(await changes()).toEqual(Array(4).fill('invalid_request'));
  expect(await ask('localCliChat', 'listMessages', asked)).toBe('native_session_missing');
  expect(await titles(chat)).toEqual(['say: stored']);
  expect(services.shownNotices.map(({ text }) => text.title)).toEqual(['say: stored']);
  const files = await readdir(join(home, 'data'), { recursive: true, withFileTypes: true });
  for (const file of files.filter(({ name }) => name.endsWith('.json'))) {
    expect(await readFile(join(file.parentPath, file.name), 'utf8')).not.toContain(session.nativeSessionId);
  }
});

test('an incognito chat ends that nobody has opened since its page was loaded anew amid the first message', async () => {
  const chat = await startChat();
  const { ask, window } = chat;
  await signIn(chat, 'ada');
  const model = { supplierId: await ownProvider(chat), modelId: 'm', permissionMode: 'ask' } as const;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const wanted = { operationId: operationId(), ...model, persistenceMode: 'ephemeral' } as const;
  const { draftId } = dataOf(await ask('localCliChat', 'createDraftSession', wanted));
  const message = { operationId: operationId(), draftId, text: 'say: psst', resourceIds: [] };
  const sent = ask('localCliChat', 'submitMessage', message);
  await window.reload();
  await signIn(chat, 'ada');
  await sent;
  const { session } = dataOf(await ask('localCliChat', 'getSnapshot')).runtimes[0]!;
  const read = () => ask('localCliChat', 'listMessages', { session, itemsView: 'full' });
  expect(dataOf(await read()).turns).toHaveLength(1);
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(async () => expect(await read()).toBe('native_session_missing'));
});

test('a chat without a project goes on when its empty folder was tidied away, and leaves none behind', async () => {
  const chat = await startChat();
  const { ask, services } = chat;
  const folders = () => readdir(join(services.documentsFolder, 'Varlune'));
  await signIn(chat, 'ada');
  const session = await talk(chat, 'say: hello');
  await signIn(chat, 'bob');
  await rm(services.documentsFolder, { recursive: true });
  await signIn(chat, 'ada');
  const message = { operationId: operationId(), session, text: 'say: again', resourceIds: [] };
  dataOf(await ask('localCliChat', 'submitMessage', message));
  await vi.waitFor(async () => {
    const { turns } = dataOf(await ask('localCliChat', 'listMessages', { session, itemsView: 'full' }));
    expect(turns).toHaveLength(2);
  });
  expect(await folders()).toHaveLength(1);
  dataOf(await ask('localCliChat', 'deleteSession', { operationId: operationId(), session }));
  expect(await folders()).toEqual([]);
});

test('a session that could not be written down is listed, and kept as soon as that is possible', async () => {
  const chat = await startChat();
  const { ask, home } = chat;
  const folder = join(home, 'data/local-cli/session-ownership');
  await signIn(chat, 'ada');
  await mkdir(dirname(folder), { recursive: true });
  await writeFile(folder, 'no folder can be made here');
  const session = await talk(chat, 'say: hello');
  expect(await titles(chat)).toEqual(['say: hello']);
  const asked = { session, itemsView: 'full' } as const;
  expect(dataOf(await ask('localCliChat', 'listMessages', asked)).turns).toHaveLength(1);

  await rm(folder);
  await vi.waitFor(async () =>
    expect(await readFile(join(folder, (await readdir(folder))[0]!), 'utf8')).toContain(session.nativeSessionId),
  );
});

test('what an account has switched on reaches its agents after the next sign-in too', async () => {
  const chat = await startChat();
  const { ask } = chat;
  await signIn(chat, 'ada');
  const server = { name: 'notes', transport: 'stdio', command: 'notes' } as const;
  const { customs } = dataOf(await ask('connectors', 'importCustom', { servers: [server] }));
  await ask('connectors', 'setCustomEnabled', { id: customs[0]!.id, enabled: true });

  const serversOf = async (session: SessionRef) => {
    const asked = { session, section: 'mcp' } as const;
    const { mcp } = dataOf(await ask('localCliChat', 'getSessionCapabilitySection', asked));
    return mcp?.entries.map(({ displayName }) => displayName);
  };
  await signIn(chat, 'bob');
  expect(await serversOf(await talk(chat, 'say: hello'))).toEqual([]);
  await signIn(chat, 'ada');
  const session = await talk(chat, 'say: hello');
  await vi.waitFor(async () => expect(await serversOf(session)).toEqual(['notes']));
});

test('a notice that was followed waits for the next sign-in of its account, and leads no other anywhere', async () => {
  const chat = await startChat();
  const { ask, services, window } = chat;
  await signIn(chat, 'ada');
  window.setFocus(false);
  const session = await talk(chat, 'say: hello');
  const notice = await vi.waitFor(() => {
    expect(services.shownNotices).toHaveLength(1);
    return services.shownNotices[0]!;
  });
  notice.emit('click');
  await vi.waitFor(() => expect(window.pushes.join()).toContain('navigationTarget'));
  await window.reload();
  await signIn(chat, 'ada');
  expect(await ask('localCliChat', 'leasePendingNavigationTarget')).toMatchObject({ target: { session } });
  await signIn(chat, 'bob');
  expect(await ask('localCliChat', 'leasePendingNavigationTarget')).toBeUndefined();
});

test('the next account has no file of the last one', async () => {
  const chat = await startChat();
  const { ask, home } = chat;
  await signIn(chat, 'ada');
  const model = { supplierId: await ownProvider(chat), modelId: 'm', permissionMode: 'ask' } as const;
  const wanted = { operationId: operationId(), ...model, persistenceMode: 'persistent' } as const;
  const { draftId } = dataOf(await ask('localCliChat', 'createDraftSession', wanted));
  const content = { source: 'bytes', bytes: Buffer.from('secret'), sizeBytes: 6, mimeType: 'text/plain' } as const;
  const files = [{ bridgeFileId: 'file', name: 'secret.txt', ...content }];
  const registered = await ask('localCliChat', 'registerInputFiles', { operationId: operationId(), draftId, files });
  const { resourceId } = dataOf(registered)[0]!.resource;
  const open = () => ask('localCliChat', 'openLocalResource', { operationId: operationId(), resourceId });
  expect(await open()).toEqual({ status: 'opened' });

  await signIn(chat, 'bob');
  expect(await open()).toEqual({ status: 'unavailable', reason: 'missing' });
  const stored = () => readdir(join(home, 'data/local-cli/input-resources'), { recursive: true });
  await vi.waitFor(async () => expect((await stored()).join()).not.toContain('secret.txt'));
});

test('whatever knows the account ends with its sign-in, and the model bridge after the agents', async () => {
  const steps = [
    vi.spyOn(CodexThreadReader.prototype, 'close'),
    vi.spyOn(ComposerCommandDiscovery.prototype, 'close'),
    vi.spyOn(ConnectorRuntimeReconciler.prototype, 'clearAccountScope'),
    vi.spyOn(CredentialChangeCoordinator.prototype, 'clear'),
    vi.spyOn(LocalResourceRegistry.prototype, 'clear'),
    vi.spyOn(LocalSkillManagementService.prototype, 'clearContext'),
    vi.spyOn(ModelCatalogCoordinator.prototype, 'clearAccountScope'),
    vi.spyOn(PermissionPreferencesStorage.prototype, 'clearCache'),
    vi.spyOn(PluginCatalogClient.prototype, 'clear'),
    vi.spyOn(SessionIndex.prototype, 'clearTemporarySessionProjections'),
    vi.spyOn(SessionMcpPreferences.prototype, 'clear'),
    vi.spyOn(SessionNotifications.prototype, 'signedOut'),
    vi.spyOn(SubscriptionCredentialProvider.prototype, 'clear'),
    vi.spyOn(TemporarySessionRegistry.prototype, 'clear'),
    vi.spyOn(WorkingDirectoryTree.prototype, 'clear'),
  ];
  const agentsStopped = Promise.withResolvers<void>();
  const stopAgents = vi.spyOn(InteractionOperations.prototype, 'stopAll').mockReturnValue(agentsStopped.promise);
  const stopBridge = vi.spyOn(LocalModelBridgeProcessManager.prototype, 'stop');
  const chat = await startChat();
  await signIn(chat, 'ada');
  for (const step of [...steps, chat.upgrades.cancelAndReset]) expect(step).not.toHaveBeenCalled();

  const next = signIn(chat, 'bob');
  await vi.waitFor(() => expect(stopAgents).toHaveBeenCalledOnce());
  for (const step of [...steps, chat.upgrades.cancelAndReset]) expect(step).toHaveBeenCalledOnce();
  expect(stopBridge).not.toHaveBeenCalled();
  agentsStopped.resolve();
  await next;
  expect(stopBridge).toHaveBeenCalledOnce();
});
