import { CoalescingRunner } from '#app-shared/base/queues.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { createRecovery, persistently } from '#pages/kit/recovery.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useSubscriptionStore } from './subscription.ts';

/** News of them is told only once, so they are read until the service answers. */
const reads = accountState((account) => {
  const isWanted = (): boolean => account.isCurrent && useAuthStore().isAuthenticated;
  const credits = new CoalescingRunner(async () => {
    const store = useAccountSelfServiceStore();
    // Whoever asked before the news gets an older answer, which all who ask meanwhile would share.
    if (store.creditSummaryLoading) await store.loadCreditSummary();
    return isWanted() ? store.loadCreditSummary() : null;
  });
  return {
    plan: persistently(
      async () => (await useSubscriptionStore().fetchCurrentSubscription()) !== null || isRefused(),
      isWanted,
    ),
    credits,
    recoverCredits: createRecovery(async () => (await credits.request()) === null, isWanted),
  };
});

export const readPlan = (): Promise<void> => reads.value.plan();
export const readCredits = (): void => void reads.value.credits.request();
/** After a failure, whoever has asked for them. */
export const recoverCredits = (): void => void reads.value.recoverCredits();

export function readPlanAndCredits(): void {
  void readPlan();
  readCredits();
}

/** What the service does not want to tell is not asked for again. */
export const isRefused = (): boolean => useSubscriptionStore().error?.code?.startsWith('App:Subscription:') ?? false;
