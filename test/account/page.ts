/** A page without its components: what its root and the shell of the workspace bring up. */
import { createPinia, disposePinia, setActivePinia } from 'pinia';
import { vi } from 'vitest';
import { createApp, effectScope } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { unsupportedLocalCliChatApi } from '#pages/platform/unsupported-bridges.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useAccountSession } from '#pages/stores/account/account-session.ts';
import { useUserStore } from '#pages/stores/account/user.ts';
import { useBillingSession } from '#pages/stores/billing/billing-session.ts';
import { useSubscriptionRefundStore } from '#pages/stores/billing/subscription-refund.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { useStartupStore } from '#pages/stores/startup.ts';
import { useAgentStore } from '#pages/workspace/agents/agent-store.ts';
import { useNotificationStore } from '#pages/workspace/notices/notification-store.ts';
import { useWorkspaceSession } from '#pages/workspace/workspace-session.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';
import { createDocument } from './line.ts';

/** What outlives the page. */
export type PageStorage = Map<string, string>;

export function openPage(storage: PageStorage) {
  openWindow(storage);
  const pinia = createPinia();
  const app = createApp({ render: () => null });
  const routes = ['/', '/channel', '/login'].map((path) => ({ path, component: { render: () => null } }));
  app.use(pinia).use(createRouter({ history: createMemoryHistory('/'), routes }));
  setActivePinia(pinia);
  const root = effectScope(true);
  const inPage = <Made>(make: () => Made): Made => app.runWithContext(() => root.run(make)!);

  const auth = useAuthStore();
  inPage(() => {
    useStartupStore().completed = true;
    const billing = useBillingSession();
    const followRefunds = () => void useSubscriptionRefundStore().follow();
    useAccountSession([[billing.load, followRefunds, () => useNotificationStore().start()]]);
    useWorkspaceSession();
  });

  return {
    auth,
    user: useUserStore(),
    account: useAccountSelfServiceStore(),
    subscription: useSubscriptionStore(),
    notices: useNotificationStore(),
    workspace: useWorkspaceStore(),
    agents: useAgentStore(),
    /** As who looks at the window, or whose network is back. */
    notice: (event: 'focus' | 'online') => void window.dispatchEvent(new Event(event)),
    async close(): Promise<void> {
      root.stop();
      await endAccount();
      disposePinia(pinia);
    },
  };
}
export type Page = ReturnType<typeof openPage>;

function openWindow(storage: PageStorage): void {
  const keep = async (text: string) => ({ status: 'completed', text });
  const varlune = { secureStorage: { encrypt: keep, decrypt: keep } };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { varlune }));
  vi.stubGlobal('document', createDocument());
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('navigator', { onLine: true, userAgent: '' });
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => void storage.set(key, value),
    removeItem: (key: string) => void storage.delete(key),
  });
  const done = async () => ({ ok: true });
  const localCliChat = {
    ...unsupportedLocalCliChatApi,
    initializeAuthenticationState: done,
    syncAuthenticationState: done,
    notifySubscriptionCredentialChanged: done,
  };
  setPlatformAdapter({
    getPlatform: () => 'desktop',
    localCliChat,
    remoteAccess: {},
  } as unknown as PlatformAdapter);
}
