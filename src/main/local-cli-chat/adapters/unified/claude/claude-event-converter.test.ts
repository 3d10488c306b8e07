import { existsSync, lstatSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { sessionActivitySummary } from '#shared-types/local-cli-chat/activity.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { classifyClaudeEvent } from '../../claude/claude-events.ts';
import type { JsonObject } from '../../../../kit/json.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';
import { playClaudeSession, recordedClaudeLines, renderedClaudeSession } from '../testing/claude-session.ts';
import { renderedConversation } from '../testing/rendered-conversation.ts';

test.each([
  [
    'background-stop',
    `turn (completed)
  user: bg: sleep 60
    say: It runs.
  runs: sleep 60
  agent: It runs.
task: Background sleep 60 (cancelled)`,
  ],
  [
    'background-task',
    `turn (completed)
  user: bg: sleep 2; echo bg-finished
    say: It runs.
  runs: sleep 2; echo bg-finished
  agent: It runs.
turn (completed)
  agent: The background task has ended.
begun by itself: task_notification
task: Background sleep 2; echo bg-finished (completed)`,
  ],
  [
    'compact-auto',
    `turn (completed)
  user: say: one
  agent: one
turn (completed)
  user: tokens 190000 Nearly full.
  agent: Nearly full.
turn (completed)
  user: say: after compaction
  context compacted
  agent: after compaction`,
  ],
  [
    'compact-manual',
    `turn (completed)
  user: say: one
  agent: one
turn (completed)
  user: say: two
  agent: two
turn (completed)
  user: /compact
  context compacted
  agent: Compacted
turn (completed)
  user: say: three
  agent: three`,
  ],
  [
    'cron',
    `turn (completed)
  user: tool: CronCreate {"cron":"*/1 * * * *","prompt":"say: The cron prompt ran.","recurring":true}
    tool: CronList {}
    say: Scheduled.
  tool: CronCreate say: The cron prompt ran. = Scheduled recurring job d3131d1d (Every minute). Session-only (not written to disk, dies when Claude exits). Auto-expires after 7 days. Use CronDelete to cancel sooner.
  tool: CronList = d3131d1d — Every minute (recurring) [session-only]: say: The cron prompt ran.
  agent: Scheduled.
turn (completed)
  agent: The cron prompt ran.
begun by itself: scheduled
task: say: The cron prompt ran. (scheduled, 1 runs)`,
  ],
  [
    'error-400',
    `turn (failed, upstream_invalid_request)
  user: fail 400`,
  ],
  [
    'error-401',
    `turn (failed, upstream_authentication_failed)
  user: fail 401
  notice: upstream_service_retrying {"attempt":1,"maxAttempts":1,"reason":"upstream_authentication_failed","retryAfterSeconds":0.608} (running)`,
  ],
  [
    'error-529-recovers',
    `turn (completed)
  user: fail 529 x2
  notice: upstream_service_retrying {"attempt":2,"maxAttempts":10,"reason":"upstream_service_unavailable","retryAfterSeconds":1.062}
  agent: Recovered after 2 failures.`,
  ],
  [
    'error-in-stream',
    `turn (completed)
  user: fail stream
  agent: This answer breaks off with an error event`,
  ],
  [
    'interrupt-prompt',
    `turn (cancelled)
  user: run: touch x.txt
  agent: I run a command.
  runs: touch x.txt (cancelled)
  asks: command_execution (cancelled)`,
  ],
  [
    'interrupt-tool',
    `turn (cancelled)
  user: run: sleep 30
  agent: I run a command.
  runs: sleep 30 (cancelled)`,
  ],
  [
    'interrupt',
    `turn (cancelled)
  user: slow 100
  agent: word1 word2 word3
turn (completed)
  user: say: still alive
  agent: still alive`,
  ],
  [
    'mcp',
    `turn (completed)
  user: tool: mcp__varlune_products__register_product {"path":"/x/y"}
    say: Registered.
  tool: mcp__varlune_products__register_product /x/y = registered /x/y
  asks: tool
  agent: Registered.
calls: varlune_products 1 (completed)`,
  ],
  [
    'plan-mode',
    `turn (completed)
  user: exitplan
    say: Start working.
  tool: ExitPlanMode = User has approved exiting plan mode. You can now proceed.
  asks: # Plan
    1. Look
    2. Change
  agent: Start working.`,
  ],
  [
    'question',
    `turn (completed)
  user: ask
    say: Thank you.
  tool: AskUserQuestion = Your questions have been answered: "Which colour?"="Blue", "Which sizes?"="S, L". You can now continue with these answers in mind.
  asks: Which colour?
  agent: Thank you.`,
  ],
  [
    'subagent-background',
    `turn (completed)
  user: agentbg: slow 20
    say: Not waiting.
  task: A small errand completed
  agent: Not waiting.
turn (completed)
  agent: The background task has ended.
begun by itself: task_notification
subagent turn (running)
  agent: word1 word2 word3 word4 word5 word6 word7 word8 word9 word10 word11 word12 word13 word14 word15 word16 word17 word18 word19 word20
subagent: A small errand (completed)`,
  ],
  [
    'subagent',
    `turn (completed)
  user: agent: run: echo from-subagent\\nsay: Errand finished.
    say: The subagent is back.
  task: A small errand completed
  agent: The subagent is back.
subagent turn (running)
  agent: I run a command.
  runs: echo from-subagent
  agent: Errand finished.
subagent: A small errand (completed)`,
  ],
  [
    'todos',
    `turn (completed)
  user: plan
    say: Planned.
  tool: TaskCreate Do it = Task #1 created successfully: First step
  tool: TaskCreate Do it too = Task #2 created successfully: Second step
  agent: Planned.
step: First step (pending)
step: Second step (pending)`,
  ],
  [
    'tool-allowed',
    `turn (completed)
  user: run: touch made-by-bash.txt && ls -la
    write: /home/ada/work/hello.txt Hello
    read: /home/ada/work/hello.txt
    edit: /home/ada/work/hello.txt Hello => Goodbye
    say: All four done.
  agent: I run a command.
  runs: touch made-by-bash.txt && ls -la
  asks: file_change
  created: hello.txt missing
  tool: Read /home/ada/work/hello.txt = 1	Hello
    2	
  modified: hello.txt missing
  agent: All four done.`,
  ],
  [
    'tool-denied',
    `turn (completed)
  user: run: rm -rf build
    say: I was not allowed.
  agent: I run a command.
  runs: rm -rf build (cancelled)
  asks: command_execution
  agent: I was not allowed.`,
  ],
])('recorded session: %s', (name, conversation) => {
  expect(renderedClaudeSession(playClaudeSession(recordedClaudeLines(name)))).toBe(conversation);
});

// ---- Lines that no recording holds ----

const accepted = (turnId = 'turn-1'): JsonObject => ({ type: 'input.accepted', turnId, text: 'Go on' });
const stream = (event: JsonObject, more: JsonObject = {}): JsonObject => ({ type: 'stream_event', event, ...more });
const begin = (id: string): JsonObject =>
  stream({ type: 'message_start', message: { id, model: 'claude-sonnet-5', usage: { input_tokens: 10 } } });
const beginBlock = (block: JsonObject, index = 0): JsonObject =>
  stream({ type: 'content_block_start', index, content_block: block });
const say = (text: string, more?: JsonObject): JsonObject =>
  stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }, more);
const textBlock = (text = ''): JsonObject => ({ type: 'text', text });
const toolUse = (id: string, name: string, input: JsonObject = {}): JsonObject => ({
  type: 'tool_use',
  id,
  name,
  input,
});
const message = (id: string, ...content: JsonObject[]): JsonObject => ({
  type: 'assistant',
  message: { id, model: 'claude-sonnet-5', content },
});
const toolResult = (id: string, content: unknown, more: JsonObject = {}): JsonObject => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: id, content, ...more }] },
});
const result = (more: JsonObject = {}): JsonObject => ({
  type: 'result',
  subtype: 'success',
  is_error: false,
  ...more,
});
const retry = { type: 'system', subtype: 'api_retry', attempt: 1, max_retries: 10, error: 'overloaded' };

const rendered = (...lines: JsonObject[]): string => renderedConversation(playClaudeSession(lines).inputs);

test('an answer that is asked for anew replaces what was said of it, and its tools will never run', () => {
  const lines = [
    begin('message-1'),
    beginBlock(textBlock()),
    say('Once upon'),
    beginBlock(toolUse('tool-1', 'Bash'), 1),
    retry,
    begin('message-2'),
    beginBlock(textBlock()),
    say('There was'),
    say(' a king.'),
    message('message-2', textBlock('There was a king.')),
    result(),
  ];
  expect(rendered(accepted(), ...lines.filter((line) => !JSON.stringify(line).includes('tool-1'))))
    .toBe(`turn (completed)
  user: Go on
  notice: upstream_service_retrying {"attempt":1,"maxAttempts":10,"reason":"upstream_service_unavailable"}
  agent: There was a king.`);
  expect(rendered(accepted(), ...lines)).toContain('runs: undefined (cancelled)\n');
});

test('a tool that a broken response has only begun does not fail the turn that goes on', () => {
  const brokenOff = [begin('message-1'), beginBlock(toolUse('tool-1', 'Bash')), stream({ type: 'message_stop' })];
  expect(rendered(accepted(), ...brokenOff, message('message-2', textBlock('Done.')), result())).toBe(`turn (completed)
  user: Go on
  runs: undefined (cancelled)
  agent: Done.`);
});

test('subagents never write into the answer, nor stop the session when they outlive the turn', () => {
  const ofSubagent = { parent_tool_use_id: 'tool-1' };
  const aside = [stream({ type: 'message_start', message: { id: 'message-2' } }, ofSubagent), say('aside', ofSubagent)];
  const lines = [
    accepted(),
    begin('message-1'),
    beginBlock(textBlock()),
    say('The '),
    ...aside,
    say('answer.'),
    result(),
  ];
  expect(rendered(...lines, ...aside)).toBe('turn (completed)\n  user: Go on\n  agent: The answer.');
});

test('a turn that Claude Code begins by itself is there before its first word', () => {
  const status = { type: 'system', subtype: 'status', status: 'requesting', uuid: 'turn-2' };
  expect(rendered(status)).toBe('');
  expect(rendered({ type: 'system', subtype: 'init' }, status)).toBe('turn (running)');
  expect(rendered(begin('message-1'), beginBlock(textBlock()), say('Hi'))).toBe(
    'turn (running)\n  agent: Hi (running)',
  );
  expect(rendered(say('Stray'))).toBe('runtime error: Claude stream event has no active turn');
});

test('a turn is corrected by the result that comes after its end', () => {
  const lifecycle = (state: string) => ({ type: 'command_lifecycle', command_uuid: 'turn-1', state });
  const { inputs } = playClaudeSession([
    accepted(),
    lifecycle('started'),
    message('message-1', textBlock('Almost done')),
    lifecycle('completed'),
    result({ is_error: true, terminal_reason: 'max_turns', subtype: 'error_max_turns', duration_ms: 5 }),
  ]);
  expect(inputs.filter(({ type }) => type === 'turn.completed')).toMatchObject([
    { turnId: 'turn-1', status: 'completed' },
    { turnId: 'turn-1', status: 'failed', refineTerminal: true, durationMs: 5, error: { code: 'turn_limit_exceeded' } },
  ]);
  const stages = inputs.flatMap((input) =>
    input.type === 'item.completed' && input.item.type === 'assistant_message' ? input.item.stage : [],
  );
  expect(stages).toEqual(['progress', 'final', 'progress']);
});

test('a message that comes just as Claude Code begins a turn by itself waits for its own answer', () => {
  const started = (turnId: string) => ({ type: 'command_lifecycle', command_uuid: turnId, state: 'started' });
  const answer = (id: string, text: string) => [begin(id), message(id, textBlock(text))];
  const { inputs } = playClaudeSession([
    accepted('turn-1'),
    started('turn-1'),
    result(),
    accepted('turn-2'),
    ...answer('message-1', 'The task has ended.'),
    stream({ type: 'message_delta', delta: { stop_reason: 'end_turn' } }),
    result({ origin: { kind: 'task-notification' } }),
    started('turn-2'),
    ...answer('message-2', 'Here it is.'),
    result(),
  ]);
  const told = inputs.flatMap((input) => {
    if (input.type === 'turn.completed') return [`${input.turnId} ends`];
    if (input.type !== 'item.completed' || input.item.type !== 'assistant_message') return [];
    const [part] = input.item.parts;
    return part?.type === 'text' ? [`${part.text} (${input.item.stage})`] : [];
  });
  expect(told).toEqual([
    'turn-1 ends',
    'The task has ended. (progress)',
    'The task has ended. (final)',
    'The task has ended. (progress)',
    'Here it is. (progress)',
    'Here it is. (final)',
    'turn-2 ends',
  ]);
});

test('a tool without a result fails the turn, unless the agent has answered', () => {
  const lines = [accepted(), message('message-1', toolUse('tool-1', 'Read', { file_path: 'a.txt' }))];
  const answer = message('message-2', textBlock('Done.'));
  const finished = { ...answer, message: { ...(answer.message as JsonObject), stop_reason: 'end_turn' } };
  expect(rendered(...lines, result())).toMatch(/^turn \(failed, native_protocol_error\)[^]*Read a.txt \(failed\)$/);
  expect(rendered(...lines, finished, result())).toMatch(/^turn \(completed\)[^]*agent: Done.$/);
  expect(rendered(...lines, result({ terminal_reason: 'aborted_tools' }))).toMatch(/^turn \(cancelled\)/);
});

test('of what the system asks for itself only the turn is seen', () => {
  const { converter } = playClaudeSession([]);
  const convert = (line: JsonObject): ConvertedInput[] => converter.convert(classifyClaudeEvent(line), line);
  converter.registerInternalControlOperation('operation-1');
  const startedAt = '2026-01-01T00:00:00.000Z';
  const inputs = [
    converter.convert({ type: 'input.accepted', operationId: 'operation-1', turnId: 'turn-1' }),
    ...[begin('message-1'), beginBlock(textBlock()), say('Secretly'), message('message-1', textBlock('Secretly'))].map(
      convert,
    ),
    convert(result()),
    converter.convert({ type: 'input.accepted', operationId: 'operation-1', turnId: 'turn-2', startedAt }),
  ].flat();
  expect(inputs).toMatchObject([
    { type: 'input.accepted', origin: 'internal_control' },
    { type: 'turn.started', turn: { origin: 'internal_control' } },
    { type: 'turn.completed', turnId: 'turn-1' },
    { type: 'input.accepted' },
    { type: 'turn.started', turn: { turnId: 'turn-2', origin: 'human', startedAt } },
  ]);
});

test('thoughts are shown by their summaries alone', () => {
  const thought = (delta: JsonObject) => stream({ type: 'content_block_delta', index: 0, delta });
  const lines = [accepted(), begin('message-1'), beginBlock({ type: 'thinking', thinking: '' })];
  const silent = thought({ type: 'thinking_delta', thinking: 'Hidden' });
  const spoken = ['It is ', 'clear.'].map((text) => thought({ type: 'summary_text_delta', text }));
  expect(rendered(...lines, silent)).toBe('turn (running)\n  user: Go on');
  expect(rendered(...lines, silent, ...spoken)).toBe('turn (running)\n  user: Go on\n  thinks: It is clear. (running)');
});

test('whatever a line holds, the conversation goes on and can be shown', () => {
  let seed = 1;
  const random = (below: number): number => (seed = (seed * 48271) % 2147483647) % below;
  const junk = [
    null,
    -1,
    Number.MAX_VALUE,
    '',
    'x'.repeat(3000),
    '\u0000\ud800',
    [],
    {},
    [null],
    [[]],
    true,
    { type: 5 },
  ];
  const membersOf = (value: unknown): [JsonObject, string][] =>
    typeof value === 'object' && value !== null
      ? Object.entries(value).flatMap(([key, member]) => [[value as JsonObject, key], ...membersOf(member)])
      : [];
  const names = [
    'tool-allowed',
    'subagent',
    'cron',
    'compact-auto',
    'question',
    'error-529-recovers',
    'interrupt-tool',
  ];
  for (let round = 0; round < 300; round++) {
    const lines = recordedClaudeLines(names[round % names.length]!);
    const native = lines.filter(({ type }) => type !== 'input.accepted' && type !== 'answered');
    for (let change = 0; change < 3; change++) {
      const members = membersOf(native[random(native.length)]);
      const [holder, key] = members[random(members.length)]!;
      holder[key] = structuredClone(junk[random(junk.length)]);
    }
    const { converter, inputs } = playClaudeSession(lines);
    expect(renderedConversation(inputs)).toMatch(/^turn/);
    sessionActivitySummary(converter.getActivityProjector().getSummary());
  }
});

test('what breaks a limit is shown as something unknown, and no secret comes through', () => {
  const secret = 'sk-ant-api03-AAAAAAAAAAAAAAAAAAAAAAAA';
  const failure = {
    type: 'assistant',
    error: 'authentication_failed',
    message: { id: 'message-2', model: '<synthetic>' },
  };
  const text = `API Error: 401 {"error":{"message":"invalid x-api-key: ${secret}"}}`;
  const { inputs } = playClaudeSession([
    accepted(),
    message('message-1', toolUse('t'.repeat(600), 'Read')),
    { ...retry, error: text },
    { ...failure, message: { ...failure.message, content: [textBlock(text)] } },
    result({ is_error: true, result: text, terminal_reason: 'api_error' }),
  ]);
  expect(renderedConversation(inputs)).toContain('unsupported: tool_call');
  expect(inputs.at(-1)).toMatchObject({ type: 'turn.completed', error: { code: 'upstream_authentication_failed' } });
  expect(JSON.stringify(inputs)).not.toContain(secret);
});

test('a full context is told as such, although the service calls it a bad request', () => {
  const { inputs } = playClaudeSession([
    accepted(),
    result({ is_error: true, result: 'Prompt is too long', terminal_reason: 'prompt_too_long', api_error_status: 400 }),
  ]);
  expect(inputs.at(-1)).toMatchObject({ error: { code: 'context_limit_exceeded' } });
});

test('a tool that could not change its file tells why, and changes nothing', () => {
  const resource = { resourceId: 'a', kind: 'file', name: 'a', preview: 'text', availability: 'available' } as const;
  const { inputs } = playClaudeSession(
    [
      accepted(),
      message('m', toolUse('edit-1', 'Edit', { file_path: '/work/a' })),
      toolResult('edit-1', '<tool_use_error>File has not been read yet.</tool_use_error>', { is_error: true }),
      message('answer', textBlock('Sorry.')),
      result(),
    ],
    { resolveResource: () => resource },
  );
  expect(renderedConversation(inputs)).toBe(`turn (completed)
  user: Go on
  tool: Edit /work/a = File has not been read yet. (failed)
  agent: Sorry.`);
});

test.each([
  ['Edit', 'The file /work/a has been updated. All occurrences were successfully replaced.'],
  ['NotebookEdit', 'Updated cell c1 with b = 2'],
])('%s has changed its file: %s', (tool, words) => {
  const lines = [message('m', toolUse('edit-1', tool, { file_path: '/work/a' })), toolResult('edit-1', words)];
  expect(rendered(accepted(), ...lines)).toContain('modified: /work/a');
});

test('a hook that stops the agent is heard in its place', () => {
  const verdict = { type: 'system', subtype: 'informational', uuid: 'verdict-1', prevent_continuation: true };
  const lines = [{ ...verdict, content: 'Blocked by hook: no secrets here' }, result()];
  expect(rendered(accepted(), ...lines)).toBe(`turn (completed)
  user: Go on
  agent: Blocked by hook: no secrets here`);
});

test('the files of a turn: what was changed, and what a command has removed again', () => {
  const workingDirectory = mkdtempSync(join(tmpdir(), 'files-'));
  const write = (name: string) => writeFileSync(join(workingDirectory, name), 'text');
  const resolveResource = (path: string): ResourceDescriptor | undefined =>
    existsSync(path) && !lstatSync(path).isSymbolicLink()
      ? { resourceId: path, kind: 'file', name: basename(path), preview: 'text', availability: 'available' }
      : undefined;
  const read = (...lines: JsonObject[]) => {
    const inputs = lines.flatMap((line) => converter.convert(classifyClaudeEvent(line), line));
    all.push(...inputs);
  };
  const { converter, inputs: all } = playClaudeSession([accepted()], { workingDirectory, resolveResource });
  try {
    const names = ['a.txt', 'b.txt', 'link.txt'];
    for (const name of names)
      read(message(`of-${name}`, toolUse(name, 'Write', { file_path: join(workingDirectory, name) })));
    write('a.txt');
    write('b.txt');
    symlinkSync(join(workingDirectory, 'a.txt'), join(workingDirectory, 'link.txt'));
    for (const name of names) read(toolResult(name, `File created successfully at: ${name}`));
    read(message('of-command', toolUse('command-1', 'Bash', { command: 'rm *.txt' })));
    for (const name of names) rmSync(join(workingDirectory, name));
    read(toolResult('command-1', ''), message('answer', textBlock('Done.')), result());
    expect(renderedConversation(all)).toBe(`turn (completed)
  user: Go on
  created: a.txt
  created: b.txt
  created: link.txt missing
  media: a.txt
  media: b.txt
  runs: rm *.txt
  deleted: a.txt missing
    deleted: b.txt missing
  agent: Done.`);
  } finally {
    rmSync(workingDirectory, { recursive: true });
  }
});
