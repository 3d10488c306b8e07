/** What stands on a card. */
import { formatCurrency } from '#pages/kit/currency-format.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { planFamily } from '#pages/stores/billing/plan-family.ts';
import type { SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';
import { tierName } from './plan-offers.ts';
import { normalizedDuration, periodLabel, spansSeveralResets } from './plan-periods.ts';

/**
 * Builds the texts of a plan card: title, price, unit, saving, credits and rate limit. Each
 * function takes the plan and returns finished text in the current language, without keeping
 * state. mainPrice and priceUnit belong together, since both prefer the credit reset period to the
 * whole term, and oneTimeLine then adds the price of the whole term where that differs.
 */
const { t, locale } = useTranslation();

export const formatLocaleNumber = (value?: number | null): string => (value ?? 0).toLocaleString(locale.value);

/** Without decimals where there are none. */
export const formatPrice = (amount: number, currency?: string | null): string =>
  formatCurrency(amount, currency, { compact: true });

/**
 * Only an exact 0 is free; a price that is missing is not.
 */
export const isFree = ({ monthlyPriceUsd }: SubscriptionPlan): boolean => monthlyPriceUsd === 0;

/**
 * A blank name counts as missing. Trials then share one title, and other plans take the name of
 * their tier.
 */
export const planTitle = ({ displayName, isTrial, planType }: SubscriptionPlan): string =>
  displayName?.trim() || (isTrial ? t('subscription.paywall.trialTitle') : tierName(planFamily(planType)));

/**
 * A quarter at 56.97 with 18.99 per reset period shows 18.99. Without a reset price the whole
 * amount stands here.
 */
export const mainPrice = ({ pricePerResetPeriod, amount, currency }: SubscriptionPlan): string =>
  formatPrice(pricePerResetPeriod ?? amount, currency);

export function priceUnit(plan: SubscriptionPlan): string {
  const { creditResetPeriodCount: value, creditResetPeriodUnit: unit } = plan;
  if (isFree(plan)) return t('subscription.freeForever');
  // Names the period that mainPrice refers to, so the two must change together. Both parts of the
  // reset period are needed, otherwise the plan's own length is used.
  return periodLabel(value && unit ? { value, unit } : normalizedDuration(plan));
}

export function saving({ originalPriceAmount, amount, currency }: SubscriptionPlan): string | undefined {
  // Rounding to whole cents removes the floating-point remainder: 59.97 - 56.97 becomes 300 cents,
  // shown as 3. A missing or lower original price gives no saving at all.
  const cents = Math.round(((originalPriceAmount ?? 0) - amount) * 100);
  return cents > 0 ? t('subscription.paywall.saveAmount', { amount: formatPrice(cents / 100, currency) }) : undefined;
}

/** The price of the whole term, and what it was before. */
export function oneTimeLine(plan: SubscriptionPlan): { readonly text: string; readonly formerPrice?: string } {
  const { amount, originalPriceAmount, currency, displayGroupName } = plan;
  if (isFree(plan)) return { text: t('subscription.planContent.free.subtitle') };
  // When the term holds no more than one reset, no second price is listed and the line only says
  // that the payment is made once.
  if (!spansSeveralResets(plan)) return { text: t('subscription.paywall.oneTimePurchase') };
  const group = displayGroupName?.trim() || periodLabel(normalizedDuration(plan));
  return {
    text: t('subscription.paywall.oneTimePrice', { group, price: formatPrice(amount, currency) }),
    formerPrice: originalPriceAmount ? formatPrice(originalPriceAmount, currency) : undefined,
  };
}

export function creditsLine(plan: SubscriptionPlan): string {
  const credits = formatLocaleNumber(plan.monthlyCredits);
  if (plan.isTrial) return t('subscription.paywall.trialCredits', { credits });
  // The credits of a paywall card cover its whole term, so they are named per term and not per
  // reset: 1,000 credits per quarter.
  const { value, unit } = normalizedDuration(plan);
  return t(`subscription.creditsPerPeriod.${unit}.${value === 1 ? 'one' : 'other'}`, { count: value, credits });
}

export const rateLine = ({ isTrial, fiveHourWindowCredits }: SubscriptionPlan): string =>
  isTrial
    ? t('subscription.paywall.trialPurchaseNotes.unlimitedFiveHours')
    : t('subscription.paywall.trialPurchaseNotes.fiveHourLimit', {
        credits: formatLocaleNumber(fiveHourWindowCredits),
      });
