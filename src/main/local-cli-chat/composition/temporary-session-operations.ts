/*
 * Handles what a page or a paired browser does with new chats: making a draft, discarding a
 * temporary one, submitting a message and ending a temporary session. The `temporarySessions`
 * store is the shared memory of which account owns what; a draft enters it on creation, and the
 * other operations consult it. An ending can start in two ways, by request or by a timer after the
 * submitting page has gone, and both take the same path through `endOnce`. That path marks the
 * session as ending, shows it so, stops its runtime, revokes its resources and only then records
 * the end.
 */
import {
  authenticationRequiredResult,
  errorResult,
  invalidRequestResult,
  succeeded,
} from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { endTemporarySessionResultCodec } from '#shared-types/local-cli-chat/results.ts';
import type { Infer } from '#shared-types/codec.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { Chat } from '../contract/chat.ts';
import { type History, SingleFlightOperations } from '../history/index.ts';
import type { DefaultDraftWorkingDirectory } from '../interaction/drafts/default-draft-working-directory.ts';
import type { Interaction } from '../interaction/index.ts';
import { type GuardedOperations, ownerOf } from '../ipc/guarded-surface.ts';
import type { LocalResourceRegistry } from '../resources/index.ts';

type EndTemporarySessionResult = Infer<typeof endTemporarySessionResultCodec>;

/** Until then a page that has loaded anew has opened the chat that was under way. */
const NEXT_PAGE_MS = 30_000;

export interface TemporarySessionOperationsOptions extends Pick<Interaction, 'interaction' | 'permissions'> {
  history: Pick<History, 'index' | 'temporarySessions'>;
  resources: Pick<LocalResourceRegistry, 'revokeDraft' | 'revokeSession'>;
  draftDirectories: Pick<DefaultDraftWorkingDirectory, 'clear'>;
}

/** New chats and what is special about those that leave nothing behind. */
export function createTemporarySessionOperations(
  { account, desktop, publishIndex }: Chat,
  options: TemporarySessionOperationsOptions,
) {
  const { interaction, permissions, resources, draftDirectories } = options;
  const { index, temporarySessions } = options.history;
  // The request from a page and the timer may want the same session ended; both run through here
  // under the account and the session.
  const endings = new SingleFlightOperations<EndTemporarySessionResult>();

  const end = async (accountId: string, session: SessionRef): Promise<EndTemporarySessionResult> => {
    // A session that has ended already answers success again, so asking twice does no harm. An
    // unknown one is an invalid request, and any other outcome goes on to the real work.
    const beginning = temporarySessions.beginEnding(accountId, session);
    if (beginning === 'ended') return succeeded({ status: 'ended' });
    if (beginning === 'missing') return invalidRequestResult();
    // Read before `completeEnding`, because the working directory is needed after it. Without a
    // history nothing is published or cleared, but the runtime is still stopped.
    const history = temporarySessions.getHistory(accountId, session);
    if (history) {
      const { title, workingDirectory } = history;
      const ending = {
        session,
        title,
        workingDirectory,
        persistenceMode: 'ephemeral',
        temporaryState: 'ending',
      } as const;
      publishIndex(await index.projectAcceptedSession(accountId, ending));
    }
    // Resources are revoked only after the runtime says that it has ended. A false answer and a
    // failure of either step both come out as false, so the two cases below are enough.
    const isClean = await interaction.execution
      .endTemporaryRuntime(session)
      .then((hasEnded) => hasEnded && resources.revokeSession(session))
      .catch(() => false);
    if (!isClean) {
      // The reply is a success whose status is `cleanup_failed`, so a caller has to look at the
      // status as well. The working directory and the projection stay as they are.
      temporarySessions.failEnding(accountId, session);
      return succeeded({ status: 'cleanup_failed', error: cleanupFailed().error });
    }
    temporarySessions.completeEnding(accountId, session);
    index.forgetAcceptedSessionProjection(accountId, session);
    if (history) await draftDirectories.clear(history.workingDirectory);
    // The list is for the eye: nobody stays in an ended chat until the stores of both agents have been read.
    index.reload().then(publishIndex, () => {});
    return succeeded({ status: 'ended' });
  };
  const endOnce = (accountId: string, session: SessionRef) =>
    endings.run(accountId, session, () => end(accountId, session));

  /** Its page is gone, and the next one may have looked for it before it was there: then nothing leads to it. */
  const endUnlessOpened = (accountId: string, session: SessionRef): void => {
    // No active session, or a snapshot that failed, counts as not opened. `unref` keeps a waiting
    // timer from holding the process open.
    setTimeout(() => {
      const snapshot = interaction.getSnapshot();
      const shown = snapshot.ok && snapshot.data.activeSession;
      if (!shown || !isSameSession(shown, session)) void endOnce(accountId, session);
    }, NEXT_PAGE_MS).unref();
  };

  return {
    /** The page's chats begin with the mode that the account has chosen; a paired browser's keep their own. */
    async createDraftSession(input, { accountId, authEpoch, remoteOwner }) {
      const { defaultPermissionMode } = await permissions.read(accountId);
      const request = remoteOwner ? input : { ...input, permissionMode: defaultPermissionMode };
      const created = await interaction.drafts.createDraftSession(request, input.workingDirectory, accountId);
      // The account may have changed during the two waits above, so the epoch is compared before
      // the draft is remembered under it.
      if (account.context()?.authEpoch !== authEpoch) return authenticationRequiredResult();
      if (created.ok) temporarySessions.rememberDraft(accountId, authEpoch, created.data);
      return created;
    },

    async discardTemporaryDraft({ draftId }, { accountId }) {
      const isTemporary = interaction.drafts.get(draftId)?.persistenceMode === 'ephemeral';
      // An unknown draft has no persistence mode and is refused just like a lasting one or one of
      // another account.
      if (!isTemporary || !temporarySessions.ownsDraft(accountId, draftId)) return invalidRequestResult();
      // Resources go first and the ownership record last: when revoking fails, the draft is still
      // there and still owned, so discarding it can be asked for again.
      if (!(await resources.revokeDraft(draftId))) return cleanupFailed();
      if (!interaction.drafts.discardTemporaryDraft(draftId)) return invalidRequestResult();
      temporarySessions.discardDraft(accountId, draftId);
      return succeeded(undefined);
    },

    async submitMessage(input, request) {
      const { accountId, authEpoch, lease, remoteOwner } = request;
      // Noted before the wait, since the comparison afterwards tells whether the window shows
      // another page or is gone.
      const page = desktop.mainWindow.current?.page;
      const reply = await temporarySessions.submitMessage(accountId, authEpoch, input, () =>
        interaction.submitMessage(input, ownerOf(request), lease),
      );
      const session = reply.ok && reply.data.session;
      const isLeft = !remoteOwner && desktop.mainWindow.current?.page !== page;
      if (session && isLeft && temporarySessions.isTemporary(accountId, session)) endUnlessOpened(accountId, session);
      return reply;
    },

    endTemporarySession: ({ session }, { accountId }) => endOnce(accountId, session),
  } satisfies GuardedOperations<LocalCliChatChannels>;
}

const cleanupFailed = () => errorResult('temporary_session_cleanup_failed', undefined, 'process', true);
