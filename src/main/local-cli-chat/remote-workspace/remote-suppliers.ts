import type { CatalogModel, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { ExecutionSelectionOptions } from '#shared-types/local-cli-chat/results.ts';

/**
 * The suppliers of Claude Code with the models that it can use, and nothing of their addresses and keys. Whether the
 * user's plan can be used is asked only when it is among them.
 */
export async function projectSuppliers(
  suppliers: ExecutionSelectionOptions['suppliers'],
  catalog: ModelCatalogSnapshot,
  isPlanAvailable: () => Promise<boolean | undefined>,
) {
  const projected = suppliers
    .filter(({ vendorType }) => vendorType === 'claude_code')
    .map(({ supplierId, displayName, vendorType, compatibleModelIds }) => {
      const known = catalog.suppliers.find((supplier) => supplier.supplierId === supplierId);
      const models = (known?.models ?? []).filter(({ modelId }) => compatibleModelIds.includes(modelId)).map(modelOf);
      return {
        supplierId,
        displayName,
        vendorType,
        compatibleModelIds,
        ...(known && { supplierKind: known.supplierKind }),
        models,
      };
    });
  const isOfficial = ({ supplierKind }: (typeof projected)[number]): boolean => supplierKind === 'official';
  const available = projected.some(isOfficial) ? await isPlanAvailable().catch(() => undefined) : undefined;
  return projected.map((supplier) =>
    available !== undefined && isOfficial(supplier) ? { ...supplier, available } : supplier,
  );
}

function modelOf({ modelId, displayName, reasoningEfforts, ...model }: CatalogModel) {
  const { modelGroup, defaultReasoningEffort, maximumContextWindowTokens, maximumOutputTokens } = model;
  const further = { modelGroup, defaultReasoningEffort, maximumContextWindowTokens, maximumOutputTokens };
  const known: Partial<typeof further> = Object.fromEntries(Object.entries(further).filter(([, value]) => value));
  return { modelId, displayName, reasoningEfforts, ...known };
}
