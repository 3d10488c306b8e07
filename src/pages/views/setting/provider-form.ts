import { computed, onScopeDispose, reactive, ref, watch } from 'vue';
import { systemClock } from '#app-shared/base/clock.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { CatalogSupplier, ProtocolSelection } from '#shared-types/model-catalog.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { useModelProvidersStore } from '#pages/stores/models/model-providers.ts';
import { isAboutBaseUrl, providerErrorText } from './provider-errors.ts';
import {
  emptyRow,
  hasOutputFault,
  hasWindowFault,
  mergeDiscoveredModels,
  modelInputOf,
  nameKey,
  renameModel,
  rowOf,
  withDistinctNames,
  type ProviderModelRow,
} from './provider-models.ts';

const typingPause = 300;

/**
 * What the user fills in for a new provider, or changes of a stored one. Lives as long as its dialog. `adopt` takes
 * the rows that come of asking the provider for its models.
 */
export function useProviderForm(provider: CatalogSupplier | undefined, adopt: (next: ProviderModelRow[]) => void) {
  const { t } = useTranslation();
  const store = useModelProvidersStore();
  const providerId = provider?.providerId;

  const form = reactive({
    name: provider?.displayName ?? '',
    baseUrl: provider?.baseUrl ?? '',
    /** Empty: the stored one stays. It never leaves the host. */
    apiKey: '',
    protocolSelection: (provider?.wireProtocol ?? 'auto') as ProtocolSelection,
  });
  const rows = ref<ProviderModelRow[]>(provider?.models.map(rowOf) ?? []);
  /** What the user has removed does not come back by itself. */
  const dismissed = new Set<string>();

  const open = new Scope();
  const isOpen = open.ticket();
  onScopeDispose(() => open.renew());
  const latestDiscovery = new Scope();
  const latestTest = new Scope();
  const isDiscovering = ref(false);
  const isTesting = ref(false);

  const enabledRows = computed(() => rows.value.filter(({ enabled }) => enabled));
  /** As it is, whatever blanks were copied with it. */
  const apiKey = computed(() => form.apiKey.trim());
  /** Where the provider is and how it lets us in. Nothing while one of them is missing. */
  const access = computed(() => {
    const baseUrl = form.baseUrl.trim();
    if (!baseUrl || !(apiKey.value || providerId)) return undefined;
    return { baseUrl, ...(providerId && { providerId }), ...(apiKey.value && { apiKey: apiKey.value }) };
  });
  const testedModelId = computed(() => enabledRows.value.find(({ modelId }) => modelId)?.modelId);
  const canTest = computed(() => access.value !== undefined && testedModelId.value !== undefined);

  const officialModel = (modelId: string) =>
    store.officialSuppliers.flatMap(({ models }) => models).find((model) => model.modelId === modelId);

  /** What the host did not foresee, such as a full disk, it tells without a reason. */
  const reason = (otherwise: string): string =>
    store.error && store.error.code !== 'request_failed' ? providerErrorText(store.error, t) : otherwise;
  const isAboutKey = (): boolean =>
    !isAboutBaseUrl(store.error) && /authentication|credential/.test(store.error?.code ?? '');

  /** What stands below the fields: what a save lacked, and why the provider could not be asked. */
  const isRefused = ref(false);
  const hasLostId = ref(false);
  const accessFault = ref<{ field: 'apiKey' | 'baseUrl'; text: string }>();
  const modelsFault = computed(() => {
    const chosen = enabledRows.value;
    if (chosen.some((row) => hasWindowFault(row) || hasOutputFault(row)))
      return t('modelProviders.validation.positiveInteger');
    const ids = new Set(chosen.map(({ modelId }) => modelId));
    const isSound = chosen.length > 0 && !ids.has('') && ids.size === chosen.length;
    return isSound ? undefined : t('modelProviders.validation.models');
  });
  const isNameTaken = computed(() =>
    store.customSuppliers.some(
      (other) => other.providerId !== providerId && nameKey(other.displayName) === nameKey(form.name),
    ),
  );
  const faults = computed(() => {
    const missing = (isGiven: unknown) =>
      isRefused.value && !isGiven ? t('modelProviders.validation.missing') : undefined;
    const { field, text } = accessFault.value ?? {};
    return {
      name:
        missing(form.name.trim()) ??
        (isRefused.value && isNameTaken.value ? t('modelProviders.validation.nameTaken') : undefined),
      baseUrl: missing(form.baseUrl.trim()) ?? (field === 'baseUrl' ? text : undefined),
      apiKey: missing(apiKey.value || providerId) ?? (field === 'apiKey' ? text : undefined),
      models: isRefused.value || hasLostId.value ? modelsFault.value : undefined,
    };
  });

  let cancelDiscovery = (): void => {};
  onScopeDispose(() => cancelDiscovery());

  // A new key is tried as soon as the user pauses, but never on an address that is still being typed.
  watch(
    [apiKey, () => form.baseUrl],
    ([key], [formerKey]) => {
      accessFault.value = undefined;
      // Nobody waits any longer for what was asked at the former address, or with the former key.
      cancelDiscovery();
      for (const latest of [latestDiscovery, latestTest]) latest.renew();
      isDiscovering.value = isTesting.value = false;
      if (key !== formerKey) discoverSoon();
    },
    { flush: 'sync' },
  );

  /** Not at once: a field may be left with the press of a button, which would have to wait for the provider. */
  function discoverSoon(): void {
    cancelDiscovery();
    cancelDiscovery = systemClock.after(typingPause, () => void discoverModels());
  }

  async function discoverModels(): Promise<void> {
    const asked = access.value;
    if (!asked) return;
    cancelDiscovery();
    const discovery = latestDiscovery.renew();
    isDiscovering.value = true;
    const models = await store
      .discoverModels(asked)
      .finally(() => discovery.isCurrent && (isDiscovering.value = false));
    if (!isOpen.isCurrent || !discovery.isCurrent) return;
    if (!models) {
      accessFault.value = {
        field: isAboutKey() ? 'apiKey' : 'baseUrl',
        text: reason(t('modelProviders.modelDiscoveryFailed')),
      };
    } else if (models.length === 0) uiToast.warn(t('modelProviders.modelDiscoveryEmpty'));
    else adopt(mergeDiscoveredModels(rows.value, models, dismissed));
  }

  async function testConnection(): Promise<void> {
    const { protocolSelection: wireProtocol } = form;
    if (wireProtocol === 'auto' || !access.value || !testedModelId.value) return;
    const test = latestTest.renew();
    isTesting.value = true;
    const isSound = await store
      .testConnection({ ...access.value, modelId: testedModelId.value, wireProtocol })
      .finally(() => test.isCurrent && (isTesting.value = false));
    if (!isOpen.isCurrent || !test.isCurrent) return;
    if (isSound) return void uiToast.success(t('modelProviders.connectionTestSucceeded'));
    const failed = t('modelProviders.connectionTestFailed');
    // Its own text is for the automatic detection, and advises what was done here.
    const isUnanswered = store.error?.code === 'provider_protocol_detection_failed';
    uiToast.error(isUnanswered ? failed : reason(failed));
  }

  /** Whether the provider is stored. */
  async function save(): Promise<boolean> {
    const { name, baseUrl, protocolSelection } = form;
    const key = apiKey.value;
    const isIncomplete = !name.trim() || !baseUrl.trim() || !(key || providerId);
    isRefused.value = isIncomplete || isNameTaken.value || modelsFault.value !== undefined;
    if (isRefused.value) return false;
    const models = withDistinctNames(enabledRows.value.map(modelInputOf));
    const input = { name, baseUrl, protocolSelection, models };
    const isSaved = providerId
      ? await store.updateProvider({ providerId, ...input, ...(key && { apiKey: key }) })
      : await store.createProvider({ ...input, apiKey: key });
    if (!isOpen.isCurrent) return false;
    if (isSaved) {
      uiToast.success(t('modelProviders.saved'));
      return true;
    }
    const text = reason(t('modelProviders.saveFailed'));
    uiToast.error(text);
    if (isAboutKey()) accessFault.value = { field: 'apiKey', text };
    if (isAboutBaseUrl(store.error)) accessFault.value = { field: 'baseUrl', text };
    return false;
  }

  function setModelId(row: ProviderModelRow, text: string): void {
    const modelId = text.trim();
    if (row.modelId && row.modelId !== modelId) dismissed.add(row.modelId);
    dismissed.delete(modelId);
    renameModel(row, modelId, officialModel(modelId));
    hasLostId.value = !modelId;
  }

  function removeRow({ rowId, modelId }: ProviderModelRow): void {
    if (modelId) dismissed.add(modelId);
    rows.value = rows.value.filter((row) => row.rowId !== rowId);
  }

  return {
    form,
    rows,
    faults,
    isRefused,
    access,
    canTest,
    isDiscovering,
    isTesting,
    discoverModels,
    discoverSoon,
    forgetDismissed: () => dismissed.clear(),
    testConnection,
    save,
    addRow: () => void rows.value.push(emptyRow()),
    setModelId,
    removeRow,
  };
}
