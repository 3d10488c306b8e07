import { computed, watch } from 'vue';
import type { Ticket } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, previousAccountEnded } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { useStartupStore } from './startup.ts';
import { useUserStore } from './user.ts';

/** Stage after stage; the loads of one stage run together, and each fails for itself. */
export type AccountLoads = readonly (readonly (() => unknown)[])[];

/**
 * Loads an account once it can be used, and tries as long as it takes to reach the service. How the account ends is up
 * to the stores (see `onAccountEnd`).
 */
export function useAccountSession(loads: AccountLoads): void {
  const auth = useAuthStore();
  const startup = useStartupStore();
  let loaded: Ticket | undefined;

  // The token of the last run may have expired over night, and the network may not be there yet.
  void auth.restore().then(() =>
    persist(
      async () => {
        const result = await auth.getValidAccessToken();
        return result.success || result.error === 'permanent';
      },
      () => !auth.isAuthenticated && !auth.isSignedOut,
    ),
  );

  const usableAccount = computed(() => (startup.completed && auth.canBootstrapAuthenticatedData ? auth.userId : null));
  watch(usableAccount, (accountId) => accountId !== null && void load(), { immediate: true });

  async function load(): Promise<void> {
    if (loaded?.isCurrent) return;
    const account = (loaded = accountTicket());
    const isWanted = (): boolean => account.isCurrent;
    await previousAccountEnded();
    await persist(() => auth.initializeLocalCliAuthentication(), isWanted);
    await persist(() => useUserStore().fetchProfile(), isWanted);
    for (const stage of loads) {
      if (!isWanted()) return;
      await Promise.allSettled(stage.map(async (start) => start()));
    }
  }
}
