/*
 * Checks how a Claude conversation is rebuilt from two inputs: the visible list of records and the
 * full stored records, wrapped in a ClaudeTranscript. Small builders link plain records through
 * parentUuid, so a case can state its expected result as uuids in order. The cases go from records
 * that the visible list leaves out, over unanswered endings and compactions, to the ends of
 * background tasks and the times of forked copies. Everything stays in memory, and no test depends
 * on another having run.
 */
import { describe, expect, test } from 'vitest';
import type { JsonObject } from '../../../kit/json.ts';
import {
  buildActivityMessages,
  isIncompleteTail,
  isStopHookCompleted,
  rebuildAcrossCompaction,
  rebuildClaudeTranscript,
} from './claude-compacted-history.ts';
import {
  annotateClaudeHistoryTiming,
  durationAssistantUuid,
  isUntrustedHistoryTimestamp,
} from './claude-history-timing.ts';
import { ClaudeTranscript } from './claude-transcript.ts';

const at = (second: number): string => new Date(second * 1000).toISOString();
/**
 * The content defaults to the uuid. `more` is spread last and into the record itself, so it can
 * add fields such as isMeta or origin, or replace the ones above.
 */
const user = (uuid: string, parentUuid: string | null, content: unknown = uuid, more: JsonObject = {}): JsonObject => ({
  type: 'user',
  uuid,
  parentUuid,
  message: { role: 'user', content },
  ...more,
});
/**
 * Unlike in the other builders, `more` goes into the message, where model, content and id belong.
 * The id comes from the uuid, so two answers count as separate messages unless a test gives them
 * the same id.
 */
const assistant = (uuid: string, parentUuid: string, second = 0, more: JsonObject = {}): JsonObject => ({
  type: 'assistant',
  uuid,
  parentUuid,
  timestamp: at(second),
  message: { id: `msg-${uuid}`, role: 'assistant', content: [{ type: 'text', text: uuid }], ...more },
});
/**
 * A compact_boundary is built with a null parent and names what came before it in
 * logicalParentUuid.
 */
const system = (uuid: string, parentUuid: string | null, subtype: string, more: JsonObject = {}): JsonObject => ({
  type: 'system',
  uuid,
  parentUuid,
  subtype,
  ...more,
});
const attachment = (uuid: string, parentUuid: string, value: JsonObject = { type: 'date' }): JsonObject => ({
  type: 'attachment',
  uuid,
  parentUuid,
  attachment: value,
});

/**
 * The result follows the order of the names, not that of the entries. With a repeated uuid the
 * first record wins, and a uuid that contains a space cannot be picked.
 */
const pick = (entries: JsonObject[], names: string): JsonObject[] =>
  names.split(' ').map((name) => entries.find(({ uuid }) => uuid === name)!);
/**
 * Gives an empty string for an empty list, which some cases expect.
 */
const names = (records: unknown[]): string => records.map((record) => (record as JsonObject).uuid).join(' ');

describe('what the visible list leaves out', () => {
  // The failure hangs from the prompt beside the answer, so the path to it bypasses both answers.
  // It happens at second 5: answers from second 6 come back, those from second 4 stay hidden.
  const retried = (second: number) => [
    user('ask', null),
    assistant('answer', 'ask', second),
    assistant('more', 'answer', second),
    system('failure', 'ask', 'api_error', { timestamp: at(5) }),
  ];
  const resumePrompt = { isMeta: true, timestamp: at(9) };
  // The cut-off records and the resume prompt are siblings under "ask", so the path through
  // "nothing" to "next" misses what was cut off. The rebuilt list has neither the resume prompt
  // nor, with two candidates, either of them.
  const resumed = (...cutOff: JsonObject[]) => [
    user('ask', null),
    ...cutOff,
    user('resume', 'ask', 'Continue from where you left off.', resumePrompt),
    assistant('nothing', 'resume', 9, { model: '<synthetic>', content: 'No response requested.' }),
    user('next', 'nothing'),
  ];

  // A row holds the stored records, the uuids that the visible list shows, and the uuids expected
  // after rebuilding. In the row with a later answer, "c" hangs from "x", an answer that the list
  // does not show, so "c" is not added as an unanswered prompt.
  test.each([
    ['an answer after a failed request', retried(6), 'ask failure', 'ask answer more failure'],
    ['but none from before it', retried(4), 'ask failure', 'ask failure'],
    ['an answer that was cut off', resumed(assistant('a', 'ask', 8)), 'ask nothing next', 'ask a nothing next'],
    ['but not one of two', resumed(assistant('a', 'ask'), assistant('b', 'ask')), 'ask next', 'ask next'],
    [
      'a prompt without an answer',
      [user('a', null), assistant('b', 'a'), user('c', 'b'), attachment('d', 'c')],
      'a b',
      'a b c d',
    ],
    [
      'but none before a later answer',
      [user('a', null), assistant('b', 'a'), assistant('x', 'b'), user('c', 'x')],
      'a b',
      'a b',
    ],
    [
      'the output of a command beside the path',
      [
        user('a', null),
        system('b', 'a', 'local_command', { content: '<local-command-stdout>x</local-command-stdout>' }),
        assistant('c', 'a'),
      ],
      'a c',
      'a b c',
    ],
  ])('%s', (_, entries, visible, expected) => {
    expect(names(rebuildClaudeTranscript(pick(entries, visible), new ClaudeTranscript(entries)))).toBe(expected);
  });

  test('an unanswered prompt is marked, and so is an answer that the hooks let pass', () => {
    // A summary that prevented nothing and carries no errors marks the answer before it. The
    // second summary differs by its stopReason alone, and "e" stays unmarked.
    const hook = { preventedContinuation: false, hookErrors: [], hookAdditionalContext: [] };
    const entries = [
      user('a', null),
      assistant('b', 'a'),
      attachment('c', 'b'),
      system('hook', 'c', 'stop_hook_summary', hook),
      system('time', 'hook', 'turn_duration', { durationMs: 5 }),
      user('d', 'time'),
      assistant('e', 'd'),
      system('stopped', 'e', 'stop_hook_summary', { ...hook, stopReason: 'no' }),
      user('f', 'e'),
    ];
    const rebuilt = rebuildClaudeTranscript(pick(entries, 'a b d e'), new ClaudeTranscript(entries)) as JsonObject[];
    // The duration record "time" and the unanswered prompt "f" are added, while the attachment and
    // both hook summaries stay out.
    expect(names(rebuilt)).toBe('a b time d e f');
    expect(names(rebuilt.filter(isStopHookCompleted))).toBe('b');
    expect(names(rebuilt.filter(isIncompleteTail))).toBe('f');
    // The duration finds its answer by going up the parents: from "time" over "hook" and the
    // attachment "c" to "b".
    const [time] = annotateClaudeHistoryTiming(pick(entries, 'time'), new ClaudeTranscript(entries)) as [JsonObject];
    expect(durationAssistantUuid(time)).toBe('b');
  });
});

// The last column is the uuid expected to be marked as an incomplete tail. The mark goes to the
// prompt "c", not to the last record: a call, or a result with no answer after it, still leaves
// "c" open. A command after "c" leaves nothing marked.
test.each([
  ['a prompt', [], 'c'],
  ['a command', [user('d', 'c', '<command-name>/x</command-name>')], ''],
  ['an answer', [assistant('d', 'c')], ''],
  ['a call', [assistant('d', 'c', 0, { content: [{ type: 'tool_use' }] })], 'c'],
  ['the result of a call', [assistant('d', 'c'), user('e', 'd', [{ type: 'tool_result' }])], 'c'],
])('a session that ends with %s', (_, rest, cutOff) => {
  const entries = [user('a', null), assistant('b', 'a'), user('c', 'b'), ...rest];
  const rebuilt = rebuildClaudeTranscript(entries, new ClaudeTranscript(entries)) as JsonObject[];
  expect(names(rebuilt.filter(isIncompleteTail))).toBe(cutOff);
});

describe('compactions', () => {
  const summary = { isCompactSummary: true };
  // Going back from "s2" leads over "boundary 2" to "4", "3", "s1" and "boundary 1", then to "2"
  // and "1". The record "1" is stored twice but must appear once in the result.
  const entries = [
    user('1', null),
    assistant('2', '1'),
    system('boundary 1', null, 'compact_boundary', { logicalParentUuid: '2' }),
    user('s1', 'boundary 1', 'summary', summary),
    user('3', 's1'),
    attachment('4', '3'),
    user('1', null), // written again by the second compaction
    system('boundary 2', null, 'compact_boundary', { logicalParentUuid: '4' }),
    user('s2', 'boundary 2', 'summary', summary),
  ];
  // After a compaction the visible list holds just the last boundary and its summary.
  const visible = entries.slice(-2);

  test('a session that was compacted twice begins with its first message', () => {
    const rebuilt = rebuildAcrossCompaction(visible, new ClaudeTranscript(entries));
    // The attachment "4" links the second boundary to "3" but is not itself shown.
    expect(rebuilt.map((record) => (record as JsonObject).uuid)).toEqual([
      '1',
      '2',
      'boundary 1',
      's1',
      '3',
      'boundary 2',
      's2',
    ]);
  });

  test('what was typed in a terminal while the agent worked is kept', () => {
    // The rebuilt prompt takes its uuid from source_uuid, so it is called "typed" and not "queued"
    // like the attachment that stores it.
    const typed = { type: 'queued_command', prompt: 'And that', origin: { kind: 'human' }, source_uuid: 'typed' };
    const stored = [
      user('ask', null),
      attachment('queued', 'ask', typed),
      assistant('answer', 'queued'),
      system('boundary', null, 'compact_boundary', { logicalParentUuid: 'answer' }),
      user('summary', 'boundary', 'summary', summary),
    ];
    const rebuilt = rebuildAcrossCompaction(stored.slice(-2), new ClaudeTranscript(stored));
    expect(rebuilt[1]).toMatchObject({ type: 'user', uuid: 'typed', message: { role: 'user', content: 'And that' } });
    // The five are the prompt, the typed message, the answer, the boundary and the summary.
    expect(rebuilt).toHaveLength(5);
  });

  test('tools that were called together keep their results', () => {
    // The shared id makes the three calls parts of one message, though they are stored as separate
    // records.
    const call = { id: 'msg', content: [{ type: 'tool_use' }] };
    const result = [{ type: 'tool_result' }];
    const stored = [
      user('ask', null),
      assistant('call 1', 'ask', 0, call),
      assistant('call 2', 'call 1', 0, call),
      assistant('call 3', 'call 2', 0, call),
      user('result 2', 'call 2', result),
      user('result 1', 'call 1', result),
      user('result 3', 'call 3', result),
      assistant('answer', 'result 2'),
      system('boundary', null, 'compact_boundary', { logicalParentUuid: 'answer' }),
      user('summary', 'boundary', 'summary', summary),
    ];
    const rebuilt = rebuildAcrossCompaction(stored.slice(-2), new ClaudeTranscript(stored));
    // The parents of "answer" lead over "result 2", "call 2" and "call 1" to "ask", so "call 3"
    // and two results lie beside that path. The calls must come together, then the results from
    // beside the path, and last the one that "answer" hangs from.
    expect(rebuilt.map((record) => (record as JsonObject).uuid)).toEqual([
      'ask',
      'call 1',
      'call 2',
      'call 3',
      'result 1',
      'result 3',
      'result 2',
      'answer',
      'boundary',
      'summary',
    ]);
  });

  // The rows break one link at a time: no boundary in the list, a boundary that is not stored, "3"
  // removed from under "4", "3" and "4" as each other's parents, the first boundary pointing
  // forward to "3", and a blank logical parent. toSpliced and with return copies, so the shared
  // entries stay whole.
  test.each([
    ['claude_compaction_boundary_missing', [], entries],
    ['claude_compaction_boundary_unavailable', visible, entries.slice(0, 3)],
    ['claude_compaction_parent_unavailable', visible, entries.toSpliced(4, 1)],
    ['claude_compaction_parent_cycle', visible, entries.with(4, user('3', '4'))],
    ['claude_compaction_boundary_cycle', visible, entries.with(2, { ...entries[2], logicalParentUuid: '3' })],
    ['claude_compaction_parent_missing', visible, entries.with(2, { ...entries[2], logicalParentUuid: ' ' })],
  ])('%s', (reason, list, transcript) => {
    expect(() => rebuildAcrossCompaction(list, new ClaudeTranscript(transcript))).toThrow(reason);
  });
});

test('the end of a task that was told within a turn is known to the view of tasks alone', () => {
  const notice = (id: string, status: string): JsonObject => ({
    type: 'queued_command',
    commandMode: 'task-notification',
    prompt: `<task-notification><task-id>${id}</task-id><status>${status}</status></task-notification>`,
  });
  const told: JsonObject = { ...notice('t1', 'completed'), source_uuid: 'listed' };
  // The list shows the notice as a user message named by its source_uuid, while the transcript
  // stores it as the attachment "absorbed".
  const listed = user('listed', null, told.prompt, { origin: { kind: 'task-notification' } });
  const entries = [
    user('ask', null),
    attachment('absorbed', 'ask', told),
    { type: 'queue-operation', operation: 'remove', reason: 'absorbed_mid_turn', content: told.prompt },
    assistant('a', 'ask'),
    attachment('waited', 'a', notice('t2', 'failed')),
    assistant('b', 'waited'),
  ];
  const transcript = new ClaudeTranscript(entries);
  const presentation = rebuildClaudeTranscript(pick([...entries, listed], 'ask listed a b'), transcript);
  // "listed" disappears because its notice was taken up within the turn, and "waited" comes in
  // from the transcript. The view of tasks then adds "absorbed" at the end, so the end of t1 is
  // not lost.
  expect(names(presentation)).toBe('ask a waited b');
  expect(names(buildActivityMessages(presentation, transcript))).toBe('ask a waited b absorbed');
});

test('the end of a task that was told between two steps begins no turn in a fork, which has no notes of the queue', () => {
  const prompt = '<task-notification><task-id>t1</task-id><status>completed</status></task-notification>';
  const entries = [
    user('ask', null),
    assistant('call', 'ask'),
    user('result', 'call', [{ type: 'tool_result' }]),
    attachment('told', 'result', { type: 'queued_command', commandMode: 'task-notification', prompt }),
    assistant('answer', 'told'),
  ];
  // The listed message and the stored attachment share the uuid "told". It is built by hand
  // because pick would return the attachment.
  const visible = [...pick(entries, 'ask call result'), user('told', null, prompt), ...pick(entries, 'answer')];
  // Index 3 is "told", after the three picked records. Without this origin it would be a plain
  // user message.
  visible[3]!.origin = { kind: 'task-notification' };
  expect(names(rebuildClaudeTranscript(visible, new ClaudeTranscript(entries)))).toBe('ask call result answer');
});

test('a task that was stopped when nothing more was said is known to the view of tasks', () => {
  const content = '<task-notification><task-id>t1</task-id><status>killed</status></task-notification>';
  // The queue note is the sole trace of the end: no attachment and no user message repeats it, so
  // the message must be made from the note.
  const entries = [user('ask', null), { type: 'queue-operation', operation: 'enqueue', content }];
  const messages = buildActivityMessages([entries[0]], new ClaudeTranscript(entries));
  expect(messages.at(-1)).toMatchObject({ origin: { kind: 'task-notification' }, message: { content } });
});

test.each(['completed', 'stopped'])(
  'a task ended when and as it was noted, not as the agent reads later: %s',
  (later) => {
    const end = (status: string): string =>
      `<task-notification><task-id>t1</task-id><tool-use-id>u1</tool-use-id><status>${status}</status></task-notification>`;
    const read = user('read', 'ask', end(later), { timestamp: at(60), origin: { kind: 'task-notification' } });
    const noted = { type: 'queue-operation', operation: 'enqueue', content: end('completed'), timestamp: at(5) };
    // The end is noted at second 5 and again at 59, and the agent reads it at 60. The first note
    // decides both time and status, while the uuid stays that of the message read.
    const entries = [user('ask', null), noted, { ...noted, content: end(later), timestamp: at(59) }, read];
    const messages = buildActivityMessages([entries[0], read], new ClaudeTranscript(entries));
    expect(messages[1]).toMatchObject({ uuid: 'read', timestamp: at(5), message: { content: end('completed') } });
  },
);

// The title is written at second 1. A copy with that same time is untrusted, and one from second 2
// is trusted, unless originalTimestampPreserved says otherwise: true or false outweighs the
// comparison.
test.each([
  [{}, 1, true],
  [{ originalTimestampPreserved: true }, 1, false],
  [{ originalTimestampPreserved: false }, 2, true],
  [{}, 2, false],
])('a copy with %j from second %i has an untrusted time: %s', (fork, moment, expected) => {
  const title = { type: 'custom-title', uuid: 'title', sessionId: 's', timestamp: at(1) };
  const forkedFrom = { sessionId: 'source', messageUuid: 'm', ...fork };
  const copy = user('a', null, 'text', { sessionId: 's', timestamp: at(moment), forkedFrom });
  const [annotated] = annotateClaudeHistoryTiming([copy], new ClaudeTranscript([title, copy])) as [JsonObject];
  expect(isUntrustedHistoryTimestamp(annotated)).toBe(expected);
});

test('of a fork that kept all other times, the last record has that of the fork', () => {
  const forkedFrom = { sessionId: 'source', messageUuid: 'm' };
  const copies = [1, 2].map((moment) =>
    user(`${moment}`, null, 'text', { sessionId: 's', timestamp: at(moment), forkedFrom }),
  );
  // The title shares second 2 with the last copy, so that copy alone is untrusted; the one from
  // second 1 keeps its time.
  const title = { type: 'custom-title', uuid: 'title', sessionId: 's', timestamp: at(2) };
  const annotated = annotateClaudeHistoryTiming(copies, new ClaudeTranscript([...copies, title])) as JsonObject[];
  expect(annotated.map(isUntrustedHistoryTimestamp)).toEqual([false, true]);
});
