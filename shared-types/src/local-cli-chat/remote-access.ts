/**
 * The records of remote access: its state, its requests, and what pairs a browser with this computer.
 *
 * They may hold secrets: a failure tells one fixed reason and a fixed place.
 */
import { defineCodec, LIST_MAXIMUM, optional, record, RuntimeCodecError } from '../codec.ts';
import type { Codec, Infer, Members, RecordOf, Validator } from '../codec.ts';
import { voidResultCodec } from './errors.ts';
import type { FailedResult, ResultEnvelope } from './errors.ts';

export function invalidRemoteAccessValue(place = ''): never {
  throw new RuntimeCodecError(`$${place}`, 'invalid remote access value');
}

export function remoteAccessObject<M extends Members>(members: M): Validator<RecordOf<M>> {
  const validate = record(members);
  const keys = defineCodec(validate.keys);
  return (value) => (keys.safeParse(value).success ? validate(value) : invalidRemoteAccessValue());
}

const accepted =
  <T>(test: (value: unknown) => value is T, place = ''): Validator<T> =>
  (value) =>
    test(value) ? value : invalidRemoteAccessValue(place);

// ---- Single values ----

const textTest =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && pattern.test(value);

export const isRemoteAccessUuid = textTest(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i);
/** 32 bytes as base64url, whose last character carries four bits. */
export const isRemoteAccessSecret = textTest(/^[\w-]{42}[AEIMQUYcgkosw048]$/);
export const isRemoteComputerId = textTest(/^rc1_[\w-]{42}[AEIMQUYcgkosw048]$/);

const controlCharacter = /[\u0000-\u001f\u007f-\u009f]/;
const isBoolean = (value: unknown) => typeof value === 'boolean';
const isDisplayName = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && Array.from(value).length <= 64 && !controlCharacter.test(value);

const uuid = accepted(isRemoteAccessUuid);
const secret = accepted(isRemoteAccessSecret);
const authorizationId = accepted(isRemoteAccessUuid, '.authorizationId');
const deviceId: Validator<string> = (value) => accepted(isRemoteAccessUuid, '.deviceId')(value).toLowerCase();
export const browserDisplayName = accepted(isDisplayName, '.browserName');

export const remoteAccessTimestamp: Validator<string> = (value) => {
  const time = typeof value === 'string' ? new Date(value) : undefined;
  const isCanonical = time !== undefined && !Number.isNaN(time.getTime()) && time.toISOString() === value;
  return isCanonical ? value : invalidRemoteAccessValue('.timestamp');
};

// ---- State ----

const remoteAuthorization = remoteAccessObject({
  connected: optional(accepted(isBoolean, '.connected')),
  deviceId: optional(deviceId),
  authorizationId,
  browserName: browserDisplayName,
  authorizedAt: remoteAccessTimestamp,
  lastActiveAt: optional(remoteAccessTimestamp),
});
export interface RemoteAuthorization extends Infer<typeof remoteAuthorization> {}

const authorizations: Validator<RemoteAuthorization[]> = (value) => {
  if (!Array.isArray(value) || value.length > LIST_MAXIMUM) invalidRemoteAccessValue();
  const copy = value.map((entry) => remoteAuthorization(entry));
  const ids = new Set(copy.map((entry) => entry.authorizationId));
  return ids.size === copy.length ? copy : invalidRemoteAccessValue('.authorizationId');
};

const exchangeStates = ['pending', 'consumed', 'expired'] as const;
const currentExchange = remoteAccessObject({
  exchangeId: accepted(isRemoteAccessUuid, '.currentExchange'),
  status: (value) => exchangeStates.find((state) => state === value) ?? invalidRemoteAccessValue('.currentExchange'),
});

export const remoteAccessStateCodec = defineCodec(
  remoteAccessObject({
    enabled: accepted(isBoolean),
    accepting: accepted(isBoolean),
    computerId: optional(accepted(isRemoteComputerId, '.computerId')),
    issue: optional(accepted(textTest(/^[a-z_]{1,80}$/), '.issue')),
    authorizations,
    currentExchange: optional(currentExchange),
  }),
);
export interface RemoteAccessState extends Infer<typeof remoteAccessStateCodec> {}

// ---- Requests and pushes ----

export const remoteAccessEnabledInputCodec = defineCodec(
  remoteAccessObject({ enabled: accepted(isBoolean, '.enabled') }),
);
export const remoteAccessAuthorizationInputCodec = defineCodec(remoteAccessObject({ authorizationId }));

/** Asks the page of that account for a fresh access token. */
export const authenticationRefreshCodec = defineCodec(
  remoteAccessObject({
    accountId: accepted(textTest(/^[^]{1,256}$/)),
    authEpoch: uuid,
    forceRefresh: accepted(isBoolean),
  }),
);
export interface AuthenticationRefreshRequest extends Infer<typeof authenticationRefreshCodec> {}
export const parseAuthenticationRefreshPayload = authenticationRefreshCodec.parse;

// ---- Pairing ----

/** What the link tells behind its "#", which no server gets to see. */
const pairingParameters: Record<string, (value: string) => boolean> = {
  v: (value) => value === '1',
  computerId: isRemoteComputerId,
  exchangeId: isRemoteAccessUuid,
  secret: isRemoteAccessSecret,
  computerName: (value) => isDisplayName(value.trim()) && !controlCharacter.test(value),
};

function isPairingUrl(value: unknown): value is string {
  const url = typeof value === 'string' && value.length <= 2048 ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.pathname !== '/remote/') return false;
  if (url.username || url.password || url.search) return false;
  const given = [...new URLSearchParams(url.hash.slice(1))];
  const names = new Set(given.map(([name]) => name));
  return (
    names.size === given.length &&
    ['v', 'computerId', 'exchangeId', 'secret'].every((name) => names.has(name)) &&
    given.every(([name, text]) => Object.hasOwn(pairingParameters, name) && pairingParameters[name]!(text))
  );
}

export const remoteAccessExchangeCodec = defineCodec(
  remoteAccessObject({ url: accepted(isPairingUrl, '.url'), expiresAt: remoteAccessTimestamp }),
);
export interface RemoteAccessPairingLink extends Infer<typeof remoteAccessExchangeCodec> {}

export const homeScreenTicketCodec = defineCodec(
  remoteAccessObject({ exchangeId: uuid, secret, expiresAt: remoteAccessTimestamp }),
);
export interface HomeScreenTicket extends Infer<typeof homeScreenTicketCodec> {}

export const exchangeRedeemPayloadCodec = defineCodec(
  remoteAccessObject({
    deviceId: optional(deviceId),
    exchangeId: uuid,
    secret,
    authorizationId: uuid,
    credential: secret,
    browserName: browserDisplayName,
  }),
);
export interface ExchangeRedemption extends Infer<typeof exchangeRedeemPayloadCodec> {}

// ---- Answers ----

export const remoteAccessErrorCodes = [
  'authentication_required',
  'invalid_request',
  'storage_unavailable',
  'key_ring_unavailable',
  'invalid_remote_state',
  'payload_too_large',
  'remote_access_disabled',
  'relay_unavailable',
  'remote_authorization_not_found',
] as const;
export type RemoteAccessErrorCode = (typeof remoteAccessErrorCodes)[number];

const envelope = remoteAccessObject({ ok: given, data: optional(given), error: optional(given) });
function given(value: unknown): unknown {
  return value;
}

export const remoteAccessResultCodec = <T>(codec: Codec<T>): Codec<ResultEnvelope<T>> =>
  defineCodec((value) => {
    const { ok, data, error } = envelope(value);
    if (ok === false) return voidResultCodec.parse(value) as FailedResult;
    if (ok !== true || data === undefined || error !== undefined) invalidRemoteAccessValue();
    return { ok: true, data: codec.parse(data) };
  });
