// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import type { ModelCatalogChangedEvent, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useModelProvidersStore } from './model-providers.ts';

const catalog = (catalogRevision: number): ModelCatalogSnapshot => ({
  schemaVersion: 1,
  catalogRevision,
  suppliers: [],
});

/** A host that answers with one revision after the other, and with the last one from then on. */
function open(...revisions: number[]) {
  startTestPage();
  // Until the store subscribes, and again after it unsubscribes, a push is heard by nobody.
  let tell = (_event: ModelCatalogChangedEvent): void => {};
  // Each call uses up one revision; when none is left, the answer is revision 0.
  const getModelCatalog = vi.fn(async () => ({ ok: true, data: catalog(revisions.shift() ?? 0) }));
  const createCustomProvider = vi.fn(async (): Promise<object> => ({ ok: true, data: catalog(5) }));
  const subscribeModelCatalog = (listener: typeof tell) => {
    tell = listener;
    return () => (tell = () => {});
  };
  const modelSettings = { getModelCatalog, createCustomProvider, subscribeModelCatalog };
  setPlatformAdapter({ modelSettings } as unknown as PlatformAdapter);
  const store = useModelProvidersStore();
  // News may start a fetch that nobody awaits. Loading is raised within `tell`, so waiting for its
  // end gives the revision after that fetch.
  const push = async (revision: number): Promise<number | undefined> => {
    tell({ type: 'model_catalog.changed', snapshot: catalog(revision) });
    await vi.waitUntil(() => !store.loading);
    return store.snapshot?.catalogRevision;
  };
  return { store, push, getModelCatalog, createCustomProvider };
}
const provider = { name: 'n', baseUrl: 'http://localhost', apiKey: 'k', models: [] };

// At revision 4, news of 3 and 4 is ignored, and 5 is taken as pushed, without a fetch. 7 leaves
// out 6, so the host is asked and answers 8.
it('follows the host in the order of its revisions', async () => {
  const { store, push, getModelCatalog } = open(4, 8);
  expect(await store.initialize()).toBe(true);
  expect([await push(3), await push(4), await push(5)]).toEqual([4, 4, 5]);
  expect(getModelCatalog).toHaveBeenCalledTimes(1);
  expect(await push(7)).toBe(8);
  expect(getModelCatalog).toHaveBeenCalledTimes(2);
});

// News of 9 joins the fetch under way, which brings 8. That is less than 9, so one more fetch
// follows. It brings 8 again and the store rests there: the third answer is never asked for.
it('asks once more when the first answer is older than the news', async () => {
  const { store, push, getModelCatalog } = open(8, 8, 9);
  const loaded = store.initialize();
  await push(9);
  await loaded;
  await vi.waitUntil(() => !store.loading);
  expect([getModelCatalog.mock.calls.length, store.snapshot?.catalogRevision]).toEqual([2, 8]);
});

// The host answers each creation with revision 5. The first time 5 is already held, the second
// time 6 is, and 6 stays; both count as success because there was an answer.
it('a change succeeds although news of it, or of later ones, came first', async () => {
  const { store, push, createCustomProvider } = open(4);
  await store.initialize();
  await push(5);
  expect(await store.createProvider(provider)).toBe(true);
  await push(6);
  expect([await store.createProvider(provider), store.snapshot?.catalogRevision]).toEqual([true, 6]);
  createCustomProvider.mockResolvedValue(errorResult('provider_conflict'));
  expect([await store.createProvider(provider), store.error?.code]).toEqual([false, 'provider_conflict']);
});

// The end of the account resets the store at once, so loading is false before the first answer, 4,
// arrives and is dropped. The push of 2 finds no listener, and the next `initialize` takes
// revision 1, as nothing higher is remembered.
it('nothing of an account reaches the next one', async () => {
  const { store, push } = open(4, 1);
  const loaded = store.initialize();
  void endAccount();
  expect([store.loading, await loaded, store.snapshot]).toEqual([false, false, null]);
  expect(await push(2)).toBeUndefined();
  expect([await store.initialize(), store.snapshot?.catalogRevision]).toEqual([true, 1]);
});
