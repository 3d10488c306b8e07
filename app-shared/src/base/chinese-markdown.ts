import type { MarkdownIt } from 'markdown-it';

/** A single asterisk may be meant to multiply. Within a run of them nothing looks back: that would take its square. */
const markBesideChinese =
  /(?![*~])(?:[\p{P}\p{S}](?=(?:\*{2,}|~~)\p{Script=Han})|(?<=\p{Script=Han}(?:\*{2,}|~~))[\p{P}\p{S}])/gu;

/**
 * Chinese has no blanks that tell from a mark whether bold or deleted words begin or end there. In this text a parser
 * finds a letter in its place, beside which they may.
 */
export const emStrongMask = (text: string): string =>
  text.replace(markBesideChinese, (mark) => 'a'.repeat(mark.length));

export function boldBesideChinese({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    readonly #mask = emStrongMask(this.src);
    override scanDelims(start: number, canSplitWord: boolean) {
      const { src } = this;
      this.src = this.#mask;
      const scanned = super.scanDelims(start, canSplitWord);
      this.src = src;
      return scanned;
    }
  };
}
