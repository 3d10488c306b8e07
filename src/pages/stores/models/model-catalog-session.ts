/*
 * Keeps the service's models up to date for the signed-in user and lets the chat go on when the
 * service fails. Loading the module registers a source of models whose synchronizing falls back on
 * the host's own snapshot. The session listens for the user's return to the window until its scope
 * ends. Its returned function must have loaded the current account first; before that, a return
 * refreshes nothing.
 */
import { onScopeDispose } from 'vue';
import type { Ticket } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { startPolling } from '#pages/kit/poller.ts';
import { provideModelCatalog } from '#pages/local-cli-chat/model-catalog-source.ts';
import { useModelProvidersStore } from './model-providers.ts';
import { synchronizeOfficialModelCatalog } from './official-models.ts';

const refreshInterval = 60_000;
const retryInterval = 20_000;

// The store is asked for inside the callback, so importing the module does not need Pinia to be
// ready.
provideModelCatalog(() => {
  const { supported, snapshot, error, initialize } = useModelProvidersStore();
  return { supported, snapshot, error, initialize, synchronizeOfficialModelCatalog: synchronizeIfPossible };
});

/** While the service cannot be reached, the user's own providers go on working. */
async function synchronizeIfPossible(...signIn: Parameters<typeof synchronizeOfficialModelCatalog>): Promise<boolean> {
  if (await synchronizeOfficialModelCatalog(...signIn)) return true;
  const providers = useModelProvidersStore();
  // A snapshot that is already here spares a question to the host.
  const isLoaded = providers.snapshot !== null || (await providers.initialize());
  return isLoaded && providers.snapshot!.suppliers.some(({ models }) => models.length > 0);
}

/**
 * Follows the service's own models whenever the user comes back to the window. Answers what loads the catalog of an
 * account.
 */
export function useModelCatalogSession(): () => Promise<void> {
  const auth = useAuthStore();
  let loaded: Ticket | undefined;
  let isRefreshing = false;
  let refreshedAt = -Infinity;

  async function synchronize(force: boolean): Promise<boolean> {
    const { userId, localCliAuthenticationGeneration: generation } = auth;
    // Without a user there is nothing to fetch. That counts as success, so no polling starts.
    return !userId || synchronizeOfficialModelCatalog(userId, generation, force);
  }

  async function refresh(): Promise<void> {
    // The first refresh is due at once, as `refreshedAt` starts at minus infinity. Focus and
    // visibility can both report one return; the time is set before the await, so the second finds
    // nothing due.
    const isDue = performance.now() - refreshedAt >= refreshInterval;
    if (!loaded?.isCurrent || document.hidden || isRefreshing || !isDue) return;
    isRefreshing = true;
    refreshedAt = performance.now();
    await synchronize(true);
    isRefreshing = false;
  }
  window.addEventListener('focus', refresh);
  document.addEventListener('visibilitychange', refresh);
  onScopeDispose(() => {
    window.removeEventListener('focus', refresh);
    document.removeEventListener('visibilitychange', refresh);
  });

  return async () => {
    // The ticket is taken before the await: if the account ends meanwhile, it is not marked as
    // loaded.
    const account = accountTicket();
    const isSynchronized = await synchronize(false);
    if (!account.isCurrent) return;
    loaded = account;
    if (!isSynchronized) startPolling(() => synchronize(true), { interval: retryInterval });
    // Also after a failed synchronizing, so that the user's own providers appear.
    await useModelProvidersStore().initialize();
  };
}
