/*
 * Checks a skin for names, values, versions and members that are not allowed, and writes what it
 * finds into the SkinFindings handed in; nothing is returned. The checks of object keys and of the
 * legacy namespace take an unknown value and step over whatever has the wrong shape. The others
 * read their members directly, so the shape must be settled before they run. The last two hold the
 * skin that others build on to stricter rules, and checkBaseTokens starts with both general token
 * checks.
 */
import {
  isBaseTokenNamespace,
  isLegacyTokenName,
  isSafeSkinValue,
  isSkinTokenName,
  legacyTokenReference,
  lowerCaseName,
  skinCssVariableName,
  tokenNameFromCssVariable,
  tokenReferenceName,
  type SkinDefinition,
  type SkinTokens,
} from './skin-definition.ts';
import type { SkinFindings } from './skin-diagnostics.ts';
import { vendorTokenVariables } from './kit-variables.ts';
import { getSkinTarget, listSkinTargets } from './target-registry.ts';

const sections = ['assets', 'tokens', 'recipes', 'targets'] as const;
const reservedKeys = new Set(['__proto__', 'constructor', 'prototype']);
const topLevelMembers = new Set(
  'schemaVersion identity compatibility assets tokens recipes targets extensions'.split(' '),
);
/**
 * Compared with whole top-level names, whereas managementWord below finds its words anywhere in an
 * extension's name and in either case: "myDownloadInfo" is refused as an extension but not by this
 * set.
 */
const managementMembers = new Set(
  (
    'accountSync autoUpdate checksum current currentSkinId download downloadUrl installPath installedAt installation ' +
    'management paidStatus selected selection signature trustStatus trusted unlisted update'
  ).split(' '),
);
const managementWord = /account|checksum|download|install|management|paid|select|signature|trust|unlist|auto-?update/i;

/** Members of whatever was handed in; nothing for what is no object. */
export const membersOf = (value: unknown): [name: string, value: unknown][] =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.entries(value) : [];
/**
 * Reads the descriptor instead of the property, so no getter of an unchecked object runs and
 * nothing inherited is found. An accessor gives undefined.
 */
const memberOf = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? Object.getOwnPropertyDescriptor(value, name)?.value : undefined;
/**
 * Sorted, so that findings come in the same order however the skin lists its members.
 */
const ascending = (record: object): string[] => Object.keys(record).toSorted();

export function checkSkinObjectKeys(definition: unknown, findings: SkinFindings): void {
  for (const section of sections) {
    for (const [key] of membersOf(memberOf(definition, section))) {
      // Such a key can be a member of its own, as JSON.parse makes "__proto__" one. Copied by
      // plain assignment, it would set a prototype instead of a member.
      if (!reservedKeys.has(key)) continue;
      findings.error('SKIN_OBJECT_KEY_REJECTED', `$.${section}.${key}`, { params: { section, key } });
    }
  }
}

/** No skin may use the closed namespace "legacy", neither as a token of its own nor in a value. */
export function checkLegacyNamespace(definition: unknown, findings: SkinFindings): void {
  const forbidden = (token: string, path: string) =>
    findings.error('SKIN_TOKEN_NAMESPACE_FORBIDDEN', path, { token, params: { token } });
  const checkDeclarations = (declarations: unknown, path: string) => {
    for (const [property, value] of membersOf(declarations)) {
      // Only a value that is a legacy reference from end to end counts: "{legacy.blue}" gives
      // "legacy.blue", while "1px {legacy.blue}" gives nothing here.
      const token = typeof value === 'string' ? legacyTokenReference(value) : undefined;
      if (token) forbidden(token, `${path}.${property}`);
    }
  };
  for (const [name, value] of membersOf(memberOf(definition, 'tokens'))) {
    // Name and value are judged apart, so one token can bring two findings with the same path.
    if (isLegacyTokenName(name)) forbidden(name, `$.tokens.${name}`);
    const token = typeof value === 'string' ? legacyTokenReference(value) : undefined;
    if (token) forbidden(token, `$.tokens.${name}`);
  }
  for (const section of ['recipes', 'targets']) {
    for (const [name, block] of membersOf(memberOf(definition, section))) {
      const path = `$.${section}.${name}`;
      checkDeclarations(memberOf(block, 'style'), `${path}.style`);
      // States are optional; a block without them gives an empty list here.
      for (const [state, declarations] of membersOf(memberOf(block, 'states'))) {
        checkDeclarations(declarations, `${path}.states.${state}`);
      }
    }
  }
}

export function checkSkinMetadata(definition: SkinDefinition, findings: SkinFindings): void {
  const forbidden = (field: string, path: string) =>
    findings.error('SKIN_MANAGEMENT_METADATA_FORBIDDEN', path, { params: { field } });
  for (const name of Object.keys(definition)) if (managementMembers.has(name)) forbidden(name, `$.${name}`);
  for (const name of Object.keys(definition.extensions)) {
    if (managementWord.test(name)) forbidden(name, `$.extensions.${name}`);
  }
  const { schemaVersion, compatibility } = definition;
  const { skinApiVersion, targetContractVersion } = compatibility;
  // Puts the version found beside the supported one: a schemaVersion of 2 gives { supported: 1,
  // actual: 2 }.
  const supported = (actual: number) => ({ params: { supported: 1, actual } });
  if (schemaVersion !== 1) {
    findings.error('SKIN_SCHEMA_VERSION_UNSUPPORTED', '$.schemaVersion', supported(schemaVersion));
  }
  if (skinApiVersion !== 1) {
    findings.error('SKIN_API_VERSION_UNSUPPORTED', '$.compatibility.skinApiVersion', supported(skinApiVersion));
  }
  // Unlike the two versions above, which must be exactly 1, this one is refused only when it is
  // newer: 2 fails, 0 and 1 pass.
  if (targetContractVersion > 1) {
    const path = '$.compatibility.targetContractVersion';
    findings.error('SKIN_TARGET_CONTRACT_VERSION_UNSUPPORTED', path, supported(targetContractVersion));
  }
}

export function collectSkinWarnings(definition: SkinDefinition, findings: SkinFindings): void {
  for (const field of ascending(definition)) {
    if (!topLevelMembers.has(field)) findings.warn('SKIN_UNKNOWN_TOP_LEVEL_FIELD', `$.${field}`, { params: { field } });
  }
  // Every extension is warned about, since none is known here; a warning does not make the skin
  // invalid.
  for (const extension of ascending(definition.extensions)) {
    findings.warn('SKIN_UNKNOWN_EXTENSION', `$.extensions.${extension}`, { params: { extension } });
  }
}

export function checkTokenNamesAndValues(tokens: SkinTokens, findings: SkinFindings): void {
  for (const [token, value] of Object.entries(tokens)) {
    const details = { token, params: { token } };
    // A bad name ends the check of that token, so its value is not looked at. A reference must be
    // recognised before isSafeSkinValue is asked, because that refuses braces and would reject
    // "{color.text.primary}".
    if (!isSkinTokenName(token)) findings.error('SKIN_TOKEN_NAME_INVALID', `$.tokens.${token}`, details);
    else if (tokenReferenceName(value) === undefined && !isSafeSkinValue(value)) {
      findings.error('SKIN_TOKEN_VALUE_REJECTED', `$.tokens.${token}`, details);
    }
  }
}

export function checkTokenCssVariables(tokens: SkinTokens, findings: SkinFindings): void {
  const owners = new Map<string, string>();
  for (const token of ascending(tokens)) {
    const variable = skinCssVariableName(token);
    const owner = owners.get(variable);
    const path = `$.tokens.${token}`;
    // The variable must lead back to the same token. "a.b" becomes "a__b" after the prefix and
    // returns as "a.b"; a token called "a__b" gets the same variable, returns as "a.b" and is
    // refused.
    if (tokenNameFromCssVariable(variable) !== token) {
      findings.error('SKIN_TOKEN_CSS_VARIABLE_INVALID', path, { token, params: { token, variable } });
    } else if (owner !== undefined) {
      findings.error('SKIN_TOKEN_CSS_VARIABLE_COLLISION', path, { token, params: { token, variable, owner } });
    } else {
      owners.set(variable, token);
    }
  }
}

export function checkRecipeNames(recipes: SkinDefinition['recipes'], findings: SkinFindings): void {
  for (const recipe of Object.keys(recipes)) {
    if (lowerCaseName.test(recipe)) continue;
    findings.error('SKIN_RECIPE_NAME_INVALID', `$.recipes.${recipe}`, { recipe, params: { recipe } });
  }
}

// ---- What every skin stands on ----

export function checkBaseTokens({ tokens }: SkinDefinition, findings: SkinFindings): void {
  checkTokenNamesAndValues(tokens, findings);
  checkTokenCssVariables(tokens, findings);
  for (const [token, value] of Object.entries(tokens)) {
    const details = { token, params: { token } };
    // This test includes the form of the name, so a malformed name is reported here as well as by
    // checkTokenNamesAndValues. A bare "color" fails too: a dot must follow the namespace.
    if (!isBaseTokenNamespace(token)) {
      findings.error('SKIN_DEFAULT_TOKEN_NAMESPACE_INVALID', `$.tokens.${token}`, details);
    }
    // A base token holds a plain value, so reading it takes no further lookup and cannot run in a
    // circle.
    if (tokenReferenceName(value) !== undefined) {
      findings.error('SKIN_DEFAULT_TOKEN_REFERENCE_FORBIDDEN', `$.tokens.${token}`, details);
    }
  }
  // The set folds repeated names, so a token that serves several variables is reported missing
  // once.
  for (const token of new Set(vendorTokenVariables.map(([, name]) => name))) {
    if (Object.hasOwn(tokens, token)) continue;
    findings.error('SKIN_DEFAULT_TOKEN_MISSING', `$.tokens.${token}`, { token, params: { token } });
  }
}

export function checkBaseTargets({ targets }: SkinDefinition, findings: SkinFindings): void {
  // Only active targets must be present; one with another status may be left out.
  const active = listSkinTargets().filter(({ status }) => status === 'active');
  for (const target of active.map(({ id }) => id).toSorted()) {
    if (!Object.hasOwn(targets, target)) {
      findings.error('SKIN_DEFAULT_TARGET_MISSING', `$.targets.${target}`, { target });
    }
  }
  for (const target of ascending(targets)) {
    // The opposite direction: a target that the registry does not know has no place in the base
    // skin.
    if (!getSkinTarget(target)) findings.error('SKIN_DEFAULT_TARGET_EXTRA', `$.targets.${target}`, { target });
  }
}
