/** What texts tell of the folders of this computer, and how it is left out. */

const SENTENCE_ENDS = '。，；：！？、（';
/** A slash after one of these begins a path; within a web address none does. */
const BEFORE = `(?<=^|[\\s("'\`=\\[{<>,;:|])|(?<=[\\u2010-\\u2027\\u3000-\\u9fff\\uff00-\\uffef])(?=[~A-Za-z]|/[A-Za-z])`;
/** These begin one after nearly everything, as in "+/home/ann" or "-I/usr/include". */
const ROOTS = '(?:Users|home|tmp|var|private|opt|mnt|media|Volumes|workspace|root|etc|usr)';
const LETTER = '(?<![A-Za-z\\d_])';
const separators = /[/\\]/;
const LONGEST_PATH = 4096;

/** Where a path begins. At the end of a text also where one may begin when the text goes on. */
const beginnings = new RegExp(
  [
    `${LETTER}(?:file:///)?[A-Za-z](?::(?:[/\\\\]|$)|$)`,
    `${LETTER}(?:fi|fil|file|file:/{0,3})$`,
    `\\\\(?:\\\\|$)`,
    `(?:${BEFORE})(?:file://[\\w.-]*)?/(?!/)`,
    `(?:${BEFORE})(?:file://[\\w.-]*|~[\\w.-]*)$`,
    `(?:${BEFORE})~[\\w.-]*/`,
    `(?:(?<![\\w.%~/)\\]}-])|(?<=(?:^|\\s)-[A-Za-z]?)|(?<=:/{2,3}))/(?=${ROOTS}/|[A-Za-z]{0,9}$)`,
  ].join('|'),
  'g',
);
const wholePath = /^(?:(?:file:\/\/\/)?[A-Za-z]:[/\\]|\\\\|~[\w.-]*\/|(?:file:\/\/[\w.-]*)?\/[^/]+\/)./s;

/** Up to the blank or bracket that ends it. */
const rest = (more: string): RegExp =>
  new RegExp(
    `(?:[^\\s<>"'\`|)\\]}${SENTENCE_ENDS}]+|(?<!\\.[A-Za-z]\\w{0,4})[${SENTENCE_ENDS}]|` +
      `[)\\]}](?=[/\\\\]|$)|(?<=\\w)'(?=\\w|$)${more})*`,
    'y',
  );
const restOnWindows = rest('');
const restElsewhere = rest('|(?<=\\\\) ');
const onWindows = /^(?:(?:file:\/\/\/)?[A-Za-z]:|\\)/;

/** No name goes on behind a separator, an extension or the end of a sentence. */
const endOfName = new RegExp(`(?:[/\\\\,;:!?.]|\\.[A-Za-z][A-Za-z\\d]{0,4}(?::\\d+)*|[${SENTENCE_ENDS}][^/\\\\]*)$`);
const command = /^\/[a-z][^/]*$/;
const wordOfName = new RegExp(
  `^(?!&&|-+\\w)(?:[^<>"\`|()[\\]{}/\\\\:;,!?=*$${SENTENCE_ENDS}]|\\([^()]*\\)|\\[[^[\\]]*\\])+([/\\\\]|$)`,
);
const nextWord = /\S{0,255}/y;
const MOST_WORDS = 4;

interface Found {
  readonly start: number;
  readonly end: number;
  /** It may go on when the text does. */
  readonly isOpen: boolean;
}

/**
 * Names can have blanks, and nothing tells where such a path ends. So it goes on as long as words that may be part of a name
 * lead to another separator.
 */
function endOfPath(text: string, start: number, from: number, hasBlanks: boolean): Omit<Found, 'start'> {
  const pattern = onWindows.test(text.slice(start, start + 10)) ? restOnWindows : restElsewhere;
  const endOfRest = (place: number): number => {
    pattern.lastIndex = place;
    pattern.exec(text);
    return Math.max(pattern.lastIndex, place);
  };
  let end = endOfRest(from);
  for (let place = end, words = 0; ; words++) {
    if (place === text.length) return { end, isOpen: true };
    if (!hasBlanks || text[place] !== ' ' || words === MOST_WORDS) return { end, isOpen: false };
    const soFar = text.slice(Math.max(start, place - 255), place);
    if (endOfName.test(soFar) || command.test(soFar)) return { end, isOpen: false };
    nextWord.lastIndex = place + 1;
    const [word] = nextWord.exec(text)!;
    const isCut = place + 1 + word.length === text.length;
    const found = wordOfName.exec(word);
    if (!found) return { end, isOpen: isCut };
    place += 1 + found[0].length;
    if (found[1] === '') continue;
    end = place = endOfRest(place);
    words = -1;
  }
}

/** From left to right. */
function* pathsIn(text: string, beginning: RegExp, from: number, hasBlanks = true): Generator<Found> {
  for (let place = from; ;) {
    beginning.lastIndex = place;
    const found = beginning.exec(text);
    if (!found) return;
    const start = found.index;
    const { end, isOpen } = endOfPath(text, start, start + found[0].length, hasBlanks);
    yield { start, end, isOpen };
    place = Math.max(end, start + 1);
  }
}

function withoutPaths(text: string, before: string, beginning = beginnings, hasBlanks?: boolean): string {
  const joined = before + text;
  const shown: string[] = [];
  let place = before.length;
  for (const { start, end } of pathsIn(joined, beginning, place, hasBlanks)) {
    const path = joined.slice(start, end).replace(/(?<=[/\\])[,;:!?.]+$/, '');
    if (beginning === beginnings && !wholePath.test(path)) continue;
    shown.push(joined.slice(place, start), safeBaseName(path.replaceAll('\\ ', ' ')));
    place = start + path.length;
  }
  return shown.length === 0 ? text : shown.join('') + joined.slice(place);
}

/** The name that is left of a path. */
export function safeBaseName(path: string): string {
  const name = path.split(separators).findLast((part) => part !== '') ?? '';
  return name.replace(/[\u0000-\u001f\u007f]/g, '').slice(0, 1024) || 'resource';
}

/** The end of the text before a piece, as far as it decides whether a path begins with the piece. */
export const beforeOf = (text: string, earlier = ''): string => (earlier + text.slice(-4)).slice(-4);

/** Where a path may begin that is not complete at the end of the text. Nothing when there is none. */
export function pathStartOffset(text: string, before = ''): number | undefined {
  for (const { start, isOpen } of pathsIn(before + text, beginnings, before.length)) {
    const offset = start - before.length;
    if (isOpen && text.length - offset <= LONGEST_PATH) return offset;
  }
  return undefined;
}

/** Behind each of these something else may begin to run. */
const commandPart = /[^;&|$`(){}<>]+/g;

/** Replaces paths by the names at their ends. It finds those that it knows, and whatever looks like one. */
export class PathRedaction {
  static readonly general = new PathRedaction([]);
  readonly #known: ReadonlySet<string>;
  readonly #pattern: RegExp | undefined;

  private constructor(known: Iterable<string>) {
    this.#known = new Set(known);
    this.#pattern = this.#known.size > 0 ? new RegExp(patternOfAll(this.#known), 'g') : undefined;
  }

  /** Also for the paths that stand anywhere in this record. */
  knowing(value: unknown): PathRedaction {
    const found = new Set<string>();
    collect(value, found, 0);
    if (found.size === 0) return this;
    const paths = [...found].map((path) => path.replace(/(?<![/\\])[/\\]+$/, '')).filter((path) => !isRoot(path));
    const all = [...new Set([...this.#known, ...paths])].toSorted((a, b) => a.length - b.length);
    const known = new Set<string>();
    for (const path of all) if (!isFoundByFolder(path, known)) known.add(path);
    const isNew = known.size !== this.#known.size || [...known].some((path) => !this.#known.has(path));
    return isNew ? new PathRedaction(known) : this;
  }

  text(text: string, { before = '', hasBlanks }: { before?: string; hasBlanks?: boolean } = {}): string {
    if (!separators.test(text)) return text;
    const known = this.#pattern ? withoutPaths(text, before, this.#pattern, hasBlanks) : text;
    return withoutPaths(known, before, beginnings, hasBlanks);
  }

  /**
   * Who allows a command has to see all that it does. In quotes there can be another command, so that a blank ends a path
   * there too.
   */
  command(text: string): string {
    return text.replace(commandPart, (part, place: number) =>
      this.text(part, { before: beforeOf(text.slice(0, place)), hasBlanks: false }),
    );
  }

  /** Of a piece of a text that goes on. */
  piece(text: string, before: string): string {
    return withoutPaths(text, before);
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

const plainRest = /^[/\\][^\s<>"'`|()\]}]*$/;

/** Whoever looks for the folder finds the path with it. */
function isFoundByFolder(path: string, folders: ReadonlySet<string>): boolean {
  for (let end = path.length - 1; end > 0; end--) {
    if (separators.test(path[end]!) && folders.has(path.slice(0, end)) && plainRest.test(path.slice(end))) return true;
  }
  return false;
}

/** It ends there, or goes on with a separator. */
const END = `(?![^\\s<>"'\`|)\\]}/\\\\]+[/\\\\])`;
const literally = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

function patternOfAll(paths: Iterable<string>): string {
  const { short = [], long = [] } = Object.groupBy(paths, (path) => (/^[/\\][^/\\]+$/.test(path) ? 'short' : 'long'));
  // A short one is no part of a web address.
  const ofShort = short.map((path) => `(?<![\\w.-])${literally(path)}${END}`).toReversed();
  return [...(long.length > 0 ? [patternOf(long.toSorted(), 0)] : []), ...ofShort].join('|');
}

/**
 * The longest that fits counts. What the sorted paths have in common stands there once: with thousands of them a text would
 * take seconds otherwise.
 */
function patternOf(paths: readonly string[], start: number): string {
  const [first, last] = [paths[0]!, paths.at(-1)!];
  let end = start;
  while (end < first.length && first[end] === last[end]) end++;
  const isWhole = first.length === end;
  const longer = Map.groupBy(isWhole ? paths.slice(1) : paths, (path) => path[end]);
  const ways = Array.from(longer.values(), (some) => patternOf(some, end));
  return `${literally(first.slice(start, end))}(?:${[...ways, ...(isWhole ? [END] : [])].join('|')})`;
}
