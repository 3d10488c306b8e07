import { extractMarkdownPreview } from '#pages/kit/markdown-html.ts';
import { translate } from '#pages/messages/locale.ts';

/** A row shows less than that. */
const LONGEST_ROW = 300;

/** The beginning of a message as it reads, without the signs of its markdown. A picture stands for its words. */
export function previewWordsOf(content = ''): string {
  const { text, imageUrl, imageAlt } = extractMarkdownPreview(content.slice(0, LONGEST_ROW));
  return text || imageAlt || (imageUrl ? translate('attachment.placeholder') : content);
}
