/*
 * Writes the part of the style sheet that holds variables. The tokens appear under names of their
 * own, and the table below copies some of them into the variables of the control kit. Both get
 * final values, not `var()` references, so changing a token's variable in the page later does not
 * reach the kit.
 */
import { skinCssVariableName, type SkinTokens } from './skin-definition.ts';

/**
 * The theme variables of the control kit (`#pages/kit/controls`), each fed from a token: the only way by which a skin
 * reaches the controls.
 */
export const vendorTokenVariables: readonly (readonly [variable: string, token: string])[] = [
  ['--ui-color-primary', 'color.brand.primary'],
  ['--ui-color-primary-light', 'color.brand.primaryLight'],
  ['--ui-color-primary-dark', 'color.brand.primaryDark'],
  ['--ui-color-success', 'color.success'],
  ['--ui-color-warning', 'color.warning'],
  ['--ui-color-danger', 'color.danger'],
  ['--ui-color-info', 'color.info'],
  ['--ui-background', 'color.surface.panel'],
  ['--ui-page-background', 'color.surface.canvas'],
  ['--ui-overlay-background', 'color.surface.panel'],
  ['--ui-border-color', 'color.border.strong'],
  ['--ui-border-color-light', 'color.border.default'],
  ['--ui-border-color-lighter', 'color.border.default'],
  ['--ui-text-primary', 'color.text.primary'],
  ['--ui-text-regular', 'color.text.secondary'],
  ['--ui-text-secondary', 'color.text.muted'],
  ['--ui-text-placeholder', 'color.text.placeholder'],
  ['--ui-font-family', 'font.family.base'],
  ['--ui-skeleton-color', 'color.skeleton.base'],
  ['--ui-skeleton-shimmer', 'color.skeleton.shimmer'],
  ['--ui-switch-on', 'color.switch.on'],
  ['--ui-switch-off', 'color.switch.off'],
  ['--ui-button-background', 'color.surface.menu'],
  ['--ui-button-border', 'color.border.default'],
  ['--ui-button-text', 'color.text.secondary'],
  ['--ui-button-hover-background', 'color.surface.menuHover'],
  ['--ui-button-hover-border', 'color.border.default'],
  ['--ui-button-hover-text', 'color.text.primary'],
  ['--ui-button-active-background', 'color.surface.menuHover'],
  ['--ui-button-active-border', 'color.border.default'],
  ['--ui-button-active-text', 'color.text.primary'],
  ['--ui-checkbox-background', 'color.surface.panel'],
  ['--ui-checkbox-border', 'color.border.strong'],
  ['--ui-checkbox-checked-background', 'color.brand.primary'],
  ['--ui-checkbox-checked-border', 'color.brand.primary'],
  ['--ui-checkbox-checked-tick', 'color.text.inverse'],
  ['--ui-checkbox-mixed-background', 'color.brand.primary'],
  ['--ui-checkbox-mixed-border', 'color.brand.primary'],
];

/** The tokens as variables, and the variables of the control kit fed from them. */
export function skinRootCss(tokens: SkinTokens): string {
  // The table is resolved before any text is written, so a missing token stops the whole sheet.
  // `compileSkin` reports that as `SKIN_COMPILE_FAILED`.
  const kit = vendorTokenVariables.map(([variable, token]) => {
    const value = tokens[token];
    if (value === undefined) throw new Error(`The control kit needs the token ${token}`);
    return { token, line: `  ${variable}: ${value};` };
  });
  // Picks lines by the start of the token's name, not of the variable's. The empty default fits
  // every entry, while `color.switch.` leaves the two lines for on and off. A new token in such a
  // family joins its rule without further change.
  const kitLines = (family = '') => kit.filter(({ token }) => token.startsWith(family)).map(({ line }) => line);
  // Sorted, so that two skins with the same tokens in another order give the same text.
  const variables = Object.keys(tokens)
    .toSorted()
    .map((token) => `  ${skinCssVariableName(token)}: ${tokens[token]};`);
  return [
    rule(':root', [...variables, ...kitLines()]),
    // Set again on the controls themselves: a style sheet that is loaded later may define them on the root.
    rule('html[data-skin] .ui-skel', kitLines('color.skeleton.')),
    rule('html[data-skin] .ui-switch', kitLines('color.switch.')),
  ].join('\n');
}

/**
 * `rule('a', ['  color: red;'])` gives three lines: `a {`, the declaration and `}`. Lines have to
 * bring their own indentation and semicolon.
 */
export const rule = (selector: string, lines: readonly string[]): string => `${selector} {\n${lines.join('\n')}\n}`;
