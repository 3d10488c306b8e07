const HIDDEN = '[REDACTED]';

/** Labels whose value is the rest of the line, and labels whose value is the next word. Quotes may stand around both. */
const LINE_LABEL =
  /(["']?\b(?:authorization|x-api-key|cookie|x-varlune-upstream-endpoint|x-varlune-upstream-protocol|anthropic_custom_headers)["']?\s*[=:]\s*)[^\r\n]+/gi;
const WORD_LABEL = /(["']?(?:api[_-]?key|auth[_-]?token)["']?\s*[=:]\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|[^\s,}]+)/gi;
const BARE_SECRET = /\b(?:sk-|key-|token-)[\w.-]+/gi;

/** Takes credentials out of text for logs and diagnostics. Give whole lines: half a secret is not recognised. */
export function redactCredentialText(text: string, secrets: readonly string[] = []): string {
  let redacted = text;
  for (const secret of [...secrets].sort((a, b) => b.length - a.length)) {
    if (secret) redacted = redacted.replaceAll(secret, HIDDEN);
  }
  return redacted.replace(BARE_SECRET, HIDDEN).replace(LINE_LABEL, `$1${HIDDEN}`).replace(WORD_LABEL, `$1${HIDDEN}`);
}
