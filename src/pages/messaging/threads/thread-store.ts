/*
 * Keeps what the page shows of the open thread: its detail, its replies, and whether loading or
 * catching up has failed. The open place and the replies belong to the channel store's
 * conversations and are only derived here, while the detail is fetched separately. Each opening,
 * closing or end of an account renews `openings`, and work begun before then finds its ticket out
 * of date and writes nothing more. The hub's news reaches the detail through the `handle…`
 * methods.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { ApiError } from '#pages/auth/api-error.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useChannelStore } from '../channels/channel-store.ts';
import type { HubNews } from '../connection/hub-news.ts';
import type { Place } from '../conversations.ts';
import { isNotice } from '../message-list.ts';
import {
  mergeThreadSummary,
  withRecall,
  type ChannelMessage,
  type ThreadDetail,
  type ThreadSummary,
} from '../records.ts';
import type { OutgoingMessage } from '../writing/draft.ts';
import { ThreadErrorCodes, threadApi } from './thread-api.ts';

/** The one thread that is open beside its channel. */
export const useThreadStore = defineStore('thread', () => {
  const channels = useChannelStore();
  const thread = computed(() => channels.conversations.thread.value);
  const conversation = computed(() => thread.value?.conversation);
  const activeThreadId = computed(() => thread.value?.place.threadRootId ?? null);
  const replies = computed(() => conversation.value?.messages.value ?? []);

  const detail = shallowRef<ThreadDetail | null>(null);
  const detailError = shallowRef<{ readonly code: string | null; readonly retryable: false } | null>(null);
  const loading = ref(false);
  // Also set from outside: the realtime session writes it after each catch-up of the channels, so
  // it is returned as a writable ref.
  const compensationFailed = ref(false);
  const openings = new Scope();

  // Renewing comes first in every change of thread: it outdates the tickets of openings and
  // retries still under way.
  function reset(): void {
    openings.renew();
    detail.value = detailError.value = null;
    loading.value = compensationFailed.value = false;
  }
  onAccountEnd(reset);

  function closeThread(): void {
    reset();
    channels.conversations.closeThread();
  }

  /** Fails never: why it could not be opened stands in `detailError`. */
  async function open(place: Place & { readonly threadRootId: string }): Promise<void> {
    reset();
    // Taken after `reset`, which renews the scope; a ticket from before it would be outdated at
    // once.
    const own = openings.ticket();
    loading.value = true;
    try {
      const opened = channels.conversations.openThread(place);
      // The detail and the conversation load side by side, and the thread counts as opened when
      // both are there. If either fails, the opening fails.
      const [found] = await Promise.all([threadApi.get(place.threadRootId), opened]);
      if (!own.isCurrent) return;
      // The caller names the channel, so a thread id that belongs to another channel is refused
      // here instead of being shown beside the wrong one.
      if (found.channelId === place.channelId) detail.value = found;
      else fail(ThreadErrorCodes.ChannelMismatch);
    } catch (error) {
      // Only an `ApiError` brings a code; for other errors it is `null`, which
      // `threadErrorMessageKey` turns into the generic text.
      if (own.isCurrent) fail(error instanceof ApiError ? error.code : null);
    } finally {
      // After `fail` the ticket is outdated and this is skipped, but `reset` has set `loading` to
      // false by then.
      if (own.isCurrent) loading.value = false;
    }
  }

  function fail(code: string | null): void {
    // Must come before the error is set, since closing clears `detailError` as well.
    closeThread();
    detailError.value = { code, retryable: false };
  }

  async function retryCompensation(): Promise<void> {
    const own = openings.ticket();
    compensationFailed.value = false;
    const isCaughtUp = await conversation.value?.catchUp().then(
      () => true,
      () => false,
    );
    // Without an open conversation the result is `undefined`, which is no failure; hence the
    // comparison with `false`. A thread opened during the wait keeps its own state.
    if (own.isCurrent) compensationFailed.value = isCaughtUp === false;
  }

  return {
    ThreadErrorCodes,
    activeThreadId,
    isOpen: computed(() => activeThreadId.value !== null),
    detail: computed(() => detail.value),
    detailError: computed(() => detailError.value),
    detailLoading: computed(() => loading.value),
    repliesLoading: computed(() => loading.value),
    compensationFailed,
    replies,
    /** An outage may have hidden news of the thread that its replies tell. */
    replyCount: computed(() => {
      // Notices stand among the replies but are none. With a summary of 3 and five entries loaded,
      // one of them a notice, the count is 4; with a summary of 10 it stays 10, as older replies
      // may not be loaded.
      const notices = replies.value.filter(isNotice).length;
      return Math.max(detail.value?.summary.replyCount ?? 0, replies.value.length - notices);
    }),
    hasMoreOlder: computed(() => conversation.value?.hasOlder.value ?? false),
    loadingOlder: computed(() => conversation.value?.loadingOlder.value ?? false),

    /** Of a message or of the one that it answers. */
    openThread: ({ id, threadRootId, channelId }: ChannelMessage) =>
      open({ channelId, threadRootId: threadRootId ?? id }),
    openThreadById: (threadRootId: string, channelId: string) => open({ channelId, threadRootId }),
    closeThread,
    // Does nothing while no thread is open.
    loadOlderReplies: async (): Promise<void> => conversation.value?.loadOlder(),

    async sendReply(message: OutgoingMessage): Promise<ChannelMessage> {
      // Throws instead of returning quietly, so that the writer learns that the reply was not
      // sent.
      if (!thread.value) throw new Error('No active thread');
      return channels.conversations.post(thread.value.place, message);
    },

    // Adds a notice to the open conversation without asking the service. The content is a text key
    // with its parameters as JSON, not finished text.
    insertLocalSystemMessage(key: string, params?: Readonly<Record<string, unknown>>): void {
      if (!thread.value) return;
      thread.value.conversation.addNotice({
        ...thread.value.place,
        senderType: 'system',
        senderId: '',
        content: JSON.stringify({ key, params }),
        creationTime: new Date().toISOString(),
      });
    },

    handleThreadSummary(summary: ThreadSummary): void {
      // The channel store gets each summary, whichever thread is open; the detail below changes
      // only for its own thread.
      channels.applyThreadSummary(summary);
      if (detail.value && summary.threadId === detail.value.threadId)
        detail.value = { ...detail.value, summary: mergeThreadSummary(detail.value.summary, summary) };
    },

    handleMessageRecalled({ messageId }: HubNews['MessageRecalled']): void {
      if (detail.value) detail.value = withRecall(detail.value, messageId);
    },

    handleThreadAccessRevoked(channelId: string): void {
      // Losing another channel leaves the open thread alone and shows no warning.
      if (thread.value?.place.channelId !== channelId) return;
      closeThread();
      uiToast.warn(translate('thread.accessRevoked'));
    },

    retryCompensation,
  };
});
