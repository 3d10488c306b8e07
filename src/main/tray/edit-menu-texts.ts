import { isChineseLocale } from '#app-shared/base/text.ts';
import type { EditMenuTexts } from '#desktop/index.ts';

const CHINESE: EditMenuTexts = {
  undo: '撤销',
  redo: '重做',
  cut: '剪切',
  copy: '复制',
  paste: '粘贴',
  delete: '删除',
  selectAll: '全选',
};

const ENGLISH: EditMenuTexts = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  delete: 'Delete',
  selectAll: 'Select All',
};

/** The texts of the context menu that the desktop shell shows over text fields and selected text. */
export const contextMenuLabels = (locale: string): EditMenuTexts => (isChineseLocale(locale) ? CHINESE : ENGLISH);
