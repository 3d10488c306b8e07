/*
 * Turns the reset time of a usage window into two translated texts, a point in time and a span.
 * The monthly window counts whole days, the five-hour one hours and minutes. Time and translator
 * are passed in, so the same arguments give the same texts.
 */
import { formatMonthDay, formatTime } from '#pages/kit/date-format.ts';
import type { Translate } from '#pages/messages/locale.ts';
import type { UsageWindow } from '#pages/stores/account/account-self-service-api.ts';

export type WindowKind = 'fiveHour' | 'monthly';

const minute = 60_000;
const day = 24 * 60 * minute;

/** When the allowance is whole again, as a time and as a span from now; nothing when that is unknown. */
export function resetTexts(
  kind: WindowKind,
  { enabled, resetAt }: UsageWindow,
  now: number,
  t: Translate,
): [at: string, span: string] | undefined {
  // An absent or unreadable date gives NaN, which passes through `Math.max` and is caught in the
  // next line. A date in the past gives 0.
  const rest = Math.max(0, Date.parse(resetAt ?? '') - now);
  if (!enabled || Number.isNaN(rest)) return undefined;
  const time = formatTime(resetAt);
  if (kind === 'monthly')
    return [
      t('profile.limitWindow.monthlyResetsAt', { date: formatMonthDay(resetAt), time }),
      t('profile.limitWindow.resetInDays', { days: Math.floor(rest / day) }),
    ];
  // Rounded up, so 40 seconds read as one minute and not as none.
  return [t('profile.limitWindow.fiveHourResetsAt', { resetAt: time }), spanText(Math.ceil(rest / minute), t)];
}

/**
 * A part that is zero is left out: 125 gives 2 hours 5 minutes, 120 gives 2 hours, and 0 still
 * gives 0 minutes.
 */
function spanText(allMinutes: number, t: Translate): string {
  const hours = Math.floor(allMinutes / 60);
  const minutes = allMinutes % 60;
  if (hours === 0) return t('profile.limitWindow.resetInMinutes', { minutes });
  return minutes === 0
    ? t('profile.limitWindow.resetInHours', { hours })
    : t('profile.limitWindow.resetInHoursMinutes', { hours, minutes });
}
