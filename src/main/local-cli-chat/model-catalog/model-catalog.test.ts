import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { modelCatalogSnapshotCodec, type OfficialModel } from '#shared-types/model-catalog.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { SecretBox } from '../../kit/secret-box.ts';
import { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { ModelCatalogRepository } from './model-catalog-repository.ts';
import { connectionTo } from './provider-connection.ts';
import { SupplierSelectionPort } from './supplier-selection-port.ts';

const ADA = { accountId: 'ada', authEpoch: 'e1', windowId: 1 };
const SESSION = { vendorType: 'claude_code', nativeSessionId: 's1' } as const;

async function start(files: Record<string, unknown> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'catalog-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const pathIn = (name: string) => join(folder, 'local-cli', name, `${sha256Hex(ADA.accountId)}.json`);
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(pathIn(name)), { recursive: true });
    await writeFile(pathIn(name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  const desktop = new FakeDesktop();
  const open = () =>
    new ModelCatalogCoordinator({
      repository: new ModelCatalogRepository(folder),
      secrets: new SecretBox(desktop.secrets),
      clock: new ManualClock(Date.parse('2026-01-31T08:15:00Z')),
    });
  const stored = async (): Promise<unknown> => JSON.parse(await readFile(pathIn('model-catalog'), 'utf8'));
  const filesIn = (name: string) => readdir(dirname(pathIn(name)));
  return { catalog: open(), open, desktop, stored, filesIn, folder };
}

const official = (modelId: string, more: Partial<OfficialModel> = {}): OfficialModel => ({
  vendorType: 'claude_code',
  modelId,
  displayName: modelId,
  provider: 'Acme',
  modelGroup: 'main',
  reasoningEfforts: ['high', 'low'],
  ...more,
});
const specification = (modelId: string, maximumContextWindowTokens: number, aliases: string[] = []) => ({
  modelId,
  provider: 'Acme',
  aliases,
  maximumContextWindowTokens,
});

const BASE_URL = 'https://models.example/api';
const connection = connectionTo(BASE_URL, 'anthropic_messages');
const own = (name: string, ...modelIds: string[]) => ({
  name,
  baseUrl: BASE_URL,
  apiKey: `key of ${name}`,
  models: modelIds.map((modelId) => ({ modelId, displayName: modelId })),
});

async function withProvider(name = 'Mine', ...modelIds: string[]) {
  const world = await start();
  const { suppliers } = await world.catalog.createProvider(ADA, own(name, ...modelIds), connection);
  const { providerId = '', supplierId } = suppliers.at(-1)!;
  return { ...world, providerId, supplierId };
}

describe('stored catalogs', () => {
  const id = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;
  const times = { createdAt: '2025-01-01T00:00:00.000Z', updatedAt: '2025-01-01T00:00:00.000Z' };
  const olderProvider = (digit: number, apiFormat: string, baseUrl: string) => ({
    providerId: id(digit),
    supplierId: `custom:${id(digit)}`,
    name: `Provider ${digit}`,
    apiFormat,
    baseUrl,
    encryptedApiKey: 'PjAs',
    models: [{ modelConfigId: id(digit + 4), displayName: 'M', modelId: 'm', ...times }],
    ...times,
  });
  const choice = (digit: number) => ({
    vendorType: 'codex',
    supplierId: `custom:${id(digit)}`,
    modelConfigId: id(digit + 4),
    modelId: 'm',
    updatedAt: times.updatedAt,
  });
  const older = {
    version: 3,
    revision: 7,
    providers: [
      olderProvider(1, 'codex', 'https://a.example/v1'),
      olderProvider(2, 'claude_code', 'https://b.example?tenant=1'),
    ],
    sessionSelections: [{ sessionKey: 'codex\0s1', ...choice(1) }],
    newSessionSelection: choice(2),
  };

  test('of earlier versions go on with what can still be reached', async () => {
    const { catalog, stored } = await start({ 'model-catalog': older });
    const { catalogRevision, suppliers } = await catalog.getCatalog('ada');
    expect(catalogRevision).toBe(7);
    expect(suppliers).toMatchObject([
      {
        availableVendorTypes: ['claude_code', 'codex'],
        wireProtocol: 'openai_responses',
        credentialState: 'configured',
      },
      { availableVendorTypes: [], credentialState: 'requires_reentry' },
    ]);
    expect(await catalog.revealLaunchConnection('ada', id(1))).toMatchObject({
      inferenceEndpoint: 'https://a.example/v1/responses',
    });
    expect(await catalog.findSessionSelection('ada', { vendorType: 'codex', nativeSessionId: 's1' })).toBeDefined();
    expect(await catalog.findNewSessionSelection('ada')).toBeUndefined();
    expect(await stored()).toMatchObject({ version: 5, revision: 7 });
  });

  test('of the version that bound sessions to providers keep these bindings', async () => {
    const { revision, providers, sessionSelections: customSessionBindings } = older;
    const { catalog } = await start({ 'model-catalog': { version: 1, revision, providers, customSessionBindings } });
    expect(await catalog.findSessionSelection('ada', { vendorType: 'codex', nativeSessionId: 's1' })).toBeDefined();
  });

  test('beside an older one are taken over once, so that deleted providers stay deleted', async () => {
    const former = { version: 5, revision: 9, providers: [], sessionSelections: [], sourceLegacy: {} };
    const { catalog, filesIn } = await start({ 'model-catalog': older, 'model-catalog-v5': former });
    expect(await catalog.getCatalog('ada')).toMatchObject({ catalogRevision: 9, suppliers: [] });
    expect(await filesIn('model-catalog-v5')).toEqual([expect.stringMatching(/\.json\.old$/)]);
  });

  test.each<[string, unknown]>([
    ['damaged', '{'],
    ['newer', { version: 6, revision: 1 }],
    ['contradictory', { ...older, providers: [older.providers[0], older.providers[0]] }],
  ])('that are %s are kept aside, told once, and replaced by an empty one', async (_, content) => {
    const { catalog, filesIn } = await start({ 'model-catalog': content });
    await expect(catalog.getCatalog('ada')).rejects.toThrow('model_catalog_unavailable');
    expect(await catalog.getCatalog('ada')).toMatchObject({ catalogRevision: 0, suppliers: [] });
    await catalog.createProvider(ADA, own('Mine', 'm'), connection);
    expect((await filesIn('model-catalog')).toSorted()).toEqual([
      expect.stringMatching(/\.json$/),
      expect.stringMatching(/\.json\.corrupt-/),
    ]);
  });

  test('that cannot be written are not told to be unreadable, and stay as they were', async () => {
    const { catalog, folder } = await start();
    await catalog.createProvider(ADA, own('A', 'm'), connection);
    await rm(join(folder, 'local-cli'), { recursive: true });
    await writeFile(join(folder, 'local-cli'), '');
    const change = catalog.createProvider(ADA, own('B', 'm'), connection);
    await expect(change).rejects.not.toThrow('model_catalog_unavailable');
    expect((await catalog.getCatalog('ada')).suppliers).toMatchObject([{ displayName: 'A' }]);
  });

  test('keep every change that is made at the same time as the first look', async () => {
    const { catalog, open } = await start();
    await Promise.all([
      catalog.getCatalog('ada'),
      catalog.createProvider(ADA, own('A', 'm'), connection),
      catalog.getCatalog('ada'),
      catalog.createProvider(ADA, own('B', 'm'), connection),
    ]);
    const { suppliers } = await open().getCatalog('ada');
    expect(suppliers.map(({ displayName }) => displayName)).toEqual(['A', 'B']);
  });

  test('do not change for somebody who has signed out meanwhile', async () => {
    const { catalog } = await start();
    const news = vi.fn();
    catalog.subscribe(news);
    const caller = { ...ADA, lease: { assertCurrent: () => false } };
    await expect(catalog.createProvider(caller, own('A', 'm'), connection)).rejects.toThrow('authentication_required');
    await expect(catalog.replaceOfficial(caller, [official('m')], [])).rejects.toThrow('authentication_required');
    expect(await catalog.getCatalog('ada')).toMatchObject({ catalogRevision: 0, suppliers: [] });
    expect(news).not.toHaveBeenCalled();
  });
});

describe('the service’s models', () => {
  test('are one list for Claude Code, whatever size of window they are sold with', async () => {
    const { catalog } = await start();
    const models = [
      official('big', { vendorType: 'codex', displayName: 'for Codex' }),
      official('small'),
      official('big[1m]', { displayName: 'for Claude' }),
    ];
    const snapshot = await catalog.replaceOfficial(ADA, models, [specification('BIG', 1_000_000)]);
    expect(modelCatalogSnapshotCodec.parse(snapshot).suppliers).toMatchObject([
      {
        supplierId: 'default:claude_code',
        models: [
          { modelId: 'big', displayName: 'for Claude', maximumContextWindowTokens: 1_000_000 },
          { modelId: 'small', maximumContextWindowTokens: 200_000 },
        ],
      },
      { supplierId: 'default:codex', models: [{ modelId: 'big', displayName: 'for Codex' }] },
    ]);
    await catalog.recordNewSessionSelection(ADA, 'claude_code', { supplierId: 'default:claude_code', modelId: 'big' });
    expect(await catalog.findNewSessionSelection('ada')).toMatchObject({ modelId: 'big' });
  });

  test('tell of a change only when there is one, each time with a higher revision', async () => {
    const { catalog } = await start();
    const revisions: number[] = [];
    catalog.subscribe(({ snapshot }) => revisions.push(snapshot.catalogRevision));
    await catalog.replaceOfficial(ADA, [official('a')], []);
    await catalog.replaceOfficial(ADA, [official('a')], []);
    await catalog.createProvider(ADA, own('Mine', 'm'), connection);
    await catalog.replaceOfficial(ADA, [official('b')], []);
    expect(revisions).toEqual([1, 2, 3]);
  });

  test('keep their windows when their specifications fail to arrive, and are forgotten with the sign-in', async () => {
    const { catalog } = await start();
    await catalog.replaceOfficial(ADA, [official('a')], [specification('a', 1_000_000)]);
    const { suppliers } = await catalog.replaceOfficial(ADA, [official('a'), official('b')], []);
    expect(suppliers[0]?.models[0]?.maximumContextWindowTokens).toBe(1_000_000);
    catalog.clearAccountScope();
    expect((await catalog.getCatalog('eve')).suppliers).toEqual([]);
  });

  test.each([
    ['fable-5-latest', 500_000],
    ['Fable-5-2025-09-29', 500_000],
    ['fable-5-20250929', 500_000],
    ['fable-5[1m]', 500_000],
    ['fable-5-2025-02-30', 200_000],
    ['fable', 300_000],
    ['shared', 200_000],
  ])('lend %s their specification: %d tokens', async (modelId, tokens) => {
    const { catalog } = await start();
    const specifications = [
      specification('fable-5', 500_000, ['shared']),
      specification('fable-4', 300_000, ['fable', 'shared', 'fable-5']),
    ];
    await catalog.replaceOfficial(ADA, [official('a')], specifications);
    expect(catalog.projectDiscoveredModels([{ modelId, displayName: 'M' }])).toMatchObject([
      { maximumContextWindowTokens: tokens },
    ]);
  });
});

describe('the user’s providers', () => {
  test('keep the identity of the models that stay', async () => {
    const { catalog, providerId, supplierId } = await withProvider('Mine', 'b', 'c');
    const models = async () => (await catalog.getCatalog('ada')).suppliers[0]!.models;
    const [former] = (await models()).filter(({ modelId }) => modelId === 'b');
    await catalog.recordCommittedSelection(ADA, SESSION, { supplierId, modelId: 'c' });
    await catalog.recordNewSessionSelection(ADA, 'claude_code', { supplierId, modelId: 'c' });

    await catalog.updateProvider(ADA, { providerId, ...own('Renamed', 'a', 'b'), apiKey: undefined });
    expect((await models()).map(({ modelId }) => modelId)).toEqual(['b', 'a']);
    expect((await models())[0]).toMatchObject({ modelConfigId: former?.modelConfigId });
    expect(await catalog.reveal('ada', providerId)).toBe('key of Mine');
    expect(await catalog.findNewSessionSelection('ada')).toBeUndefined();
    expect(await catalog.findSessionSelection('ada', SESSION)).toMatchObject({ modelId: 'c' });
  });

  test('have as limits of their own only those that differ from the service’s', async () => {
    const { catalog } = await start();
    const limit = (maximumOutputTokens: number) =>
      catalog.replaceOfficial(ADA, [], [{ ...specification('a', 1000, ['b']), maximumOutputTokens }]);
    await limit(100);
    const models = [
      { modelId: 'b', displayName: 'b', maximumOutputTokens: 50 },
      { modelId: 'a', displayName: 'a', maximumOutputTokens: 100 },
    ];
    await catalog.createProvider(ADA, { ...own('Mine'), models }, connection);
    const { suppliers } = await limit(200);
    expect(suppliers[0]?.models.map(({ maximumOutputTokens }) => maximumOutputTokens)).toEqual([50, 200]);
  });

  test('take the choices of their sessions along when a model is renamed, and leave them when it is deleted', async () => {
    const { catalog, providerId, supplierId } = await withProvider('Mine', 'a');
    const fork = { ...SESSION, nativeSessionId: 's2' };
    await catalog.recordCommittedSelection(ADA, SESSION, { supplierId, modelId: 'a', requestedReasoningEffort: 'low' });
    await catalog.inheritSessionSelection(ADA, SESSION, fork);
    const modelConfigId = (await catalog.getCatalog('ada')).suppliers[0]!.models[0]!.modelConfigId!;
    await catalog.updateModel(ADA, { providerId, modelConfigId, modelId: 'a2', displayName: 'A' });
    expect(await catalog.findSessionSelection('ada', fork)).toMatchObject({
      modelId: 'a2',
      requestedReasoningEffort: 'low',
    });

    const target = { type: 'model', providerId, modelConfigId } as const;
    expect(await catalog.findBindingImpacts('ada', target)).toHaveLength(2);
    await catalog.deleteTarget(ADA, target);
    expect(await catalog.findSessionSelection('ada', SESSION)).toMatchObject({ supplierId, modelId: 'a2' });
    const late = { ...SESSION, nativeSessionId: 's3' };
    await catalog.inheritSessionSelection(ADA, SESSION, late);
    expect(await catalog.findSessionSelection('ada', late)).toMatchObject({ supplierId, modelId: 'a2' });
    await expect(catalog.findBindingImpacts('ada', target)).rejects.toThrow('model_not_found');
  });

  test.each([
    ['a name that another one has', own(' mine ', 'a')],
    ['a model twice', own('Other', 'a', 'a')],
    [
      'two models of one name',
      {
        ...own('Other'),
        models: [
          { modelId: 'a', displayName: 'X' },
          { modelId: 'b', displayName: 'x ' },
        ],
      },
    ],
  ])('are refused with %s', async (_, provider) => {
    const { catalog } = await withProvider('Mine', 'a');
    await expect(catalog.createProvider(ADA, provider, connection)).rejects.toThrow('model_configuration_conflict');
    expect((await catalog.getCatalog('ada')).suppliers).toHaveLength(1);
  });

  test('never give their key to an address that it was not stored for', async () => {
    const { catalog, providerId, stored } = await withProvider('Mine', 'a');
    expect(JSON.stringify(await stored())).not.toContain('key of Mine');
    expect(await catalog.resolveDiscoveryApiKey('ada', providerId, BASE_URL)).toBe('key of Mine');
    const elsewhere = catalog.resolveDiscoveryApiKey('ada', providerId, `${BASE_URL}/v1`);
    await expect(elsewhere).rejects.toThrow('model_discovery_credentials_required');
    expect(await catalog.revealForAddress('ada', providerId, `${BASE_URL}/v1`)).toBe('key of Mine');
    const stranger = catalog.revealForAddress('ada', providerId, 'https://models.example.org/api');
    await expect(stranger).rejects.toThrow('credential_reentry_required');
  });

  test('need the secure storage of the system', async () => {
    const { catalog, desktop, providerId } = await withProvider('Mine', 'a');
    desktop.hasSecrets = false;
    await expect(catalog.createProvider(ADA, own('B', 'a'), connection)).rejects.toThrow(
      'credential_storage_unavailable',
    );
    await expect(catalog.revealLaunchConnection('ada', providerId)).rejects.toThrow('credential_reentry_required');
    expect((await catalog.getCatalog('ada')).suppliers).toMatchObject([{ credentialState: 'requires_reentry' }]);
  });
});

describe('what sessions can choose', () => {
  test('is offered, proposed and completed from the catalog of who is signed in', async () => {
    const { catalog, supplierId } = await withProvider('Mine', 'mine');
    let authorization: typeof ADA | undefined = ADA;
    const port = new SupplierSelectionPort({ coordinator: catalog, currentAccountContext: () => authorization });
    const vendorType = 'claude_code';
    expect(await port.getProductDefault({ vendorType })).toEqual({ supplierId, modelId: 'mine' });
    expect(await port.getProductDefault({ vendorType: 'codex' })).toBeUndefined();

    await catalog.replaceOfficial(
      ADA,
      [official('a', { defaultReasoningEffort: 'low' })],
      [specification('a', 300_000)],
    );
    const proposed = { supplierId: 'default:claude_code', modelId: 'a', requestedReasoningEffort: 'low' };
    expect(await port.getProductDefault({ vendorType })).toEqual(proposed);
    expect(await port.listAvailable({ vendorType })).toMatchObject([
      { compatibleModelIds: ['a'], maximumContextWindowTokensByModel: { a: 300_000 }, maximumOutputTokensByModel: {} },
      { supplierId, compatibleModelIds: ['mine'] },
    ]);
    const selection = { supplierId, modelId: 'mine' };
    expect(await port.normalizeSelection({ vendorType, selection })).toEqual({
      ...selection,
      requestedReasoningEffort: 'high',
    });
    expect(await port.normalizeSelection({ vendorType, selection: { supplierId, modelId: 'gone' } })).toBeUndefined();
    expect(await port.getSupplierKind({ vendorType, selection })).toBe('custom');

    await port.setNewSessionSelection({ accountId: 'ada', vendorType, selection });
    expect(await port.getNewSessionSelection()).toEqual({ vendorType, ...selection });
    const forEve = port.setNewSessionSelection({ accountId: 'eve', vendorType, selection });
    await expect(forEve).rejects.toThrow('authentication_required');
    authorization = undefined;
    await expect(port.listAvailable({ vendorType })).rejects.toThrow('authentication_required');
  });
});
