/** GitHub's markdown, and what agents write beyond it. */
import {
  Lexer,
  Marked,
  type Links,
  type MarkedToken,
  type Token,
  type TokenizerExtension,
  type TokenizerObject,
  type TokensList,
} from 'marked';
import { emStrongMask } from '#app-shared/base/chinese-markdown.ts';
import { HEAVIEST_BLOCK } from './block-weight.ts';

type Written<Type extends string, Members> = Members & { readonly type: Type; readonly raw: string };

export type MarkdownToken =
  | MarkedToken
  | Written<'mathBlock' | 'mathInline', { readonly expression: string; readonly display: boolean }>
  | Written<'fileCitation', { readonly path: string }>
  | Written<'cjkStrongCompat', { readonly tokens: TokensList }>;

/** A text made for it can keep a lexer busy for minutes. */
export class LexerTookTooLong extends Error {}

let deadline = Infinity;

/** Fails with `LexerTookTooLong` after `timeLimit` milliseconds. `links` are the link definitions known already. */
export function lexMarkdown(source: string, breaks: boolean, timeLimit: number, links: Links = {}): TokensList {
  deadline = performance.now() + timeLimit;
  const lexer = new Lexer({ ...defaults, breaks });
  Object.assign(lexer.tokens.links, links);
  return lexer.lex(source);
}

const mathOpening = /^ {0,3}(?:\\\[|\$\$)/m;
const mathOnNextLine = /(?<=\n) {0,3}(?:\\\[|\$\$)/;
const mathBlock = /^ {0,3}(?:\\\[([^]+?)\\\]|\$\$([^]+?)\$\$)[ \t]*(?:\r?\n|$)/;
const mathInline = /^\\\(([^\r\n]+?)\\\)/;
const citationMarker = ':codex-file-citation{';
const fileCitation = /^:codex-file-citation\{path="([^"\r\n]+)"\s+purpose="output"\}/;
/** Closing asterisks between a full-width mark and a character are none to the general rule. */
const cjkStrong = /^\*\*([^\n*]*[。！？；：，、])\*\*(?=\p{Script=Han})/u;

/** A formula that has begun, but whose end is not in sight. */
export const isUnclosedMath = ({ type, raw }: Token): boolean =>
  (type === 'paragraph' || type === 'text') && mathOpening.exec(raw)?.index === 0;

const extensions: TokenizerExtension[] = [
  {
    name: 'mathBlock',
    level: 'block',
    /** The lexer keeps back the first character. */
    start(source) {
      const end = source.indexOf('\n\n');
      return mathOnNextLine.exec(end < 0 ? source : source.slice(0, end))?.index;
    },
    tokenizer(source) {
      // The lexer comes by here for every block, and through the next one for every piece of a line.
      watchTime();
      const [raw, bracketed, dollars] = mathBlock.exec(source) ?? [];
      if (raw === undefined) return undefined;
      return { type: 'mathBlock', raw, expression: (bracketed ?? dollars ?? '').trim(), display: true };
    },
  },
  {
    name: 'mathInline',
    level: 'inline',
    tokenizer(source) {
      watchTime();
      const [raw, expression = ''] = mathInline.exec(source) ?? [];
      return raw === undefined ? undefined : { type: 'mathInline', raw, expression: expression.trim(), display: false };
    },
  },
  {
    name: 'cjkStrongCompat',
    level: 'inline',
    tokenizer(source) {
      const [raw, text = ''] = cjkStrong.exec(source) ?? [];
      if (raw === undefined) return undefined;
      return { type: 'cjkStrongCompat', raw, tokens: this.lexer.inlineTokens(text) };
    },
  },
  {
    name: 'fileCitation',
    level: 'inline',
    start: (source) => source.indexOf(citationMarker),
    tokenizer(source) {
      const [raw, path] = fileCitation.exec(source) ?? [];
      return raw === undefined ? undefined : { type: 'fileCitation', raw, path };
    },
  },
];

const LONGEST_DEFINITION = 4096;

const chinese = /\p{Script=Han}/u;
const cjkPunctuation = /[，。、；：！？（）《》〈〉「」『』【】“”‘’]/;

/** `false` leaves the matter to the general rule. */
const tokenizer: TokenizerObject = {
  /** Chinese goes on without a space behind an address. */
  url(source) {
    const [address = ''] = this.rules.inline.url.exec(source) ?? [];
    const end = address.search(cjkPunctuation);
    return end > 0 ? this.url(source.slice(0, end)) : false;
  },
  /** Behind Chinese also words are bold or deleted that begin with a mark. */
  emStrong(source, mask, before = '') {
    return source.startsWith('**') && chinese.test(before) && this.emStrong(source, mask);
  },
  /** A single tilde stands between two numbers: "3~5". */
  del(source, mask, before = '') {
    return source.startsWith('~~') ? chinese.test(before) && this.del(source, mask) : undefined;
  },
  /** Markup is shown as written, so that it changes nothing for the text behind it. */
  tag(source) {
    const [raw] = this.rules.inline.tag.exec(source) ?? [];
    if (raw === undefined) return undefined;
    return { type: 'html', raw, text: raw, block: false, inLink: false, inRawBlock: false };
  },
  /** Every use of a link definition repeats it. A footnote is none: it would not be seen. */
  def(source) {
    const [raw = ''] = this.rules.block.def.exec(source) ?? [];
    return raw.length > LONGEST_DEFINITION || /^ *\[\^/.test(raw) ? undefined : false;
  },
  /** Short rows are filled up with cells, so that a few lines can make millions. Such a table stays text. */
  table(source) {
    const [raw = '', , alignments = ''] = this.rules.block.table.exec(source) ?? [];
    const cells = alignments.split('|').length * raw.split('\n').length;
    return cells > 4 * HEAVIEST_BLOCK ? undefined : false;
  },
};

const { defaults } = new Marked({ gfm: true, pedantic: false, extensions, tokenizer, hooks: { emStrongMask } });

function watchTime(): void {
  if (performance.now() > deadline) throw new LexerTookTooLong();
}
