import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';

/** The right to act for somebody, as long as he is signed in. */
export interface CurrentLease {
  assertCurrent(): boolean;
}

export function requireCurrent(lease: CurrentLease | undefined): void {
  if (lease?.assertCurrent() === false) throw new LocalCliOperationError('authentication', 'authentication_required');
}
