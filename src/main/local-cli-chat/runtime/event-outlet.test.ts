import { expect, test } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import { BatchingEventOutlet } from './event-outlet.ts';

const event = (type: 'item.delta' | 'runtime.snapshot.changed' | 'turn.completed', revision: number): UnifiedEvent =>
  ({ type, revision }) as UnifiedEvent;

test('text waits 50 ms for more of it; everything else takes it along at once', async () => {
  const clock = new ManualClock();
  const outlet = new BatchingEventOutlet(clock);
  const batches: number[][] = [];
  outlet.emit([event('turn.completed', 1)]);
  outlet.setSink((batch) => {
    batches.push(batch.map(({ revision }) => revision));
    if (batch[0]?.revision === 2) outlet.emit([event('turn.completed', 6)]);
  });
  outlet.emit([event('item.delta', 2)]);
  await clock.advance(30);
  outlet.emit([event('runtime.snapshot.changed', 3)]);
  outlet.emit([]);
  expect(batches).toEqual([[1]]);
  outlet.emit([event('turn.completed', 4), event('runtime.snapshot.changed', 5)]);
  // What the receiver causes comes behind what it is just getting.
  expect(batches).toEqual([[1], [2, 3], [4, 5], [6]]);
  outlet.emit([event('item.delta', 7)]);
  await clock.advance(49);
  outlet.emit([event('item.delta', 8)]);
  expect(batches).toHaveLength(4);
  await clock.advance(1);
  expect(batches.at(-1)).toEqual([7, 8]);
  await clock.advance(100);
  expect(batches).toHaveLength(5);
});
