/*
 * Wraps the service's notification endpoints in typed calls and supplies the ports through which
 * the notice feed reads and stores its place. Notices are checked on the way in: an unreadable one
 * is left out of a list, turned into a dismissal in a change, and makes the call fail where it is
 * the whole answer. The feed's cursor is kept in page storage as text and checked when read back.
 */
import { createHub } from '#pages/client/hub.ts';
import { apiClient } from '#pages/client/index.ts';
import type { FeedPage } from '#pages/kit/numbered-feed.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import type { Notice, NoticeChange, NoticeSnapshot } from '../records.ts';
import type { NoticePorts } from './notices.ts';

/** The account's notices and refunds. Agents and machines are told of by the messaging hub. */
export const notificationHub = createHub('/api/signalr-hubs/notification');

const pageSize = 20;

/** Fails for what no text can hold. */
export function validateNotificationArguments(values: unknown): Notice['arguments'] {
  if (values === null || typeof values !== 'object' || Array.isArray(values))
    throw new TypeError('Notification arguments must be an object');
  for (const [name, value] of Object.entries(values)) {
    const isPlain = value === null || typeof value === 'string' || typeof value === 'boolean';
    // Whole numbers within the safe range pass, as do text, booleans and null. 1.5, 2 ** 53,
    // undefined and nested objects are refused.
    if (!isPlain && !Number.isSafeInteger(value)) throw new TypeError(`Invalid notification argument: ${name}`);
  }
  return { ...(values as Notice['arguments']) };
}

/**
 * Missing or null arguments become an empty object, while those of a wrong kind throw.
 */
export const normalizeNotification = (notice: Notice): Notice => ({
  ...notice,
  arguments: validateNotificationArguments(notice.arguments ?? {}),
});

/** One odd notice does not hide the others. */
function readable(notices: readonly Notice[]): Notice[] {
  // With flatMap the callback can answer with a notice or, through the empty array, with none.
  return notices.flatMap((notice) => {
    try {
      return normalizeNotification(notice);
    } catch (error) {
      console.warn('A notification is left out:', error);
      return [];
    }
  });
}

/** Its number counts all the same. */
export function normalizeChange(change: NoticeChange): NoticeChange {
  const [notification] = readable([change.notification]);
  // Dropping the change would leave a hole in the numbered feed. As a dismissal it keeps its other
  // fields, the unread count among them, and its receiver needs no more of the notice than the id.
  return notification ? { ...change, notification } : { ...change, changeType: 'dismissed' };
}

/**
 * Encoding keeps an id with a slash or question mark within one segment of the path.
 */
const pathOf = (id: string): string => `/notifications/${encodeURIComponent(id)}`;

export const notificationsApi = {
  async getList({ unreadOnly }: { unreadOnly?: true } = {}): Promise<Notice[]> {
    const params = { ...(unreadOnly && { unreadOnly }), maxResultCount: pageSize };
    const { items } = await apiClient.get<{ items: readonly Notice[] }>('/notifications', { params });
    return readable(items);
  },
  getUnreadCount: async () => (await apiClient.get<{ count: number }>('/notifications/unread-count')).count,
  async getChanges(afterSequence: number): Promise<FeedPage<NoticeChange>> {
    const params = { afterSequence, maxResultCount: 100 };
    const page = await apiClient.get<FeedPage<NoticeChange>>('/notifications/changes', { params });
    return { ...page, items: page.items.map(normalizeChange) };
  },
  async getRecoverySnapshot(): Promise<NoticeSnapshot> {
    const params = { maxResultCount: pageSize };
    const snapshot = await apiClient.get<NoticeSnapshot>('/notifications/recovery-snapshot', { params });
    return { ...snapshot, items: readable(snapshot.items) };
  },
  markRead: async (id: string) => normalizeNotification(await apiClient.post<Notice>(`${pathOf(id)}/read`)),
  markAllRead: () => apiClient.post('/notifications/read-all'),
  acknowledge: async (id: string) => normalizeNotification(await apiClient.post<Notice>(`${pathOf(id)}/acknowledge`)),
  dismiss: (id: string) => apiClient.delete(pathOf(id)),
  dismissMany: (ids: readonly string[]) => apiClient.post('/notifications/dismiss', { ids }),
};

const cursorKey = 'varlune_notification_cursor';

/**
 * The two readers are handed over without their object, so they must not come to rely on this.
 */
export const noticePorts: NoticePorts = {
  readChanges: notificationsApi.getChanges,
  readSnapshot: notificationsApi.getRecoverySnapshot,
  storeCursor: (cursor) => writeStored(cursorKey, String(cursor)),
};

export function storedCursor(): number {
  // Nothing stored gives 0, and so do -3, 1.5 and text that is no number, which means the feed
  // starts from the beginning.
  const cursor = Number(readStored(cursorKey) ?? 0);
  return Number.isSafeInteger(cursor) && cursor >= 0 ? cursor : 0;
}
export const forgetCursor = (): void => writeStored(cursorKey, null);
