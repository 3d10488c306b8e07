/*
 * Runs whole skin definitions through validation, resolution and compilation and compares what
 * comes out: CSS text, error and warning codes, and paths. The cases build on the built-in skins
 * or on a minimal skin with a few members replaced. After them, the checks for single style values
 * and the registration of targets are called directly. The target registry is shared module state,
 * filled on import, so the cases rely on ids such as `appShell-root` being in it already.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { readSkinTargets, skinTargetListPath } from '#dev/look/skin-targets.ts';
import { darkSkinDefinition, defaultSkinDefinition } from './builtin-skins.ts';
import { compileSkin, validateSkinDefinition } from './compile-skin.ts';
import { isAllowedStyleValue, isSafeSkinValue } from './skin-definition.ts';
import { resolveSkinDefinition } from './resolve-skin.ts';
import { registerSkinTarget } from './target-registry.ts';

/**
 * The smallest skin that is accepted. `members` replaces top-level members whole, so a test that
 * passes `identity` has to give all of it.
 */
const skin = (members: object = {}) => ({
  schemaVersion: 1,
  identity: { publisher: 'studio', id: 'test', version: '1.0.0' },
  compatibility: { skinApiVersion: 1, targetContractVersion: 1 },
  assets: {},
  tokens: {},
  recipes: {},
  targets: {},
  extensions: {},
  ...members,
});

/**
 * Cuts the text at closing braces that begin a line and takes the first rule that opens with
 * exactly this selector. A selector that stands in a list is not found this way, and a missing
 * rule gives undefined, which fails `toContain`.
 */
const ruleOf = (css: string, selector: string) =>
  css.split('\n}').find((rule) => rule.trimStart().startsWith(`${selector} {`));
/**
 * Naming the attribute twice raises the specificity of the bare selector. Inside `:where()` the
 * same selector counts for nothing.
 */
const selectorOf = (id: string) => `html[data-skin] [data-skin-id][data-skin-id='${id}']`;
/**
 * A refused skin gives an empty text, so the comparison fails instead of the access.
 */
const cssOf = (definition: unknown) => compileSkin(definition).compiled?.css ?? '';

describe('the built-in skins', () => {
  it('style the targets that the markup carries (npx node dev/look/skin-targets.ts)', () => {
    // The stored list has to equal a fresh reading, so a change of the targets in the markup needs
    // the command in the title to be run again.
    expect(JSON.parse(readFileSync(skinTargetListPath, 'utf8'))).toEqual(readSkinTargets());
  });

  it.each([defaultSkinDefinition, darkSkinDefinition])('compile without a finding: $identity.id', (definition) => {
    const { compiled, errors, warnings } = compileSkin(definition);
    expect({ errors, warnings }).toEqual({ errors: [], warnings: [] });
    expect(compiled?.skinId).toBe(`varlune-${definition.identity.id}`);
    // Compiling the same definition again has to give the same text, character for character.
    expect(compileSkin(definition).compiled?.css).toBe(compiled?.css);
  });

  it('leave their targets to the page and win over the control kit', () => {
    const css = cssOf(darkSkinDefinition);
    // The rule in `:where()` has no specificity, so any style of the page overrides it. The button
    // below has the bare selector, which is strong enough to beat the style of its kit.
    expect(ruleOf(css, `:where(${selectorOf('aboutView-about-brand')})`)).toContain('color: #E6E6E6;');
    expect(ruleOf(css, selectorOf('aboutView-setting-button-checkUpdate'))).toContain('background-color: #1A1A1A;');
    expect(css).toContain(`:where(${selectorOf('confirmDialog-close')}:hover), :where(`);
  });
});

describe('a skin', () => {
  it('changes what refers to its tokens and replaces recipes whole', () => {
    const css = cssOf(
      skin({
        tokens: { 'color.text.panel': '{color.mine}', 'color.mine': '#222222' },
        recipes: { dialog: { style: { opacity: '0.9' } } },
      }),
    );
    // The reference is followed to its end, `color.text.panel` to `color.mine` to `#222222`, and
    // the variable holds the final colour.
    expect(css).toContain('--varlune-skin-color__text__panel: #222222;');
    expect(ruleOf(css, `:where(${selectorOf('aboutView-about-brand')})`)).toContain('color: #222222;');
    // The space before `color:` matters: without it, `background-color:` would match as well.
    expect(ruleOf(css, `:where(${selectorOf('confirmDialog-overlay')})`)).not.toContain(' color:');
  });

  it('keeps the border of one side beside that of all', () => {
    const css = cssOf(skin({ targets: { 'appShell-root': { extends: 'remote-menu-action', style: {} } } }));
    const rule = ruleOf(css, `:where(${selectorOf('appShell-root')})`) ?? '';
    // `border-width` sets all four sides, so the bottom width has to come later or it would be
    // reset to 0px. A missing bottom width gives -1 and fails too.
    expect(rule.indexOf('border-bottom-width: 1px')).toBeGreaterThan(rule.indexOf('border-width: 0px'));
  });

  // The two rows that hold nothing but `tokens` lack required members and still get their own code
  // first, so those checks report ahead of the schema. `JSON.parse` is needed for `__proto__`: in
  // an object literal that key would set the prototype and leave no member to find.
  it.each([
    [null, 'SKIN_SCHEMA_INVALID', '$'],
    [{ tokens: JSON.parse('{"__proto__":"#111"}') as object }, 'SKIN_OBJECT_KEY_REJECTED', '$.tokens.__proto__'],
    [{ tokens: { 'legacy.shade': '#111' } }, 'SKIN_TOKEN_NAMESPACE_FORBIDDEN', '$.tokens.legacy.shade'],
    [
      skin({ identity: { publisher: 'Studio', id: 'a', version: '1.0.0' } }),
      'SKIN_SCHEMA_INVALID',
      '$.identity.publisher',
    ],
    [
      skin({ identity: { publisher: 's', id: 'a', version: '1.0.0-a.1' } }),
      'SKIN_SCHEMA_INVALID',
      '$.identity.version',
    ],
    [skin({ tokens: { color_text: '#111' } }), 'SKIN_SCHEMA_INVALID', '$.tokens'],
    [skin({ schemaVersion: 2 }), 'SKIN_SCHEMA_VERSION_UNSUPPORTED', '$.schemaVersion'],
    [skin({ checksum: '' }), 'SKIN_MANAGEMENT_METADATA_FORBIDDEN', '$.checksum'],
    [skin({ extensions: { AutoUpdate: 1 } }), 'SKIN_MANAGEMENT_METADATA_FORBIDDEN', '$.extensions.AutoUpdate'],
    [skin({ tokens: { a: '{constructor}' } }), 'SKIN_TOKEN_MISSING', '$.tokens'],
    [skin({ tokens: { 'a.x': '{a.y}', 'a.y': '{a.x}' } }), 'SKIN_TOKEN_CYCLE', '$.tokens.a.x'],
    [
      skin({ tokens: { 'visual.a': 'image-set("http://host/a.png" 1x)' } }),
      'SKIN_TOKEN_VALUE_REJECTED',
      '$.tokens.visual.a',
    ],
    [skin({ recipes: { a: { extends: 'none', style: {} } } }), 'SKIN_RECIPE_MISSING', '$.recipes'],
  ])('is refused: %# %j', (input, code, path) => {
    const { valid, errors } = validateSkinDefinition(input);
    expect(valid).toBe(false);
    // Only the first error is compared; others may follow it.
    expect(errors[0]).toMatchObject({ code, path });
    expect(compileSkin(input).compiled).toBeUndefined();
  });

  it('loses what it may not say and keeps the rest', () => {
    const { compiled, warnings } = compileSkin(
      skin({
        targets: {
          'appShell-root': { extends: 'none', style: { width: '1px', color: 'red', 'border-radius': '4px' } },
          'nowhere-root': { style: {} },
        },
        assets: { 'common.empty': { type: 'image', source: 'https://host/a.png' } },
        extensions: { theme: 1 },
      }),
    );
    // The order is part of the expectation. The colour `red` is the rejected value, because names
    // of colours are not taken, and `width` is the rejected property; `border-radius` from the
    // same block survives.
    expect(warnings.map(({ code }) => code)).toEqual([
      'SKIN_UNKNOWN_EXTENSION',
      'SKIN_TARGET_RECIPE_FALLBACK',
      'SKIN_STYLE_VALUE_REJECTED',
      'SKIN_STYLE_PROPERTY_REJECTED',
      'SKIN_TARGET_UNKNOWN',
      'SKIN_ASSET_SOURCE_REJECTED',
    ]);
    expect(ruleOf(compiled?.css ?? '', `:where(${selectorOf('appShell-root')})`)).toContain('border-radius: 4px;');
    // The refused address leaves the asset as it is in a skin that brings none.
    expect(compiled?.assetUrls['common.empty']).toBe(compileSkin(skin()).compiled?.assetUrls['common.empty']);
  });

  it('stands on a base that fits the screens', () => {
    const without = <T>(record: Readonly<Record<string, T>>, name: string) =>
      Object.fromEntries(Object.entries(record).filter(([key]) => key !== name));
    // The second argument is the base, and all four errors are about it: a token that refers to
    // another, a token left out, a target left out and one that does not exist. The dark skin on
    // top is unchanged.
    const { errors } = resolveSkinDefinition(darkSkinDefinition, {
      ...defaultSkinDefinition,
      tokens: { ...without(defaultSkinDefinition.tokens, 'color.switch.off'), 'color.info': '{color.danger}' },
      targets: { ...without(defaultSkinDefinition.targets, 'appShell-root'), 'nowhere-root': { style: {} } },
    });
    expect(errors.map(({ code }) => code)).toEqual([
      'SKIN_DEFAULT_TOKEN_REFERENCE_FORBIDDEN',
      'SKIN_DEFAULT_TOKEN_MISSING',
      'SKIN_DEFAULT_TARGET_MISSING',
      'SKIN_DEFAULT_TARGET_EXTRA',
    ]);
  });
});

// The escaped row shows why a search for the plain text `url(` is not enough: CSS lets a function
// name be written with escapes.
it.each([
  'url(x)',
  'URL (x)',
  String.raw`\75 rl(http://host/b.png)`,
  'image-set("a" 1x)',
  'var(--a)',
  'a;b',
  'a /* b */',
  "'open",
  'rgb(0,0,0]',
  'a\\',
  'a\nb',
])('a value is unsafe: %j', (value) => expect(isSafeSkinValue(value)).toBe(false));

// Each row holds a property, values it takes and values it refuses. A length needs its unit unless
// it is zero, so `0` fits `border-radius` and `8` does not.
it.each([
  ['color', ['rgb(0 0 0 / 50%)', '#12345', 'transparent'], ['red', '#12', 'hsl(a)']],
  ['font-weight', ['950', 'bold'], ['0950', 'lighter']],
  ['border-radius', ['50%', '0', '.5em'], ['8px 8px 0 0', 'calc(1px)', '8']],
  ['line-height', ['1.5', '20px'], ['normal']],
  ['opacity', ['0.45', '1'], ['1.5', '-0.1', '']],
  ['font-family', ['VarLune Sans, "Segoe UI"', 'inherit'], ['a/b']],
  ['box-shadow', ['none', '0 0 0 3px rgba(17,17,17,0.08)'], ['0 0 $']],
])('%s takes its own kind of value', (property, fitting, others) => {
  // Filtering leaves only the values judged wrongly, so a failure names them.
  expect(fitting.filter((value) => !isAllowedStyleValue(property, value))).toEqual([]);
  expect(others.filter((value) => isAllowedStyleValue(property, value))).toEqual([]);
});

it('a target is registered once and by its pattern', () => {
  const target = { component: '', className: '', hostKind: 'native', status: 'active' } as const;
  // Both calls throw before anything is stored, so the shared registry stays as it was for other
  // tests.
  expect(() => registerSkinTarget({ ...target, id: 'appShell-root' })).toThrow(
    'Skin target is already registered: appShell-root',
  );
  expect(() => registerSkinTarget({ ...target, id: 'AppShell-root' })).toThrow('Invalid skin target ID: AppShell-root');
});
