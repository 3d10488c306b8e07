// @vitest-environment happy-dom
import { effectScope } from 'vue';
import { expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { modelCatalogSource } from '#pages/local-cli-chat/model-catalog-source.ts';
import { getPlatformAdapter, setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useModelCatalogSession } from './model-catalog-session.ts';

// With the service failing, the outcome hangs on the host's snapshot: one supplier with one model
// gives true, no suppliers give false.
it.each([
  ['goes on with the providers of the user', [{ models: [{ modelId: 'own' }] }], true],
  ['has nothing to go on with', [], false],
])('the chat %s while the service is away', async (_, suppliers, expected) => {
  const { service } = startTestPage();
  service['GET /api/app/model-definitions'] = () => reply(503);
  const data = { schemaVersion: 1, catalogRevision: 1, suppliers };
  const modelSettings = { getModelCatalog: async () => ({ ok: true, data }), subscribeModelCatalog: () => () => {} };
  setPlatformAdapter({ ...getPlatformAdapter(), modelSettings } as unknown as PlatformAdapter);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const scope = effectScope();
  // The scope owns the window listeners, so stopping it at the end removes them.
  scope.run(useModelCatalogSession);
  // Goes through the source that the session module registered when it was imported, and so
  // reaches its fallback, not the plain synchronizing.
  expect(await modelCatalogSource.synchronizeOfficialModelCatalog('a', 1, true)).toBe(expected);
  scope.stop();
});
