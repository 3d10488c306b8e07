/*
 * Holds the notices of the signed-in account for the screens: it reads them from the service,
 * takes in live news from the hub and sends off what the user does with them. The notices live in
 * an object made per account, and the computed values look through it, so a switch of account
 * replaces them together. Readings go through one wrapper that falls back on the plain list when
 * the main way fails. Work that outlasts its account is recognised by comparing the object it
 * began with to the present one.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowReactive } from 'vue';
import { compareTexts } from '#app-shared/base/text.ts';
import { isOutage, storeErrorOf } from '#pages/client/service-answers.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { persist, persistently } from '#pages/kit/recovery.ts';
import { compareTimes } from '#pages/messaging/service-time.ts';
import type { Notice, NoticeChange } from '../records.ts';
import {
  forgetCursor,
  normalizeChange,
  noticePorts,
  notificationHub,
  notificationsApi,
  storedCursor,
} from './notice-api.ts';
import { createNotices } from './notices.ts';

const mostVisible = 20;
/**
 * A type that starts with this stays out of the acknowledgement queue, even if the notice requires
 * acknowledgement.
 */
const refundNotices = 'subscription_refund_';

export const timeOf = ({ publishedAt, creationTime }: Pick<Notice, 'publishedAt' | 'creationTime'>): string =>
  publishedAt ?? creationTime;

/**
 * Sorts a copy, newest first, and then cuts it: of 25 notices the five oldest drop out. Equal
 * times are settled by id in descending order, so the result does not depend on the order of the
 * input.
 */
export const newestNotices = (notices: readonly Notice[]): Notice[] =>
  notices
    .toSorted((one, other) => compareTimes(timeOf(other), timeOf(one)) || compareTexts(other.id, one.id))
    .slice(0, mostVisible);

/** What the online service has to tell the user. Actions fail when the service does. */
export const useNotificationStore = defineStore('notification', () => {
  const bellFilter = ref<'all' | 'unread'>('all');
  /** Reads what nobody tells again, and asks until the service answers. */
  const catchUp = accountState((account) =>
    persistently(
      () => recover(),
      () => account.isCurrent,
    ),
  );
  // Starts from the cursor in storage. The own `readSnapshot` replaces the one of the ports so
  // that a snapshot follows the bell filter, and missed news leads to `catchUp`, which repeats
  // until the service answers.
  const notices = accountState((account) =>
    createNotices({ ...noticePorts, readSnapshot, onMissed: () => void catchUp.value() }, account, storedCursor()),
  );
  const items = computed(() => notices.value.items.value);
  const loading = ref(false);
  const error = ref<string | null>(null);
  const dismissing = ref(false);

  /** The unread ones may be older than the newest. */
  async function readSnapshot(): ReturnType<typeof noticePorts.readSnapshot> {
    const wantsUnread = bellFilter.value === 'unread';
    // If either request fails, the whole snapshot fails, so half an answer is not taken for a full
    // one.
    const [snapshot, unread] = await Promise.all([
      notificationsApi.getRecoverySnapshot(),
      wantsUnread ? notificationsApi.getList({ unreadOnly: true }) : [],
    ]);
    // For a notice in both answers the snapshot's form stays: with a and b in the snapshot and b
    // and c unread, just c is added.
    const others = unread.filter(({ id }) => snapshot.items.every((item) => item.id !== id));
    return { ...snapshot, items: [...snapshot.items, ...others] };
  }

  async function readList() {
    const [list, unreadCount] = await Promise.all([notificationsApi.getList(), notificationsApi.getUnreadCount()]);
    return { items: list, unreadCount };
  }

  /** Answers whether that was all: the list alone does not lead on to later news. */
  async function read(reading: (own: typeof notices.value) => Promise<void>): Promise<boolean> {
    // Kept for the whole reading, so that an answer after a switch of account can be told from one
    // for the present account.
    const own = notices.value;
    loading.value = true;
    error.value = null;
    try {
      // If the reading fails but the list can be read, the answer is false after an outage, which
      // makes a persisting caller try again, and true after any other failure. If the list fails
      // too, the catch below takes over.
      return await reading(own).then(
        () => true,
        (failure) => own.readList(readList).then(() => !isOutage(failure)),
      );
    } catch (failure) {
      // The failure belongs to an account that is gone, so the present one gets neither the error
      // nor a rejection.
      if (own !== notices.value) return false;
      error.value = storeErrorOf(failure).message;
      throw failure;
    } finally {
      if (own === notices.value) loading.value = false;
    }
  }
  const refresh = (): Promise<boolean> => read((own) => own.refresh());
  const recover = (): Promise<boolean> => read((own) => own.catchUp());
  // Drops just the rejection; `error` still holds the failure for the screens.
  const recoverQuietly = (): void => void recover().catch(() => {});

  /** For the time of the sign-in. Never fails: the service is tried until it answers. */
  async function start(): Promise<void> {
    const account = accountTicket();
    const isWanted = (): boolean => account.isCurrent;
    // Not awaited, so the notices can be read while the hub is still trying to connect.
    void persist(refresh, isWanted);
    await persist(() => notificationHub.start().then(() => true), isWanted);
    // The account may have ended while the hub was starting; then no handler may be added for it.
    if (!isWanted()) return;
    // The handlers look up `notices.value` at each event, so news goes to the notices that are
    // held at that moment.
    notificationHub.on('OnNotificationCreated', (notice: Notice) => notices.value.receiveNew(notice));
    notificationHub.on('OnNotificationChanged', (change: NoticeChange) =>
      notices.value.receiveChange(normalizeChange(change)),
    );
    notificationHub.onReconnected(() => void catchUp.value());
    // Comes after the handlers are in place: what was written between the first reading and now is
    // fetched here.
    void catchUp.value();
  }

  const recoverWhenSeen = (): void => {
    if (notificationHub.current() && !document.hidden) recoverQuietly();
  };
  window.addEventListener('online', recoverWhenSeen);
  document.addEventListener('visibilitychange', recoverWhenSeen);

  onAccountEnd(() => {
    bellFilter.value = 'all';
    loading.value = dismissing.value = false;
    error.value = null;
    // The cursor counts for the account that ends and must not become the starting point of the
    // next.
    forgetCursor();
  });

  const isShown = ({ readAt }: Notice): boolean => bellFilter.value === 'all' || !readAt;
  // Filters before cutting, so unread notices appear even behind twenty newer ones that are read.
  const visibleItems = computed(() => newestNotices(items.value.filter(isShown)));

  /** What the user has read counts as read already, unless the service cannot be told. */
  const beingRead = shallowReactive(new Set<string>());

  async function markRead(id: string): Promise<void> {
    beingRead.add(id);
    try {
      await notices.value.change(id, () => notificationsApi.markRead(id));
    } finally {
      // Also runs after a failure, so the notice stops counting as read when the service could not
      // be told.
      beingRead.delete(id);
    }
  }

  /** The count may lag behind what is seen. */
  async function markVisibleRead(): Promise<void> {
    // A count above 0 takes one request for all. At 0, unread notices still in view are marked one
    // by one.
    if (notices.value.unreadCount.value > 0) return notices.value.readAll(notificationsApi.markAllRead);
    await Promise.all(visibleItems.value.filter(({ readAt }) => !readAt).map(({ id }) => markRead(id)));
  }

  async function dismissMany(ids: readonly string[]): Promise<void> {
    const own = notices.value;
    // The set drops repeated ids: a, a, b becomes a and b, while a, a leaves one id and takes the
    // single request. An empty list sends nothing.
    const [id, ...others] = new Set(ids);
    if (id === undefined) return;
    dismissing.value = true;
    const request = () =>
      others.length > 0 ? notificationsApi.dismissMany([id, ...others]) : notificationsApi.dismiss(id);
    try {
      await own.dismiss([id, ...others], request);
    } finally {
      // After a switch the flag has been reset already and belongs to the next account.
      if (own === notices.value) dismissing.value = false;
    }
  }

  return {
    items,
    visibleItems,
    unreadCount: computed(() => notices.value.unreadCount.value),
    bellFilter,
    loading,
    error,
    dismissing,
    /** Those that the user has to confirm, the oldest first. */
    acknowledgementQueue: computed(() =>
      items.value
        .filter(
          ({ requiresAcknowledgement, type, acknowledgedAt }) =>
            requiresAcknowledgement && !type.startsWith(refundNotices) && acknowledgedAt === null,
        )
        .toSorted((one, other) => compareTimes(one.creationTime, other.creationTime) || compareTexts(one.id, other.id)),
    ),
    /** Just written, and not shown on the desktop yet. */
    createdPresentations: computed(() => notices.value.presentations.value),
    takePresentation: (id: string) => notices.value.takePresentation(id),

    start,
    refresh,
    recover,
    loadBellFilter(filter: 'all' | 'unread'): Promise<unknown> {
      // Set before the reading starts, because `readSnapshot` looks at it to decide whether to ask
      // for the unread ones. The visible items change at once, before any answer.
      bellFilter.value = filter;
      return refresh();
    },
    markRead,
    isBeingRead: (id: string) => beingRead.has(id),
    markVisibleRead,
    acknowledge: (id: string) => notices.value.change(id, () => notificationsApi.acknowledge(id)),
    dismiss: (id: string) => dismissMany([id]),
    dismissMany,
  };
});
