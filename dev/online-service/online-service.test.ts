import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { HttpTransportType, HubConnectionBuilder, LogLevel } from '@microsoft/signalr';
import { Agent, fetch as fetchWith } from 'undici';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { jsonReply } from '../kit/reply.ts';
import { type OnlineService, startOnlineService } from './index.ts';
import type { SignInCode } from './sign-in.ts';
import type { TokenReply } from './tokens.ts';

const EMAIL = 'ann@example.com';
const mails: SignInCode[] = [];
let service: OnlineService;
beforeAll(async () => {
  service = await startOnlineService({ secure: false, onSignInCode: (mail) => mails.push(mail) });
});
afterAll(() => service.stop());

const grant = async (fields: Record<string, string>): Promise<{ status: number; body: TokenReply }> => {
  const response = await fetch(`${service.origin}/api/auth/token`, {
    method: 'POST',
    body: new URLSearchParams(fields),
  });
  return { status: response.status, body: (await response.json()) as TokenReply };
};

const call = async (
  path: string,
  { token = '', method = 'GET', body }: { token?: string; method?: string; body?: object } = {},
) => {
  const response = await fetch(`${service.origin}/api/app${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });
  const text = await response.text();
  return { status: response.status, body: (text ? JSON.parse(text) : undefined) as Record<string, unknown> };
};

test('a code signs in once, and a refresh token is good until its successor is used', async () => {
  await fetch(`${service.origin}/api/auth/email-otp/send`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: EMAIL }),
  });
  const byCode = { grant_type: 'urn:varlune:email_otp', email: EMAIL, code: mails[0]!.code };
  const { body: first } = await grant(byCode);
  expect((await grant(byCode)).status).toBe(400);
  expect((await call('/account-self-service/profile', { token: first.access_token })).body).toMatchObject({
    email: EMAIL,
  });

  const byRefresh = { grant_type: 'refresh_token', refresh_token: first.refresh_token };
  await grant(byRefresh);
  const { body: second } = await grant(byRefresh);
  expect(second.access_token).not.toBe(first.access_token);
  const { body: third } = await grant({ ...byRefresh, refresh_token: second.refresh_token });
  expect(await grant(byRefresh)).toMatchObject({ status: 400, body: { error: 'invalid_grant' } });

  const elsewhere = service.signIn(EMAIL);
  await call('/account-self-service/logout', { token: third.access_token, method: 'POST' });
  expect((await grant({ ...byRefresh, refresh_token: third.refresh_token })).status).toBe(400);
  expect((await grant({ ...byRefresh, refresh_token: elsewhere.refresh_token })).status).toBe(200);
  expect((await call('/account-self-service/profile')).status).toBe(401);
});

test.each(['WebSockets', 'ServerSentEvents'] as const)(
  'the hub speaks with the real client over %s',
  async (transport) => {
    const { access_token } = service.signIn(EMAIL);
    const connection = new HubConnectionBuilder()
      .withUrl(`${service.origin}/api/signalr-hubs/messaging`, {
        transport: HttpTransportType[transport],
        accessTokenFactory: () => access_token,
      })
      .configureLogging(LogLevel.None)
      .build();
    const heard = vi.fn();
    connection.on('OnDeviceRevoked', heard);
    await connection.start();
    expect(await connection.invoke('Heartbeat')).toEqual({ ok: true });
    await expect(connection.invoke('Unknown')).rejects.toThrow('no method Unknown');

    service.push('messaging', service.accountOf('bob@example.com').id, 'OnDeviceRevoked', 'not for Ann');
    service.push('messaging', service.accountOf(EMAIL).id, 'OnDeviceRevoked', { machineId: 'one' });
    await vi.waitFor(() => expect(heard.mock.calls).toEqual([[{ machineId: 'one' }]]));
    await connection.stop();
  },
);

test('an upgrade is paid on its page and moves the account to the new plan', async () => {
  const { access_token: token } = service.signIn('carl@example.com');
  const addresses = { successUrl: `${service.origin}/paid`, cancelUrl: `${service.origin}/cancelled` };
  const request = { targetPlanId: 'max-monthly', idempotencyKey: 'one', ...addresses };
  const confirm = () => call('/subscription-upgrade/confirm', { token, method: 'POST', body: request });
  const { order } = (await confirm()).body as { order: { id: string; paymentAction: { url: string } } };
  expect((await confirm()).body).toMatchObject({ order: { id: order.id } });

  const paid = await fetch(`${order.paymentAction.url}?outcome=paid`, { redirect: 'manual' });
  expect(paid.headers.get('location')).toBe(addresses.successUrl);
  expect((await call(`/subscription-upgrade/${order.id}`, { token })).body).toMatchObject({ status: 'completed' });
  expect((await call('/subscription/current', { token })).body).toMatchObject({
    planType: 'max-monthly',
    computeQuotaUsd: 200,
  });
  expect(await call(`/subscription-upgrade/${order.id}/cancel`, { token, method: 'POST' })).toMatchObject({
    status: 409,
    body: { error: { code: 'App:SubscriptionUpgrade:ORDER_NOT_CANCELLABLE' } },
  });
});

test('a promotion code pays for the models without a plan', async () => {
  const { access_token: token } = service.signIn('paul@example.com');
  const { subscription, credits } = service.accountOf('paul@example.com');
  subscription.hasActivePaidSubscription = false;
  credits.summary.remainingQuota = 0;
  const askForKey = async () => (await call('/subscription/current-user-credential', { token })).body;
  expect(await askForKey()).toBeUndefined();
  await call('/promo-redemptions', { token, method: 'POST', body: { code: 'WELCOME' } });
  expect(await askForKey()).toHaveProperty('apiKey');
  expect((await call('/token-metering/usage-summary', { token })).body).toMatchObject({ remainingQuota: 500 });
});

test('a connector is bound once, and answers the real client of its protocol', async () => {
  const { access_token: token } = service.signIn(EMAIL);
  const id = 'tikhub:reddit';
  const bind = () =>
    call(`/connectors/${encodeURIComponent(id)}/binding`, {
      token,
      method: 'PUT',
      body: { enabled: true, expectedRevision: 1, expectedCatalogVersion: '1' },
    });
  const { body } = await bind();
  expect(body).toMatchObject({ bindingRevision: 2, enabledConnectorIds: [id] });
  expect(await bind()).toMatchObject({ status: 409, body: { error: { code: 'App:Connector:RevisionConflict' } } });

  const [reddit] = body.connectors as { runtime: { url: string } }[];
  const connect = async (key: string): Promise<Client> => {
    const client = new Client({ name: 'test', version: '1' });
    const headers = { authorization: `Bearer ${key}` };
    await client.connect(new StreamableHTTPClientTransport(new URL(reddit!.runtime.url), { requestInit: { headers } }));
    return client;
  };
  await expect(connect('another')).rejects.toThrow();
  const client = await connect(service.accountOf(EMAIL).apiKey);
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(['search_posts', 'read_comments']);
  const answer = await client.callTool({ name: 'search_posts', arguments: { query: 'harbours' } });
  expect(JSON.stringify(answer.content)).toContain('known about harbours');
  await client.close();
});

test('it misbehaves on request', async () => {
  const { access_token: token } = service.signIn(EMAIL);
  const route = '/user-device';
  service.faults.set(`GET /api/app${route}`, { times: 1, reply: jsonReply(503, {}) });
  expect((await call(route, { token })).status).toBe(503);
  expect((await call(route, { token })).status).toBe(200);
  service.setOnline(false);
  await expect(call(route, { token })).rejects.toThrow('fetch failed');
  service.setOnline(true);
  expect((await call(route, { token })).status).toBe(200);
});

test('its certificate holds for whoever trusts the authority, and for nobody else', async () => {
  const secure = await startOnlineService();
  const address = `${secure.origin}/api/app/client-version/check?current_version=1.0.0`;
  const dispatcher = new Agent({ connect: { ca: secure.certificateAuthority } });
  secure.release.latestVersion = '1.1.0';
  const answer = await fetchWith(address, { dispatcher });
  expect(await answer.json()).toMatchObject({ hasUpdate: true, latestVersion: '1.1.0', currentVersion: '1.0.0' });
  await expect(fetch(address)).rejects.toThrow('fetch failed');
  await dispatcher.close();
  await secure.stop();
});

test('a new account is offered cards until it has opened or refused them', async () => {
  const token = service.signIn('new@example.com').access_token;
  const offered = async () => (await call('/guide-cards/onboarding', { token })).body as { items: { id: string }[] };
  const [first, ...others] = (await offered()).items;
  await call(`/guide-cards/${first!.id}/click`, { token, method: 'POST' });
  expect(await offered()).toEqual({ dismissed: false, items: others });
  await call('/guide-cards/onboarding/dismiss', { token, method: 'POST' });
  expect(await offered()).toEqual({ dismissed: true, items: [] });
});
