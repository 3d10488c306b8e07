import type { RemoteAccessErrorCode } from '#shared-types/local-cli-chat/remote-access.ts';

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
