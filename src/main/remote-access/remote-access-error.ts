import type { RemoteAccessErrorCode } from '#shared-types/local-cli-chat/remote-access.ts';
import { errorCode } from '../kit/errors.ts';

type PairingFailure =
  'authorization_failed' | 'authorization_exchange_expired' | 'authorization_exchange_consumed' | 'busy';

export class RemoteAccessError extends Error {
  override readonly name = 'RemoteAccessError';
  readonly code: RemoteAccessErrorCode | PairingFailure;

  constructor(code: RemoteAccessErrorCode | PairingFailure, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** The user can do something about a key ring that is missing, so is told of it. */
export const codeForUser = (failure: unknown): string =>
  failure instanceof RemoteAccessError && errorCode(failure.cause) === 'secure_storage_unavailable'
    ? 'key_ring_unavailable'
    : errorCode(failure);
