/*
 * Holds the host's model catalog for the page and sends the user's changes to it. Questions to the
 * host pass through `ask`, which counts the activity, records the error and drops answers for an
 * account that has left. Snapshots from answers and from pushed news meet in one mirror, ordered
 * by revision. `initialize` has to be called for the store to follow the news. At the end of an
 * account everything but `supported` goes back to its start.
 */
import { defineStore } from 'pinia';
import { computed, reactive, ref, shallowRef } from 'vue';
import { hostMirror } from '#pages/client/host-mirror.ts';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type {
  DeletionPreview,
  DiscoveredModel,
  ModelCatalogChangedEvent,
  ModelCatalogSnapshot,
  ModelDeletionTarget,
} from '#shared-types/model-catalog.ts';
import type { ModelSettingsBridge } from '#shared-types/page-bridge.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { getModelSettingsBridge } from '#pages/platform/index.ts';
import { synchronizeOfficialModelCatalog } from './official-models.ts';

type Input<Operation extends keyof ModelSettingsBridge> = Parameters<ModelSettingsBridge[Operation]>[0];
type Activity = 'loading' | 'saving' | 'discovering' | 'testingConnection' | 'deleting';

/**
 * Counts and not flags, since two works of one kind may overlap. `running` is a copy, so this
 * stays at zero for `reset`.
 */
const idle = { loading: 0, saving: 0, discovering: 0, testingConnection: 0, deleting: 0 };

/** The host's catalog of models, the service's and those of the user's own providers. */
export const useModelProvidersStore = defineStore('modelProviders', () => {
  // The revision tells the mirror which of two snapshots is newer.
  const mirror = hostMirror(getModelSettingsBridge, ({ catalogRevision }: ModelCatalogSnapshot) => catalogRevision);
  const { snapshot, error } = mirror;
  const deletionImpact = shallowRef<DeletionPreview | null>(null);
  const supported = ref(getModelSettingsBridge().supported);
  const running = reactive({ ...idle });
  const is = (activity: Activity) => computed(() => running[activity] > 0);

  const suppliersOf = (kind: 'official' | 'custom') =>
    computed(() => snapshot.value?.suppliers.filter(({ supplierKind }) => supplierKind === kind) ?? []);

  // The fetch under way, shared by whoever asks for a refresh meanwhile.
  let fetching: Promise<boolean> | undefined;
  // The highest revision heard of in news. It may be ahead of the snapshot held, and `catchUp`
  // compares the two.
  let newestPushed = 0;
  const heldRevision = (): number => snapshot.value?.catalogRevision ?? 0;

  async function during<T>(activity: Activity, work: () => Promise<T>): Promise<T> {
    const account = accountTicket();
    running[activity] += 1;
    try {
      return await work();
    } finally {
      // `reset` has already set the counts to zero for the next account. A late decrement would
      // leave -1, and the next account's first fetch would then count as 0, not loading.
      if (account.isCurrent) running[activity] -= 1;
    }
  }

  /** The host's answer. Nothing after a failure, which stays in `error`, and nothing for an account that has left. */
  async function ask<T>(
    activity: Activity,
    call: (api: ModelSettingsBridge) => Promise<ResultEnvelope<T>>,
  ): Promise<T | null> {
    const account = accountTicket();
    const answer = await during(activity, () => call(getModelSettingsBridge().api));
    if (!account.isCurrent) return null;
    // A success also clears the error of an earlier question, whatever its activity was.
    error.value = answer.ok ? null : answer.error;
    return answer.ok ? answer.data : null;
  }

  /** Whether there is an answer. News of later changes may have overtaken it: sessions follow a deletion with theirs. */
  function accept(next: ModelCatalogSnapshot | null): boolean {
    // The mirror keeps the newer snapshot. With 6 held and 5 answered, 6 stays and the result is
    // still true.
    if (next) mirror.accept(next);
    return next !== null;
  }

  const change = async (call: (api: ModelSettingsBridge) => Promise<ResultEnvelope<ModelCatalogSnapshot>>) =>
    accept(await ask('saving', call));

  function refresh(): Promise<boolean> {
    supported.value = getModelSettingsBridge().supported;
    const run = (fetching ??= ask('loading', (api) => api.getModelCatalog())
      .then(accept)
      .finally(() => {
        // After a `reset`, the next account may have a fetch of its own here, which the end of an
        // older one must not clear.
        if (fetching === run) fetching = undefined;
      }));
    return run;
  }

  function initialize(): Promise<boolean> {
    // Following comes before fetching, so that a change during the fetch is heard.
    mirror.follow((api) => api.subscribeModelCatalog(applyNews));
    return refresh();
  }

  function applyNews({ snapshot: pushed }: ModelCatalogChangedEvent): void {
    newestPushed = Math.max(newestPushed, pushed.catalogRevision);
    // With 5 held, news of 5 or less is old, 6 is the next step and is taken as it is, and 7 shows
    // a gap, so the host is asked. Without a snapshot the host is asked in any case.
    if (snapshot.value && pushed.catalogRevision <= heldRevision()) return;
    if (snapshot.value && pushed.catalogRevision === heldRevision() + 1) accept(pushed);
    else void catchUp();
  }

  /** A fetch that was under way may have been answered before the change. */
  async function catchUp(): Promise<void> {
    const account = accountTicket();
    await refresh();
    // One more fetch and no loop: if the host still answers with less than the news said, the
    // store keeps what it got.
    if (account.isCurrent && heldRevision() < newestPushed) await refresh();
  }

  /** Reads the service's models anew. */
  const retryOfficialCatalog = (accountId: string): Promise<boolean> =>
    during('loading', async () => {
      // A failed synchronizing or a changed account ends here with false and no refresh. Otherwise
      // the refresh counts as loading too, inside the outer count, so the flag does not flicker
      // between the two steps.
      const account = accountTicket();
      const generation = useAuthStore().localCliAuthenticationGeneration;
      const isSynchronized = await synchronizeOfficialModelCatalog(accountId, generation, true);
      return isSynchronized && account.isCurrent && refresh();
    });

  async function previewDeletion(target: ModelDeletionTarget): Promise<DeletionPreview | null> {
    // Emptied first, so that the preview of another target is not seen while this one is fetched
    // or after it fails.
    deletionImpact.value = null;
    const impact = await ask('deleting', (api) => api.previewDeletion({ target }));
    if (impact) deletionImpact.value = impact;
    return impact;
  }

  /** For a question that is still open: turns end and messages leave while it is read. */
  async function renewDeletionPreview(target: ModelDeletionTarget): Promise<void> {
    // Counts as loading, not deleting. The answer is used only while a preview is still there: one
    // that was closed meanwhile must not come back.
    const impact = await ask('loading', (api) => api.previewDeletion({ target }));
    if (impact && deletionImpact.value) deletionImpact.value = impact;
  }

  async function confirmDeletion(target: ModelDeletionTarget): Promise<boolean> {
    const next = await ask('deleting', (api) => api.confirmDeletion({ target }));
    // After a failure the preview stays, beside the reason in `error`.
    if (next) deletionImpact.value = null;
    return accept(next);
  }

  function clearDeletionPreview(): void {
    deletionImpact.value = null;
  }

  function reset(): void {
    // Forgotten here, so that the next account does not join a fetch of the last one.
    fetching = undefined;
    newestPushed = 0;
    snapshot.value = deletionImpact.value = error.value = null;
    Object.assign(running, idle);
  }
  onAccountEnd(reset);

  return {
    snapshot,
    deletionImpact,
    error,
    supported,
    loading: is('loading'),
    saving: is('saving'),
    discovering: is('discovering'),
    testingConnection: is('testingConnection'),
    deleting: is('deleting'),
    officialSuppliers: suppliersOf('official'),
    customSuppliers: suppliersOf('custom'),

    initialize,
    refresh,
    retryOfficialCatalog,
    // This and the three below answer whether the host accepted the change; its new snapshot goes
    // to the mirror, and a refusal is left in `error`.
    createProvider: (input: Input<'createCustomProvider'>) => change((api) => api.createCustomProvider(input)),
    updateProvider: (input: Input<'updateCustomProvider'>) => change((api) => api.updateCustomProvider(input)),
    addModel: (input: Input<'addCustomModel'>) => change((api) => api.addCustomModel(input)),
    updateModel: (input: Input<'updateCustomModel'>) => change((api) => api.updateCustomModel(input)),
    // Null means a failure; an empty list is an answer. The snapshot is not touched.
    discoverModels: (input: Input<'discoverCustomProviderModels'>): Promise<DiscoveredModel[] | null> =>
      ask('discovering', (api) => api.discoverCustomProviderModels(input)),
    // What the host answers is not looked at: only a failure or a changed account gives false.
    testConnection: async (input: Input<'testCustomProviderConnection'>): Promise<boolean> =>
      (await ask('testingConnection', (api) => api.testCustomProviderConnection(input))) !== null,
    previewDeletion,
    renewDeletionPreview,
    confirmDeletion,
    clearDeletionPreview,
    reset,
  };
});
