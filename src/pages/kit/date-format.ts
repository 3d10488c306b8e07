/*
 * Turns times into text for a locale, either by their age, by the calendar or through `Intl`.
 * Whatever the form, a time is first read by `dateOf`, and one that cannot be read ends as an
 * empty text. That reading goes through a shallow ref, so a computed or template that shows a date
 * depends on it. `followCalendar` triggers the ref when the day or the zone changes, and the texts
 * are made anew. Formatters are kept in a map that the whole module shares.
 */
import { onScopeDispose, shallowRef, triggerRef } from 'vue';
import { counted, useLocale, type Translate } from '#pages/messages/locale.ts';

/** What a date can be built from. A text or number that names no time is shown as nothing. */
export type Time = Date | number | string | null | undefined;

const formats = {
  date: { dateStyle: 'medium' },
  time: { timeStyle: 'short', hourCycle: 'h23' },
  dateTime: { dateStyle: 'medium', timeStyle: 'short', hourCycle: 'h23' },
  monthDay: { month: 'short', day: 'numeric' },
  longMonthDay: { month: 'long', day: 'numeric' },
  numeric: { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' },
} satisfies Record<string, Intl.DateTimeFormatOptions>;

const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;

export const formatDate = (time: Time, locale = pageLocale()): string => written(time, 'date', locale);
export const formatTime = (time: Time, locale = pageLocale()): string => written(time, 'time', locale);
export const formatDateTime = (time: Time, locale = pageLocale()): string => written(time, 'dateTime', locale);
export const formatMonthDay = (time: Time, length: 'short' | 'long' = 'short', locale = pageLocale()): string =>
  written(time, length === 'long' ? 'longMonthDay' : 'monthDay', locale);

/**
 * The age is written for less than a week; after that, or without a readable time, `formatDate`
 * decides.
 */
export const formatRelativeOrDate = (time: Time, locale = pageLocale()): string =>
  relativeTimeText(time, locale) ?? formatDate(time, locale);

export function formatRecentDate(time: Time, locale = pageLocale()): string {
  // Without a readable time this compares `undefined` with a year and is false; `written` then
  // gives the empty text.
  const isThisYear = dateOf(time)?.getFullYear() === new Date().getFullYear();
  return relativeTimeText(time, locale) ?? written(time, isThisYear ? 'monthDay' : 'date', locale);
}

export function formatLastActive(time: Time, translate: Translate, locale = pageLocale()): string {
  // For an unreadable time the age is NaN, each comparison below is false, and `written` returns
  // an empty text. A time in the future has a negative age and counts as just now.
  const age = ageOf(time);
  if (age < minute) return translate('agent.lastActive.justNow');
  if (age < hour) return translate(...counted('agent.lastActive.minutesAgo', { n: Math.trunc(age / minute) }));
  if (age < day) return translate(...counted('agent.lastActive.hoursAgo', { n: Math.trunc(age / hour) }));
  return written(time, 'numeric', locale);
}

export const formatChatTime = (time: Time, locale?: string): string =>
  calendarTime(time, locale || pageLocale(), false);
export const formatMessageTime = (time: Time, locale?: string): string =>
  calendarTime(time, locale || pageLocale(), true);

/** Nothing from a week on. */
function relativeTimeText(time: Time, locale: string): string | undefined {
  const age = ageOf(time);
  const isChinese = locale.startsWith('zh');
  // Cut off, not rounded: 61 minutes are 1 hour, and 9999 minutes are 6 days.
  const [minutes, hours, days] = [minute, hour, day].map((unit) => Math.trunc(age / unit));
  if (age < minute) return isChinese ? '刚刚' : 'just now';
  if (age < hour) return isChinese ? `${minutes} 分钟前` : `${minutes} min ago`;
  if (age < day) return isChinese ? `${hours} 小时前` : `${hours}h ago`;
  if (age < 7 * day) return isChinese ? `${days} 天前` : `${days}d ago`;
  return undefined;
}

const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/**
 * `namesToday` decides whether a time of today gets the word for it or the clock alone. Only the
 * exact locale `zh-Hans` is written in Chinese here.
 */
function calendarTime(time: Time, locale: string, namesToday: boolean): string {
  const date = dateOf(time);
  if (!date) return '';
  const isChinese = locale === 'zh-Hans';
  const clock = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  const now = new Date();
  // Compares calendar days, not spans of 24 hours: at 00:10, a time of 23:50 is already yesterday.
  // The constructor carries day 0 over to the last day of the month before.
  const isDaysAgo = (days: number): boolean =>
    date.toDateString() === new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).toDateString();
  if (isDaysAgo(0)) return namesToday ? `${isChinese ? '今天' : 'Today'} ${clock}` : clock;
  if (isDaysAgo(1)) return `${isChinese ? '昨天' : 'Yesterday'} ${clock}`;

  const isThisYear = date.getFullYear() === now.getFullYear();
  const dayOfMonth = twoDigits(date.getDate());
  if (isChinese) {
    const year = isThisYear ? '' : `${date.getFullYear()}年`;
    return `${year}${twoDigits(date.getMonth() + 1)}月${dayOfMonth}日 ${clock}`;
  }
  const year = isThisYear ? '' : `, ${date.getFullYear()}`;
  return `${months[date.getMonth()]} ${dayOfMonth}${year} ${clock}`;
}

const pageLocale = (): string => useLocale().locale.value;

/**
 * The ref holds a function that is never replaced; it is there to be triggered. `?? NaN` is needed
 * for null, which `Date` would read as the start of 1970.
 */
const dateReader = shallowRef((time: Time): Date | undefined => {
  const date = new Date(time ?? NaN);
  return Number.isNaN(date.getTime()) ? undefined : date;
});
const dateOf = (time: Time): Date | undefined => dateReader.value(time);

/** For the whole page: "Today" does not stay true over night, nor the hour on a journey. */
export function followCalendar(): void {
  const dayAndZone = (): string => `${new Date().toDateString()} ${new Date().getTimezoneOffset()}`;
  let known = dayAndZone();
  const look = (): void => {
    const now = dayAndZone();
    // The function stays the same, so an assignment would wake nobody; `triggerRef` reruns
    // whatever has read a date through it.
    if (now !== known) triggerRef(dateReader);
    known = now;
  };
  // Browsers slow down the timers of a page in the background, so a return to the window looks at
  // once.
  const minutes = setInterval(look, minute);
  window.addEventListener('focus', look);
  onScopeDispose(() => {
    clearInterval(minutes);
    window.removeEventListener('focus', look);
  });
}

/** Not a number, and so older than anything, for what names no time. */
const ageOf = (time: Time): number => Date.now() - (dateOf(time)?.getTime() ?? NaN);

const written = (time: Time, format: keyof typeof formats, locale: string): string => {
  // `format` of `Intl.DateTimeFormat` throws for an invalid date, so only a readable one gets
  // there.
  const date = dateOf(time);
  return date ? formatterOf(format, locale).format(date) : '';
};

/** Making one is slow, and a long list has hundreds of dates. */
const formatters = new Map<string, Intl.DateTimeFormat>();

function formatterOf(format: keyof typeof formats, locale: string): Intl.DateTimeFormat {
  // A formatter keeps the time zone it was made with; the offset in the key brings a new one after
  // a change of offset.
  const key = `${format} ${locale} ${new Date().getTimezoneOffset()}`;
  if (!formatters.has(key)) formatters.set(key, new Intl.DateTimeFormat(locale, formats[format]));
  return formatters.get(key)!;
}

const twoDigits = (value: number): string => String(value).padStart(2, '0');
