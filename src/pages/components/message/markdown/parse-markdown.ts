import type { Links, TokensList } from 'marked';
import { asWritten, withinDrawingBudget } from './block-weight.ts';
import { type Beginning, beginningOf, joinBlock } from './growing-block.ts';
import type { MarkdownBlock, MarkdownDocument, MarkdownParseOptions } from './markdown-document.ts';
import { isUnclosedMath, lexMarkdown, LexerTookTooLong } from './markdown-lexer.ts';
import { findTagPairs, formattingTagOf, tokensToBlocks } from './tokens-to-blocks.ts';

/** `previous`: the latest document of the same part, whose unchanged first blocks are used again. */
export function parseMarkdownDocument(
  source: string,
  options: MarkdownParseOptions,
  previous?: MarkdownDocument,
): MarkdownDocument {
  return parseMarkdownWithin(Infinity, source, options, previous) ?? plainDocument(source);
}

/** Gives up after `timeLimit` milliseconds, without an answer. */
export function parseMarkdownWithin(
  timeLimit: number,
  source: string,
  options: MarkdownParseOptions,
  previous?: MarkdownDocument,
): MarkdownDocument | undefined {
  try {
    return parseRest(timeLimit, source, options, previous);
  } catch (error) {
    // Anything else is the lexer at the end of its stack, in a text of nothing but quotes in quotes.
    return error instanceof LexerTookTooLong ? undefined : plainDocument(source);
  }
}

/** A text that is better shown as it stands. */
export const plainDocument = (source: string): MarkdownDocument => documentOf(source, [asWritten(source)]);

const documentOf = (source: string, blocks: readonly MarkdownBlock[]): MarkdownDocument => ({
  source,
  blocks: withinDrawingBudget(blocks),
  stablePrefixLength: 0,
});

/** Puts the block objects of the document before in the place of equal ones, up to the first that differs. */
export function reuseStablePrefix(document: MarkdownDocument, previous?: MarkdownDocument): MarkdownDocument {
  if (!previous) return document;
  const { blocks } = document;
  const difference = blocks.findIndex((block, index) => !isSameBlock(block, previous.blocks[index]));
  const stablePrefixLength = difference < 0 ? blocks.length : difference;
  const reused = previous.blocks.slice(0, stablePrefixLength);
  return { ...document, blocks: [...reused, ...blocks.slice(stablePrefixLength)], stablePrefixLength };
}

/** With brackets in it, the same text can mean something else once a link definition has come. */
const isSameBlock = (block: MarkdownBlock, previous: MarkdownBlock | undefined): boolean =>
  block === previous ||
  (block.type === previous?.type &&
    block.raw === previous.raw &&
    (!block.raw.includes('[') || JSON.stringify(block) === JSON.stringify(previous)));

// ---- Texts that grow ----

/** The beginning of a growing text that nothing behind it can change any more. */
interface Settled {
  readonly options: MarkdownParseOptions;
  readonly length: number;
  readonly blockCount: number;
  readonly links: Links;
  /** What is settled of the block behind it. */
  readonly beginning?: Beginning;
}
const settledIn = new WeakMap<MarkdownDocument, Settled>();

/** A link definition or a formula without an end can matter to what stands far from it: then a final text is parsed whole. */
function reachesFar(source: string, { blocks }: MarkdownDocument, { length, blockCount, links }: Settled): boolean {
  const isBrokenFormula = ({ type, raw }: MarkdownBlock): boolean =>
    type !== 'math' && type !== 'code' && /\$\$|\\\[/.test(raw);
  return (
    Object.keys(links).length > 0 ||
    /\]:|\$\$|\\\[/.test(source.slice(length)) ||
    blocks.slice(0, blockCount).some(isBrokenFormula)
  );
}

/** How much of the text is still to be parsed. */
export function unsettledLength(source: string, options: MarkdownParseOptions, previous?: MarkdownDocument): number {
  const { length, beginning } = settledBefore(source, options, previous);
  return source.length - length - (beginning?.block.raw.length ?? 0);
}

function settledBefore(source: string, options: MarkdownParseOptions, previous?: MarkdownDocument): Settled {
  const settled = previous && settledIn.get(previous);
  const continues =
    settled?.options.breaks === options.breaks &&
    settled.options.allowHorizontalRules === options.allowHorizontalRules &&
    source.startsWith(previous!.source) &&
    (options.streaming || !reachesFar(source, previous!, settled));
  return continues ? settled : { options, length: 0, blockCount: 0, links: {} };
}

/** Of a mere slice each block would keep the whole text in memory that it was parsed from, and so every state of a growing one. */
const ownCopy = (text: string): string => ` ${text}`.slice(1);

/** Goes on behind what is settled. */
function parseRest(
  timeLimit: number,
  source: string,
  options: MarkdownParseOptions,
  previous?: MarkdownDocument,
  before = settledBefore(source, options, previous),
): MarkdownDocument {
  const { beginning, ...whole } = before;
  const lead = beginning?.lead ?? '';
  const start = before.length + (beginning?.block.raw.length ?? 0);
  const text = ownCopy(lead + source.replace(/\r\n?/g, '\n').slice(start));
  const tokens = lexMarkdown(text, options.breaks, timeLimit, before.links);
  const settledCount = settledTokenCount(tokens, text.lastIndexOf('\n'));
  const settledTokens = tokens.slice(0, settledCount);
  const settledBlocks = tokensToBlocks(settledTokens, options, true);
  const newBlocks = [...settledBlocks, ...tokensToBlocks(tokens.slice(settledCount), options, true)];
  if (beginning) {
    const joined = joinBlock(beginning, newBlocks[0]);
    if (!joined) return parseRest(timeLimit, source, options, previous, whole);
    newBlocks[0] = joined;
  }
  const blocks = [...(previous?.blocks.slice(0, before.blockCount) ?? []), ...newBlocks];

  const document = reuseStablePrefix(documentOf(source, blocks), previous);
  // Its end is shown as written: there is nothing to go on from.
  if (document.blocks.length < blocks.length) return document;
  const isStillGrowing = settledCount === 0;
  const settledLength = settledTokens.reduce((sum, { raw }) => sum + raw.length, start - lead.length);
  settledIn.set(document, {
    options,
    length: isStillGrowing ? before.length : settledLength,
    blockCount: before.blockCount + settledBlocks.length,
    links: tokens.links,
    beginning: beginningOf(
      tokens[settledCount],
      newBlocks[settledBlocks.length],
      isStillGrowing ? beginning : undefined,
    ),
  });
  return document;
}

/**
 * Once the first line of a token is whole, nothing can join it to what stands before it: until then, the "2" under a
 * list may become its next item. A table is known by its second line.
 */
function settledTokenCount(tokens: TokensList, lastLineEnd: number): number {
  const tagPairs = findTagPairs(tokens);
  let start = 0;
  let count = 0;
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index]!;
    const opening = token.type === 'table' ? token.raw.indexOf('\n') + 1 : 0;
    if (token.type !== 'space' && start + opening <= lastLineEnd) count = index;
    const end = formattingTagOf(token)?.isOpening ? tagPairs.get(index)?.end : index;
    if (end === undefined || isUnclosedMath(token)) break;
    start += tokens.slice(index, end + 1).reduce((length, { raw }) => length + raw.length, 0);
    index = end;
  }
  return count;
}
