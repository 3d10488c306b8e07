/** The models of a provider as its form lists them. */
import { cutUnits } from '#app-shared/base/text.ts';
import type { CatalogModel, DiscoveredModel, ProviderModelInput } from '#shared-types/model-catalog.ts';

export interface ProviderModelRow {
  readonly rowId: number;
  /** Only these become part of the provider. */
  enabled: boolean;
  modelId: string;
  displayName: string;
  /** As typed; empty for none. */
  contextWindow: string;
  /** The user's own choice. Any other window follows what is known of the model. */
  hasOwnWindow: boolean;
  /** As typed; empty for none. */
  outputLimit: string;
}

const defaultWindow = 200_000;
let lastRowId = 0;

const textOf = (limit: number | undefined): string => String(limit ?? '');

export const emptyRow = (): ProviderModelRow =>
  rowOf({ modelId: '', displayName: '', maximumContextWindowTokens: defaultWindow });

export function rowOf(model: DiscoveredModel & Partial<CatalogModel>): ProviderModelRow {
  const { modelId, displayName, maximumContextWindowTokens, maximumOutputTokens } = model;
  return {
    rowId: ++lastRowId,
    enabled: true,
    modelId,
    displayName,
    contextWindow: textOf(maximumContextWindowTokens),
    hasOwnWindow: model.maximumContextWindowTokensOverride !== undefined,
    outputLimit: textOf(maximumOutputTokens),
  };
}

/** Another model takes the place of the row's: what was chosen for the former one no longer holds. */
export function renameModel(row: ProviderModelRow, modelId: string, official: CatalogModel | undefined): void {
  Object.assign(row, {
    modelId,
    displayName: official?.displayName ?? modelId,
    contextWindow: textOf(official?.maximumContextWindowTokens ?? defaultWindow),
    hasOwnWindow: false,
    outputLimit: textOf(official?.maximumOutputTokens),
  });
}

/** Rows keep their places and what the user chose; models that are new follow, for the user to choose. */
export function mergeDiscoveredModels(
  rows: readonly ProviderModelRow[],
  discovered: readonly DiscoveredModel[],
  dismissed: ReadonlySet<string>,
): ProviderModelRow[] {
  const known = new Map(discovered.map((model) => [model.modelId, model]));
  const merged = rows.map((row) => {
    const model = known.get(row.modelId);
    if (!model) return row;
    const { displayName, maximumContextWindowTokens, maximumOutputTokens } = model;
    return {
      ...row,
      displayName,
      contextWindow: row.hasOwnWindow ? row.contextWindow : textOf(maximumContextWindowTokens),
      outputLimit: row.outputLimit || textOf(maximumOutputTokens),
    };
  });
  const present = new Set([...rows.map(({ modelId }) => modelId), ...dismissed]);
  const added = discovered.filter(({ modelId }) => !present.has(modelId));
  return [...merged, ...added.map((model) => ({ ...rowOf(model), enabled: false }))];
}

const isLimit = (text: string): boolean =>
  /^\s*\d+\s*$/.test(text) && Number(text) > 0 && Number.isSafeInteger(Number(text));

export const hasWindowFault = ({ enabled, hasOwnWindow, contextWindow }: ProviderModelRow): boolean =>
  enabled && hasOwnWindow && !isLimit(contextWindow);

export const hasOutputFault = ({ enabled, outputLimit }: ProviderModelRow): boolean =>
  enabled && outputLimit !== '' && !isLimit(outputLimit);

export function modelInputOf(row: ProviderModelRow): ProviderModelInput {
  const { modelId, displayName, hasOwnWindow, contextWindow, outputLimit } = row;
  return {
    modelId,
    displayName: displayName || modelId,
    ...(hasOwnWindow && { maximumContextWindowTokens: Number(contextWindow) }),
    ...(outputLimit !== '' && { maximumOutputTokens: Number(outputLimit) }),
  };
}

const longestName = 100;

/** The host refuses two models of one name, and long ones. The form has no field for it. */
export function withDistinctNames(models: readonly ProviderModelInput[]): ProviderModelInput[] {
  const taken = new Set<string>();
  return models.map((model) => {
    const displayName = freeName(model, taken);
    taken.add(nameKey(displayName));
    return { ...model, displayName };
  });
}

function freeName({ displayName, modelId }: ProviderModelInput, taken: ReadonlySet<string>): string {
  for (let attempt = 0; ; attempt++) {
    const ending = attempt < 2 ? '' : ` (${attempt})`;
    const name = cutUnits(attempt === 0 ? displayName : modelId, longestName - ending.length) + ending;
    if (!taken.has(nameKey(name))) return name;
  }
}

/** Equal for two names that the host does not tell apart. */
export const nameKey = (name: string): string => name.trim().toLowerCase();

/** As it stands in lists: "200k", "1m". */
export const formatTokenCount = (count: number): string =>
  count >= 1_000_000 ? `${Math.round(count / 1_000_000)}m` : `${Math.round(count / 1000)}k`;
