/*
 * Checks a value of unknown kind and turns it into the text of a style sheet. `resolveUnknown`
 * makes the early checks and hands what passes to `resolveSkinDefinition`;
 * `validateSkinDefinition` stops there, while `compileSkin` goes on to write the root variables
 * and then the rules of each target. Exceptions on the way become diagnostics, so callers look at
 * `errors` instead of catching.
 */
import { isBuiltinSkin } from './builtin-skins.ts';
import { rule, skinRootCss } from './kit-variables.ts';
import { resolveSkinDefinition, type ResolvedBlock, type SkinResolution } from './resolve-skin.ts';
import { resolveSkinAssets, type SkinAssetResolver, type SkinAssetUrls } from './skin-assets.ts';
import { checkLegacyNamespace, checkSkinObjectKeys } from './skin-checks.ts';
import {
  inPropertyOrder,
  skinStates,
  type SkinDefinition,
  type SkinState,
  type StyleDeclarations,
} from './skin-definition.ts';
import { SkinFindings, type SkinDiagnostic } from './skin-diagnostics.ts';
import { schemaErrors, skinDefinitionSchema, type SchemaError } from './skin-schema.ts';
import { getSkinTarget, type SkinHostKind } from './target-registry.ts';

export interface SkinValidationResult {
  readonly valid: boolean;
  readonly errors: readonly SkinDiagnostic[];
  readonly warnings: readonly SkinDiagnostic[];
  readonly definition?: SkinDefinition;
}

export interface CompiledSkin {
  readonly skinId: string;
  readonly css: string;
  readonly assets: SkinDefinition['assets'];
  readonly assetUrls: SkinAssetUrls;
}

/**
 * `compiled` is there only when `errors` is empty; warnings may come with either outcome.
 */
export interface SkinCompileResult {
  readonly compiled?: CompiledSkin;
  readonly errors: readonly SkinDiagnostic[];
  readonly warnings: readonly SkinDiagnostic[];
}

export interface SkinCompileOptions {
  readonly assetResolver?: SkinAssetResolver;
}

/** Whether a value of any kind is a skin that can be compiled. */
export function validateSkinDefinition(input: unknown): SkinValidationResult {
  const { resolved, errors, warnings } = resolveUnknown(input);
  // The definition handed back is the input itself, neither copied nor merged with the base.
  return resolved
    ? { valid: true, errors, warnings, definition: input as SkinDefinition }
    : { valid: false, errors, warnings };
}

/**
 * Keyed by the object itself. That holds because built-in definitions are deeply frozen, so a
 * stored result cannot become stale.
 */
const compiledBuiltins = new WeakMap<object, SkinCompileResult>();

/** A skin as one style document and the addresses of its assets. The same definition always gives the same document. */
export function compileSkin(input: unknown, { assetResolver }: SkinCompileOptions = {}): SkinCompileResult {
  // A resolver may give other asset addresses for the same skin, so its results are not stored.
  if (assetResolver || !isBuiltinSkin(input)) return compile(input, assetResolver);
  const result = compiledBuiltins.get(input) ?? compile(input);
  compiledBuiltins.set(input, result);
  return result;
}

function compile(input: unknown, assetResolver?: SkinAssetResolver): SkinCompileResult {
  const { resolved, errors, warnings } = resolveUnknown(input);
  if (!resolved) return { errors, warnings };
  try {
    const { identity, assets } = resolved.definition;
    const { assetUrls, warnings: assetWarnings } = resolveSkinAssets(resolved.definition, assetResolver);
    // Sorted so that the text does not depend on the order of the registry. The ids are unique, so
    // the comparison needs no case for equal ones.
    const targets = resolved.targets.toSorted((a, b) => (a.id < b.id ? -1 : 1));
    const css = [skinRootCss(resolved.tokens), ...targets.flatMap((target) => skinTargetRules(target.id, target))];
    return {
      compiled: {
        skinId: `${identity.publisher}-${identity.id}`,
        css: css.join('\n'),
        assets: { ...assets },
        assetUrls,
      },
      errors: [],
      warnings: [...warnings, ...assetWarnings],
    };
  } catch {
    // Reached, for example, when `skinRootCss` finds a token of the control kit missing.
    return { errors: [{ code: 'SKIN_COMPILE_FAILED', path: '$' }], warnings: [] };
  }
}

function resolveUnknown(input: unknown): SkinResolution {
  try {
    // Each check runs only if the one before found nothing, and the cast below relies on the
    // schema having passed.
    const early = new SkinFindings();
    checkSkinObjectKeys(input, early);
    if (!early.failed) checkLegacyNamespace(input, early);
    if (!early.failed) early.errors.push(...schemaErrors(input, skinDefinitionSchema).map(schemaDiagnostic));
    return early.failed ? early : resolveSkinDefinition(input as SkinDefinition);
  } catch {
    // Reading an arbitrary value can itself throw, for instance in a getter or a proxy.
    return { errors: [{ code: 'SKIN_DEFINITION_UNSAFE', path: '$' }], warnings: [] };
  }
}

/**
 * Turns the pointer of the schema into the path style of the other findings: `/tokens/a` becomes
 * `$.tokens.a`, and the empty pointer of the root becomes `$`.
 */
const schemaDiagnostic = ({ keyword, instancePath }: SchemaError): SkinDiagnostic => ({
  code: 'SKIN_SCHEMA_INVALID',
  path: `$${instancePath.replaceAll('/', '.')}`,
  params: { keyword },
});

// ---- The style document ----

function skinTargetRules(id: string, { style, states }: ResolvedBlock): string[] {
  const selector = skinTargetSelector(id, getSkinTarget(id)?.hostKind ?? 'native');
  // States come after the base and in the order of `skinStates`. The selectors of the states weigh
  // the same within a target, so where two apply the later one wins.
  const rules = Object.keys(style).length > 0 ? [declarationRule(selector.base, style)] : [];
  for (const state of skinStates) {
    const declarations = states[state];
    if (declarations) rules.push(declarationRule(selector.state(state), declarations));
  }
  return rules;
}

/**
 * Targets in a component's own markup weigh nothing, so that the component's styles win; on the root of a kit control
 * the skin has to win over the kit.
 */
function skinTargetSelector(id: string, hostKind: SkinHostKind) {
  // Left bare this weighs three attributes and one element, and a state mark adds one more; inside
  // `:where()` all of it counts as zero.
  const selector = `html[data-skin] [data-skin-id][data-skin-id='${id}']`;
  const weighed = (text: string) => (hostKind === 'control-kit-root' ? text : `:where(${text})`);
  return {
    base: weighed(selector),
    // The mark goes inside the wrapper too. Outside it, the state would weigh more than nothing
    // and could beat the component's own styles.
    state: (state: SkinState) => stateMarks[state].map((mark) => weighed(selector + mark)).join(', '),
  };
}

const stateMarks: Readonly<Record<SkinState, readonly string[]>> = {
  hover: [':hover', "[data-skin-state~='hover']"],
  active: [':active'],
  'focus-visible': [':focus-visible'],
  disabled: [':disabled', "[aria-disabled='true']"],
  loading: ["[aria-busy='true']", "[data-skin-state~='loading']"],
};

const declarationRule = (selector: string, declarations: StyleDeclarations): string =>
  rule(
    selector,
    inPropertyOrder(declarations).map(([property, value]) => `  ${property}: ${value};`),
  );
