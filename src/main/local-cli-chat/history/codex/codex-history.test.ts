/*
 * Tests how Codex's threads are listed, read back and reached, against real files in a temporary
 * home folder. The listing tests write SQLite databases and a name index there; the history tests
 * pair a fake thread answer with a log, since the turns are joined from both. The last group
 * drives the thread reader with a fake process manager and registry to check how failures are
 * named and how often a process is ended. Each test gets a fresh folder, and databases stay open
 * until the cleanup after it.
 */
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { TimeoutError } from '#app-shared/base/clock.ts';
import type { ManagedCliLaunchTarget } from '../../../provisioning/index.ts';
import type { JsonObject } from '../../../kit/json.ts';
import { CodexJsonRpcError } from '../../adapters/codex/index.ts';
import { formatAttachmentPathMarker } from '../../adapters/unified/attachment-texts.ts';
import type { ConversationPart } from '../conversation-part.ts';
import type { SessionIndexEntry } from '../session-entry.ts';
import { findCodexAttachments } from './codex-attachments.ts';
import { CodexSessionIndexReader } from './codex-index.ts';
import { RolloutTurnUsage } from './codex-rollout-usage.ts';
import { readCodexHistoryTurns } from './codex-history-turns.ts';
import { readCodexStateDatabase } from './codex-state-database.ts';
import { CodexThreadReader } from './codex-thread-reader.ts';

let codexHome: string;
const databases: DatabaseSync[] = [];
beforeEach(async () => void (codexHome = await mkdtemp(join(tmpdir(), 'codex-'))));
afterEach(async () => {
  // splice(0) empties the list as it hands the databases over, so the next cleanup does not close
  // them again. They are closed before the folder goes, because some systems refuse to delete open
  // files.
  for (const database of databases.splice(0)) database.close();
  await rm(codexHome, { recursive: true });
});

/**
 * The form of the table unless a test gives other names. Tests leave columns out to show which
 * ones a database can lack and still be read.
 */
const columns = [
  'id',
  'name',
  'title',
  'preview',
  'cwd',
  'recency_at_ms',
  'archived',
  'model_provider',
  'thread_source',
  'rollout_path',
];

/** Left open, so that its rows are only in its write-ahead log. */
function createDatabase(file: string, rows: JsonObject[], names = columns): void {
  const database = new DatabaseSync(join(codexHome, file));
  databases.push(database);
  // The columns have no types, so SQLite keeps each value as it was bound, number or text.
  database.exec(`PRAGMA journal_mode = WAL; CREATE TABLE threads (${names.join(', ')})`);
  const insert = database.prepare(`INSERT INTO threads VALUES (${names.map(() => '?').join(', ')})`);
  // A row need not name every column. What it lacks is bound as null, since node:sqlite does not
  // accept undefined.
  for (const row of rows) insert.run(...names.map((name) => (row[name] ?? null) as string | number | null));
}

/**
 * A row that is listed unless a test changes it. The slash at the end of cwd is there to be
 * removed: the normalized folder is expected as "/work".
 */
const thread = (id: string, more: JsonObject = {}): JsonObject => ({
  id,
  cwd: '/work/',
  recency_at_ms: 1_700_000_000_000,
  archived: 0,
  thread_source: 'varlune',
  rollout_path: `/rollouts/${id}`,
  ...more,
});

describe('the threads that Codex lists', () => {
  // Makes a new reader for each read, so that nothing remembered from an earlier one can answer.
  const readIndex = () => new CodexSessionIndexReader({ codexHome }).readIndex();

  test('have the best title that is known, and only ours and the user’s are there', async () => {
    // A recency of 1_700_000_000 is taken as seconds and expected as 1_700_000_000_000
    // milliseconds, and 5 as 5000. The row of the subagent must not appear. A title that only
    // repeats the id, with a blank preview, leaves no more than a temporary title.
    createDatabase('state_5.sqlite', [
      thread('named', { name: ' My\nthread ', title: 'first message', recency_at_ms: 1_700_000_000 }),
      thread('indexed', { title: 'first message', thread_source: 'user', archived: 1 }),
      thread('untitled', { title: 'untitled', preview: ' ', cwd: null, recency_at_ms: 5 }),
      thread('of a subagent', { thread_source: 'subagent' }),
    ]);
    // Two names for the same id, of which the later one must win. The name of 300,000 letters
    // between them makes sure that a very long line does not hide what comes after it.
    const names = [
      ['indexed', 'old'],
      ['x'.repeat(300_000), 'long'],
      ['indexed', 'new'],
    ];
    const lines = names.map(([id, name]) => JSON.stringify({ id, thread_name: name }));
    // The file starts with a line that is no whole JSON and ends with the old name once more, but
    // without a line break, like a line still being written. The expected title is "new", so
    // neither of them may count.
    await writeFile(join(codexHome, 'session_index.jsonl'), `{\n${lines.join('\n')}\n${lines[0]}`);
    const result = await readIndex();
    expect(result.status === 'available' && result.entries).toMatchObject([
      { title: 'new', titleSource: 'native', archived: true, normalizedWorkingDirectory: '/work' },
      { title: 'My thread', updatedAtMs: 1_700_000_000_000 },
      { title: 'untitled', titleSource: 'temporary', workingDirectory: '', updatedAtMs: 5000 },
    ]);
  });

  test('are called by what their first message says', async () => {
    const file = 'Use the local file at this absolute path as an attachment: "/work/a b.txt"';
    // Each first message stands beside the title expected for it. The marker of a file is cut out,
    // but a message that is nothing else takes the name of the file. "$review" reads as a skill
    // and gets a slash; "$5" does not, because no letter follows the dollar.
    const titles = {
      [`read this${file}`]: 'read this',
      [`${file}and this`]: 'and this',
      [file]: 'a b.txt',
      '$review it': '/review it',
      '$5 is too much': '$5 is too much',
    };
    // All rows have the same recency. Their ids run down from 9 to 5, which is the order in which
    // the titles are expected.
    createDatabase(
      'state_5.sqlite',
      Object.keys(titles).map((title, index) => thread(`${9 - index}`, { title })),
    );
    const result = await readIndex();
    const shown = result.status === 'available' && result.entries.map(({ title }) => title);
    expect(shown).toEqual(Object.values(titles));
  });

  test('come from the newest database of a form that we know', async () => {
    // 10 has to count as newer than 9, although it sorts before it as text. It lacks the needed
    // columns, so the read must go on to 9.
    createDatabase('state_10.sqlite', [], ['id', 'something_new']);
    // toSpliced(1, 1) takes out "name", so this also shows that a database without that column is
    // still read.
    createDatabase('state_9.sqlite', [thread('a')], columns.toSpliced(1, 1));
    const result = await readIndex();
    expect(result.status === 'available' && result.entries[0]?.locator).toEqual({
      kind: 'codex_sqlite',
      databasePath: join(codexHome, 'state_9.sqlite'),
      rolloutPath: '/rollouts/a',
    });
  });

  test('are missing with a reason', async () => {
    // No database has been made yet, which is "unavailable" and not a failure.
    expect(await readIndex()).toMatchObject({ status: 'unavailable' });
    // A proper database whose table has only an id: it can be opened, but not understood.
    createDatabase('state_10.sqlite', [], ['id']);
    expect(await readIndex()).toMatchObject({
      status: 'incompatible',
      reason: { code: 'history_schema_incompatible' },
    });
    // The newest file is now no SQLite database. This must be told as a failed read, apart from a
    // form that is merely not known.
    await writeFile(join(codexHome, 'state_11.sqlite'), 'half written, and no database at all '.repeat(100));
    expect(await readIndex()).toMatchObject({ status: 'failed', reason: { code: 'history_index_failed' } });
    expect(await new CodexSessionIndexReader({ codexHome: '/nowhere' }).readIndex()).toMatchObject({
      status: 'unavailable',
    });
  });

  test('are waited for while Codex holds the database', async () => {
    createDatabase('state_5.sqlite', [thread('a')]);
    const writer = databases.at(-1)!;
    // In WAL mode a writer does not keep readers out, so the database goes back to a rollback
    // journal first. Only then does the exclusive transaction lock the read out.
    writer.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE');
    // This timer runs on the thread of the test. If the waiting read blocked that thread, the
    // commit could not come and the lock would stay.
    setTimeout(() => writer.exec('COMMIT'), 500);
    expect(await readIndex()).toMatchObject({ status: 'available', entries: [{ title: 'a' }] });
  });

  test('a read that takes too long is ended', async () => {
    createDatabase('state_1.sqlite', []);
    // A clock that runs each task on the next round of the event loop, whatever delay was asked
    // for, so the time limit is up almost at once. The function it returns stands for the
    // cancelling and does nothing.
    const clock = { now: () => 0, after: (_ms: number, task: () => void) => (setImmediate(task), () => {}) };
    const read = readCodexStateDatabase([join(codexHome, 'state_1.sqlite')], 1, clock);
    await expect(read).rejects.toThrow('Codex SQLite worker timed out');
  });
});

describe('a stored thread', () => {
  const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name);
  // Reads the fixture anew on each call, so a test cannot pass changed turns on to another.
  const threadOf = async () =>
    JSON.parse(await readFile(fixture('codex-thread.json'), 'utf8')) as { thread: { id: string; turns: JsonObject[] } };
  // Has only what these reads need, and the cast hides the rest. There is no working directory, so
  // it reaches the log's readers as undefined.
  const entryOf = (nativeSessionId: string, rolloutPath: string) =>
    ({
      session: { vendorType: 'codex', nativeSessionId },
      locator: { kind: 'codex_sqlite', databasePath: '', rolloutPath },
    }) as SessionIndexEntry;

  test('reads back with its usage, which only its log tells', async () => {
    const response = await threadOf();
    const name = 'rollout-2026-12-26T09-38-14-1.jsonl';
    // It was archived after the index had been read.
    const entry = entryOf(response.thread.id, join(codexHome, 'sessions/2026/12/26', name));
    // The entry still points into "sessions", while the file will lie here under the same name.
    // Usage can turn up only if the log is also looked for among the archived ones.
    const rolloutPath = join(codexHome, 'archived_sessions', name);
    await mkdir(join(codexHome, 'archived_sessions'));
    const threads = { readThread: async () => response };
    const read = async () => (await readCodexHistoryTurns(threads, entry, 'full', {})).turns;
    // The log does not exist yet: all five turns must still come back, only without usage.
    expect((await read()).map(({ usage }) => usage)).toEqual(Array(5).fill(undefined));
    await copyFile(fixture('codex-rollout.jsonl'), rolloutPath);
    const turns = await read();
    expect(turns.map(({ status, items }) => `${status}: ${items.map(({ type }) => type).join(' ')}`)).toEqual([
      'completed: user_message assistant_message',
      'completed: user_message command_execution file_change file_change reasoning assistant_message',
      'cancelled: user_message',
      'failed: user_message',
      'completed: user_message assistant_message',
    ]);
    // The question carries the time at which the turn began, 09:38:15, and the answer the time at
    // which it ended, 09:38:16.
    expect(turns[0]).toMatchObject({
      origin: 'human',
      usage: { totalTokens: 1653, contextUsedTokens: 1653 },
      startedAt: '2026-12-26T09:38:15.000Z',
      items: [{ completedAt: '2026-12-26T09:38:15.000Z' }, { completedAt: '2026-12-26T09:38:16.000Z' }],
    });
    expect(turns[3]!.error).toMatchObject({ code: 'upstream_invalid_request' });

    // Serves turns in parts, with the index where the part ends as the mark. Two turns without a
    // mark give slice(3, 5) and the mark "3"; three turns with the mark "3" give slice(0, 3) and
    // no mark, because nothing is left before index 0.
    const readTurns = async (_: string, { latestTurns, earlierTurns }: ConversationPart) => {
      const end = Number(earlierTurns ?? 5);
      const start = Math.max(end - latestTurns, 0);
      return { turns: response.thread.turns.slice(start, end), earlierTurns: start > 0 ? `${start}` : undefined };
    };
    const readPart = (part: ConversationPart) =>
      readCodexHistoryTurns({ ...threads, readTurns }, entry, 'full', {}, part);
    // Compared with the turns of the whole read, so a part must also bring the same usage,
    // although its log is read only from its first turn on.
    expect(await readPart({ latestTurns: 2 })).toEqual({ turns: turns.slice(3), earlierTurns: '3' });
    expect(await readPart({ latestTurns: 3, earlierTurns: '3' })).toEqual({ turns: turns.slice(0, 3) });

    // A reader that knows readTurns but whose Codex answers it with a JSON-RPC error.
    const refuse = {
      ...threads,
      readTurns: async () => Promise.reject(new CodexJsonRpcError({ message: 'not supported' })),
    };
    // Without a mark the refusal leads to the whole thread, so all the turns come back, although
    // only two were asked for.
    expect(await readCodexHistoryTurns(refuse, entry, 'full', {}, { latestTurns: 2 })).toEqual({ turns });
    // With a mark the caller already holds newer turns, so the refusal has to reach it.
    const earlier = readCodexHistoryTurns(refuse, entry, 'full', {}, { latestTurns: 2, earlierTurns: '3' });
    await expect(earlier).rejects.toThrow('not supported');
  });

  test('keeps what was done before it was interrupted', async () => {
    const change = {
      type: 'fileChange',
      id: 'c',
      status: 'completed',
      changes: [{ path: '/work/a', kind: { type: 'add' }, diff: 'x' }],
    };
    // The turn has no id and no completedAt, so it is named by its place and stays "interrupted"
    // instead of "cancelled". Its two commands both say "failed" and differ only in the exit code:
    // 1 is a real failure, -1 means that the command was stopped.
    const turn = {
      status: { type: 'interrupted' },
      durationMs: -1,
      items: [
        { type: 'userMessage', id: 'u', content: [{ type: 'text', text: '$fix it' }] },
        change,
        { type: 'commandExecution', id: 'f', status: 'failed', exitCode: 1 },
        { type: 'commandExecution', id: 's', status: 'failed', exitCode: -1 },
        { type: 'agentMessage', id: 'm', text: 'I' },
      ],
    };
    const threads = { readThread: async () => ({ thread: { id: 's', turns: [turn] } }) };
    const {
      turns: [read],
    } = await readCodexHistoryTurns(threads, entryOf('s', '/nowhere'), 'full', {});
    expect(read).toMatchObject({ turnId: 's:turn:1', status: 'interrupted' });
    // -1 is no possible duration, so the field has to be absent and not merely undefined.
    expect(read).not.toHaveProperty('durationMs');
    // There is no log at "/nowhere" to show a skill, so the dollar stays. The finished file change
    // keeps its own status, while the answer has none and takes "cancelled" from the turn.
    expect(read!.items).toMatchObject([
      { parts: [{ text: '$fix it' }] },
      { type: 'file_change', status: 'completed' },
      { type: 'command_execution', status: 'failed' },
      { type: 'command_execution', status: 'cancelled' },
      { type: 'assistant_message', status: 'cancelled' },
    ]);
  });

  test('has the pictures that were cut out of a long result', async () => {
    const rolloutPath = join(codexHome, 'rollout.jsonl');
    // "AAAA" is base64 for three bytes, which come back in the expected resourceId as "3 bytes".
    const output = [{ type: 'input_image', image_url: 'data:image/png;base64,AAAA' }];
    const recorded = { type: 'response_item', payload: { type: 'function_call_output', call_id: 'c', output } };
    await writeFile(rolloutPath, JSON.stringify(recorded));
    // The words "chars truncated" are what marks a result as shortened. Without them the log would
    // not be searched for the output of this call.
    const content = [{ type: 'text', text: 'A picture: …9 chars truncated…' }];
    // The id equals the call_id in the log; this is the only link between the two.
    const call = { type: 'mcpToolCall', id: 'c', server: 's', tool: 'draw', result: { content } };
    const threads = { readThread: async () => ({ thread: { id: 's', turns: [{ items: [call] }] } }) };
    // Puts the length of the data into the id, so the assertion proves that the bytes from the log
    // have arrived here.
    const resolveInlineMedia = ({ data }: { data: Uint8Array }) =>
      ({
        resourceId: `${data.length} bytes`,
        kind: 'image',
        name: 'n',
        preview: 'image',
        availability: 'available',
      }) as const;
    const {
      turns: [turn],
    } = await readCodexHistoryTurns(threads, entryOf('s', rolloutPath), 'full', { resolveInlineMedia });
    expect(turn!.items).toMatchObject([{ outputSummary: content[0]!.text, resources: [{ resourceId: '3 bytes' }] }]);
  });

  test('names the files that were sent, and those only', async () => {
    const rolloutPath = join(codexHome, 'rollout.jsonl');
    // Quotes and a space in the path check that a path written into a marker is read back
    // unchanged.
    const text = `Look ${formatAttachmentPathMarker('/a "b".txt')}`;
    const content = [
      { type: 'text', text },
      { type: 'local_image', path: '/c.png' },
    ];
    // Both items have the same content, so only their type can decide. If the assistant's message
    // counted too, each path would come twice.
    const items = ['UserMessage', 'AgentMessage'].map((type) => ({ type, id: type, content }));
    // The type has to be the first key of the item, because the lines are picked by their text
    // before they are parsed.
    const log = items.map((item) => JSON.stringify({ payload: { type: 'item_completed', item } }));
    await writeFile(rolloutPath, log.join('\n'));
    expect(await findCodexAttachments(rolloutPath)).toEqual(['/a "b".txt', '/c.png']);
  });

  // The first answer has no thread at all, the second has one with another id. They fail with
  // different messages, and the expected words are what both have in common.
  test.each([[{}], [{ thread: { id: 'another' } }]])('%j is no answer', async (response) => {
    const read = readCodexHistoryTurns({ readThread: async () => response }, entryOf('s', ''), 'full', {});
    await expect(read).rejects.toThrow('Codex thread/read');
  });

  test('shows the commands and the plan that only its log tells, where they came', async () => {
    const rolloutPath = join(codexHome, 'rollout.jsonl');
    // Codex logs the arguments as JSON text within the JSON of the line, hence the second
    // stringify.
    const call = (id: string, name: string, given: JsonObject) => ({
      type: 'function_call',
      name,
      arguments: JSON.stringify(given),
      call_id: id,
    });
    const run = (id: string) => call(id, 'exec_command', { cmd: `echo ${id}` });
    const output = (id: string, words: string) => ({ type: 'function_call_output', call_id: id, output: words });
    const told = (id: string) => ({ type: 'item_completed', turn_id: 'a', item: { type: 'AgentMessage', id } });
    // "Build" has no status in either plan and is expected as "pending".
    const steps = (first: string) => ({
      explanation: 'Mine',
      plan: [{ step: 'Look', status: first }, { step: 'Build' }],
    });
    // The answers "one", "two" and "three" are in the log and in the thread, and so fix the places
    // of what lies between them. "refused" is expected as cancelled, "hooked" not at all. "left"
    // was still running when its output came, yet counts as completed. In turn "b" one command was
    // aborted and the other has no output; both are expected as cancelled.
    const log = [
      { type: 'task_started', turn_id: 'a' },
      told('one'),
      call('p1', 'update_plan', steps('pending')),
      run('refused'),
      output('refused', 'exec_command failed: CreateProcess { message: "Rejected(\\"rejected by user\\")" }'),
      run('told'),
      run('hooked'),
      output('hooked', 'Command blocked by PreToolUse hook: No'),
      told('two'),
      run('left'),
      output('left', 'Wall time: 0.3 seconds\nProcess running with session ID 87018\nOutput:\n'),
      call('p2', 'update_plan', { plan: steps('in_progress').plan }),
      told('three'),
      { type: 'task_started', turn_id: 'b' },
      run('stopped'),
      output('stopped', 'Wall time: 2.0 seconds\naborted by user'),
      run('killed'),
    ];
    await writeFile(rolloutPath, log.map((payload) => JSON.stringify({ payload })).join('\n'));
    const answer = (id: string) => ({ type: 'agentMessage', id, text: id });
    // This command is known to both sides under the same id and must appear only once.
    const command = { type: 'commandExecution', id: 'told', command: 'echo told', status: 'completed' };
    const turns = [
      { id: 'a', status: 'completed', items: [answer('one'), command, answer('two'), answer('three')] },
      { id: 'b', status: 'interrupted', items: [] },
    ];
    const threads = { readThread: async () => ({ thread: { id: 's', turns } }) };
    const read = await readCodexHistoryTurns(threads, entryOf('s', rolloutPath), 'full', {});
    expect(read.turns.map(({ items }) => items.map(({ itemId, status }) => `${itemId} ${status}`))).toEqual([
      [
        'one completed',
        'plan:a completed',
        'refused cancelled',
        'told completed',
        'two completed',
        'left completed',
        'three completed',
      ],
      ['stopped cancelled', 'killed cancelled'],
    ]);
    // Two updates of the plan make one item. It stands where the first one came, has the steps of
    // the second, with "Look" now in progress, and keeps the explanation "Mine" that only the
    // first one gave.
    expect(read.turns[0]!.items.slice(1, 3)).toMatchObject([
      {
        text: 'Mine',
        steps: [
          { text: 'Look', status: 'in_progress' },
          { text: 'Build', status: 'pending' },
        ],
      },
      { command: 'echo refused' },
    ]);
  });

  test('shows all commands, subagents and questions of a thread that an older Codex has begun', async () => {
    const rolloutPath = join(codexHome, 'rollout.jsonl');
    // The name serves as the call_id too, so each tool can be called only once in this log.
    const call = (name: string, given: JsonObject, more = {}) => ({
      type: 'function_call',
      name,
      arguments: JSON.stringify(given),
      call_id: name,
      ...more,
    });
    const output = (callId: string, words: unknown) => ({
      type: 'function_call_output',
      call_id: callId,
      output: words,
    });
    // The events for messages and thoughts carry no ids here, so the calls can be placed only by
    // the order of the events around them. Two reasoning events stand against a single stored
    // thought, which must not shift the calls that follow. The message that begins with "<skill>"
    // is what lets the dollar in the question become a slash.
    const log = [
      { type: 'task_started', turn_id: 'a' },
      { type: 'user_message' },
      { type: 'message', role: 'user', content: [{ type: 'input_text', text: '<skill>\n<name>fix</name>' }] },
      { type: 'agent_reasoning' },
      { type: 'agent_reasoning' },
      call('exec_command', { cmd: 'make' }),
      output('exec_command', 'Wall time: 0.5 seconds\nProcess exited with code 2\nOutput:\nExit code: 0'),
      { type: 'agent_message' },
      call('shell', { command: ['bash', '-lc', 'make all'] }),
      output('shell', JSON.stringify({ output: '', metadata: { exit_code: 0, duration_seconds: 1.5 } })),
      call('wait_agent', {}),
      output('wait_agent', JSON.stringify({ status: { one: { completed: 'Found' } } })),
      call('slow', {}, { namespace: 'mcp__notes' }),
      output('slow', 'aborted by user after 0.4s'),
      call('request_user_input', { questions: [{ id: 'c', question: 'Which colour?' }] }),
      output('request_user_input', JSON.stringify({ answers: { c: { answers: ['Blue'] } } })),
      { type: 'agent_message' },
    ];
    await writeFile(rolloutPath, log.map((payload) => JSON.stringify({ payload })).join('\n'));
    const types = ['userMessage', 'reasoning', 'agentMessage', 'agentMessage'];
    const content = [{ type: 'text', text: '$fix it' }];
    // These ids are mere counters that do not occur in the log. Each item has the fields of all
    // three types, so one template is enough.
    const items = types.map((type, index) => ({ type, id: `item-${index}`, text: 'I', summary: ['I'], content }));
    const threads = { readThread: async () => ({ thread: { id: 's', turns: [{ id: 'a', items }] } }) };
    const read = await readCodexHistoryTurns(threads, entryOf('s', rolloutPath), 'full', {});
    // "make" has failed with 2, as the lines above "Output:" say; the "Exit code: 0" below it is
    // what the command itself printed. 0.5 seconds become 500 ms and 1.5 become 1500, and of the
    // shell call only the command inside "bash -lc" is shown.
    expect(read.turns[0]!.items).toMatchObject([
      { type: 'user_message', parts: [{ text: '/fix it' }] },
      { type: 'reasoning' },
      { command: 'make', status: 'failed', exitCode: 2, durationMs: 500 },
      { type: 'assistant_message' },
      { command: 'make all', status: 'completed', exitCode: 0, durationMs: 1500 },
      { type: 'task', title: 'wait', description: 'Found', status: 'completed' },
      { toolName: 'notes/slow', status: 'cancelled' },
      { type: 'interaction_request', request: { prompt: 'Which colour?' }, status: 'completed' },
      { type: 'assistant_message' },
    ]);
  });

  test('a turn that was cut off has the words that the program has put behind its end', async () => {
    const rolloutPath = join(codexHome, 'rollout.jsonl');
    const answer = (text: string) => ({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] });
    // "Half an" follows the abort of "a" and belongs to it. "Whole" comes after "b" has started,
    // so it is no leftover, and "Of no turn" follows an end without an error. The last answer
    // follows an end with an error, even an empty one, which counts as cut off like an abort.
    const log = [
      { type: 'turn_aborted', turn_id: 'a' },
      answer('Half an'),
      { type: 'task_started', turn_id: 'b' },
      answer('Whole'),
      { type: 'task_complete', turn_id: 'b' },
      answer('Of no turn'),
      { type: 'task_complete', turn_id: 'c', error: {} },
      answer('Until the connection was lost'),
    ];
    await writeFile(rolloutPath, log.map((payload) => JSON.stringify({ payload })).join('\n'));
    // Without items of their own, the turns can show only what was found in the log.
    const turns = ['a', 'b', 'c'].map((id) => ({ id, status: 'interrupted', items: [] }));
    const threads = { readThread: async () => ({ thread: { id: 's', turns } }) };
    const read = await readCodexHistoryTurns(threads, entryOf('s', rolloutPath), 'full', {});
    expect(read.turns.map(({ items }) => items)).toMatchObject([
      [{ parts: [{ text: 'Half an' }] }],
      [],
      [{ parts: [{ text: 'Until the connection was lost' }] }],
    ]);
  });
});

test('usage is found for turns that the log does not name', () => {
  const count = (total: number) => ({ type: 'token_count', info: { last_token_usage: { total_tokens: total } } });
  // Counts 1 and 2 fall to a turn that nobody asked for. 3 stands before an end without an id and
  // goes to "a", the first wanted turn. 4 lies between two turns and is dropped. 5 goes to "c",
  // although the log stops before its end.
  const events = [
    { type: 'task_started', turn_id: 'not wanted' },
    count(1),
    count(2),
    { type: 'task_complete', turn_id: 'another' },
    count(3),
    { type: 'task_complete' },
    count(4),
    { type: 'task_started', turn_id: 'c' },
    count(5),
  ];
  // "b" is asked for as well, but gets no entry, since no count is left for it.
  const log = new RolloutTurnUsage(['a', 'b', 'c']);
  for (const payload of events) log.read(JSON.stringify({ payload }));
  expect([...log.usages].map(([turnId, { totalTokens }]) => [turnId, totalTokens])).toEqual([
    ['a', 3],
    ['c', 5],
  ]);
});

describe('the reader of threads', () => {
  const target = (registrationId: string): ManagedCliLaunchTarget => ({
    ok: true,
    executablePath: '/codex',
    registrationId,
  });
  // Builds a reader on fakes, where the client is what a started session hands out. The mocks are
  // returned too, so a test can change them between calls and count how often they were used.
  const readerWith = (client: object) => {
    const processManager = {
      startSession: vi.fn(async () => client as never),
      closeSession: vi.fn(async () => {}),
      forceKillSessionTree: vi.fn(async () => {}),
      closeAll: vi.fn(async () => {}),
    };
    const registry = { getLaunchTarget: vi.fn(() => target('1')) };
    const paths = { codexHome: '/home/.codex', homeDirectory: '/home', inheritedEnv: {} };
    return { processManager, registry, reader: new CodexThreadReader({ registry, processManager, ...paths }) };
  };

  // Neither the code nor the words decide alone: -32600 with "thread not loaded" means a pending
  // history only if the message names the thread that was asked for. In the last row it names
  // another one, so the plain error comes through.
  test.each([
    [-32600, 'no rollout found for thread id t', 'CodexThreadHistoryPendingError'],
    [-32600, 'thread not loaded: t', 'CodexThreadHistoryPendingError'],
    [-32601, 'list_turns is not supported yet', 'CodexThreadHistoryPendingError'],
    [-32600, 'thread not loaded: other', 'Error'],
  ])('%i "%s" is a %s', async (code, message, name) => {
    // A plain Error with a code put on it, so the reader has to judge by code and message and not
    // by the class.
    const threadRead = async () => Promise.reject(Object.assign(new Error(message), { code }));
    await expect(readerWith({ threadRead }).reader.readThread('t')).rejects.toMatchObject({ name });
  });

  test('ends a process that answers no more once, whoever has waited for it', async () => {
    const silent = { archiveThread: async () => Promise.reject(new TimeoutError('no answer')) };
    const { reader, processManager } = readerWith(silent);
    // Only after the kill does a new session bring a client that answers, so the third call below
    // can succeed only with a process started afresh.
    processManager.forceKillSessionTree.mockImplementation(async () => {
      processManager.startSession.mockResolvedValue({ archiveThread: async () => {} } as never);
    });
    // Both calls wait for the same silent process and both fail, yet it may be killed only once.
    // allSettled is needed because their failures are expected here.
    await Promise.allSettled([reader.archiveThread('t'), reader.archiveThread('t')]);
    await reader.archiveThread('t');
    expect(processManager.forceKillSessionTree).toHaveBeenCalledTimes(1);
  });

  test('closes the process of a replaced Codex once', async () => {
    const { reader, registry, processManager } = readerWith({ archiveThread: async () => {} });
    await reader.archiveThread('t');
    // A new registrationId stands for a replaced Codex. Both calls find the old process outdated
    // at the same time, but only one of them may close it.
    registry.getLaunchTarget.mockReturnValue(target('2'));
    await Promise.all([reader.archiveThread('t'), reader.archiveThread('t')]);
    expect(processManager.closeSession).toHaveBeenCalledTimes(1);
    // When there is no Codex to launch, the call rejects with the error's code in its message,
    // even though a process was in use before.
    registry.getLaunchTarget.mockReturnValue({ ok: false, error: { code: 'vendor_unavailable', vendorType: 'codex' } });
    await expect(reader.archiveThread('t')).rejects.toThrow('vendor_unavailable');
  });
});
