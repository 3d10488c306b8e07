export interface DiffLine {
  readonly text: string;
  readonly kind: 'meta' | 'added' | 'removed' | 'plain';
}

const kinds: Readonly<Record<string, DiffLine['kind']>> = { '+': 'added', '-': 'removed', '@': 'meta', '\\': 'meta' };

/** Only what stands before the first "@@" of a file is about the file: "--- x" may also be "-- x", taken out. */
export function diffLinesOf(diff: string): DiffLine[] {
  let isInText = false;
  return diff.split('\n').map((text) => {
    if (text.startsWith('diff ')) isInText = false;
    else if (text.startsWith('@@')) isInText = true;
    return { text, kind: isInText ? (kinds[text[0] ?? ''] ?? 'plain') : 'meta' };
  });
}
