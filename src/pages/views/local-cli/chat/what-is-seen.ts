/** Tells the host what the user sees, so that it neither announces it nor keeps it marked as unread. */
import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import { delay } from '#app-shared/base/clock.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useTranslation } from '#pages/messages/locale.ts';

const PAUSES_MS = [100, 200];

export function useWhatIsSeen(): void {
  const chat = useLocalCliChatStore();
  const auth = useAuthStore();
  const { locale } = useTranslation();
  const isWindowActive = useWindowActivity();

  /** The session whose conversation is on screen, also while it is read anew or before its agent has stored it. */
  const displayed = computed(() => {
    const isDrawn = chat.activeHistoryState.history !== undefined || chat.activeTimelineTurns.length > 0;
    return isDrawn ? chat.activeSessionKey : undefined;
  });

  const report = (routeVisible: boolean): void =>
    void chat.reportPresentationState({
      routeVisible,
      contentReady: routeVisible && displayed.value !== undefined,
      locale: locale.value,
      ...(routeVisible && displayed.value && { displayedSession: chat.activeSession }),
    });
  // A host that has begun the sign-in anew knows nothing of it.
  watch([displayed, locale, () => auth.localCliAuthenticationGeneration], () => report(true), { immediate: true });
  onScopeDispose(() => report(false));

  /** Changes with every result that comes in unseen. */
  const unreadInView = computed(() => {
    const isUnread = displayed.value !== undefined && chat.unreadSessionKeys.has(displayed.value);
    return isUnread && isWindowActive.value ? `${displayed.value}:${chat.unreadRevision}` : undefined;
  });
  watch(unreadInView, (unread) => unread && void markRead(unread), { immediate: true });

  async function markRead(unread: string): Promise<void> {
    for (const pause of [...PAUSES_MS, undefined]) {
      const answer = await chat.markSessionReadThroughHost(chat.activeSession!);
      if (answer.ok || !answer.error.retryable || pause === undefined) return;
      await delay(pause);
      if (unreadInView.value !== unread) return;
    }
  }
}

/** Whether the user may be looking at the window. */
function useWindowActivity() {
  const isActive = shallowRef(false);
  const update = (): void => void (isActive.value = document.visibilityState === 'visible' && document.hasFocus());
  const listening = new AbortController();
  window.addEventListener('focus', update, listening);
  window.addEventListener('blur', update, listening);
  document.addEventListener('visibilitychange', update, listening);
  onScopeDispose(() => listening.abort());
  update();
  return isActive;
}
