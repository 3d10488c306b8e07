import { glyphs, skinIconAssets } from '#pages/assets/icons/index.ts';

export const processingIcons = {
  processed: glyphs.checkCheck,
  read: skinIconAssets.check,
  unread: glyphs.clock,
};
