/*
 * Pins down the byte estimate for plain values and the order in which the cache gives sessions up.
 */
import { expect, test } from 'vitest';
import { estimateRetainedBytes, HistoryMemoryCache } from './history-memory-cache.ts';

const circle: { self?: object } = {};
circle.self = circle;

test.for<[unknown, number]>([
  ['abc', 6],
  [[1, true], 52],
  [{ a: 'xy' }, 46],
  [circle, 48],
  [null, 0],
])('%o takes about %i bytes', ([value, bytes]) => {
  expect(estimateRetainedBytes(value)).toBe(bytes);
});

test('the sessions used last stay, and those that have to', () => {
  const cache = new HistoryMemoryCache(2, 100);
  cache.record('codex:a', '');
  cache.record('codex:b', '');
  cache.record('codex:c', '');
  cache.touch('codex:b');
  expect(cache.prune((key) => key === 'codex:a')).toEqual(['codex:c']);
  cache.record('codex:a', 'x'.repeat(60));
  // The 60 characters count as 120 bytes, above the limit of 100. Since a must stay, b goes
  // although it holds 0 bytes.
  expect(cache.prune((key) => key === 'codex:a')).toEqual(['codex:b']);
  expect(cache.prune(() => true)).toEqual([]);
});
