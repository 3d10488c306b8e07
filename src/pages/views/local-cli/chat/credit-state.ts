/*
 * Combines the open chat, the credit guidance and the subscription into what the chat view says
 * about the user's plan. The results are computed from those stores, and a watcher loads the
 * subscription as soon as something on show depends on the plan.
 */
import { computed, watch } from 'vue';
import { planNameOf } from '#pages/components/agent/sidebar/plan-usage.ts';
import { creditGuidanceTurn } from '#pages/components/agent/timeline/credit-notices.ts';
import { isPlanUpgradeError } from '#pages/components/subscription/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useCreditGuidanceStore } from '#pages/stores/billing/credit-guidance.ts';
import { planFamily } from '#pages/stores/billing/plan-family.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';

/** Whether the user's plan pays for his messages, and what has to be said about it. */
export function useCreditState() {
  const chat = useLocalCliChatStore();
  const guidance = useCreditGuidanceStore();
  const subscription = useSubscriptionStore();

  const category = computed(() => guidance.bannerCategory ?? undefined);
  const needsUpgrade = computed(() => creditGuidanceTurn(chat.activeTimelineTurns) !== undefined);

  // One of four signs is enough: a turn that calls for credit guidance, a submission refused for
  // the plan, used-up credits or an expired plan.
  const isPlanNamed = computed(
    () =>
      needsUpgrade.value ||
      chat.activeSubmissions.some(({ error }) => isPlanUpgradeError(error)) ||
      category.value === 'credits_exhausted' ||
      category.value === 'plan_expired',
  );
  // It runs immediately because the sign may already be there when the view opens, and then no
  // change would follow.
  watch(
    isPlanNamed,
    (isNamed) => {
      if (!isNamed) return;
      void subscription.fetchCurrentSubscription();
      // The subscription is read each time a sign appears, but the plans only while none are
      // loaded and the plan has not expired.
      if (category.value !== 'plan_expired' && subscription.plans.length === 0) void subscription.fetchPlans();
    },
    { immediate: true },
  );

  return {
    guidance,
    category,
    /** The largest models belong to the larger plans. */
    isUpgradeRequired: computed(
      () => !['plus', 'max'].includes(planFamily(subscription.currentSubscription?.planType ?? '')),
    ),
    expiresAt: computed(() => subscription.currentSubscription?.currentPeriodEnd ?? undefined),
    planName: computed(() => planNameOf(subscription)),
    needsUpgrade,
    hasLackedCredits: computed(() => chat.activeTimelineTurns.some(({ error }) => isPlanUpgradeError(error))),
  };
}
