/** What a provider or an agent writes about a failure may repeat the credentials of the request. */

const HIDDEN = '[redacted]';

/** Applied in this order. None of them reads a long run of letters more than once. */
const rules: readonly (readonly [RegExp, string])[] = [
  [/\bBearer\s+[\w.~+/=-]+/gi, `Bearer ${HIDDEN}`],
  [/(authorization\\?["']?\s*[:=]\s*\\?["']?(?:(?:basic|bearer|digest|token)\s+)?)[^\s"'\\]+/gi, `$1${HIDDEN}`],
  [/(?<![\w-])(?:sk-[\w-]{8,}|[\w-]{20,}\.[\w-]{20,}\.[\w-]{20,})/g, HIDDEN],
  [
    /((?:api[_-]?key|token|password|secret)\\?["']?[ \t]*[:=][ \t]*)(?:\\?"[^"\\]*\\?"?|'[^']*'?|[^\s&]+)/gi,
    `$1${HIDDEN}`,
  ],
  // Keys of other providers have no form of their own, but are named where they are repeated.
  [/(\b(?:key|token)(?: provided| is)?:? \\?["'`]?)[\w+/=*-][\w.+/=*-]{14,}[\w=*]/gi, `$1${HIDDEN}`],
  [/https?:\/\/[^/\s:@]+:[^/\s@]+@/gi, `https://${HIDDEN}@`],
];

export function redactErrorText(text = ''): string | undefined {
  const redacted = rules.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text).trim();
  return redacted || undefined;
}
