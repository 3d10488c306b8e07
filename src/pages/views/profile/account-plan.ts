/*
 * Merges a usage summary, a subscription, its plan and a refund into one flat object from which
 * the account page can draw its plan card. The result depends on the arguments alone: the time
 * comes in as `now`, and nothing is kept between calls. The states of the plan (free, activating,
 * refunding, withdrawn, in force) are settled first, and the flags for texts and buttons are then
 * combined from them. Since the sources can contradict each other, a state that would alarm the
 * user needs proof from both, and missing amounts count as 0.
 */
import type { CreditSummary } from '#pages/stores/account/account-self-service-api.ts';
import { classifyCreditState, isGuidanceCategory } from '#pages/stores/billing/credit-state.ts';
import type { RefundRequest } from '#pages/stores/billing/refunds.ts';
import type { CurrentSubscription, SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';
import { deriveSubscriptionCard } from '#pages/stores/billing/subscription-card.ts';

/** Why the plan pays for nothing at the moment. */
export type PlanLimit = 'plan_expired' | 'monthly' | 'five_hour';

interface Sources {
  readonly summary: CreditSummary | null;
  /** The last read of the summary failed: its figures may be old. */
  readonly isOutdated: boolean;
  readonly subscription: CurrentSubscription | null;
  readonly plan: Pick<SubscriptionPlan, 'displayName'> | null;
  readonly refund: RefundRequest | null;
  readonly canAskForRefund: boolean;
  readonly now: number;
}

/**
 * A card state without an entry here gives undefined, which the code below takes as no limit.
 */
const limits: Readonly<Record<string, PlanLimit>> = {
  expired: 'plan_expired',
  monthly_limited: 'monthly',
  five_hour_limited: 'five_hour',
};

/** What the account page says of plan and credits. The subscription and the summary can be of different moments. */
export function describeAccountPlan({
  summary,
  isOutdated,
  subscription,
  plan,
  refund: shownRefund,
  canAskForRefund,
  now,
}: Sources) {
  const card = deriveSubscriptionCard(summary, now);
  const limit = limits[card.state];

  const isFree = subscription?.planType === 'free';
  // A free plan is never activating, even while the summary is pending.
  const isActivating = !isFree && (summary?.pending === true || isRenewalUnderWay(subscription, summary));
  const isRefunding = subscription?.status === 'refund_pending';
  // The refund counts only if the subscription names it. An older request, or any request while
  // the subscription is null, is ignored.
  const refund = shownRefund && shownRefund.id === subscription?.refundRequestId ? shownRefund : null;

  // A pending or outdated summary proves nothing: it makes `known` undefined, so that neither
  // `isInvalidated` nor the summary's part of `isInForce` can rest on it.
  const known = summary && !summary.pending && !isOutdated ? summary : undefined;
  // Both sources have to say false outright. A missing value is undefined, not false, so a plan is
  // not called withdrawn just because something has not loaded.
  const isInvalidated =
    !isFree && subscription?.hasActivePaidSubscription === false && known?.hasActivePaidSubscription === false;
  const isInForce = isRefunding || known?.hasActivePaidSubscription === true;
  const isUnpaid = isFree || isActivating || isInvalidated;
  const offersRefund = canAskForRefund && !isRefunding;
  // A plan that has expired is neither unpaid nor in force by the flags above, so it needs its own
  // condition to stay on the page.
  const isShown = isUnpaid || isInForce || limit === 'plan_expired' || offersRefund;

  const total = credits(isRefunding ? refund?.totalCredits : summary?.subscriptionTotalQuota);
  const used = credits(
    isRefunding && refund
      ? credits(refund.totalCredits) - credits(refund.remainingCredits)
      : summary?.subscriptionUsedQuota,
  );

  // The name uses `||`, so an empty name falls through to the next source and at last to the plan
  // type, `plus` becoming `Plus`. The account credits use `??`, so a balance of 0 is kept and only
  // a missing one gives way to the promotion's total. A plan with 500 of 500 credits used is used
  // up.
  return {
    name: summary?.planDisplayName || plan?.displayName || capitalised(subscription?.planType ?? ''),
    isPaying: subscription?.status === 'active' && !isFree,
    isActivating,
    isInvalidated,
    isRefunding,
    /** Can be taken back. */
    refund,
    isWithdrawable: refund?.status === 'pending',
    offersRefund,
    /** There is no plan that pays for usage now. */
    isUnpaid,
    isShown,
    isUsedUp: isInForce && !isActivating && !isRefunding && total <= used,
    needsGuidance: !isOutdated && isGuidanceCategory(classifyCreditState(summary)) && !isShown,
    limit: isRefunding || isActivating ? undefined : limit,
    /** There is something left of it that cannot be used. */
    isFiveHourWindowIdle: !isRefunding && limit === 'monthly' && summary?.fiveHourWindow?.reached === false,
    isPromotionAvailable: card.promoAvailable,
    /** Why the account's own credits pay. */
    promotionFor: isActivating || !card.promoAvailable ? undefined : limit,
    accountCredits: credits(summary?.accountCreditBalance ?? summary?.promoTotalQuota),
  };
}
export type AccountPlan = ReturnType<typeof describeAccountPlan>;

/** A new period has begun, and the summary still tells of the one before. */
function isRenewalUnderWay(subscription: CurrentSubscription | null, summary: CreditSummary | null): boolean {
  // A missing or unreadable date parses to NaN, and a comparison with NaN is false, so without
  // both dates there is no renewal. A period that starts at 11:55 after one that ended at 11:51 is
  // one.
  return (
    subscription?.status === 'active' &&
    subscription.credentialStatus === 'pending' &&
    subscription.hasActivePaidSubscription === true &&
    summary?.hasActivePaidSubscription === true &&
    summary.subscriptionStatus === 'expired' &&
    Date.parse(subscription.currentPeriodStart ?? '') > Date.parse(endOfPeriod(summary) ?? '')
  );
}

export const endOfPeriod = ({ currentPeriodEnd, subscriptionExpiresAt }: CreditSummary): string | null | undefined =>
  currentPeriodEnd ?? subscriptionExpiresAt;

/**
 * Null, undefined, NaN and the infinities become 0, and so does a negative amount, so sums and
 * comparisons need no checks of their own.
 */
const credits = (value: number | null | undefined): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : 0;

const capitalised = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);
