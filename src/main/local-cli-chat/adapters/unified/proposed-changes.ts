/** What an agent wants to do, as the user reads it before he allows it. */
import { type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';

const CONTEXT_LINES = 3;

/** Of a tool of Claude Code that edits or writes a file. */
export function claudeProposedDiff(input: JsonObject): string | undefined {
  const edits = [input, ...listIn(input.edits).map(objectIn)].map((edit) => ({
    before: textIn(edit.old_string) ?? '',
    after: textIn(edit.new_string) ?? textIn(edit.content) ?? textIn(edit.new_source) ?? '',
  }));
  const name = nameOf(textIn(input.file_path) ?? textIn(input.notebook_path));
  return joined(edits.map(({ before, after }) => hunkOf(name, before, after)));
}

/** Of Codex, which tells the whole text of a file that comes or goes, and a patch of any other. */
export function codexProposedDiff({ changes }: JsonObject): string | undefined {
  const parts = listIn(changes).map((change) => {
    const { path, kind, diff } = objectIn(change);
    const [text, type, name] = [textIn(diff) ?? '', textIn(objectIn(kind).type), nameOf(textIn(path))];
    if (type === 'add') return hunkOf(name, '', text);
    return type === 'delete' ? hunkOf(name, text, '') : text && `@@ ${name}\n${text}`;
  });
  return joined(parts);
}

const joined = (parts: readonly string[]): string | undefined =>
  parts.filter((part) => part !== '').join('\n') || undefined;

/** Lines that stay at both ends are left out, but for a few. */
function hunkOf(name: string, before: string, after: string): string {
  if (before === after) return '';
  const [old, next] = [linesOf(before), linesOf(after)];
  const isSame = (place: number): boolean => old.at(place) === next.at(place);
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && isSame(start)) start++;
  let end = 0;
  while (end < shorter - start && isSame(-1 - end)) end++;
  const marked = (mark: string, lines: readonly string[]): string[] => lines.map((line) => mark + line);
  return [
    `@@ ${name}`,
    ...marked(' ', old.slice(Math.max(start - CONTEXT_LINES, 0), start)),
    ...marked('-', old.slice(start, old.length - end)),
    ...marked('+', next.slice(start, next.length - end)),
    ...marked(' ', old.slice(old.length - end, old.length - end + CONTEXT_LINES)),
  ].join('\n');
}

const nameOf = (path = ''): string => path.split(/[\\/]/).at(-1)!;

const linesOf = (text: string): string[] => (text === '' ? [] : text.replace(/\r?\n$/, '').split(/\r?\n/));
