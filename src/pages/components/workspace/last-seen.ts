/*
 * Tells how long ago a device was seen, in minutes, hours or days.
 */
import { counted, type Translate } from '#pages/messages/locale.ts';

const minute = 60_000;

/** Rounded to the nearest unit, and at least a minute. */
export function lastSeenText(time: string | null | undefined, t: Translate): string {
  // A missing time is parsed as an empty text and gives NaN, like an unreadable one.
  const age = Date.now() - Date.parse(time ?? '');
  if (Number.isNaN(age)) return t('devices.lastSeenUnknown');
  const minutes = Math.max(1, Math.round(age / minute));
  if (minutes < 60) return t(...counted('devices.minutesAgo', { count: minutes }));
  // Rounds the rounded minutes: 90 become 2 hours.
  const hours = Math.round(minutes / 60);
  if (hours < 24) return t(...counted('devices.hoursAgo', { count: hours }));
  return t(...counted('devices.daysAgo', { count: Math.round(hours / 24) }));
}
