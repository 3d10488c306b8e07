/** A message as a tree of plain records. Nobody changes them: documents share their blocks, and caches hand them out. */
import {
  booleanValue,
  defineCodec,
  finiteNumberValue,
  listOf,
  oneOf,
  optional,
  record,
  textValue,
  variant,
  type Validator,
} from '#shared-types/codec.ts';

export interface MarkdownParseOptions {
  /** A single line break within a paragraph is shown as one. */
  readonly breaks: boolean;
  readonly allowHorizontalRules: boolean;
  /** More text is on its way. */
  readonly streaming: boolean;
}

/**
 * `source` is the whole text. The scheduler compares it with the text it sent and turns down a
 * reply that differs.
 */
export interface MarkdownDocument {
  readonly source: string;
  readonly blocks: readonly MarkdownBlock[];
  /** How many of the first blocks are the very objects of the document before. */
  readonly stablePrefixLength: number;
}

/**
 * What the kinds of block have in common. `type` tells them apart, so a check of it narrows a
 * `MarkdownBlock` to its members.
 */
interface Block<Type extends string> {
  readonly type: Type;
  /** The source text that it was made from. */
  readonly raw: string;
}

interface Container<Type extends string> extends Block<Type> {
  readonly children: readonly MarkdownBlock[];
}

/**
 * Kinds that carry nothing beyond their children. One that needs a further field gets its own
 * interface, as `StrongBlock` and `HeadingBlock` do.
 */
export type PlainContainerType =
  'paragraph' | 'emphasis' | 'deletion' | 'underline' | 'keyboard' | 'subscript' | 'superscript' | 'blockquote';

export interface StrongBlock extends Container<'strong'> {
  readonly compatibility?: 'cjkStrong';
}
export interface HeadingBlock extends Container<'heading'> {
  readonly depth: 1 | 2 | 3 | 4 | 5 | 6;
}
export interface ListBlock extends Block<'list'> {
  readonly ordered: boolean;
  readonly loose: boolean;
  readonly start?: number;
  readonly items: readonly ListItem[];
}
export interface ListItem extends Container<'listItem'> {
  readonly task: boolean;
  readonly checked: boolean;
}
export interface TableBlock extends Block<'table'> {
  readonly header: readonly MarkdownTableCell[];
  readonly rows: readonly (readonly MarkdownTableCell[])[];
}
/**
 * A cell is no block: it has neither `type` nor `raw`. `align` must be present, with null for no
 * alignment, and the validator refuses a cell that leaves it out.
 */
export interface MarkdownTableCell {
  readonly align: 'left' | 'center' | 'right' | null;
  readonly children: readonly MarkdownBlock[];
}
export interface LinkBlock extends Container<'link'> {
  readonly href: string;
  readonly title?: string;
  readonly fileCitation: boolean;
}
export interface ImageBlock extends Block<'image'> {
  readonly src: string;
  readonly alt: string;
  readonly title?: string;
}
export interface CodeBlock extends Block<'code'> {
  readonly text: string;
  /** What stands behind the opening fence, as written. */
  readonly language?: string;
  readonly closed: boolean;
}
export interface MathBlock extends Block<'math'> {
  readonly expression: string;
  readonly display: boolean;
}

/**
 * Every kind here has its entry in the `markdownBlock` validator below. A new kind or field has to
 * be added in both places, or replies from the worker that carry it do not match what is declared
 * here.
 */
export type MarkdownBlock =
  | (Block<'text'> & { readonly text: string })
  | Container<PlainContainerType>
  | StrongBlock
  | HeadingBlock
  | ListBlock
  | TableBlock
  | LinkBlock
  | ImageBlock
  | CodeBlock
  | MathBlock
  | (Block<'mermaid'> & { readonly source: string })
  | (Block<'inlineCode'> & { readonly text?: string })
  | Block<'lineBreak' | 'horizontalRule'>;

// ---- The check of what comes from the parse worker ----

const text = textValue(Infinity);
const boolean = booleanValue();
/**
 * The arrow function puts off reading `markdownBlock` until a value is checked. That constant is
 * declared further down and itself uses `children`, so naming it here directly would throw while
 * the module loads.
 */
const children = listOf<MarkdownBlock>((value) => markdownBlock(value), Infinity);
const cells = listOf(record({ align: valueOrNull(oneOf('left', 'center', 'right')), children }), Infinity);

/**
 * Builds the check of one kind: the literal `type`, the common `raw` and its own members. The
 * `const` type parameter keeps 'text' a literal instead of widening it to string. The members are
 * spread last, so one named `type` or `raw` would replace the common check.
 */
const block = <const Type extends string, Members extends Parameters<typeof record>[0]>(type: Type, members: Members) =>
  record({ type: oneOf(type), raw: text, ...members });

/**
 * Picks the check by the value of `type`, then goes down through `children`, list items and table
 * cells, which lead back here. A single bad block deep in the tree therefore fails the whole.
 * `Infinity` sets no limit on the length of texts and lists.
 */
const markdownBlock: Validator<MarkdownBlock> = variant('type', {
  text: block('text', { text }),
  paragraph: block('paragraph', { children }),
  emphasis: block('emphasis', { children }),
  deletion: block('deletion', { children }),
  underline: block('underline', { children }),
  keyboard: block('keyboard', { children }),
  subscript: block('subscript', { children }),
  superscript: block('superscript', { children }),
  blockquote: block('blockquote', { children }),
  strong: block('strong', { children, compatibility: optional(oneOf('cjkStrong')) }),
  heading: block('heading', { depth: oneOf(1, 2, 3, 4, 5, 6), children }),
  list: block('list', {
    ordered: boolean,
    loose: boolean,
    start: optional(finiteNumberValue()),
    items: listOf(block('listItem', { task: boolean, checked: boolean, children }), Infinity),
  }),
  table: block('table', { header: cells, rows: listOf(cells, Infinity) }),
  link: block('link', { href: text, title: optional(text), fileCitation: boolean, children }),
  image: block('image', { src: text, alt: text, title: optional(text) }),
  code: block('code', { text, language: optional(text), closed: boolean }),
  math: block('math', { expression: text, display: boolean }),
  mermaid: block('mermaid', { source: text }),
  inlineCode: block('inlineCode', { text: optional(text) }),
  lineBreak: block('lineBreak', {}),
  horizontalRule: block('horizontalRule', {}),
});

export const markdownBlocks = listOf(markdownBlock, Infinity);
const blockCodec = defineCodec(markdownBlock);

/**
 * Walks the whole tree below the value, so its cost grows with the size of the block.
 */
export const isMarkdownBlock = (value: unknown): value is MarkdownBlock => blockCodec.safeParse(value).success;

/**
 * Lets null through and hands everything else to `validate`, undefined included. That sets it
 * apart from `optional`, which stands for a field that may be missing.
 */
function valueOrNull<T>(validate: Validator<T>): Validator<T | null> {
  return (value) => (value === null ? null : validate(value));
}

// ---- Keys ----

/** FNV-1a over the UTF-16 units. It keys caches and elements and proves nothing: two texts may share it. */
export function fnv1aHash(value: string): string {
  let hash = 2166136261;
  // `Math.imul` keeps the low 32 bits of the product. A plain multiplication would go beyond 2^53
  // and round those bits away.
  for (let index = 0; index < value.length; index++) hash = Math.imul(hash ^ value.charCodeAt(index), 16777619);
  // The hash is a signed number up to here. The shift by zero makes it unsigned, so that no minus
  // sign gets into a key, and base 36 keeps it to seven characters at most.
  return (hash >>> 0).toString(36);
}
