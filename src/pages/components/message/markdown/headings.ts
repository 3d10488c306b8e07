import type { HeadingBlock, MarkdownBlock } from './markdown-document.ts';

const anchorOf = new WeakMap<HeadingBlock, string>();
const headingsIn = new WeakMap<MarkdownBlock, readonly HeadingBlock[]>();

export const headingAnchor = (heading: HeadingBlock): string => anchorOf.get(heading) ?? 'section';

/** Gives every heading of a document an id of its own, for `headingAnchor`. */
export function assignHeadingAnchors(blocks: readonly MarkdownBlock[]): void {
  const count = new Map<string, number>();
  for (const heading of blocks.flatMap(headingsOf)) {
    const id = headingAnchorId(blockPlainText(heading));
    const repeats = count.get(id) ?? 0;
    count.set(id, repeats + 1);
    anchorOf.set(heading, repeats === 0 ? id : `${id}-${repeats}`);
  }
}

/** A streaming answer asks again for every frame. */
function headingsOf(block: MarkdownBlock): readonly HeadingBlock[] {
  const known = headingsIn.get(block);
  if (known) return known;
  const inside = childrenOf(block).flatMap(headingsOf);
  const headings = block.type === 'heading' ? [block, ...inside] : inside;
  headingsIn.set(block, headings);
  return headings;
}

function childrenOf(block: MarkdownBlock): readonly MarkdownBlock[] {
  if (block.type === 'list') return block.items.flatMap(({ children }) => children);
  if (block.type === 'table') return [block.header, ...block.rows].flat().flatMap(({ children }) => children);
  return 'children' in block ? block.children : [];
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
