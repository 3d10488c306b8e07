/** How many lines of which files a diff in git's format adds and removes. */
import { posix } from 'node:path';
import type { FileDiffStat } from '#shared-types/local-cli-chat/turns.ts';
import { absolutePath, pathIdentityKey } from './local-resources.ts';

/**
 * Compared with the length in UTF-8 bytes, not in characters; a diff of exactly this size is still
 * counted.
 */
const MAXIMUM_BYTES = 1024 * 1024;
const MAXIMUM_FILES = 2048;
const MAXIMUM_PATH_LENGTH = 4096;

interface Section {
  oldPath?: string;
  newPath?: string;
  added: number;
  removed: number;
}

/** Nothing for a diff that is too large to be counted. */
export function computeTurnDiffStats(diff: string, workingDirectory?: string): FileDiffStat[] | undefined {
  if (Buffer.byteLength(diff) > MAXIMUM_BYTES) return undefined;
  const sections = readSections(diff.split(/\r?\n/));
  if (sections.length > MAXIMUM_FILES) return undefined;
  const stats = new Map<string, FileDiffStat>();
  for (const { oldPath, newPath, added, removed } of sections) {
    // The new name wins, except for a deleted file, whose new side is `/dev/null`. When neither
    // side is known, the empty path is dropped by `normalizeDiffPath`.
    const path = normalizeDiffPath((newPath === '/dev/null' ? oldPath : (newPath ?? oldPath)) ?? '', workingDirectory);
    if (!path || path.length > MAXIMUM_PATH_LENGTH) continue;
    const key = pathIdentityKey(path);
    // Sections with the same identity key are added up under the spelling that came first.
    const known = stats.get(key) ?? { path, added: 0, removed: 0 };
    stats.set(key, { path: known.path, added: known.added + added, removed: known.removed + removed });
  }
  return [...stats.values()];
}

/**
 * A removed line may look like a header ("--- note"): the line counts of a hunk tell where it ends. Where they are wrong
 * or missing, the marks of the lines still count.
 */
function readSections(lines: string[]): Section[] {
  const sections: Section[] = [];
  // Lines of the old and the new side that the current hunk still owes. As long as either is above
  // zero, a line such as `--- note` belongs to the hunk.
  let oldLines = 0;
  let newLines = 0;
  let isInHunk = false;
  for (const line of lines) {
    const section = sections.at(-1);
    if (line.startsWith('diff --git ')) {
      const [oldPath, newPath] = headerPaths(line.slice('diff --git '.length));
      sections.push({ oldPath, newPath, added: 0, removed: 0 });
      [oldLines, newLines, isInHunk] = [0, 0, false];
    } else if (!section) continue;
    else if (line.startsWith('@@')) {
      const counts = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/.exec(line);
      // A count that is left out means 1, so `@@ -1 +1,2 @@` gives 1 and 2. An unreadable hunk
      // header gives zeros, yet its lines are still counted by their marks.
      [oldLines, newLines] = counts ? [Number(counts[1] ?? 1), Number(counts[2] ?? 1)] : [0, 0];
      isInHunk = true;
    } else if (oldLines <= 0 && newLines <= 0 && /^(?:---|\+\+\+) /.test(line)) {
      // Replaces what the `diff --git` line gave, as these lines name each side separately and are
      // clear even when names hold blanks.
      section[line.startsWith('-') ? 'oldPath' : 'newPath'] = headerPath(line.slice(4));
      isInHunk = false;
    } else if (isInHunk && !line.startsWith('\\')) {
      const mark = line[0];
      // A context line has neither mark and uses up one line on both sides.
      if (mark !== '+') oldLines--;
      if (mark !== '-') newLines--;
      if (mark === '+') section.added++;
      if (mark === '-') section.removed++;
    }
  }
  return sections;
}

function headerPath(text: string): string | undefined {
  if (text.trimStart().startsWith('"')) return splitDiffPathTokens(text.trim())[0];
  // The name ends at the first tab, not at a blank, so blanks at its ends survive: `b/ x ` before
  // a tab gives ` x `.
  return withoutSide(text.split('\t', 1)[0]!) || undefined;
}

/** Paths with blanks stand unquoted in the first line of a file: they are known when both are the same. */
function headerPaths(text: string): string[] {
  // The backreference asks for the same name twice: `a/a b.txt b/a b.txt` gives `a b.txt`. Other
  // headers are split at blanks and give no paths unless exactly two come out.
  const [, path] = /^a\/(.+) b\/\1$/.exec(text) ?? [];
  if (path !== undefined) return [path, path];
  const paths = splitDiffPathTokens(text);
  return paths.length === 2 ? paths : [];
}

function splitDiffPathTokens(text: string): string[] {
  const tokens: string[] = [];
  for (const [, quoted, plain] of text.matchAll(/"((?:[^"\\]|\\.)*)"|([^ "][^ ]*)|"/g)) {
    // A quote that is never closed matches the last alternative with both groups undefined. The
    // decoder's default, a lone backslash, then fails, and the whole header is given up.
    const path = plain ?? decodeQuotedGitPath(quoted);
    if (path === undefined) return [];
    tokens.push(withoutSide(path));
  }
  return tokens.filter(Boolean);
}

/**
 * Takes off one prefix only, so `a/a/x.txt` keeps its folder and becomes `a/x.txt`.
 */
const withoutSide = (path: string): string => path.replace(/^[ab]\//, '');

const escapedBytes: Readonly<Record<string, number>> = { n: 10, r: 13, t: 9, b: 8, f: 12, v: 11, '\\': 92, '"': 34 };

/** Git writes unusual names byte by byte. */
function decodeQuotedGitPath(quoted = '\\'): string | undefined {
  const bytes: Buffer[] = [];
  for (const [, text, octal, letter] of quoted.matchAll(/([^\\]+)|\\([0-7]{1,3})|\\(.?)/g)) {
    // Octal escapes are single bytes, not characters: `\303\251` gives 195 and 169, which only
    // together are `é` in UTF-8. That is why all bytes are joined before decoding.
    const byte = octal ? parseInt(octal, 8) % 256 : escapedBytes[letter ?? ''];
    if (text === undefined && byte === undefined) return undefined;
    bytes.push(text === undefined ? Buffer.of(byte!) : Buffer.from(text));
  }
  try {
    // With `fatal` set, bytes that are not UTF-8, such as a lone `\377`, throw instead of becoming
    // replacement characters.
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(bytes));
  } catch {
    return undefined;
  }
}

function normalizeDiffPath(path: string, workingDirectory: string | undefined): string | undefined {
  const isNone = path === '' || path === '/dev/null' || path.includes('\0');
  if (isNone) return undefined;
  const unified = path.replaceAll('\\', '/');
  const normal = (absolutePath(unified, workingDirectory) ?? posix.normalize(unified)).replaceAll('\\', '/');
  // A path that cancels itself out, such as `x/..`, normalizes to `.` and names no file.
  return normal === '.' ? undefined : normal;
}
