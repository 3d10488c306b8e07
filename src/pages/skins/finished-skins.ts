import { defaultSkinDefinition } from './builtin-skins.ts';
import type { SkinCompileResult } from './compile-skin.ts';
import { resolveSkinAssets } from './skin-assets.ts';
import type { SkinDefinition } from './skin-definition.ts';

/** The style document of each built-in skin, by the skin's id. */
declare const FINISHED_SKINS: Readonly<Record<string, string>>;

/** Stands for the one of `compile-skin.ts` in a build, whose pages know the built-in skins only and get them compiled. */
export function compileSkin(definition: SkinDefinition): SkinCompileResult {
  const { identity, tokens } = definition;
  const { assetUrls, warnings } = resolveSkinAssets(definition);
  let css = FINISHED_SKINS[identity.id]!;
  // All that an operating system changes.
  for (const family of ['font.family.localCliTranscript', 'font.family.mono', 'font.family.base']) {
    const fonts = tokens[family];
    if (fonts) css = css.replaceAll(defaultSkinDefinition.tokens[family]!, fonts);
  }
  const assets = { ...defaultSkinDefinition.assets, ...definition.assets };
  return { compiled: { skinId: `${identity.publisher}-${identity.id}`, css, assets, assetUrls }, errors: [], warnings };
}
