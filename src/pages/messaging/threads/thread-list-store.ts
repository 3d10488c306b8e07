/*
 * Holds the latest threads of one workspace, sorted by their last activity. A whole read comes
 * through `fetchThreadList`; between reads, summaries, recalls and removals change the same list
 * through `list.value.apply`. Summaries are merged rather than replaced, because an answer and the
 * hub's news can overtake each other. Work that awaits something remembers the list it began with
 * and leaves a later account's list alone.
 */
import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { answerForAccount, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import type { HubNews } from '../connection/hub-news.ts';
import { mergeThreadSummary, withRecall, type ThreadDetail, type ThreadSummary } from '../records.ts';
import { compareTimes } from '../service-time.ts';
import { createSyncedList, type SyncedList } from '../synced-list.ts';
import { threadApi } from './thread-api.ts';

const pageSize = 50;

/** The threads of the workspace in which somebody has written last. */
export const useThreadListStore = defineStore('threadList', () => {
  // Not reactive: the list's reader takes it at the time of a read, so it must be set before
  // `refresh` is called.
  let workspaceId: string | undefined;
  const list = accountState(createThreadList);
  const items = computed(() => list.value.entries.value);
  const loading = ref(false);
  function createThreadList(): SyncedList<ThreadDetail> {
    const own: SyncedList<ThreadDetail> = createSyncedList(async () => {
      const { items: answer } = await answerForAccount(threadApi.list(workspaceId, pageSize));
      // The answer decides which threads are listed; the summaries already held are merged into
      // it, so that news which came during the read is not lost. With A and B held and A and C
      // answered, A keeps its newer summary, C is added and B goes.
      return own.entries.value.reduce((threads, { summary }) => withSummary(threads, summary), inOrder(answer));
    });
    return own;
  }

  const lookups = new SingleFlight<string, void>();
  onAccountEnd(() => {
    workspaceId = undefined;
    loading.value = false;
    lookups.clear();
  });

  /** Without a workspace the last one is asked for. */
  async function fetchThreadList(ofWorkspace = workspaceId): Promise<void> {
    const own = list.value;
    workspaceId = ofWorkspace;
    loading.value = true;
    try {
      await own.refresh();
    } finally {
      // If the account has changed meanwhile, `list.value` is another list, and `loading` belongs
      // to its own read.
      if (own === list.value) loading.value = false;
    }
  }

  // A thread already listed takes over the summary alone, so including it twice makes no second
  // entry.
  const include = (thread: ThreadDetail): void =>
    list.value.apply((threads) =>
      threads.some(({ threadId }) => threadId === thread.threadId)
        ? withSummary(threads, thread.summary)
        : inOrder([...threads, thread]),
    );
  const exclude = (isGone: (thread: ThreadDetail) => boolean): void =>
    list.value.apply((threads) => threads.filter((thread) => !isGone(thread)));

  async function upsertFromSummary(summary: ThreadSummary): Promise<void> {
    const { threadId } = summary;
    if (!threadId) return;
    if (!items.value.some((thread) => thread.threadId === threadId)) {
      // Keyed by thread, for several summaries of an unlisted thread may come in quick succession.
      // If the lookup fails, the summary is dropped without an error, and a later one tries again.
      const lookup = lookups.run(threadId, async () => include(await answerForAccount(threadApi.get(threadId))));
      const isFound = await lookup.then(
        () => true,
        () => false,
      );
      if (!isFound) return;
    }
    // Needed after a lookup too: the thread just fetched may be older than the summary that led to
    // it.
    list.value.apply((threads) => withSummary(threads, summary));
  }

  async function archiveThread(threadId: string): Promise<void> {
    const thread = items.value.find((each) => each.threadId === threadId);
    // What is not listed is not archived either: no request goes out.
    if (!thread) return;
    // Leaves the list before the service has agreed. If it refuses, the entry kept in `thread` is
    // put back, provided the list is still the same, and the caller gets the error.
    exclude((each) => each.threadId === threadId);
    const own = list.value;
    try {
      await threadApi.archive(threadId);
    } catch (error) {
      if (own === list.value) include(thread);
      throw error;
    }
  }

  return {
    items,
    loading,
    fetchThreadList,
    upsertFromSummary,
    removeByChannelId: (channelId: string) => exclude((thread) => thread.channelId === channelId),
    handleMessageRecalled: ({ messageId }: HubNews['MessageRecalled']) =>
      list.value.apply((threads) => threads.map((thread) => withRecall(thread, messageId))),
    archiveThread,
  };
});

/**
 * A summary of an unlisted thread changes nothing. Sorting follows each merge, since a new reply
 * may move its thread to the top.
 */
function withSummary(threads: readonly ThreadDetail[], summary: ThreadSummary): readonly ThreadDetail[] {
  const merged = threads.map((thread) =>
    thread.threadId === summary.threadId ? { ...thread, summary: mergeThreadSummary(thread.summary, summary) } : thread,
  );
  return inOrder(merged);
}

/**
 * A thread without replies counts from the time of its root message.
 */
const lastActivity = ({ summary, rootMessage }: ThreadDetail): string =>
  summary.lastReplyAt ?? rootMessage.creationTime;

/**
 * The arguments are swapped to put the latest first. Equal times fall back to the id, so the order
 * does not depend on how the threads came in.
 */
const inOrder = (threads: readonly ThreadDetail[]): readonly ThreadDetail[] =>
  threads.toSorted((a, b) => compareTimes(lastActivity(b), lastActivity(a)) || (a.threadId < b.threadId ? -1 : 1));
