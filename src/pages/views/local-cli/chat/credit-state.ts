import { computed, watch } from 'vue';
import { useAccountServices } from '#pages/components/agent/sidebar/account-services.ts';
import { planNameOf } from '#pages/components/agent/sidebar/plan-usage.ts';
import { creditGuidanceTurn } from '#pages/components/agent/timeline/credit-notices.ts';
import { isPlanUpgradeError } from '#pages/components/subscription/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';

/** Whether the user's plan pays for his messages, and what has to be said about it. */
export function useCreditState() {
  const chat = useLocalCliChatStore();
  const services = useAccountServices();

  const guidance = computed(() => services.creditGuidance?.());
  const subscription = computed(() => services.subscription?.());
  const category = computed(() => guidance.value?.bannerCategory ?? undefined);
  const needsUpgrade = computed(() => creditGuidanceTurn(chat.activeTimelineTurns) !== undefined);

  const isPlanNamed = computed(
    () => needsUpgrade.value || category.value === 'credits_exhausted' || category.value === 'plan_expired',
  );
  watch(
    isPlanNamed,
    (isNamed) => {
      if (!isNamed) return;
      void subscription.value?.fetchCurrentSubscription();
      if (category.value !== 'plan_expired' && subscription.value?.plans.length === 0) {
        void subscription.value.fetchPlans();
      }
    },
    { immediate: true },
  );

  return {
    guidance,
    category,
    /** The largest models belong to the larger plans. */
    isUpgradeRequired: computed(
      () => !['plus', 'max'].includes(subscription.value?.currentSubscription?.planType ?? ''),
    ),
    expiresAt: computed(() => subscription.value?.currentSubscription?.currentPeriodEnd ?? undefined),
    planName: computed(() => subscription.value && planNameOf(subscription.value)),
    needsUpgrade,
    hasLackedCredits: computed(() => chat.activeTimelineTurns.some(({ error }) => isPlanUpgradeError(error))),
  };
}
