/** What texts tell of the folders of this computer, and how it is left out. */

/** What a path is made of, up to the blank or bracket that ends it. */
const INNER = `[^\\s<>"'\`|)\\]}]`;
const SEGMENT = `[^\\s<>"'\`|)\\]}/]`;
/** A slash after one of these begins a path; within a web address none does. */
const BEFORE = `[\\s("'\`=\\[{<>,;:|]`;
const separators = /[/\\]/;
const LONGEST_PATH = 4096;

interface Pass {
  readonly paths: RegExp;
  /** The same at the end of a text, when it may go on. */
  readonly unfinished: RegExp;
}

const passes: readonly Pass[] = [
  {
    paths: new RegExp(`(?<![A-Za-z\\d_])(?:file:///)?[A-Za-z]:[/\\\\]${INNER}+`, 'g'),
    unfinished: new RegExp(`(?<![A-Za-z\\d_])(?:file:///)?[A-Za-z](?::(?:[/\\\\]${INNER}*)?)?$`),
  },
  { paths: new RegExp(`\\\\\\\\${INNER}+`, 'g'), unfinished: new RegExp(`\\\\${INNER}*$`) },
  {
    paths: new RegExp(`(?<=^|${BEFORE})(?:file://)?/(?:${SEGMENT}+/)+${INNER}+`, 'g'),
    unfinished: new RegExp(`(?<=^|${BEFORE})(?:file://)?/(?!/)${INNER}*$`),
  },
];
const unfinishedScheme = /(?<![A-Za-z\d_])(?:f|fi|fil|file|file:|file:\/|file:\/\/|file:\/\/\/)$/;

/** The name that is left of a path. */
export function safeBaseName(path: string): string {
  const name = path
    .replace(/[/\\]+$/, '')
    .split(separators)
    .at(-1)!;
  return name.replace(/[\u0000-\u001f\u007f]/g, '').slice(0, 1024) || 'resource';
}

/** Stands for the text before a piece, as far as it decides whether a path begins with the piece. */
export type Before = '' | '_' | ' ' | '.';

export function beforeOf(text: string, earlier: Before = ''): Before {
  const last = text.at(-1);
  if (last === undefined) return earlier;
  if (/[A-Za-z\d_]/.test(last)) return '_';
  return new RegExp(BEFORE).test(last) ? ' ' : '.';
}

/** Where a path may begin that is not complete at the end of the text. Nothing when there is none. */
export function pathStartOffset(text: string, before: Before = ''): number | undefined {
  const wordStart = startOfLastWord(text);
  if (text.length - wordStart > LONGEST_PATH) return undefined;
  const joined = (wordStart === 0 ? before : '') + text.slice(wordStart);
  const shift = wordStart === 0 ? before.length : -wordStart;
  const offsets = [...passes.map(({ unfinished }) => unfinished), unfinishedScheme]
    .map((pattern) => joined.search(pattern))
    .filter((offset) => offset >= 0)
    .map((offset) => offset - shift);
  const found = offsets.filter((offset) => offset >= 0);
  return found.length > 0 ? Math.min(...found) : undefined;
}

/** A path has no blanks. The one before it is taken along, as it decides whether the word may be one. */
function startOfLastWord(text: string): number {
  let start = text.length;
  while (start > 0 && text.length - start <= LONGEST_PATH && !/\s/.test(text[start - 1]!)) start--;
  return Math.max(start - 1, 0);
}

/** Replaces paths by the names at their ends. It finds those that it knows, and whatever looks like one. */
export class PathRedaction {
  static readonly general = new PathRedaction([]);
  readonly #known: readonly string[];
  readonly #pattern: RegExp | undefined;

  private constructor(known: readonly string[]) {
    this.#known = known;
    this.#pattern = known.length > 0 ? new RegExp(known.map(patternOf).join('|'), 'g') : undefined;
  }

  /** Also for the paths that stand anywhere in this record. */
  knowing(value: unknown): PathRedaction {
    const found = new Set<string>();
    collect(value, found, 0);
    if (found.size === 0) return this;
    const paths = [...found].map((path) => path.replace(/[/\\]+$/, '')).filter((path) => !isRoot(path));
    const all = [...new Set([...this.#known, ...paths])].toSorted((a, b) => a.length - b.length);
    const known: string[] = [];
    for (const path of all) if (!known.some((folder) => isFoundBy(folder, path))) known.push(path);
    const isNew = known.length !== this.#known.length || known.some((path) => !this.#known.includes(path));
    return isNew ? new PathRedaction(known.toReversed()) : this;
  }

  text(text: string): string {
    if (!separators.test(text)) return text;
    const known = this.#pattern ? text.replace(this.#pattern, safeBaseName) : text;
    return passes.reduce((rest, { paths }) => rest.replace(paths, safeBaseName), known);
  }

  /** Of a piece of a text that goes on. */
  piece(text: string, before: Before): string {
    return this.text(before + text).slice(before.length);
  }
}

const pathMembers = new Set(['workingDirectory', 'projectRoot', 'localPath', 'displayPath', 'targetPath', 'path']);

function collect(value: unknown, found: Set<string>, depth: number): void {
  if (typeof value !== 'object' || value === null || depth > 64) return;
  for (const [key, member] of Object.entries(value)) {
    if (typeof member !== 'string') collect(member, found, depth + 1);
    else if (pathMembers.has(key)) found.add(member);
  }
}

/** Stands in every path. */
const isRoot = (path: string): boolean => !/[/\\]./.test(path);

const plainRest = new RegExp(`^[/\\\\]${INNER}*$`);

/** Whoever looks for the folder finds the path with it. */
const isFoundBy = (folder: string, path: string): boolean =>
  path === folder || (path.startsWith(folder) && plainRest.test(path.slice(folder.length)));

/** It ends there, or goes on with a separator. A short one is no part of a web address. */
function patternOf(path: string): string {
  const isShort = /^[/\\][^/\\]+$/.test(path);
  return `${isShort ? '(?<![\\w.-])' : ''}${path.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?:[/\\\\]${INNER}*|(?!${SEGMENT}*[/\\\\]))`;
}
