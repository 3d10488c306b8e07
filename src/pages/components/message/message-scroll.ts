import { nextTick, shallowRef, watch, type Ref } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { isNotice } from '#pages/messaging/message-list.ts';
import type { ChannelMessage } from '#pages/messaging/records.ts';

const nearTop = 80;
/** So far from the end the reader still follows. */
const nearEnd = 32;

interface MessageView {
  readonly scroller: Readonly<Ref<HTMLElement | null>>;
  /** Which conversation it shows: each begins at its end. */
  place(): string | undefined;
  latest(): ChannelMessage | undefined;
  /** Called when less than a view is left above. */
  drawOlder?(): void;
  /** Called at the top. */
  loadOlder(): void;
}

/**
 * For messages that are laid out from their end, so that whatever comes or grows above the view leaves it alone. At the
 * end it follows what is new; who reads elsewhere is left there until he writes himself.
 */
export function useMessageScroll({ scroller, place, latest, drawOlder, loadOlder }: MessageView) {
  const auth = useAuthStore();
  const following = shallowRef(true);

  function handleScroll(): void {
    if (!scroller.value) return;
    const { scrollTop, scrollHeight, clientHeight } = scroller.value;
    following.value = scrollTop > -nearEnd;
    const above = scrollHeight - clientHeight + scrollTop;
    if (above <= clientHeight) drawOlder?.();
    if (above <= nearTop) loadOlder();
  }

  function goToEnd(): void {
    following.value = true;
    if (scroller.value) scroller.value.scrollTop = 0;
  }

  const isOwn = (message: ChannelMessage): boolean =>
    isNotice(message) || (message.senderType === 'human' && message.senderId === auth.userId);

  watch([place, latest], ([at, message], [formerAt, former]) => {
    const isNews = message !== undefined && message.id !== former?.id;
    if (at !== formerAt || (isNews && (following.value || isOwn(message)))) void nextTick(goToEnd);
  });

  return { following, handleScroll, goToEnd };
}
