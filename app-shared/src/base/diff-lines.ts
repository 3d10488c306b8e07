export interface DiffLine {
  readonly text: string;
  /** "head" is about the file, "place" begins a changed place, "meta" is about the line before. */
  readonly kind: 'head' | 'place' | 'added' | 'removed' | 'meta' | 'plain';
  /** In the file as it is now; of what was taken out, in the file before. */
  readonly number?: number;
}

const kinds: Readonly<Record<string, DiffLine['kind']>> = { '+': 'added', '-': 'removed', '\\': 'meta' };

/** Only what stands before the first "@@" of a file is about the file: "--- x" may also be "-- x", taken out. */
export function diffLinesOf(diff: string): DiffLine[] {
  let isInText = false;
  let [before, now] = [1, 1];
  return diff.split('\n').map((text): DiffLine => {
    if (text.startsWith('diff ')) isInText = false;
    if (text.startsWith('@@')) {
      isInText = true;
      // Of a merge with conflicts there are several old files.
      const [, oldStart, newStart] = /^@@+ -(\d+)(?:,\d+)? (?:-\S+ )*\+(\d+)/.exec(text) ?? [];
      [before, now] = [Number(oldStart ?? 1), Number(newStart ?? 1)];
      return { text, kind: 'place' };
    }
    if (!isInText) return { text, kind: 'head' };
    const kind = kinds[text[0] ?? ''] ?? 'plain';
    if (kind === 'meta') return { text, kind };
    const number = kind === 'removed' ? before : now;
    if (kind !== 'added') before += 1;
    if (kind !== 'removed') now += 1;
    return { text, kind, number };
  });
}

/** Only the text of an edit, which may be told without the lines that git puts before it. */
export const editedLinesOf = (diff = ''): DiffLine[] =>
  diffLinesOf(/^@@/m.test(diff) ? diff : `@@\n${diff.replace(/^--- .*\n\+\+\+ .*\n/, '')}`).filter(
    ({ kind, text }) => kind !== 'head' && kind !== 'place' && text !== '',
  );

export function countUnifiedDiffLines(diff?: string): { added: number; removed: number } {
  const lines = editedLinesOf(diff);
  const count = (wanted: DiffLine['kind']): number => lines.filter(({ kind }) => kind === wanted).length;
  return { added: count('added'), removed: count('removed') };
}
