import type { MarkdownIt } from 'markdown-it';

const chinese = /\p{Script=Han}/u;

/** Chinese has no blanks that tell from its marks whether bold words begin or end: beside it, both may be. */
export function boldBesideChinese({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const scanned = super.scanDelims(start, canSplitWord);
      const before = this.src.charAt(start - 1);
      const behind = this.src.charAt(start + scanned.length);
      // A single asterisk may be meant to multiply.
      if (scanned.length < 2 || !canSplitWord || !chinese.test(before + behind)) return scanned;
      return { ...scanned, can_open: /\S/.test(behind), can_close: /\S/.test(before) };
    }
  };
}
