import type { LocaleCode } from '#pages/messages/locale.ts';

/** As many digits as a small place holds. */
export const formatCompactTokenCount = (count: number, locale: LocaleCode): string =>
  count < 1000
    ? count.toLocaleString(locale)
    : `${(count / 1000).toLocaleString(locale, { maximumFractionDigits: 1 })}k`;
