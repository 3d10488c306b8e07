/** What the wording of a failure tells, where the agents give no code for it. */
import type { ErrorCategory, UnifiedErrorContext } from '#shared-types/local-cli-chat/errors.ts';
import { isContextFull } from './native-error-normalizer.ts';

/** Where a failure was seen. */
export type ErrorSource = 'protocol' | 'tool';

/**
 * Has no i flag, so it counts on text already in lower case. The separators may be missing or be
 * "_", "." and ":", so it finds the code "credits_exhausted" as well as the sentence "insufficient
 * account balance".
 */
const CREDITS_EXHAUSTED =
  /\bcredits?[\s._:-]*(?:depleted|exhausted)\b|insufficient(?:[\s._:-]*account)?[\s._:-]*balance\b|quota[\s._:-]*insufficient\b/;

/**
 * Unlike its neighbours this one ignores case, because the two exported functions below hand it
 * the raw text. Group 1 is the scope, which may be missing.
 */
const SUBSCRIPTION_LIMIT = /\bsubscription(?:[\s_-]+(five[\s_-]*hour|weekly|both))?[\s_-]+limit[\s_-]+reached\b/i;

/**
 * The number needs a word beside it: "api error: 400", "status code=400" and "400 bad request"
 * count, "400 files" does not.
 */
const HTTP_400 =
  /\b(?:(?:api|http)(?:\s+error)?|status(?:\s+code)?)\s*(?:[:=]\s*)?400\b|\b400\s+(?:bad request|invalid)\b/;

const CONTEXT_LIMIT =
  /\b(?:input\s+token\s+count\s+exceeds|context\s+(?:length|window|limit)\s+exceeded|max(?:imum)?\s+context|prompt\s+(?:is\s+)?too\s+long|too\s+many\s+tokens)\b/;

/**
 * Reads both orders, "unsupported … type … image/tiff" and "image/tiff … not supported". The gaps
 * may cross lines but end after 160 characters, which bounds the work on very long texts.
 */
const UNSUPPORTED_IMAGE_TYPE =
  /\b(?:unsupported|not supported)\b[^]{0,160}(?:media|mime|content)[\s_-]*type[^]{0,160}image\/[\w.+-]|image\/[\w.+-][^]{0,160}\b(?:unsupported|not supported)\b/;

export const isSubscriptionLimitMessage = (text = ''): boolean => SUBSCRIPTION_LIMIT.test(text);

/**
 * Undefined does not mean that there is no limit: "subscription limit reached" names no scope, and
 * "fivehour" matches the pattern but is none of the three names. "Five-Hour" becomes "five_hour".
 */
export function subscriptionLimitScope(text = ''): 'five_hour' | 'weekly' | 'both' | undefined {
  const scope = SUBSCRIPTION_LIMIT.exec(text)?.[1]
    ?.toLowerCase()
    .replace(/[\s-]+/g, '_');
  return scope === 'five_hour' || scope === 'weekly' || scope === 'both' ? scope : undefined;
}

/** How one kind of model gateway says that the account has no quota left. */
export const isGatewayQuotaMessage = (text = ''): boolean =>
  text.split('\n').some((line) => /预扣费额度失败|需要预扣费额度/.test(line) && line.includes('用户剩余额度'));

/** Failures whose wording says more than the code that came with them. All texts here are in lower case. */
export function policyOfWording(
  text: string,
  { httpStatus, nativeCode, nativeReason }: UnifiedErrorContext,
): { category: ErrorCategory; code: string } | undefined {
  // The status may be missing while the text still tells it, as in "http 400: …", so either is
  // enough.
  const isBadRequest = httpStatus === 400 || HTTP_400.test(text);
  if (isGatewayQuotaMessage(text)) return { category: 'rate_limit', code: 'credits_exhausted' };
  // Whose account is empty has sent no bad request, and need not wait for the service either.
  if (httpStatus === 402 || nativeCode === 'billing_error') {
    return { category: 'authentication', code: 'upstream_billing_error' };
  }
  // With the reason rapid_refill_breaker the same failure is left to normalizeNativeError, so that
  // the verdict is credited to the native reason and not to the wording.
  if (/\bautocompact\s+is\s+thrashing\b/.test(text) && nativeReason !== 'rapid_refill_breaker') {
    return { category: 'context_limit', code: 'context_compaction_thrashed' };
  }
  // Must come before the check for bad requests below: an enumeration conflict is itself a bad
  // request and would end as upstream_invalid_request.
  if (isToolSchemaConflict(text, isBadRequest)) return { category: 'tool', code: 'tool_schema_conflict' };
  // If the agent's own reason already says that the context is full, neither the wording nor the
  // status 400 may overrule it. Both checks then let go, and the caller takes the verdict from the
  // reason.
  const saysReason = isContextFull(nativeReason);
  if (CONTEXT_LIMIT.test(text) && !saysReason) return { category: 'context_limit', code: 'context_limit_exceeded' };
  if ((isBadRequest && !saysReason) || UNSUPPORTED_IMAGE_TYPE.test(text)) {
    return { category: 'protocol', code: 'upstream_invalid_request' };
  }
  // The caller goes on with the native code and, failing that, with the two tables below.
  return undefined;
}

/** Some providers refuse tools with the same name, or enumerations that hold something else than texts. */
function isToolSchemaConflict(text: string, isBadRequest: boolean): boolean {
  if (/duplicate\s+function\s+declaration|function\s+declaration\s+found/.test(text)) return true;
  // Three marks that must follow one another: the declarations, an index into an enum, and a bare
  // value refused as a string. "(type_string), 1 " fits, a quoted value does not.
  const enumeration = [
    /function_declarations/,
    /\.enum\[\d+\]/,
    /\(type_string\)\s*,\s*(?:true|false|null|-?[\d.]+)(?!\S)/,
  ];
  return isBadRequest && holdsInOrder(text, enumeration);
}

/**
 * Searches each pattern in what the previous match left over. One joined expression with open gaps
 * could backtrack over the whole text; this way the text is passed once, piece by piece.
 */
function holdsInOrder(text: string, patterns: readonly RegExp[]): boolean {
  let rest = text;
  return patterns.every((pattern) => {
    const found = pattern.exec(rest);
    if (found) rest = rest.slice(found.index + found[0].length);
    return found !== null;
  });
}

/**
 * The first row that fits wins, so narrow topics stand above broad ones: "model context window" is
 * a context_limit, not a model failure. A source makes its row fit without any of its words, but
 * just when no earlier row did.
 */
const categories: readonly { words: RegExp; source?: ErrorSource; category: ErrorCategory }[] = [
  { words: CREDITS_EXHAUSTED, category: 'rate_limit' },
  {
    words: /unauthori[sz]ed|authenticat(?:e|ion)|api.?key|credential|login|active subscription/s,
    category: 'authentication',
  },
  { words: /rate.?limit|too many requests|quota|usage.?limit/s, category: 'rate_limit' },
  { words: /permission|denied|sandbox|not allowed/, category: 'permission' },
  { words: /context.?(?:window|limit)|too many tokens/s, category: 'context_limit' },
  { words: /model/, category: 'model' },
  { words: /tool|mcp/, source: 'tool', category: 'tool' },
  { words: /process|spawn|exit code|signal/, category: 'process' },
  { words: /protocol|json|rpc|invalid response/, source: 'protocol', category: 'protocol' },
];

/**
 * The check that row.source is set matters: without it, a row without a source would equal a
 * report without one, and the first row would take everything.
 */
export const classifyErrorCategory = (text: string, source: ErrorSource | undefined): ErrorCategory =>
  categories.find((row) => (row.source && row.source === source) || row.words.test(text))?.category ?? 'unknown';

/**
 * Again the first fit wins, and one of words, category or source is enough. "active subscription"
 * has the category authentication but gets subscription_required, as that row stands higher.
 * "connection reset" has no category and still gets upstream_service_unavailable. The source
 * "tool" comes last, so that it decides when nothing else did.
 */
const codes: readonly { words?: RegExp; category?: ErrorCategory; source?: ErrorSource; code: string }[] = [
  { words: CREDITS_EXHAUSTED, code: 'credits_exhausted' },
  { words: /subscription|billing|plan/, code: 'subscription_required' },
  { category: 'authentication', code: 'upstream_authentication_failed' },
  { category: 'rate_limit', code: 'rate_limit_exceeded' },
  { category: 'context_limit', code: 'context_limit_exceeded' },
  { category: 'model', code: 'upstream_model_unavailable' },
  {
    words: /timeout|temporar|overload|service.?unavailable|connection|\b5\d\d\b/s,
    code: 'upstream_service_unavailable',
  },
  { words: /protocol|json|rpc|invalid response/, code: 'native_protocol_error' },
  { source: 'tool', code: 'turn_execution_failed' },
];

export const classifyErrorCode = (category: ErrorCategory, text: string, source: ErrorSource | undefined): string =>
  codes.find(
    (row) =>
      row.words?.test(text) || (row.category && row.category === category) || (row.source && row.source === source),
  )?.code ?? 'unmapped_native_error';

/**
 * Asked when the agent gave no opinion of its own. The caller excludes credits_exhausted
 * beforehand, which is a rate_limit too but does not pass by waiting.
 */
export const isRetryableErrorText = (category: ErrorCategory, text: string): boolean =>
  category === 'rate_limit' || /timeout|temporar|overload|unavailable|connection/.test(text);
