/*
 * Picks an icon by the lowercased text after the last dot; without a dot, the whole name counts.
 */
import { glyphs, skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';

const documents = new Set(['pdf', 'doc', 'docx', 'ppt', 'pptx', 'txt', 'md']);

export function fileIconOf(name: string): SkinIconAsset {
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  return documents.has(ending) ? glyphs.fileText : skinIconAssets.fileGeneric;
}
