/** What a press in the sidebar does: the deed itself, the way to the page that shows it, and a word when it fails. */
import { useRouter } from 'vue-router';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/codecs.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { recentSessions, reportFailure, useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { useLoginDialogStore } from '#pages/stores/account/login-dialog.ts';
import type { SidebarProjectGroup, SidebarSessionRow } from './rows.ts';
import { useLocalCliWorkspaceSidebar } from './workspace-sidebar.ts';

const CHAT = '/local-cli-chat';

type Place = 'skills' | 'plugins';
const pathOf = (place: Place): string => `/local-cli-${place}`;

export function useSidebarActions() {
  const chat = useLocalCliChatStore();
  const auth = useAuthStore();
  const login = useLoginDialogStore();
  const sidebar = useLocalCliWorkspaceSidebar();
  const router = useRouter();

  /** Shown at once; the host's answer only matters when it is a refusal. */
  async function open(choice: Promise<ResultEnvelope<unknown>>): Promise<void> {
    await Promise.all([router.push(CHAT), choice.then(reportFailure)]);
  }

  async function startNewChat(options?: Parameters<typeof chat.startNewChat>[0]): Promise<void> {
    const opened = auth.isAuthenticated ? open(chat.startNewChat(options)) : router.push(CHAT);
    void chat.selectSessionGroup(recentSessions, { load: false });
    sidebar.focusComposer();
    await opened;
  }

  async function deleteSession({ session, title, temporaryState, thinking }: SidebarSessionRow): Promise<void> {
    if (!session) return;
    const isTemporary = temporaryState !== undefined;
    const agreed = await uiConfirm({
      ...(isTemporary
        ? {
            title: translate('localCliWorkspace.endTemporaryTitle'),
            message: translate(`localCliWorkspace.endTemporary${thinking ? 'Running' : ''}Message`),
            confirmText: translate('localCliWorkspace.endTemporaryConfirm'),
          }
        : {
            title: translate('localCliWorkspace.deleteSessionTitle'),
            message: title,
            confirmText: translate('localCliWorkspace.deleteSessionConfirm'),
          }),
      cancelText: translate('localCliWorkspace.cancel'),
      confirmTone: 'danger',
      compact: true,
    });
    if (!agreed) return;
    sidebar.leaveRow();
    if (!isTemporary) return void reportFailure(await chat.deleteSession(session));
    const ended = await chat.endTemporarySession(session);
    if (reportFailure(ended) && ended.ok && ended.data.status === 'cleanup_failed') {
      uiToast.error(translate('localCliWorkspace.endTemporaryFailed'));
    }
  }

  async function copySessionId({ session }: SidebarSessionRow): Promise<void> {
    try {
      await navigator.clipboard.writeText(session!.nativeSessionId);
    } catch {
      uiToast.error(translate('localCliChat.errors.clipboard_write_failed'));
    }
  }

  return {
    startNewChat: () => startNewChat(),
    startIncognitoChat: () => startNewChat({ persistenceMode: 'ephemeral' }),
    async startNewChatInProject({ selector, workingDirectory }: SidebarProjectGroup): Promise<void> {
      await Promise.all([startNewChat({ workingDirectory }), chat.selectSessionGroup(selector)]);
    },
    /** The dialog belongs to the composer of the chat page. */
    addProject: () => (auth.isAuthenticated ? router.push({ path: CHAT, query: { newProject: '1' } }) : login.open()),
    canNavigate: (place: Place) => router.resolve(pathOf(place)).matched.length > 0,
    navigate: (place: Place) => (auth.isAuthenticated ? router.push(pathOf(place)) : login.open(pathOf(place))),
    /** Whoever walks through the list by keyboard keeps his place in it. */
    async openSession({ session, operationId }: SidebarSessionRow, { byPointer = false } = {}): Promise<void> {
      const opened = open(session ? chat.selectSession({ session }) : chat.openPendingChat(operationId!));
      if (byPointer || !session) sidebar.focusComposer();
      await opened;
    },
    deleteSession,
    copySessionId,
  };
}
