import { computed, shallowRef } from 'vue';
import { callsDuring, type Ticket } from '#app-shared/base/scope.ts';
import { createLastWords } from '#pages/kit/last-words.ts';
import { createNumberedFeed, type FeedPage } from '#pages/kit/numbered-feed.ts';
import type { Notice, NoticeChange, NoticeSnapshot } from '../records.ts';

export interface NoticePorts {
  readChanges(afterSequence: number): Promise<FeedPage<NoticeChange>>;
  readSnapshot(): Promise<NoticeSnapshot>;
  /** For the next start of the program. */
  storeCursor(cursor: number): void;
  /** News could not be read, and has to be asked for again. */
  onMissed?(): void;
}

const dismissed = null;

/** The account's notices as the service has them, and those that have just been written and wait to be presented. */
export function createNotices(ports: NoticePorts, account: Ticket, storedCursor = 0) {
  /** The feed brings its words in order; what was dismissed stays so. */
  const notices = createLastWords<Notice | typeof dismissed>((_, held) => (held === dismissed ? -1 : 0));
  const unreadCount = shallowRef(0);
  /** Of notices that the hub has told to be new, each once. */
  const toPresent = shallowRef<readonly string[]>([]);
  const announced = new Set<string>();
  /** Announced, but not read yet. */
  const awaited = new Set<string>();
  const during = callsDuring(account);

  const feed = createNumberedFeed<NoticeChange, NoticeSnapshot>(
    {
      readChanges: (after) => during(() => ports.readChanges(after)),
      readSnapshot: () => during(ports.readSnapshot),
      storeCursor: ports.storeCursor,
      apply({ changeType, notification, unreadCount: count }) {
        notices.tell(notification.id, changeType === 'dismissed' ? dismissed : withDeeds(notification));
        unreadCount.value = count;
        presentAwaited();
      },
      replace({ items, unreadCount: count }) {
        notices.ask().forgetOthers(new Set(items.map(({ id }) => id)));
        for (const notice of items) notices.tell(notice.id, withDeeds(notice));
        unreadCount.value = count;
        presentAwaited();
      },
    },
    storedCursor,
  );

  /** That a notice was read or acknowledged is never taken back, though the feed may be at a time before it. */
  const withDeeds = (notice: Notice, { readAt, acknowledgedAt }: Partial<Notice> = notices.get(notice.id) ?? {}) => ({
    ...notice,
    readAt: notice.readAt ?? readAt ?? notice.readAt,
    acknowledgedAt: notice.acknowledgedAt ?? acknowledgedAt ?? notice.acknowledgedAt,
  });

  function presentAwaited(): void {
    const known = [...awaited].filter((id) => notices.get(id) !== undefined);
    for (const id of known) awaited.delete(id);
    if (known.length > 0) toPresent.value = [...toPresent.value, ...known];
  }

  function announce(id: string): void {
    if (announced.has(id)) return;
    announced.add(id);
    awaited.add(id);
    presentAwaited();
  }

  const inBackground = (reading: Promise<void>): void =>
    void reading.catch(() => account.isCurrent && ports.onMissed?.());

  /** The hub tells of a new notice twice: by itself, and as a change. Either may be late or lost. */
  function receiveNew({ id }: Notice): void {
    announce(id);
    if (awaited.has(id)) inBackground(feed.refresh());
  }

  function receiveChange(change: NoticeChange): void {
    if (!account.isCurrent) return;
    const isComplete = feed.receive(change);
    if (change.changeType === 'created') announce(change.notification.id);
    if (change.unreadCount > 0) inBackground(feed.refresh());
    else if (!isComplete) inBackground(feed.catchUp());
  }

  /** What the user does to a notice. The rest of the answer comes with the feed, in its turn. */
  async function change(id: string, request: () => Promise<Notice>): Promise<void> {
    const answer = await during(request);
    const held = notices.get(id);
    if (held) notices.tell(id, withDeeds(held, answer));
    await quietly(feed.catchUp());
  }

  /** What was there is unread no more, whatever the feed is about to tell of the time before. */
  async function readAll(request: () => Promise<unknown>): Promise<void> {
    const there = idsOfUnread();
    await during(request);
    const readAt = new Date().toISOString();
    for (const id of idsOfUnread()) if (there.includes(id)) notices.tell(id, withDeeds(notices.get(id)!, { readAt }));
    unreadCount.value = idsOfUnread().length;
    await quietly(feed.catchUp());
  }

  const idsOfUnread = (): string[] =>
    [...notices.words.value].filter(([, notice]) => notice && !notice.readAt).map(([id]) => id);

  /** Where the feed itself cannot be read. */
  async function readList(request: () => Promise<Pick<NoticeSnapshot, 'items' | 'unreadCount'>>): Promise<void> {
    const asked = notices.ask();
    const cursor = feed.cursor();
    const { items, unreadCount: count } = await during(request);
    for (const notice of items) asked.learn(notice.id, withDeeds(notice));
    // The feed has counted anew since.
    if (feed.cursor() === cursor) unreadCount.value = count;
  }

  async function dismiss(ids: readonly string[], request: () => Promise<unknown>): Promise<void> {
    await during(request);
    for (const id of ids) notices.tell(id, dismissed);
    void quietly(feed.catchUp());
  }

  const present = (id: string): Notice[] => [notices.words.value.get(id) ?? []].flat();

  return {
    items: computed(() => [...notices.words.value.keys()].flatMap(present)),
    unreadCount,
    presentations: computed(() => toPresent.value.flatMap(present)),
    takePresentation(id: string): void {
      toPresent.value = toPresent.value.filter((other) => other !== id);
    },
    receiveNew,
    receiveChange,
    catchUp: feed.catchUp,
    refresh: feed.refresh,
    readList,
    change,
    readAll,
    dismiss,
  };
}
export type Notices = ReturnType<typeof createNotices>;

/** The next reason to read will do. */
const quietly = (reading: Promise<void>): Promise<void> => reading.catch(() => {});
