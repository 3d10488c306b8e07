/** The changes that users make to a stored catalog. Each alters the draft that it gets, or refuses. */
import { randomUUID } from 'node:crypto';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { ModelDeletionTarget, ProviderModelInput } from '#shared-types/model-catalog.ts';
import {
  type CustomProvider,
  hasConflict,
  type ModelCatalogDocument,
  type ProviderModel,
  type SessionSelection,
  type StoredChoice,
} from './catalog-document.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { type OfficialCatalog, officialModelsFor, officialSupplierId } from './official-models.ts';
import type { ProviderConnection } from './provider-connection.ts';

/**
 * `models` is the whole list, not a set of additions: a stored model that is missing from it is
 * dropped when a provider is changed.
 */
export interface ProviderChange {
  name: string;
  baseUrl: string;
  models: ProviderModelInput[];
}

// ---- Finding ----

export function findProvider({ providers }: ModelCatalogDocument, providerId: string): CustomProvider {
  const provider = providers.find((one) => one.providerId === providerId);
  if (!provider) throw new ModelCatalogError('provider_not_found');
  return provider;
}

/**
 * Looks only among the models of the given provider, so an id that belongs to another provider is
 * refused as well.
 */
export function findModel({ models }: CustomProvider, modelConfigId: string): ProviderModel {
  const model = models.find((one) => one.modelConfigId === modelConfigId);
  if (!model) throw new ModelCatalogError('model_not_found');
  return model;
}

/** The sessions that were last used with what is to be deleted. */
export function selectionsOf(document: ModelCatalogDocument, target: ModelDeletionTarget): SessionSelection[] {
  const provider = findProvider(document, target.providerId);
  const model = target.type === 'model' ? findModel(provider, target.modelConfigId) : undefined;
  // For a provider `model` is undefined and the supplier alone decides. For a single model the
  // modelConfigId has to match too, not the modelId, since changeModel can alter the latter.
  return document.sessionSelections.filter(
    ({ supplierId, modelConfigId }) =>
      supplierId === provider.supplierId && (!model || modelConfigId === model.modelConfigId),
  );
}

// ---- Providers and their models ----

export function addProvider(
  { providers }: ModelCatalogDocument,
  { name, baseUrl, models }: ProviderChange,
  connection: ProviderConnection,
  encryptedApiKey: string,
  now: string,
): void {
  // One random id serves twice: an id `7f` gives the supplierId `custom:7f`, by which sessions
  // refer to the provider.
  const providerId = randomUUID();
  providers.push({
    providerId,
    supplierId: `custom:${providerId}`,
    name,
    migrationState: 'ready',
    legacyVendorTypes: ['claude_code'],
    encryptedApiKey,
    baseUrl,
    ...connection,
    models: mergedModels(models, [], now),
    createdAt: now,
    updatedAt: now,
  });
  // The check sees the list as it would be stored. When it throws, the new provider is already in
  // the draft, so a draft must not be stored after a refusal.
  refuseConflict(providers);
}

/** Without a connection or a key the stored one stays. */
export function changeProvider(
  document: ModelCatalogDocument,
  { providerId, name, baseUrl, models }: ProviderChange & { providerId: string },
  connection: ProviderConnection | undefined,
  encryptedApiKey: string | undefined,
  now: string,
): void {
  const former = findProvider(document, providerId);
  const { supplierId, legacyVendorTypes, createdAt } = former;
  // With a new connection only the identity is carried over, so that no optional connection field
  // of the former entry lingers beside the new ones. Without one the whole former entry is kept,
  // and the given baseUrl is ignored.
  const kept = connection ? { providerId, supplierId, legacyVendorTypes, createdAt } : former;
  const changed = {
    ...kept,
    ...(connection && { migrationState: 'ready', baseUrl, ...connection }),
    name,
    encryptedApiKey: encryptedApiKey ?? former.encryptedApiKey,
    models: mergedModels(models, former.models, now),
    updatedAt: now,
  } as CustomProvider;
  // `former` comes from this very array, so indexOf finds it by identity, and the changed provider
  // takes its old place.
  document.providers.splice(document.providers.indexOf(former), 1, changed);
  refuseConflict(document.providers);
}

export function addModel(
  document: ModelCatalogDocument,
  { providerId, ...model }: ProviderModelInput & { providerId: string },
  now: string,
): void {
  const provider = findProvider(document, providerId);
  // Gives a new id in any case. mergedModels, in contrast, takes over the id of a stored model
  // with the same modelId.
  provider.models.push({ modelConfigId: randomUUID(), ...model, createdAt: now, updatedAt: now });
  provider.updatedAt = now;
  refuseConflict(document.providers);
}

export function changeModel(
  document: ModelCatalogDocument,
  { providerId, modelConfigId, ...change }: ProviderModelInput & { providerId: string; modelConfigId: string },
  now: string,
): void {
  const provider = findProvider(document, providerId);
  const former = findModel(provider, modelConfigId);
  // The former entry is not spread: an optional limit that the change leaves out is gone
  // afterwards. Only the id and the time of creation survive.
  const changed = { modelConfigId, ...change, createdAt: former.createdAt, updatedAt: now };
  provider.models.splice(provider.models.indexOf(former), 1, changed);
  provider.updatedAt = now;
  refuseConflict(document.providers);
  // Choices hold a copy of the modelId beside the modelConfigId. If a model goes from `a` to `b`,
  // those bound to its modelConfigId must follow, or they would still name `a`. The choice for new
  // sessions may be undefined, hence the `?.`.
  for (const choice of [...document.sessionSelections, document.newSessionSelection]) {
    if (choice?.modelConfigId === modelConfigId) choice.modelId = change.modelId;
  }
}

/** The sessions go on knowing what they were used with: without it they would begin anew with another model. */
export function remove(document: ModelCatalogDocument, target: ModelDeletionTarget, now: string): void {
  const provider = findProvider(document, target.providerId);
  if (target.type === 'provider') {
    document.providers = document.providers.filter((one) => one !== provider);
    return;
  }
  // An unknown modelConfigId is not refused here: the list keeps its content, and updatedAt moves
  // on all the same.
  provider.models = provider.models.filter(({ modelConfigId }) => modelConfigId !== target.modelConfigId);
  provider.updatedAt = now;
}

/** A model that stays keeps its identity, to which the choices of sessions are bound. */
const mergedModels = (
  given: readonly ProviderModelInput[],
  former: readonly ProviderModel[],
  now: string,
): ProviderModel[] =>
  given.map((model) => {
    // Matched by modelId: if `m` is stored and `m` and `n` are given, `m` keeps its id and
    // createdAt, while `n` gets a new id and `now`. A model with a changed modelId therefore
    // counts as new here; changeModel keeps the id across such a change.
    const { modelConfigId = randomUUID(), createdAt = now } =
      former.find(({ modelId }) => modelId === model.modelId) ?? {};
    return { modelConfigId, ...model, createdAt, updatedAt: now };
  });

/**
 * Takes the list after the edit. Removing a provider or a model does without this check.
 */
function refuseConflict(providers: readonly CustomProvider[]): void {
  if (hasConflict(providers)) throw new ModelCatalogError('model_configuration_conflict');
}

// ---- Choices ----

/** What is remembered of a choice, if the agent can use the model now. */
export function choiceToStore(
  { providers }: ModelCatalogDocument,
  official: OfficialCatalog,
  vendorType: VendorType,
  { supplierId, modelId, requestedReasoningEffort }: SelectionChoice,
  updatedAt: string,
): StoredChoice {
  const choice = { vendorType, supplierId, modelId, requestedReasoningEffort, updatedAt };
  const provider = providers.find((one) => one.supplierId === supplierId);
  // No provider of the user's has this supplierId, so it must be the official supplier of this
  // very agent, and the model must be among those offered to it. Such a choice is stored without a
  // modelConfigId.
  if (!provider) {
    const isOffered =
      supplierId === officialSupplierId(vendorType) &&
      officialModelsFor(official, vendorType).some((model) => model.modelId === modelId);
    if (!isOffered) throw new ModelCatalogError('provider_unavailable');
    return choice;
  }
  // addProvider enters only `claude_code`, so for a provider made there a choice of any other
  // agent ends here.
  if (provider.migrationState !== 'ready' || !provider.legacyVendorTypes.includes(vendorType)) {
    throw new ModelCatalogError('provider_unavailable');
  }
  const model = provider.models.find((one) => one.modelId === modelId);
  if (!model) throw new ModelCatalogError('model_not_found');
  // The modelConfigId binds the choice to the stored entry, which lets changeModel and
  // selectionsOf find it later.
  return { ...choice, modelConfigId: model.modelConfigId };
}
