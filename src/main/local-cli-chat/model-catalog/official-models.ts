/** What the online service tells of its own models, and of everybody's models that it knows. */
import { compareTexts } from '#app-shared/base/text.ts';
import type { CatalogModel, CatalogSupplier, ModelSpecification, OfficialModel } from '#shared-types/model-catalog.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';

export interface OfficialCatalog {
  readonly models: readonly OfficialModel[];
  readonly specifications: SpecificationIndex;
}

type Limits = Pick<ModelSpecification, 'maximumContextWindowTokens' | 'maximumOutputTokens' | 'releaseDate'>;
/**
 * Keys have the form keyOf gives, trimmed and in lower case, so a lookup has to pass its model id
 * through keyOf first.
 */
export type SpecificationIndex = ReadonlyMap<string, Limits>;

export const noOfficialCatalog: OfficialCatalog = { models: [], specifications: new Map() };

const DEFAULT_WINDOW_TOKENS = 200_000;

// ---- Specifications ----

/** Finds a specification by its model's id or by an alias that no other uses. Contradictory ones say nothing. */
export function indexSpecifications(specifications: readonly ModelSpecification[]): SpecificationIndex {
  const index = new Map(specifications.map((one) => [keyOf(one.modelId), limitsIn(one)]));
  // Two specifications with the same key leave the map smaller than the list. The whole index is
  // then dropped, and limitsOf gives every model the default window.
  if (index.size < specifications.length) return new Map();
  const aliases = specifications.flatMap((one) => one.aliases.map((alias) => ({ key: keyOf(alias), one })));
  const uses = Map.groupBy(aliases, ({ key }) => key);
  for (const { key, one } of aliases) {
    // A model's own id wins over an alias, and an alias listed twice is skipped for both. The uses
    // are counted beforehand, so the order of the specifications doesn't matter.
    if (!index.has(key) && uses.get(key)?.length === 1) index.set(key, limitsIn(one));
  }
  return index;
}

/**
 * An absent or zero output limit leaves its key out altogether, so spreading the result never
 * overwrites a value with undefined.
 */
const limitsIn = ({ maximumContextWindowTokens, maximumOutputTokens, releaseDate }: ModelSpecification): Limits => ({
  maximumContextWindowTokens,
  ...(maximumOutputTokens && { maximumOutputTokens }),
  ...(releaseDate && { releaseDate }),
});

const keyOf = (modelId: string): string => modelId.trim().toLowerCase();

/** Providers sell a model under names that tell its release or the size of its window. */
function familyKeyOf(modelId: string): string {
  const key = withoutWindow(keyOf(modelId)).replace(/-latest$/, '');
  const [ending, ...parts] = /-(20\d\d)-?(\d\d)-?(\d\d)$/.exec(key) ?? [];
  const date = parts.join('-');
  // The NaN check comes first because toISOString throws on an invalid date. The comparison
  // catches a day that parsing rolls over, such as 2025-02-30 becoming 2025-03-02. So "m-20250514"
  // becomes "m", while "m-20251399" keeps its ending.
  const isDate = ending && !Number.isNaN(Date.parse(date)) && new Date(date).toISOString().startsWith(date);
  return isDate ? key.slice(0, -ending.length) : key;
}

const withoutWindow = (modelId: string): string => modelId.trim().replace(/(\[1m\])+$/, '');

export function limitsOf({ specifications }: OfficialCatalog, modelId: string): Limits {
  // The exact id goes first, so a dated release with a specification of its own isn't given that
  // of its family.
  const known = specifications.get(keyOf(modelId)) ?? specifications.get(familyKeyOf(modelId));
  return known ?? { maximumContextWindowTokens: DEFAULT_WINDOW_TOKENS };
}

const collator = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

/** The newest first. */
export const compareModels = (
  a: Pick<CatalogModel, 'modelId' | 'releaseDate'>,
  b: Pick<CatalogModel, 'modelId' | 'releaseDate'>,
): number => compareTexts(b.releaseDate ?? '', a.releaseDate ?? '') || collator.compare(b.modelId, a.modelId);

// ---- The service as a supplier ----

export const officialSupplierId = (vendorType: VendorType): string => `default:${vendorType}`;

/** Claude Code can use every model; a larger window is no other model to it. */
export function officialModelsFor({ models }: OfficialCatalog, vendorType: VendorType): OfficialModel[] {
  if (vendorType === 'codex') return models.filter((model) => model.vendorType === 'codex');
  const distinct = new Map<string, OfficialModel>();
  for (const model of models) {
    const modelId = withoutWindow(model.modelId);
    // Claude Code's own entry replaces one already there, another vendor's only fills a gap. With
    // "x" from codex and then "x[1m]" from claude_code, one "x" remains, with the data of the
    // second but in the place of the first.
    if (model.vendorType === 'claude_code' || !distinct.has(modelId)) distinct.set(modelId, { ...model, modelId });
  }
  return [...distinct.values()];
}

const SUPPLIER_NAMES: Record<VendorType, string> = { claude_code: 'Claude Code', codex: 'Codex' };

/**
 * The output limit is cleared before limitsOf is spread, so it comes from the specification or
 * stays undefined. A release date of the model itself survives if the specification has none. A
 * vendor without models gets no supplier.
 */
export const officialSuppliers = (catalog: OfficialCatalog): CatalogSupplier[] =>
  (['claude_code', 'codex'] as const)
    .map((vendorType): CatalogSupplier => ({
      supplierId: officialSupplierId(vendorType),
      displayName: SUPPLIER_NAMES[vendorType],
      vendorType,
      availableVendorTypes: [vendorType],
      supplierKind: 'official',
      editable: false,
      credentialState: 'managed',
      models: officialModelsFor(catalog, vendorType).map(({ vendorType: _, ...model }) => ({
        ...model,
        maximumOutputTokens: undefined,
        ...limitsOf(catalog, model.modelId),
      })),
    }))
    .filter(({ models }) => models.length > 0);
