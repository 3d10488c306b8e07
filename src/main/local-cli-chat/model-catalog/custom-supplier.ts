/*
 * Turns a stored provider into the supplier entry of a catalog snapshot. The key itself stays out;
 * a flag tells whether it could be read. Each model is completed from the official catalog by its
 * modelId, so the result has to be built anew when the official models change.
 */
import type { CatalogModel, CatalogSupplier } from '#shared-types/model-catalog.ts';
import type { CustomProvider, ProviderModel } from './catalog-document.ts';
import { compareModels, limitsOf, type OfficialCatalog } from './official-models.ts';

/** A provider of the user's own, as the pages and the sessions see it. */
export function customSupplier(
  provider: CustomProvider,
  hasReadableKey: boolean,
  official: OfficialCatalog,
): CatalogSupplier {
  const { providerId, supplierId, name, models, legacyVendorTypes } = provider;
  // A provider that is not ready is still listed and editable, but it offers no agent and no
  // address, and it asks for its key again.
  const isReady = provider.migrationState === 'ready';
  return {
    supplierId,
    providerId,
    displayName: name,
    vendorType: 'claude_code',
    availableVendorTypes: isReady ? [...new Set(['claude_code' as const, ...legacyVendorTypes])] : [],
    ...(isReady && { wireProtocol: provider.wireProtocol, baseUrl: provider.baseUrl }),
    supplierKind: 'custom',
    editable: true,
    credentialState: isReady && hasReadableKey ? 'configured' : 'requires_reentry',
    models: models.map((model) => customModel(model, official)).toSorted(compareModels),
  };
}

function customModel(model: ProviderModel, official: OfficialCatalog): CatalogModel {
  const { modelConfigId, modelId, displayName, maximumContextWindowTokens, maximumOutputTokens } = model;
  const same = official.models.find((other) => other.modelId === modelId);
  const limits = limitsOf(official, modelId);
  // A limit stored with the model wins: with 100000 stored and 200000 from limitsOf, 100000 is
  // shown. The override field carries the stored value alone and stays undefined when the limit
  // comes from limitsOf.
  return {
    modelConfigId,
    modelId,
    displayName,
    // Of an unknown model nobody can say which efforts it takes.
    reasoningEfforts: same?.reasoningEfforts ?? [
      ...new Set(official.models.flatMap(({ reasoningEfforts }) => reasoningEfforts)),
    ],
    defaultReasoningEffort: same?.defaultReasoningEffort,
    iconKey: same?.iconKey,
    ...limits,
    maximumContextWindowTokens: maximumContextWindowTokens ?? limits.maximumContextWindowTokens,
    maximumOutputTokens: maximumOutputTokens ?? limits.maximumOutputTokens,
    maximumContextWindowTokensOverride: maximumContextWindowTokens,
  };
}
