/**
 * The format of a skin: tokens name values, recipes are reusable blocks of style, targets are the named parts of the
 * screens, assets their pictures and fonts. A skin states only what differs from the built-in light skin.
 */
export interface SkinDefinition {
  readonly schemaVersion: number;
  readonly identity: { readonly publisher: string; readonly id: string; readonly version: string };
  readonly compatibility: { readonly skinApiVersion: number; readonly targetContractVersion: number };
  readonly assets: Readonly<Record<string, SkinAssetEntry>>;
  readonly tokens: SkinTokens;
  readonly recipes: Readonly<Record<string, SkinStyleBlock>>;
  readonly targets: Readonly<Record<string, SkinStyleBlock>>;
  readonly extensions: Readonly<Record<string, unknown>>;
}

export type SkinTokens = Readonly<Record<string, string>>;
export type StyleDeclarations = Readonly<Record<string, string>>;

export interface SkinAssetEntry {
  readonly type: 'image' | 'font';
  readonly source: string;
  readonly fallback?: string;
}

export interface SkinStyleBlock {
  readonly extends?: string;
  readonly style: StyleDeclarations;
  readonly states?: Readonly<Record<string, StyleDeclarations>>;
}

/** In the order in which their rules stand, so that a later state wins over an earlier one. */
export const skinStates = ['hover', 'active', 'focus-visible', 'disabled', 'loading'] as const;
export type SkinState = (typeof skinStates)[number];
export const isSkinState = (name: string): name is SkinState => (skinStates as readonly string[]).includes(name);

/**
 * The properties that a skin may set, in the order in which they are written: by name, except that the shorthands of a
 * border stand before its sides, which they would reset otherwise.
 */
const styleProperties = [
  'background-color',
  'border-color',
  'border-style',
  'border-width',
  ...['bottom', 'left', 'right', 'top'].flatMap((side) => [
    `border-${side}-color`,
    `border-${side}-style`,
    `border-${side}-width`,
  ]),
  'border-radius',
  'box-shadow',
  'color',
  'font-family',
  'font-size',
  'font-weight',
  'line-height',
  'opacity',
  'outline-width',
];
const propertyOrder: ReadonlyMap<string, number> = new Map(styleProperties.map((name, index) => [name, index]));

export const isAllowedStyleProperty = (name: string): boolean => propertyOrder.has(name);
export const inPropertyOrder = (declarations: StyleDeclarations): [property: string, value: string][] =>
  Object.entries(declarations).toSorted(([a], [b]) => (propertyOrder.get(a) ?? 0) - (propertyOrder.get(b) ?? 0));

// ---- Names ----

export const lowerCaseName = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;
export const tokenName = /^[A-Za-z][A-Za-z0-9-]*(?:\.[A-Za-z0-9][A-Za-z0-9-]*)*$/;
const variablePrefix = '--varlune-skin-';
const baseNamespaces = new Set(['color', 'font', 'spacing', 'control', 'radius', 'shadow', 'visual']);

export const isSkinTokenName = (name: string): boolean => tokenName.test(name);
export const isLegacyTokenName = (name: string): boolean => name === 'legacy' || name.startsWith('legacy.');
export const isBaseTokenNamespace = (name: string): boolean =>
  isSkinTokenName(name) && name.includes('.') && baseNamespaces.has(name.slice(0, name.indexOf('.')));

export const skinCssVariableName = (token: string): string => variablePrefix + token.replaceAll('.', '__');

export function tokenNameFromCssVariable(variable: string): string | undefined {
  if (!variable.startsWith(variablePrefix)) return undefined;
  const name = variable.slice(variablePrefix.length).replaceAll('__', '.');
  return isSkinTokenName(name) && skinCssVariableName(name) === variable ? name : undefined;
}

// ---- Values ----

/** The token that a value refers to: "{color.text.primary}" and nothing around it. */
export function tokenReferenceName(value: string): string | undefined {
  const name = /^\{([^{}]*)\}$/.exec(value)?.[1];
  return name !== undefined && isSkinTokenName(name) ? name : undefined;
}

export const legacyTokenReference = (value: string): string | undefined =>
  /^\{(legacy(?:\.[^{}]+)?)\}$/.exec(value)?.[1];

const forbiddenText = /\/\*|\*\/|[;{}]|(?:url|var|expression)\s*\(|javascript\s*:|@import/i;
/** Everything else in brackets could fetch something: "image-set(", "src(" and what comes after them. */
const knownFunctions = new Set(
  (
    'rgb rgba hsl hsla hwb lab lch oklab oklch color color-mix calc min max clamp ' +
    'linear-gradient radial-gradient conic-gradient ' +
    'repeating-linear-gradient repeating-radial-gradient repeating-conic-gradient'
  ).split(' '),
);

/** Whether a value can stand in a style sheet as it is without ending its declaration, loading or reading anything. */
export function isSafeSkinValue(value: string): boolean {
  const text = withoutEscapes(value);
  return (
    [value, text].every((form) => !/[\u0000-\u001f\u007f]/.test(form) && !forbiddenText.test(form)) &&
    isBalanced(value) &&
    [...text.matchAll(/([\w-]+)\s*(\(?)/g)].every(
      ([, name, bracket]) => !bracket || knownFunctions.has(name!.toLowerCase()),
    )
  );
}

/** A style sheet reads "\75 rl(" as "url(". */
const withoutEscapes = (value: string): string =>
  value.replace(/\\(?:([0-9a-f]{1,6})\s?|([^0-9a-f]))/gi, (_escape, code?: string, character?: string) =>
    code === undefined ? (character ?? '') : characterOf(Number.parseInt(code, 16)),
  );
const characterOf = (code: number): string => (code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '\ufffd');

const closing: Readonly<Record<string, string>> = { '(': ')', '[': ']' };

function isBalanced(value: string): boolean {
  const open: string[] = [];
  let quote = '';
  for (let index = 0; index < value.length; index += 1) {
    const character = value.charAt(index);
    if (character === '\\') {
      index += 1;
      if (index === value.length) return false;
    } else if (quote) {
      if (character === quote) quote = '';
    } else if (character === '"' || character === "'") {
      quote = character;
    } else if (closing[character]) {
      open.push(closing[character]);
    } else if ((character === ')' || character === ']') && open.pop() !== character) {
      return false;
    }
  }
  return !quote && open.length === 0;
}

const length = /^(?:0|[+-]?(?:\d+(?:\.\d+)?|\.\d+)(?:px|rem|em|%|vw|vh|vmin|vmax|ch|ex|pt|cm|mm|in))$/;
const bareNumber = /^[+-]?(?:\d+(?:\.\d+)?|\.\d+)$/;

/** The grammar of each kind of property; the first that matches the property's name decides. */
const grammars: readonly [property: RegExp, accepts: (value: string) => boolean][] = [
  [
    /(?:^|-)color$/,
    (value) => /^(?:#[0-9a-f]{3,8}|(?:rgb|hsl)a?\([\d.,%\s/-]+\)|transparent|currentColor)$/.test(lowerHex(value)),
  ],
  [/width|^border-radius$|^font-size$/, (value) => length.test(value)],
  [/^line-height$/, (value) => length.test(value) || bareNumber.test(value)],
  [/^font-weight$/, (value) => /^(?:normal|bold|[1-9]\d{0,3})$/.test(value)],
  [/^font-family$/, (value) => /^(?:[\w .,'"-]|(?<=,)\s)+$/.test(value)],
  [/-style$/, (value) => /^(?:none|solid|dashed|dotted|double)$/.test(value)],
  [/^box-shadow$/, (value) => value === 'none' || /^[A-Za-z0-9\s\-+(),.#%]+$/.test(value)],
  [/^opacity$/, (value) => /^ *[+-]?(?:\d+(?:\.\d+)?|\.\d+)(?:e[+-]?\d+)? *$/i.test(value) && isShare(Number(value))],
];
const lowerHex = (value: string): string => (value.startsWith('#') ? value.toLowerCase() : value);
const isShare = (number: number): boolean => number >= 0 && number <= 1;

export const isAllowedStyleValue = (property: string, value: string): boolean =>
  isSafeSkinValue(value) && (grammars.find(([name]) => name.test(property))?.[1](value) ?? false);
