import type { RemoteAccessErrorCode } from '#shared-types/local-cli-chat/remote-access.ts';
import { CodedError, errorCode } from '../kit/errors.ts';

type PairingFailure =
  'authorization_failed' | 'authorization_exchange_expired' | 'authorization_exchange_consumed' | 'busy';

export class RemoteAccessError extends CodedError<RemoteAccessErrorCode | PairingFailure> {
  override readonly name = 'RemoteAccessError';
}

/** The user can do something about a key ring that is missing, so is told of it. */
export const codeForUser = (failure: unknown): string =>
  failure instanceof RemoteAccessError && errorCode(failure.cause) === 'secure_storage_unavailable'
    ? 'key_ring_unavailable'
    : errorCode(failure);
