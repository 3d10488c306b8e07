import { createHash, randomUUID } from 'node:crypto';

/** The same UUID for the same words in every run. */
export function stableId(...words: string[]): string {
  const hex = createHash('sha256').update(words.join('\n')).digest('hex');
  return [hex.slice(0, 8), hex.slice(8, 12), `4${hex.slice(13, 16)}`, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join(
    '-',
  );
}

/** Changes whenever its record does; whoever changes the record sends back the one he knows. */
export const newStamp = (): string => randomUUID().replaceAll('-', '');

const DAY = 24 * 60 * 60 * 1000;
export const daysFromNow = (days: number): string => new Date(Date.now() + days * DAY).toISOString();
export const hoursFromNow = (hours: number): string => daysFromNow(hours / 24);
