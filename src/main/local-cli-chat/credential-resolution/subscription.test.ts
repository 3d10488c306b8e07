import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { jsonReply } from '#dev/kit/reply.ts';
import { type OnlineService, startOnlineService } from '#dev/online-service/index.ts';
import { MISSED_CREDENTIAL_NOTICES } from '#shared-types/local-cli-chat/requests.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { CredentialChangeCoordinator } from './subscription-credential-change.ts';
import { type CredentialContext, SubscriptionCredentialProvider } from './subscription-credential-provider.ts';
import { LimitErrorEnricher, SubscriptionLimitGate } from '../interaction/subscription-limits.ts';

const CREDENTIAL = 'GET /api/app/subscription/current-user-credential';
const USAGE = 'GET /api/app/token-metering/usage-summary';
const REPORT = 'POST /api/app/token-metering/report-limit-failure';
const TOMORROW = '2026-01-02T00:00:00Z';

let service: OnlineService;
let authentication: CredentialContext | undefined;
let clock: ManualClock;
let provider: SubscriptionCredentialProvider;

beforeAll(async () => {
  service = await startOnlineService({ secure: false, modelsUrl: 'http://127.0.0.1:9' });
});
afterAll(() => service.stop());
beforeEach(() => {
  service.faults.clear();
  service.requests.length = 0;
  clock = new ManualClock(Date.parse('2026-01-01T00:00:00Z'));
  const accessToken = service.signIn('ann@example.com').access_token;
  authentication = { accountId: 'ann', authEpoch: '1', expiresAtMs: clock.now() + 60_000, accessToken };
  provider = new SubscriptionCredentialProvider({
    apiBaseUrl: `${service.origin}/api/app`,
    fetch,
    getAuthentication: () => authentication,
    clock,
  });
});

const keyOf = () => provider.withCredential(({ apiKey }) => apiKey);

describe('credential', () => {
  it('is asked for once and kept until it changes', async () => {
    const { apiKey } = service.accountOf('ann@example.com');
    expect(await Promise.all([keyOf(), keyOf()])).toEqual([apiKey, apiKey]);
    await keyOf();
    expect(service.requests).toHaveLength(1);
    provider.clear();
    await keyOf();
    expect(service.requests).toHaveLength(2);
    expect(() => JSON.stringify({ provider })).toThrow('not serializable');
  });

  it('is given up after a lost connection only when it has changed meanwhile', async () => {
    const markOfficialRuntimesStale = vi.fn();
    const mayHaveChanged = vi.fn(() => provider.mayHaveChanged());
    const clearCredentialCache = () => provider.clear();
    const changes = new CredentialChangeCoordinator({
      clearCredentialCache,
      mayHaveChanged,
      markOfficialRuntimesStale,
    });
    const reconnect = async () => {
      changes.handle({ eventId: MISSED_CREDENTIAL_NOTICES });
      await mayHaveChanged.mock.results.at(-1)!.value;
    };
    const credential = await provider.withCredential((kept) => kept);
    await reconnect();
    expect(markOfficialRuntimesStale).not.toHaveBeenCalled();

    service.faults.set(CREDENTIAL, { reply: jsonReply(200, { ...credential, apiKey: 'another' }) });
    await reconnect();
    expect(markOfficialRuntimesStale).toHaveBeenCalledOnce();
    expect(await keyOf()).toBe('another');
  });

  it.each([
    [{ status: 204, headers: {}, body: '' }, { code: 'subscription_required', retryable: false }, false],
    [jsonReply(200, null), { code: 'subscription_required' }, false],
    [jsonReply(200, { apiKey: 'k', claude: {}, codex: {} }), { code: 'credential_response_invalid' }, undefined],
    [
      jsonReply(200, {
        apiKey: 'k',
        claude: { baseUrl: 'http://me@host', authEnv: 'ANTHROPIC_API_KEY' },
        codex: { baseUrl: 'http://host' },
      }),
      { code: 'credential_response_invalid' },
      undefined,
    ],
    [jsonReply(403, {}), { code: 'authentication_required', context: { httpStatus: 403 } }, undefined],
    [jsonReply(503, {}), { code: 'credential_endpoint_unavailable', retryable: true }, undefined],
    [
      { status: 302, headers: { location: '/' }, body: '' },
      { code: 'credential_endpoint_unavailable', retryable: false },
      undefined,
    ],
  ])('answers %o in its own words', async (reply, failure, availability) => {
    service.faults.set(CREDENTIAL, { reply });
    await expect(keyOf()).rejects.toMatchObject(failure);
    expect(await provider.getAvailability('ann')).toBe(availability);
    service.faults.clear();
    expect(await provider.getAvailability('ann')).toBe(true);
    expect(await provider.getAvailability('bob')).toBeUndefined();
  });

  it('never reaches another sign-in', async () => {
    service.faults.set(CREDENTIAL, { delayMs: 30 });
    const waiting = keyOf();
    authentication = { ...authentication!, authEpoch: '2' };
    await expect(waiting).rejects.toThrow('Authentication generation has expired');

    const cleared = keyOf();
    provider.clear();
    await expect(cleared).rejects.toMatchObject({ code: 'credential_endpoint_unavailable', retryable: true });
  });

  it('is not waited for without end', async () => {
    service.faults.set(CREDENTIAL, { ending: 'hang' });
    const outcome = expect(keyOf()).rejects.toMatchObject({ retryable: true });
    await clock.advance(30_000);
    await outcome;
  });
});

describe('limits', () => {
  const usage = { remainingQuota: 0, pending: false };
  const reached = { enabled: true, reached: true, reachedSource: 'gateway', resetAt: TOMORROW };
  const fiveHourWindow = { scope: 'five_hour', ...reached };
  const weeklyWindow = { scope: 'weekly', ...reached };
  const promotion = { promoRemainingQuota: 10, promoCreditsActive: true, promoCreditsExpiresAt: TOMORROW };
  const check = () => new SubscriptionLimitGate(provider, clock).check('default:codex');

  it.each([
    ['both windows', { fiveHourWindow, weeklyWindow }, { limitScope: 'both', weeklyResetAt: TOMORROW }],
    [
      'one window',
      { weeklyWindow: { ...weeklyWindow, resetAt: null }, upgradeAvailable: true },
      { limitScope: 'weekly' },
    ],
    ['a promotion that is over', { fiveHourWindow, ...promotion, promoCreditsExpiresAt: '2026-01-01T00:00:00Z' }, {}],
  ])('stop a message at the end of %s', async (_, summary, context) => {
    service.faults.set(USAGE, { reply: jsonReply(200, { ...usage, ...summary }) });
    expect(await check()).toMatchObject({ ok: false, error: { code: 'subscription_limit_blocked', context } });
  });

  it.each<[string, object]>([
    ['promotional credits', { fiveHourWindow, weeklyWindow, ...promotion }],
    ['a summary that is not ready', { fiveHourWindow, pending: true }],
    ['a contradictory window', { fiveHourWindow: { ...fiveHourWindow, reachedSource: null } }],
    ['an unknown member', { fiveHourWindow, news: 1 }],
    ['a null where none is allowed', { fiveHourWindow, promoCreditsActive: null }],
  ])('let a message pass with %s', async (_, summary) => {
    service.faults.set(USAGE, { reply: jsonReply(200, { ...usage, ...summary }) });
    expect(await check()).toEqual({ ok: true });
  });

  it('let a message pass when the service hangs, and are not asked about other models', async () => {
    service.faults.set(USAGE, { ending: 'hang' });
    const answer = check();
    await clock.advance(5000);
    expect(await answer).toEqual({ ok: true });
    expect(await new SubscriptionLimitGate(provider).check('custom:mine')).toEqual({ ok: true });
    expect(service.requests).toHaveLength(1);
  });
});

describe('a turn that failed on a limit', () => {
  const details = 'subscription weekly limit reached';
  const failed = (code: string): RuntimeInput => ({
    type: 'turn.completed',
    turnId: 't',
    status: 'failed',
    error: {
      category: 'rate_limit',
      code,
      message: code,
      retryable: true,
      details,
      context: { nativeSource: 'codex' },
    },
  });
  const classification = {
    classification: 'classified',
    limitScope: 'weekly',
    fiveHourResetAt: null,
    monthlyResetAt: null,
    weeklyResetAt: TOMORROW,
    upgradeAvailable: null,
  };

  it('learns which limit and until when', async () => {
    const enricher = new LimitErrorEnricher(provider);
    const input = failed('rate_limit_exceeded');
    expect(enricher.shouldEnrich(input, 'default:codex')).toBe(true);
    expect(enricher.shouldEnrich(input, 'custom:mine')).toBe(false);
    expect(enricher.shouldEnrich(failed('server_error'), 'default:codex')).toBe(false);

    service.faults.set(REPORT, { reply: jsonReply(200, classification) });
    const context = {
      nativeSource: 'codex',
      classification: 'classified',
      limitScope: 'weekly',
      weeklyResetAt: TOMORROW,
    };
    expect(await enricher.enrich(input)).toMatchObject({
      error: { code: 'credits_exhausted', message: 'credits_exhausted', retryable: false, details, context },
    });
    expect(service.requests[0]?.body).toEqual({ code: 'credits_exhausted', limitScope: 'weekly' });
  });

  it('stays as it is when the service contradicts itself or hangs', async () => {
    const enricher = new LimitErrorEnricher(provider);
    const input = failed('credits_exhausted');
    service.faults.set(REPORT, { reply: jsonReply(200, { ...classification, limitScope: 'both' }) });
    expect(await enricher.enrich(input)).toBe(input);

    service.faults.set(REPORT, { ending: 'hang' });
    const answer = enricher.enrich(input);
    await clock.advance(5000);
    expect(await answer).toBe(input);
  });
});

it('a changed credential is given up once for each notice, and after a refusal', async () => {
  const [clearCredentialCache, markOfficialRuntimesStale] = [vi.fn(), vi.fn()];
  const coordinator = new CredentialChangeCoordinator({
    clearCredentialCache,
    markOfficialRuntimesStale,
    mayHaveChanged: async () => false,
    retainedEventCount: 2,
  });
  for (const eventId of ['a', 'a', 'b', 'c', 'a']) coordinator.handle({ eventId });
  expect(clearCredentialCache).toHaveBeenCalledTimes(4);

  const error = { category: 'authentication', message: '', retryable: false } as const;
  coordinator.observeFailedTurn(error, 'custom:mine');
  coordinator.observeFailedTurn(error, 'default:codex');
  expect(markOfficialRuntimesStale).toHaveBeenCalledTimes(5);
});
