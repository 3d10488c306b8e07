/** What an upgrade costs: as estimated, and from the order on as the service has fixed it. */
import { computed } from 'vue';
import { formatCurrency } from '#pages/kit/currency-format.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import type { SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionUpgradeStore } from '#pages/stores/billing/subscription-upgrade.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { formatLocaleNumber, formatPrice, planTitle } from './plan-texts.ts';

/**
 * Gathers the amounts, credits and names shown for an upgrade from the current plan to the given
 * one. Figures come from the best source at hand: the order once it has money fixed, then the
 * preview, then the plan's own price. Both arguments are getters, read inside computed values, so
 * the result follows a change of plan as well as of the stores. Credits and formula rest on the
 * same quota, the paid units of the current term.
 */
export function useUpgradeAmounts(plan: () => SubscriptionPlan, currentPlan: () => SubscriptionPlan | undefined) {
  const { t } = useTranslation();
  const subscription = useSubscriptionStore();
  const upgrade = useSubscriptionUpgradeStore();

  const preview = computed(() => {
    const { targetPlan } = upgrade.preview ?? {};
    // The store may still hold a preview for another plan, which must not lend its figures to this
    // one. The target can name the plan by SKU code or by id.
    return targetPlan && [targetPlan.skuCode, targetPlan.id].includes(plan().id) ? upgrade.preview : null;
  });
  /** One that has failed costs nothing any more. */
  const order = computed(() => (upgrade.order?.status === 'failed' ? null : upgrade.order));
  // An order whose money is not yet known is not used for figures, so the estimate stays on show
  // until then.
  const priced = computed(() => (order.value?.money ? order.value : null));
  const currency = computed(() => priced.value?.money?.currency ?? preview.value?.currency ?? plan().currency);
  // The quota comes whole from one source. If a priced order has none, the preview is not asked,
  // so order and estimate do not mix.
  const quota = computed(() => (priced.value ?? preview.value)?.paidQuota);
  const credit = computed(() => priced.value?.money?.creditAmount ?? preview.value?.estimatedCreditAmount);

  // A missing or non-finite amount shows a dash instead of a misleading 0; a real 0 is formatted
  // as a price.
  const price = (amount: number | undefined): string =>
    Number.isFinite(amount) ? formatPrice(amount!, currency.value) : '-';
  // Uses formatCurrency without the compact option, unlike the other amounts.
  const creditText = computed(() =>
    Number.isFinite(credit.value) ? formatCurrency(credit.value!, currency.value) : '-',
  );

  // isPriced is true for an estimate as well, isFinal only once the order has fixed the money.
  return {
    preview,
    isPriced: computed(() => priced.value !== null || preview.value !== null),
    isFinal: computed(() => priced.value !== null),
    sourceName: computed(
      () =>
        priced.value?.sourcePlan.name.trim() ||
        preview.value?.sourcePlan.name.trim() ||
        currentPlan()?.displayName?.trim() ||
        (subscription.currentSubscription?.planType ?? ''),
    ),
    targetName: computed(
      () => priced.value?.targetPlan.name || preview.value?.targetPlan.name || planTitle(plan()) || plan().planType,
    ),
    listPrice: computed(() =>
      price(priced.value?.money?.grossAmount ?? preview.value?.targetPlan.grossAmount ?? plan().amount),
    ),
    amountDue: computed(() =>
      price(priced.value?.money?.amountDue ?? preview.value?.estimatedAmountDue ?? plan().amount),
    ),
    currentCredits: computed(() => formatLocaleNumber(quota.value?.totalUnits ?? currentPlan()?.monthlyCredits)),
    targetCredits: computed(() => formatLocaleNumber(preview.value?.targetPlan.totalUnits ?? plan().monthlyCredits)),
    creditText,
    formula: computed(() => {
      const { currentSubscription } = subscription;
      // The formula stays empty until subscription, quota and credit are all known. A credit of 0
      // is known, hence the comparison with undefined.
      if (!currentSubscription || !quota.value || credit.value === undefined) return '';
      // When the current plan is not found among those on sale, the subscription itself supplies
      // the amount and the currency.
      const paid = currentPlan() ?? currentSubscription;
      return t('subscriptionUpgrade.deductionCalculationFormula', {
        amount: formatPrice(paid.amount ?? 0, paid.currency ?? currency.value),
        remaining: formatLocaleNumber(quota.value.remainingUnits),
        total: formatLocaleNumber(quota.value.totalUnits),
        credit: creditText.value,
      });
    }),
  };
}
