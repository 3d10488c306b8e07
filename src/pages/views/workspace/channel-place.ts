/*
 * Keeps the address and the channel and thread stores in step, in both directions. A change of
 * sign-in or channel starts a visit, which opens the channel, lets a pending first message go out
 * and then opens the thread. Changes in the stores come back as navigation, which the same
 * watchers pick up again. The visits share one scope of tickets, so a visit that has been
 * overtaken stops at its next check after a wait.
 */
import { computed, shallowRef, watch } from 'vue';
import { useRoute, useRouter } from 'vue-router';
import { OutdatedError, Scope, type Ticket } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { isChannelUnavailableError } from '#pages/messaging/channels/channel-api.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { onNewsMissed } from '#pages/messaging/connection/missed-news.ts';
import { threadErrorMessageKey } from '#pages/messaging/threads/thread-api.ts';
import { useThreadStore } from '#pages/messaging/threads/thread-store.ts';
import { usePendingFirstMessageDelivery } from './first-message-delivery.ts';
import { useGuideArrival } from './guide-arrival.ts';

/** Opens the channel and the thread that the address names, and follows where the stores lead. */
export function useChannelPlace(...[getComposer]: Parameters<typeof usePendingFirstMessageDelivery>) {
  const { t } = useTranslation();
  const route = useRoute();
  const router = useRouter();
  const auth = useAuthStore();
  const channels = useChannelStore();
  const thread = useThreadStore();

  const channelId = computed(() => parameter('channelId'));
  const threadId = computed(() => parameter('threadId'));
  /** Why the channel that the address names cannot be shown. */
  const problem = shallowRef<'unavailable' | 'failed' | null>(null);
  const listReady = shallowRef(false);
  const visits = new Scope();
  const arrival = useGuideArrival();
  const { showPendingFirstMessage, resumePendingFirstMessageDelivery } = usePendingFirstMessageDelivery(getComposer);

  // A missing, repeated or empty parameter becomes null, so the code below has one case for "not
  // named".
  function parameter(name: string): string | null {
    const value = route.params[name];
    return typeof value === 'string' && value !== '' ? value : null;
  }

  // Replaces by default, so that being led on by a store leaves no entry in the history. A failed
  // navigation is swallowed, since the callers do not wait for it.
  const showChannel = (id: string | null, navigate: 'push' | 'replace' = 'replace') =>
    router[navigate](id ? { name: 'channel', params: { channelId: id } } : { name: 'channels' }).catch(() => {});

  // ---- What the address names ----

  watch([() => auth.isAuthenticated, () => auth.canBootstrapAuthenticatedData, channelId], () => void visit(), {
    immediate: true,
  });
  // A new channel is left to the visit, which ends with its thread. Here the ticket is taken
  // without renewing, so a visit under way stays current.
  watch([channelId, threadId], ([channel], [former]) => {
    if (channel === former) void showThread(visits.ticket());
  });

  async function visit(): Promise<void> {
    const own = visits.renew();
    problem.value = null;
    // Without a sign-in there is no list to wait for. Once true, it stays true through later
    // visits.
    listReady.value ||= !auth.isAuthenticated;
    if (!auth.isAuthenticated) return void router.replace('/workspace/guide').catch(() => {});
    if (!auth.canBootstrapAuthenticatedData) return;
    // Started before the branch, so a channel named in the address opens without waiting for the
    // list.
    const list = loadList();
    if (channelId.value) return enter(channelId.value, own);
    await list;
    const next = (channels.currentChannel ?? channels.channels[0])?.id;
    if (own.isCurrent && next) void showChannel(next);
  }

  async function enter(id: string, own: Ticket): Promise<void> {
    // Read once before the opening, so that both halves of the arrival go by the same answer.
    const isArriving = arrival.isArriving.value;
    if (isArriving) arrival.prepare();
    else arrival.end();
    await open(id, own);
    if (isArriving && own.isCurrent) {
      showPendingFirstMessage(id);
      await arrival.play();
    }
    // After a problem the pending message keeps its record, and a later visit can deliver it.
    if (own.isCurrent && !problem.value) await resumePendingFirstMessageDelivery(id);
    await showThread(own);
  }

  async function loadList(): Promise<void> {
    if (channels.channels.length === 0) await channels.fetchChannels();
    listReady.value = true;
  }

  // Does not throw when the channel cannot be opened: the outcome stands in the problem, which the
  // following steps read.
  async function open(id: string, own: Ticket): Promise<void> {
    try {
      await channels.openChannel(id);
    } catch (error) {
      if (!own.isCurrent || error instanceof OutdatedError) return;
      problem.value = isChannelUnavailableError(error) ? 'unavailable' : 'failed';
      if (problem.value === 'unavailable') channels.evictChannelCache(id);
    }
  }

  async function showThread(own: Ticket): Promise<void> {
    // Both are noted before the wait, because the address may name another thread by the time this
    // one has loaded.
    const [id, place] = [threadId.value, channelId.value];
    if (!own.isCurrent || !auth.canBootstrapAuthenticatedData) return;
    if (!id || !place || problem.value === 'unavailable') return thread.closeThread();
    // Until the detail has loaded, the thread counts as belonging to this channel, so it is not
    // opened twice.
    const isOpen = thread.activeThreadId === id && (thread.detail?.channelId ?? place) === place;
    if (isOpen && !thread.detailError) return;
    await thread.openThreadById(id, place);
    if (!own.isCurrent || threadId.value !== id || !thread.detailError) return;
    uiToast.error(t(threadErrorMessageKey(thread.detailError.code)));
    thread.closeThread();
    void showChannel(null);
  }

  onNewsMissed(() => (problem.value === 'failed' || !channelId.value) && visit());

  // ---- Where the stores lead ----

  /** The channel of the address has left the list, and the store goes on with another. */
  watch(
    () => channels.currentChannelId,
    (current) => {
      // With c1 in the address and gone from the list, a current c2 leads to c2. A current null
      // leads on only when the list is empty; otherwise the next channel is awaited.
      const isGone = !channels.channels.some(({ id }) => id === channelId.value);
      const hasNext = current !== null || channels.channels.length === 0;
      if (channelId.value && current !== channelId.value && isGone && hasNext) void showChannel(current);
    },
  );

  /** It came back, or went during an outage: then nobody has told the page to go on. */
  watch([channelId, () => channels.channels.some(({ id }) => id === channelId.value)], ([id, isThere], [formerId]) => {
    // A new address is the visit's own matter. For the same one, a listed channel that is not
    // open, or an open one no longer listed, is visited again.
    if (id !== formerId) return;
    const isOpen = !problem.value && channels.currentChannelId === channelId.value;
    if (isThere !== isOpen) void visit();
  });

  /** Archived, or closed to the user. */
  watch(
    () => thread.activeThreadId,
    (active, former) => {
      // A thread that failed to load is handled where it was opened. If the address already names
      // another thread, nothing moves.
      if (!active && former && former === threadId.value && !thread.detailError) void showChannel(channelId.value);
    },
  );

  // Changes just the address; the watcher then closes the thread in the store. Pushing lets the
  // back button return to the thread.
  function closeThread(): void {
    if (threadId.value) void showChannel(channelId.value, 'push');
  }

  function openThread(id: string): void {
    if (channelId.value)
      void router.push({ name: 'channel-thread', params: { channelId: channelId.value, threadId: id } });
  }

  return { channelId, threadId, listReady, problem, arrival, retry: visit, openThread, closeThread };
}
