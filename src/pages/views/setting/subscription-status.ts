import { computed, ref } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { useAccountServices } from '#pages/components/agent/sidebar/account-services.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';

/** What this page reads of the user's subscription. */
interface Membership {
  readonly currentSubscription: {
    readonly planType: string;
    readonly userId?: string;
    readonly hasActivePaidSubscription?: boolean;
  } | null;
  readonly currentPlan?: { readonly displayName?: string } | null;
  readonly plans: readonly { readonly planType: string; readonly displayName?: string }[];
  readonly loading?: boolean;
  fetchCurrentSubscription(): Promise<unknown>;
  fetchCurrentPlan?(): Promise<unknown>;
}

/** Whether the user pays for the service's models, and for which plan. Unknown until the service has said so. */
export function useSubscriptionStatus() {
  const auth = useAuthStore();
  const services = useAccountServices();
  const membership = computed<Membership | undefined>(() => services.subscription?.());
  const isLoaded = ref(false);

  async function load(): Promise<void> {
    const account = accountTicket();
    await membership.value?.fetchCurrentSubscription();
    if (!account.isCurrent) return;
    await membership.value?.fetchCurrentPlan?.();
    isLoaded.value = account.isCurrent;
  }
  void load();

  const subscription = computed(() => {
    const current = membership.value?.currentSubscription;
    return isLoaded.value && current?.userId === auth.userId ? current : undefined;
  });
  const planName = computed(() => {
    const { planType = '' } = subscription.value ?? {};
    const plan = membership.value?.plans.find((one) => one.planType === planType);
    const capitalised = planType.charAt(0).toUpperCase() + planType.slice(1);
    return membership.value?.currentPlan?.displayName?.trim() || plan?.displayName || capitalised;
  });
  return { isPaid: computed(() => subscription.value?.hasActivePaidSubscription), planName };
}
