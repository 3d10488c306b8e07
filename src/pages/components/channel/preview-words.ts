import { extractMarkdownPreview } from '#pages/kit/markdown-html.ts';

/** A row shows less than that. */
const LONGEST_ROW = 300;

/** The beginning of a message as it reads, without the signs of its markdown. */
export const previewWordsOf = (content = ''): string =>
  extractMarkdownPreview(content.slice(0, LONGEST_ROW)).text || content;
