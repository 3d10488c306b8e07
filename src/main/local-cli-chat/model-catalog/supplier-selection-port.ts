/*
 * Answers what a session may choose from by reading the coordinator's catalog for whichever
 * account is signed in at the moment of the call. Nothing is cached here: each method asks for the
 * current authorization first and rejects with authentication_required when there is none. Lookups
 * then narrow the catalog to suppliers that serve the vendor type and have models, and choices
 * leave through one helper that fills in the reasoning effort. The stored selection for new
 * sessions takes a separate path through the coordinator and is not compared with the catalog
 * here.
 */
import type { NewSessionSelection } from '#shared-types/local-cli-chat/results.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { CatalogModel, CatalogSupplier, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { SupplierOption } from '../credential-resolution/index.ts';
import type { SelectionCatalog } from '../interaction/selection-options.ts';
import type { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { ModelCatalogError } from './model-catalog-error.ts';

export interface SupplierSelectionPortOptions {
  readonly coordinator: Pick<
    ModelCatalogCoordinator,
    'getCatalog' | 'findNewSessionSelection' | 'recordNewSessionSelection'
  >;
  /** Of the page that the main window shows; nothing while nobody is signed in. */
  currentAccountContext(): RendererAuthorization | undefined;
}

export interface SelectionRequest {
  readonly vendorType: VendorType;
  readonly selection: SelectionChoice;
}

/** The models that sessions of the signed-in account can choose from. */
export class SupplierSelectionPort implements SelectionCatalog {
  readonly #options: SupplierSelectionPortOptions;

  constructor(options: SupplierSelectionPortOptions) {
    this.#options = options;
  }

  async getCatalogRevision(): Promise<number> {
    return (await this.#catalog()).catalogRevision;
  }

  async listAvailable({ vendorType }: { vendorType: VendorType }): Promise<SupplierOption[]> {
    // The model ids keep the catalog's order. The two limit maps may have fewer entries than there
    // are ids, so a reader must expect gaps.
    return (await this.#usableSuppliers(vendorType)).map(({ supplierId, displayName, models }) => ({
      supplierId,
      displayName,
      vendorType,
      compatibleModelIds: models.map(({ modelId }) => modelId),
      maximumContextWindowTokensByModel: limitsByModel(models, 'maximumContextWindowTokens'),
      maximumOutputTokensByModel: limitsByModel(models, 'maximumOutputTokens'),
    }));
  }

  async getProductDefault({ vendorType }: { vendorType: VendorType }): Promise<SelectionChoice | undefined> {
    const suppliers = await this.#usableSuppliers(vendorType);
    // An official supplier wins wherever it stands in the list; without one, the first usable
    // supplier is taken.
    const supplier = suppliers.find(({ supplierKind }) => supplierKind === 'official') ?? suppliers[0];
    // Usable suppliers have at least one model, so this is undefined only when no supplier was
    // found.
    const model = supplier?.models[0];
    return supplier && model && completed(supplier, model);
  }

  /**
   * Undefined means that the supplier or the model is not on offer for this vendor type. An effort
   * in the request takes precedence over the model's default.
   */
  async normalizeSelection(request: SelectionRequest): Promise<SelectionChoice | undefined> {
    const offer = await this.#find(request);
    return offer && completed(offer.supplier, offer.model, request.selection.requestedReasoningEffort);
  }

  async getSupplierKind(request: SelectionRequest): Promise<CatalogSupplier['supplierKind'] | undefined> {
    return (await this.#find(request))?.supplier.supplierKind;
  }

  async getNewSessionSelection(): Promise<NewSessionSelection | undefined> {
    const { coordinator } = this.#options;
    const stored = await coordinator.findNewSessionSelection(this.#authorization().accountId);
    if (!stored) return undefined;
    const { vendorType, supplierId, modelId, requestedReasoningEffort } = stored;
    // Copies only these fields, so whatever else the stored record holds stays behind. The
    // effort's key is left out altogether when there is none.
    return { vendorType, supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
  }

  async setNewSessionSelection({
    accountId,
    vendorType,
    selection,
  }: SelectionRequest & { accountId: string }): Promise<void> {
    const authorization = this.#authorization();
    // The account may have changed since the caller learned its id; without this test one
    // account's choice would be recorded under another.
    if (authorization.accountId !== accountId) throw new ModelCatalogError('authentication_required');
    await this.#options.coordinator.recordNewSessionSelection(authorization, vendorType, selection);
  }

  #authorization(): RendererAuthorization {
    const authorization = this.#options.currentAccountContext();
    if (!authorization) throw new ModelCatalogError('authentication_required');
    return authorization;
  }

  /**
   * Being async, it turns the throw of a missing sign-in into a rejected promise.
   */
  async #catalog(): Promise<ModelCatalogSnapshot> {
    return this.#options.coordinator.getCatalog(this.#authorization().accountId);
  }

  async #usableSuppliers(vendorType: VendorType): Promise<CatalogSupplier[]> {
    const { suppliers } = await this.#catalog();
    return suppliers.filter(
      ({ availableVendorTypes, models }) => availableVendorTypes.includes(vendorType) && models.length > 0,
    );
  }

  /**
   * Looks only among usable suppliers, so a known supplier that does not serve the vendor type is
   * not found. Supplier and model come back together or not at all.
   */
  async #find({ vendorType, selection: { supplierId, modelId } }: SelectionRequest) {
    const supplier = (await this.#usableSuppliers(vendorType)).find((one) => one.supplierId === supplierId);
    const model = supplier?.models.find((one) => one.modelId === modelId);
    return supplier && model && { supplier, model };
  }
}

function completed(
  { supplierId }: CatalogSupplier,
  { modelId, defaultReasoningEffort, reasoningEfforts }: CatalogModel,
  wantedEffort?: string,
): SelectionChoice {
  // Takes the first that is set: the wanted effort, the model's default, then the first it lists.
  // With neither of the first two and a list of low and high, the result is low; with an empty
  // list the key is omitted.
  const requestedReasoningEffort = wantedEffort ?? defaultReasoningEffort ?? reasoningEfforts[0];
  return { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
}

/**
 * A limit that is missing or 0 gets no entry. Model a with 200000 and model b without a limit give
 * { a: 200000 }.
 */
const limitsByModel = (
  models: readonly CatalogModel[],
  limit: 'maximumContextWindowTokens' | 'maximumOutputTokens',
): Record<string, number> =>
  Object.fromEntries(models.flatMap((model) => (model[limit] ? [[model.modelId, model[limit]]] : [])));
