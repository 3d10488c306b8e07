import { h, type FunctionalComponent } from 'vue';
import { LONGEST_LINE } from './block-weight.ts';
import type { HighlightLines } from './highlight-messages.ts';

const LINES = 100;

export interface CodePart {
  readonly text: string;
  readonly firstLine: number;
  readonly lineCount: number;
}

/**
 * Code in pieces that are drawn and laid out by themselves, so that growing and colouring cost no more than what
 * changes. Their texts joined are the source.
 */
export function codePartsOf(source: string): CodePart[] {
  const parts: CodePart[] = [];
  let firstLine = 0;
  for (let start = 0; start < source.length;) {
    let end = start;
    let lineCount = 0;
    while (lineCount < LINES && end < source.length) {
      const next = source.indexOf('\n', end) + 1 || source.length;
      if (next - end > LONGEST_LINE) {
        if (lineCount === 0) end += LONGEST_LINE;
        break;
      }
      end = next;
      lineCount++;
    }
    parts.push({ text: source.slice(start, end), firstLine, lineCount });
    firstLine += lineCount;
    start = end;
  }
  return parts;
}

/** The coloured lines of each part; nothing for a source with lines that had to be broken. */
export function colouredPartsOf(parts: readonly CodePart[], lines: HighlightLines): HighlightLines[] | undefined {
  if (parts.some(({ lineCount }) => lineCount === 0)) return undefined;
  return parts.map(({ firstLine, lineCount }) => lines.slice(firstLine, firstLine + lineCount));
}

/** Plain without `lines`. */
export const CodePartView: FunctionalComponent<{ part: CodePart; lines?: HighlightLines }> = ({ part, lines }) => {
  const { text, lineCount } = part;
  const height = `auto ${Math.max(lineCount, 1)}lh`;
  const content = lines ? [lines.map(tokensOf), text.endsWith('\n') ? '\n' : ''] : text;
  return h('span', { class: 'code-part', style: { containIntrinsicHeight: height } }, content);
};
CodePartView.props = ['part', 'lines'];

const tokensOf = (line: HighlightLines[number], index: number) => [
  index > 0 ? '\n' : '',
  line.map(({ role, text }) =>
    h('span', { class: `is-${role}`, 'data-skin-id': 'localCliMarkdownCodeBlock-syntax-token' }, text),
  ),
];
