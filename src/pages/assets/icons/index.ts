export { default as SkinSvgIcon } from './SkinSvgIcon.vue';
export { errorIconUrl, glyphs } from './glyphs.ts';
export {
  addIconUrl,
  claudeLogoUrl,
  geminiLogoUrl,
  gptLogoUrl,
  grokLogoUrl,
  looseIconUrls,
  skinIconAssets,
  type SkinIconAsset,
} from './skin-icon-assets.ts';
