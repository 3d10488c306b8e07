import { glyphs, skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';
import { endingOf } from './message-attachments.ts';

export const fileTypeIcons: Readonly<Record<string, SkinIconAsset>> = {
  pdf: glyphs.fileText,
  doc: glyphs.fileText,
  docx: glyphs.fileText,
  xls: glyphs.fileSheet,
  xlsx: glyphs.fileSheet,
  ppt: glyphs.filePlay,
  pptx: glyphs.filePlay,
  txt: glyphs.fileText,
};

export const fileTypeIcon = (filename: string): SkinIconAsset =>
  fileTypeIcons[endingOf(filename)] ?? skinIconAssets.fileGeneric;
