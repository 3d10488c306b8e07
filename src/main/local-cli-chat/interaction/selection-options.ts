/** What the user can choose for a chat, and what is chosen when he has not. */
import type { ExecutionSelectionOptions, NewSessionSelection } from '#shared-types/local-cli-chat/results.ts';
import type { ResolvedExecutionSelection } from '#shared-types/local-cli-chat/results.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice, SupplierSummary } from '#shared-types/local-cli-chat/snapshots.ts';
import type { SupplierCatalog } from './supplier-catalog.ts';

export interface SelectionCatalog extends SupplierCatalog {
  getProductDefault(request: { vendorType: VendorType }): Promise<SelectionChoice | undefined>;
  /** What the account has chosen last for new chats. */
  getNewSessionSelection(): Promise<NewSessionSelection | undefined>;
  setNewSessionSelection(request: {
    accountId: string;
    vendorType: VendorType;
    selection: SelectionChoice;
  }): Promise<void>;
}

export async function executionSelectionOptions(catalog: SelectionCatalog): Promise<ExecutionSelectionOptions> {
  const [claude, codex] = await Promise.all([offerOf(catalog, 'claude_code'), offerOf(catalog, 'codex')]);
  const newSessionSelection = await newSessionSelectionOf(catalog, claude.suppliers);
  return {
    suppliers: [...claude.suppliers, ...codex.suppliers],
    productDefaults: {
      ...(claude.productDefault && { claude_code: claude.productDefault }),
      ...(codex.productDefault && { codex: codex.productDefault }),
    },
    ...(newSessionSelection && { newSessionSelection }),
  };
}

/** The choice while it is on offer; one that is gone is named, so that the user makes another. */
export async function availableSelection(
  catalog: SelectionCatalog,
  vendorType: VendorType,
  choice: Partial<SelectionChoice> | undefined,
): Promise<ResolvedExecutionSelection> {
  const suppliers = await suppliersFor(catalog, vendorType);
  const selection = choiceOf(choice);
  const status = selection && isOffered(suppliers, selection) ? 'resolved' : 'unavailable';
  return { status, suppliers, ...(selection && { selection }) } as ResolvedExecutionSelection;
}

async function offerOf(catalog: SelectionCatalog, vendorType: VendorType) {
  const [suppliers, proposed] = await Promise.all([
    suppliersFor(catalog, vendorType),
    catalog.getProductDefault({ vendorType }),
  ]);
  return { suppliers, productDefault: proposed && isOffered(suppliers, proposed) ? proposed : undefined };
}

async function suppliersFor(catalog: SelectionCatalog, vendorType: VendorType): Promise<SupplierSummary[]> {
  const options = await catalog.listAvailable({ vendorType });
  return options
    .filter((option) => option.vendorType === vendorType)
    .map(({ supplierId, displayName, compatibleModelIds }) => ({
      supplierId,
      displayName,
      vendorType,
      compatibleModelIds,
    }));
}

async function newSessionSelectionOf(
  catalog: SelectionCatalog,
  suppliers: readonly SupplierSummary[],
): Promise<NewSessionSelection | undefined> {
  const remembered = await catalog.getNewSessionSelection();
  if (remembered?.vendorType !== 'claude_code' || !isOffered(suppliers, remembered)) return undefined;
  const { vendorType, ...selection } = remembered;
  return { vendorType, ...((await catalog.normalizeSelection({ vendorType, selection })) ?? selection) };
}

const isOffered = (suppliers: readonly SupplierSummary[], { supplierId, modelId }: SelectionChoice): boolean =>
  suppliers.some((supplier) => supplier.supplierId === supplierId && supplier.compatibleModelIds.includes(modelId));

const choiceOf = ({ supplierId, modelId, requestedReasoningEffort }: Partial<SelectionChoice> = {}):
  SelectionChoice | undefined =>
  supplierId && modelId
    ? { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) }
    : undefined;
