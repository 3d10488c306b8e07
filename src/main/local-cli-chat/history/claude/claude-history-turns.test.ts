/*
 * Feeds small hand-made records to the builder of turns and compares what comes out. The helpers
 * at the top make prompts, answers, tool calls and results; the tables put them together into
 * sessions, and most expectations are written as a one-line outline of each turn. The groups cover
 * how a turn ends, what begins one, what the user's words become, and which file changes are told.
 * Skill names are collected first and then handed to the builder as an option.
 */
import { describe, expect, test } from 'vitest';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { JsonObject } from '../../../kit/json.ts';
import { buildClaudeHistoryTurns, type ClaudeHistoryOptions } from './claude-history-turns.ts';
import { classifyClaudeUserPrompt, collectManagedSkillNames } from './claude-user-prompts.ts';

const entry = {
  session: { vendorType: 'claude_code', nativeSessionId: 'session' },
  workingDirectory: '/work',
} as const;
const user = (uuid: string, content: unknown, more: JsonObject = {}) => ({
  type: 'user',
  uuid,
  message: { role: 'user', content },
  ...more,
});
/**
 * The last argument overrides fields of the inner message. Each uuid gets a message id of its own,
 * so two answers count as separate messages unless a test gives them the same id.
 */
const assistant = (uuid: string, content: JsonObject[], message: JsonObject = {}) => ({
  type: 'assistant',
  uuid,
  message: { id: `msg-${uuid}`, role: 'assistant', model: 'm1', content, ...message },
});
const text = (words: string) => ({ type: 'text', text: words });
const toolUse = (id: string, name = 'Read', input: JsonObject = {}) => ({ type: 'tool_use', id, name, input });
const toolResult = (id: string, more: JsonObject = {}) =>
  user(`result-${id}`, [{ type: 'tool_result', tool_use_id: id, content: 'out', ...more }]);
const result = (more: JsonObject = {}) => ({ type: 'result', subtype: 'success', ...more });
const end = { stop_reason: 'end_turn' };
/**
 * The words alone do not reveal a failure. What tells it are the synthetic model and the two
 * fields beside the message.
 */
const refusal = {
  ...assistant('a', [text("There's an issue with the selected model.")], { model: '<synthetic>' }),
  error: 'model_not_found',
  isApiErrorMessage: true,
};
const ask = user('ask', 'Do it');

const build = (messages: unknown[], options?: ClaudeHistoryOptions) =>
  buildClaudeHistoryTurns(entry, 'full', messages, options);

/**
 * An answer is shown with its stage, another item with its status only if that is not completed. A
 * turn with a failed tool reads "ask: completed human [user_message, failed tool_call, final
 * answer]".
 */
const outline = ({ turnId, status, origin, items }: UnifiedTurn): string => {
  const shown = items.map((item) => {
    if (item.type === 'assistant_message') return `${item.stage} answer`;
    return item.status === 'completed' ? item.type : `${item.status} ${item.type}`;
  });
  return `${turnId}: ${status} ${origin} [${shown.join(', ')}]`;
};

describe('how a turn ends', () => {
  // Each row has a name, the records after the prompt, the expected outline without the turn id,
  // and the answer at which a fork can begin. Where the last is left out, the turn must have no
  // such boundary: an answer without a stop reason has none, but the same answer followed by a
  // result has.
  test.each<[string, unknown[], string, string?]>([
    ['a last answer', [assistant('a', [text('Yes')], end)], 'completed human [user_message, final answer]', 'a'],
    [
      'an answer of which nobody knows whether it is the last',
      [assistant('a', [text('Hm')])],
      'completed human [user_message, final answer]',
    ],
    [
      'words between the call of a tool and its result',
      [assistant('a', [toolUse('t'), text('Wait')]), toolResult('t'), assistant('b', [text('Yes')], end)],
      'completed human [user_message, tool_call, progress answer, final answer]',
      'b',
    ],
    ['a result', [assistant('a', [text('Yes')]), result()], 'completed human [user_message, final answer]', 'a'],
    [
      'an agent that was killed within a tool',
      [assistant('a', [text('I look'), toolUse('t')])],
      'interrupted human [user_message, progress answer, cancelled tool_call]',
    ],
    [
      'a tool without a result, but an answer',
      [assistant('a', [toolUse('t')]), assistant('b', [text('Yes')], end)],
      'completed human [user_message, failed tool_call, final answer]',
      'b',
    ],
    [
      'a stop',
      [assistant('a', [toolUse('t')]), user('stop', [text('[Request interrupted by user]')])],
      'cancelled human [user_message, cancelled tool_call]',
    ],
    [
      'a stop after the end',
      [assistant('a', [text('Yes')]), result(), user('stop', '[Request interrupted by user]')],
      'completed human [user_message, final answer]',
      'a',
    ],
    [
      'a tool that failed',
      [assistant('a', [toolUse('t')]), toolResult('t', { is_error: true }), assistant('b', [text('No')], end)],
      'completed human [user_message, failed tool_call, final answer]',
      'b',
    ],
    [
      'a tool that was cut off',
      [
        assistant('a', [toolUse('t')]),
        toolResult('t', { is_error: true, content: '[Request interrupted by user for tool use]' }),
      ],
      'completed human [user_message, cancelled tool_call]',
    ],
    [
      'an agent that was killed within a tool, and taken up again',
      [
        assistant('a', [text('I look'), toolUse('t')]),
        toolResult('t', { is_error: true, content: '[Request interrupted by user for tool use]' }),
        assistant('n', [text('No response requested.')], { model: '<synthetic>' }),
      ],
      'interrupted human [user_message, progress answer, cancelled tool_call]',
    ],
    [
      'a call that was stored twice',
      [assistant('a', [toolUse('t')]), toolResult('t'), assistant('a', [toolUse('t')])],
      'completed human [user_message, tool_call]',
    ],
    ['a failure', [result({ subtype: 'error_during_execution', is_error: true })], 'failed human [user_message]'],
    [
      'an error of the provider',
      [assistant('a', [text('API Error: 529 overloaded')], { model: '<synthetic>' })],
      'failed human [user_message]',
    ],
    ['one that does not sound like an error', [refusal], 'failed human [user_message]'],
    [
      'one that the agent has got over',
      [refusal, assistant('b', [text('Yes')], end)],
      'completed human [user_message, final answer]',
      'b',
    ],
  ])('%s', async (_, records, expected, boundary) => {
    const { turns, forkBoundaries } = await build([ask, ...records]);
    expect(turns.map(outline)).toEqual([`ask: ${expected}`]);
    expect(forkBoundaries.get('ask')).toBe(boundary);
    // The expectation begins with the status of the turn, so a failed tool inside the brackets
    // does not call for an error on the turn.
    expect(turns[0]!.error !== undefined).toBe(expected.startsWith('failed'));
  });

  // The stored error alone is not enough: two rows share invalid_request, and their different
  // words lead to different codes.
  test.each([
    ['Credit balance is too low', 'unknown', 'upstream_service_unavailable', 'api_error'],
    [
      'Prompt is too long · the request is ~210000 tokens',
      'invalid_request',
      'context_limit_exceeded',
      'prompt_too_long',
    ],
    ['Image was too large.', 'invalid_request', 'upstream_invalid_request', 'image_error'],
  ])('the reason of "%s", which is not stored', async (words, error, code, nativeReason) => {
    // The order of the spreads matters. The new answer replaces the message of refusal,
    // isApiErrorMessage stays from it, and the error of the row comes last.
    const failed = { ...refusal, ...assistant('a', [text(words)], { model: '<synthetic>' }), error };
    const { turns } = await build([ask, failed]);
    expect(turns[0]!.error).toMatchObject({ code, context: { nativeReason } });
  });

  // The answer has no stop reason, so here it is the next prompt that makes it a boundary. The map
  // is compared as a whole, which also shows that the second turn has none.
  test('the user has gone on after an answer, so a fork can begin there', async () => {
    const { forkBoundaries } = await build([ask, assistant('a', [text('Yes')]), user('next', 'And now?')]);
    expect(forkBoundaries).toEqual(new Map([['ask', 'a']]));
  });

  // Both records bear the same message id and repeat the input of 10. The later output of 4
  // replaces the 1, so the total is 10 + 4 = 14 and not the 25 of a plain sum.
  test('the usage of a message is counted once', async () => {
    const usage = (output: number) => ({ usage: { input_tokens: 10, output_tokens: output }, id: 'same' });
    const { turns } = await build([ask, assistant('a', [text('Y')], usage(1)), assistant('b', [text('es')], usage(4))]);
    expect(turns[0]).toMatchObject({ actualModel: 'm1', usage: { inputTokens: 10, outputTokens: 4, totalTokens: 14 } });
  });
});

describe('what begins a turn', () => {
  const command = (name: string, args = '') =>
    `<command-name>${name}</command-name>\n<command-message>x</command-message>\n<command-args>${args}</command-args>`;
  const output = '<local-command-stdout>Set</local-command-stdout>';
  const inTerminal = (uuid: string, content: string) => ({ type: 'system', subtype: 'local_command', uuid, content });
  const answer = assistant('a', [text('Yes')], end);
  // A synthetic answer that says nothing. In the row of the command that was sent again, the first
  // command has only this behind it and makes no turn.
  const nothing = assistant('n', [text('No response requested.')], { model: '<synthetic>' });
  const notice = '<task-notification><task-id>t</task-id><status>completed</status></task-notification>';
  // A prompt that no user typed. Its row expects that neither it nor the answer to it appears in a
  // turn.
  const cancelsTask =
    'Cancel the scheduled task by calling CronDelete with job ID "j1". Do not perform any other action.';

  // Each row lists the outlines of all turns, so a turn too many fails as well. Where no prompt
  // opens the turn, its id comes from elsewhere: from the uuid of the answer, or, for the bare 7,
  // from the session and a number.
  test.each<[string, unknown[], string[]]>([
    [
      'a model switch is no turn',
      [user('m', command('/model', 'opus')), user('o', output, { parentUuid: 'm' }), ask],
      ['ask: completed human [user_message]'],
    ],
    [
      'a command and its output',
      [user('c', command('/cost')), user('o', output)],
      ['c: completed local_command [user_message, final answer]'],
    ],
    [
      'a command for the shell, typed in a terminal',
      [user('c', '<bash-input>ls</bash-input>'), user('o', '<bash-stdout>a</bash-stdout><bash-stderr></bash-stderr>')],
      ['c: completed local_command [user_message, final answer]'],
    ],
    [
      'another command typed in a terminal',
      [ask, answer, inTerminal('c', command('/context')), inTerminal('o', output)],
      ['ask: completed human [user_message, final answer]', 'c: completed local_command [user_message, final answer]'],
    ],
    [
      'a command that was sent again',
      [user('c', command('/x')), nothing, user('d', command('/x')), answer],
      ['d: completed human [user_message, final answer]'],
    ],
    [
      'a notice that nothing follows',
      [ask, answer, user('n', notice)],
      ['ask: completed human [user_message, final answer]'],
    ],
    [
      'a notice during the turn',
      [ask, user('n', notice), answer],
      ['ask: completed human [user_message, final answer]'],
    ],
    [
      'a notice after the answer',
      [ask, answer, user('n', notice), assistant('b', [text('Ah')], end)],
      ['ask: completed human [user_message, final answer]', 'n: completed task_notification [final answer]'],
    ],
    [
      'a notice after a failure',
      [ask, refusal, user('n', notice), answer],
      ['ask: failed human [user_message]', 'n: completed task_notification [final answer]'],
    ],
    [
      'what the host asked for itself',
      [ask, answer, user('c', cancelsTask), assistant('b', [text('Done')]), user('next', 'On')],
      ['ask: completed human [user_message, final answer]', 'next: completed human [user_message]'],
    ],
    ['an answer to nobody', [answer], ['a: completed unknown_native [final answer]']],
    ['something that is no record', [7], ['session:turn:1: completed unknown_native [unsupported]']],
  ])('%s', async (_, messages, expected) => {
    expect((await build(messages)).turns.map(outline)).toEqual(expected);
  });

  // Rows with the same words differ in their fields. The source sdk makes a prompt visible even if
  // it looks like a control, but together with isMeta it is a hidden trigger. A notice is hidden
  // only if nothing else is written beside it and its tags are the expected ones.
  test.each<[unknown, JsonObject, string]>([
    ['Hello', {}, 'visible_prompt'],
    ['Hello', { promptSource: 'sdk' }, 'visible_prompt'],
    ['Hello', { isMeta: true, promptSource: 'sdk' }, 'hidden_trigger'],
    ['Hello', { origin: { kind: 'peer' } }, 'hidden_trigger'],
    ['Hello', { isMeta: true }, 'ignored_control'],
    [[text(notice), text(notice)], {}, 'hidden_trigger'],
    [`${notice} and more`, {}, 'visible_prompt'],
    [notice.replaceAll('status', 'state'), {}, 'visible_prompt'],
    [[{ type: 'image' }], {}, 'visible_prompt'],
    [[{ type: 'other' }], {}, 'ignored_control'],
    ['Base directory for this skill: /s', {}, 'ignored_control'],
    ['Base directory for this skill: /s', { promptSource: 'sdk' }, 'visible_prompt'],
    ['<local-command-caveat>x</local-command-caveat>', {}, 'ignored_control'],
    ['<local-command-caveat>x</local-command-caveat>', { promptSource: 'sdk' }, 'visible_prompt'],
  ])('%j with %j is a %s', (content, more, kind) => {
    expect(classifyClaudeUserPrompt(user('u', content, more))).toBe(kind);
  });
});

describe('what the user wrote', () => {
  // Looks at the first item of the first turn. Text parts become plain strings and resources keep
  // just their name, which makes the rows easy to compare.
  const partsOf = async (content: unknown, options?: ClaudeHistoryOptions) => {
    const [item] = (await build([user('u', content)], options)).turns[0]!.items;
    const parts = item?.type === 'user_message' ? item.parts : [];
    return parts.map((part) => (part.type === 'text' ? part.text : { file: part.resource.name }));
  };

  // Where a path stands decides whether it is a file. In a text block of its own, or on its own
  // line in the arguments of a command, it becomes one; below other words in the same block it
  // stays text. The image that could not be processed is the second block, hence the 2 in its
  // name.
  test.each<[unknown, unknown[]]>([
    ['@/components/Button is broken, fix it', ['@/components/Button is broken, fix it']],
    [
      [text('Look'), text('@/files/my report.pdf')],
      ['Look', { file: 'my report.pdf' }],
    ],
    [
      [text('Look'), text('@/files/a.txt\n@"/files/b c.txt"')],
      ['Look', { file: 'a.txt' }, { file: 'b c.txt' }],
    ],
    ['@/files/a.txt\n@/files/b.txt', [{ file: 'a.txt' }, { file: 'b.txt' }]],
    [
      '<command-name>/review</command-name><command-args>it\n@/files/a.txt</command-args>',
      ['/review it', { file: 'a.txt' }],
    ],
    ['Look at\n@/files/a.txt', ['Look at\n@/files/a.txt']],
    [
      [text('Look'), text('[Image could not be processed: Image file is empty (0 bytes)]')],
      ['Look', { file: 'input-image-2' }],
    ],
    [`@/${'deep/'.repeat(200)}end`, [{ file: 'end' }]],
    ['<bash-input>ls -l</bash-input>', ['!ls -l']],
    ['', []],
  ])('%j', async (content, parts) => expect(await partsOf(content)).toEqual(parts));

  test('managed skills have their public names', async () => {
    const id = `skill-${'0'.repeat(32)}`;
    const prompt = `<command-name>/${id}</command-name><command-args>now</command-args>`;
    // The names are collected from the same prompt that is built afterwards. Only the id is
    // replaced; the slash and the arguments stay.
    const names = await collectManagedSkillNames([user('u', prompt)], async () => 'review');
    expect(await partsOf(prompt, { skillNames: names })).toEqual(['/review now']);
  });
});

test('a file that was changed shows how', async () => {
  const resolveResource = (path: string, kind: 'file' | 'image' | 'directory') =>
    ({ resourceId: path, kind, name: path, preview: 'none', availability: 'available' }) as const;
  const edit = toolUse('t', 'Edit', { file_path: '/work/a', old_string: 'one', new_string: 'two\nthree' });
  // The result holds no file content, so the expected diff has to come from the input of the call:
  // one line removed, two added.
  const done = toolResult('t', { content: 'The file /work/a has been updated successfully.' });
  const { turns } = await build([ask, assistant('a', [edit]), done], { resolveResource });
  expect(turns[0]!.items[1]).toMatchObject({
    itemId: 't',
    changes: [{ changeType: 'modified', diff: '-one\n+two\n+three' }],
  });
});

test.each([
  ['rm /work/a.py', ['created', 'deleted']],
  ['python a.py && rm -f "a.py"', ['created', 'deleted']],
  ['rm *.py', ['created', 'deleted']],
  ['rm -rf ./work/', ['created', 'deleted']],
  ['mv a.py b.py', ['created', 'deleted']],
  // Somebody else has removed it later.
  ['rm data.py; cat a.py', ['created']],
  ['rm -rf . *.md wor', ['created']],
])('a file that is gone after "%s"', async (command, expected) => {
  const calls = [toolUse('w', 'Write', { file_path: '/work/a.py' }), toolUse('c', 'Bash', { command })];
  const written = toolResult('w', { content: 'File created successfully at: /work/a.py' });
  const messages = [ask, assistant('a', calls), written, toolResult('c')];
  // Nothing can be resolved, which stands for a file that is gone. The row then tells whether a
  // deletion follows the creation.
  const { turns } = await build(messages, { resolveResource: () => undefined });
  const changes = turns[0]!.items.flatMap((item) => (item.type === 'file_change' ? item.changes : []));
  expect(changes.map(({ changeType }) => changeType)).toEqual(expected);
});
