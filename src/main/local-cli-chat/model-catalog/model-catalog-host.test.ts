import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { startModels } from '#dev/models/index.ts';
import { channelOf, type ResultOf } from '#shared-types/catalogue.ts';
import type { modelCatalogChannels } from '#shared-types/extension-channels.ts';
import type { ModelCatalogChangedEvent } from '#shared-types/model-catalog.ts';
import { SecretBox } from '../../kit/secret-box.ts';
import type { RuntimeSelectionUsage } from '../interaction/execution-selection.ts';
import { codeOf, dataOf, openPage } from '../testing/page.ts';
import { createDeletionRuntime } from './deletion-runtime.ts';
import { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { serveModelCatalog } from './model-catalog-host.ts';
import { ModelCatalogRepository } from './model-catalog-repository.ts';

type Channels = typeof modelCatalogChannels;

/** A page, signed in, and everything behind it but the sessions. */
async function start() {
  const folder = await mkdtemp(join(tmpdir(), 'catalog-host-'));
  const provider = await startModels();
  onTestFinished(async () => {
    await provider.stop();
    await rm(folder, { recursive: true, force: true });
  });
  const desktop = new FakeDesktop();
  const { host, mainWindow, pushed, invoke, signIn } = openPage<ModelCatalogChangedEvent>(desktop);

  const usage: RuntimeSelectionUsage[] = [];
  const hold = { usage, release: vi.fn(), rollback: vi.fn() };
  const sessions = {
    configuration: { applyRuntimeConfigurationChange: vi.fn(async () => {}) },
    selections: {
      getRuntimeSelectionUsage: () => usage,
      prepareSelectionDeletion: () => hold,
      applyExplicitSelectionDeletion: vi.fn(async () => {}),
      applyCatalogAvailability: vi.fn(),
      applyRestoredModels: vi.fn(),
    },
  };
  const coordinator = new ModelCatalogCoordinator({
    repository: new ModelCatalogRepository(folder),
    secrets: new SecretBox(desktop.secrets),
  });
  const { surface } = host;
  const deletionRuntime = createDeletionRuntime(sessions);
  const currentAccountContext = () => host.currentAccountContext();
  serveModelCatalog({ surface, mainWindow, currentAccountContext, coordinator, deletionRuntime, fetch });

  const ask = async <Name extends keyof Channels & string>(name: Name, ...values: unknown[]) =>
    (await invoke(channelOf('modelSettings', name), ...values)) as ResultOf<Channels[Name]>;
  await signIn('ada');

  const input = { name: 'Mine', baseUrl: provider.url, apiKey: 'secret', models: modelsNamed('a', 'b') };
  const create = async (change: object = {}) => {
    const catalog = dataOf(await ask('createProvider', { ...input, ...change }));
    const { providerId = '', supplierId, models: listed } = catalog.suppliers.at(-1)!;
    const { name, baseUrl } = input;
    const models = listed.map(({ modelId, displayName }) => ({ modelId, displayName }));
    return { supplierId, stored: { providerId, name, baseUrl, models, protocolSelection: 'anthropic_messages' } };
  };
  return { ask, signIn, create, provider, pushed, sessions, hold, usage, coordinator };
}

const modelsNamed = (...ids: string[]) => ids.map((modelId) => ({ modelId, displayName: modelId }));

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

describe('a page', () => {
  test('learns why its input was refused', async () => {
    const { ask, create } = await start();
    expect(codeOf(await ask('get', 'too much'))).toBe('invalid_request');
    expect(codeOf(await ask('createProvider'))).toBe('invalid_request');
    const baseUrl = 'https://me:secret@models.example';
    expect(codeOf(await ask('createProvider', { name: 'X', apiKey: 'k', baseUrl, models: modelsNamed('a') }))).toBe(
      '$.baseUrl: URL credentials, query, and fragment are not allowed',
    );
    await create();
    const again = await create().catch(String);
    expect(again).toContain('model_configuration_conflict');
  });

  test('hears of each change once, but not of another account’s', async () => {
    const { create, pushed, signIn, coordinator } = await start();
    await create();
    expect(pushed).toMatchObject([{ type: 'model_catalog.changed', snapshot: { catalogRevision: 1 } }]);
    await signIn('eve');
    const late = { accountId: 'ada', authEpoch: 'an earlier one', windowId: 1 };
    await coordinator.addModel(late, {
      providerId: pushed[0]!.snapshot.suppliers[0]!.providerId!,
      ...modelsNamed('c')[0]!,
    });
    expect(pushed).toHaveLength(1);
  });

  test('gets no answer that was meant for who was signed in before', async () => {
    const { ask, signIn, provider } = await start();
    provider.faults.set('GET /v1/models', { ending: 'hang' });
    const discovery = ask('discoverModels', { baseUrl: provider.url, apiKey: 'secret' });
    await vi.waitFor(() => expect(provider.requests).toHaveLength(1));
    await signIn('eve');
    expect(codeOf(await discovery)).toBe('authentication_required');
  });
});

test('a provider works also when the address of one of its endpoints was pasted', async () => {
  const { ask, create, provider } = await start();
  const wireProtocol = 'openai_chat_completions';
  for (const [end, root] of [
    ['/v1/chat/completions', ''],
    ['/api/v1/messages/', '/api'],
    ['/models', '/models'],
  ]) {
    const baseUrl = provider.url + end;
    await create({ name: end, baseUrl, protocolSelection: wireProtocol });
    expect(dataOf(await ask('get')).suppliers.at(-1)).toMatchObject({ baseUrl: provider.url + root });
    dataOf(await ask('testProviderConnection', { baseUrl, apiKey: 'secret', modelId: 'a', wireProtocol }));
    expect(provider.requests.at(-1)!.path).toBe(`${root}/v1/chat/completions`);
  }
});

describe('the key of a provider', () => {
  test('goes nowhere else, whatever is asked with it', async () => {
    const { ask, create, provider } = await start();
    const { stored } = await create();
    const stranger = await startModels();
    onTestFinished(() => stranger.stop());
    const { providerId, name, models } = stored;
    const baseUrl = stranger.url;
    const answers = [
      await ask('discoverModels', { providerId, baseUrl }),
      await ask('testProviderConnection', { providerId, baseUrl, modelId: 'a', wireProtocol: 'openai_responses' }),
      await ask('updateProvider', { providerId, name, models, baseUrl, protocolSelection: 'auto' }),
      await ask('updateProvider', { providerId, name, models, baseUrl, protocolSelection: 'openai_responses' }),
    ];
    expect(answers.map(codeOf)).toEqual([
      'model_discovery_credentials_required',
      'credential_reentry_required',
      'credential_reentry_required',
      'credential_reentry_required',
    ]);
    expect(stranger.requests).toEqual([]);
    expect(dataOf(await ask('discoverModels', { providerId, baseUrl: provider.url }))).not.toEqual([]);
    expect(dataOf(await ask('revealApiKey', { providerId }))).toEqual({ apiKey: 'secret' });
  });
});

describe('sessions', () => {
  test('start anew only for what they cannot take over while they run', async () => {
    const { ask, create, provider, sessions } = await start();
    const { supplierId, stored } = await create({ protocolSelection: 'anthropic_messages' });
    const restarts = sessions.configuration.applyRuntimeConfigurationChange;
    await ask('updateProvider', { ...stored, name: 'Renamed' });
    expect([restarts.mock.calls, provider.requests]).toEqual([[], []]);

    const wider = [{ ...stored.models[0]!, maximumContextWindowTokens: 1_000_000 }, stored.models[1]!];
    await ask('updateProvider', { ...stored, models: wider });
    await ask('updateProvider', { ...stored, models: wider, apiKey: 'another' });
    expect(provider.requests).toEqual([]);
    const { providerId, name, baseUrl } = stored;
    dataOf(await ask('updateProvider', { providerId, name, baseUrl, models: wider.toReversed() }));
    expect(provider.requests[0]).toMatchObject({ body: { model: 'a' } });
    expect(restarts.mock.calls).toMatchObject([
      [{ target: { supplierId, modelId: 'b' }, runtimeFieldsChanged: true }],
      [{ target: { supplierId }, runtimeFieldsChanged: true }],
      [{ target: { supplierId }, runtimeFieldsChanged: true }],
    ]);
  });

  test('follow a model of theirs to its new name', async () => {
    const { ask, create, sessions } = await start();
    const { supplierId, stored } = await create();
    const { suppliers } = dataOf(await ask('get'));
    const { modelConfigId } = suppliers[0]!.models.find(({ modelId }) => modelId === 'a')!;
    const { providerId } = stored;
    dataOf(await ask('updateModel', { providerId, modelConfigId, modelId: 'a2', displayName: 'A' }));
    expect(sessions.configuration.applyRuntimeConfigurationChange.mock.calls).toMatchObject([
      [{ target: { supplierId, modelId: 'a' }, replacementModelId: 'a2', runtimeFieldsChanged: true }],
    ]);
  });

  test('follow the service’s models to another window', async () => {
    const { ask, sessions } = await start();
    const official = { vendorType: 'claude_code', provider: 'Acme', modelGroup: 'main', reasoningEfforts: [] };
    const models = modelsNamed('a', 'b').map((model) => ({ ...model, ...official }));
    const window = (tokens: number) => [
      { modelId: 'a', provider: 'Acme', aliases: [], maximumContextWindowTokens: tokens },
    ];
    dataOf(await ask('replaceOfficial', { models, specifications: window(200_000) }));
    dataOf(await ask('replaceOfficial', { models, specifications: window(400_000) }));
    expect(sessions.configuration.applyRuntimeConfigurationChange.mock.calls).toMatchObject([
      [{ target: { supplierId: 'default:claude_code', modelId: 'a' }, catalogRevision: 2 }],
    ]);
    expect(sessions.selections.applyCatalogAvailability).toHaveBeenCalledTimes(2);
  });

  test('wait for the user when their model is deleted, and there is no way back then', async () => {
    const { ask, create, sessions, hold, usage, pushed } = await start();
    const { supplierId, stored } = await create();
    const official = { provider: 'Acme', modelGroup: 'main', reasoningEfforts: [], modelId: 'o', displayName: 'O' };
    await ask('replaceOfficial', { models: [{ ...official, vendorType: 'codex' }], specifications: [] });
    for (const vendorType of ['claude_code', 'codex'] as const) {
      const selection = { vendorType, supplierId, modelId: 'a', catalogRevision: 1 };
      const session = { vendorType, nativeSessionId: 's' };
      usage.push({ session, selection, activeTurn: vendorType === 'codex', queuedMessages: 2 });
    }
    const target = { type: 'provider', providerId: stored.providerId };
    const preview = { affectedSessions: 2, activeTurns: 1, queuedMessages: 4 };
    expect(dataOf(await ask('previewDeletion', { target }))).toEqual(preview);

    sessions.selections.applyExplicitSelectionDeletion.mockRejectedValueOnce(new Error('one session does not stop'));
    pushed.length = 0;
    dataOf(await ask('confirmDeletion', { target }));
    const deletion = { target: { supplierId }, catalogRevision: expect.any(Number) as number };
    expect(sessions.selections.applyExplicitSelectionDeletion.mock.calls).toEqual([[deletion]]);
    expect([hold.release.mock.calls.length, hold.rollback.mock.calls.length, pushed.length]).toEqual([1, 0, 1]);
  });

  test('go on as before when the deletion comes to nothing', async () => {
    const { ask, create, hold } = await start();
    const { stored } = await create();
    await create({ name: 'Other' });
    const change = { ...stored, name: 'Other', models: modelsNamed('b') };
    expect(codeOf(await ask('updateProvider', change))).toBe('model_configuration_conflict');
    expect([hold.release.mock.calls.length, hold.rollback.mock.calls.length]).toEqual([0, 1]);
  });
});
