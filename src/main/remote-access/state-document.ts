/** What has to outlast a restart: this computer's name at the relay, and the browsers that may come back. */
import { createHash } from 'node:crypto';
import {
  defineCodec,
  type Infer,
  listOf,
  oneOf,
  optional,
  record,
  refined,
  refuse,
  type Validator,
} from '#shared-types/codec.ts';
import {
  browserDisplayName,
  isRemoteAccessSecret,
  isRemoteAccessUuid,
  isRemoteComputerId,
  remoteAccessTimestamp,
} from '#shared-types/local-cli-chat/remote-access.ts';
import { boolean } from '#shared-types/values.ts';
import { RemoteAccessError } from './remote-access-error.ts';

const accepted =
  (test: (value: unknown) => boolean): Validator<string> =>
  (value) =>
    test(value) ? (value as string) : refuse('expected another form');

/**
 * Lower-case hex only, 64 digits for 32 bytes, which is the form hashBrowserCredential returns.
 */
const isHash = (value: unknown): boolean => typeof value === 'string' && /^[\da-f]{64}$/.test(value);
/**
 * Buffer.from skips characters that are not base64 instead of failing, so only the way back proves
 * the form. 'YQ' decodes to one byte that encodes as 'YQ==', and is therefore refused.
 */
const isBase64 = (value: unknown): boolean =>
  typeof value === 'string' && value !== '' && Buffer.from(value, 'base64').toString('base64') === value;
const uuid = accepted(isRemoteAccessUuid);

const authorization = record({
  authorizationId: uuid,
  credentialHash: accepted(isHash),
  browserName: browserDisplayName,
  deviceId: optional(((value) => uuid(value).toLowerCase()) as Validator<string>),
  authorizedAt: remoteAccessTimestamp,
  lastActiveAt: optional(remoteAccessTimestamp),
});
export interface RemoteAuthorizationRecord extends Infer<typeof authorization> {}

const document = record({
  schemaVersion: oneOf(1),
  enabled: boolean,
  computerId: accepted(isRemoteComputerId),
  routingSecretEncrypted: accepted(isBase64),
  authorizations: refined(listOf(authorization, Infinity), (list) => {
    // Three entries of which two share an id leave a set of 2, and 2 < 3 refuses the whole
    // document.
    if (new Set(list.map(({ authorizationId }) => authorizationId)).size < list.length) refuse('expected unique ids');
  }),
});
export interface RemoteAccessStateDocument extends Infer<typeof document> {}
export const remoteAccessStateDocumentCodec = defineCodec(document);

// ---- Derived values ----

/** Two uses of one hash never give the same text. */
const taggedHash = (tag: string, secret: string) =>
  createHash('sha256').update(`${tag}\n`).update(Buffer.from(secret, 'base64url'));

/** Whoever holds the secret is this computer. */
export function deriveComputerId(routingSecret: string): string {
  if (!isRemoteAccessSecret(routingSecret)) throw new RemoteAccessError('invalid_remote_state');
  // The same secret gives the same id each time, so a stored id can be checked against its secret.
  // The 32 digest bytes become 43 characters after the prefix.
  return `rc1_${taggedHash('varlune.remote.route.v1', routingSecret).digest('base64url')}`;
}

export function hashBrowserCredential(credential: string): string {
  if (!isRemoteAccessSecret(credential)) throw new RemoteAccessError('authorization_failed');
  // Only this hash has a place in the document. To recognise a credential, hash it again and
  // compare, since the hash cannot be turned back.
  return taggedHash('varlune.remote.browser.v1', credential).digest('hex');
}
