import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { SupplierOption, SupplierSelectionPort } from '../credential-resolution/index.ts';
import { SessionExecutionError } from './execution-errors.ts';

/** The suppliers and models that can be chosen now. */
export interface SupplierCatalog extends SupplierSelectionPort {
  /** Fills in the effort; nothing when the choice is not on offer. */
  normalizeSelection(request: {
    vendorType: VendorType;
    selection: SelectionChoice;
  }): Promise<SelectionChoice | undefined>;
  getCatalogRevision(): Promise<number> | number;
}

/** Fails unless exactly one supplier offers the model to that agent. */
export async function resolveSelection(
  catalog: SupplierCatalog,
  vendorType: VendorType,
  { supplierId, modelId }: SelectionChoice,
): Promise<SupplierOption> {
  const suppliers = await catalog.listAvailable({ vendorType });
  const [supplier, another] = suppliers.filter(
    (option) =>
      option.vendorType === vendorType &&
      option.supplierId === supplierId &&
      option.compatibleModelIds.includes(modelId),
  );
  if (!supplier || another) throw new SessionExecutionError('provider_unavailable');
  return supplier;
}

/** One that is not on offer stays as it is. */
export const normalizedSelection = async (
  catalog: Pick<SupplierCatalog, 'normalizeSelection'>,
  vendorType: VendorType,
  { supplierId, modelId, requestedReasoningEffort }: SelectionChoice,
): Promise<SelectionChoice> => {
  const selection = { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
  return (await catalog.normalizeSelection({ vendorType, selection })) ?? selection;
};

export const isSameSelection = (a: SelectionChoice, b: SelectionChoice): boolean =>
  a.supplierId === b.supplierId && a.modelId === b.modelId && a.requestedReasoningEffort === b.requestedReasoningEffort;

/** What the supplier says of the model. */
export function routeTo(modelId: string, supplier: SupplierOption): RouteEvidence {
  const { vendorType, supplierId } = supplier;
  const maximumContextWindowTokens = supplier.maximumContextWindowTokensByModel[modelId];
  const maximumOutputTokens = supplier.maximumOutputTokensByModel[modelId];
  return {
    vendorType,
    supplierId,
    canonicalModelId: modelId,
    ...(maximumContextWindowTokens && { maximumContextWindowTokens }),
    ...(maximumOutputTokens && { maximumOutputTokens }),
  };
}

/** The service's own models, reached with the user's subscription. */
export const isOfficialSupplier = (supplierId: string, vendorType: VendorType): boolean =>
  supplierId === `default:${vendorType}`;
