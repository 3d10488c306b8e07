import { computed } from 'vue';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';

/** Whether the user pays for the service's models, and for which plan. Nothing until the service has said so. */
export function useSubscriptionStatus() {
  const store = useSubscriptionStore();

  async function load(): Promise<void> {
    await store.fetchCurrentSubscription();
    // Not everybody has a plan.
    if (!(await store.fetchCurrentPlan())) store.clearError();
  }
  void load();

  const planName = computed(() => {
    const planType = store.currentSubscription?.planType ?? '';
    const plan = store.currentPlan ?? store.plans.find((one) => one.planType === planType);
    return plan?.displayName?.trim() || planType.charAt(0).toUpperCase() + planType.slice(1);
  });
  return { isPaid: computed(() => store.currentSubscription?.hasActivePaidSubscription), planName };
}
