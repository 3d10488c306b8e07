/** Markdown as HTML for messages, notices and file previews. What comes out holds no markup of the text's own. */
import createMarkdownIt, { type MarkdownIt, type Token } from 'markdown-it';
import { boldBesideChinese } from '#app-shared/base/chinese-markdown.ts';
import { isWebAddress } from './links.ts';
import { serverContentUrl, serverOrigin } from './service-origin.ts';
import { isShortCell } from './short-cell.ts';

export interface MarkdownHtmlOptions {
  /** Shows a line that is the address of a picture as that picture, or as a link where it may not be fetched. */
  readonly renderImageUrls?: boolean;
  /** False shows the words that stand for a picture in its place. */
  readonly allowImages?: boolean;
}

export interface MarkdownPreview {
  readonly imageUrl?: string;
  readonly imageAlt: string;
  readonly text: string;
}

const localLink = /^(?:\/|[a-z]:[\\/]|file:\/\/|sandbox:)/i;
const fileCitation = /:codex-file-citation\{path="([^"\r\n]+)"\s+purpose="output"\}/y;
const attachment = /^\/api\/app\/attachment\/[\da-f-]{36}\/content$/i;
const pictureLine = /^https?:\/\/[^\s<>()?#]+\.(?:png|jpe?g|gif|webp|bmp|svg)(?:[?#][^\s<>()]*)?$/i;

/** A file made for it keeps the parser busy for minutes, or asks for millions of elements. */
const LONGEST_PARSE_MS = 500;
const MOST_TOKENS = 50_000;
const MOST_ADDRESS_CHARACTERS = 2_000_000;
let deadline = Infinity;

const markdown = createMarkdownRenderer(true);

export function renderMarkdownHtml(text: string, options: MarkdownHtmlOptions = {}): string {
  const tokens = parse(options.renderImageUrls ? linkifyImageUrlLines(text) : text);
  if (!tokens) return `<pre>${markdown.utils.escapeHtml(text)}</pre>`;
  return markdown.renderer.render(tokens, markdown.options, { ...options });
}

/** Nothing for a text that would hold up the page: it is shown as written. */
function parse(text: string): Token[] | undefined {
  deadline = performance.now() + LONGEST_PARSE_MS;
  try {
    const tokens = markdown.parse(text, {});
    const inline = tokens.flatMap(({ children }) => children ?? []);
    const addresses = inline
      .flatMap(({ attrs }) => attrs ?? [])
      .reduce((sum, [, value]) => sum + String(value).length, 0);
    return tokens.length + inline.length > MOST_TOKENS || addresses > MOST_ADDRESS_CHARACTERS ? undefined : tokens;
  } catch {
    return undefined;
  } finally {
    deadline = Infinity;
  }
}

function watchBudget({ tokens }: { readonly tokens: readonly Token[] }): false {
  if (tokens.length > MOST_TOKENS || performance.now() > deadline) throw new RangeError('too much to draw');
  return false;
}

export function createMarkdownRenderer(breaks: boolean): MarkdownIt {
  const renderer = createMarkdownIt({ html: false, linkify: true, typographer: false, breaks });
  const { validateLink, normalizeLink } = renderer;
  renderer.validateLink = (address) => localLink.test(address) || validateLink(address);
  renderer.normalizeLink = (address) => (localLink.test(address) ? address : normalizeLink(address));
  renderer.block.ruler.before('table', 'budget', watchBudget);
  renderer.inline.ruler.before('text', 'budget', watchBudget);

  /** Chinese has no blanks that tell a footnote from the definition of a link, which is not seen. */
  const paragraph = renderer.block.ruler.getRules('').at(-1)!;
  renderer.block.ruler.before('reference', 'footnote', (state, line, ...place) => {
    const isFootnote = state.src.startsWith('[^', state.bMarks[line]! + state.tShift[line]!);
    return isFootnote && paragraph(state, line, ...place);
  });

  renderer.inline.ruler.before('emphasis', 'codex_file_citation', (state, silent) => {
    fileCitation.lastIndex = state.pos;
    const [match, path] = fileCitation.exec(state.src) ?? [];
    if (match === undefined || path === undefined) return false;
    if (!silent) {
      const link = state.push('link_open', 'a', 1);
      link.attrs = [
        ['href', path],
        ['class', 'markdown-file-citation'],
      ];
      state.push('text', '', 0).content = path.split(/[\\/]/).at(-1) || path;
      state.push('link_close', 'a', -1);
    }
    state.pos += match.length;
    return true;
  });

  boldBesideChinese(renderer);

  renderer.renderer.rules.link_open = (tokens, index, options, _, self) => {
    const link = tokens[index]!;
    const address = textOf(link, 'href');
    if (isWebAddress(address)) {
      link.attrSet('class', 'markdown-web-link');
      link.attrSet('target', '_blank');
      link.attrSet('rel', 'noopener noreferrer');
      // The icon of the site itself would be fetched from it, and so tell it what is written here.
      return `${self.renderToken(tokens, index, options)}<i class="markdown-link-favicon" aria-hidden="true"></i>`;
    }
    if (!localLink.test(address)) {
      link.tag = 'span';
      link.attrs = [];
      const end = tokens.find(({ type }, place) => place > index && type === 'link_close');
      if (end) end.tag = 'span';
    }
    return self.renderToken(tokens, index, options);
  };

  for (const cell of ['th_open', 'td_open']) {
    renderer.renderer.rules[cell] = (tokens, index, options, _, self) => {
      if (isShortCell(lineOf(tokens[index + 1]!).trim())) tokens[index]!.attrSet('class', 'short');
      return self.renderToken(tokens, index, options);
    };
  }

  renderer.renderer.rules.image = (tokens, index, options, environment, self) => {
    const picture = tokens[index]!;
    const words = self.renderInlineAsText(picture.children ?? [], options, environment);
    const { allowImages, renderImageUrls } = environment as MarkdownHtmlOptions;
    if (allowImages === false) return renderer.utils.escapeHtml(words);
    const address = acceptedPicture(picture);
    if (address === undefined) {
      // The line was nothing but this address.
      const source = textOf(picture, 'src');
      return renderImageUrls && words === '' && isWebAddress(source) ? renderer.renderInline(`<${source}>`) : '';
    }
    picture.attrSet('src', address);
    picture.attrSet('alt', words);
    picture.attrSet('loading', 'lazy');
    picture.attrSet('decoding', 'async');
    return self.renderToken(tokens, index, options);
  };
  return renderer;
}

/** Only what the online service keeps: any other address would learn that the text was read. */
export function isAcceptedAttachmentImage(address: string): boolean {
  if (!isWebAddress(address)) return attachment.test(address);
  const { origin, pathname } = new URL(address);
  return origin === serverOrigin && attachment.test(pathname);
}

/** Outside of code, a line that is nothing but the address of a picture becomes that picture. */
export function linkifyImageUrlLines(text: string): string {
  let fence = '';
  return text
    .split('\n')
    .map((line) => {
      const content = line.trim();
      const [mark] = /^(?:`{3}|~{3})/.exec(content) ?? [];
      if (mark) fence = fence === '' ? mark : fence === mark ? '' : fence;
      if (mark || fence !== '' || !pictureLine.test(content)) return line;
      return `${line.slice(0, line.indexOf(content))}![](${content})`;
    })
    .join('\n');
}

/** The text in one go, and the first picture that may be shown. */
export function extractMarkdownPreview(text: string): MarkdownPreview {
  const tokens = parse(text);
  if (!tokens) return { imageAlt: '', text };
  const picture = tokens
    .flatMap(({ children }) => children ?? [])
    .find((token) => token.type === 'image' && acceptedPicture(token));
  const plain = tokens
    .map((token) => (token.type === 'fence' || token.type === 'code_block' ? `${token.content}\n` : lineOf(token)))
    .join('')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ *\n[ \n]*/g, '\n')
    .trim();
  if (!picture) return { imageAlt: '', text: plain };
  return { imageUrl: acceptedPicture(picture), imageAlt: picture.content, text: plain };
}

const lineOf = ({ children }: Token): string => {
  const words = (children ?? [])
    .map(({ type, content }) => {
      if (type === 'text' || type === 'code_inline') return content;
      return type === 'softbreak' || type === 'hardbreak' ? '\n' : '';
    })
    .join('');
  return words === '' ? '' : `${words}\n`;
};

function acceptedPicture(token: Token): string | undefined {
  const address = textOf(token, 'src');
  return isAcceptedAttachmentImage(address) ? serverContentUrl(address) : undefined;
}

const textOf = (token: Token, attribute: string): string => String(token.attrGet(attribute) ?? '');
