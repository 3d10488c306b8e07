import type { Token, Tokens } from 'marked';
import type {
  HeadingBlock,
  ListItem,
  MarkdownBlock,
  MarkdownParseOptions,
  MarkdownTableCell,
  PlainContainerType,
} from './markdown-document.ts';
import type { MarkdownToken } from './markdown-lexer.ts';

/** What lies deeper than this within quotes, lists and emphasis is shown as written. */
const DEEPEST = 60;
const LONGEST_DIAGRAM = 50_000;
const MOST_DIAGRAM_LINES = 1000;

type Formatting = Exclude<PlainContainerType, 'paragraph' | 'blockquote'> | 'strong';
const formattingTags: Readonly<Record<string, Formatting>> = {
  b: 'strong',
  strong: 'strong',
  em: 'emphasis',
  i: 'emphasis',
  s: 'deletion',
  del: 'deletion',
  u: 'underline',
  kbd: 'keyboard',
  sub: 'subscript',
  sup: 'superscript',
};
const formattingTag = /^<\s*(\/?)\s*(b|strong|em|i|kbd|s|del|sub|sup|u)\s*>$/i;
const lineBreakTag = /^<br\s*\/?>$/i;

/** `isBlockContext`: at the top, in quotes and in list items. */
export function tokensToBlocks(
  tokens: readonly Token[],
  options: MarkdownParseOptions,
  isBlockContext: boolean,
  depth = 0,
): MarkdownBlock[] {
  if (depth > DEEPEST) {
    const raw = rawOf(tokens);
    return [{ type: 'text', raw, text: raw }];
  }
  const blocks: MarkdownBlock[] = [];
  const tagPairs = findTagPairs(tokens);
  for (let index = 0; index < tokens.length; index++) {
    const pair = tagPairs.get(index);
    if (!pair) {
      blocks.push(...tokenToBlocks(tokens[index]!, options, isBlockContext, depth));
      continue;
    }
    const children = tokensToBlocks(tokens.slice(index + 1, pair.end), options, false, depth + 1);
    blocks.push({ type: pair.type, raw: rawOf(tokens.slice(index, pair.end + 1)), children });
    index = pair.end;
  }
  return blocks;
}

const rawOf = (tokens: readonly Token[]): string => tokens.map(({ raw }) => raw).join('');

/** The formatting between pieces of HTML, by the place of the opening one. */
export function findTagPairs(tokens: readonly Token[]): ReadonlyMap<number, { type: Formatting; end: number }> {
  const pairs = new Map<number, { type: Formatting; end: number }>();
  const open: Record<string, number[]> = {};
  for (const [index, token] of tokens.entries()) {
    const tag = formattingTagOf(token);
    if (!tag) continue;
    const places = (open[tag.name] ??= []);
    if (tag.isOpening) places.push(index);
    else if (places.length > 0) pairs.set(places.pop()!, { type: formattingTags[tag.name]!, end: index });
  }
  return pairs;
}

export function formattingTagOf({ type, raw }: Token): { name: string; isOpening: boolean } | undefined {
  const [, slash, name] = (type === 'html' && formattingTag.exec(raw.trim())) || [];
  return name === undefined ? undefined : { name: name.toLowerCase(), isOpening: slash === '' };
}

export function tokenToBlocks(
  token: Token,
  options: MarkdownParseOptions,
  isBlockContext: boolean,
  depth = 0,
): MarkdownBlock[] {
  const { raw } = token;
  const inline = (tokens: readonly Token[] = []) => tokensToBlocks(tokens, options, false, depth + 1);
  const blocks = (tokens: readonly Token[] = []) => tokensToBlocks(tokens, options, true, depth + 1);
  const cell = ({ align, tokens }: Tokens.TableCell): MarkdownTableCell => ({ align, children: inline(tokens) });

  const known = token as MarkdownToken;
  switch (known.type) {
    case 'space':
    case 'def':
    // The item of the list says it.
    case 'checkbox':
      return [];
    case 'paragraph':
      return [{ type: 'paragraph', raw, children: inline(known.tokens) }];
    case 'text':
      if (known.tokens) return inline(known.tokens);
      return [{ type: 'text', raw, text: known.escaped === false ? withoutEntities(known.text) : known.text }];
    case 'escape':
      return [{ type: 'text', raw, text: known.text }];
    case 'heading': {
      const headingDepth = Math.min(Math.max(known.depth, 1), 6) as HeadingBlock['depth'];
      return [{ type: 'heading', raw, depth: headingDepth, children: inline(known.tokens) }];
    }
    case 'strong':
      return [{ type: 'strong', raw, children: inline(known.tokens) }];
    case 'cjkStrongCompat':
      return [{ type: 'strong', raw, compatibility: 'cjkStrong', children: inline(known.tokens) }];
    case 'em':
      return [{ type: 'emphasis', raw, children: inline(known.tokens) }];
    case 'del':
      return [{ type: 'deletion', raw, children: inline(known.tokens) }];
    case 'blockquote':
      return [{ type: 'blockquote', raw, children: blocks(known.tokens) }];
    case 'list': {
      const items = known.items.map((item): ListItem => ({
        type: 'listItem',
        raw: item.raw,
        task: item.task,
        checked: item.checked === true,
        children: blocks(item.tokens),
      }));
      const start = typeof known.start === 'number' && { start: known.start };
      return [{ type: 'list', raw, ordered: known.ordered, loose: known.loose, ...start, items }];
    }
    case 'table':
      return [{ type: 'table', raw, header: known.header.map(cell), rows: known.rows.map((row) => row.map(cell)) }];
    case 'link': {
      const href = known.autolink ? known.href : withoutEntities(known.href);
      return [{ type: 'link', raw, href, ...titleOf(known), fileCitation: false, children: inline(known.tokens) }];
    }
    case 'fileCitation': {
      const { path } = known;
      const name: MarkdownBlock = { type: 'text', raw: path, text: path.split(/[\\/]/).at(-1) || path };
      return [{ type: 'link', raw, href: path, fileCitation: true, children: [name] }];
    }
    case 'image':
      return [
        { type: 'image', raw, src: withoutEntities(known.href), alt: withoutEntities(known.text), ...titleOf(known) },
      ];
    case 'mathBlock':
    case 'mathInline':
      return [{ type: 'math', raw, expression: known.expression, display: known.display }];
    case 'codespan':
      return [{ type: 'inlineCode', raw, text: known.text }];
    case 'code':
      return [codeBlock(known)];
    case 'br':
      return [{ type: 'lineBreak', raw }];
    case 'hr':
      return options.allowHorizontalRules ? [{ type: 'horizontalRule', raw }] : [];
    case 'html':
      return [lineBreakTag.test(raw.trim()) ? { type: 'lineBreak', raw } : { type: 'text', raw, text: raw }];
    default:
      return [{ type: 'text', raw, text: textOf(token) ?? (raw || (isBlockContext ? '\n' : '')) }];
  }
}

const textOf = (token: object): string | undefined =>
  'text' in token && typeof token.text === 'string' ? token.text : undefined;

const titleOf = ({ title }: { title?: string | null }) => (title ? { title: withoutEntities(title) } : undefined);

/** A formula or a diagram is drawn when it is whole; until then it is code. */
function codeBlock({ raw, text, lang, codeBlockStyle }: Tokens.Code): MarkdownBlock {
  const closed = codeBlockStyle === 'indented' || isClosedFence(raw);
  const language = lang?.trim().toLowerCase();
  if (closed && language === 'math') return { type: 'math', raw, expression: text, display: true };
  if (closed && language === 'mermaid' && text.length <= LONGEST_DIAGRAM) {
    if (text.split('\n', MOST_DIAGRAM_LINES + 1).length <= MOST_DIAGRAM_LINES) {
      return { type: 'mermaid', raw, source: text };
    }
  }
  return { type: 'code', raw, text, ...(lang && { language: lang }), closed };
}

/** The lexer ends a fence at its closing line, so that no other line can be it. */
function isClosedFence(raw: string): boolean {
  const [, fence] = /^ {0,3}(`{3,}|~{3,})/.exec(raw) ?? [];
  if (fence === undefined) return true;
  const content = raw.trimEnd();
  const lastLine = content.slice(content.lastIndexOf('\n') + 1).trim();
  return content.includes('\n') && lastLine.startsWith(fence) && lastLine.replaceAll(fence.charAt(0), '') === '';
}

const entities: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
  copy: '©',
  reg: '®',
  trade: '™',
  hellip: '…',
  middot: '·',
  bull: '•',
  ndash: '–',
  mdash: '—',
  times: '×',
  larr: '←',
  rarr: '→',
};

/** The lexer leaves the named ones to a browser; these blocks never pass through one as markup. */
const withoutEntities = (text: string): string =>
  text.replace(/&([a-z]+);/g, (written, name: string) => (Object.hasOwn(entities, name) ? entities[name]! : written));
