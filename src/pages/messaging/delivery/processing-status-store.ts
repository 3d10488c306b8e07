/*
 * Holds what agents do with messages at two levels: counts per message, fetched in batches by
 * channel, and details per agent, kept by `createProcessingStatus`. Status news from the hub
 * changes the details alone, and `getSummary` therefore counts from them wherever they are held.
 * Both kinds of read share `loading` and `failed`, which are keyed by message id. After an outage
 * `catchUp` reads again what was unfinished or had failed, and the end of the account empties
 * everything.
 */
import { defineStore } from 'pinia';
import { reactive, shallowReactive } from 'vue';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, answerForAccount, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import {
  createProcessingStatus,
  type ProcessingDetails,
  type ProcessingNews,
  type ProcessingState,
} from './processing-status.ts';

export interface ProcessingSummary {
  readonly totalRecipients: number;
  readonly readCount: number;
  readonly processedCount: number;
}

/** Each id stands in the address of the request. */
const batchSize = 50;
/**
 * The compiler checks that these are valid states, not that the list is complete. A state added to
 * `ProcessingState` has to be added here too, or news of it is warned about and taken as "unread".
 */
const states: ReadonlySet<ProcessingState> = new Set(['unread', 'queued', 'processing', 'failed', 'processed']);

/** What the agents do with each message: in short for all that are shown, agent by agent for those somebody looks at. */
export const useMessageProcessingStatusStore = defineStore('messageProcessingStatus', () => {
  const status = accountState(() =>
    createProcessingStatus((messageId) =>
      answerForAccount(
        apiClient.get<ProcessingDetails>(`/message/message-processing-status/${encodeURIComponent(messageId)}`),
      ),
    ),
  );
  // Goes through the refs at each call, so a computed value that uses it runs again when the
  // details change.
  const detailsOf = (messageId: string) => status.value.detailsByMessage.value.get(messageId);
  const summaries = shallowReactive(new Map<string, ProcessingSummary & { readonly channelId: string }>());
  const loading = reactive(new Set<string>());
  /** Messages with their channel, or none when only their details are missing. */
  const failed = reactive(new Map<string, string>());
  const clearAll = (): void => {
    for (const state of [summaries, loading, failed]) state.clear();
  };
  onAccountEnd(clearAll);

  // Splits the ids into runs of `batchSize`: 120 ids make three requests, for places 0 to 49, 50
  // to 99 and 100 to 119, and an empty list makes none. Failed requests do not reject. With
  // `initial` they give a toast and mark their messages as failed; without it they are only
  // logged, so a silent repeat does not disturb the user.
  async function fetchBatchSummaries(channelId: string, messageIds: readonly string[], initial = true): Promise<void> {
    const account = accountTicket();
    const batches = Array.from({ length: Math.ceil(messageIds.length / batchSize) }, (_, place) =>
      messageIds.slice(place * batchSize, (place + 1) * batchSize),
    );
    // One failed batch must not hide the others. The results keep the order of `batches`, which is
    // how the ids of a failed one are found below.
    const reads = await Promise.allSettled(batches.map((batch) => fetchBatch(channelId, batch)));
    const failure = reads.find((read) => read.status === 'rejected');
    // After a change of account, a failure of the former one must neither be shown nor mark
    // messages for the next.
    if (!failure || !account.isCurrent) return;
    const when = initial ? ' (initial)' : '';
    console.error(`[MessageProcessingStatus] Batch summary load failed${when}`, failure.reason);
    if (initial) uiToast.error(translate('message.readStatus.summaryLoadFailed'));
    reads.forEach((read, place) => {
      if (initial && read.status === 'rejected') for (const id of batches[place]!) failed.set(id, channelId);
    });
  }

  async function fetchBatch(channelId: string, messageIds: readonly string[]): Promise<void> {
    const query = messageIds.map((id) => `messageIds=${encodeURIComponent(id)}`).join('&');
    const path = `/message/message-processing-summaries/${encodeURIComponent(channelId)}?${query}`;
    for (const id of messageIds) loading.add(id);
    try {
      const answer = await answerForAccount(apiClient.get<Record<string, ProcessingSummary>>(path));
      for (const id of messageIds) {
        // An id that the answer leaves out loses its failure mark as well, and keeps the summary
        // it had.
        failed.delete(id);
        if (answer[id]) summaries.set(id, { ...answer[id], channelId });
      }
    } finally {
      for (const id of messageIds) loading.delete(id);
    }
  }

  // Does not reject when the read fails: callers learn of it through `hasError`.
  async function fetchDetails(messageId: string): Promise<void> {
    const account = accountTicket();
    loading.add(messageId);
    const isRead = await status.value.load(messageId).then(
      () => true,
      () => false,
    );
    // By now the marks may belong to the next account, so a late result leaves them alone.
    if (!account.isCurrent) return;
    loading.delete(messageId);
    // On failure, a channel noted by an earlier failed batch is kept, because `catchUp` needs it
    // to ask for the summary again.
    if (isRead) failed.delete(messageId);
    else failed.set(messageId, failed.get(messageId) ?? '');
  }

  async function handleMessageStatusChanged(news: ProcessingNews): Promise<void> {
    const isKnown = states.has(news.status);
    if (!isKnown) {
      const { status: unknown, messageId, agentId } = news;
      console.warn(`[MessageProcessingStatus] Invalid status "${unknown}" of message ${messageId}, agent ${agentId}`);
    }
    // An unknown status is stored as "unread", which counts neither as read nor as processed. When
    // the details have to be read first and that fails, this news is not stored.
    await status.value.receive(isKnown ? news : { ...news, status: 'unread' }).catch(() => {});
  }

  function getSummary(messageId: string): ProcessingSummary | null {
    const held = detailsOf(messageId);
    return held ? summaryOf(held) : (summaries.get(messageId) ?? null);
  }

  /** After an outage: work that was under way may have ended. */
  async function catchUp(): Promise<void> {
    // With 2 of 3 recipients processed a message is asked for again, with 3 of 3 it is not.
    // Messages with details are left out, since `getSummary` ignores their fetched counts and
    // `status.value.catchUp` looks after them.
    const unsettled = Array.from(summaries)
      .filter(([id, { processedCount, totalRecipients }]) => processedCount < totalRecipients && !detailsOf(id))
      .map(([id, { channelId }]) => [id, channelId] as const);
    const missing = Array.from(failed).filter(([, channelId]) => channelId !== '');
    // The address of a summary request names one channel, so the messages are grouped by it first.
    const byChannel = Map.groupBy([...unsettled, ...missing], ([, channelId]) => channelId);
    const reads = Array.from(byChannel, ([channelId, messages]) =>
      fetchBatchSummaries(
        channelId,
        messages.map(([id]) => id),
        false,
      ),
    );
    await Promise.all([status.value.catchUp(), ...reads]);
  }

  return {
    getSummary,
    getDetails: (messageId: string) => detailsOf(messageId) ?? null,
    isLoading: (messageId: string) => loading.has(messageId),
    hasError: (messageId: string) => failed.has(messageId),
    fetchBatchSummaries,
    fetchDetails,
    handleMessageStatusChanged,
    catchUp,
  };
});

/**
 * A failed agent counts as not having read. With 4 recipients and items "processed", "queued" and
 * "failed", the answer is 4 in total, 2 read and 1 processed.
 */
const summaryOf = ({ totalRecipients, items }: ProcessingDetails): ProcessingSummary => ({
  totalRecipients,
  readCount: items.filter(({ status }) => status !== 'unread' && status !== 'failed').length,
  processedCount: items.filter(({ status }) => status === 'processed').length,
});
