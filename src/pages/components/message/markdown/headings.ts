import type { HeadingBlock, MarkdownBlock } from './markdown-document.ts';

interface Heading {
  readonly block: HeadingBlock;
  readonly id: string;
}

const anchorOf = new WeakMap<HeadingBlock, string>();
/**
 * A streaming answer asks again for every frame. Of whole blocks only: with weak entries for all that is in them, the
 * garbage collector stops the page for half a second.
 */
const headingsIn = new WeakMap<MarkdownBlock, readonly Heading[]>();

export const headingAnchor = (heading: HeadingBlock): string => anchorOf.get(heading) ?? 'section';

/** Gives every heading of a document an id of its own, for `headingAnchor`. */
export function assignHeadingAnchors(blocks: readonly MarkdownBlock[]): void {
  const count = new Map<string, number>();
  for (const { block, id } of blocks.flatMap(headingsOf)) {
    const repeats = count.get(id) ?? 0;
    count.set(id, repeats + 1);
    anchorOf.set(block, repeats === 0 ? id : `${id}-${repeats}`);
  }
}

function headingsOf(block: MarkdownBlock): readonly Heading[] {
  const known = headingsIn.get(block);
  if (known) return known;
  const headings = findHeadings(block);
  headingsIn.set(block, headings);
  return headings;
}

function findHeadings(block: MarkdownBlock): readonly Heading[] {
  if (block.type === 'heading') return [{ block, id: headingAnchorId(blockPlainText(block)) }];
  if (block.type === 'list') return block.items.flatMap(({ children }) => children.flatMap(findHeadings));
  return 'children' in block && block.type !== 'paragraph' ? block.children.flatMap(findHeadings) : [];
}

export function headingAnchorId(text: string): string {
  const id = text
    .trim()
    .toLocaleLowerCase('en-US')
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s+/g, '-');
  return id || 'section';
}

export function blockPlainText(block: MarkdownBlock): string {
  if (block.type === 'text' || block.type === 'inlineCode') return block.text ?? '';
  if (block.type === 'image') return block.alt;
  if (block.type === 'math') return block.expression;
  return 'children' in block ? block.children.map(blockPlainText).join('') : '';
}
