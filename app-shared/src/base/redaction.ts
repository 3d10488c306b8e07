const HIDDEN = '[REDACTED]';

/** Labels whose value is the rest of the line, and labels whose value is the next word. Quotes may stand around both. */
const LINE_LABEL =
  /(["']?\b(?:authorization|x-api-key|cookie|x-varlune-upstream-endpoint|x-varlune-upstream-protocol|anthropic_custom_headers)["']?\s*[=:]\s*)[^\r\n]+/gi;
const WORD_LABEL = /(["']?(?:api[_-]?key|auth[_-]?token)["']?\s*[=:]\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|[^\s,}]+)/gi;
const BARE_SECRET = /\b(?:sk-|key-|token-)[\w.-]+/gi;

/** The same for labels that stand in code as well: there a type or a call says nothing. */
const COMMON_LABEL =
  /((?:passw(?:or)?d|passphrase|pwd|secret|token|(?:access|account|private|secret)[_-]?key)["']?\s*(?:=(?![=>])|:)\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|(?!(?:await|new|null|string|undefined)\b|[\w$.]+\(|\[REDACTED)[^\s,;&}"'`]+)/gi;

/** Options whose value is the next word. A sentence about the option goes on with other words. */
const OPTION =
  /(--(?:[a-z]+-)*(?:passw(?:or)?d|passphrase|secret|token|(?:access|api|secret)-key)[ \t]+)(?![-<]|(?:an?|and|are|as|can|for|from|has|in|instead|is|may|must|of|on|options?|or|should|takes?|the|to|was|will|with)\b)(?:"[^"\r\n]*"|'[^'\r\n]*'|[^\s,;&|)"'`]+)/gi;

/** Variables of the environment. In small letters a pass is mostly something else. */
const PASS_VARIABLE = /(_PASS["']?\s*(?:=(?![=>])|:)\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|(?!\[REDACTED)[^\s,;&}"'`]+)/g;

/** Other commands have another "-u", so the whole call is found first, with its quotes and further lines. */
const CURL_CALL = /\bcurl(?:\.exe)?\s(?:[^"'\\\r\n;|&]+|"[^"\r\n]*"|'[^'\r\n]*'|\\\r?\n|["'\\]){1,1000}/g;
const CURL_USER =
  /(\s(?:-[a-z]*u|--(?:proxy-)?user)(?:\s+|=)?)(?:"[^":\r\n]+:[^"\r\n]+"|'[^':\r\n]+:[^'\r\n]+'|[^\s:"']+:[^\s"'`]+)/gi;

/** The password in an address. */
const ADDRESS = /(:\/\/[^\s:@/]*:)[^\s/]+(?=@)/g;

/** What services give out has a form of its own, by which the common secret scanners find it. */
const KNOWN_TOKENS = new RegExp(
  [
    '-----BEGIN[ A-Z0-9]{0,40} PRIVATE KEY(?: BLOCK)?-----[^-]*(?:-----END[ A-Z0-9]{0,40}-----)?',
    // The head has no hyphens: with them, a text full of these beginnings would take minutes.
    String.raw`\bey[A-Za-z0-9]{15,}\.ey[\w-]{15,}(?:\.[\w-]*)?`,
    String.raw`\b(?:A3T[A-Z0-9]|AKIA|ASIA|ABIA|ACCA)[A-Z2-7]{16}\b`,
    String.raw`\b(?:gh[oprsu]|npm|hf|gsk|dop_v1|shp(?:at|ca|pa|ss)|whsec)_[A-Za-z0-9]{30,}`,
    String.raw`\b(?:github_pat_|gl(?:pat|dt|rt|ft|ptt|cbt|agent)-|pypi-AgE|AIza|GOCSPX-|ya29\.|SG\.|hvs\.)[\w.-]{20,}`,
    String.raw`\b(?:xox[a-z]|xapp)-[\w-]{10,}`,
    String.raw`\bhooks\.slack\.com/[\w/+-]{20,}`,
    String.raw`\b(?:sk|rk|pk)_(?:live|test|prod)_\w{10,}`,
  ].join('|'),
  'g',
);

/** Takes credentials out of text for logs, diagnostics and pictures. Give whole lines: half a secret is not recognised. */
export function redactCredentialText(text: string, secrets: readonly string[] = []): string {
  let redacted = text;
  for (const secret of [...secrets].sort((a, b) => b.length - a.length)) {
    if (secret) redacted = redacted.replaceAll(secret, HIDDEN);
  }
  return redacted
    .replace(KNOWN_TOKENS, HIDDEN)
    .replace(BARE_SECRET, HIDDEN)
    .replace(LINE_LABEL, `$1${HIDDEN}`)
    .replace(WORD_LABEL, `$1${HIDDEN}`)
    .replace(COMMON_LABEL, `$1${HIDDEN}`)
    .replace(PASS_VARIABLE, `$1${HIDDEN}`)
    .replace(OPTION, `$1${HIDDEN}`)
    .replace(CURL_CALL, (call) => call.replace(CURL_USER, `$1${HIDDEN}`))
    .replace(ADDRESS, `$1${HIDDEN}`);
}
