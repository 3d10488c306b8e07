/** The service's own models: read here, and handed to the host, which starts the agents with them. */
import { computed, ref, shallowRef } from 'vue';
import { cutUnits } from '#app-shared/base/text.ts';
import { serverContentUrl } from '#pages/kit/service-origin.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import {
  replaceOfficialCatalogInputCodec,
  type ModelSpecification,
  type OfficialModel,
} from '#shared-types/model-catalog.ts';
import { apiClient } from '#pages/client/index.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { translate } from '#pages/messages/locale.ts';
import { getModelSettingsBridge } from '#pages/platform/index.ts';

export interface ServiceModelDefinition {
  readonly vendorType: string;
  readonly modelId: string;
  readonly displayName: string;
  readonly description?: string | null;
  readonly rate?: string | null;
  readonly provider: string;
  readonly modelGroup: string;
  readonly reasoningEfforts: readonly string[];
  readonly defaultReasoningEffort?: string | null;
  readonly iconKey?: string | null;
  /** Absolute, or a path of the service. */
  readonly iconUrl?: string | null;
}
export interface ServiceModelSpecification {
  readonly modelId: string;
  readonly provider: string;
  readonly aliases: readonly string[];
  readonly maximumContextWindowTokens: number;
  readonly maximumOutputTokens?: number | null;
  readonly releaseDate?: string | null;
}

interface List<T> {
  readonly items: readonly T[];
}
export const modelDefinitionsApi = {
  getAvailableModels: async () => (await apiClient.get<List<ServiceModelDefinition>>('/model-definitions')).items,
  getModelSpecifications: async () =>
    (await apiClient.get<List<ServiceModelSpecification>>('/model-specifications')).items,
};

interface SignIn {
  readonly accountId: string;
  readonly authenticationGeneration: number;
}
/** One reading of the models. A later one makes it worthless. */
interface Reading {
  /** Nothing for a reading before anybody's sign-in is known. */
  readonly signIn: SignIn | null;
  result: Promise<boolean>;
}

const definitions = shallowRef<readonly ServiceModelDefinition[]>([]);
const running = ref(0);
let latest: Reading | undefined;
/** Whose host has the models. */
let served: SignIn | null = null;
/** Without them every model would fall back to a small context window, and running agents would have to start anew. */
let knownSpecifications: readonly ServiceModelSpecification[] = [];
let hasToldOfDamage = false;
const damageNoticeDuration = 15_000;

const isSame = (one: SignIn | null | undefined, other: SignIn): boolean =>
  one?.accountId === other.accountId && one.authenticationGeneration === other.authenticationGeneration;

/**
 * True when the host has the service's models for this sign-in. Asks the service once for each sign-in, unless forced;
 * when a forced reading fails, the host goes on with what it has.
 */
export function synchronizeOfficialModelCatalog(
  accountId: string,
  authenticationGeneration: number,
  force = false,
): Promise<boolean> {
  const signIn = { accountId, authenticationGeneration };
  if (!force && isSame(served, signIn)) return Promise.resolve(true);
  if (!force && latest && isSame(latest.signIn, signIn)) return latest.result;
  if (latest?.signIn?.accountId !== accountId) knownSpecifications = [];
  return begin(signIn);
}

/** The definitions as the service words them, for pages that show its models. */
export function useModelDefinitions() {
  void load(false);
  return {
    models: definitions,
    loading: computed(() => running.value > 0),
    getModelsForVendor: (vendorType: string) => definitions.value.filter((model) => model.vendorType === vendorType),
    refresh: () => load(true),
  };
}

/** What is on the screen stays until the next reading. */
onAccountEnd(() => {
  latest = undefined;
  served = null;
  hasToldOfDamage = false;
  knownSpecifications = [];
});

function load(force: boolean): Promise<boolean> {
  const signIn = latest?.signIn;
  if (signIn) return synchronizeOfficialModelCatalog(signIn.accountId, signIn.authenticationGeneration, force);
  return (!force && latest?.result) || begin(null);
}

function begin(signIn: SignIn | null): Promise<boolean> {
  const reading: Reading = { signIn, result: Promise.resolve(false) };
  latest = reading;
  reading.result = read(reading);
  return reading.result;
}

async function read(reading: Reading): Promise<boolean> {
  const { signIn } = reading;
  const isCurrent = (): boolean => latest === reading;
  running.value += 1;
  try {
    const [models, specifications] = await Promise.all([
      modelDefinitionsApi.getAvailableModels(),
      signIn && modelDefinitionsApi.getModelSpecifications().catch(() => null),
    ]);
    if (!isCurrent()) return false;
    if (specifications) knownSpecifications = specifications;
    if (signIn && !(await handOver(models))) return false;
    if (!isCurrent()) return false;
    definitions.value = models;
    served = signIn;
    return true;
  } catch (error) {
    console.error('[useModelDefinitions] Failed to synchronize models:', error);
    // Without a sign-in nothing else would ever ask again.
    if (!signIn && isCurrent()) latest = undefined;
    return false;
  } finally {
    running.value -= 1;
  }
}

async function handOver(models: readonly ServiceModelDefinition[]): Promise<boolean> {
  const { supported, api } = getModelSettingsBridge();
  if (!supported) return true;
  const catalog = {
    models: models.flatMap((model) => replaceableModels(officialModelOf(model))),
    specifications: knownSpecifications.flatMap((specification) => replaceableSpecifications(specification)),
  };
  const answer = await api.replaceServerModelCatalog(catalog);
  // This is the first look at the stored providers. The host tells only once that it has set a damaged file aside.
  if (!answer.ok && answer.error.code === 'model_catalog_unavailable' && !hasToldOfDamage) {
    hasToldOfDamage = true;
    uiToast.error(translate('modelProviders.errors.model_catalog_unavailable'), { duration: damageNoticeDuration });
  }
  return answer.ok;
}

// The host refuses a whole catalog for one record out of bounds, so such a record is left out here.

const replaceableModels = (model: object): OfficialModel[] => {
  const checked = replaceOfficialCatalogInputCodec.safeParse({ models: [model], specifications: [] });
  return checked.success ? checked.data.models : [];
};

const replaceableSpecifications = (specification: ServiceModelSpecification): ModelSpecification[] => {
  const { modelId, provider, aliases, maximumContextWindowTokens, maximumOutputTokens, releaseDate } = specification;
  const limits = { maximumContextWindowTokens, maximumOutputTokens: maximumOutputTokens ?? undefined };
  const record = { modelId, provider, aliases, ...limits, ...(releaseDate && { releaseDate }) };
  const checked = replaceOfficialCatalogInputCodec.safeParse({ models: [], specifications: [record] });
  return checked.success ? checked.data.specifications : [];
};

const officialModelOf = (model: ServiceModelDefinition): object => ({
  vendorType: model.vendorType,
  modelId: model.modelId,
  displayName: cutUnits(model.displayName, 100),
  description: cutUnits(model.description?.trim() ?? '', 128) || undefined,
  rate: cutUnits(model.rate?.trim() ?? '', 32) || undefined,
  provider: model.provider,
  modelGroup: model.modelGroup,
  reasoningEfforts: model.reasoningEfforts,
  defaultReasoningEffort: model.defaultReasoningEffort ?? undefined,
  iconKey: model.iconKey ?? undefined,
  iconUrl: serverContentUrl(model.iconUrl),
});
