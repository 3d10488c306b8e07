/*
 * Turns the store's current subscription into display text: a list of labelled facts, and a status
 * with its tone and an optional date line. Both are computed from the store, so they follow each
 * new subscription it holds. Without a subscription the facts are empty and the status label is an
 * empty string.
 */
import { computed } from 'vue';
import { formatCurrency } from '#pages/kit/currency-format.ts';
import { formatDate, formatDateTime } from '#pages/kit/date-format.ts';
import { useTranslation, type MessageKey } from '#pages/messages/locale.ts';
import { planFamily, planNames } from '#pages/stores/billing/plan-family.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';

/**
 * A copy, so the shared table keeps its own label for the weekly plan.
 */
const names: typeof planNames = { ...planNames, 'pro-week': 'subscription.planTrial' };

/**
 * The tone is empty where a status has no colour of its own.
 */
const statuses: Readonly<Record<string, readonly [tone: string, label: MessageKey]>> = {
  active: ['ok', 'subscription.statusActive'],
  grace_period: ['wait', 'subscription.statusGracePeriod'],
  pending_downgrade: ['', 'subscription.statusPendingDowngrade'],
  cancelled: ['bad', 'subscription.statusCancelled'],
  expired: ['', 'subscription.statusExpired'],
  refund_pending: ['', 'profile.refundPendingStatus'],
};

const hour = 3_600_000;
const day = 24 * hour;

/** Nothing when the time is over. */
export function timeLeft(deadline: string, now = Date.now()): string | undefined {
  // Both parts round down: 29 hours 59 minutes give "1d 5h", and 59 minutes give "0d 0h". An
  // unreadable deadline parses to NaN, fails the comparison and counts as over.
  const left = Date.parse(deadline) - now;
  return left > 0 ? `${Math.floor(left / day)}d ${Math.floor((left % day) / hour)}h` : undefined;
}

/** The subscription in words. */
export function useSubscriptionFacts() {
  const { t } = useTranslation();
  const store = useSubscriptionStore();

  const price = computed(() => {
    const { planType, amount = 0, currency } = store.currentSubscription ?? {};
    const plan = store.plans.find((one) => one.planType === planType);
    // Of a plan that is paid for several months at once, the amount is the price of all of them.
    const isShared = plan?.amount === amount && plan.creditResetPeriodUnit === 'month';
    // A yearly plan at 552 with 46 per reset period shows 46. If the amount differs from the
    // plan's, or the plan has no price per period, the amount itself is shown.
    return formatCurrency((isShared && plan.pricePerResetPeriod) || amount, currency) + t('subscription.perMonth');
  });

  const facts = computed(() => {
    const subscription = store.currentSubscription;
    if (!subscription) return [];
    const { planType, computeQuotaUsd, currentPeriodStart, currentPeriodEnd, nextBillingDate } = subscription;
    const period = `${formatDate(currentPeriodStart)} - ${formatDate(currentPeriodEnd)}`;
    const given: [MessageKey, string][] = [
      ['subscription.currentPlan', t(names[planFamily(planType)] ?? 'subscription.planFree')],
      ['subscription.monthlyPrice', price.value],
      ['subscription.computeQuota', `$${(computeQuotaUsd ?? 0).toFixed(2)}`],
      ['subscription.billingPeriod', period],
    ];
    // Left out when no further billing is due, rather than shown as an empty date.
    if (nextBillingDate) given.push(['subscription.nextBilling', formatDate(nextBillingDate)]);
    return given;
  });

  const status = computed(() => {
    const { status: value = '', graceDeadlineAt, cancelledAt } = store.currentSubscription ?? {};
    // A status missing from the table gets an empty tone and no label, and is then shown as the
    // service wrote it.
    const [tone, label] = statuses[value] ?? [''];
    const isEnding = value === 'pending_downgrade' || value === 'cancelled';
    let since: string | undefined;
    if (value === 'grace_period' && graceDeadlineAt) {
      // A deadline can pass while the status still says grace period; the brackets then say
      // expired.
      const left = timeLeft(graceDeadlineAt) ?? t('subscription.statusExpired');
      since = `${t('subscription.graceDeadline')}: ${formatDateTime(graceDeadlineAt)} (${left})`;
    } else if (isEnding && cancelledAt) {
      since = `${t('subscription.cancelledAt')}: ${formatDateTime(cancelledAt)}`;
    }
    return { tone, label: label ? t(label) : value, since };
  });

  return { facts, status };
}
