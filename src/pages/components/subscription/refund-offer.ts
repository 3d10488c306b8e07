/*
 * Puts a refund into words: a title, labelled rows, a total, a policy line and the reason of a
 * refusal. The quote goes first, and the capability fills in much of what it leaves out. The texts
 * are computed from the stores, so they change by themselves when a quote arrives or the language
 * changes. Nothing is requested here, so whoever uses this must see to it that the stores are
 * loaded.
 */
import { computed } from 'vue';
import { formatCurrency } from '#pages/kit/currency-format.ts';
import { formatDateTime } from '#pages/kit/date-format.ts';
import { useTranslation, type MessageKey } from '#pages/messages/locale.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useSubscriptionRefundStore } from '#pages/stores/billing/subscription-refund.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';

const targets: Readonly<Record<string, MessageKey>> = {
  active_plan: 'refund.targetActivePlan',
  pending_plan: 'refund.targetPendingPlan',
};

/** In words, what the service offers to refund, or why it does not. */
export function useRefundOffer() {
  const { t } = useTranslation();
  const refunds = useSubscriptionRefundStore();
  const subscription = useSubscriptionStore();
  const account = useAccountSelfServiceStore();

  // An undefined amount is written as zero, so the rows for the payment and the fee are there even
  // before a quote.
  const money = (amount = 0): string => formatCurrency(amount, refunds.quote?.currency);

  const title = computed(() => {
    const skuCode = refunds.quote?.skuCode || refunds.capability?.skuCode;
    if (!skuCode) return '';
    const period = refunds.quote?.billingPeriod || refunds.capability?.billingPeriod;
    // The plans of the paywall lend the readable name; a code that none of them has is shown
    // itself.
    const sku = subscription.paywall?.plans.flatMap(({ skus }) => skus).find((one) => one.skuCode === skuCode);
    return [sku?.displayName?.trim() || skuCode, period].filter(Boolean).join(' / ');
  });

  const credits = computed(() => {
    const { quote } = refunds;
    const remaining = quote?.remainingPoints ?? quote?.currentCycleRemainingCredits;
    const total = quote?.totalPoints ?? quote?.creditsPerCycle;
    // Zero counts as known, so a used-up quota reads like "0 / 500"; the text of the account steps
    // in only for null and undefined.
    const isKnown = remaining != null && total != null;
    return isKnown ? `${rounded(remaining)} / ${rounded(total)}` : account.remainingCreditUsageText;
  });

  const coupled = computed(() => {
    const { quote, capability } = refunds;
    const value = quote?.pendingCoupledRefundAmount ?? capability?.pendingCoupledRefundAmount;
    // An amount of zero still gets its sentence; only a missing one drops the row.
    if (value == null) return undefined;
    const sku = quote?.pendingCoupledSkuCode || capability?.pendingCoupledSkuCode;
    const amount = money(value);
    return sku ? t('refund.pendingCoupledWithSku', { sku, amount }) : t('refund.pendingCoupled', { amount });
  });

  const rows = computed(() => {
    const { quote, capability } = refunds;
    const target = targets[quote?.targetKind ?? capability?.targetKind ?? ''] ?? 'refund.targetUnknown';
    const ratio = quote?.unusedQuotaRatio;
    const given: [MessageKey, string | undefined][] = [
      ['refund.target', t(target)],
      ['refund.remainingCredits', credits.value],
      ['refund.unusedRatio', ratio == null ? undefined : `${rounded(ratio * 100)}%`],
      ['refund.deadline', formatDateTime(quote?.refundWindowEndsAt) || undefined],
      ['refund.pendingCoupledLabel', coupled.value],
      ['refund.actualPaid', money(quote?.actualPaidAmount)],
      ['refund.fee', `- ${money(quote?.feeAmount)}`],
    ];
    // Only undefined drops a row, which is why an empty date is turned into undefined above.
    return given.flatMap(([label, value]) => (value === undefined ? [] : { label, value }));
  });

  /** The service may know more in a moment. */
  const mayPass = computed(() => !refunds.quote || refunds.quote.ineligibilityCode === 'gateway_unavailable');
  const refusal = computed(() => {
    const { quote, capability } = refunds;
    if (quote?.zeroRefund) return t('refund.zeroRefund');
    // Without a quote nobody knows whether the service would refund.
    const code = quote?.ineligibilityCode || capability?.disabledReasonCode || (quote ? '' : 'unavailable');
    // A key without a message comes back from the translation as it is, which is how an unlisted
    // code is noticed below.
    const key = `refund.disabled_${code}`;
    const reason = t(key);
    return reason === key ? t('refund.ineligible') : reason;
  });

  return {
    title,
    rows,
    total: computed(() => `- ${money(refunds.quote?.estimatedRefundAmount)}`),
    policy: computed(() => t('refund.policy', { days: refunds.capability?.refundWindowDays ?? 7 })),
    refusal,
    mayPass,
  };
}

/**
 * Keeps two decimals: 12.346 becomes 1234.6, then 1235, then 12.35.
 */
const rounded = (value: number): number => Math.round(value * 100) / 100;
