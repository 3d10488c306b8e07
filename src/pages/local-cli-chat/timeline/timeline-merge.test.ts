/*
 * Holds the merging of stored and live versions to one rule: what happened once shows once, in its
 * place, with the best that either version knows. Small builders make items and turns with fixed
 * times, the merge functions join them, and most results are flattened to short strings that show
 * ids, texts and order together. Errors, subagent conversations and activity summaries have cases
 * of their own, since they are merged by other functions.
 */
import { describe, expect, test } from 'vitest';
import type {
  ContentItemOf,
  UnifiedContentItem,
  UnifiedError,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { textOf } from '../testing/fake-host.ts';
import { mergeSessionActivitySummaries } from './activity-merge.ts';
import {
  mergeEndedTurn,
  mergeSeenTurns,
  ownersOfMessages,
  subagentTurnsCover,
  withoutForeignMessages,
} from './timeline-merge.ts';
import { combineTurnErrors, mergeMatchedTurns, mergeTurnVersions } from './turn-merge.ts';

/**
 * Seconds after one fixed instant, so the order of turns and the gaps between them can be read off
 * the small numbers in each case.
 */
const at = (seconds: number): string => new Date(Date.UTC(2026, 0, 1) + seconds * 1000).toISOString();
const common = { turnId: '', status: 'completed' as const };
const parts = (text: string) => [{ type: 'text' as const, text }];
/**
 * Stored and live messages share the id 'user' unless a case passes another; 'u' makes the two
 * versions differ in it.
 */
const asked = (text: string, itemId = 'user'): UnifiedContentItem => ({
  ...common,
  itemId,
  type: 'user_message',
  parts: parts(text),
});
const said = (itemId: string, text: string): UnifiedContentItem => ({
  ...common,
  itemId,
  type: 'assistant_message',
  stage: 'final',
  parts: parts(text),
});
const tool = (itemId: string): UnifiedContentItem => ({
  ...common,
  itemId,
  type: 'tool_call',
  callId: itemId,
  toolName: 'Read',
});
const failed = (error: UnifiedError): UnifiedContentItem => ({ ...common, itemId: 'error', type: 'error', error });
const error: UnifiedError = { category: 'model', code: 'rate_limit_exceeded', message: 'slow down', retryable: true };

const turn = (
  turnId: string,
  start: number,
  items: UnifiedContentItem[],
  more?: Partial<UnifiedTurn>,
): UnifiedTurn => ({
  turnId,
  status: 'completed',
  itemsView: 'full',
  items,
  origin: 'human',
  startedAt: at(start),
  completedAt: at(start + 2),
  ...more,
});
/**
 * One string for each turn: its id, then the text of each item, or the item's id where it has no
 * text. A tool call 't' thus shows as 't' in 's2 yes done t'.
 */
const told = (turns: readonly UnifiedTurn[]): string[] =>
  turns.map(({ turnId, items }) => [turnId, ...items.map((item) => textOf(item) || item.itemId)].join(' '));

test('a picture is shown as it was sent, whatever its file holds by now', () => {
  const picture = (resourceId: string, localPath: string, displayPath?: string) => ({
    type: 'resource' as const,
    resource: {
      resourceId,
      kind: 'image' as const,
      name: `${resourceId}.png`,
      localPath,
      ...(displayPath && { displayPath }),
      preview: 'image' as const,
      availability: 'available' as const,
    },
  });
  const message = (resource: ReturnType<typeof picture>) => ({
    ...(asked('look') as ContentItemOf<'user_message'>),
    parts: [...parts('look'), resource],
  });
  const seen = turn('live', 0, [message(picture('screen', '/screen.png', '/screen.png')), said('m1', 'done')]);
  const stored = turn('stored', 0, [message(picture('copy', '/kept/copy.png')), said('m1', 'done')]);
  // The name comes from the seen picture and the path from the stored one. The empty object
  // accepts whatever the text part holds, but the array must still have two entries, so a picture
  // that shows twice fails.
  expect(mergeTurnVersions(seen, stored).items[0]).toMatchObject({
    parts: [{}, { resource: { name: 'screen.png', localPath: '/kept/copy.png' } }],
  });
});

describe('a turn that was seen and is stored under another id shows once', () => {
  // Both turns have the same question and answer, so text alone cannot tell them apart: only the
  // answer's id or the time leads to s2. The cases share this list, so a merge must not change it.
  const stored = [
    turn('s1', 0, [asked('yes'), said('m1', 'done')]),
    turn('s2', 10, [asked('yes'), said('m2', 'done')]),
  ];
  test.for<[string, UnifiedTurn, string[]]>([
    ['known by its answer', turn('live', 10, [asked('yes', 'u'), said('m2', 'done')]), ['s1 yes done', 's2 yes done']],
    [
      'known by message and time, with what only the live one has',
      turn('live', 10, [asked('yes', 'u'), said('x', 'done'), tool('t')], { usage: { totalTokens: 5 } }),
      ['s1 yes done', 's2 yes done t'],
    ],
    [
      'alike, but later than both',
      turn('live', 20, [asked('yes', 'u'), said('m3', 'done')]),
      ['s1 yes done', 's2 yes done', 'live yes done'],
    ],
    [
      'stopped before the agent said anything',
      turn('live', 20, [asked('no', 'u')], { status: 'cancelled' }),
      ['s1 yes done', 's2 yes done', 'live no'],
    ],
  ])('%s', ([, seen, expected]) => {
    // Without anchors, a live turn that matches nothing is placed by its start: 20 is later than 0
    // and 10, so it comes last.
    expect(told(mergeSeenTurns(stored, [seen]))).toEqual(expected);
    // The turn takes this way when it is the agent's last one and has ended. Both ways have to
    // give the same conversation, or a turn would jump or double when it passes from one to the
    // other.
    expect(told(mergeEndedTurn(stored, seen))).toEqual(expected);
  });
});

test('a command that is sent twice shows twice before the agent has stored either', () => {
  const [first, second] = [1, 2].map((place) =>
    turn(`live${place}`, place, [asked('/help', `user:${place}`), said(`m${place}`, 'done')], {
      completedAt: undefined,
    }),
  );
  // With no history the first turn goes in as it is. The second has the same text and begins one
  // second later, yet its ids differ, so it must be added behind the first and not merged into it.
  expect(told(mergeEndedTurn(mergeSeenTurns([], [first!]), second!))).toEqual(['live1 /help done', 'live2 /help done']);
});

test('a failed attempt gives way to the one that followed it at once', () => {
  // The attempt ends at second 1 and the success begins at second 3 with the same message.
  const attempt = turn('live', 0, [asked('go'), failed(error)], { status: 'failed', error, completedAt: at(1) });
  const success = turn('stored', 3, [asked('go'), said('m', 'done')]);
  const [merged, ...others] = mergeSeenTurns([success], [attempt]);
  expect(others).toEqual([]);
  expect(merged).toMatchObject({ turnId: 'stored', status: 'completed' });
  // `toMatchObject` ignores additional properties, so a leftover error has to be ruled out
  // separately.
  expect(merged).not.toHaveProperty('error');
  expect(told([merged!])).toEqual(['stored go done']);
});

test('turns that the history does not have stand where they were seen', () => {
  const history = [turn('a', 0, [asked('a')]), turn('d', 30, [asked('d')])];
  const seen = [turn('c', 20, [asked('c')]), turn('b', 10, [asked('b')])];
  const anchors = { b: { afterTurnId: 'a' }, c: { afterTurnId: 'b' } };
  // c is listed first, but its anchor b has no place yet, so it waits. The same pass puts b behind
  // a, and the next one puts c behind b.
  expect(mergeSeenTurns(history, seen, anchors).map(({ turnId }) => turnId)).toEqual(['a', 'b', 'c', 'd']);
  const lost = { b: { afterTurnId: 'x' }, c: { afterTurnId: 'y' } };
  // Neither anchor is in the list, so the passes stop without progress and the start times decide:
  // c at 20 goes between 0 and 30, then b at 10 between 0 and 20.
  expect(mergeSeenTurns(history, seen, lost).map(({ turnId }) => turnId)).toEqual(['a', 'b', 'c', 'd']);
  // A message that no agent got stays between them, whichever of their ids the anchor has.
  const unsent = turn('input:b', 10, [asked('b')], { status: 'failed' });
  // The anchor d would put it last. `mergeSeenTurns` leaves the anchor of an unsent message aside
  // and goes by its start, 10, between 0 and 30; `mergeEndedTurn` takes no anchors at all.
  for (const merged of [
    mergeSeenTurns(history, [unsent], { 'input:b': { afterTurnId: 'd' } }),
    mergeEndedTurn(history, unsent),
  ])
    expect(merged.map(({ turnId }) => turnId)).toEqual(['a', 'input:b', 'd']);
});

test('answers stay among the work that they belong to', () => {
  const seen = turn('live', 0, [asked('go'), said('m1', 'first'), tool('t1'), said('m2', 'second')]);
  const stored = turn('stored', 0, [asked('go'), tool('t1'), said('m2', 'second')]);
  // The stored version lacks 'first'. It has to come in before t1, where it was seen, and not
  // behind the stored items.
  expect(told([mergeMatchedTurns(seen, stored)])).toEqual(['stored go first t1 second']);
});

test('an edit that has failed shows once, though only the live version calls it one', () => {
  const edit: UnifiedContentItem = { ...common, itemId: 't1', type: 'file_change', status: 'failed', changes: [] };
  const seen = turn('live', 0, [asked('go'), edit, said('m1', 'done')]);
  const stored = turn('stored', 0, [asked('go'), tool('t1'), said('m1', 'done')]);
  // Both versions have an item t1, but of different type and status; a merge that went by these
  // would show the edit twice.
  expect(told([mergeMatchedTurns(seen, stored)])).toEqual(['stored go t1 done']);
});

test('an answer that the history has in another turn is left out, unless it has it twice', () => {
  const history = [turn('a', 0, [said('1', 'one'), said('2', 'two')]), turn('b', 9, [said('2', 'two')])];
  const other = turn('live', 20, [said('1', 'one'), said('2', 'two'), said('3', 'three')]);
  // Answer 1 belongs to a alone and is left out of the live turn. Answer 2 stands in a and b, so
  // its owner is undefined and it stays; 3 has no owner at all and stays too.
  expect(told([withoutForeignMessages(other, ownersOfMessages(history))])).toEqual(['live two three']);
});

test('of two errors the telling one wins', () => {
  const refused = { ...error, code: 'upstream_invalid_request' };
  const full = { ...error, code: 'context_compaction_thrashed' };
  expect(combineTurnErrors(refused, full)).toBe(full);
  // Here the first error keeps its own code and message and only gains the details that it lacked.
  expect(combineTurnErrors(error, { ...full, details: 'more' })).toEqual({ ...error, details: 'more' });
});

test('the stored words of a subagent count once they are all there', () => {
  const live = turn('live', 0, [said('1', 'first'), said('2', 'last')]);
  // Both turns are completed, so it is the missing 'last' that makes the answer false. The ids
  // differ throughout: the words count, and they may be spread over several stored turns.
  expect(subagentTurnsCover([turn('a', 0, [said('x', 'first')])], live)).toBe(false);
  expect(subagentTurnsCover([turn('a', 0, [said('x', 'first')]), turn('b', 1, [said('y', 'last')])], live)).toBe(true);
});

test('an activity is told by whoever has seen more of its runs, and stopped by whoever runs it', () => {
  const entry = { activityId: '1', kind: 'subagent', title: 'Search', status: 'running', stoppable: false } as const;
  const summary = (subagent: object) => ({
    plan: { steps: [], completedCount: 0, totalCount: 0 },
    revision: '1',
    subagents: [{ ...entry, ...subagent }],
    backgroundTasks: [],
    skillInvocations: [],
    mcpInvocations: [],
  });
  const stored = summary({ runCount: 3, description: 'stored' });
  // Three runs beat two, so count and description are the stored ones, while `stoppable` comes
  // from the second summary although it has seen less.
  expect(mergeSessionActivitySummaries(stored, summary({ runCount: 2, stoppable: true }))?.subagents).toEqual([
    { ...entry, runCount: 3, description: 'stored', stoppable: true },
  ]);
  // With four runs the second summary wins, and the description it lacks is filled in from the
  // stored one.
  expect(mergeSessionActivitySummaries(stored, summary({ runCount: 4 }))?.subagents).toMatchObject([
    { runCount: 4, description: 'stored' },
  ]);
});
