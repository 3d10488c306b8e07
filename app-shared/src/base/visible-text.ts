/** Lines and tabs may stay; joiners belong to emoji and to some scripts. */
const unseen = /(?![\n\t\u200C\u200D])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;

/** With escapes for what shows nothing, or shows a text in another order than it runs in. */
export const visibleText = (text: string): string =>
  text.replaceAll('\r\n', '\n').replace(unseen, (sign) => `\\u{${sign.codePointAt(0)!.toString(16)}}`);
