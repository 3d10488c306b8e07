/** How long a plan lasts. */
import { useTranslation } from '#pages/messages/locale.ts';
import type { CurrentSubscription, PeriodUnit, SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';

/**
 * Calculates how long a plan lasts, in months, in days or as calendar dates, and words the result.
 * Most helpers first pass the plan through normalizedDuration, so an unreadable length behaves as
 * one month; planDurationMonths does not, and gives 0 for it. Comparisons use the fixed tables of
 * months and days, whereas periodEndDate counts in the real calendar.
 */
const { t, locale } = useTranslation();

interface Period {
  readonly value: number;
  readonly unit: PeriodUnit;
}
type Lasting = Pick<SubscriptionPlan, 'durationValue' | 'durationUnit'>;

/**
 * Days and weeks are fractions of a 30-day month, so that 2 weeks come to about 0.47 months.
 */
const months: Readonly<Record<string, number>> = { day: 1 / 30, week: 7 / 30, month: 1, quarter: 3, year: 12 };
/** The longest that each can be. */
const days: Readonly<Record<PeriodUnit, number>> = { day: 1, week: 7, month: 31, quarter: 93, year: 372 };

/** What cannot be read counts as one month. */
export function normalizedDuration({ durationValue = 0, durationUnit }: Lasting): Period {
  // Object.hasOwn keeps out names that every object inherits. A length of 0 "decade" fails both
  // checks and becomes 1 month.
  const isKnown = durationUnit !== undefined && Object.hasOwn(days, durationUnit) && durationValue > 0;
  return isKnown ? { value: durationValue, unit: durationUnit } : { value: 1, unit: 'month' };
}

/**
 * An unknown unit or a missing value gives 0, so such a plan is never as long as a paid term.
 */
export const planDurationMonths = ({ durationValue, durationUnit }: Lasting): number =>
  (durationValue ?? 0) * (months[durationUnit ?? ''] ?? 0);

const averageMonth = (365.25 / 12) * 86_400_000;

/** Of what the user has paid: the whole months of its period, otherwise the length of its plan. */
export function currentTermMonths(subscription: CurrentSubscription | null, plan: Lasting | undefined): number {
  const [start, end] = [subscription?.currentPeriodStart, subscription?.currentPeriodEnd].map((time) =>
    Date.parse(time ?? ''),
  );
  // Missing or unreadable dates parse to NaN, which fails the comparison below, and so does a term
  // that rounds to 0. 30 days are 0.99 average months and give 1; 7 days give 0 and leave the
  // answer to the plan.
  const term = Math.round((end! - start!) / averageMonth);
  return term > 0 ? term : plan ? planDurationMonths(plan) : 0;
}

export function spansSeveralResets(plan: SubscriptionPlan): boolean {
  const { creditResetPeriodCount, creditResetPeriodUnit } = plan;
  if (!creditResetPeriodCount || !creditResetPeriodUnit) return false;
  const { value, unit } = normalizedDuration(plan);
  // With the longest lengths equal terms stay equal: a quarter is 93 days against a monthly reset
  // of 31, so it spans several, while a month is 31 against 31 and does not.
  return value * days[unit] > creditResetPeriodCount * days[creditResetPeriodUnit];
}

// ---- In words ----

export const periodLabel = ({ value, unit }: Period): string =>
  t(`subscription.planPeriod.${unit}.${value === 1 ? 'one' : 'other'}`, { count: value });

export function durationLabel(plan: Lasting): string {
  const duration = normalizedDuration(plan);
  const label = periodLabel(duration);
  // The singular label carries no number, so "Month" becomes "1 Month"; the plural already reads
  // "3 Months".
  return duration.value === 1 ? t('subscription.durationWithCount', { count: 1, unit: label }) : label;
}

// ---- Dates ----

/** An order counts from the day on which it is opened. */
export const orderStartDate = (): Date => new Date(new Date().setHours(0, 0, 0, 0));

/** The last day, in the calendar of this computer. */
export function periodEndDate(start: Date, plan: Lasting): Date {
  const { value, unit } = normalizedDuration(plan);
  const [year, month, day] = [start.getFullYear(), start.getMonth(), start.getDate()];
  // The start day counts too: a week from 1 March ends on 7 March, 1 + 7 - 1.
  if (unit === 'day' || unit === 'week') return new Date(year, month, day + value * days[unit] - 1);
  const endMonth = month + value * months[unit]!;
  // Day 0 of the following month is the last day of endMonth. Months beyond December roll into the
  // next year.
  const lastDay = new Date(year, endMonth + 1, 0).getDate();
  // Without the limit, 31 January plus a month would spill into March. Now it is min(31, 28) - 1,
  // so 27 February. A start on the 1st gives day 0, the end of the month before.
  return new Date(year, endMonth, Math.min(day, lastDay) - 1);
}

export const longDate = (date: Date): string =>
  date.toLocaleDateString(locale.value, { year: 'numeric', month: 'long', day: 'numeric' });

export const validityRange = (start: Date, plan: Lasting): string =>
  t('subscription.orderPeriodRange', { start: longDate(start), end: longDate(periodEndDate(start, plan)) });
