import { describe, expect, it } from 'vitest';
import * as remote from './remote-access.ts';

const uuid = 'A1111111-1111-4111-8111-111111111111';
const secret = `${'a'.repeat(42)}A`;
const time = '2026-12-26T10:00:00.000Z';
const authorization = { authorizationId: uuid, browserName: '📱'.repeat(64), authorizedAt: time, connected: true };
const state = {
  enabled: true,
  accepting: false,
  computerId: `rc1_${secret}`,
  authorizations: [authorization],
  currentExchange: { exchangeId: uuid, status: 'pending' },
};

const link = (change: Record<string, string> = {}, more = '', address = 'https://relay.example/remote/') => {
  const parameters = { v: '1', computerId: `rc1_${secret}`, exchangeId: uuid, secret, ...change };
  return { url: `${address}#${new URLSearchParams(parameters)}${more}`, expiresAt: time };
};
const failure = (place: string) => ({ success: false, error: { message: `${place}: invalid remote access value` } });

const {
  remoteAccessStateCodec: stateCodec,
  remoteAccessExchangeCodec: linkCodec,
  remoteAccessAuthorizationInputCodec: revokeCodec,
  remoteAccessEnabledInputCodec: enableCodec,
} = remote;

describe('records of remote access', () => {
  it.each([
    ['the state', stateCodec, state],
    ['a link', linkCodec, link()],
    ['a link with a name', linkCodec, link({ computerName: ' Büro ' })],
    ['an id in capitals', revokeCodec, { authorizationId: uuid }],
  ])('accepts %s as it is', (_what, codec, value) => expect(codec.parse(value)).toStrictEqual(value));

  it('names devices in lower case', () => {
    const redemption = { exchangeId: uuid, secret, authorizationId: uuid, credential: secret, browserName: 'Phone' };
    expect(remote.exchangeRedeemPayloadCodec.parse({ ...redemption, deviceId: uuid })).toStrictEqual({
      ...redemption,
      deviceId: uuid.toLowerCase(),
    });
  });

  it.each([
    [enableCodec, { enabled: 'yes' }, '$.enabled'],
    [enableCodec, { enabled: true, more: 1 }, '$'],
    [revokeCodec, { authorizationId: uuid.replace('-4', '-1') }, '$.authorizationId'],
    [stateCodec, { ...state, authorizations: [authorization, authorization] }, '$.authorizationId'],
    [stateCodec, { ...state, authorizations: [{ ...authorization, browserName: '  ' }] }, '$.browserName'],
    [
      stateCodec,
      { ...state, authorizations: [{ ...authorization, authorizedAt: '2026-12-26T10:00:00Z' }] },
      '$.timestamp',
    ],
    [stateCodec, { ...state, currentExchange: { exchangeId: uuid, status: 'lost' } }, '$.currentExchange'],
    [linkCodec, link({}, '', 'http://relay.example/remote/'), '$.url'],
    [linkCodec, link({}, '', 'https://relay.example/remote/?a=1'), '$.url'],
    [linkCodec, link({}, '', 'https://relay.example/'), '$.url'],
    [linkCodec, link({ v: '2' }), '$.url'],
    [linkCodec, link({}, `&secret=${secret}`), '$.url'],
    [linkCodec, link({}, '&toString=1'), '$.url'],
    [linkCodec, link({ computerName: 'a'.repeat(65) }), '$.url'],
    [linkCodec, link({ computerName: 'a\n' }), '$.url'],
    [linkCodec, { url: 'https://relay.example/remote/#v=1', expiresAt: time }, '$.url'],
    [remote.authenticationRefreshCodec, { accountId: 'a'.repeat(257), authEpoch: uuid, forceRefresh: true }, '$'],
  ])('refuses a value with nothing but its place: case %#', (codec, value, place) => {
    expect(codec.safeParse(value)).toMatchObject(failure(place));
  });
});

describe('answers of remote access', () => {
  const codec = remote.remoteAccessResultCodec(stateCodec);
  const error = { category: 'protocol', code: 'relay_unavailable', message: 'relay_unavailable', retryable: true };

  it.each([
    { ok: true, data: state },
    { ok: false, error },
  ])('accepts %o', (answer) => {
    expect(codec.parse(answer)).toStrictEqual(answer);
  });

  it.each([
    [{ ok: true }, '$: invalid remote access value'],
    [{ ok: true, data: state, error }, '$: invalid remote access value'],
    [{ ok: true, data: { ...state, issue: 'A' } }, '$.issue: invalid remote access value'],
    [{ ok: false, error: { category: 'protocol', message: '' } }, '$.error.retryable: required field'],
  ])('refuses an answer: case %#', (answer, message) => {
    expect(codec.safeParse(answer)).toMatchObject({ success: false, error: { message } });
  });
});
