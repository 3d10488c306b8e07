/*
 * Runs the notification store against a locally started online service and an opened page. One
 * test follows an account from its first notice through live news, acknowledging, filtering and
 * reading, and then switches to a second account. The steps build on one another: the later counts
 * depend on the notices written before them.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { startOnlineService } from '#dev/online-service/index.ts';
import { writeNotice } from '#dev/online-service/notice-routes.ts';
import { refusalReply } from '#dev/online-service/routes.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

it('notices come live and in order, and each account has its own', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const ann = service.accountOf('ann@our.team');
  const { switchTo } = await openPage(service, 'ann@our.team');
  const { useNotificationStore } = await import('./notification-store.ts');
  const store = useNotificationStore();
  const titles = () => store.visibleItems.map(({ titleTextEn }) => titleTextEn);
  const write = (titleTextEn: string, more = {}) =>
    writeNotice(service.hubs, ann, { titleTextEn, messageTextEn: '', type: 'billing', ...more });

  write('Before');
  await store.start();
  await vi.waitFor(() => expect(titles()).toEqual(['Before']));
  expect(store.createdPresentations).toEqual([]);
  // The notice with the fractional amount must not show up, and must not keep the next one from
  // arriving.
  write('Broken', { arguments: { amount: 12.5 } });
  write('Now', { requiresAcknowledgement: true });
  await vi.waitFor(() => expect(new Set(titles())).toEqual(new Set(['Before', 'Now'])));
  await vi.waitFor(() => expect(store.createdPresentations.map(({ titleTextEn }) => titleTextEn)).toEqual(['Now']));

  const [head] = store.acknowledgementQueue;
  // With the changes route refusing, the queue has to empty without a successful read of the
  // changes.
  service.faults.set('GET /api/app/notifications/changes', { reply: refusalReply(503, 'App:Busy') });
  await store.acknowledge(head!.id);
  expect(store.acknowledgementQueue).toEqual([]);
  service.faults.clear('GET /api/app/notifications/changes');

  // The unread ones are found behind any number of others.
  for (let count = 0; count < 25; count++) write(`News ${count}`, { readAt: new Date().toISOString() });
  // More than twenty notices are there by now, and the list stops at twenty.
  await vi.waitFor(() => expect(store.visibleItems).toHaveLength(20));
  await store.loadBellFilter('unread');
  expect(titles()).toEqual(['Before']);
  await store.markVisibleRead();
  expect([titles(), store.unreadCount]).toEqual([[], 0]);

  service.faults.set('GET /api/app/notifications/recovery-snapshot', { reply: refusalReply(503, 'App:Busy') });
  await store.loadBellFilter('all');
  // The snapshot is refused, so the store falls back on the plain list and count, and no error
  // remains.
  expect([store.visibleItems.length, store.error]).toEqual([20, null]);
  service.faults.clear('GET /api/app/notifications/recovery-snapshot');

  switchTo('bob@example.com');
  expect([store.items, store.unreadCount, store.createdPresentations]).toEqual([[], 0, []]);
  await store.start();
  // Written for the account that was left, so it must not turn up in Bob's list.
  write('For Ann');
  writeNotice(service.hubs, service.accountOf('bob@example.com'), { titleTextEn: 'For Bob', messageTextEn: '' });
  await vi.waitFor(() => expect(titles()).toEqual(['For Bob']));
});
