/** A list or a table that grows: its first items or rows are neither read nor drawn again. */
import type { Token, Tokens } from 'marked';
import type { ListBlock, MarkdownBlock, TableBlock } from './markdown-document.ts';
import type { MarkdownToken } from './markdown-lexer.ts';

/** What is shorter is quickly read again. */
const SHORTEST = 2000;

/** Of a list or a table what nothing behind it can change any more. */
export interface Beginning {
  readonly block: ListBlock | TableBlock;
  /** Stands in its place before the rest of the text, so that the lexer reads on within the list or the table. */
  readonly lead: string;
}

/** The whole block. `rest` was read behind `lead`; nothing when it does not go with the beginning. */
export function joinBlock({ block, lead }: Beginning, rest: MarkdownBlock | undefined): MarkdownBlock | undefined {
  const raw = block.raw + (rest?.raw.slice(lead.length) ?? '');
  if (block.type === 'table' && rest?.type === 'table') return { ...block, raw, rows: [...block.rows, ...rest.rows] };
  if (block.type !== 'list' || rest?.type !== 'list' || rest.loose !== block.loose) return undefined;
  return { ...block, raw, items: [...block.items, ...rest.items.slice(1)] };
}

/** `block` is made of the token, which was read behind the beginning that is known. */
export function beginningOf(token?: Token, block?: MarkdownBlock, known?: Beginning): Beginning | undefined {
  const read = token as MarkdownToken | undefined;
  if (!read || read.raw.length < SHORTEST) return known;
  if (read.type === 'list' && block?.type === 'list') return beginningOfList(read, block) ?? known;
  if (read.type === 'table' && block?.type === 'table') return beginningOfTable(block);
  return known;
}

/** An item stands once the first line of the next one is whole. */
function beginningOfList(token: Tokens.List, block: ListBlock): Beginning | undefined {
  const latest = token.items.findLastIndex(({ raw }) => raw.includes('\n'));
  const standing = token.items.slice(0, Math.max(latest, 0));
  const items = block.items.slice(0, standing.length - token.items.length);
  const [marker] = /^ {0,3}(?:[*+-]|\d+[.)])/.exec(block.raw) ?? [];
  // A blank line behind the last item may still turn out to be the end of the list.
  if (items.length === 0 || marker === undefined || standing.some(isLoose) !== block.loose) return undefined;
  const raw = items.map((item) => item.raw).join('');
  return { block: { ...block, raw, items }, lead: `${marker} a\n${block.loose ? '\n' : ''}` };
}

const isLoose = ({ raw, tokens }: Tokens.ListItem): boolean =>
  /\n[ \t]*\n[ \t]*$/.test(raw) || tokens.some((token) => token.type === 'space' && /\n.*\n/.test(token.raw));

/** A row stands once there is another. */
function beginningOfTable(block: TableBlock): Beginning {
  const lines = block.raw.split(/(?<=\n)/);
  const rows = block.rows.slice(0, -1);
  const raw = lines.slice(0, 2 + rows.length).join('');
  return { block: { ...block, raw, rows }, lead: lines.slice(0, 2).join('') };
}
