import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import { pluginPackage } from '#dev/online-service/records/packages.ts';
import { type LocalPluginState, localPluginStateCodec } from '#shared-types/local-plugins.ts';
import type { Chat } from '../contract/chat.ts';
import { noopLocalCliDiagnostics } from '../diagnostics/index.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import { createEnablementStore } from './enablement.ts';
import { startLocalPlugins } from './index.ts';

const REST = 'https://service.example/api/app';

/** The part of the online service that publishes plugins. */
class Service {
  version = '1.0.0';
  isOnline = true;
  readonly changes: Record<string, object> = {};
  readonly more: unknown[] = [];
  download: (content: Uint8Array<ArrayBuffer>, signal: AbortSignal) => Promise<Response> | Response = (content) =>
    new Response(content);

  itemOf(pluginId: string): object {
    const { fileName, content, sha256 } = pluginPackage(this.version);
    return {
      category: 'local',
      pluginId,
      displayName: pluginId.toUpperCase(),
      iconUrl: '/icon.png',
      availability: 'available',
      latestPackage: {
        version: this.version,
        platform: 'linux',
        arch: 'x64',
        fileName,
        fileSize: content.length,
        sha256: sha256.toUpperCase(),
        downloadUrl: `https://files.example/${fileName}?key=secret`,
        entryExecutable: './bin/notes.mjs',
      },
      ...this.changes[pluginId],
    };
  }

  readonly fetch = async (address: string, { signal }: { signal: AbortSignal }): Promise<Response> => {
    if (!this.isOnline) throw new TypeError('fetch failed');
    if (!address.startsWith(REST)) return this.download(new Uint8Array(pluginPackage(this.version).content), signal);
    return Response.json({ items: [...this.more, this.itemOf('words'), this.itemOf('draw')] });
  };
}

type Name = 'list' | 'get' | 'install' | 'setEnabled' | 'update' | 'uninstall';

async function start() {
  const folder = await mkdtemp(join(tmpdir(), 'plugins-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const service = new Service();
  const signOut = new AbortController();
  const caller = { accountId: 'ada', authEpoch: '1', windowId: 1 };
  const lease = { signal: signOut.signal, assertCurrent: () => !signOut.signal.aborted };
  const request = { ...caller, lease } as unknown as OperationRequest;
  const pushed: LocalPluginState[] = [];
  const events: string[] = [];
  /** What the agents run, each time that it has changed. */
  const agents: { served: string[]; drop: (() => Promise<void>) | undefined } = { served: [], drop: undefined };
  let operations!: Record<Name, (...values: unknown[]) => Promise<{ ok: boolean; data: never; error: never }>>;
  const handOver = new CoalescingRunner(async () => {
    agents.served = (await getContributions('ada')).map(({ server }) => server.key);
  });
  const chat = {
    desktop: {
      mainWindow: { push: (_: string, state: LocalPluginState) => pushed.push(state) > 0 },
      folders: { product: join(folder, 'product'), userData: folder },
      onlineService: { apiBase: REST, fetch: service.fetch },
      diagnostics: { ...noopLocalCliDiagnostics, emit: (record: object) => void events.push(JSON.stringify(record)) },
    },
    surface: { serve: (_family: string, _entries: object, served: never) => void (operations = served) },
    account: {
      context: () =>
        signOut.signal.aborted
          ? undefined
          : { ...caller, accessToken: 'token', expiresAtMs: Infinity, signal: signOut.signal },
      onEnd() {},
    },
  } as unknown as Chat;
  const open = () =>
    startLocalPlugins(chat, async ({ waitForApplied = false } = {}) => {
      await handOver.request();
      if (waitForApplied) await agents.drop?.();
      return signOut.signal.aborted ? undefined : 1;
    });
  let getContributions = await open();

  let count = 0;
  const ask = async (name: Name, pluginId = 'words', more = {}): Promise<LocalPluginState> => {
    const answer = await operations[name]({ pluginId, operationId: `${++count}`, ...more }, request);
    return localPluginStateCodec.parse(answer.data);
  };
  const list = async (): Promise<LocalPluginState[]> => {
    const answer = await operations.list(request);
    if (!answer.ok) throw new Error((answer.error as { code: string }).code);
    return (answer.data as LocalPluginState[]).map((state) => localPluginStateCodec.parse(state));
  };
  const root = join(folder, 'product/plugins');
  /** The version that the installed program tells of itself. */
  const installedVersion = async (pluginId = 'words'): Promise<string> => {
    const program = await readFile(join(root, pluginId, 'package/bin/notes.mjs'), 'utf8');
    return /version: '([\d.]+)'/.exec(program)![1]!;
  };
  return {
    ask,
    list,
    enable: (enabled: boolean, pluginId = 'words') => ask('setEnabled', pluginId, { enabled }),
    service,
    agents,
    signOut,
    pushed,
    events,
    root,
    installedVersion,
    contributions: () => getContributions('ada'),
    restart: async () => void (getContributions = await open()),
    enablementPath: createEnablementStore(folder).pathFor('ada'),
  };
}

const codeOf = ({ error }: LocalPluginState): string | undefined => error?.code;

test('a plugin is installed, switched on, updated, switched off and removed', async () => {
  const { ask, list, enable, service, agents, contributions, pushed, root, installedVersion } = await start();
  expect(await list()).toMatchObject([
    { pluginId: 'words', installStatus: 'not_installed', iconUrl: 'https://service.example/icon.png' },
    { pluginId: 'draw', latestVersion: '1.0.0', operation: { status: 'idle' } },
  ]);
  expect(codeOf(await enable(true))).toBe('local_plugin_entry_missing');
  const installed = await ask('install');
  expect(installed).toMatchObject({ displayName: 'WORDS', currentVersion: '1.0.0', effectiveContribution: 'none' });
  expect(pushed.at(-1)).toEqual(installed);
  expect(await enable(true)).toMatchObject({ accountEnabled: true, effectiveContribution: 'ready' });
  await vi.waitFor(() => expect(agents.served).toEqual(['words']));
  const [{ server, displayName }] = (await contributions()) as [Awaited<ReturnType<typeof contributions>>[0]];
  expect(displayName).toBe('WORDS');
  const input = '{"id":1,"method":"tools/list"}\n';
  expect(execFileSync(server.command, server.args, { input, encoding: 'utf8' })).toContain('count_words');

  service.version = '1.1.0';
  expect((await list())[0]).toMatchObject({ hasUpdate: true, currentVersion: '1.0.0' });
  expect(await ask('update')).toMatchObject({ hasUpdate: false, currentVersion: '1.1.0' });
  expect([agents.served, await installedVersion()]).toEqual([['words'], '1.1.0']);

  expect(codeOf(await ask('uninstall'))).toBe('local_plugin_disable_required');
  await enable(false);
  await vi.waitFor(() => expect(agents.served).toEqual([]));
  expect(await ask('uninstall')).toMatchObject({ installStatus: 'not_installed', operation: { status: 'succeeded' } });
  expect(existsSync(root)).toBe(false);
});

test.each(['update', 'install'] as const)('an %s leaves the files alone while an agent runs them', async (name) => {
  const { ask, enable, service, agents, installedVersion, list } = await start();
  await ask('install');
  await enable(true);
  service.version = '1.1.0';
  const turn = Promise.withResolvers<void>();
  agents.drop = () => turn.promise;
  const exchange = ask(name);
  await vi.waitFor(async () => expect((await list())[0]!.effectiveContribution).toBe('suppressed_for_operation'));
  expect(await ask('uninstall')).toMatchObject({
    displayName: 'WORDS',
    operation: { status: name === 'update' ? 'updating' : 'installing' },
    error: { code: 'local_plugin_operation_in_progress' },
  });
  expect(await installedVersion()).toBe('1.0.0');
  turn.resolve();
  await exchange;
  expect([await installedVersion(), agents.served]).toEqual(['1.1.0', ['words']]);

  agents.drop = () => Promise.reject(new Error('local_plugin_stop_timeout'));
  service.version = '1.2.0';
  expect(codeOf(await ask(name))).toBe('local_plugin_stop_timeout');
  expect(await installedVersion()).toBe('1.1.0');
});

const cutOff = (content: Uint8Array) =>
  new ReadableStream({
    start(controller) {
      controller.enqueue(content.slice(0, 100));
      controller.error(new TypeError('terminated'));
    },
  });

test.each<[string, Service['download'], string]>([
  ['is refused', () => new Response(null, { status: 503 }), 'local_plugin_download_failed'],
  ['is cut off', (content) => new Response(cutOff(content)), 'local_plugin_download_failed'],
  ['is too long', (content) => new Response(Buffer.concat([content, content])), 'local_plugin_download_failed'],
  ['holds something else', (content) => new Response(content.fill(0, 50, 60)), 'local_plugin_hash_mismatch'],
])('a download that %s leaves the former version at work and can be tried again', async (_, download, code) => {
  const { ask, enable, service, agents, installedVersion, root, events } = await start();
  await ask('install');
  await enable(true);
  const { download: working } = service;
  service.version = '1.1.0';
  service.download = download;
  expect(await ask('update')).toMatchObject({
    displayName: 'WORDS',
    catalogStatus: 'available',
    effectiveContribution: 'ready',
    operation: { status: 'failed', error: { code } },
  });
  expect([await installedVersion(), agents.served]).toEqual(['1.0.0', ['words']]);
  expect(await readdir(join(root, 'words'))).toEqual(['current.json', 'package']);
  expect(events.join()).not.toContain('secret');
  service.download = working;
  expect(await ask('update')).toMatchObject({ currentVersion: '1.1.0' });
});

test('a download that stalls holds nobody else up, and ends with the sign-in', async () => {
  const { ask, service, signOut, root } = await start();
  const { download: working } = service;
  const begun = Promise.withResolvers<void>();
  service.download = () => new Response(new ReadableStream({ pull: () => begun.resolve() }));
  const stalled = ask('install');
  await begun.promise;
  service.download = working;
  expect(await ask('install', 'draw')).toMatchObject({ installStatus: 'installed' });
  signOut.abort();
  expect(await stalled).toMatchObject({ installStatus: 'not_installed', operation: { status: 'failed' } });
  expect(await readdir(root)).toEqual(['draw']);
});

test('without the service an installed plugin stays at work and can be switched off', async () => {
  const { ask, list, enable, service, contributions } = await start();
  service.isOnline = false;
  await expect(list()).rejects.toThrow('local_plugin_catalog_unavailable');
  service.isOnline = true;
  await ask('install');
  await enable(true);
  service.isOnline = false;
  expect(await list()).toMatchObject([
    { displayName: 'WORDS', catalogStatus: 'catalog_unavailable', effectiveContribution: 'ready' },
  ]);
  expect(await contributions()).toHaveLength(1);
  expect(await enable(false)).toMatchObject({ accountEnabled: false, operation: { status: 'succeeded' } });
  expect(await ask('uninstall')).toMatchObject({ installStatus: 'not_installed' });
});

test('what the service withdraws from the account leaves the agents, also after a restart', async () => {
  const { ask, list, enable, service, agents, restart, contributions } = await start();
  await ask('install');
  await enable(true);
  service.changes.words = { availability: 'disabled_by_policy' };
  expect((await list())[0]).toMatchObject({ effectiveContribution: 'blocked_catalog', accountEnabled: true });
  await vi.waitFor(() => expect(agents.served).toEqual([]));
  await restart();
  await contributions();
  await vi.waitFor(async () => expect(await contributions()).toEqual([]));

  service.changes.words = { category: 'skill' };
  await vi.waitFor(async () => {
    expect((await list()).at(-1)).toMatchObject({ catalogStatus: 'not_published', effectiveContribution: 'ready' });
  });
  await enable(false);
  expect((await list()).map(({ pluginId }) => pluginId)).toEqual(['draw']);
});

test('an odd plugin of the catalog does not hide the others', async () => {
  const { list, ask, service } = await start();
  service.more.push(null, { category: 'local', pluginId: 'Bad Id', displayName: 'x' });
  service.changes.words = { displayName: 'x'.repeat(300), availability: 'beta', iconUrl: 'http://[' };
  service.changes.draw = { latestPackage: { version: 'x'.repeat(200) } };
  expect(await list()).toMatchObject([
    { displayName: 'x'.repeat(100), iconUrl: null, catalogStatus: 'catalog_unavailable' },
    { pluginId: 'draw', catalogStatus: 'available' },
  ]);
  expect(codeOf(await ask('install', 'draw'))).toBe('local_plugin_no_compatible_package');
  service.changes.draw = {
    latestPackage: { ...Object(service.itemOf('words')).latestPackage, entryExecutable: '../x' },
  };
  expect(codeOf(await ask('install', 'draw'))).toBe('local_plugin_package_invalid');
});

test('damaged files do not end in a dead end', async () => {
  const { ask, enable, restart, enablementPath, root } = await start();
  await mkdir(dirname(enablementPath), { recursive: true });
  await writeFile(enablementPath, '{');
  await ask('install');
  expect(await enable(true)).toMatchObject({ effectiveContribution: 'ready', revision: 1 });
  await writeFile(join(root, 'words/current.json'), '{');
  await mkdir(join(root, 'draw/staging/left'), { recursive: true });
  await restart();
  expect(await readdir(root)).toEqual(['words']);
  expect(await ask('get')).toMatchObject({
    installStatus: 'invalid_install',
    effectiveContribution: 'blocked_invalid_install',
    error: { code: 'local_plugin_current_invalid' },
  });
  expect(await ask('install')).toMatchObject({ installStatus: 'installed', effectiveContribution: 'ready' });
});
