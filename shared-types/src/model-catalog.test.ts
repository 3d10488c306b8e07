/*
 * Checks the codecs of the model catalog in both directions: requests that go in, and snapshots
 * that come out. Small valid records are shared by the cases, which spread them and change one or
 * two members. Accepted values are compared strictly, so a member left behind as undefined would
 * fail; refusals are compared by their message, which holds both the place and the reason.
 */
import { describe, expect, it } from 'vitest';
import * as catalog from './model-catalog.ts';

const providerId = '11111111-1111-4111-8111-111111111111';
const model = { modelId: 'm1', displayName: 'Model one' };
const provider = { name: 'Mine', baseUrl: 'https://models.example', apiKey: 'key', models: [model] };
const official = {
  vendorType: 'codex',
  modelId: 'm1',
  displayName: 'Model one',
  provider: 'Maker',
  modelGroup: 'Group',
  reasoningEfforts: [],
};
const specification = { maximumContextWindowTokens: 1, modelId: 'm1', provider: 'Maker', aliases: [] };
/**
 * The supplierId is built from the providerId because the codec demands that pair of a custom
 * supplier.
 */
const supplier = {
  supplierId: `custom:${providerId}`,
  providerId,
  displayName: 'Mine',
  vendorType: 'claude_code',
  availableVendorTypes: [],
  supplierKind: 'custom',
  editable: true,
  credentialState: 'configured',
  models: [{ ...model, reasoningEfforts: ['high'] }],
};
/**
 * Places the change in the only supplier, hence the "$.suppliers[0]" in the messages expected
 * below.
 */
const snapshot = (change: object) => ({
  schemaVersion: 1,
  catalogRevision: 3,
  suppliers: [{ ...supplier, ...change }],
});

describe('requests of the model catalog', () => {
  // The address loses its blanks first and then all three slashes at its end. The model id comes
  // back as "m1", so the expected models are those of the shared provider.
  it('trims ids and addresses, but keeps the key as it was entered', () => {
    const given = {
      ...provider,
      baseUrl: ' https://models.example/v1/// ',
      apiKey: ' key ',
      models: [{ ...model, modelId: ' m1 ' }],
    };
    expect(catalog.createProviderInputCodec.parse(given)).toStrictEqual({
      ...provider,
      baseUrl: 'https://models.example/v1',
      apiKey: ' key ',
    });
  });

  // The null is dropped together with its key, which leaves exactly the shared record.
  it('takes null for a limit that the service does not know', () => {
    const models = [{ ...official, maximumOutputTokens: null }];
    expect(catalog.replaceOfficialCatalogInputCodec.parse({ models, specifications: [] }).models).toStrictEqual([
      official,
    ]);
  });

  // In the last case 30 February makes one entry unreadable, and the good entry before it is lost
  // as well.
  it.each([
    ['readable', [{ ...specification, maximumOutputTokens: null }], [specification]],
    ['no list', 'none', []],
    ['one unreadable', [specification, { ...specification, releaseDate: '2024-02-30' }], []],
  ])('specifications: %s', (_case, specifications, kept) => {
    const parsed = catalog.replaceOfficialCatalogInputCodec.parse({ models: [], specifications });
    expect(parsed.specifications).toStrictEqual(kept);
  });

  const {
    createProviderInputCodec: create,
    discoverModelsInputCodec: discover,
    previewDeletionInputCodec: preview,
  } = catalog;
  const baseUrl = (text: string) => ({ ...provider, baseUrl: text });
  // Several cases guard an order or an edge. A bare "?" has to be found in the text, as a parsed
  // URL shows an empty query for it. The empty baseUrl is not what gets reported, because the
  // credential is checked before it. The replaced "4" turns the third group of the id into "A111".
  // A null limit is refused when a user adds a model, although the service may send one.
  it.each([
    [create, baseUrl('ftp://models.example'), '$.baseUrl: expected absolute HTTP or HTTPS URL'],
    [create, baseUrl('https://a:b@models.example'), '$.baseUrl: URL credentials, query, and fragment are not allowed'],
    [create, baseUrl('https://models.example/?'), '$.baseUrl: URL credentials, query, and fragment are not allowed'],
    [create, baseUrl('https://models.example/a\nX-Other: b'), '$.baseUrl: control characters are not allowed'],
    [create, { ...provider, models: [] }, '$.models: expected at least one model'],
    [create, { ...provider, models: Array(1001).fill(model) }, '$.models: expected at most 1000 models'],
    [
      create,
      { ...provider, protocolSelection: undefined },
      '$.protocolSelection: expected a supported provider wire protocol',
    ],
    [discover, { baseUrl: '' }, '$.apiKey: apiKey or providerId is required'],
    [
      discover,
      { baseUrl: 'https://a.example', providerId: providerId.replace('4', 'A') },
      '$.providerId: expected lowercase UUID',
    ],
    [
      catalog.addModelInputCodec,
      { providerId, ...model, maximumOutputTokens: null },
      '$.maximumOutputTokens: expected positive safe integer',
    ],
    [
      preview,
      { target: { type: 'provider', providerId, modelConfigId: providerId } },
      '$.target.modelConfigId: provider target cannot include modelConfigId',
    ],
    [preview, { target: { type: 'model', providerId } }, '$.target.modelConfigId: expected string'],
    [preview, { target: { type: 'all', providerId } }, '$.target.type: expected provider or model'],
  ])('refuses with the place and the reason: case %#', (codec, value, message) => {
    expect(codec.safeParse(value)).toMatchObject({ success: false, error: { message } });
  });
});

describe('answers of the model catalog', () => {
  it('accepts a snapshot', () => {
    expect(catalog.modelCatalogSnapshotCodec.parse(snapshot({}))).toStrictEqual(snapshot({}));
  });

  // The first change has two faults, and the message shows that the identity is checked before the
  // models.
  it.each([
    [
      { supplierId: 'custom:other', models: 'wrong as well' },
      '$.suppliers[0].providerId: custom supplier identity mismatch',
    ],
    [{ supplierKind: 'official' }, '$.suppliers[0].providerId: official supplier cannot have providerId'],
    [{ availableVendorTypes: ['codex', 'codex'] }, '$.suppliers[0].availableVendorTypes: expected unique vendor types'],
    [{ extra: 1 }, '$.suppliers[0].extra: unknown field'],
  ])('refuses a supplier: case %#', (change, message) => {
    expect(catalog.modelCatalogSnapshotCodec.safeParse(snapshot(change))).toMatchObject({ error: { message } });
    // The same message is expected from the event: places are counted from the snapshot, without a
    // "$.snapshot" in front.
    const event = { type: 'model_catalog.changed', snapshot: snapshot(change) };
    expect(catalog.modelCatalogChangedEventCodec.safeParse(event)).toMatchObject({ error: { message } });
  });
});
