/*
 * Formats message times and tells days apart, by the calendar of the local time zone.
 */
import { formatDate, formatTime } from '#pages/kit/date-format.ts';
import type { Translate } from '#pages/messages/locale.ts';

/** Lines of the page's own have other ids. */
export const isServiceId = (id: string): boolean => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id);

/**
 * Without a previous time the empty default gives an invalid date, which equals no real day, so
 * the first message counts as another day.
 */
export const isOtherDay = (time: string, previousTime = ''): boolean =>
  new Date(time).toDateString() !== new Date(previousTime).toDateString();

export function formatLastReply(time: string, t: Translate): string {
  const midnight = (date: Date): number => new Date(date).setHours(0, 0, 0, 0);
  // A day on which the clocks change has 23 or 25 hours; 23 / 24 is 0.96, and rounding makes it
  // one whole day.
  const daysAgo = Math.round((midnight(new Date()) - midnight(new Date(time))) / 86_400_000);
  const day = daysAgo === 0 ? t('message.today') : daysAgo === 1 ? t('message.yesterday') : formatDate(time);
  return `${day} ${formatTime(time)}`;
}
