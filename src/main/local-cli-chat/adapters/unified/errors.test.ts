/*
 * Feeds failure reports through normalizeErrorReport and compares the verdicts, which fixes the
 * precedence between the bridge's mark, the wording, the agent's own codes and reasons, and the
 * generic tables. Two small builders make reports as the agents would send them, and a table pairs
 * each with its expected outcome. Further tests cover the bridge's mark, the length of details,
 * the removal of secrets, very long input and the messages about limits. The tests share no
 * changing state, so their order does not matter.
 */
import { expect, test } from 'vitest';
import {
  isGatewayQuotaMessage,
  isSubscriptionLimitMessage,
  type NativeErrorReport,
  normalizeErrorReport,
  subscriptionLimitScope,
} from './errors.ts';
import { redactErrorText } from './redact-error-text.ts';

/**
 * Leaves out the code, since a report of this agent may come without one; rows that need it spread
 * the result and add it. The context is spread last, so a row could replace nativeSource.
 */
const claude = (context: NativeErrorReport['context'], message = ''): NativeErrorReport => ({
  message,
  context: { nativeSource: 'claude', ...context },
});
/**
 * Here the code comes first, because most of these rows have nothing else. normalizeErrorReport
 * copies it into the context as nativeCode.
 */
const codex = (code: string, message = '', context = {}): NativeErrorReport => ({
  message,
  code,
  context: { nativeSource: 'codex', ...context },
});

/**
 * Mixed case is deliberate input: the patterns know lower case, so this fits only after the text
 * was lowered. "http 400" stands in for the missing status, and the bare 1 is the enum value that
 * is no text.
 */
const schemaConflict =
  'http 400: tools[0].function_declarations[3].parameters.properties[2].value.enum[0]: Invalid value (TYPE_STRING), 1 ';

// The third column reads code, then "retryable" if it is so, then where the verdict came from. The
// last word shows which step decided: usageLimitExceeded with status 400 ends as legacy_message,
// because the wording step sees a bad request before the code is looked up. Rows with the same
// code but another last word are therefore different cases.
test.each<[string, NativeErrorReport, string]>([
  ['a known code', codex('serverOverloaded'), 'upstream_service_unavailable retryable native_code'],
  ['too many requests', codex('rateLimitExceeded'), 'rate_limit_exceeded retryable native_code'],
  [
    'a full context without a reason',
    claude({ httpStatus: 400 }, 'Prompt is too long'),
    'context_limit_exceeded legacy_message',
  ],
  ['a code of the other agent', codex('overloaded'), 'unmapped_native_error native_code'],
  [
    'wording above the code',
    codex('usageLimitExceeded', '', { httpStatus: 400 }),
    'upstream_invalid_request legacy_message',
  ],
  [
    'a full context above the code',
    { ...claude({}, 'Prompt too long'), code: 'rate_limit' },
    'context_limit_exceeded legacy_message',
  ],
  [
    'a reason above the subtype that says nothing',
    claude({ nativeSubtype: 'error_during_execution', nativeReason: 'prompt_too_long' }),
    'context_limit_exceeded native_reason',
  ],
  [
    'a full context that the service refuses like any bad request',
    {
      ...claude({ nativeReason: 'prompt_too_long', httpStatus: 400 }, 'API Error: 400 Prompt is too long'),
      code: 'invalid_request',
    },
    'context_limit_exceeded native_reason',
  ],
  ['only that subtype', claude({ nativeSubtype: 'error_during_execution' }), 'turn_execution_failed native_subtype'],
  [
    'a context that fills up again and again',
    { ...claude({ nativeReason: 'rapid_refill_breaker' }, 'Autocompact is thrashing'), code: 'rate_limit' },
    'context_compaction_thrashed native_reason',
  ],
  [
    'a reason that is none',
    claude({ nativeReason: 'completed' }, 'spawn failed'),
    'unmapped_native_error legacy_message',
  ],
  ['an unnamed failure', { message: 'Connection reset' }, 'upstream_service_unavailable retryable legacy_message'],
  ['nothing at all', { message: '', source: 'protocol' }, 'unmapped_native_error legacy_message'],
  ['a tool', { message: 'Native tool failed', source: 'tool' }, 'turn_execution_failed legacy_message'],
  [
    'no credits, whatever the agent says',
    { message: 'credits_exhausted', retryable: true },
    'credits_exhausted legacy_message',
  ],
  [
    'the agent knows better',
    { ...codex('unauthorized'), retryable: true },
    'upstream_authentication_failed retryable native_code',
  ],
  [
    'an empty account, which one provider refuses like any bad request',
    { ...claude({ nativeReason: 'api_error', httpStatus: 400 }, 'Credit balance is too low'), code: 'billing_error' },
    'upstream_billing_error legacy_message',
  ],
  [
    'an empty account, for which the agent has no name',
    {
      ...claude({ nativeReason: 'api_error', httpStatus: 402 }, 'API Error: 402 Insufficient Balance'),
      code: 'unknown',
    },
    'upstream_billing_error legacy_message',
  ],
  ['tools that the model refuses', { message: schemaConflict }, 'tool_schema_conflict legacy_message'],
  [
    'a picture that the model refuses',
    { message: 'Unsupported media type: image/tiff' },
    'upstream_invalid_request legacy_message',
  ],
])('%s', (_name, report, verdict) => {
  const { code, message, retryable, context } = normalizeErrorReport(report);
  // filter drops a false retryable, so a failure that must not be repeated has two words instead
  // of three.
  expect([code, retryable && 'retryable', context?.normalizationSource].filter(Boolean).join(' ')).toBe(verdict);
  // The words of the provider may appear in the details, but not in the message.
  expect(message).toBe(code);
});

test('a failure of the model bridge is known by its mark, also inside the answer that the agent repeats', () => {
  // The payload ends at the line break. Within the answer the mark is JSON inside JSON, so its
  // quotes and the line break are escaped once more and must be unpacked before the payload can be
  // read.
  const mark = `varlune_bridge:rate_limit_exceeded: ${JSON.stringify({ upstream_message: 'Slow down, sk-abcdefgh123' })}\n`;
  const answer = `API Error: 429 ${JSON.stringify({ error: { type: 'rate_limit_error', message: mark } })}`;
  for (const message of [mark, answer]) {
    // The report says retryable: false and the result says true: a known mark is judged by the
    // bridge's own table, ahead of anything the agent claims.
    expect(normalizeErrorReport({ message, retryable: false })).toEqual({
      category: 'rate_limit',
      code: 'rate_limit_exceeded',
      message: 'rate_limit_exceeded',
      details: 'Slow down, [redacted]',
      retryable: true,
      stage: 'turn_execution',
      context: { normalizationSource: 'bridge' },
    });
  }
  // The mark has the right form but its code is not in the table, so the report takes the ordinary
  // way. The prefix is still cut from the details, leaving "out of order".
  const unknown = normalizeErrorReport({ message: 'varlune_bridge:NEW_CODE: out of order' });
  expect(unknown).toMatchObject({ code: 'unmapped_native_error', details: 'out of order' });
});

// The 5000 characters shrink to 2000. "not a code" contains spaces and so fails the test for a
// name; the key nativeCode must then be absent, not merely undefined.
test('details are cut, and codes that are sentences are not kept', () => {
  const { details, context } = normalizeErrorReport({ message: 'x'.repeat(5000), code: 'not a code' });
  expect(details).toHaveLength(2000);
  expect(context).not.toHaveProperty('nativeCode');
});

// Covers headers, query strings, JSON, JSON escaped within a text, and bare keys. The rows that
// come out unchanged matter as much: a model name with a long number and the words "token count"
// must survive, or the details would lose their meaning.
test.each([
  ['Authorization: Bearer abc.def-1', 'Authorization: Bearer [redacted]'],
  ['authorization: Basic dXNlcjpwYXNz, next', 'authorization: Basic [redacted] next'],
  ['{"headers":{"Authorization":"Bearer abc"}}', '{"headers":{"Authorization":"Bearer [redacted]"}}'],
  ['Incorrect key sk-proj-1234567890 given', 'Incorrect key [redacted] given'],
  [`token ${'a'.repeat(20)}.${'b'.repeat(20)}.${'c'.repeat(20)}`, 'token [redacted]'],
  ['?api_key=abc&x=1', '?api_key=[redacted]&x=1'],
  ['{"api_key":"a b","x":1}', '{"api_key":[redacted],"x":1}'],
  ['{\\"client_secret\\":\\"abc\\"}', '{\\"client_secret\\":[redacted]}'],
  [
    'Incorrect API key provided: 0f3a9c.Zk81LmQ2xYt7Vw. Find yours',
    'Incorrect API key provided: [redacted]. Find yours',
  ],
  ['The key has no access to claude-sonnet-4-5-20250929', 'The key has no access to claude-sonnet-4-5-20250929'],
  ['x-api-key: abc', 'x-api-key: [redacted]'],
  ['http://ada:pw@host/x', 'https://[redacted]@host/x'],
  ['input token count exceeds 5', 'input token count exceeds 5'],
])('no secret is left of %s', (text, redacted) => {
  expect(redactErrorText(text)).toBe(redacted);
});

// Expects nothing but that the calls come back. "insufficient " repeated 200,000 times starts
// CREDITS_EXHAUSTED at every word without "balance" ever following; an expression that scanned the
// rest of the text from each start would need time growing with the square of the length.
test('long texts are read in passing', () => {
  for (const part of ['a-', 'sk-', 'api ', 'subscription ', 'insufficient ', 'function_declarations .enum[1] ', '{']) {
    normalizeErrorReport({ message: part.repeat(200_000) });
  }
});

// The hyphen of "five-hour" comes back as an underscore. "fivehour" is a limit without a known
// scope. For the gateway both phrases must stand on one line, so the same words split by a line
// break do not count.
test('limits of the subscription and of gateways are known by their wording', () => {
  expect(
    ['five-hour', 'weekly', 'both'].map((scope) => subscriptionLimitScope(`Subscription ${scope} limit reached`)),
  ).toEqual(['five_hour', 'weekly', 'both']);
  expect(isSubscriptionLimitMessage('subscription limit reached')).toBe(true);
  expect(subscriptionLimitScope('subscription_fivehour_limit_reached')).toBeUndefined();
  expect(isGatewayQuotaMessage('预扣费额度失败, 用户剩余额度: 0')).toBe(true);
  expect(isGatewayQuotaMessage('预扣费额度失败\n用户剩余额度: 0')).toBe(false);
});
