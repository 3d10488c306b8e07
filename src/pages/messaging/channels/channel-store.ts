/*
 * Brings the user's actions, the answers of the service and the news of the hub together in one
 * state of channels. The list, the conversations and the members belong to one account and are
 * replaced with it, so work that waits either checks the account or compares the object it began
 * with. Messages go into the conversations, and those outside threads also become the last message
 * of their list entry. What counts as read depends on the current channel and on `pageSeen`, which
 * the page that shows the channel has to set.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowReactive, watch } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { isRefusal } from '#pages/client/service-answers.ts';
import { answerForAccount, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { pauseInWriting } from '#pages/kit/controls/writing.ts';
import { persist } from '#pages/kit/recovery.ts';
import type { GroupRecoveredNews, HubNews, MessageReadNews } from '../connection/hub-news.ts';
import { createConversations } from '../conversations.ts';
import { messageService } from '../message-service.ts';
import type { Channel, ChannelMessage, ThreadDetail, ThreadSummary } from '../records.ts';
import { isLater } from '../service-time.ts';
import { createSyncedList } from '../synced-list.ts';
import { readTraceIds, traceIdsForReceivedMessage } from '../trace-ids.ts';
import { createTraceReporter } from '../trace-reporter.ts';
import type { Enclosures } from '../writing/draft.ts';
import { keepDrafts } from '../writing/kept-drafts.ts';
import { useUploadStore } from '../writing/upload-store.ts';
import { channelApi, ofChannel } from './channel-api.ts';
import { createChannelMembers } from './channel-members.ts';
import { inOrder } from './channel-order.ts';
import { createReadMarks } from './read-marks.ts';

/**
 * Without a `clientRequestId` each call to `sendMessage` makes a new one. Whoever wants to know
 * the message again by it passes his own.
 */
export type SendOptions = Pick<Enclosures, 'metadata'> & { readonly clientRequestId?: string };

/** The channels of the account, their members and messages, and what is being written in them. */
export const useChannelStore = defineStore('channel', () => {
  const traces = createTraceReporter();
  onAccountEnd(traces.endAccount);

  const conversations = accountState((account) =>
    createConversations(
      {
        ...messageService,
        // Replaces the plain post, so that whatever is sent through a conversation also moves its
        // channel in the list.
        async post(place, message) {
          const sentAt = traces.captureTimestamp();
          const answer = await messageService.post(place, message);
          // Stands before all that uses the answer, because the account may have ended during the
          // request and the list would then be another's.
          account.check();
          traces.reportMessageSent(answer.id, readTraceIds(answer.metadata).traceId, sentAt);
          showAsLast(answer);
          return answer;
        },
      },
      account,
      (message) => useUploadStore().dropSent(message),
    ),
  );
  keepDrafts(conversations);

  // ---- The list ----

  const list = accountState(() => createSyncedList(readChannels));
  // The first value is the list of the present account, the second its entries. Reading both makes
  // this follow a change of account too.
  const channels = computed(() => list.value.entries.value);
  const loading = ref(false);
  const channelWith = (channelId: string): Channel | undefined => channels.value.find(({ id }) => id === channelId);

  /** The service leaves out what the user has hidden. As long as he looks at such a channel it is there. */
  async function readChannels(): Promise<readonly Channel[]> {
    const answer = await answerForAccount(channelApi.list());
    const shownId = currentChannelId.value ?? '';
    // The second request is made only when the current channel is in our list and missing from the
    // answer. Without a current channel the empty id matches none.
    if (!channelWith(shownId) || answer.some(({ id }) => id === shownId)) return answer;
    const shownOne = await answerForAccount(channelApi.get(shownId)).catch(async (error: unknown) => {
      // A failure that is no refusal fails the whole reading, so an outage does not look like a
      // channel that is gone.
      if (!isRefusal(error)) throw error;
      // It is gone. Whoever writes there keeps his field until he pauses: the next one would get the rest of his words.
      await pauseInWriting();
    });
    // After a refusal there is no channel to add, and the answer keeps the order of the service.
    return shownOne ? inOrder([shownOne, ...answer]) : answer;
  }

  async function fetchChannels(): Promise<void> {
    // Compared again after the wait: when the account has changed, the failure is not logged and
    // the loading state of the next account is left alone.
    const own = list.value;
    loading.value = true;
    try {
      await own.refresh();
    } catch (error) {
      if (own === list.value) console.error('[channel] fetchChannels failed:', error);
    } finally {
      if (own === list.value) loading.value = false;
    }
  }

  const refreshChannelsSilently = (): Promise<void> => list.value.refresh().catch(() => {});

  /** An answer may have left before the newest message was told. */
  function upsertLocalChannel(channel: Channel): void {
    // With a known message of 12:00:02 and an answer that has 12:00:01, the name and the rest come
    // from the answer, the last message and the count from the entry. They go together, since a
    // count fits only the message it was made with. A channel that is not in the list is added.
    list.value.apply((entries) => {
      const known = entries.find(({ id }) => id === channel.id);
      const isOlder = isLater(known?.lastMessage?.creationTime, channel.lastMessage?.creationTime);
      const news = isOlder && { lastMessage: known?.lastMessage, unreadCount: known?.unreadCount };
      return inOrder([{ ...channel, ...news }, ...entries.filter((entry) => entry !== known)]);
    });
  }

  // Leaves the order as it is and does nothing for an unknown id. A change that moves the channel
  // needs sorting afterwards, as in `setPinned`.
  function updateLocalChannel(channelId: string, changes: Partial<Channel>): void {
    list.value.apply((entries) => entries.map((entry) => (entry.id === channelId ? { ...entry, ...changes } : entry)));
  }

  function setPinned(channelId: string, pinnedAt: string | null): void {
    updateLocalChannel(channelId, { isPinned: pinnedAt !== null, pinnedAt });
    list.value.apply(inOrder);
  }

  /** What is written there stays: the channel may come back. */
  function forgetChannel(channelId: string): void {
    list.value.apply((entries) => entries.filter(({ id }) => id !== channelId));
    conversations.value.dropChannel(channelId);
    members.value.drop(channelId);
  }

  /** The page goes on with the next one. */
  function removeLocalChannel(channelId: string): void {
    forgetChannel(channelId);
    // The channel has already left the list here, so the first entry is another one. An empty list
    // gives null.
    if (currentChannelId.value === channelId) setCurrentChannel(channels.value[0]?.id ?? null);
  }

  // For answers that may bring a channel the list does not have yet.
  async function takeIn(answer: Promise<Channel>): Promise<Channel> {
    const channel = await answerForAccount(answer);
    upsertLocalChannel(channel);
    return channel;
  }

  const startDm = (): Promise<Channel> => takeIn(channelApi.startDm());
  const getOrCreateAgentDm = (agentId: string, workspaceId: string): Promise<Channel> =>
    takeIn(channelApi.getOrCreateAgentDm(agentId, workspaceId).then(({ channel }) => channel));
  const fetchChannelById = (channelId: string): Promise<Channel> =>
    takeIn(ofChannel(channelId, channelApi.get(channelId)));

  async function updateChannel(channelId: string, changes: Parameters<typeof channelApi.update>[1]): Promise<Channel> {
    const channel = await answerForAccount(channelApi.update(channelId, changes));
    // Merged into the entry that is there; unlike `takeIn` this adds no channel.
    updateLocalChannel(channelId, channel);
    return channel;
  }

  /** Shown at once, and taken back when the service refuses. */
  async function changePinned(channelId: string, pinnedAt: string | null, request: Promise<unknown>): Promise<void> {
    // Read before the entry is changed. Null means that it was not pinned, and restores just that.
    const former = channelWith(channelId)?.pinnedAt ?? null;
    setPinned(channelId, pinnedAt);
    try {
      await answerForAccount(request);
    } catch (error) {
      setPinned(channelId, former);
      // Thrown on after the entry is restored, so that the caller can tell the user.
      throw error;
    }
  }
  const pinChannel = (channelId: string): Promise<void> =>
    changePinned(channelId, new Date().toISOString(), channelApi.pin(channelId));
  const unpinChannel = (channelId: string): Promise<void> => changePinned(channelId, null, channelApi.unpin(channelId));

  async function deleteChannel(channelId: string): Promise<void> {
    // Not shown in advance, unlike a pin: a refusal leaves the channel and its messages untouched.
    await answerForAccount(channelApi.delete(channelId));
    removeLocalChannel(channelId);
  }

  // Several messages from the same unknown channel may arrive before its lookup is answered; they
  // share one request.
  const lookups = new SingleFlight<string, unknown>();
  onAccountEnd(() => lookups.clear());

  /** For a channel that somebody has written in. */
  async function ensureChannelInList(channelId: string): Promise<void> {
    if (channelWith(channelId)) return;
    await lookups.run(channelId, () => fetchChannelById(channelId)).catch(() => {});
  }

  // ---- The current channel ----

  const currentChannelId = ref<string | null>(null);
  onAccountEnd(() => void (currentChannelId.value = null));
  // Null also when an id is set whose channel is not in the list, or not yet.
  const currentChannel = computed(() => channelWith(currentChannelId.value ?? '') ?? null);
  const shown = computed(() => conversations.value.shownChannel.value);
  const currentMessages = computed(() => shown.value?.messages.value ?? []);

  // Both are set together, because the messages come from the conversations and the name from the
  // list; otherwise they could belong to different channels.
  function setCurrentChannel(channelId: string | null): void {
    currentChannelId.value = channelId;
    conversations.value.showChannel(channelId);
  }

  // ---- Messages ----

  const loadingChannels = shallowReactive(new Set<string>());

  /** Joins the channel and reads its newest page, and its members beside. */
  async function fetchMessages(channelId: string): Promise<void> {
    // The conversations of the account that asked. After a change of account the set of loading
    // channels is no longer this call's to clear.
    const own = conversations.value;
    loadingChannels.add(channelId);
    // A refusal counts as done, because asking again would not help; another failure gives false.
    // The second function tells whether the members are still wanted: for the same account, with
    // the channel still open.
    void persist(
      () => fetchMembers(channelId).then(() => true, isRefusal),
      () => own === conversations.value && currentChannelId.value === channelId,
    );
    try {
      await ofChannel(channelId, own.loadChannel(channelId));
      // Messages and members arrive in either order. Each side counts when it is there, and the
      // later one finds both.
      countReaders(channelId);
    } finally {
      if (own === conversations.value) loadingChannels.delete(channelId);
    }
  }

  /** Everything that a page needs to show the channel. */
  async function openChannel(channelId: string): Promise<void> {
    // Comes first, because the reading of the members goes by the current channel. The two
    // requests then run side by side, and a failure of either is the caller's.
    setCurrentChannel(channelId);
    await Promise.all([fetchChannelById(channelId), fetchMessages(channelId)]);
  }

  const loadOlderMessages = async (channelId: string): Promise<void> =>
    conversations.value.channels.get(channelId)?.loadOlder();

  const sendMessage = (
    channelId: string,
    content: string,
    attachmentIds?: readonly string[],
    mentionedUserIds?: readonly string[],
    { clientRequestId = crypto.randomUUID(), metadata }: SendOptions = {},
  ): Promise<ChannelMessage> =>
    conversations.value.post(
      { channelId },
      { content, attachmentIds, mentionedUserIds, clientRequestId, ...(metadata && { metadata }) },
    );

  /** A line of the page's own, from the catalog. */
  function insertLocalSystemMessage(key: string, params?: Readonly<Record<string, unknown>>): void {
    // The content holds the key and its parameters, not a finished text. Without a current channel
    // there is no conversation and nothing is added.
    const channelId = currentChannelId.value ?? '';
    shown.value?.addNotice({
      channelId,
      senderType: 'system',
      senderId: '',
      content: JSON.stringify({ key, params }),
      creationTime: new Date().toISOString(),
    });
  }

  function showAsLast({ channelId, threadRootId, ...message }: ChannelMessage): void {
    // A reply in a thread does not move its channel in the list.
    if (threadRootId) return;
    // The list entry gets these fields alone, without attachments or metadata.
    const { id, content, senderType, senderId, senderName, creationTime } = message;
    const lastMessage = { id, content, senderType, senderId, senderName, creationTime };
    // A message that arrives late does not replace a newer one: after 12:00:05, one of 12:00:04
    // changes nothing. With equal times the new one is taken.
    const isNews = (entry: Channel): boolean =>
      entry.id === channelId && !isLater(entry.lastMessage?.creationTime, creationTime);
    list.value.apply((entries) => inOrder(entries.map((entry) => (isNews(entry) ? { ...entry, lastMessage } : entry))));
  }

  function handleReceiveMessage(message: ChannelMessage): void {
    const traceIds = traceIdsForReceivedMessage(message);
    if (traceIds) {
      traces.reportMessageReceived(traceIds);
      void traces.reportMessageRendered(traceIds);
    }
    // Done for replies in threads too, which go no further than this.
    conversations.value.receive(message);
    if (message.threadRootId) return;
    const { channelId, seq } = message;
    showAsLast(message);
    // A channel that is seen needs no new count, only a report of how far it was read. For one
    // that is not seen the list is read again below, or the channel looked up if it is unknown.
    if (marks.isSeen(channelId)) marks.schedule(channelId, seq);
    if (!channelWith(channelId)) void ensureChannelInList(channelId);
    // Only the service knows how many are unread.
    else if (!marks.isSeen(channelId)) void refreshChannelsSilently();
  }

  function handleMessageRecalled(news: HubNews['MessageRecalled']): void {
    conversations.value.receiveRecall(news);
    const { lastMessage } = channelWith(news.channelId) ?? {};
    // Only the text goes. The time stays, so the channel keeps its place in the list.
    if (lastMessage?.id === news.messageId)
      updateLocalChannel(news.channelId, { lastMessage: { ...lastMessage, content: undefined } });
  }

  const applyThreadSummary = (summary: ThreadSummary): void => conversations.value.receiveThreadSummary(summary);

  // ---- What has been read ----

  const marks = createReadMarks({
    currentChannelId,
    async markRead(channelId, seq) {
      // The count is touched only after the service has taken the mark.
      await answerForAccount(channelApi.markRead(channelId, seq));
      noteRead(channelId);
    },
  });

  /** What is on the screen may be counted as unread only later. Each answer about the channel is looked at. */
  watch(
    () => {
      // An empty conversation may simply not be loaded, so the user has seen nothing of it yet.
      const isRead = currentMessages.value.length > 0 && marks.isSeen(currentChannelId.value ?? '');
      // Gives the entry itself, not its id: each change replaces the entry, so a new count for the
      // same channel sets the watcher off again.
      return isRead ? currentChannel.value : null;
    },
    (channel) => channel && void markChannelRead(channel.id),
  );

  async function markChannelRead(channelId: string): Promise<void> {
    // This also ends the circle: setting the count to zero replaces the entry and wakes the
    // watcher, which then stops here without a request.
    if (!channelWith(channelId)?.unreadCount) return;
    const answer = answerForAccount(channelApi.markAllRead(channelId));
    await answer.then(() => noteRead(channelId)).catch(() => {});
  }

  /** Who has left the channel meanwhile may have missed what came after. */
  function noteRead(channelId: string): void {
    // If the user goes from a to b before the answer, a may have new messages. The service is
    // asked for its count instead of writing zero.
    if (marks.isSeen(channelId)) updateLocalChannel(channelId, { unreadCount: 0 });
    else void refreshChannelsSilently();
  }

  function countReaders(channelId: string, isConcerned: (message: ChannelMessage) => boolean = () => true): void {
    const conversation = conversations.value.channels.get(channelId);
    const readers = members.value.of(channelId);
    // Counted anew from the members each time, not added up, so news told twice cannot count a
    // reader twice.
    for (const message of conversation?.messages.value.filter(isConcerned) ?? []) {
      const { id, seq, senderId } = message;
      // The sender is left out. With bob at 1, ann's message 1 has one reader and her message 2
      // none, however far she has read herself.
      const readCount = readers.filter(({ memberId, lastReadSeq }) => memberId !== senderId && lastReadSeq >= seq);
      conversation!.learn({ id, readCount: readCount.length });
    }
  }

  function handleMessageRead(news: MessageReadNews): void {
    const before = members.value.noteRead(news);
    // Only messages between the old and the new mark can gain this reader: from 1 to 3 these are 2
    // and 3. Late news with a lower number concerns none.
    countReaders(news.channelId, ({ seq }) => seq > before && seq <= news.lastReadSeq);
    // On another device.
    const isOwn = news.memberId === useAuthStore().userId;
    // The news says how far, not how many are left, so the list is asked, unless nothing was
    // unread.
    if (isOwn && channelWith(news.channelId)?.unreadCount) void refreshChannelsSilently();
  }

  // ---- Members ----

  const members = accountState(createChannelMembers);

  async function fetchMembers(channelId: string): Promise<void> {
    // Must be finished before the count, which would otherwise use the former members or none.
    await members.value.refresh(channelId);
    countReaders(channelId);
  }

  // ---- After an outage ----

  /** Answers what could not be read. */
  async function catchUp(afterLongGap: boolean) {
    const own = conversations.value;
    traces.flush();
    // The order matters, since the first two results are taken by place. The members are read for
    // each open conversation, and their failures do not make the outcome incomplete.
    const [outcome, isListRead] = await Promise.all([
      own.catchUp({ afterLongGap }),
      list.value.refresh().then(() => true, isRefusal),
      ...Array.from(own.channels.keys(), (channelId) => fetchMembers(channelId).catch(() => {})),
    ]);
    // A refused list counts as read; a failure such as a 503 makes the outcome incomplete even if
    // all messages were caught up.
    return { ...outcome, isIncomplete: outcome.isIncomplete || !isListRead };
  }

  // These two belong to the store and not to an account, so they are cleared by hand.
  onAccountEnd(() => {
    loading.value = false;
    loadingChannels.clear();
  });

  return {
    conversations,
    // Looks the conversations up at each call, so a page that holds on to this function gets the
    // drafts of the present account.
    draftAt: (...place: Parameters<typeof conversations.value.draftAt>) => conversations.value.draftAt(...place),

    channels,
    /** A renamed group is called by its new name everywhere. */
    nameOf: ({ channelId, channelName }: Pick<ThreadDetail, 'channelId' | 'channelName'>): string =>
      channelWith(channelId)?.name ?? channelName,
    /** Whether the service has answered the list yet. */
    listLoaded: computed(() => list.value.isLoaded.value),
    loading,
    fetchChannels,
    refreshChannelsSilently,
    startDm,
    getOrCreateAgentDm,
    updateChannel,
    upsertLocalChannel,
    updateLocalChannel,
    removeLocalChannel,
    pinChannel,
    unpinChannel,
    deleteChannel,
    ensureChannelInList,
    fetchChannelById,
    evictChannelCache: forgetChannel,

    currentChannelId: computed(() => currentChannelId.value),
    currentChannel,
    setCurrentChannel,
    openChannel,
    pageSeen: marks.pageSeen,

    currentMessages,
    currentHasMoreOlder: computed(() => shown.value?.hasOlder.value ?? false),
    currentLoadingOlder: computed(() => shown.value?.loadingOlder.value ?? false),
    messagesLoading: computed(() => loadingChannels.has(currentChannelId.value ?? '')),
    fetchMessages,
    loadOlderMessages,
    sendMessage,
    insertLocalSystemMessage,
    handleReceiveMessage,
    handleMessageRecalled,
    applyThreadSummary,
    markChannelRead,
    handleMessageRead,

    members: computed(() => members.value.all.value),
    currentMembers: computed(() => members.value.of(currentChannelId.value ?? '')),
    currentMembersReady: computed(() => members.value.all.value.has(currentChannelId.value ?? '')),
    fetchMembers,
    // Wrapped for the same reason as `draftAt`: the members object changes with the account.
    addMember: (...input: Parameters<typeof members.value.add>) => members.value.add(...input),
    removeMember: (...input: Parameters<typeof members.value.remove>) => members.value.remove(...input),
    handleMemberJoined: (news: HubNews['MemberJoined']) => members.value.noteJoined(news),
    handleMemberLeft(news: HubNews['MemberLeft']): void {
      members.value.noteLeft(news);
      // The type is compared as well, so an agent leaving never closes the channel for the user.
      // When he has left himself, the page goes on with the next channel.
      if (news.memberType === 'human' && news.memberId === useAuthStore().userId) removeLocalChannel(news.channelId);
    },
    handleAgentStatusChanged: (news: HubNews['AgentStatusChanged']) => members.value.noteAgentStatus(news),

    handleChannelPinned: ({ channelId, pinnedAt }: HubNews['ChannelPinned']) => setPinned(channelId, pinnedAt),
    handleChannelUnpinned: ({ channelId }: HubNews['ChannelUnpinned']) => setPinned(channelId, null),
    handleChannelHidden: ({ channelId }: HubNews['ChannelHidden']) => removeLocalChannel(channelId),
    handleGroupDeleted(channelId: string): void {
      forgetChannel(channelId);
      // Unlike a hidden channel, a deleted group leaves the page with no channel and not with the
      // next one.
      if (currentChannelId.value === channelId) setCurrentChannel(null);
    },
    handleGroupRecovered({ groupId, channel }: GroupRecoveredNews): void {
      // News without the channel, or with another id, is passed over. A missing status counts as
      // active.
      const isUsable = channel?.id === groupId && (channel.status ?? 'active') === 'active';
      if (isUsable) upsertLocalChannel(channel);
    },

    catchUp,
    startAuthenticatedTraceReporting: traces.startAuthenticatedNetwork,
  };
});

/**
 * Stands outside the function, so that all who call it share one state and it lasts from page to
 * page.
 */
const channelListVisible = ref(true);

/** Whether the column with the channels is shown, on every page that has one. */
export const useChannelSidebar = () => ({
  channelListVisible,
  showChannelList: () => void (channelListVisible.value = true),
  hideChannelList: () => void (channelListVisible.value = false),
});
