/*
 * Checks how an age is rounded and put into units, and what is said when there is no usable time.
 */
import { expect, it } from 'vitest';
import { lastSeenText } from './last-seen.ts';

const minute = 60_000;
/**
 * Stands in for the translation and shows the chosen key with its count.
 */
const t = (key: string, values?: object): string => [key, ...Object.values(values ?? {})].join(' ');

it.each([
  [0.5, 'devices.minutesAgoOne 1'],
  [59.4, 'devices.minutesAgo 59'],
  [90, 'devices.hoursAgo 2'],
  [36 * 60, 'devices.daysAgo 2'],
])('%s minutes are "%s"', (minutes, text) => {
  expect(lastSeenText(new Date(Date.now() - minutes * minute).toISOString(), t)).toBe(text);
});

it('a device that was never seen has no time', () => {
  expect([lastSeenText(null, t), lastSeenText('soon', t)]).toEqual(Array(2).fill('devices.lastSeenUnknown'));
});
