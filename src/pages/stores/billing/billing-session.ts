import { watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { until } from '#pages/kit/until.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { getLocalCliChatBridge } from '#pages/platform/index.ts';
import { MISSED_CREDENTIAL_NOTICES } from '#shared-types/local-cli-chat/requests.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useCheckout } from './checkout.ts';
import { useCreditGuidanceStore } from './credit-guidance.ts';
import { useModelProvidersStore } from '#pages/stores/models/model-providers.ts';
import { isRefused, readCredits, readPlan, readPlanAndCredits, recoverCredits } from './plan-and-credits.ts';
import { subscriptionHub } from './subscription-hub.ts';
import { useSubscriptionRefundStore } from './subscription-refund.ts';
import { useSubscriptionUpgradeStore } from './subscription-upgrade.ts';
import { useSubscriptionStore } from './subscription.ts';

/**
 * Keeps plan and credits of the signed-in account. `load` begins to read and to follow them; `guide`, once the models
 * are known too, finds out whether the user has to be told how to get started.
 */
export function useBillingSession() {
  const auth = useAuthStore();
  const guidance = useCreditGuidanceStore();
  const subscription = useSubscriptionStore();

  // In the same breath as the sign-in, for the first message may come before anything is loaded.
  watch(
    () => auth.userId,
    (userId) => userId && guidance.beginLoginLifecycle(userId),
    { immediate: true, flush: 'sync' },
  );

  // The service names its plans in the language of the page.
  watch(useLocale().locale, () => subscription.plans.length > 0 && void subscription.fetchPlans());

  watch(
    () => useAccountSelfServiceStore().creditSummaryError,
    (failure) => failure && recoverCredits(),
  );

  function readAgain(): void {
    readPlanAndCredits();
    void useSubscriptionUpgradeStore().handleSubscriptionUpgradeChanged();
    // Another plan can be refunded, or none any more.
    const refunds = useSubscriptionRefundStore();
    if (refunds.capability) void refunds.loadCapability();
  }

  async function listen(): Promise<void> {
    const account = accountTicket();
    const isWanted = (): boolean => account.isCurrent;
    const start = Date.now();
    await persist(() => subscriptionHub.start().then(() => true), isWanted);
    if (!isWanted()) return;
    // What was read meanwhile may have changed since, and nobody has heard of it.
    if (Date.now() - start > 2_000) readAgain();
    subscriptionHub.on('OnUsageSummaryChanged', readCredits);
    subscriptionHub.on('OnSubscriptionChanged', () => {
      readAgain();
      void useCheckout().look();
    });
    subscriptionHub.on('OnPaymentSucceeded', ({ paymentRecordId }: { readonly paymentRecordId?: string }) => {
      readAgain();
      void useCheckout().look(paymentRecordId);
    });
    subscriptionHub.on('OnPaymentFailed', () => {
      readAgain();
      void useCheckout().look();
    });
    subscriptionHub.on('OnGracePeriodExpired', readAgain);
    subscriptionHub.on(
      'OnCredentialChanged',
      (change) => void getLocalCliChatBridge().api.notifySubscriptionCredentialChanged(change),
    );
    subscriptionHub.onReconnected(() => {
      readAgain();
      void useCheckout().look();
      const doubt = { eventId: MISSED_CREDENTIAL_NOTICES, occurredAt: new Date().toISOString() };
      void getLocalCliChatBridge().api.notifySubscriptionCredentialChanged(doubt);
    });
  }

  /** A paying user must not be taken for one without a plan because the service was busy for a moment. */
  async function loadPlan(): Promise<void> {
    const account = accountTicket();
    const isWanted = (): boolean => account.isCurrent;
    await readPlan();
    await persist(async () => (await subscription.fetchPlans()).length > 0 || isRefused(), isWanted);
  }

  return {
    load(): void {
      readCredits();
      void loadPlan();
      void listen();
      void useCheckout().look();
    },

    async guide(): Promise<void> {
      const account = accountTicket();
      const providers = useModelProvidersStore();
      // The chat reads the catalog too, and one that is being read tells nothing.
      await until(() => !providers.loading);
      const { supported, loading, error, snapshot } = providers;
      if (account.isCurrent && auth.userId)
        await guidance.evaluateLogin(auth.userId, { supported, loading, error, snapshot });
    },
  };
}
