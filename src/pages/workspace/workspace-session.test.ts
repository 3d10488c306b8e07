/*
 * Checks that a failed first request for permissions is repeated without any action by the user.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { startOnlineService } from '#dev/online-service/index.ts';
import { refusalReply } from '#dev/online-service/routes.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

it('who could not be asked for at first may write as soon as the service answers', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  // Refuses just the first request, so the permissions can come from a repeated one.
  service.faults.set('GET /api/app/permission/my', { reply: refusalReply(503, 'App:Busy'), times: 1 });
  const { inPage } = await openPage(service, 'ann@our.team');
  const [{ useWorkspaceSession }, { usePermissionStore }] = await Promise.all([
    import('./workspace-session.ts'),
    import('#pages/messaging/permission-store.ts'),
  ]);
  inPage(useWorkspaceSession);
  // The level has to leave "read" by itself; nothing here asks again.
  await vi.waitFor(() => expect(usePermissionStore().currentLevel).not.toBe('read'));
});
