/*
 * Ends a temporary chat and guards the ways out of it. The exit waits for a pending send, asks
 * first if a turn is running, ends whatever the chat store holds, and only then starts a new chat.
 * The guard for switching conversations uses the same dialog but ends nothing itself. The hint
 * about the exit is separate from both and is remembered for each user in page storage.
 */
import { computed, shallowRef } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { useLocalCliWorkspaceSidebar } from '#pages/components/agent/sidebar/workspace-sidebar.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import { until } from '#pages/kit/until.ts';
import { reportFailure, useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { translate, type MessageKey } from '#pages/messages/locale.ts';

/** The way out of an incognito chat: it ends and takes along what it has made. */
export function useIncognitoExit() {
  const chat = useLocalCliChatStore();
  const sidebar = useLocalCliWorkspaceSidebar();
  const exiting = shallowRef(false);

  async function exit(): Promise<void> {
    // A second call while the first still waits or asks is dropped; the finally block lifts this
    // lock on every path, also after a refusal.
    if (exiting.value) return;
    exiting.value = true;
    try {
      // Until the host has answered the first message, nobody knows what has to be ended.
      await until(() => !chat.sending);
      const mayStop = !isAtWork() || (await mayClear('localCliWorkspace.incognitoExitConfirmMessage'));
      if (!mayStop || !(await endConversation())) return;
      await chat.startNewChat();
      sidebar.focusComposer();
    } finally {
      exiting.value = false;
    }
  }

  async function endConversation(): Promise<boolean> {
    // Taken before the first await, so the session that is checked here is also the one that is
    // ended.
    const { activeSession, activeDraft, activeEditor } = chat;
    if (activeSession) {
      const answer = await chat.endTemporarySession(activeSession);
      if (!reportFailure(answer)) return false;
      // An answer that is not ok but passed reportFailure counts as ended. Any other status than
      // 'ended' keeps the user in the chat.
      if (!answer.ok || answer.data.status === 'ended') return true;
      uiToast.error(translate('localCliWorkspace.endTemporaryFailed'));
      return false;
    }
    if (activeDraft) return reportFailure(await chat.discardTemporaryDraft(activeDraft.draftId));
    // With neither a session nor a draft there is only the composer to empty.
    chat.updateText('');
    for (const { localId } of activeEditor.pendingFiles) chat.removeFile(localId);
    for (const { resourceId } of activeEditor.resources) chat.removeResource(resourceId);
    return true;
  }

  return { exiting, exit };
}

/** Whether another conversation may be shown: nothing leads back to an incognito chat. */
export function mayLeaveIncognito(): true | Promise<boolean> {
  const { activePersistenceMode, activeSession, activeConversationEnded } = useLocalCliChatStore();
  // A plain true lets the caller go on at once; a promise comes back only where the user has to be
  // asked.
  if (activePersistenceMode !== 'ephemeral' || !activeSession || activeConversationEnded) return true;
  return mayClear(`localCliWorkspace.${isAtWork() ? 'incognitoExitConfirmMessage' : 'incognitoClearNotice'}`);
}

function isAtWork(): boolean {
  const { activeRuntime, activeConversationEnded } = useLocalCliChatStore();
  return activeRuntime?.currentTurn?.status === 'running' && !activeConversationEnded;
}

const mayClear = (message: MessageKey): Promise<boolean> =>
  uiConfirm({
    title: translate('localCliWorkspace.incognitoExitConfirmTitle'),
    message: translate(message),
    confirmText: translate('localCliWorkspace.incognitoExitConfirmAction'),
    cancelText: translate('localCliWorkspace.incognitoExitCancelAction'),
    confirmTone: 'danger',
  });

/** Explains the way out before a chat begins, where it covers no message, until the user has said that he knows it. */
export function useExitHint() {
  const auth = useAuthStore();
  const chat = useLocalCliChatStore();
  const hasBegun = computed(() => chat.activeSession !== undefined || chat.activeSubmissions.length > 0);
  const key = computed(() => auth.userId && `varlune_local_cli_incognito_exit_hint_v1_${auth.userId}`);
  // Writing to storage triggers no recomputation, so this ref hides the hint at once. It holds the
  // key, not a flag: another user who signs in still gets the hint.
  const acknowledged = shallowRef<string>();
  const isShown = computed(
    () => !hasBegun.value && key.value !== null && key.value !== acknowledged.value && readStored(key.value) !== '1',
  );

  function acknowledge(): void {
    if (key.value === null) return;
    acknowledged.value = key.value;
    writeStored(key.value, '1');
  }

  return { isShown, acknowledge };
}
