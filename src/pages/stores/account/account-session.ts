import { computed, onScopeDispose, watch } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import type { Ticket } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, previousAccountEnded } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { useStartupStore } from '#pages/stores/startup.ts';
import { useUserStore } from './user.ts';

const clockCheckInterval = 2000;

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

  // The token may have expired over night or while the computer slept, and the network may not be there yet.
  const renewals = new SingleFlight<'expired', void>();
  const hasExpired = (): boolean => auth.getToken() === null && (auth.accessToken ?? auth.refreshToken) !== null;
  const renew = (): Promise<void> =>
    renewals.run('expired', () => persist(async () => (await auth.getValidAccessToken()).success, hasExpired));
  void auth.restore().then(renew);
  const clockCheck = setInterval(renew, clockCheckInterval);
  onScopeDispose(() => clearInterval(clockCheck));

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
