/*
 * Gives each processing state of a message its glyph.
 */
import { glyphs } from '#pages/assets/icons/index.ts';

export const processingIcons = {
  processed: glyphs.checkCheck,
  read: glyphs.check,
  unread: glyphs.clock,
};
