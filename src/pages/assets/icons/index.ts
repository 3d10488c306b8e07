export { default as SkinSvgIcon } from './SkinSvgIcon.vue';
export { errorIconUrl, glyphs, type GlyphName } from './glyphs.ts';
export {
  addIconUrl,
  claudeLogoUrl,
  geminiLogoUrl,
  gptLogoUrl,
  grokLogoUrl,
  looseIconUrls,
  skinIconAssets,
  type SkinIconAsset,
  type SkinIconName,
} from './skin-icon-assets.ts';
