import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';

export interface PersistenceFailure {
  operation: string;
  session: SessionRef;
  error: unknown;
}

export type PersistenceGuard = (
  operation: string,
  session: SessionRef,
  action: () => Promise<void> | void,
) => Promise<void>;

/** What is only written down for later must not fail what has been done. */
export const persistenceGuard =
  (report: (failure: PersistenceFailure) => void): PersistenceGuard =>
  async (operation, session, action) => {
    try {
      await action();
    } catch (error) {
      report({ operation, session, error });
    }
  };
