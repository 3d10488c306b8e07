import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { jsonReply } from '#dev/kit/reply.ts';
import { startStandIn } from '#dev/kit/stand-in-server.ts';
import { channelOf, type ResultOf } from '#shared-types/catalogue.ts';
import type { ConnectorSnapshot } from '#shared-types/connectors.ts';
import type { connectorChannels } from '#shared-types/extension-channels.ts';
import { ApplicationExit } from '../../exit/index.ts';
import { SecretBox } from '../../kit/secret-box.ts';
import type { Chat } from '../contract/chat.ts';
import {
  SubscriptionCredentialUnavailableError,
  SubscriptionRequiredError,
} from '../credential-resolution/subscription-errors.ts';
import { noopLocalCliDiagnostics } from '../diagnostics/index.ts';
import type { McpRuntimeConfiguration } from '../contract/native-runtime.ts';
import { codeOf, dataOf, openPage } from '../testing/page.ts';
import { ConnectorRepository } from './connector-repository.ts';
import { type LocalPluginContribution, startConnectors } from './index.ts';

type Channels = typeof connectorChannels;

/** Sessions at rest take over what they get; one in a turn keeps what it has until the turn is over. */
class Agents {
  readonly given: McpRuntimeConfiguration[] = [];
  turnEnd: Promise<void> | undefined;
  isReady: Promise<void> | undefined;

  async applyMcpRuntimeConfigurationChange(configuration: McpRuntimeConfiguration): Promise<void> {
    this.given.push(configuration);
    await this.isReady;
  }

  async waitForMcpRuntimeConfiguration(): Promise<void> {
    await this.turnEnd;
  }

  get latest() {
    return this.given.at(-1);
  }

  get keys(): string[] {
    return this.latest?.servers.map(({ key }) => key) ?? [];
  }
}

const builtIn = (id: string) => ({
  id,
  provider: 'acme',
  connectorKey: `${id}-key`,
  name: id.toUpperCase(),
  description: '',
  endpointCount: 1,
  iconUrl: 'https://acme.example/icon.png',
  runtime: { transport: 'http', url: `https://acme.example/${id}` },
});

/** The part of the online service that knows the connectors. */
class Service {
  configuration = {
    catalogVersion: '1',
    bindingRevision: 1,
    stale: false,
    connectors: [builtIn('mail'), builtIn('maps')],
    enabledConnectorIds: [] as string[],
  };
  readonly changes: object[] = [];
  /** Answers these codes first. */
  readonly failures: string[] = [];
  isOnline = true;
  /** Holds the next answer back. */
  delay: Promise<void> | undefined;
  /** Nobody waits any more for the answer that was held back. */
  isGivenUp = false;

  readonly fetch = async (address: string, { method, body, signal }: RequestInit): Promise<Response> => {
    if (!this.isOnline) throw new TypeError('fetch failed');
    const configuration = structuredClone(this.configuration);
    if (method === 'GET') {
      const { delay } = this;
      this.delay = undefined;
      const givenUp = new Promise((resolve) => signal!.addEventListener('abort', resolve)).then(() => {
        this.isGivenUp = true;
        throw signal!.reason;
      });
      await Promise.race([delay, givenUp]);
      return Response.json(configuration);
    }
    const change = JSON.parse(body as string) as { enabled: boolean };
    this.changes.push(change);
    const code = this.failures.shift();
    if (code) return Response.json({ error: { code } }, { status: 409 });
    const id = decodeURIComponent(address.split('/').at(-2)!);
    const others = this.configuration.enabledConnectorIds.filter((one) => one !== id);
    this.configuration.enabledConnectorIds = change.enabled ? [...others, id] : others;
    this.configuration.bindingRevision++;
    return Response.json(this.configuration);
  };
}

async function start() {
  const folder = await mkdtemp(join(tmpdir(), 'connectors-'));
  const agents = new Agents();
  const service = new Service();
  const desktop = new FakeDesktop();
  const subscription: { apiKey?: string; isDown?: boolean } = { apiKey: 'service-key' };
  const plugins: LocalPluginContribution[] = [];
  const page = openPage<ConnectorSnapshot>(desktop);
  const { host, account, mainWindow, pushed, invoke, signIn, signOut } = page;
  const exit = new ApplicationExit();
  const claude = join(folder, 'claude');
  const chat = {
    desktop: {
      mainWindow,
      secrets: new SecretBox(desktop.secrets),
      folders: { home: folder, userData: folder },
      onlineService: { apiBase: 'https://service.example/api/app', fetch: service.fetch },
      provisioning: {
        registry: { getLaunchTarget: () => ({ ok: true, executablePath: claude, registrationId: '1' }) },
        runtime: { binDirectory: '/runtime' },
      },
      diagnostics: noopLocalCliDiagnostics,
      exit,
    },
    surface: host.surface,
    account,
  } as unknown as Chat;
  const connectors = await startConnectors(chat, {
    credentials: {
      async withCredential(use) {
        const { apiKey, isDown } = subscription;
        if (isDown) throw new SubscriptionCredentialUnavailableError();
        if (!apiKey) throw new SubscriptionRequiredError();
        return use({ apiKey } as never, account.requiredId());
      },
    },
    getPluginContributions: async () => plugins,
    materialize: () => undefined,
    wrapperScript: join(import.meta.dirname, '../../../../programs/mcp-stdio-wrapper/main.ts'),
    agents: () => agents,
  });
  onTestFinished(async () => {
    await exit.request();
    await rm(folder, { recursive: true, force: true });
  });

  const ask = async <Name extends keyof Channels & string>(name: Name, ...values: unknown[]) =>
    (await invoke(channelOf('connectors', name), ...values)) as ResultOf<Channels[Name]>;
  await signIn('ada');
  const path = new ConnectorRepository(folder).pathFor('ada');
  /** Stores the servers and switches them on. */
  const add = async (...servers: object[]): Promise<string[]> => {
    const before = await new ConnectorRepository(folder).read('ada');
    await ask('importCustom', { servers });
    const ids = (await new ConnectorRepository(folder).read('ada')).servers.map(({ id }) => id);
    const added = ids.slice(before.servers.length);
    for (const id of added) await ask('setCustomEnabled', { id, enabled: true });
    await connectors.refreshRuntime();
    return added;
  };
  return {
    ask,
    signIn,
    signOut,
    add,
    agents,
    service,
    subscription,
    plugins,
    pushed,
    connectors,
    desktop,
    folder,
    path,
    claude,
  };
}

const stdio = (name: string, more = {}) => ({ transport: 'stdio', name, command: 'node', ...more });
const http = (name: string, more = {}) => ({ transport: 'http', name, url: 'http://127.0.0.1:9/mcp', ...more });

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

test('a page switches connectors of all kinds on, and the agents get them', async () => {
  const { ask, add, agents, plugins, pushed, connectors } = await start();
  await ask('get');
  const [id = ''] = await add(stdio('files', { args: ['a b', '"'], env: { KEY: 'value' } }));
  await add(http('notes', { headers: { 'x-key': 'secret' } }));
  const snapshot = dataOf(await ask('setBuiltIn', { id: 'mail', enabled: true, expectedRevision: 1 }));
  expect(snapshot.builtIns.map(({ status, category }) => [status, category])).toEqual([
    ['connected', 'data'],
    ['disconnected', 'data'],
  ]);
  expect(snapshot.customs.map(({ name, status }) => [name, status])).toEqual([
    ['files', 'connected'],
    ['notes', 'connected'],
  ]);
  expect(pushed.at(-1)).toEqual(snapshot);
  plugins.push({ fingerprint: '1', displayName: 'Draw', server: { key: 'draw.io', command: '/draw', args: ['mcp'] } });
  const revision = await connectors.refreshRuntime({ waitForApplied: true });
  expect([revision, agents.keys.slice(0, 3)]).toEqual([agents.latest!.revision, ['mail-key', 'notes', 'files']]);
  expect(agents.keys[3]).toMatch(/^draw-io-[\w-]{8}$/);
  expect(agents.latest!.servers[2]).toMatchObject({
    args: [expect.stringMatching(/mcp-stdio-wrapper/)],
    env: {
      KEY: 'value',
      PATH: expect.stringMatching(/^\/runtime:/),
      VARLUNE_INTERNAL_MCP_STDIO_COMMAND: 'node',
      VARLUNE_INTERNAL_MCP_STDIO_ARGS: '["a b","\\""]',
    },
  });
  expect(JSON.stringify(agents.given)).not.toMatch(/secret|service-key|acme/);
  expect(connectors.displayNames.resolve('mcp__mail-key__send')).toBe('MAIL · send');
  // A name that comes later is no reason to start the servers anew.
  plugins[0] = { ...plugins[0]!, displayName: 'Drawings' };
  expect(await connectors.refreshRuntime()).toBe(revision);
  expect(connectors.displayNames.resolve(`mcp__${agents.keys[3]}__open`)).toBe('Drawings · open');
  expect(dataOf(await ask('getCustom', { id }))).toEqual({
    id,
    transport: 'stdio',
    name: 'files',
    command: 'node',
    args: ['a b', '"'],
  });
  await add(stdio('lost', { command: 'no-such-program' }));
  expect(pushed.at(-1)!.customs.at(-1)).toMatchObject({ name: 'lost', enabled: true, status: 'failed' });
});

test('what the page may not ask is refused with the connectors’ own codes', async () => {
  const { ask, add, agents, plugins, service, connectors, signOut } = await start();
  await ask('get');
  const [id = ''] = await add(stdio('files'));
  const [other = ''] = await add(stdio('mail-KEY'));
  plugins.push({ fingerprint: '1', displayName: 'Draw', server: { key: 'draw', command: '/draw' } });
  const later = dataOf(await ask('importCustom', { servers: [stdio('Draw')] })).customs.at(-1)!.id;
  const cases: [Parameters<typeof ask>, string][] = [
    [['get', 'too much'], 'connector_invalid_input'],
    [['importCustom', { servers: [] }], 'connector_invalid_input'],
    [['importCustom', { servers: [stdio('a'), stdio('A')] }], 'connector_duplicate_name'],
    [['importCustom', { servers: [stdio('FILES')] }], 'connector_duplicate_name'],
    [['updateCustom', { id, server: stdio('Mail-key') }], 'connector_duplicate_name'],
    [['setCustomEnabled', { id: later, enabled: true }], 'connector_duplicate_name'],
    [['setBuiltIn', { id: 'mail', enabled: true, expectedRevision: 1 }], 'connector_duplicate_name'],
    [['getCustom', { id: 'cli_1' }], 'connector_unsupported'],
    [['setCustomEnabled', { id: 'custom_1', enabled: true }], 'connector_not_found'],
    [['listTools', { id: 'custom_1' }], 'connector_not_found'],
    [['listTools', { id: 'cli_1' }], 'connector_not_found'],
    [['deleteCustom', { id: 'cli_1' }], 'connector_not_found'],
  ];
  for (const [question, code] of cases) expect([question, codeOf(await ask(...question))]).toEqual([question, code]);
  expect(service.changes).toEqual([]);
  await ask('deleteCustom', { id: other });
  await connectors.refreshRuntime();
  expect(agents.keys).toEqual(['files', 'draw']);
  await signOut();
  expect(codeOf(await ask('get'))).toBe('connector_authentication_required');
});

test('an agent in a turn keeps its ways to the servers until the turn is over', async () => {
  const { add, agents, ask, connectors } = await start();
  const upstream = await startStandIn({ answer: () => jsonReply(200, {}) });
  onTestFinished(() => upstream.stop());
  await ask('get');
  await add(http('notes', { url: `${upstream.origin}/mcp` }));
  const ways = () => agents.latest!.servers.filter((server) => server.transport === 'http');
  const [begunWith] = ways();
  const call = async (): Promise<number> => (await fetch(begunWith!.url, { headers: begunWith!.headers })).status;

  const turn = Promise.withResolvers<void>();
  agents.turnEnd = turn.promise;
  const [id] = await add(stdio('files'));
  await ask('setCustomEnabled', { id, enabled: false });
  await connectors.refreshRuntime();
  expect([agents.given.length, await call()]).toEqual([4, 200]);
  turn.resolve();
  await vi.waitFor(async () => expect(await call()).toBe(404));
  expect((await fetch(ways()[0]!.url, { headers: ways()[0]!.headers })).status).toBe(200);
});

test('the newest servers do not wait for an agent that still takes the former ones', async () => {
  const { ask, add, agents } = await start();
  await ask('get');
  const [id] = await add(stdio('files'));
  await ask('setCustomEnabled', { id, enabled: false });
  await vi.waitFor(() => expect(agents.keys).toEqual([]));
  agents.isReady = new Promise(() => {});
  await ask('setCustomEnabled', { id, enabled: true });
  await vi.waitFor(() => expect(agents.keys).toEqual(['files']));
  await ask('setCustomEnabled', { id, enabled: false });
  await vi.waitFor(() => expect(agents.keys).toEqual([]));
});

test('a slow answer of the service brings nothing back that was switched off meanwhile', async () => {
  const { ask, add, agents, service, connectors } = await start();
  await ask('get');
  const [id] = await add(stdio('files'));
  await ask('setBuiltIn', { id: 'mail', enabled: true, expectedRevision: 1 });
  const answer = Promise.withResolvers<void>();
  service.delay = answer.promise;
  const slow = ask('get');
  await vi.waitFor(() => expect(service.delay).toBeUndefined());
  await ask('setBuiltIn', { id: 'mail', enabled: false, expectedRevision: 2 });
  await ask('setCustomEnabled', { id, enabled: false });
  answer.resolve();
  const { builtIns, customs } = dataOf(await slow);
  expect([builtIns[0]!.status, customs[0]!.status]).toEqual(['disconnected', 'disconnected']);
  await connectors.refreshRuntime();
  expect(agents.keys).toEqual([]);
});

test('the user’s own servers work without the service, and without what it cannot give', async () => {
  const { ask, add, agents, service, subscription, connectors, pushed } = await start();
  service.delay = new Promise(() => {});
  void ask('get');
  const { customs } = dataOf(await ask('importCustom', { servers: [stdio('files')] }));
  await ask('setCustomEnabled', { id: customs[0]!.id, enabled: true });
  await vi.waitFor(() => expect(agents.keys).toEqual(['files']));

  service.isOnline = false;
  pushed.length = 0;
  expect(codeOf(await ask('get'))).toBe('connector_failed');
  expect(pushed).toMatchObject([{ stale: true, builtIns: [], customs: [{ name: 'files', status: 'connected' }] }]);

  service.isOnline = true;
  await ask('setBuiltIn', { id: 'mail', enabled: true, expectedRevision: 1 });
  service.isOnline = false;
  const [id = ''] = await add(http('notes'));
  expect(agents.keys).toEqual(['mail-key', 'notes', 'files']);
  expect(dataOf(await ask('deleteCustom', { id })).customs).toHaveLength(1);

  delete subscription.apiKey;
  await connectors.refreshRuntime();
  expect(agents.keys).toEqual(['files']);
  expect(codeOf(await ask('setBuiltIn', { id: 'maps', enabled: true, expectedRevision: 2 }))).toBe(
    'connector_subscription_required',
  );
});

test('nobody gets the servers and keys of who was signed in before', async () => {
  const { ask, add, agents, signIn, service, connectors } = await start();
  await ask('get');
  await add(http('notes'));
  const { url, headers } = agents.latest!.servers[0] as { url: string; headers: Record<string, string> };
  const ready = Promise.withResolvers<void>();
  agents.isReady = ready.promise;
  const { customs } = dataOf(await ask('importCustom', { servers: [stdio('files')] }));
  await ask('setCustomEnabled', { id: customs[1]!.id, enabled: true });
  await vi.waitFor(() => expect(agents.keys).toEqual(['notes', 'files']));
  service.isOnline = false;
  await signIn('eve');
  expect([agents.keys, (await fetch(url, { headers })).status]).toEqual([[], 404]);
  ready.resolve();
  await connectors.refreshRuntime();
  expect([agents.given.length, agents.keys]).toEqual([5, []]);
});

test('the next sign-in does not wait for an answer that the former one waits for', async () => {
  const { ask, agents, signIn, service, connectors } = await start();
  service.delay = new Promise(() => {});
  void ask('get');
  await vi.waitFor(() => expect(service.delay).toBeUndefined());
  service.configuration.enabledConnectorIds = ['mail'];
  await signIn('eve');
  expect(service.isGivenUp).toBe(true);
  await connectors.refreshRuntime();
  expect(agents.keys).toEqual(['mail-key']);
});

test('a key that the service could not give is asked for again', async () => {
  const { ask, agents, service, subscription, connectors } = await start();
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  service.configuration.enabledConnectorIds = ['mail'];
  subscription.isDown = true;
  await ask('get');
  await connectors.refreshRuntime();
  expect(agents.keys).toEqual([]);
  subscription.isDown = false;
  vi.advanceTimersByTime(20_000);
  await vi.waitFor(() => expect(agents.keys).toEqual(['mail-key']));
});

test('a changed key of the subscription reaches the connectors', async () => {
  const { ask, agents, subscription, connectors } = await start();
  await ask('setBuiltIn', { id: 'mail', enabled: true, expectedRevision: 1 });
  const before = await connectors.refreshRuntime();
  subscription.apiKey = 'another';
  expect(await connectors.refreshRuntime()).toBe(before! + 1);
  expect(agents.keys).toEqual(['mail-key']);
});

test('somebody else’s change of the connectors is taken in once', async () => {
  const { ask, service } = await start();
  const change = { id: 'mail', enabled: true, expectedRevision: 0 };
  service.failures.push('App:Connector:RevisionConflict');
  expect(dataOf(await ask('setBuiltIn', change)).builtIns[0]!.status).toBe('connected');
  service.failures.push('Tessimor:Connector:RevisionConflict', 'App:Connector:RevisionConflict');
  expect(codeOf(await ask('setBuiltIn', { ...change, enabled: false }))).toBe('connector_revision_conflict');
  service.failures.push('App:Connector:CatalogChanged');
  expect(codeOf(await ask('setBuiltIn', { ...change, enabled: false }))).toBe('connector_catalog_changed');
  expect(service.changes[0]).toEqual({ enabled: true, expectedRevision: 1, expectedCatalogVersion: '1' });
  expect(service.changes.at(-1)).toEqual({ enabled: false, expectedRevision: 2 });
  await ask('setBuiltIn', change);
  expect(service.changes).toHaveLength(5);
});

test('the secrets of a server are stored sealed, stay with a change, and go to no other place', async () => {
  const { ask, add, path, desktop } = await start();
  await ask('get');
  const [id] = await add(http('notes', { headers: { 'x-key': 'secret' } }));
  const stored = async () => JSON.parse(await readFile(path, 'utf8')).servers[0] as { encryptedSecrets?: string };
  const { encryptedSecrets } = await stored();
  const sealed = Buffer.from(encryptedSecrets!, 'base64');
  expect(await desktop.secrets.decrypt(sealed)).toBe('{"headers":{"x-key":"secret"}}');
  expect(await readFile(path, 'utf8')).not.toMatch(/x-key|secret"/);

  const update = (server: object) => ask('updateCustom', { id, server });
  expect(codeOf(await update(http('notes', { url: 'http://127.0.0.1:10/mcp' })))).toBe('connector_requires_reentry');
  dataOf(await update(http('notes', { url: 'http://127.0.0.1:9/other' })));
  expect((await stored()).encryptedSecrets).toBe(encryptedSecrets);
  dataOf(await update(http('notes', { headers: {} })));
  expect((await stored()).encryptedSecrets).toBeUndefined();

  dataOf(await update(http('notes', { headers: { 'x-key': 'secret' } })));
  desktop.hasSecrets = false;
  expect(dataOf(await ask('get')).customs[0]!.status).toBe('requires_reentry');
  expect(codeOf(await ask('importCustom', { servers: [stdio('b', { env: { A: 'b' } })] }))).toBe(
    'connector_requires_reentry',
  );
  dataOf(await ask('importCustom', { servers: [stdio('b')] }));
});

test.each([
  ['damaged', '{'],
  ['of a newer program', '{"version":2,"revision":0,"servers":[]}'],
  [
    'with a server of two kinds',
    JSON.stringify({ version: 1, revision: 0, servers: [{ ...http('a'), id: '1', enabled: true, command: 'b' }] }),
  ],
])('a file that is %s stays as it is and takes nothing else away', async (_, content) => {
  const { ask, path } = await start();
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
  const { builtIns, customs } = dataOf(await ask('get'));
  expect([builtIns.length, customs]).toEqual([2, []]);
  expect(codeOf(await ask('importCustom', { servers: [stdio('b')] }))).toBe('connector_requires_reentry');
  expect(await readFile(path, 'utf8')).toBe(content);
});

test('the servers in Claude Code’s settings are shown and removed by Claude Code, one after another', async () => {
  const { ask, folder, claude } = await start();
  const settings = join(folder, '.claude.json');
  const save = (mcpServers: unknown) => writeFile(settings, JSON.stringify({ mcpServers, other: 1 }));
  const names = async () => dataOf(await ask('get')).cliOwned.map(({ displayName }) => displayName);
  expect(await names()).toEqual([]);
  await save({ git: {}, 'Git ': {}, '--help': {}, ' ': {}, 'x\n': {}, b: { command: 'b' } });
  expect(await names()).toEqual(['--help', 'Git', 'b', 'git']);

  // Reads the settings, takes its time, and writes them without the server.
  const script = `#!${process.execPath}
    const fs = require('node:fs'), name = process.argv.at(-1), before = JSON.parse(fs.readFileSync('.claude.json'));
    if (name.startsWith('-') && process.argv.at(-2) !== '--') process.exit(0);
    delete before.mcpServers[name];
    setTimeout(() => fs.writeFileSync('.claude.json', JSON.stringify(before)), 50);`;
  await writeFile(claude, script);
  await chmod(claude, 0o755);
  const idOf = async (name: string) =>
    dataOf(await ask('get')).cliOwned.find(({ displayName }) => displayName === name)!.id;
  expect(codeOf(await ask('listTools', { id: await idOf('git') }))).toBe('connector_tools_unavailable');
  const ids = [await idOf('git'), await idOf('--help')];
  const removed = await Promise.all(ids.map((id) => ask('deleteCustom', { id })));
  expect(removed.map(codeOf)).toEqual([undefined, undefined]);
  expect(await names()).toEqual(['b']);
  expect(JSON.parse(await readFile(settings, 'utf8'))).toMatchObject({ other: 1 });

  await save([]);
  expect(dataOf(await ask('get')).cliOwnedHealth).toEqual([{ vendorType: 'claude_code', status: 'unavailable' }]);
});
