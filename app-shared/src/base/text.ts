const encoder = new TextEncoder();

export const utf8Length = (text: string): number => encoder.encode(text).length;

/** The longest beginning of at most `maximum` UTF-16 units that does not end inside a character. */
export function cutUnits(text: string, maximum: number): string {
  if (text.length <= maximum) return text;
  const last = text.charCodeAt(maximum - 1);
  const splitsPair = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, Math.max(splitsPair ? maximum - 1 : maximum, 0));
}

/** The longest beginning of at most `maximum` UTF-8 bytes that does not end inside a character. */
export function cutBytes(text: string, maximum: number): string {
  if (text.length * 3 <= maximum) return text;
  const { read } = encoder.encodeInto(text, new Uint8Array(Math.max(maximum, 0)));
  return text.slice(0, read);
}

/** The first `maximum` characters as a reader counts them: an emoji with its modifiers is one. */
export function cutGraphemes(text: string, maximum: number): string {
  if (text.length <= maximum) return text;
  let count = 0;
  for (const { index } of new Intl.Segmenter().segment(text)) {
    if (count++ === maximum) return text.slice(0, index);
  }
  return text;
}

const TITLE_GRAPHEMES = 50;

/** What a chat is called until somebody gives it a title: the beginning of its first message, or the word for a file. */
export function temporaryTitle(text: string, attachments: readonly unknown[], fileWord: string): string {
  const line = text
    .replace(/[\p{Cc}\p{Cs}\p{Zl}\p{Zp}]+/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return cutGraphemes(line || (attachments.length > 0 ? fileWord : ''), TITLE_GRAPHEMES);
}

export const isChineseLocale = (locale: string): boolean => locale.toLowerCase().startsWith('zh');

export const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
