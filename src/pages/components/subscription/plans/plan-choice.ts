/** Which plans the user can buy, given what he has. */
import { computed } from 'vue';
import { useTranslation } from '#pages/messages/locale.ts';
import { useCheckout } from '#pages/stores/billing/checkout.ts';
import { planFamily, planNames } from '#pages/stores/billing/plan-family.ts';
import type { SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionUpgradeStore } from '#pages/stores/billing/subscription-upgrade.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { currentTermMonths, normalizedDuration, planDurationMonths } from './plan-periods.ts';
import { isFree } from './plan-texts.ts';

/**
 * Works out, for the subscription the user holds, which plan cards count as current, which can be
 * started now and what their buttons say. usePlanChoice reads the subscription and upgrade stores
 * through computed values and plain functions, so answers follow later store changes without
 * calling it again. Everything rests on the held plan type, on whether that subscription has ended
 * and on whether the user counts as paying. canStartPlan joins these with the upgrade rules and
 * the state of the checkout, while planActionLabel puts the same facts into words.
 */
const free = 'free';
/** Whoever had it can have it again. */
const ended = new Set(['expired', 'cancelled', 'pending_downgrade']);

export function usePlanChoice(paidMode: () => boolean) {
  const { t } = useTranslation();
  const subscription = useSubscriptionStore();
  const upgrade = useSubscriptionUpgradeStore();

  const current = computed(() => subscription.currentSubscription);
  const currentType = computed(() => current.value?.planType ?? free);
  const hasEnded = computed(() => ended.has(current.value?.status ?? ''));
  // An ended subscription outweighs everything else, even paidMode. Otherwise paidMode alone is
  // enough, and without it the store must report an active plan other than the free one.
  const isPaying = computed(
    () => !hasEnded.value && (paidMode() || (subscription.isActive && currentType.value !== free)),
  );

  // An exact plan type wins, then the family member whose length fits the held type, then the
  // first of the family. It is undefined when the family has no plan in the store, and then
  // nothing counts as an upgrade.
  const currentPlan = computed(() => {
    const { plans } = subscription;
    const family = plans.filter(({ planType }) => planFamily(planType) === planFamily(currentType.value));
    return plans.find(({ planType }) => planType === currentType.value) ?? family.find(hasCurrentPeriod) ?? family[0];
  });
  // The product's monthly credits come first because monthlyCredits on a paywall card holds the
  // total of the whole term. Comparing totals would make a longer term look like a higher tier.
  const creditsOf = (plan?: SubscriptionPlan): number => plan?.productMonthlyCredits ?? plan?.monthlyCredits ?? 0;

  // Reads the length out of the name of the held type, since that is all there is to compare. With
  // "pro-quarterly" a plan of 1 quarter or of 3 months fits; a name without a period word fits
  // every length.
  function hasCurrentPeriod(plan: SubscriptionPlan): boolean {
    const { value, unit } = normalizedDuration(plan);
    const type = currentType.value.toLowerCase();
    if (type.includes('quarter')) return unit === 'quarter' || (unit === 'month' && value === 3);
    if (/year|annual/.test(type)) return unit === 'year' || (unit === 'month' && value === 12);
    if (type.includes('week')) return unit === 'week';
    return !type.includes('month') || (unit === 'month' && value === 1);
  }

  function isCurrentPlan(plan: SubscriptionPlan): boolean {
    // The free plan is settled before the ended status is looked at, so a user of type free has it
    // as his current plan whatever the status says.
    if (plan.planType === free) return currentType.value === free;
    const isSameFamily = planFamily(plan.planType) === planFamily(currentType.value);
    return !hasEnded.value && isSameFamily && hasCurrentPeriod(plan);
  }

  // An upgrade needs more monthly credits and a term at least as long as the paid one. From a
  // monthly plan of 1000 credits, a yearly one of 2000 passes (12 >= 1), while a weekly one of
  // 5000 fails because 7/30 is less than 1.
  const isUpgradeTarget = (plan: SubscriptionPlan): boolean =>
    !plan.isTrafficPack &&
    currentPlan.value !== undefined &&
    current.value?.hasActivePaidSubscription === true &&
    ![plan.id, plan.planType].includes(currentType.value) &&
    creditsOf(plan) > creditsOf(currentPlan.value) &&
    planDurationMonths(plan) >= currentTermMonths(current.value, currentPlan.value);

  /** The service words the plan of an order in several ways. */
  function isUpgradeOrderTarget({ id, planType }: SubscriptionPlan): boolean {
    const target = upgrade.order?.targetPlan;
    const isOver = upgrade.order?.status === 'failed' || upgrade.order?.status === 'completed';
    if (!target || isOver) return false;
    return target.id === id || [id, planType].includes(target.skuCode) || target.code === planType;
  }

  function canStartPlan(plan: SubscriptionPlan): boolean {
    const isForUser = plan.isTrafficPack || !isPaying.value || (!plan.isTrial && isUpgradeTarget(plan));
    // For a paying user an open upgrade order holds back everything else, traffic packs included,
    // unless the store allows a new attempt. The plan of that order stays open so that its payment
    // can go on.
    const isFreeToStart = !isPaying.value || upgrade.canStartAttempt || isUpgradeOrderTarget(plan);
    const isStarting = useCheckout().checkout.value?.state === 'starting';
    return plan.launched && plan.purchasable && isForUser && isFreeToStart && !isStarting && !isCurrentPlan(plan);
  }

  // The first match wins, so the order matters: a trial is handled before the general purchasable
  // check because it has its own words for both cases, and an open order is named before the
  // ordinary purchase labels.
  function planActionLabel(plan: SubscriptionPlan): string {
    if (isCurrentPlan(plan)) return t('subscription.currentPlanBadge');
    if (!plan.launched) return t('subscription.comingSoon');
    if (plan.isTrial) return t(`subscription.paywall.${plan.purchasable ? 'claimTrial' : 'requiresActivePlan'}`);
    if (!plan.purchasable) return t('subscription.notPurchasable');
    if (isUpgradeOrderTarget(plan)) return t('subscriptionUpgrade.retryPaymentAction');
    if (isFree(plan)) return t('subscription.useFreePlan');
    const isTier = ['pro', 'plus', 'max'].includes(planFamily(plan.planType));
    return t(isTier ? 'subscription.paywall.choosePlan' : 'subscription.getProPlan');
  }

  const currentPlanName = computed(
    () =>
      subscription.plans.find(({ planType }) => planType === currentType.value)?.displayName ||
      t(planNames[planFamily(currentType.value)] ?? 'subscription.planFree'),
  );

  return {
    currentPlan,
    currentPlanName,
    isCurrentPlan,
    isUpgradeTarget,
    isUpgradeOrderTarget,
    canStartPlan,
    planActionLabel,
  };
}
