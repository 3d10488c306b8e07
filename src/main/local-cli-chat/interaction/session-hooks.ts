import type { PersistenceMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ExecutionSelection } from '#shared-types/local-cli-chat/snapshots.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { CurrentAccount, RendererAuthorization } from '../authentication/index.ts';
import type { SessionIndex, SessionOwnershipStore, TemporarySessionRegistry } from '../history/index.ts';
import type { AcceptedDraftSelection } from './drafts/draft-operations.ts';
import type { ResolvedSession } from './live-sessions.ts';

export interface StoredSelections {
  recordCommittedSelection(
    authorization: RendererAuthorization,
    session: SessionRef,
    selection: ExecutionSelection,
  ): Promise<void>;
}

export interface SessionHooksOptions {
  account: CurrentAccount;
  index: Pick<SessionIndex, 'reload' | 'projectAcceptedSession'>;
  ownership: Pick<SessionOwnershipStore, 'upsert'>;
  temporarySessions: Pick<TemporarySessionRegistry, 'acceptDraft'>;
  selections: StoredSelections;
  snapshotOf: (session: SessionRef) => Parameters<TemporarySessionRegistry['acceptDraft']>[0]['snapshot'];
  publishIndex: (indexRevision: string) => void;
}

/** What the host remembers when a session becomes real. Of temporary ones it remembers nothing. */
export function createSessionHooks(options: SessionHooksOptions) {
  const { account, index, ownership, temporarySessions, selections, snapshotOf, publishIndex } = options;

  const rememberSelection = async (session: SessionRef, selection: ExecutionSelection): Promise<void> => {
    const authorization = account.context();
    if (!authorization) throw new Error('authentication_required');
    await selections.recordCommittedSelection(authorization, session, selection);
  };

  return {
    async onNativeSessionResolved({ operation, persistenceMode, ...owned }: ResolvedSession): Promise<void> {
      const accountId = account.requiredId();
      if (persistenceMode === 'ephemeral') return;
      // A new session is the account's when the agent has taken its first message.
      if (operation === 'start') return reportDiagnosticCode('session_resolved');
      await ownership.upsert(accountId, owned);
      // The list is for the eye: no message waits until the stores of both agents have been read.
      index.reload().then(publishIndex, () => {});
    },

    async onDraftAcceptedSelection(accepted: AcceptedDraftSelection): Promise<void> {
      const { draftId, session, selection, workingDirectory, projectRoot, title, persistenceMode } = accepted;
      const accountId = account.requiredId();
      const listed = { session, title, workingDirectory };
      if (persistenceMode === 'ephemeral') {
        temporarySessions.acceptDraft({ draftId, ...listed, snapshot: snapshotOf(session) });
        const temporary = { ...listed, persistenceMode, temporaryState: 'active' } as const;
        publishIndex(await index.projectAcceptedSession(accountId, temporary));
        return;
      }
      const owned = { session, workingDirectory, ...(projectRoot !== undefined && { projectRoot }) };
      // It has begun, whatever can be written down, and may be over before that: what no list knows counts as deleted.
      await Promise.all([
        index.projectAcceptedSession(accountId, listed).then(publishIndex),
        ownership.upsert(accountId, owned),
      ]);
      await rememberSelection(session, selection);
    },

    async onExecutionSelectionCommitted(choice: {
      session: SessionRef;
      selection: ExecutionSelection;
      persistenceMode: PersistenceMode;
    }): Promise<void> {
      if (choice.persistenceMode === 'persistent') await rememberSelection(choice.session, choice.selection);
    },

    onPersistenceDiagnostic: () => reportDiagnosticCode('selection_persistence_failed'),
  };
}
