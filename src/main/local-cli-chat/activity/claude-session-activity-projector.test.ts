/*
 * Feeds hand-built Claude Code messages to the projector and checks the summary that comes out.
 * `calls`, `returns` and `system` build the raw lines, and `read` classifies each one and passes
 * it to `observe` in the order given. That order matters, since a result finds its activity by the
 * id of an earlier call. The `live` flag separates sessions of a running process from sessions
 * that are read back, and some of the latter are first narrowed by `findActivityEvidence`. The
 * last test compares such a narrowed reading with a full one.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sessionActivitySummary } from '#shared-types/local-cli-chat/activity.ts';
import { type ClaudeEventOf, classifyClaudeEvent } from '../adapters/claude/claude-events.ts';
import type { JsonObject } from '../../kit/json.ts';
import { withSnakeCaseKeys } from '../history/claude/claude-transcript.ts';
import { findActivityEvidence } from './activity-evidence.ts';
import { publicActivityId } from './activity-values.ts';
import { ClaudeSessionActivityProjector } from './claude-session-activity-projector.ts';

const timestamp = '2026-01-02T03:04:05.000Z';
/**
 * Two seconds after `timestamp`, from which the `durationMs: 2000` of the scheduled run results.
 */
const later = '2026-01-02T03:04:07.000Z';

/**
 * Packs its tools into one assistant message, so they share a timestamp and are begun in the order
 * of the arguments.
 */
const calls = (...tools: [id: string, name: string, input?: JsonObject][]): JsonObject => ({
  type: 'assistant',
  timestamp,
  message: { content: tools.map(([id, name, input = {}]) => ({ type: 'tool_use', id, name, input })) },
});
/**
 * What the tool answered goes into `tool_use_result` beside the message, where the projector looks
 * for it. The `tool_result` block only names the call and says whether it failed.
 */
const returns = (toolUseId: string, result: JsonObject = {}, isError = false): JsonObject => ({
  type: 'user',
  timestamp: later,
  message: { content: [{ type: 'tool_result', tool_use_id: toolUseId, is_error: isError }] },
  tool_use_result: result,
});
const system = (subtype: string, more: JsonObject): JsonObject => ({ type: 'system', subtype, ...more });

function session(live = true) {
  const projector = new ClaudeSessionActivityProjector({ nativeSessionId: 'session-1', live });
  // Gives one flag per line, telling whether that line has changed anything.
  const read = (...lines: JsonObject[]) => lines.map((line) => projector.observe(classifyClaudeEvent(line), line));
  const summary = () => sessionActivitySummary(projector.getSummary());
  return { projector, read, summary };
}
/**
 * Derives the public id in the same way as the projector, from session, kind and native id, so a
 * test can address an activity without reading it from the summary.
 */
const idOf = (kind: Parameters<typeof publicActivityId>[1], nativeId: string) =>
  publicActivityId('session-1', kind, nativeId);

test('a subagent in the background runs on after its call, and a notification ends it', () => {
  const { projector, read, summary } = session();
  const prompt = { prompt: 'Look around', description: 'An errand' };
  // `async_launched` means that the call has returned but the work goes on. The record stays
  // `running`, turns from the foreground that the call implied to `background`, and takes
  // `agent-1` as the id by which the notification finds it.
  read(calls(['tool-1', 'Agent', prompt]), returns('tool-1', { status: 'async_launched', agentId: 'agent-1' }));
  const running = { title: 'An errand', description: 'Look around', mode: 'background', status: 'running' };
  expect(summary().subagents).toMatchObject([{ ...running, childTranscriptAvailable: true, startedAt: timestamp }]);
  // There is no tool use id here, so the subagent is found by its agent id. It is the only target,
  // which is why duration and tokens are credited to it. The line break in the result comes out as
  // a space.
  const content = `<task-notification><task-id>agent-1</task-id><status>completed</status><result>Found\nit</result>
    <usage><subagent_tokens>12</subagent_tokens><duration_ms>3000</duration_ms></usage></task-notification>`;
  read({ type: 'user', timestamp: later, message: { content }, origin: { kind: 'task-notification' } });
  expect(summary().subagents).toMatchObject([
    {
      status: 'completed',
      resultSummary: 'Found it',
      durationMs: 3000,
      usage: { totalTokens: 12 },
      completedAt: later,
    },
  ]);
  // Both ids can be asked for after the end, unlike the native task id, which is given out only
  // while the activity runs and can be stopped.
  expect(projector.getNativeAgentId(idOf('subagent', 'tool-1'))).toBe('agent-1');
  expect(projector.getNativeToolUseId(idOf('subagent', 'tool-1'))).toBe('tool-1');
});

test('a subagent that was waited for tells the same when only its result is stored', () => {
  const { read, summary } = session(false);
  // No notification follows, so text, duration and tokens must come from the result itself. Its
  // status is none of the launch states, hence the result ends the subagent and the mode stays
  // `foreground`.
  const result = { status: 'completed', content: [{ type: 'text', text: 'Found it' }], totalDurationMs: 5 };
  read(calls(['tool-1', 'Agent', { prompt: 'Look' }]), returns('tool-1', { ...result, totalTokens: 12 }));
  const outcome = { resultSummary: 'Found it', durationMs: 5, usage: { totalTokens: 12 } };
  expect(summary().subagents).toMatchObject([{ status: 'completed', mode: 'foreground', ...outcome }]);
});

test('a subagent that was cut off with its program is no second task when the agent resumes', () => {
  const { projector, read, summary } = session();
  const stored = [calls(['tool-1', 'Agent', {}]), returns('tool-1', { status: 'async_launched', agentId: 'agent-1' })];
  for (const message of stored) projector.replay(classifyClaudeEvent(message), message);
  projector.interruptUnresolvedActivities();
  // The event names `agent-1` without a tool use id, and the interruption has emptied the map of
  // native tasks. Only the agent id kept on the record still leads to the subagent; without that
  // lookup the event would add a background task of its own.
  read(system('task_notification', { task_id: 'agent-1', status: 'stopped' }));
  expect(summary()).toMatchObject({ subagents: [{ title: 'Subagent' }], backgroundTasks: [] });
});

test('a stored workflow is the task that it was live, although its start is not stored', () => {
  // From these fields the projector rebuilds the start that is not stored: `taskType` sets it off,
  // and `summary` serves as the description.
  const started = { taskId: 'task-1', taskType: 'local_workflow', summary: 'Checks two things' };
  const call = calls(['tool-1', 'Workflow']);
  const launched = returns('tool-1', { ...started, status: 'async_launched' });
  // A refused workflow brings neither a task type nor a task id, so it must leave no entry in
  // either reading.
  const refused = [calls(['tool-2', 'Workflow']), returns('tool-2', {}, true)];
  const content = `<task-notification><task-id>task-1</task-id><tool-use-id>tool-1</tool-use-id><status>failed</status>
    <summary>It broke</summary></task-notification>`;
  const notification = { type: 'user', timestamp: later, message: { content }, origin: { kind: 'task-notification' } };
  const told = { task_id: 'task-1', tool_use_id: 'tool-1' };
  const start = { ...told, task_type: 'local_workflow', description: 'Checks two things', timestamp: later };
  const end = { ...told, status: 'failed', summary: 'It broke', timestamp: later };

  const [live, stored] = [session(), session(false)];
  // The live session hears of the end twice, by event and by notification. The second finds the
  // task ended and leaves it alone.
  live.read(call, system('task_started', start), launched, system('task_notification', end), notification, ...refused);
  stored.read(...findActivityEvidence([call, launched, notification, ...refused]));
  expect(stored.summary().backgroundTasks).toMatchObject([{ title: 'Checks two things', status: 'failed' }]);
  // Both readings derive the activity id from `tool-1`, so the same task keeps its id when the
  // session is opened again.
  expect(live.summary().backgroundTasks).toMatchObject(stored.summary().backgroundTasks);
});

// `is_error` is true in each row, so the text alone separates a refusal by the user from a
// failure. The projector passes the text on as a result summary only when the status is `failed`.
test.each([
  ["The user doesn't want to proceed with this tool use. The tool use was rejected", { status: 'cancelled' }],
  ['[Request interrupted by user for tool use]', { status: 'cancelled' }],
  ['The service is down', { status: 'failed', resultSummary: 'The service is down' }],
])('a subagent of which only "%s" is stored', (content, outcome) => {
  const { projector, summary } = session(false);
  const result = { type: 'tool_result', tool_use_id: 'tool-1', is_error: true, content };
  for (const line of [calls(['tool-1', 'Agent']), { type: 'user', message: { content: [result] } }]) {
    projector.replay(classifyClaudeEvent(line), line);
  }
  expect(summary().subagents).toMatchObject([outcome]);
});

test('a task in the background can be stopped while its process lives', () => {
  const { projector, read, summary } = session();
  const activityId = idOf('background_task', 'tool-1');
  read(
    calls(['tool-1', 'Bash', { command: 'sleep 9', run_in_background: true }]),
    returns('tool-1', { backgroundTaskId: 'task-1' }),
    system('background_tasks_changed', { tasks: [{ task_id: 'task-1' }] }),
  );
  // The id of the process, `task-1`, comes from the result of the call, and having it is what
  // makes the running task stoppable.
  expect(summary().backgroundTasks).toMatchObject([{ activityId, title: 'Bash', status: 'running', stoppable: true }]);
  expect(projector.getNativeTaskId(activityId)).toBe('task-1');
  expect(projector.getLegacyBackgroundTasks()).toMatchObject([{ taskId: activityId, active: true }]);

  // The event carries the whole list, not a difference. An empty one makes the task inactive in
  // the legacy list, but the record stays `running`, as the interruption below shows by still
  // finding it open.
  read(system('background_tasks_changed', { tasks: [] }));
  expect(projector.getLegacyBackgroundTasks()).toMatchObject([{ active: false }]);
  expect(projector.clearLiveMappings()).toBe(true);
  // The first call has taken away the native id and the live observations, so nothing is left to
  // forget and no change is reported.
  expect(projector.clearLiveMappings()).toBe(false);
  expect(projector.getNativeTaskId(activityId)).toBeUndefined();
  expect(projector.interruptUnresolvedActivities(later)).toBe(true);
  expect(summary().backgroundTasks).toMatchObject([{ status: 'interrupted', completedAt: later, stoppable: false }]);
});

test('read back, nothing is active, nothing can be stopped, and an end stays an end', () => {
  const { projector, read, summary } = session(false);
  // `killed` is shown as `cancelled`, and the progress that follows adds a tool name without
  // reopening the task. `task-2` is owned by a subagent and has no task type, so it counts as a
  // subagent itself.
  read(
    system('task_started', { task_id: 'task-1', description: 'A build' }),
    system('task_updated', { task_id: 'task-1', patch: { status: 'killed', end_time: Date.parse(later) } }),
    system('task_progress', { task_id: 'task-1', status: 'in_progress', last_tool_name: 'Bash' }),
    system('task_started', { task_id: 'task-2', owned_by_subagent: true }),
  );
  expect(summary()).toMatchObject({
    subagents: [{ title: 'Subagent', status: 'running', stoppable: false }],
    backgroundTasks: [{ title: 'A build', status: 'cancelled', toolName: 'Bash', completedAt: later }],
  });
  // The subagent still reads `running`, yet it is not active: only events of a live process can
  // make an activity so.
  expect(projector.getLegacyBackgroundTasks().map(({ active }) => active)).toEqual([false, false]);
});

test('a command that the agent has stopped reads so when it is read back', () => {
  const { read, summary } = session(false);
  // The result of `TaskStop` names the command by `task_id`. The projector gets from there to
  // `tool-1` through the `backgroundTaskId` of the earlier result, and takes the time of the stop
  // as the end.
  const lines = [
    calls(['tool-1', 'Bash', { command: 'sleep 9', run_in_background: true }]),
    returns('tool-1', { backgroundTaskId: 'task-1' }),
    calls(['tool-2', 'TaskStop', { task_id: 'task-1' }]),
    returns('tool-2', { task_id: 'task-1' }),
  ];
  read(...findActivityEvidence(lines));
  expect(summary().backgroundTasks).toMatchObject([{ status: 'cancelled', completedAt: later }]);
});

test('a command that a subagent runs is no subagent, and a subagent that it starts is listed once', () => {
  const { read, summary } = session();
  // The start of `b` is told before its call. Both carry `tool-1` and are of the kind subagent, so
  // they arrive at the same activity id and the call fills in the existing record. `a` has an
  // owner too, but `local_bash` keeps it among the background tasks.
  read(
    system('task_started', { task_id: 'a', owned_by_subagent: true, task_type: 'local_bash', description: 'ls' }),
    system('task_started', { task_id: 'b', tool_use_id: 'tool-1', task_type: 'local_agent', description: 'Within' }),
    calls(['tool-1', 'Agent', { description: 'Within' }]),
  );
  expect(summary()).toMatchObject({ subagents: [{ title: 'Within' }], backgroundTasks: [{ title: 'ls' }] });
});

test('the plan keeps the order in which it was asked for', () => {
  const { read, summary } = session();
  const steps = () => summary().plan.steps.map(({ title, status }) => `${title} ${status}`);
  // The result of `b` comes before that of `a`, yet the steps follow the order of the calls. The
  // creation that fails leaves no step.
  read(
    calls(['a', 'TaskCreate', { subject: 'First' }], ['b', 'TaskCreate', { subject: 'Second' }], ['c', 'TaskCreate']),
    returns('b', { task: { id: '2' } }),
    returns('a', { task: { id: '1' } }),
    returns('c', { task: { id: '3' } }, true),
  );
  expect(steps()).toEqual(['First pending', 'Second pending']);
  // The status `running` of an update appears as `in_progress` in the plan.
  read(
    calls(
      ['d', 'TaskUpdate', { taskId: '1', status: 'completed' }],
      ['e', 'TaskUpdate', { taskId: '2', status: 'running' }],
    ),
    returns('d', { success: true }),
    returns('e', { success: true }),
  );
  expect(steps()).toEqual(['First completed', 'Second in_progress']);
  expect(summary().plan).toMatchObject({ completedCount: 1, totalCount: 2 });
  // A listed task without a subject cannot be shown, and such a list must not wipe out the two
  // steps that are known.
  read(calls(['f', 'TaskList']), returns('f', { tasks: [{ id: '4' }] }));
  expect(steps()).toHaveLength(2);
  read(calls(['g', 'TaskGet', { taskId: '1' }]), returns('g', { task: null }));
  // A complete list replaces the plan as a whole: the first two steps are absent from it and
  // disappear.
  read(calls(['h', 'TaskList']), returns('h', { tasks: [{ id: '5', subject: 'Third', status: 'pending' }] }));
  expect(steps()).toEqual(['Third pending']);
  // The result does not mention success, and the step is removed nevertheless.
  read(calls(['i', 'TaskUpdate', { taskId: '5', status: 'deleted' }]), returns('i'));
  expect(steps()).toEqual([]);
});

test('a scheduled prompt: its runs, its restart and its end', () => {
  const { projector, read, summary } = session();
  const activityId = idOf('scheduled_task', 'job-1');
  const job = { prompt: 'Check the mail', cron: '0 * * * *' };
  const trigger = { type: 'user', timestamp, isMeta: true, promptSource: 'sdk', message: { content: job.prompt } };
  const answer = { type: 'assistant', timestamp: later, message: { content: [{ type: 'text', text: 'No mail' }] } };
  read(calls(['a', 'CronCreate', job]), returns('a', { id: 'job-1', humanSchedule: 'Every hour' }));
  expect(projector.getNativeCronId(activityId)).toBe('job-1');

  // Trigger, answer and result make up one run. Its 2000 ms are the span between the two
  // timestamps, its summary is the text of the answer because the result has none, and a recurring
  // job goes back to `scheduled`.
  read(trigger, answer, { type: 'result', subtype: 'success', timestamp: later, usage: { input_tokens: 7 } });
  expect(summary().backgroundTasks).toMatchObject([
    {
      title: 'Check the mail',
      status: 'scheduled',
      humanSchedule: 'Every hour',
      recurring: true,
      runCount: 1,
      lastRunStatus: 'completed',
      durationMs: 2000,
      resultSummary: 'No mail',
      usage: { inputTokens: 7 },
    },
  ]);
  expect(projector.getLegacyBackgroundTasks()).toEqual([]);

  // The record stays, but it cannot be stopped until `activateRestoredSchedules` says that a
  // process carries the schedule on.
  projector.clearLiveMappings();
  expect(projector.isScheduledAndStoppable(activityId)).toBe(false);
  expect(projector.activateRestoredSchedules()).toBe(true);
  expect(projector.isScheduledAndStoppable(activityId)).toBe(true);
  read(calls(['b', 'CronCreate', { ...job, recurring: false, durable: true }]), returns('b', { id: 'job-2' }));
  // The list names `job-2` alone, so `job-1` is dropped although its end was never told. The empty
  // list further down removes the other one in the same way.
  read(calls(['c', 'CronList']), returns('c', { jobs: [{ ...job, id: 'job-2' }] }));
  expect(summary().backgroundTasks).toMatchObject([{ status: 'scheduled', recurring: false, durable: true }]);
  read(calls(['d', 'CronList']), returns('d', { jobs: [] }));
  expect(summary().backgroundTasks).toEqual([]);
});

test('of several scheduled prompts the one that has run is known after its end', () => {
  const { projector, read, summary } = session();
  const jobs = ['Water the plants', 'Call home'].map((prompt, id) => ({ id: `${id}`, prompt, cron: '0 9 1 1 *' }));
  for (const { id, ...job } of jobs) {
    read(calls([id, 'CronCreate', { ...job, recurring: false }]), returns(id, { id }));
  }
  const result = { type: 'result', subtype: 'success', result: 'She is well', duration_ms: 5 };
  // The event gives an id but no text, and with two jobs pending the projector cannot tell which
  // has run. It hands out the id once, and the run is then reported with its prompt through
  // `noteScheduledRun`.
  read({ type: 'command_lifecycle', command_uuid: 'prompt-1', state: 'started' }, result);
  expect([projector.takeUnknownPrompt(), projector.takeUnknownPrompt()]).toEqual(['prompt-1', undefined]);
  projector.noteScheduledRun('Call home', classifyClaudeEvent(result) as ClaudeEventOf<'result'>);
  expect(summary().backgroundTasks).toMatchObject([
    { title: 'Water the plants', status: 'scheduled' },
    { title: 'Call home', status: 'completed', runCount: 1, resultSummary: 'She is well', durationMs: 5 },
  ]);
});

test.each([true, false])('scheduled prompts that were due together have all run (live: %s)', (isLive) => {
  const { projector, read, summary } = session(isLive);
  // The prompts have 257 and 2010 characters, and their descriptions are expected back uncut. They
  // arrive in one message, joined by a line break, which must count as a run of each.
  const prompts = [`Water the plants: ${'roses '.repeat(40)}`.trim(), `Call home: ${'soon '.repeat(400)}`.trim()];
  for (const [index, prompt] of prompts.entries()) {
    const job = { prompt, cron: '0 9 1 1 *', recurring: false };
    read(calls([`${index}`, 'CronCreate', job]), returns(`${index}`, { id: `${index}` }));
  }
  const content = prompts.join('\n');
  const result = { type: 'result', subtype: 'success', result: 'Done' };
  if (isLive) projector.noteScheduledRun(content, classifyClaudeEvent(result) as ClaudeEventOf<'result'>);
  else read({ type: 'user', timestamp, isMeta: true, promptSource: 'sdk', message: { content } }, result);
  // The one that ended last stands first, if only by a millisecond.
  const tasks = summary().backgroundTasks.toSorted((a, b) => b.title.localeCompare(a.title));
  expect(tasks).toMatchObject(prompts.map((description) => ({ description, status: 'completed', runCount: 1 })));
});

test.each([[['Call home']], [['Call home', 'Water the plants']]])(
  'a prompt that is scheduled anew in the same words is done once it has run again: %o',
  (prompts) => {
    const { read, summary } = session(false);
    const schedule = (id: string, prompt: string): void => {
      const job = { prompt, cron: '0 9 1 1 *', recurring: false };
      read(calls([id, 'CronCreate', job]), returns(id, { id }));
    };
    const run = (content: string): void => {
      const prompt = { type: 'user', timestamp, isMeta: true, promptSource: 'sdk', message: { content } };
      read(prompt, { type: 'result', subtype: 'success', result: 'Done' });
    };
    schedule('first', 'Call home');
    run('Call home');
    for (const prompt of prompts) schedule(prompt, prompt);
    // A finished schedule with the words `Call home` already exists here. The new run must go to
    // the new schedule, so every record ends with a `runCount` of 1 and none with 2.
    run(prompts.join('\n'));
    const done = { status: 'completed', runCount: 1 };
    expect(summary().backgroundTasks).toMatchObject([done, ...prompts.map(() => done)]);
  },
);

test('skills and servers are counted by what the user calls them', () => {
  const { read, summary } = session();
  // `b` is read twice and counted once, which makes two calls for `files`. Its failure does not
  // show, because `c` is the latest call and still runs.
  read(
    calls(
      ['a', 'Skill', { skill: 'varlune-user-skills:review' }],
      ['b', 'mcp__files__read'],
      ['c', 'mcp__files__write'],
    ),
    calls(['b', 'mcp__files__read']),
    returns('a'),
    returns('b', {}, true),
  );
  expect(summary()).toMatchObject({
    skillInvocations: [{ displayName: 'review', invocationCount: 1, lastStatus: 'completed' }],
    mcpInvocations: [{ displayName: 'files', invocationCount: 2, lastStatus: 'running' }],
  });
  // The first result settles `c`, which was still open. The second finds no running call and
  // changes nothing.
  expect(read({ type: 'result', subtype: 'success' }, { type: 'result', subtype: 'success' })).toEqual([true, false]);
  expect(summary().mcpInvocations).toMatchObject([{ lastStatus: 'completed' }]);
});

test('what runs comes first', () => {
  const { read, summary } = session();
  const background = { run_in_background: true };
  read(
    calls(
      ['a', 'Agent', { name: 'Ended' }],
      ['b', 'Agent', { name: 'Running' }],
      ['c', 'Bash', { ...background, description: 'Old' }],
    ),
    returns('a'),
    { ...calls(['d', 'Bash', { ...background, description: 'New' }]), timestamp: later },
  );
  // Both began at the same time and `Ended` was called first, so only the state puts `Running`
  // ahead. Where both run, as below, the later start comes first.
  expect(summary().subagents.map(({ title }) => title)).toEqual(['Running', 'Ended']);
  expect(summary().backgroundTasks.map(({ title }) => title)).toEqual(['New', 'Old']);
});

test.each(['tools', 'scheduled', 'compacted-twice'])(
  'a stored session (%s) has evidence of all its activities',
  async (name) => {
    const stored = await readFile(join(import.meta.dirname, `../history/claude/fixtures/claude-${name}.jsonl`), 'utf8');
    // The line break at the end has to go before the split, or the last piece would be empty and
    // `JSON.parse` would throw.
    const lines = stored
      .trimEnd()
      .split('\n')
      .map((line) => withSnakeCaseKeys(JSON.parse(line) as JsonObject));
    // Each reading gets a session of its own, as a projector keeps its state from line to line.
    const told = [lines, findActivityEvidence(lines)].map((messages) => {
      const { read, summary } = session(false);
      read(...messages);
      return summary();
    });
    expect(told[1]).toEqual(told[0]);
  },
);
