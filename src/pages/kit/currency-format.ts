/*
 * Writes an amount of money by the rules of a locale, and as a plain number with its code when
 * `Intl` refuses the input.
 */
import { useLocale } from '#pages/messages/locale.ts';

export interface CurrencyFormatOptions {
  readonly locale?: string;
  /** Whole amounts without decimals. */
  readonly compact?: boolean;
  readonly currencyDisplay?: Intl.NumberFormatOptions['currencyDisplay'];
}

export function formatCurrency(
  amount: number,
  currencyCode?: string | null,
  { locale = useLocale().locale.value, compact = false, currencyDisplay = 'narrowSymbol' }: CurrencyFormatOptions = {},
): string {
  const currency = currencyCode || 'USD';
  // With `compact`, 20 gives "$20", but 20.5 still gives "$20.50".
  const minimumFractionDigits = compact && Number.isInteger(amount) ? 0 : 2;
  try {
    return new Intl.NumberFormat(locale, {
      style: 'currency',
      currency,
      currencyDisplay,
      minimumFractionDigits,
      maximumFractionDigits: 2,
    }).format(amount);
  } catch {
    // A malformed code such as "??" makes the constructor throw; 3 then becomes "3.00 ??".
    return `${amount.toFixed(minimumFractionDigits)} ${currency}`;
  }
}
