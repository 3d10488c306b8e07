/** The sessions that the user has pinned. */
import { invalidRequestResult } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { Chat } from '../contract/chat.ts';
import { catalogResult } from '../ipc/catalog-result.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import { SessionPinCoordinator, type SessionPinCoordinatorOptions } from './session-pin-coordinator.ts';
import { createSessionPinStore } from './session-pin-store.ts';

export interface SessionPinOperationsOptions extends SessionPinCoordinatorOptions {
  /** Temporary sessions leave nothing behind, a pin neither. */
  isTemporary(accountId: string, session: SessionRef): boolean;
}

/**
 * The caller leaves out two options that startSessionPins fills in itself: the store, made under
 * the user data folder, and isTemporary, which is answered by temporarySessions.
 */
export interface SessionPinsOptions extends Omit<SessionPinOperationsOptions, 'store' | 'isTemporary'> {
  temporarySessions: Pick<SessionPinOperationsOptions, 'isTemporary'>;
}

export function startSessionPins(
  { desktop, serve }: Chat,
  { temporarySessions, ...options }: SessionPinsOptions,
): void {
  const store = createSessionPinStore(desktop.folders.userData);
  // The call goes through the temporarySessions object, so its method keeps the right `this`.
  // Handing on the bare method would lose it.
  const isTemporary: SessionPinOperationsOptions['isTemporary'] = (...of) => temporarySessions.isTemporary(...of);
  serve(createSessionPinOperations({ ...options, store, isTemporary }));
}

export function createSessionPinOperations(options: SessionPinOperationsOptions) {
  const pins = new SessionPinCoordinator(options);
  const sessionPinResult = <T>(work: () => Promise<T>) => catalogResult('session_pin_catalog_unavailable', work);
  return {
    listPinnedSessions: ({ accountId }) => sessionPinResult(() => pins.list(accountId)),

    // Temporary sessions are turned away before the coordinator is asked, for unpinning as well as
    // pinning, so the pin store is not touched for them. The accountId is taken from the request
    // in the second argument, not from the payload that names the session.
    setSessionPinned: ({ session, pinned }, { accountId }) =>
      options.isTemporary(accountId, session)
        ? invalidRequestResult()
        : sessionPinResult(() => pins.setPinned(accountId, session, pinned)),
  } satisfies GuardedOperations<LocalCliChatChannels>;
}
