/*
 * Plays histories, which are lists of named steps with a number each, against two simulated
 * worlds: a chat joined to its session execution, and the sidebar's lists. A search over many
 * histories and a replay of one written out both give undefined when nothing went wrong.
 */
import { expect, test, vi } from 'vitest';
import { parse } from '#pages/kit/testing/histories.ts';
import { findFailure as findFailureInLists } from './lists.ts';
import { findFailure, play } from './world.ts';

vi.mock('#main/kit/folder-looks.ts', () => ({ folderLooks: { find: async () => true, onReturn: () => {} } }));

test('nothing is lost, shown twice or sent twice, in whatever order things happen', async () => {
  expect(await findFailure(1, 40)).toBeUndefined();
});

test('a first message leaves once when its page is loaded anew while the agent starts', async () => {
  const history =
    'rest 0, send 0, answer 0, answer 0, reload 0, answer 1, answer 1, answer 1, answer 1, answer 1, send 0';
  expect(await play(parse(history))).toBeUndefined();
});

test('a message is shown once when it leaves right after a stop has given back those that waited', async () => {
  // The first message is being worked on when five more follow, so these are there to be given
  // back at cancel 0; the seventh is sent after one further answer.
  const send = 'send 0, rest 0';
  const history = `rest 0, ${send}, work 0, ${Array(5).fill(send).join(', ')}, cancel 0, answer 0, send 0, answer 2, answer 2, rest 0`;
  expect(await play(parse(history))).toBeUndefined();
});

test('the lists of a page that has listened are those of one that is opened anew', async () => {
  expect(await findFailureInLists(1, Number(process.env.COUNT ?? 400))).toBeUndefined();
});
