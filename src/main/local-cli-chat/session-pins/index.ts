/** The sessions that the user has pinned. */
import { invalidRequestResult } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { catalogResult } from '../ipc/catalog-result.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import { SessionPinCoordinator, type SessionPinCoordinatorOptions } from './session-pin-coordinator.ts';

export { createSessionPinStore } from './session-pin-store.ts';

export interface SessionPinOperationsOptions extends SessionPinCoordinatorOptions {
  /** Temporary sessions leave nothing behind, a pin neither. */
  isTemporary(accountId: string, session: SessionRef): boolean;
}

export function createSessionPinOperations(options: SessionPinOperationsOptions) {
  const pins = new SessionPinCoordinator(options);
  const sessionPinResult = <T>(work: () => Promise<T>) => catalogResult('session_pin_catalog_unavailable', work);
  return {
    listPinnedSessions: ({ accountId }) => sessionPinResult(() => pins.list(accountId)),

    setSessionPinned: ({ session, pinned }, { accountId }) =>
      options.isTemporary(accountId, session)
        ? invalidRequestResult()
        : sessionPinResult(() => pins.setPinned(accountId, session, pinned)),
  } satisfies GuardedOperations<LocalCliChatChannels>;
}
