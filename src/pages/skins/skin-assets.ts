/*
 * Turns the names of pictures and fonts into addresses and loads a skin's own fonts. A resolver
 * answers for one asset at a time; resolveSkinAssets lays the given skin's answers over those of
 * the light skin, while loadSkinFonts hands the address of each font to the browser. Both ask
 * through resolveAsset, so trouble with one asset comes back as a diagnostic and the next still
 * gets its turn.
 */
import { builtinSkinAssets } from '#pages/assets/builtin-assets.ts';
import { defaultSkinDefinition } from './builtin-skins.ts';
import type { SkinAssetEntry, SkinDefinition } from './skin-definition.ts';
import type { SkinDiagnostic, SkinDiagnosticCode } from './skin-diagnostics.ts';

export type SkinAssetUrls = Readonly<Record<string, string>>;

export interface SkinAssetResolver {
  resolve(name: string, asset: SkinAssetEntry): { readonly url?: string; readonly warning?: SkinDiagnostic };
}

/** Serves "builtin://" sources from the table of shipped pictures and fonts; every other source is refused. */
export const builtinAssetResolver: SkinAssetResolver = {
  resolve(name, { type, source, fallback }) {
    const url = builtinAssetUrl(source, type);
    if (url !== undefined) return { url };
    const code = source.startsWith('builtin://') ? 'SKIN_BUILTIN_ASSET_NOT_FOUND' : 'SKIN_ASSET_SOURCE_REJECTED';
    // The warning stays even when the fallback helps, so a result can hold an address and a
    // warning together.
    const warning = { code, path: `$.assets.${name}.source`, asset: name, params: { asset: name, source } } as const;
    const fallbackUrl = fallback === undefined ? undefined : builtinAssetUrl(fallback, type);
    return fallbackUrl === undefined ? { warning } : { url: fallbackUrl, warning };
  },
};

const builtinAssetUrl = (source: string, type: SkinAssetEntry['type']): string | undefined => {
  const entry = builtinSkinAssets.get(source);
  // An entry of the other type counts as not found: a font's source never gives an address to an
  // asset declared as an image.
  return entry?.type === type ? entry.url : undefined;
};

const assetWarning = (code: SkinDiagnosticCode, asset: string): SkinDiagnostic => ({
  code,
  path: `$.assets.${asset}`,
  asset,
  params: { asset },
});

/** The address of every asset: the light skin's, replaced where the given skin has one that can be resolved. */
export function resolveSkinAssets(definition: SkinDefinition, resolver: SkinAssetResolver = builtinAssetResolver) {
  // Without a prototype, a name such as "constructor" finds nothing unless an asset was stored
  // under it.
  const assetUrls: Record<string, string> = Object.create(null) as Record<string, string>;
  const warnings: SkinDiagnostic[] = [];
  for (const [name, asset] of Object.entries(defaultSkinDefinition.assets)) {
    // The light skin's own sources go to the built-in resolver whatever resolver was passed in,
    // and warnings about them are dropped.
    const { url } = builtinAssetResolver.resolve(name, asset);
    if (url !== undefined) assetUrls[name] = url;
  }
  // Sorted by name, so the order of the warnings does not depend on how the skin was written.
  // Names are unique, so the comparison needs no case for equals.
  for (const [name, asset] of Object.entries(definition.assets).toSorted(([a], [b]) => (a < b ? -1 : 1))) {
    const { url, warnings: found } = resolveAsset(name, asset, resolver);
    // An asset without an address leaves the light skin's in place, if there is one under that
    // name.
    if (url !== undefined) assetUrls[name] = url;
    warnings.push(...found);
  }
  return { assetUrls: Object.freeze(assetUrls) as SkinAssetUrls, warnings };
}

/** The light skin's address of an asset, to tell whether a skin has replaced it. */
export const resolveDefaultSkinAssetUrl = (
  name: string,
  definition: SkinDefinition = defaultSkinDefinition,
  resolver: SkinAssetResolver = builtinAssetResolver,
): string | undefined => {
  const asset = Object.hasOwn(definition.assets, name) ? definition.assets[name] : undefined;
  return asset && resolver.resolve(name, asset).url;
};

/** Loads the fonts that a skin itself declares, one after the other. */
export async function loadSkinFonts(
  definition: SkinDefinition,
  document: Document,
  resolver: SkinAssetResolver = builtinAssetResolver,
): Promise<SkinDiagnostic[]> {
  const warnings: SkinDiagnostic[] = [];
  for (const [name, asset] of Object.entries(definition.assets)) {
    if (asset.type === 'font') warnings.push(...(await loadSkinFont(name, asset, { definition, document, resolver })));
  }
  return warnings;
}

async function loadSkinFont(
  name: string,
  asset: SkinAssetEntry,
  { definition, document, resolver }: { definition: SkinDefinition; document: Document; resolver: SkinAssetResolver },
): Promise<readonly SkinDiagnostic[]> {
  // The typeof test comes first because naming a global that does not exist would throw.
  if (typeof FontFace === 'undefined' || !('fonts' in document)) {
    return [assetWarning('SKIN_FONT_LOAD_UNAVAILABLE', name)];
  }
  const { url, warnings } = resolveAsset(name, asset, resolver);
  if (url === undefined) return warnings;
  // The face must bear the family name that the style sheet asks for, and that stands in a token:
  // one for the transcript font, the base family for every other font.
  const token = name === 'font.localCliTranscript' ? 'font.family.localCliTranscript' : 'font.family.base';
  const family = firstFamily(Object.hasOwn(definition.tokens, token) ? definition.tokens[token] : undefined);
  if (!family) return [...warnings, assetWarning('SKIN_FONT_FAMILY_INVALID', name)];
  try {
    // The face joins the document only after it has loaded; a failed load jumps to the catch and
    // adds nothing.
    document.fonts.add(await new FontFace(family, `url(${quotedForCss(url)})`).load());
    return warnings;
  } catch {
    return [...warnings, assetWarning('SKIN_FONT_LOAD_FAILED', name)];
  }
}

function resolveAsset(
  name: string,
  asset: SkinAssetEntry,
  resolver: SkinAssetResolver,
): { readonly url?: string; readonly warnings: readonly SkinDiagnostic[] } {
  try {
    const { url, warning } = resolver.resolve(name, asset);
    // A resolver's own warning is enough; SKIN_ASSET_UNRESOLVED is for one that gives neither
    // address nor reason.
    if (warning) return { url, warnings: [warning] };
    return { url, warnings: url === undefined ? [assetWarning('SKIN_ASSET_UNRESOLVED', name)] : [] };
  } catch {
    return { warnings: [assetWarning('SKIN_ASSET_RESOLVER_FAILED', name)] };
  }
}

/** An installation folder such as "App (1)" would end the address early. */
const quotedForCss = (url: string): string =>
  url.replace(/[()'"\s]/g, (character) => `%${character.charCodeAt(0).toString(16).padStart(2, '0')}`);

function firstFamily(families = ''): string | undefined {
  // Takes the first name of the list and strips one quote from each end: "'My Font', serif" gives
  // "My Font". A missing token counts as an empty list and ends as undefined.
  const family = families.split(',', 1)[0]?.trim().replace(/^["']/, '').replace(/["']$/, '');
  return family && !/[\u0000-\u001f\u007f]/.test(family) ? family : undefined;
}
