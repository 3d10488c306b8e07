import { onScopeDispose } from 'vue';
import { useChannelStore } from './channel-store.ts';

/** For the page that shows the current channel: while it can be seen, what arrives there counts as read. */
export function useChannelReader(): void {
  const store = useChannelStore();
  const page = new AbortController();
  const look = (): void => void (store.pageSeen = !document.hidden);
  document.addEventListener('visibilitychange', look, page);
  look();
  onScopeDispose(() => {
    page.abort();
    store.pageSeen = false;
  });
}
