/** For tests of views: the real store of a signed-in user over a host that plays its sessions. */
import { grantFor, startTestPage } from '#pages/auth/testing.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useLocalCliChatStore } from '../store.ts';
import { FakeHost } from './fake-host.ts';

/**
 * `host.addSession` before this, or a list of sessions, is what the user finds. Needs a page environment, and leaves no
 * trace when the test is over.
 */
export async function startChatPage(host = new FakeHost()) {
  const page = startTestPage();
  page.service['POST /api/auth/token'] = () => grantFor('user');
  setPlatformAdapter({
    localCliChat: host.bridge,
    remoteAccess: {},
    getPlatform: () => 'desktop',
  } as unknown as PlatformAdapter);
  await useAuthStore().loginWithOtp('user@example.com', '123456');
  const chat = useLocalCliChatStore();
  await chat.initialize();
  return { ...page, host, chat };
}
