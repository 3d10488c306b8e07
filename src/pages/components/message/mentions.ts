const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);
const literally = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);

const wordEnd = String.raw`(?![\p{L}\p{N}_-])`;
/** Nothing stands before it that would make an address of it. */
const wordBounds = [String.raw`(?<![\w.+-])`, wordEnd] as const;

/** Whom a text names with "@". The longest name counts where one begins with another. */
function mentionPattern(
  names: readonly string[],
  [start, end]: readonly [string, string] = ['', ''],
): RegExp | undefined {
  const wanted = [...new Set(names)].filter(Boolean).toSorted((a, b) => b.length - a.length);
  return wanted.length > 0 ? new RegExp(`${start}@(?:${wanted.map(literally).join('|')})${end}`, 'gu') : undefined;
}

export interface TextPart {
  readonly text: string;
  readonly isMention: boolean;
}

/** Of a long text a key changes one of them, and the browser lays out only that one anew. */
export const blocksOfLines = (text: string): readonly string[] => text.match(/(?:[^\n]*\n){1,50}|[^\n]+/g) ?? [];

export function partsByMention(text: string, names: readonly string[]): TextPart[] {
  const pattern = mentionPattern(names);
  const parts: TextPart[] = [];
  let end = 0;
  for (const { index, 0: mention } of pattern ? text.matchAll(pattern) : []) {
    if (index > end) parts.push({ text: text.slice(end, index), isMention: false });
    parts.push({ text: mention, isMention: true });
    end = index + mention.length;
  }
  if (end < text.length) parts.push({ text: text.slice(end), isMention: false });
  return parts;
}

const entities: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' };

/** In the HTML that was made from a message: its words only, neither addresses nor code. */
export function markMentions(html: string, names: readonly string[]): string {
  if (!html.includes('@') || names.length === 0) return html;
  let inside = 0;
  return html.replace(/<[^>]*>|[^<]+/g, (piece) => {
    const [, end, tag] = /^<(\/?)(a|code|pre)\b/.exec(piece) ?? [];
    if (tag) inside += end ? -1 : 1;
    if (piece.startsWith('<') || inside > 0 || !piece.includes('@')) return piece;
    const words = piece.replace(/&(?:amp|lt|gt|quot);/g, (entity) => entities[entity]!);
    return partsByMention(words, names)
      .map(({ text, isMention }) =>
        isMention ? `<span class="mention ui-mention">${escapeHtml(text)}</span>` : escapeHtml(text),
      )
      .join('');
  });
}

/** Whether the text still names somebody; what goes on behind the name is another one. */
export const isMentioned = (text: string, name: string): boolean =>
  new RegExp(`@${literally(name)}${wordEnd}`, 'u').test(text);

/** Those whose name was typed behind an "@". One that several have tells nobody, and an address names no one. */
export function typedMembers<Member extends { readonly name: string }>(
  text: string,
  members: readonly Member[],
): Member[] {
  const names = members.map(({ name }) => name);
  const pattern = mentionPattern(names, wordBounds);
  const typed = new Set(pattern ? text.match(pattern) : []);
  return members.filter(({ name }) => typed.has(`@${name}`) && names.indexOf(name) === names.lastIndexOf(name));
}
