import { expect, test } from 'vitest';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import {
  CliCredentialResolutionError,
  CompositeCredentialResolver,
  type CredentialResolutionRequest,
  type CredentialRoute,
  CredentialSnapshot,
  type LaunchConnection,
  resolveCliCredential,
  type SupplierOption,
} from './index.ts';

const providerId = '6f1b7a3e-8c51-4d5f-9a63-0d9f1f3c2b10';
const custom: CredentialResolutionRequest = {
  supplierId: `custom:${providerId}`,
  modelId: 'm1',
  vendorType: 'claude_code',
  operation: 'start',
};
const official: CredentialResolutionRequest = { ...custom, supplierId: 'default:claude_code' };

const supplier: CatalogSupplier = {
  supplierId: custom.supplierId,
  supplierKind: 'custom',
  providerId,
  vendorType: 'claude_code',
  availableVendorTypes: ['claude_code', 'codex'],
  credentialState: 'configured',
  editable: true,
  displayName: 'Own provider',
  wireProtocol: 'openai_responses',
  baseUrl: 'http://127.0.0.1:9',
  models: [{ modelId: 'm1', displayName: 'M1', reasoningEfforts: [] }],
};
const connection: LaunchConnection = {
  apiKey: 'own-key',
  wireProtocol: 'openai_responses',
  inferenceEndpoint: 'http://127.0.0.1:9/v1/responses',
};

interface World {
  options?: Partial<SupplierOption>[];
  supplier?: Partial<CatalogSupplier>;
  connection?: Partial<LaunchConnection> | 'fails';
  accountId?: string | undefined;
}

function resolverIn(world: World) {
  return new CompositeCredentialResolver({
    supplierSelectionPort: {
      listAvailable: async ({ vendorType }) =>
        (world.options ?? [{}, { supplierId: `default:${vendorType}` }]).map((option) => ({
          supplierId: custom.supplierId,
          displayName: 'A supplier',
          vendorType,
          compatibleModelIds: ['m2', 'm1', 'm2'],
          maximumContextWindowTokensByModel: { m1: 1_000_000 },
          maximumOutputTokensByModel: {},
          ...option,
        })),
    },
    subscriptionProvider: {
      withCredential: async (callback) =>
        await callback(
          {
            apiKey: 'subscription-key',
            claude: { baseUrl: 'http://127.0.0.1:8/claude', authEnv: 'ANTHROPIC_AUTH_TOKEN' },
            codex: { baseUrl: 'http://127.0.0.1:8/codex' },
          },
          'account',
        ),
    },
    modelCatalog: {
      getCatalog: async () => ({
        schemaVersion: 1,
        catalogRevision: 1,
        suppliers: [{ ...supplier, ...world.supplier }],
      }),
      revealLaunchConnection: async () => {
        if (world.connection === 'fails') throw new Error('credential_reentry_required');
        return { ...connection, ...world.connection };
      },
    },
    getAccountId: () => ('accountId' in world ? world.accountId : 'account'),
  });
}

const credentialOf = (request: CredentialResolutionRequest, world: World = {}) =>
  resolveCliCredential(resolverIn(world), request).then((snapshot) =>
    snapshot.withCredential((found) => ({ ...found })),
  );

test.each<[string, CredentialResolutionRequest, World, object]>([
  [
    'the subscription serves Claude Code',
    official,
    {},
    { baseUrl: 'http://127.0.0.1:8/claude', apiKey: 'subscription-key', authEnv: 'ANTHROPIC_AUTH_TOKEN' },
  ],
  [
    'the subscription serves Codex',
    { ...official, supplierId: 'default:codex', vendorType: 'codex' },
    {},
    { baseUrl: 'http://127.0.0.1:8/codex', apiKey: 'subscription-key', wireApi: 'responses' },
  ],
  [
    'Codex adds the last segment of the endpoint itself',
    { ...custom, vendorType: 'codex' },
    {},
    { baseUrl: 'http://127.0.0.1:9/v1', apiKey: 'own-key', wireApi: 'responses' },
  ],
  [
    'Claude Code speaks to a provider of its own protocol directly',
    custom,
    {
      supplier: { wireProtocol: 'anthropic_messages' },
      connection: { wireProtocol: 'anthropic_messages', claudeBaseUrl: 'http://127.0.0.1:9' },
    },
    { baseUrl: 'http://127.0.0.1:9', apiKey: 'own-key', authEnv: 'ANTHROPIC_API_KEY' },
  ],
  [
    'and to any other through the bridge',
    custom,
    {},
    {
      baseUrl: 'http://127.0.0.1:9',
      apiKey: 'own-key',
      authEnv: 'ANTHROPIC_API_KEY',
      bridgeRoute: { upstreamEndpoint: connection.inferenceEndpoint, upstreamProtocol: 'openai_responses' },
    },
  ],
])('%s', async (_, request, world, expected) => {
  expect(await credentialOf(request, world)).toEqual({ vendorType: request.vendorType, model: 'm1', ...expected });
});

test.each<[string, CredentialResolutionRequest, World, string, string]>([
  ['two suppliers fit', custom, { options: [{}, {}] }, 'provider_unavailable', 'selection'],
  [
    'the official supplier belongs to the other agent',
    { ...official, supplierId: 'default:codex' },
    { options: [{ supplierId: 'default:codex' }] },
    'provider_unavailable',
    'selection',
  ],
  ['nobody is signed in', custom, { accountId: undefined }, 'authentication_required', 'authentication'],
  [
    'the key has to be entered again',
    custom,
    { supplier: { credentialState: 'requires_reentry' } },
    'provider_unavailable',
    'selection',
  ],
  ['the key cannot be read', custom, { connection: 'fails' }, 'credential_resolution_failed', 'credential'],
  [
    'the provider was edited in between',
    custom,
    { connection: { wireProtocol: 'openai_chat_completions' } },
    'credential_resolution_failed',
    'credential',
  ],
  [
    'Codex cannot speak the protocol',
    { ...custom, vendorType: 'codex' },
    {
      supplier: { wireProtocol: 'openai_chat_completions' },
      connection: { wireProtocol: 'openai_chat_completions' },
    },
    'provider_unavailable',
    'selection',
  ],
])('no route when %s', async (_, request, world, code, stageOrCategory) => {
  const error = await credentialOf(request, world).catch((thrown: unknown) => thrown);
  expect(error).toBeInstanceOf(CliCredentialResolutionError);
  const info = (error as CliCredentialResolutionError).toErrorInfo();
  expect(info).toMatchObject({ code, message: code });
  expect([info.stage, info.category]).toContain(stageOrCategory);
});

test('a route carries the models to change to, once each, and the known limits', async () => {
  const snapshot = await resolveCliCredential(resolverIn({}), custom);
  const { compatibleModelIds, capabilities } = snapshot.withRoute((route) => route);
  expect(compatibleModelIds).toEqual(['m2', 'm1']);
  expect(capabilities).toEqual({ maximumContextWindowTokens: 1_000_000 });
});

test('an answer to another question is refused', async () => {
  const route: CredentialRoute = {
    supplierId: official.supplierId,
    vendorType: 'claude_code',
    modelId: 'm1',
    compatibleModelIds: ['m1'],
    credential: { vendorType: 'claude_code', baseUrl: 'b', apiKey: 'k', model: 'm1', authEnv: 'ANTHROPIC_API_KEY' },
    capabilities: {},
  };
  const resolved = (change: Partial<CredentialRoute>) =>
    resolveCliCredential({ resolve: async () => ({ ...route, ...change }) }, official);
  await expect(resolved({})).resolves.toBeInstanceOf(CredentialSnapshot);
  for (const change of [
    { supplierId: 'default:codex' },
    { compatibleModelIds: ['m2'] },
    { compatibleModelIds: ['m1', ' m2'] },
    { credential: { ...route.credential, model: 'm2' } },
    { credential: { ...route.credential, apiKey: '' } },
    { capabilities: { maximumOutputTokens: 0 } },
  ]) {
    await expect(resolved(change)).rejects.toThrow('CLI credential resolver returned an invalid snapshot');
  }
});

test('a snapshot can be neither written down nor used after its end', async () => {
  const snapshot = await resolveCliCredential(resolverIn({}), official);
  expect(() => JSON.stringify({ snapshot })).toThrow('Credential snapshots are not serializable');
  snapshot.dispose();
  snapshot.dispose();
  expect(() => snapshot.withCredential(({ apiKey }) => apiKey)).toThrow('Credential snapshot has expired');
});
