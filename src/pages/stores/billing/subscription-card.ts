/*
 * Turns the account's credit summary into the one state, allowance and action that a subscription
 * card shows. The checks run from the gravest state to the ordinary one and the first match wins,
 * so their order is part of the result. Everything is computed from the arguments, with the clock
 * passed in as `now`.
 */
import type { CreditSummary, UsageWindow } from '#pages/stores/account/account-self-service-api.ts';

export interface SubscriptionCard {
  readonly state: 'expired' | 'not_subscribed' | 'monthly_limited' | 'five_hour_limited' | 'active';
  /** The allowance that the card leads with. */
  readonly primaryWindow: UsageWindow | null;
  /** Promotion credits can be spent now. */
  readonly promoAvailable: boolean;
  readonly primaryAction: 'renew_plan' | 'buy_plan' | 'upgrade_plan' | 'contact_support' | null;
}

export function deriveSubscriptionCard(summary: CreditSummary | null, now = Date.now()): SubscriptionCard {
  const promoAvailable = summary !== null && hasPromotionCredits(summary, now);
  if (summary?.subscriptionStatus === 'expired') {
    return { state: 'expired', primaryWindow: null, promoAvailable, primaryAction: 'renew_plan' };
  }
  // Also catches a missing summary and an absent flag; below this line the summary is known to be
  // there.
  if (summary?.hasActivePaidSubscription !== true) {
    return { state: 'not_subscribed', primaryWindow: null, promoAvailable, primaryAction: 'buy_plan' };
  }
  const { monthlyWindow = null, fiveHourWindow = null } = summary;
  const primaryAction = summary.upgradeAvailable ? 'upgrade_plan' : 'contact_support';
  // Comes before the five-hour check: with both reached, the card leads with the month.
  if (monthlyWindow?.reached) {
    return { state: 'monthly_limited', primaryWindow: monthlyWindow, promoAvailable, primaryAction };
  }
  if (fiveHourWindow?.reached) {
    return { state: 'five_hour_limited', primaryWindow: fiveHourWindow, promoAvailable, primaryAction };
  }
  return { state: 'active', primaryWindow: monthlyWindow, promoAvailable, primaryAction: null };
}

/** A whole number; nothing for an allowance that the plan does not have or whose use is unknown. */
export function usedPercent(window: UsageWindow | null | undefined): number | undefined {
  if (!window?.enabled || !Number.isFinite(window.usedPercent)) return undefined;
  // A reached window shows 100 even at 97.2. Otherwise 99.6 becomes 100, 104 becomes 100 and -3
  // becomes 0.
  return window.reached ? 100 : Math.min(100, Math.max(0, Math.round(window.usedPercent!)));
}

function hasPromotionCredits(
  { promoRemainingQuota, promoCreditsActive, promoCreditsExpiresAt }: CreditSummary,
  now: number,
): boolean {
  if (!((promoRemainingQuota ?? 0) > 0) || promoCreditsActive !== true) return false;
  // Without an expiry date the credits stay available. A date that cannot be parsed gives NaN,
  // which is never greater than `now`, so they count as expired.
  return !promoCreditsExpiresAt || Date.parse(promoCreditsExpiresAt) > now;
}
