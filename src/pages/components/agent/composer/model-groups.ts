/** The models as the selector offers them. */
import type { SelectionChoice } from '#shared-types/local-cli-chat/codecs.ts';
import type { CatalogModel, CatalogSupplier } from '#shared-types/model-catalog.ts';
import { claudeLogoUrl, geminiLogoUrl, gptLogoUrl, grokLogoUrl } from '#pages/assets/icons/index.ts';

/**
 * Turns the supplier catalog into the choices of a model selector and turns a stored selection
 * back into such a choice. An option keeps the model together with its supplier, and a selection
 * is matched on both ids. Groups are built from the official suppliers by model family and from
 * the custom ones by supplier. Where a stored selection no longer resolves, a substitute can be
 * picked from the same supplier by comparing model ids. Nothing here holds state; all results are
 * computed from the arguments.
 */
export interface ModelOption {
  readonly supplier: CatalogSupplier;
  readonly model: CatalogModel;
}

export interface ModelGroup {
  readonly key: string;
  readonly label: string;
  readonly options: readonly ModelOption[];
}

const optionsOf = (supplier: CatalogSupplier): ModelOption[] => supplier.models.map((model) => ({ supplier, model }));

/** The service's own models, by family, wherever they come from. */
export function recommendedGroups(suppliers: readonly CatalogSupplier[]): ModelGroup[] {
  // Flattened before grouping, so that models of different official suppliers can end up in one
  // family.
  const options = suppliers.filter(({ supplierKind }) => supplierKind === 'official').flatMap(optionsOf);
  // With || a group name that is missing or only blanks falls back to the supplier's name.
  // Map.groupBy keeps the order in which the labels first appear.
  const groups = Map.groupBy(options, ({ model, supplier }) => model.modelGroup?.trim() || supplier.displayName);
  // The prefix keeps these keys apart from those of the custom groups, which are bare supplier
  // ids.
  return Array.from(groups, ([label, members]) => ({ key: `official-group:${label}`, label, options: members }));
}

export const customGroups = (suppliers: readonly CatalogSupplier[]): ModelGroup[] =>
  suppliers
    .filter(({ supplierKind, models }) => supplierKind === 'custom' && models.length > 0)
    .map((supplier) => ({ key: supplier.supplierId, label: supplier.displayName, options: optionsOf(supplier) }));

export function optionFor(
  suppliers: readonly CatalogSupplier[],
  selection: SelectionChoice | undefined,
): ModelOption | undefined {
  const supplier = suppliers.find(({ supplierId }) => supplierId === selection?.supplierId);
  const model = supplier?.models.find(({ modelId }) => modelId === selection?.modelId);
  return supplier && model && { supplier, model };
}

/** In the place of a model that the service has withdrawn: the one whose name is the nearest. */
export function successorOf(
  suppliers: readonly CatalogSupplier[],
  { supplierId, modelId }: SelectionChoice,
): ModelOption | undefined {
  const supplier = suppliers.find((one) => one.supplierId === supplierId && one.supplierKind === 'official');
  const nearness = (other: string): number => {
    // Counts the leading letters that agree: 'abc-2' against 'abc-1' differs first at place 4. A
    // shorter id differs where it ends, and -1 means that the whole of modelId is matched.
    const end = Array.from(modelId).findIndex((letter, place) => letter !== other[place]);
    return end < 0 ? modelId.length : end;
  };
  // The sort is stable, so among equally near models the first in the catalog wins, even when no
  // letter agrees.
  const [nearest] = (supplier?.models ?? []).toSorted((a, b) => nearness(b.modelId) - nearness(a.modelId));
  return supplier && nearest && { supplier, model: nearest };
}

export const isChosen = ({ supplier, model }: ModelOption, selection: SelectionChoice | undefined): boolean =>
  supplier.supplierId === selection?.supplierId && model.modelId === selection.modelId;

/** The models that only the larger plans include. */
export const isFableModel = ({ modelId }: { readonly modelId: string }): boolean =>
  modelId.toLowerCase().includes('fable');

// ---- Efforts ----

export const knownReasoningEfforts: readonly string[] = ['low', 'medium', 'high', 'xhigh', 'max'];

/** An effort that is not known any more can be kept, and nobody else can choose it. */
export const reasoningEffortOptions = (current: string | undefined): readonly string[] =>
  current && current !== 'none' && !knownReasoningEfforts.includes(current)
    ? [...knownReasoningEfforts, current]
    : knownReasoningEfforts;

// ---- Icons ----

const brandIcons: Readonly<Record<string, string>> = {
  anthropic: claudeLogoUrl,
  claude: claudeLogoUrl,
  claudecode: claudeLogoUrl,
  codex: gptLogoUrl,
  gpt: gptLogoUrl,
  openai: gptLogoUrl,
  gemini: geminiLogoUrl,
  google: geminiLogoUrl,
  grok: grokLogoUrl,
};

function brandIconFor(name = ''): string | undefined {
  const plain = (text: string): string => text.toLowerCase().replace(/[^a-z\d]/g, '');
  // The full name goes first, then the part before the first hyphen: 'Claude-X' finds nothing as
  // 'claudex' but does as 'claude'.
  return brandIcons[plain(name)] ?? brandIcons[plain(name.split('-')[0]!)];
}

/** The best one first. */
export const modelIconsFor = ({ supplier, model }: ModelOption): string[] =>
  [
    model.iconUrl,
    brandIconFor(model.iconKey),
    brandIconFor(model.modelGroup ?? supplier.displayName),
    supplier.vendorType === 'codex' ? gptLogoUrl : claudeLogoUrl,
  ].filter((url) => url !== undefined);
