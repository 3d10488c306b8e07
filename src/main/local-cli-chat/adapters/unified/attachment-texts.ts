/** How a file that is no image travels inside a message, and how it is found again in the agent's own records. */
import { isText, jsonIn } from '../../../kit/json.ts';

const SENTENCE = 'Use the local file at this absolute path as an attachment: ';
/** What follows is only looked at: it may hold the next marker. */
const MARKER = new RegExp(`${SENTENCE}(?=("(?:[^"\\\\]|\\\\.)*"))`, 'g');

/** For Codex. */
export const formatAttachmentPathMarker = (path: string): string => `${SENTENCE}${JSON.stringify(path)}`;

export type AttachmentSegment = { type: 'text'; text: string } | { type: 'file'; path: string };

export function splitAttachmentMarkers(text: string): AttachmentSegment[] {
  const segments: AttachmentSegment[] = [];
  let end = 0;
  for (const { 1: literal = '', index } of text.matchAll(MARKER)) {
    const path = index < end ? undefined : jsonIn(literal);
    const isOurs = isText(path) && path !== '' && JSON.stringify(path) === literal;
    if (!isOurs) continue;
    if (index > end) segments.push({ type: 'text', text: text.slice(end, index) });
    segments.push({ type: 'file', path });
    end = index + SENTENCE.length + literal.length;
  }
  if (end < text.length || segments.length === 0) segments.push({ type: 'text', text: text.slice(end) });
  return segments;
}

/** For Claude Code, which reads a bare path up to a blank, and no further than its last English letter or digit. */
export const formatAttachmentReference = (path: string): string =>
  /\s|\W$/.test(path) && !path.includes('"') ? `@"${path}"` : `@${path}`;

export function parseAttachmentReference(text: string): string | undefined {
  const [, quoted, path = quoted] = /^@(?:"([^"\r\n]+)"|([^\r\n]+))$/.exec(text) ?? [];
  return path && /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path) ? path : undefined;
}

/** Whether Claude Code takes the text for a command. It may begin with a path, too. */
export const callsCommand = (text: string): boolean => /^\/[^\s/]+(?!\S)/.test(text);

/**
 * Several files stand below each other, or below the command that they were handed over with. Below other words they are
 * part of what the user has written, or of what he has pasted.
 */
export function splitAttachmentReferences(text: string): { text: string; paths: string[] } {
  const lines = text.split('\n');
  const end = lines.findLastIndex((line) => !parseAttachmentReference(line)) + 1;
  if (end > 0 && !callsCommand(text)) return { text, paths: [] };
  const paths = lines.slice(end).flatMap((line) => parseAttachmentReference(line) ?? []);
  return { text: lines.slice(0, end).join('\n'), paths };
}
