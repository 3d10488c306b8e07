// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { effectScope } from 'vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import type { CatalogModel, CatalogSupplier, DiscoveredModel } from '#shared-types/model-catalog.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useModelProvidersStore } from '#pages/stores/models/model-providers.ts';
import { useProviderForm } from './provider-form.ts';

const model = (modelId: string, more: Partial<CatalogModel> = {}): CatalogModel => ({
  modelId,
  displayName: modelId,
  reasoningEfforts: [],
  maximumContextWindowTokens: 200_000,
  ...more,
});
const supplier = (more: Partial<CatalogSupplier>): CatalogSupplier => ({
  supplierKind: 'custom',
  credentialState: 'configured',
  editable: true,
  supplierId: 'custom:id',
  vendorType: 'claude_code',
  availableVendorTypes: ['claude_code'],
  displayName: 'Own',
  models: [],
  ...more,
});
/**
 * The two models differ on purpose: `old` has a limit on output and no window of its own, `wide`
 * has an override for its window and no limit on output.
 */
const stored = supplier({
  providerId: 'id',
  baseUrl: 'https://models.example',
  wireProtocol: 'anthropic_messages',
  models: [model('old', { maximumOutputTokens: 64_000 }), model('wide', { maximumContextWindowTokensOverride: 5 })],
});
/**
 * The catalogue's own entry for `old`. A new row with that ID takes its limit of 64,000 from here.
 */
const official = supplier({ supplierKind: 'official', models: [model('old', { maximumOutputTokens: 64_000 })] });

/**
 * Loads the catalogue into the store first, then creates the form, with a stored provider to edit
 * or none for a new one. `Taken` is there so that a name can collide.
 */
async function open(provider?: CatalogSupplier) {
  startTestPage();
  const other = supplier({ supplierId: 'custom:other', providerId: 'other', displayName: 'Taken' });
  const catalog = { schemaVersion: 1, catalogRevision: 1, suppliers: [official, other] };
  const host = {
    getModelCatalog: async () => ({ ok: true, data: catalog }),
    subscribeModelCatalog: () => () => {},
    discoverCustomProviderModels: vi.fn(async (_request: object): Promise<object> => ({ ok: true, data: found })),
    testCustomProviderConnection: vi.fn(async (_request: object): Promise<object> => ({ ok: true, data: {} })),
    createCustomProvider: vi.fn(async (_request: object) => ({ ok: true, data: catalog })),
    updateCustomProvider: vi.fn(async (_request: object) => ({ ok: true, data: catalog })),
  };
  // Declared after the host that reads it, which works because the read happens only when
  // discovery is called. `discover` fills it just before.
  let found: DiscoveredModel[] = [];
  setPlatformAdapter({ modelSettings: host } as unknown as PlatformAdapter);
  await useModelProvidersStore().initialize();
  // The form runs outside a component, so this scope owns its watchers. Stopping it stands for
  // leaving the form.
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const form: ReturnType<typeof useProviderForm> = scope.run(() =>
    useProviderForm(provider, (rows) => void (form.rows.value = rows)),
  )!;
  // Returns the rows in short form: the ID alone for a model that is switched on, in brackets for
  // one that is off. `(new)` is thus found but not chosen.
  const discover = async (...models: DiscoveredModel[]) => {
    found = models;
    await form.discoverModels();
    return form.rows.value.map(({ modelId, enabled }) => (enabled ? modelId : `(${modelId})`));
  };
  const lastToast = () => useUiFeedbackStore().toasts.at(-1)?.message;
  return { ...form, host, scope, discover, lastToast };
}

it('finds the models of a stored provider without its key leaving the host', async () => {
  const { host, form, discover } = await open(stored);
  await discover(model('old'));
  const baseUrl = 'https://models.example';
  // With no key typed, the request carries the provider's ID and no key at all.
  expect(host.discoverCustomProviderModels).toHaveBeenLastCalledWith({ baseUrl, providerId: 'id' });
  // The spaces around a pasted key are cut off before it is sent.
  form.apiKey = ' new ';
  await discover(model('old'));
  expect(host.discoverCustomProviderModels).toHaveBeenLastCalledWith({ baseUrl, providerId: 'id', apiKey: 'new' });
});

it('tries a key when the user pauses, but never on an address that is being typed', async () => {
  const { host, form } = await open(stored);
  vi.useFakeTimers();
  const type = async (field: 'apiKey' | 'baseUrl', text: string, pause: number) => {
    form[field] = text;
    await vi.advanceTimersByTimeAsync(pause);
  };
  // `ne` is overtaken after 200 ms, and `new` rests for 300 ms and is tried. `newer` is still
  // waiting when the address changes, which cancels it. The half-typed address then starts
  // nothing, even in 5 seconds. One call is left.
  await type('apiKey', 'ne', 200);
  await type('apiKey', 'new', 300);
  await type('apiKey', 'newer', 200);
  await type('baseUrl', 'https://models.ex', 5000);
  expect(host.discoverCustomProviderModels.mock.calls).toEqual([
    [{ baseUrl: 'https://models.example', providerId: 'id', apiKey: 'new' }],
  ]);
});

it('waits for no answer from an address that was corrected, and not before the press that left its field', async () => {
  const { host, form, isDiscovering, isTesting, testConnection, discoverModels, discoverSoon } = await open(stored);
  vi.useFakeTimers();
  // Promises that never settle stand for a host that hangs. If the form waited for them, both
  // flags would stay true for good.
  host.discoverCustomProviderModels.mockReturnValueOnce(new Promise(() => {}));
  host.testCustomProviderConnection.mockReturnValueOnce(new Promise(() => {}));
  void discoverModels();
  void testConnection();
  expect([isDiscovering.value, isTesting.value]).toEqual([true, true]);
  // The new address makes both running requests worthless, so the form has to be free again at
  // once, before any timer has run.
  form.baseUrl = 'https://other.example';
  discoverSoon();
  expect([isDiscovering.value, isTesting.value]).toEqual([false, false]);
  await vi.advanceTimersByTimeAsync(300);
  // The first call is the one that hangs, the second the one that `discoverSoon` made after its
  // 300 ms.
  expect(host.discoverCustomProviderModels).toHaveBeenCalledTimes(2);
});

it('says beside the address what is wrong with it', async () => {
  const { host, faults, discover } = await open(stored);
  host.discoverCustomProviderModels.mockResolvedValue(errorResult('$.baseUrl: URL credentials are not allowed'));
  await discover();
  // The comparison is with the whole object, so the fault must stand beside the address and
  // nowhere else.
  expect(faults.value).toEqual({ baseUrl: expect.stringContaining('web address') });
});

it('blames no automatic detection for the protocol that the user chose', async () => {
  // The stored provider names its protocol, so nothing was detected and a message about detection
  // would mislead. The general text is expected instead.
  const { host, testConnection, lastToast } = await open(stored);
  host.testCustomProviderConnection.mockResolvedValue(errorResult('provider_protocol_detection_failed'));
  await testConnection();
  expect(lastToast()).toBe('Connection test failed');
});

it('keeps what the user did to the list of models', async () => {
  const { rows, removeRow, setModelId, forgetDismissed, discover } = await open(stored);
  const larger = model('wide', { maximumContextWindowTokens: 9, maximumOutputTokens: 7 });
  // Rows keep their order whatever the order of the answer, and a model that was not in the list
  // is added at the end, switched off.
  expect(await discover(model('new'), larger, model('old'))).toEqual(['old', 'wide', '(new)']);
  // Discovery fills gaps only: the window stays at 200000 against the 9 that was found, while the
  // empty limit on output takes the 7.
  expect(rows.value[1]).toMatchObject({ contextWindow: '200000', outputLimit: '7' });
  removeRow(rows.value[2]!);
  // Renaming `wide` also dismisses the old ID, so discovery doesn't add it again beside the
  // renamed row. `old` stays although this answer leaves it out.
  setModelId(rows.value[1]!, ' other ');
  expect(await discover(model('new'), larger)).toEqual(['old', 'other']);
  forgetDismissed();
  // Once the dismissals are forgotten, the removed model and the former ID both come back,
  // switched off like other finds.
  expect(await discover(model('new'), larger)).toEqual(['old', 'other', '(new)', '(wide)']);
});

it('drops an answer about another address, or for a form that was left', async () => {
  const { form, host, scope, discover, lastToast } = await open(stored);
  // Not awaited yet: the address has to change while the answer is under way. The rows then stay
  // without `new`.
  const answer = discover(model('new'));
  form.baseUrl = 'https://other.example';
  expect(await answer).toEqual(['old', 'wide']);
  host.discoverCustomProviderModels.mockResolvedValue(errorResult('model_discovery_failed'));
  const late = discover();
  // The form is left before the failure arrives, so nobody must be told of it.
  scope.stop();
  await late;
  expect(lastToast()).toBeUndefined();
});

it('stores only what the user chose', async () => {
  const { rows, host, save } = await open(stored);
  Object.assign(rows.value[1]!, { contextWindow: '300000', outputLimit: '8000' });
  expect(await save()).toBe(true);
  // `old` goes out without a window, because nobody set one for it; its limit was stored. The
  // texts typed for `wide` go out as numbers.
  expect(host.updateCustomProvider).toHaveBeenCalledExactlyOnceWith({
    providerId: 'id',
    name: 'Own',
    baseUrl: 'https://models.example',
    protocolSelection: 'anthropic_messages',
    models: [
      { modelId: 'old', displayName: 'old', maximumOutputTokens: 64_000 },
      { modelId: 'wide', displayName: 'wide', maximumContextWindowTokens: 300_000, maximumOutputTokens: 8000 },
    ],
  });
});

it.each([
  ['a limit of 0', { outputLimit: '0' }, /positive/],
  ['half a token', { hasOwnWindow: true, contextWindow: '1.5' }, /positive/],
  ['a model twice', { modelId: 'old' }, /ID of its own/],
  ['a model without a name', { modelId: '' }, /ID of its own/],
])('refuses %s unless the model is left out', async (_, change, reason) => {
  const { rows, faults, host, save } = await open(stored);
  Object.assign(rows.value[1]!, change);
  // A fault shows only after an attempt to save, so nobody is blamed while still typing.
  expect(faults.value.models).toBeUndefined();
  expect(await save()).toBe(false);
  expect(faults.value.models).toMatch(reason);
  // Once shown, the fault follows the rows without a further attempt. A row that is switched off
  // is not checked, since it would not be stored.
  rows.value[1]!.enabled = false;
  expect(faults.value.models).toBeUndefined();
  expect(await save()).toBe(true);
  // One call in all: the refused attempt must not have reached the host.
  expect(host.updateCustomProvider).toHaveBeenCalledOnce();
});

it('a new provider needs its key', async () => {
  const { form, rows, faults, host, addRow, setModelId, save } = await open();
  Object.assign(form, { name: 'New', baseUrl: 'https://models.example' });
  addRow();
  setModelId(rows.value[0]!, 'old');
  // The limit comes from the official `old` in the catalogue, filled in when the ID was set.
  // Saving fails all the same, and the next line shows that the key is the only reason.
  expect([rows.value[0]!.outputLimit, await save()]).toEqual(['64000', false]);
  expect(faults.value).toEqual({ apiKey: 'Fill this in' });
  form.apiKey = 'key';
  expect([await save(), host.createCustomProvider.mock.calls.length]).toEqual([true, 1]);
});

it('no two providers and no two models get one name', async () => {
  const { form, rows, faults, host, save } = await open(stored);
  // Names are compared without outer spaces and without regard to case, so this one meets `Taken`.
  form.name = ' taken ';
  // Equal to `old` by the same rule, but a model's name is not refused: on saving, it gives way to
  // the ID `wide`.
  rows.value[1]!.displayName = ' OLD ';
  expect([await save(), faults.value.name]).toEqual([false, 'Another provider has this name']);
  form.name = 'Free';
  expect([await save(), faults.value.name]).toEqual([true, undefined]);
  // The first attempt was refused before it got to the host, so call 0 is that of the second.
  const [{ models }] = host.updateCustomProvider.mock.calls[0] as [{ models: object[] }];
  expect(models).toMatchObject([{ displayName: 'old' }, { displayName: 'wide' }]);
});

it('models with long IDs that begin alike can be stored', async () => {
  const { rows, host, setModelId, save } = await open(stored);
  const id = `arn:aws:bedrock:${'x'.repeat(100)}`;
  // Each ID has 117 characters: 16 of prefix, 100 times `x` and the digit that tells them apart.
  // Cut to the 100 that a name may have, both would read the same.
  rows.value.forEach((row, place) => setModelId(row, `${id}${place}`));
  expect(await save()).toBe(true);
  const [{ models }] = host.updateCustomProvider.mock.calls[0] as [{ models: { displayName: string }[] }];
  // The second name gives up 4 characters to make room for ` (2)`, so 96 and 4 again make 100.
  expect(models).toMatchObject([{ displayName: id.slice(0, 100) }, { displayName: `${id.slice(0, 96)} (2)` }]);
});
