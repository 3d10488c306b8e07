/*
 * Resolves both built-in skins and measures text against ground in their recipes and targets, at
 * rest and in each state. Blocks where either colour is absent or not plain hex are passed over,
 * because their real ground is unknown here.
 */
import { expect, it } from 'vitest';
import { darkSkinDefinition, defaultSkinDefinition } from './builtin-skins.ts';
import { resolveSkinDefinition, type ResolvedBlock } from './resolve-skin.ts';
import { skinStates, type StyleDeclarations } from './skin-definition.ts';

/** Relative luminance of an opaque colour; nothing for what lets the ground shine through. */
function luminance(colour = ''): number | undefined {
  // Hex with an alpha part, of four or eight digits, does not match.
  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(colour)?.[1];
  if (!hex) return undefined;
  // Short form doubles each digit: `#1af` is read as `11`, `aa`, `ff`.
  const digits = hex.length === 3 ? hex.split('').map((digit) => digit + digit) : (hex.match(/../g) ?? []);
  const [red = 0, green = 0, blue = 0] = digits.map((pair) => {
    const share = Number.parseInt(pair, 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast({ color, 'background-color': ground }: StyleDeclarations): number | undefined {
  const [text, surface] = [luminance(color), luminance(ground)];
  if (text === undefined || surface === undefined) return undefined;
  // Ranges from 1 for equal colours to 21 for black on white: 1.05 / 0.05.
  return (Math.max(text, surface) + 0.05) / (Math.min(text, surface) + 0.05);
}

it.each([defaultSkinDefinition, darkSkinDefinition])('text can be read in every state: $identity.id', (definition) => {
  const { resolved } = resolveSkinDefinition(definition);
  const blocks: [string, ResolvedBlock][] = [
    ...Object.entries(resolved?.recipes ?? {}),
    ...(resolved?.targets ?? []).map((target): [string, ResolvedBlock] => [target.id, target]),
  ];
  const unreadable = blocks.flatMap(([name, { style, states }]) =>
    [undefined, ...skinStates].flatMap((state) => {
      // A state may change only one of the two colours; the other comes from the base style.
      const ratio = contrast({ ...style, ...(state && states[state]) });
      const least = state === 'disabled' ? 1.5 : 3;
      return ratio !== undefined && ratio < least ? [`${name} ${state ?? ''} ${ratio.toFixed(1)}`] : [];
    }),
  );
  // A skin that fails to resolve gives no blocks, and the check below would then pass on nothing.
  expect(blocks.length).toBeGreaterThan(200);
  expect(unreadable).toEqual([]);
});
