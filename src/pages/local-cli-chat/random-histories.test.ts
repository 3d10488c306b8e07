/*
 * Plays histories of events through the chat and expects none to break it. One test searches
 * through `findFailure`, the other parses written histories and plays them in their given order;
 * in both, undefined means that no failure was found.
 */
import { expect, test } from 'vitest';
import { parse } from '#pages/kit/testing/histories.ts';
import { findFailure, play } from './testing/random-world.ts';

test('nothing is lost, shown twice or sent elsewhere, in whatever order things happen', async () => {
  expect(await findFailure(1, 500)).toBeUndefined();
});

/** Rare histories on which the chat has failed before. */
test.for([
  [
    'a snapshot that is older than the stored history',
    'begin 9, answer 0, serve 4, open 7, speak 11, send 9, store 5, open 1, answer 4, answer 5, answer 9',
  ],
  [
    'late news of a turn that has given way',
    'enter 3, answer 2, answer 1, open 9, answer 8, answer 4, begin 11, speak 11, send 4, answer 10, answer 0, finish 7, answer 5, answer 7, event 6',
  ],
  ['two turns without an answer', 'begin 4, begin 11, finish 7, begin 8, finish 5'],
  [
    'what has returned from the queue leaves again before the next news of it',
    'send 1, send 1, rest 4, crash 5, event 1, event 6, send 11, answer 11',
  ],
  ['a session that begins while the lists are read', 'event 0, focus 2, switchAccount 7, send 10, answer 4'],
])('%s', async ([, history]) => {
  // The first member of each row only fills `%s` in the title, so the destructuring skips it.
  expect(await play(parse(history!))).toBeUndefined();
});
