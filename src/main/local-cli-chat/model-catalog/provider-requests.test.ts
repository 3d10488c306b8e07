/*
 * Runs model discovery and protocol detection against a local provider that is started afresh for
 * each test. A test sets faults on single routes to shape the answers, then checks the result or
 * the error code, and often the paths that were asked, which show what was tried and in which
 * order. Time limits run on a manual clock, so a test moves the time itself once a request hangs.
 * Sign-in ends are played by aborting the signal handed over with the target.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { jsonReply, redirectReply, type Reply } from '#dev/kit/reply.ts';
import { type Models, startModels } from '#dev/models/index.ts';
import { detectProviderProtocol, discoverProviderModels, testProviderProtocol } from './provider-requests.ts';

const access = { fetch };
let provider: Models;
beforeEach(async () => {
  // Faults and recorded requests belong to this one instance, so neither carries over into the
  // next test.
  provider = await startModels();
  onTestFinished(() => provider.stop());
});
/**
 * The path is appended as it stands, to imitate what a user pasted. Without a signal of its own a
 * test gets one that is never aborted.
 */
const target = (path = '', signal = new AbortController().signal) => ({
  baseUrl: provider.url + path,
  apiKey: 'secret',
  modelId: 'm',
  signal,
});
const askedPaths = () => provider.requests.map(({ path }) => path);

describe('the models of a provider', () => {
  // Each form must lead to the same single request, so a version or endpoint in the pasted address
  // is neither doubled nor tried as it is.
  test.each(['', '/', '/v1', '/v1/', '/v1/chat/completions', '/v1/models', '/messages'])(
    'are found below the address as users paste it: "%s"',
    async (path) => {
      expect(await discoverProviderModels(target(path), access)).not.toEqual([]);
      expect(askedPaths()).toEqual(['/v1/models']);
    },
  );

  const listing = (value: unknown): Reply => jsonReply(200, value);
  const long = 'x'.repeat(120);

  // Ids are trimmed before duplicates are dropped, so " a " and "a" give one model, and null or an
  // empty id gives none. A repeated name gets a number even if only its case differs. The number
  // counts towards the limit of 100 characters: 96 of the name and 4 for " (2)".
  test.each<[string, unknown, object[]]>([
    ['a bare list', ['a', { id: ' a ' }, { id: 'a' }, null, { id: '' }], [{ modelId: 'a', displayName: 'a' }]],
    [
      'names that only differ in case',
      {
        models: [
          { name: 'a', displayName: 'One' },
          { model: 'b', display_name: 'ONE' },
        ],
      },
      [
        { modelId: 'a', displayName: 'One' },
        { modelId: 'b', displayName: 'ONE (2)' },
      ],
    ],
    [
      'names that are too long',
      {
        data: [
          { id: 'a', name: long },
          { id: 'b', name: long },
        ],
      },
      [
        { modelId: 'a', displayName: 'x'.repeat(100) },
        { modelId: 'b', displayName: `${'x'.repeat(96)} (2)` },
      ],
    ],
  ])('are read from %s', async (_, answer, models) => {
    provider.faults.set('GET /v1/models', { reply: listing(answer) });
    expect(await discoverProviderModels(target(), access)).toEqual(models);
  });

  test('are no more than a thousand', async () => {
    // All share one name, so the limit is also met while each further name has to be made
    // distinct.
    const data = Array.from({ length: 1500 }, (_, id) => ({ id: `m${id}`, name: 'Same' }));
    provider.faults.set('GET /v1/models', { reply: listing({ data }) });
    expect(await discoverProviderModels(target(), access)).toHaveLength(1000);
  });

  // The last column tells whether the error is marked as retryable. The oversized answer holds 1
  // MiB of text, which the quotes and brackets around it take just over that size.
  test.each<[string, Reply, string, boolean]>([
    ['refuses the key', jsonReply(403, {}), 'model_discovery_authentication_failed', false],
    ['has no list', jsonReply(404, {}), 'model_discovery_unsupported', false],
    ['is out of order', jsonReply(500, {}), 'model_discovery_failed', false],
    ['sends something else', listing({ items: [] }), 'model_discovery_invalid_response', false],
    ['sends a page', { status: 200, headers: {}, body: '<html>' }, 'model_discovery_invalid_response', false],
    ['never stops sending', listing(['x'.repeat(1024 * 1024)]), 'model_discovery_response_too_large', false],
    ['sends the key elsewhere', redirectReply('/elsewhere'), 'model_discovery_failed', true],
  ])('cannot be told when it %s', async (_, reply, code, retryable) => {
    provider.faults.set('GET /v1/models', { reply });
    await expect(discoverProviderModels(target(), access)).rejects.toMatchObject({ errorInfo: { code, retryable } });
    // For the redirect this proves that the key didn't travel on to the other path. For the rest
    // it shows that a failure isn't followed by a second attempt.
    expect(askedPaths()).toEqual(['/v1/models']);
  });

  test('are not asked for with the shortened form of a key', async () => {
    // The ellipsis is a character that an HTTP header value can't carry, yet the user should be
    // told of a wrong key.
    const shortened = { ...target(), apiKey: 'sk-a…z' };
    const code = 'model_discovery_authentication_failed';
    await expect(discoverProviderModels(shortened, access)).rejects.toMatchObject({ errorInfo: { code } });
  });

  test('are not waited for longer than 15 seconds, nor beyond the sign-in', async () => {
    provider.faults.set('GET /v1/models', { ending: 'hang' });
    const clock = new ManualClock();
    const slow = discoverProviderModels(target(), { fetch, clock });
    // The expectation is attached before the clock moves. Otherwise the promise could reject with
    // nobody listening, which the test runner reports as an unhandled rejection.
    const told = expect(slow).rejects.toMatchObject({ errorInfo: { code: 'model_discovery_failed', retryable: true } });
    await clock.advance(15_000);
    await told;

    const signIn = new AbortController();
    const abandoned = discoverProviderModels(target('', signIn.signal), { fetch, clock });
    // The route still hangs and the clock stands still here, so nothing but the abort can end this
    // request.
    signIn.abort();
    await expect(abandoned).rejects.toThrow('authentication_required');
  });
});

describe('the protocol of a provider', () => {
  test('is the first that is answered, without asking for the others', async () => {
    // The pasted "/v1" must be gone from claudeBaseUrl, as Claude Code adds the rest of the path
    // itself.
    const { wireProtocol, claudeBaseUrl } = await detectProviderProtocol(target('/v1'), access);
    expect({ wireProtocol, claudeBaseUrl }).toEqual({
      wireProtocol: 'anthropic_messages',
      claudeBaseUrl: provider.url,
    });
    expect(askedPaths()).toEqual(['/v1/messages']);
  });

  test('is found behind one that never answers and one that answers nonsense', async () => {
    provider.faults.set('POST /v1/messages', { ending: 'hang' });
    // The status is 200 but the body is no full response, so a good status alone must not settle
    // the protocol.
    provider.faults.set('POST /v1/responses', { reply: jsonReply(200, { object: 'response' }) });
    const clock = new ManualClock();
    const detection = detectProviderProtocol(target(), { fetch, clock });
    await clock.advance(0);
    // The first request has to reach the provider before the clock moves on, so that the two
    // seconds count against an attempt under way.
    await vi.waitFor(() => expect(askedPaths()).toEqual(['/v1/messages']));
    await clock.advance(2_000);
    expect(await detection).toEqual({
      wireProtocol: 'openai_chat_completions',
      inferenceEndpoint: `${provider.url}/v1/chat/completions`,
    });
  });

  // Only when all three endpoints refuse the key is the key to blame. A single 401 beside two 404
  // leaves the protocol undetected instead.
  test.each([
    [[401, 401, 403], 'model_discovery_authentication_failed'],
    [[401, 404, 404], 'provider_protocol_detection_failed'],
  ])('stays unknown when it answers %j', async (statuses, code) => {
    // The position of a path picks its status, so this order has to match the columns of the table
    // above.
    for (const [place, path] of ['messages', 'responses', 'chat/completions'].entries()) {
      provider.faults.set(`POST /v1/${path}`, { reply: jsonReply(statuses[place]!, {}) });
    }
    await expect(detectProviderProtocol(target(), access)).rejects.toThrow(code);
    // A refused key on the first endpoint doesn't end the search; the other two are still asked.
    expect(askedPaths()).toHaveLength(3);
  });

  test('is not looked for any further once the sign-in has ended', async () => {
    provider.faults.set('POST /v1/messages', { ending: 'hang' });
    const signIn = new AbortController();
    const clock = new ManualClock();
    const detection = detectProviderProtocol(target('', signIn.signal), { fetch, clock });
    await clock.advance(0);
    await vi.waitFor(() => expect(askedPaths()).toHaveLength(1));
    signIn.abort();
    await expect(detection).rejects.toThrow('authentication_required');
    // Moving far past the time limit of an attempt would set off any timer left behind, and the
    // count below would then show a request to the next endpoint.
    await clock.advance(30_000);
    await settled();
    expect(askedPaths()).toHaveLength(1);
  });

  test('can be tried alone', async () => {
    await testProviderProtocol(target(), 'openai_responses', access);
    // Checked before the second call, because the recorded requests add up within a test.
    expect(askedPaths()).toEqual(['/v1/responses']);
    provider.faults.set('POST /v1/responses', { reply: jsonReply(401, {}) });
    const refused = testProviderProtocol(target(), 'openai_responses', access);
    await expect(refused).rejects.toThrow('model_discovery_authentication_failed');
  });
});
