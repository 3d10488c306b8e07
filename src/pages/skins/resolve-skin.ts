/*
 * Turns a skin, which may state only its differences, into blocks without references.
 * `resolveSkinDefinition` checks skin and base, merges them, and then resolves tokens, recipes and
 * targets in this order, since recipes read final tokens and targets read both. Tokens and recipes
 * can refer to others of their kind and go through `resolveByName`; the declarations of recipes
 * and targets go through `resolveStyleBlock`. All stages report to one `SkinFindings`, where
 * errors, unlike warnings, keep the next stage from starting.
 */
import { defaultSkinDefinition } from './builtin-skins.ts';
import {
  isAllowedStyleProperty,
  isAllowedStyleValue,
  isSkinState,
  skinStates,
  tokenReferenceName,
  type SkinDefinition,
  type SkinState,
  type SkinStyleBlock,
  type SkinTokens,
  type StyleDeclarations,
} from './skin-definition.ts';
import {
  checkBaseTargets,
  checkBaseTokens,
  checkLegacyNamespace,
  checkRecipeNames,
  checkSkinMetadata,
  checkSkinObjectKeys,
  checkTokenCssVariables,
  checkTokenNamesAndValues,
  collectSkinWarnings,
} from './skin-checks.ts';
import { SkinFindings, type SkinDiagnostic } from './skin-diagnostics.ts';
import { listSkinTargets } from './target-registry.ts';

export type SkinStates = Readonly<Partial<Record<SkinState, StyleDeclarations>>>;
/** A block with final values only. */
export interface ResolvedBlock {
  readonly style: StyleDeclarations;
  readonly states: SkinStates;
}

/**
 * `definition` is the merged one except for its targets, which are still the skin's own. The
 * finished targets are in `targets`.
 */
export interface ResolvedSkin {
  readonly definition: SkinDefinition;
  readonly tokens: SkinTokens;
  readonly recipes: Readonly<Record<string, ResolvedBlock>>;
  readonly targets: readonly (ResolvedBlock & { readonly id: string })[];
  readonly warnings: readonly SkinDiagnostic[];
}

/**
 * `resolved` is missing whenever there are errors.
 */
export interface SkinResolution {
  readonly resolved?: ResolvedSkin;
  readonly errors: readonly SkinDiagnostic[];
  readonly warnings: readonly SkinDiagnostic[];
}

/** Lays a skin over its base and reduces it to final values. Each stage needs the one before without an error. */
export function resolveSkinDefinition(
  skin: SkinDefinition,
  base: SkinDefinition = defaultSkinDefinition,
): SkinResolution {
  const findings = new SkinFindings();
  // Taken once and returned at every exit, so later findings have to go into these same arrays.
  const { errors, warnings } = findings;
  checkSkinObjectKeys(skin, findings);
  checkSkinMetadata(skin, findings);
  collectSkinWarnings(skin, findings);
  checkLegacyNamespace(skin, findings);
  // The default skin is its own base; checking it twice would report the same findings twice.
  if (base !== skin) checkLegacyNamespace(base, findings);
  checkBaseTokens(base, findings);
  checkBaseTargets(base, findings);
  if (findings.failed) return { errors, warnings };

  const definition = mergeSkinDefinition(skin, base);
  checkTokenNamesAndValues(definition.tokens, findings);
  checkTokenCssVariables(definition.tokens, findings);
  checkRecipeNames(definition.recipes, findings);
  if (findings.failed) return { errors, warnings };

  const tokens = resolveSkinTokens(definition.tokens, findings);
  if (findings.failed) return { errors, warnings };
  const recipes = resolveSkinRecipes(definition.recipes, tokens, findings);
  if (findings.failed) return { errors, warnings };
  const targets = resolveSkinTargets({ skin, base, recipes, tokens }, findings);
  if (findings.failed) return { errors, warnings };
  return { resolved: { definition, tokens, recipes, targets, warnings }, errors, warnings };
}

/**
 * Merging goes by name: a recipe of the skin replaces the base's recipe of that name whole, not
 * declaration by declaration. Targets are left out because `resolveSkinTargets` has to combine
 * them more finely.
 */
const mergeSkinDefinition = (skin: SkinDefinition, base: SkinDefinition): SkinDefinition => ({
  ...skin,
  assets: { ...base.assets, ...skin.assets },
  tokens: { ...base.tokens, ...skin.tokens },
  recipes: { ...base.recipes, ...skin.recipes },
});

/**
 * Follows names through a record, each value resolved once. A failure is reported by every walk that meets it, and a
 * name that leads back to itself ends the walk.
 */
function resolveByName<Source, Result>(
  source: Readonly<Record<string, Source>>,
  resolve: (name: string, value: Source, follow: (name: string) => Result | undefined) => Result | undefined,
  report: { missing(name: string): void; cycle(name: string): void },
): Record<string, Result> {
  const results = new Map<string, Result>();
  // The names now being followed. With a → b → a, the walk from a meets a again and reports it;
  // the walk from b then reports b.
  const chain = new Set<string>();
  const follow = (name: string): Result | undefined => {
    const known = results.get(name);
    if (known !== undefined) return known;
    // Names come from the skin, and one such as `constructor` must not find what every object
    // inherits.
    const value = Object.hasOwn(source, name) ? source[name] : undefined;
    if (value === undefined || chain.has(name)) {
      report[value === undefined ? 'missing' : 'cycle'](name);
      return undefined;
    }
    chain.add(name);
    const result = resolve(name, value, follow);
    // Taken off even after a failure. Otherwise a later walk to a name that failed for a missing
    // reference would report a cycle.
    chain.delete(name);
    if (result !== undefined) results.set(name, result);
    return result;
  };
  // Sorted, so that findings come in the same order however the record was written.
  for (const name of Object.keys(source).toSorted()) follow(name);
  return Object.fromEntries(results);
}

export const resolveSkinTokens = (tokens: SkinTokens, findings: SkinFindings): SkinTokens =>
  resolveByName<string, string>(
    tokens,
    (_name, value, follow) => {
      // Only a value that is a reference as a whole is followed; with a → b → `#fff`, both end as
      // `#fff`.
      const reference = tokenReferenceName(value);
      return reference === undefined ? value : follow(reference);
    },
    {
      missing: (token) => findings.error('SKIN_TOKEN_MISSING', '$.tokens', { token, params: { token } }),
      cycle: (token) => findings.error('SKIN_TOKEN_CYCLE', `$.tokens.${token}`, { token, params: { token } }),
    },
  );

const resolveSkinRecipes = (recipes: SkinDefinition['recipes'], tokens: SkinTokens, findings: SkinFindings) =>
  resolveByName<SkinStyleBlock, ResolvedBlock>(
    recipes,
    (name, recipe, follow) => {
      const parent = recipe.extends === undefined ? noStyle : follow(recipe.extends);
      // Resolved even if the parent failed, so that faults of both are reported in one go.
      const own = resolveStyleBlock(recipe, { path: `$.recipes.${name}`, owner: name, tokens, findings });
      // A recipe whose parent failed gives no result either, and what extends it fails in turn.
      return parent && overlaid(parent, own);
    },
    {
      missing: (recipe) => findings.error('SKIN_RECIPE_MISSING', '$.recipes', { recipe, params: { recipe } }),
      cycle: (recipe) => findings.error('SKIN_RECIPE_CYCLE', `$.recipes.${recipe}`, { recipe, params: { recipe } }),
    },
  );

interface TargetSources {
  readonly skin: SkinDefinition;
  readonly base: SkinDefinition;
  readonly recipes: Readonly<Record<string, ResolvedBlock>>;
  readonly tokens: SkinTokens;
}

function resolveSkinTargets({ skin, base, recipes, tokens }: TargetSources, findings: SkinFindings) {
  const active = new Set(listSkinTargets().flatMap(({ id, status }) => (status === 'active' ? [id] : [])));
  const targets: ResolvedSkin['targets'][number][] = [];
  for (const target of active) {
    const path = `$.targets.${target}`;
    const lower = base.targets[target];
    if (!lower) {
      findings.error('SKIN_DEFAULT_TARGET_MISSING', path, { target });
      // Goes on, so that one run names every target the base lacks.
      continue;
    }
    const upper = Object.hasOwn(skin.targets, target) ? skin.targets[target] : undefined;
    // The skin may name another recipe; if it names none, the base's choice stays.
    const recipe = upper?.extends ?? lower.extends;
    // Skin and base are combined while still unresolved, so a reference that the skin has replaced
    // is no longer looked up.
    const block: SkinStyleBlock = {
      style: { ...lower.style, ...upper?.style },
      states: mergeSkinStates(lower.states, upper?.states),
    };
    const known = recipe !== undefined && Object.hasOwn(recipes, recipe) ? recipes[recipe] : undefined;
    if (recipe !== undefined && !known) {
      findings.warn('SKIN_TARGET_RECIPE_FALLBACK', `${path}.extends`, { target, recipe });
    }
    const own = resolveStyleBlock(block, { path, owner: target, tokens, findings });
    // From weakest to strongest: recipe, base target, skin target. If the recipe says red and the
    // base target blue, the result is blue, even where the skin chose the recipe.
    targets.push({ id: target, ...overlaid(known ?? noStyle, own) });
  }
  // Blocks for targets that are not active get no rules, only this warning.
  for (const target of Object.keys(skin.targets)) {
    if (!active.has(target)) findings.warn('SKIN_TARGET_UNKNOWN', `$.targets.${target}`, { target });
  }
  return targets;
}

/**
 * Shared by all blocks without a recipe or parent; `overlaid` builds new objects and leaves it
 * unchanged.
 */
const noStyle: ResolvedBlock = { style: {}, states: {} };

const overlaid = (lower: ResolvedBlock, upper: ResolvedBlock): ResolvedBlock => ({
  style: { ...lower.style, ...upper.style },
  states: mergeSkinStates(lower.states, upper.states),
});

function mergeSkinStates(
  lower: Readonly<Record<string, StyleDeclarations>> = {},
  upper: Readonly<Record<string, StyleDeclarations>> = {},
): SkinStates {
  const merged: Partial<Record<SkinState, StyleDeclarations>> = {};
  for (const state of skinStates) {
    // Joined property by property, so a skin that changes only the hover colour keeps the base's
    // hover background. A state with nothing declared is dropped, which spares the compiler empty
    // rules.
    const declarations = { ...lower[state], ...upper[state] };
    if (Object.keys(declarations).length > 0) merged[state] = declarations;
  }
  return merged;
}

/**
 * `tokens` must be final already: a value found here is not followed any further.
 */
interface BlockPlace {
  readonly path: string;
  readonly owner: string;
  readonly tokens: SkinTokens;
  readonly findings: SkinFindings;
}

function resolveStyleBlock({ style, states = {} }: SkinStyleBlock, place: BlockPlace): ResolvedBlock {
  const { path, owner, findings } = place;
  const resolvedStates: Partial<Record<SkinState, StyleDeclarations>> = {};
  const resolvedStyle = resolveStyleDeclarations(style, `${path}.style`, place);
  for (const state of Object.keys(states).toSorted()) {
    const statePath = `${path}.states.${state}`;
    if (isSkinState(state)) {
      resolvedStates[state] = resolveStyleDeclarations(states[state] ?? {}, statePath, place);
    } else {
      findings.warn('SKIN_STATE_REJECTED', statePath, { params: { state, owner } });
    }
  }
  return { style: resolvedStyle, states: resolvedStates };
}

function resolveStyleDeclarations(
  declarations: StyleDeclarations,
  path: string,
  { owner, tokens, findings }: BlockPlace,
): StyleDeclarations {
  const resolved: Record<string, string> = {};
  for (const property of Object.keys(declarations).toSorted()) {
    const written = declarations[property] ?? '';
    const token = tokenReferenceName(written);
    const value = token === undefined ? written : Object.hasOwn(tokens, token) ? tokens[token] : undefined;
    const propertyPath = `${path}.${property}`;
    // The property is judged first, so a refused one only warns, even if its token does not exist.
    if (!isAllowedStyleProperty(property)) {
      findings.warn('SKIN_STYLE_PROPERTY_REJECTED', propertyPath, { params: { property, owner } });
    } else if (value === undefined) {
      // Unlike the two refusals, which only leave the property out, this is an error and the skin
      // is not resolved.
      findings.error('SKIN_TOKEN_MISSING', propertyPath, { token, params: { token } });
    } else if (!isAllowedStyleValue(property, value)) {
      // Judges the value after its token has been replaced, since whether it is allowed depends on
      // the property it ends up in.
      findings.warn('SKIN_STYLE_VALUE_REJECTED', propertyPath, { params: { property, owner } });
    } else {
      resolved[property] = value;
    }
  }
  return resolved;
}
