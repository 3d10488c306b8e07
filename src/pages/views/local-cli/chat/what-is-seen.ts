/** Tells the host what the user sees, so that it neither announces it nor keeps it marked as unread. */
import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import { delay } from '#app-shared/base/clock.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useTranslation } from '#pages/messages/locale.ts';

const PAUSES_MS = [100, 200];

export function useWhatIsSeen(): void {
  const chat = useLocalCliChatStore();
  const { locale } = useTranslation();
  const isWindowActive = useWindowActivity();

  /** The session whose conversation is on screen, and not only on its way there. */
  const displayed = computed(() => (chat.activeHistoryState.status === 'ready' ? chat.activeSessionKey : undefined));

  const report = (routeVisible: boolean): void =>
    void chat.reportPresentationState({
      routeVisible,
      contentReady: routeVisible && displayed.value !== undefined,
      locale: locale.value,
      ...(routeVisible && displayed.value && { displayedSession: chat.activeSession }),
    });
  watch([displayed, locale], () => report(true), { immediate: true });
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
