/** What it costs to draw a block, counted in plain elements. A few kilobytes of text can ask for millions of them. */
import type { MarkdownBlock } from './markdown-document.ts';

/** A line beyond this is broken, as the browser can only lay out whole lines. */
export const LONGEST_LINE = 20_000;
/** About a fifth of a second. */
export const HEAVIEST_BLOCK = 10_000;
const HEAVIEST_DOCUMENT = 200_000;

const PLACE_IN_DOCUMENT = 4;
const COMPONENT = 8;
const CHARACTERS_AN_ELEMENT = 100;

const weights = new WeakMap<MarkdownBlock, number>();

/** Of a block at the top of its document. */
export function blockWeight(block: MarkdownBlock): number {
  const weight = weights.get(block) ?? PLACE_IN_DOCUMENT + weightOf(block);
  weights.set(block, weight);
  return weight;
}

/** A block that would hold up the page is shown as written, and so is the end of a document that is too much. */
export function withinDrawingBudget(blocks: readonly MarkdownBlock[]): MarkdownBlock[] {
  const drawn: MarkdownBlock[] = [];
  let weight = 0;
  for (const [index, block] of blocks.entries()) {
    if (weight > HEAVIEST_DOCUMENT) {
      const rest = blocks.slice(index).map(({ raw }) => raw.trimEnd());
      return [...drawn, asWritten(rest.join('\n\n'))];
    }
    const shown = blockWeight(block) > HEAVIEST_BLOCK ? asWritten(block.raw) : block;
    drawn.push(shown);
    weight += blockWeight(shown);
  }
  return drawn;
}

export const asWritten = (raw: string): MarkdownBlock => ({ type: 'code', raw, text: raw, closed: true });

function weightOf(block: MarkdownBlock): number {
  switch (block.type) {
    case 'text':
      return block.text.length / CHARACTERS_AN_ELEMENT;
    // Of long code only what is in view is laid out.
    case 'code':
    case 'mermaid':
      return 3 * COMPONENT + Math.min(block.raw.length / CHARACTERS_AN_ELEMENT, 1000);
    case 'inlineCode':
      return 1 + unbroken(block.raw);
    case 'image':
      return COMPONENT + unbroken(block.alt) + block.src.length / (10 * CHARACTERS_AN_ELEMENT);
    case 'math':
      return 2 * COMPONENT + unbroken(block.raw) + Math.min(block.expression.length, 1000);
    case 'link':
      return COMPONENT + unbroken(block.href) + sumOf(block.children);
    case 'list':
      return block.items.reduce((weight, { children }) => weight + 2 + sumOf(children), 1);
    case 'table':
      return [block.header, ...block.rows].flat().reduce((weight, { children }) => weight + 1 + sumOf(children), 1);
    default:
      return 1 + ('children' in block ? sumOf(block.children) : 0);
  }
}

const sumOf = (blocks: readonly MarkdownBlock[]): number => blocks.reduce((sum, block) => sum + weightOf(block), 0);

const unbroken = ({ length }: string): number => (length > LONGEST_LINE ? Infinity : length / CHARACTERS_AN_ELEMENT);
