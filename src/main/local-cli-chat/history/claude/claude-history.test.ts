/*
 * Checks how stored Claude Code sessions are listed, read, forked, renamed and deleted, using real
 * files below a temporary home directory. `beforeAll` lays out the fixtures there and builds the
 * message source and history operations that most tests share. A typical test writes a transcript
 * under an id of its own, reloads the index and compares the turns, shortened by `outline`, with
 * the expected lines. Files in the shared home outlive the test that wrote them unless it removes
 * them, and some ids are used again further down, where the file is overwritten.
 */
import { copyFile, mkdir, mkdtemp, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { compareTexts } from '#app-shared/base/text.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { sessionHistoryResultCodec } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { objectIn } from '../../../kit/json.ts';
import type { ConversationPart } from '../conversation-part.ts';
import { createDefaultHistoryOperations } from '../default-operations.ts';
import { NativeSessionMutations } from '../native-session-mutations.ts';
import { buildClaudeHistoryTurns } from './claude-history-turns.ts';
import { ClaudeSdkMessageSource } from './claude-sdk-message-source.ts';

/**
 * Makes an id in the form of a version 4 UUID from one hexadecimal digit: `1` gives
 * 11111111-1111-4111-8111-111111111111. The literal type lets the result pass as a session
 * reference.
 */
const sessionWith = (digit: string) => {
  const [three, four] = [digit.repeat(3), digit.repeat(4)];
  return {
    vendorType: 'claude_code',
    nativeSessionId: `${four}${four}-${four}-4${three}-8${three}-${digit.repeat(12)}`,
  } as const;
};
/**
 * Each digit names a file in the shared home, so these must differ from those that tests use for
 * themselves. `5` is never written, as one test needs a session that does not exist.
 */
const tools = sessionWith('1');
const compacted = sessionWith('2');
const resumed = sessionWith('3');
const scheduled = sessionWith('4');
const hooked = sessionWith('8');

let home: string;
let claudeMessages: ClaudeSdkMessageSource;
let history: ReturnType<typeof createDefaultHistoryOperations>;

/**
 * Claude Code names a project's folder after its directory, with dashes for the slashes, here
 * `/home/user/work`.
 */
const projectPath = (...names: string[]) => join(home, 'projects', '-home-user-work', ...names);
const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name);

/**
 * The path serves as id and name too, so that `outline` can show which file a part stands for.
 */
const resolveResource = (path: string, kind: ResourceDescriptor['kind']): ResourceDescriptor => ({
  resourceId: path,
  kind,
  name: path,
  preview: 'none',
  availability: 'available',
});

/** Sessions that Claude Code has stored, shortened. */
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'claude-'));
  const subagents = projectPath(tools.nativeSessionId, 'subagents');
  await mkdir(subagents, { recursive: true });
  await copyFile(fixture('claude-tools.jsonl'), projectPath(`${tools.nativeSessionId}.jsonl`));
  await copyFile(fixture('claude-subagent.jsonl'), join(subagents, 'agent-a5ae3181d703f9eaa.jsonl'));
  // The meta file ties a subagent to the tool call that started it.
  const calledBy = { toolUseId: 'toolu_101bd9df9de145e2', agentType: 'general-purpose' };
  await writeFile(join(subagents, 'agent-a5ae3181d703f9eaa.meta.json'), JSON.stringify(calledBy));
  // This second subagent was started by the first one and has a meta file but no transcript, so it
  // can be listed but not opened.
  const within = { toolUseId: 'toolu_4e5c88ba85ea4485', parentAgentId: 'a5ae3181d703f9eaa' };
  await writeFile(join(subagents, 'agent-a3988e4ef44e0fbc5.meta.json'), JSON.stringify(within));
  await copyFile(fixture('claude-compacted-twice.jsonl'), projectPath(`${compacted.nativeSessionId}.jsonl`));
  await copyFile(fixture('claude-resumed.jsonl'), projectPath(`${resumed.nativeSessionId}.jsonl`));
  await copyFile(fixture('claude-scheduled.jsonl'), projectPath(`${scheduled.nativeSessionId}.jsonl`));
  await copyFile(fixture('claude-hooks.jsonl'), projectPath(`${hooked.nativeSessionId}.jsonl`));
  // Pointing the configuration directory at the temporary home keeps the sessions of whoever runs
  // the tests out of the results.
  claudeMessages = new ClaudeSdkMessageSource({ environment: { ...process.env, CLAUDE_CONFIG_DIR: home } });
  // Codex threads come back empty, so what is read here is Claude's. An inline picture is named by
  // its type and the length of its data, which is where `image/png 70` in the first test comes
  // from.
  history = createDefaultHistoryOperations({
    homeDirectory: home,
    claudeMessages,
    codexThreads: { readThread: async () => ({}) },
    remoteCaller: { current: () => undefined },
    createResourceResolver: () => resolveResource,
    createInlineMediaResolver:
      () =>
      ({ name, mimeType, data }) =>
        resolveResource(`${name} ${mimeType} ${data.length}`, 'image'),
  });
});

afterAll(async () => {
  // The source is closed before the directory it reads from is removed.
  await claudeMessages.close();
  await rm(home, { recursive: true });
});

/**
 * Reads a whole session, or the part asked for, and throws the error code on failure, so that
 * callers need not unwrap the result.
 */
const read = async (session: SessionRef, part?: ConversationPart) => {
  const result = await history.operations.listMessages({ session, itemsView: 'full', ...part }, 1);
  // Every read also passes through the shared codec, so a field that does not fit the schema fails
  // whichever test comes across it.
  expect(sessionHistoryResultCodec.safeParse(result)).toMatchObject({ success: true });
  if (!result.ok) throw new Error(result.error.code);
  return result.data;
};

/** What the user sees: one line a turn. */
const outline = ({ status, origin, items }: UnifiedTurn): string =>
  [
    `${status} ${origin}`,
    ...items.map((item) => {
      // Text is cut to 24 characters of its first line, which is why expected lines end in
      // mid-word, as in `You said: *[Image: sourc`. The parts of one message are joined by a plus,
      // the items of a turn by a bar.
      if (item.type === 'user_message' || item.type === 'assistant_message') {
        return item.parts
          .map((part) => (part.type === 'text' ? part.text.split('\n')[0]!.slice(0, 24) : part.resource.name))
          .join(' + ');
      }
      return item.type === 'tool_call' ? `${item.toolName}${item.resources ? ' with picture' : ''}` : item.type;
    }),
  ].join(' | ');

describe('a stored session of Claude Code reads back as it was shown', () => {
  test('with files, tools, pictures, a subagent, a plan and its usage', async () => {
    const { turns, activitySummary, contextUsage } = await read(tools);
    expect(turns.map(outline)).toEqual([
      'completed human | say: Here I am. + input-image-2 image/png 70 + /home/user/work/notes.txt | You said: *[Image: sourc',
      'completed human | read: /home/user/work/no | Read | command_execution | file_change | generated_media | file_change | All done.',
      'completed human | agent: run: echo inside | task | The subagent is back.',
      'completed human | read: /home/user/work/pi | Read with picture | A picture.',
      'completed human | tool: TaskCreate {"subje | TaskCreate | planned',
    ]);
    expect(turns[1]).toMatchObject({
      actualModel: 'claude-sonnet-5',
      usage: { inputTokens: 14772, outputTokens: 132 },
    });
    // Counted from the user message as item 0, item 5 is the second `file_change` of the turn, the
    // one that modifies a file.
    expect(turns[1]!.items[5]).toMatchObject({ changes: [{ changeType: 'modified', diff: '-one\n+two' }] });
    expect(activitySummary?.plan.steps).toMatchObject([{ title: 'First step', status: 'pending' }]);
    expect(contextUsage?.count).toMatchObject({ freshness: 'stale', usedTokens: 4096 });

    // The nested subagent is listed beside the one that started it, not below it.
    const [subagent, within] = activitySummary!.subagents;
    expect(subagent).toMatchObject({ title: 'A small errand', childTranscriptAvailable: true });
    expect(within).toMatchObject({ title: 'An errand within', status: 'completed' });
    const request = { session: tools, activityId: subagent!.activityId, itemsView: 'full' } as const;
    const inside = await history.operations.listSubagentMessages(request, 1);
    // The errand itself shows as unsupported, since a subagent's record that is neither an answer
    // nor a tool result becomes such an item. No prompt has opened the turn, hence the unknown
    // origin.
    expect(inside.ok && inside.data.map(outline)).toEqual([
      'completed unknown_native | unsupported | command_execution | task | Done.',
    ]);
  });

  test('with what was attached to a command, which is stored beside it', async () => {
    const session = sessionWith('9');
    const text = (value: string) => ({ type: 'text', text: value });
    const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } };
    // One file is named within the arguments of the command, the other, quoted because of the
    // space in its path, in the record stored beside it.
    const typed = '<command-name>/greet</command-name><command-args>you\n@/files/a.txt</command-args>';
    // The line about the skill's directory is meant for the agent and must not show up in the
    // outline.
    const told = [picture, text('@"/files/b c.pdf"'), text('Base directory for this skill: /skills/greet')];
    const records = [
      { uuid: 'typed', type: 'user', message: { role: 'user', content: typed } },
      { uuid: 'told', parentUuid: 'typed', type: 'user', isMeta: true, message: { role: 'user', content: told } },
      { uuid: 'said', parentUuid: 'told', type: 'assistant', message: { role: 'assistant', content: [text('Hi.')] } },
    ];
    const lines = records.map((record) => JSON.stringify({ sessionId: session.nativeSessionId, ...record }));
    await writeFile(projectPath(`${session.nativeSessionId}.jsonl`), `${lines.join('\n')}\n`);
    const { presentationMessages, attachedFiles } = await claudeMessages.getSessionHistoryMessages(
      session.nativeSessionId,
    );
    expect(presentationMessages).toHaveLength(3);
    // Both places are searched for attached files, and the quotes are taken off the path.
    expect(attachedFiles).toEqual(['/files/a.txt', '/files/b c.pdf']);
    const resolvers = { resolveResource, resolveInlineMedia: () => resolveResource('picture', 'image') };
    // Called directly, because the presentation messages are already at hand and a picture only
    // needs a fixed name here.
    const { turns } = await buildClaudeHistoryTurns(
      { session, workingDirectory: '' },
      'full',
      presentationMessages,
      resolvers,
    );
    // Removed before the comparison, so that a failed one leaves no file in the shared home.
    await rm(projectPath(`${session.nativeSessionId}.jsonl`));
    // The attachments join the command's own message, first the file from its arguments and then
    // those of the second record in their order, and the answer stays in the same turn.
    expect(turns.map(outline)).toEqual([
      'completed human | /greet you + /files/a.txt + picture + /files/b c.pdf | Hi.',
    ]);
  });

  test('from its first message, each once, although it was compacted twice', async () => {
    const { turns } = await read(compacted);
    // Each compaction is shown behind its `/compact`, although it is stored ahead of it: the turn
    // builder holds a manual one back until the command's turn is open.
    expect(turns.map(outline)).toEqual([
      'completed human | say: one | one',
      'completed human | run: echo two | command_execution | Done.',
      'completed local_command | /compact | context_compaction | Compacted',
      'completed human | say: three | three',
      'completed local_command | /compact | context_compaction | Compacted',
      'completed human | say: four | four',
    ]);
  });

  test('with each run of a scheduled prompt as a turn of its own', async () => {
    const { turns, activitySummary } = await read(scheduled);
    // The first turn is left out of the comparison. The two after it are the runs, which have no
    // user message but only the answer, and they agree with the `runCount` of 2 below.
    expect(turns.map(outline).slice(1)).toEqual(['completed scheduled | tick', 'completed scheduled | tick']);
    expect(activitySummary?.backgroundTasks).toMatchObject([{ runCount: 2, lastRunStatus: 'completed' }]);
  });

  test('with the prompts that a hook has refused or stopped, and its words', async () => {
    const { turns } = await read(hooked);
    // A refused prompt still makes a completed turn, and what the hook said stands where an answer
    // would.
    expect(turns.map(outline)).toEqual([
      'completed human | say: first | first',
      'completed human | say: BLOCKME | UserPromptSubmit operati',
      'completed human | say: BLOCKME again | UserPromptSubmit operati',
      'completed local_command | /compact | context_compaction | Compacted',
      'completed human | say: STOPME | Operation stopped by hoo',
    ]);
    const entry = (await history.index.findSession('claude_code', hooked.nativeSessionId))!;
    // The turn forked from is a refused prompt, so a fork boundary must exist there as well. The
    // copy holds the first two of the five turns.
    const forked = await nativeMutations().fork(entry, turns[1]!.turnId);
    await history.index.reload();
    expect((await read(forked)).turns.map(outline)).toEqual(turns.slice(0, 2).map(outline));
  });

  test('with the turn that was cut off before it was taken up again', async () => {
    const { turns } = await read(resumed);
    // The second prompt got no answer before the session ended, so its turn is interrupted and
    // holds nothing but the prompt.
    expect(turns.map(outline)).toEqual([
      'completed human | say: before | before',
      'interrupted human | slow: 60',
      'completed human | say: after | after',
    ]);
  });
});

test.each([tools, compacted, resumed, scheduled, hooked])('told in parts, session %# is the same', async (session) => {
  const whole = await read(session);
  let latest = await read(session, { latestTurns: 1 });
  // Even the smallest part, the latest turn alone, must tell of the activities and the context of
  // the whole session.
  expect(latest).toMatchObject({ activitySummary: whole.activitySummary, contextUsage: whole.contextUsage });
  const { turns } = latest;
  // Goes back one turn at a time with the cursor of the last answer, until there is none left to
  // give.
  while (latest.earlierTurns) {
    latest = await read(session, { latestTurns: 1, earlierTurns: latest.earlierTurns });
    // Each part is older than those before it and goes to the front, so the joined list is in
    // stored order and can be compared item by item.
    turns.unshift(...latest.turns);
  }
  expect(turns).toEqual(whole.turns);
});

test('a damaged line hides nothing but itself, wherever it stands, and is named', async () => {
  const session = sessionWith('6');
  const stored = await readFile(fixture('claude-compacted-twice.jsonl'), 'utf8');
  const lines = stored.replaceAll(compacted.nativeSessionId, session.nativeSessionId).trimEnd().split('\n');
  const store = (kept: string[]) => writeFile(projectPath(`${session.nativeSessionId}.jsonl`), kept.join('\n'));
  // Flat over all turns, because a damaged prompt can move items into another turn without losing
  // them.
  const items = async () => (await read(session)).turns.flatMap((turn) => turn.items);
  const substitutesOf = async ({ nativeSessionId }: SessionRef) =>
    (await claudeMessages.getSessionHistoryMessages(nativeSessionId)).substitutes ?? [];
  /** The next start of the agent stores them. */
  const expectSameWithSubstitutes = async (kept: string[]) => {
    // Notes what is shown with the damage, then appends the substitutes to the file. The view must
    // stay the same and no further substitutes may be asked for, or each start would add more.
    const shown = await items();
    const substitutes = await substitutesOf(session);
    await store([...kept, ...substitutes.map((each) => JSON.stringify(each))]);
    expect([await items(), await substitutesOf(session)]).toEqual([shown, []]);
    return substitutes;
  };
  await store(lines);
  await history.index.reload();
  const whole = await items();
  // Cuts every line in turn to its first 40 characters, which leaves broken JSON in that one place
  // and the other lines intact.
  for (const [number, line] of lines.entries()) {
    await store(lines.with(number, line.slice(0, 40)));
    const shown = await items();
    // An item counts as lost if its id is missing, or is found only on the error that stands in
    // for it.
    const lost = whole.filter(({ itemId }) => !shown.some((item) => item.itemId === itemId && item.type !== 'error'));
    // One damaged line may cost one item, a command's line up to two. The second argument of
    // `expect` names the line in a failure.
    expect(lost.length, line).toBeLessThanOrEqual(line.includes('<command-name>') ? 2 : 1);
    await expectSameWithSubstitutes(lines.with(number, line.slice(0, 40)));
  }
  const answer = lines.findLastIndex((line) => line.includes('"type":"assistant"'));
  // Two lines become one: the first 90 characters of the record before the answer run straight
  // into the whole answer, as if a write had stopped midway and the next had followed without a
  // line break.
  const joined = lines.toSpliced(answer - 1, 2, lines[answer - 1]!.slice(0, 90) + lines[answer]);
  await store(joined);
  expect((await items()).at(-1)?.itemId).toBe(whole.at(-1)!.itemId);
  // The answer could be saved from the joined line, so it is among the substitutes in full,
  // followed by a system record.
  expect(await expectSameWithSubstitutes(joined)).toMatchObject([JSON.parse(lines[answer]!), { type: 'system' }]);
  // There is nothing before it that could be hidden.
  await store(lines.slice(answer));
  expect(await substitutesOf(session)).toEqual([]);
  // The text alone could also be found in a record that is no message, so the line must have a
  // uuid as well.
  const prompt = lines.findIndex((line) => line.includes('"say: three"') && line.includes('"uuid"'));
  await store(lines.with(prompt, '\0\0\0'));
  // Without its prompt the third answer has no turn of its own. The gap and the answer both go to
  // the turn that was open, the `/compact` at index 2.
  expect((await read(session)).turns.map(outline)[2]).toMatch(/Compacted \| error \| three$/);
});

test('a conversation is whole while a picture waits for its answer, and a compaction for its summary', async () => {
  const session = sessionWith('a');
  const place = { sessionId: session.nativeSessionId, cwd: '/home/user/work', timestamp: '2026-01-01T00:00:00.000Z' };
  // The message id is the same throughout, so the two calls count as parts of one answer that was
  // stored in several records.
  const record = (type: string, uuid: string, parentUuid: string | null, content: unknown, more: object = {}) =>
    JSON.stringify({ ...place, type, uuid, parentUuid, message: { role: type, id: 'same', content }, ...more });
  const call = (id: string) => [{ type: 'tool_use', id, name: 'Read', input: {} }];
  const result = (id: string) => [{ type: 'tool_result', tool_use_id: id, content: 'out' }];
  // The second call hangs on the first, and so does the first result. Going back from the last
  // message by parents leads through `result 2` and `call 2` and misses `result 1`, although the
  // conversation needs it.
  const lines = [
    record('user', 'ask', null, 'Look'),
    record('assistant', 'call 1', 'ask', call('1')),
    record('assistant', 'call 2', 'call 1', call('2')),
    record('user', 'result 1', 'call 1', result('1')),
    record('user', 'result 2', 'call 2', result('2')),
    record('user', 'more', 'result 2', 'More'),
    record('assistant', 'answer', 'more', [{ type: 'text', text: 'Yes' }]),
    record('user', 'picture', 'answer', 'And here?'),
    record('user', 'source', 'picture', '[Image: source: /a.png]', { isMeta: true }),
  ];
  // The anchor names a summary that is not stored in any of the three stages below.
  const preservedMessages = { anchorUuid: 'summary', uuids: ['picture'] };
  const compaction = {
    subtype: 'compact_boundary',
    logicalParentUuid: 'picture',
    compactMetadata: { preservedMessages },
  };
  // A boundary has no parent, so the chain breaks here, and only the logical parent leads back to
  // what was said before.
  const boundary = record('system', 'boundary', null, '', compaction);
  // A record cut off in the middle stands where the summary would be, and the next prompt has the
  // missing summary as its parent.
  const lost = [
    record('attachment', 'date', 'boundary', ''),
    '{"parentUuid":"date"',
    record('user', 'next', 'summary', 'On'),
  ];
  // The same file at three stages: before the compaction, with the boundary as its last line, and
  // after a further prompt. Turn ids are the uuids of the prompts, so a lost turn shows as a
  // missing name.
  for (const [stored, turnIds] of [
    [lines, ['ask', 'more', 'picture']],
    [
      [...lines, boundary],
      ['ask', 'more', 'picture'],
    ],
    [
      [...lines, boundary, ...lost],
      ['ask', 'more', 'picture', 'next'],
    ],
  ] as const) {
    await writeFile(projectPath(`${session.nativeSessionId}.jsonl`), stored.join('\n'));
    await history.index.reload();
    expect((await read(session)).turns.map(({ turnId }) => turnId)).toEqual(turnIds);
  }
});

test('of tools that a subagent has called together none is missing', async () => {
  const session = sessionWith('b');
  const record = (type: string, uuid: string, parentUuid: string | null, content: unknown) =>
    JSON.stringify({ type, uuid, parentUuid, isSidechain: true, message: { role: type, id: 'same', content } });
  // As in the main conversation above, the first result lies beside the chain that ends with the
  // second one.
  const lines = [
    record('user', 'errand', null, 'Look'),
    record('assistant', 'call 1', 'errand', [{ type: 'tool_use', id: '1', name: 'Read', input: {} }]),
    record('assistant', 'call 2', 'call 1', [{ type: 'tool_use', id: '2', name: 'Read', input: {} }]),
    record('user', 'result 1', 'call 1', [{ type: 'tool_result', tool_use_id: '1', content: 'out' }]),
    record('user', 'result 2', 'call 2', [{ type: 'tool_result', tool_use_id: '2', content: 'out' }]),
  ];
  const folder = projectPath(session.nativeSessionId, 'subagents');
  await mkdir(folder, { recursive: true });
  // The main transcript has one line only, as the messages asked for are those in the subagent's
  // own file.
  await writeFile(projectPath(`${session.nativeSessionId}.jsonl`), lines[0]!);
  await writeFile(join(folder, 'agent-a1.jsonl'), lines.join('\n'));
  await writeFile(join(folder, 'agent-a1.meta.json'), JSON.stringify({ toolUseId: 'called' }));
  const messages = await claudeMessages.getSubagentMessages(session.nativeSessionId, 'a1');
  expect(messages).toHaveLength(5);
  // The tool use id from the meta file must be on every message, not just on the first.
  expect(messages).toEqual(messages.map(() => expect.objectContaining({ parent_tool_use_id: 'called' })));
});

test('the thread that reads a session keeps whole files and the data of MCP servers to itself', async () => {
  const { nativeSessionId } = sessionWith('c');
  // Plants both kinds of bulky data in each stored tool result, so that their absence below means
  // they were dropped and not that they were never there.
  const stored = (await readFile(fixture('claude-tools.jsonl'), 'utf8'))
    .replaceAll(tools.nativeSessionId, nativeSessionId)
    .replaceAll(
      '"toolUseResult":{',
      '"mcpMeta":{"structuredContent":{"rows":[]}},"toolUseResult":{"originalFile":"a",',
    );
  await writeFile(projectPath(`${nativeSessionId}.jsonl`), stored);
  const messages = JSON.stringify(await claudeMessages.getSessionMessages(nativeSessionId));
  // The patch must survive. Without this check a source that dropped the results altogether would
  // pass as well.
  expect(messages).toContain('structuredPatch');
  expect(messages).not.toMatch(/structuredContent|originalFile|"file":/);
});

test('a message with a line separator is one like any other, and the first names the chat', async () => {
  const session = sessionWith('7');
  const stored = await readFile(fixture('claude-resumed.jsonl'), 'utf8');
  // JSON allows both separators unescaped within a string, so a reader that took them for line
  // ends would tear the record in two.
  const pasted = stored
    .replaceAll(resumed.nativeSessionId, session.nativeSessionId)
    .replaceAll('say: before', 'say:\u2028before\u2029.');
  // This record names the latest prompt. The title must still come from the first.
  const latest = JSON.stringify({ type: 'last-prompt', lastPrompt: 'say: after', sessionId: session.nativeSessionId });
  await writeFile(projectPath(`${session.nativeSessionId}.jsonl`), `${pasted}${latest}\n`);
  await history.index.reload();
  const { title, turns } = await read(session);
  expect(turns.map(outline)[0]).toBe('completed human | say:\u2028before\u2029. | before');
  // In the title each separator has become a space, which explains the one before the full stop.
  expect(title).toBe('say: before .');
});

test.each([
  [
    '<command-message>review</command-message>\n<command-name>/review</command-name>\n<command-args>it all</command-args>',
    '/review it all',
  ],
  ['<div> has no end', '<div> has no end'],
])('a chat that began with %j is named by it, also after further messages', async (message, title) => {
  const session = sessionWith('9');
  const stored = await readFile(fixture('claude-resumed.jsonl'), 'utf8');
  // Only the first message is exchanged, so the session still has later prompts that could wrongly
  // give it its name. `JSON.stringify` escapes the line breaks of the command's tags.
  const begun = stored
    .replaceAll(resumed.nativeSessionId, session.nativeSessionId)
    .replace('"content":"say: before"},', `"content":${JSON.stringify(message)}},`);
  await writeFile(projectPath(`${session.nativeSessionId}.jsonl`), begun);
  await history.index.reload();
  expect((await read(session)).title).toBe(title);
});

test('of many sessions those are read again that have changed, also by the next start', async ({ onTestFinished }) => {
  const ownHome = await mkdtemp(join(tmpdir(), 'claude-'));
  const listPath = join(ownHome, 'list.json');
  // Each call stands for a start of the application: a new source that shares nothing with the
  // former one but the files and the stored list.
  const start = () =>
    new ClaudeSdkMessageSource({ environment: { ...process.env, CLAUDE_CONFIG_DIR: ownHome }, listPath });
  let source = start();
  onTestFinished(async () => {
    await source.close();
    await rm(ownHome, { recursive: true });
  });
  const folder = join(ownHome, 'projects', '-work');
  await mkdir(folder, { recursive: true });
  // The number must have two digits to complete the last group of the id, which the range from 10
  // to 69 ensures.
  const pathOf = (number: number) => join(folder, `00000000-0000-4000-8000-0000000000${number}.jsonl`);
  // Sets the modification time, in seconds, to the number unless told otherwise. Writing a session
  // again therefore leaves its time as it was, and only a different length gives the change away.
  const write = async (number: number, content: string, time = number) => {
    await writeFile(pathOf(number), `${JSON.stringify({ type: 'user', cwd: '/work', message: { content } })}\n`);
    await utimes(pathOf(number), time, time);
  };
  const listed = async () =>
    (await source.listSessions()).map((session) => String(objectIn(session).firstPrompt)).toSorted(compareTexts);
  // With two digits throughout, the order of the texts is that of the numbers, so the sorted list
  // equals the names as they are made.
  const names = Array.from({ length: 60 }, (_, index) => `Chat ${index + 10}`);
  for (const [index, name] of names.entries()) await write(index + 10, name);
  expect(await listed()).toEqual(names);

  // The first is as old and as long as it was.
  await write(10, 'Unseen!');
  // `Unseen!` has seven characters like `Chat 10`, so the list goes on showing the old name.
  // Session 40, at index 30 of the names, has a new time and is read again.
  await write(40, 'Newest', 1000);
  expect(await listed()).toEqual([...names.toSpliced(30, 1), 'Newest']);

  // A newer copy without a conversation hides nothing.
  await mkdir(join(ownHome, 'projects', '-copy'));
  // The copy has the id of session 35 in another project and was written just now, yet it is empty
  // and must not displace the older one.
  await writeFile(pathOf(35).replace('-work', '-copy'), '');
  expect(await listed()).toEqual([...names.toSpliced(30, 1), 'Newest']);

  // The time is the same as before, so here the length alone must show that the file has changed.
  await write(30, 'Restored from a copy');
  await rm(pathOf(31));
  // Taking out index 30 removes `Chat 40`. Indexes 20 and 21 are then `Chat 30`, which has a new
  // name, and `Chat 31`, which is deleted.
  const present = [...names.toSpliced(30, 1).toSpliced(20, 2), 'Newest', 'Restored from a copy'];
  expect(await listed()).toEqual(present);

  // The stored list is written some time after the listing, so the test waits until the deleted
  // session has left it before it closes the source.
  await vi.waitFor(async () => expect(await readFile(listPath, 'utf8')).not.toContain('Chat 31'));
  await source.close();
  source = start();
  // `Chat 10` is still expected although its file says `Unseen!`, so the new source must have
  // taken it from the stored list.
  expect(await listed()).toEqual(present);
});

test('the sessions are looked for where the agents are told to keep them', async ({ onTestFinished }) => {
  // The session does exist below this directory, so the rejection further down shows that a source
  // made without options does not follow this variable of the process.
  vi.stubEnv('CLAUDE_CONFIG_DIR', home);
  const source = new ClaudeSdkMessageSource();
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await source.close();
  });
  await expect(source.getSessionMessages(tools.nativeSessionId)).rejects.toThrow('not materialized');
});

test('a fork ends with the answer of its turn, and a deleted session is gone', async () => {
  const native = nativeMutations();
  const entry = (await history.index.findSession('claude_code', tools.nativeSessionId))!;
  const { turns } = await read(tools);
  // A turn that is not in the session is refused with a code of its own rather than forked at some
  // other place.
  await expect(native.fork(entry, 'no turn')).rejects.toMatchObject({ code: 'fork_boundary_missing' });
  const forked = await native.fork(entry, turns[1]!.turnId);
  await native.rename(forked, 'The fork');
  await history.index.reload();
  const copy = await read(forked);
  // The fork remembers the session it came from and has its new name, while the original keeps its
  // turns.
  expect(copy).toMatchObject({ title: 'The fork', forkedFrom: tools });
  expect(copy.turns.map(outline)).toEqual(turns.slice(0, 2).map(outline));

  // The same transcript now lies in two projects, and a single delete must be enough for the
  // session to be gone.
  const copiedProject = join(home, 'projects', '-home-user-copy');
  await mkdir(copiedProject);
  const transcript = `${forked.nativeSessionId}.jsonl`;
  await copyFile(projectPath(transcript), join(copiedProject, transcript));
  expect(await native.delete(forked)).toHaveLength(1);
  // Deleting again is no error. There is just nothing left to report.
  expect(await native.delete(forked)).toEqual([]);
  // A session that cannot be found is reported as pending and worth another try, not as an empty
  // history.
  const gone = await history.operations.listMessages({ session: forked, itemsView: 'full' });
  expect(gone).toMatchObject({ ok: false, error: { code: 'native_history_pending', retryable: true } });
});

test('a deleted session tells of an attached file that no other one names', async () => {
  const native = nativeMutations();
  // The path contains a space and quotes, so it is found whole only if neither of them ends it.
  const copy = '/copies/1/00000000-0000-4000-8000-000000000001/notes "1".txt';
  const message = { content: ['Read them.', `@${copy}\n@/own/notes.txt`].map((text) => ({ type: 'text', text })) };
  const [original, fork] = [sessionWith('6'), sessionWith('7')];
  // Both sessions name the same two files, like a session and its fork. Transcripts that earlier
  // tests left under these ids are overwritten.
  for (const { nativeSessionId } of [original, fork])
    await writeFile(projectPath(`${nativeSessionId}.jsonl`), `${JSON.stringify({ type: 'user', message })}\n`);
  // Nothing is reported while the fork still names the copy. After the second delete nobody does,
  // and the copy is handed back, but not the user's own file beside it.
  expect(await native.delete(original)).toEqual([]);
  expect(await native.delete(fork)).toEqual([copy]);
});

test('sessions that are out of reach for a while do not count as deleted', async () => {
  const { index } = history;
  const [projects, elsewhere] = [join(home, 'projects'), join(home, 'elsewhere')];
  // Moves all sessions away at once, as when a drive is not mounted, and lets the index notice it.
  await rename(projects, elsewhere);
  await index.reload();
  expect(await index.isGone(tools, 'me')).toBe(false);
  // Moved back so that the same session can be looked up again, and because the home is shared.
  await rename(elsewhere, projects);
  await index.reload();
  // With the folder in reach again, a session that was never stored does count as gone, which
  // shows that the first answer did not come from a check that always says no.
  expect([await index.isGone(tools, 'me'), await index.isGone(sessionWith('5'), 'me')]).toEqual([false, true]);
});

/**
 * Every Codex operation throws, so a change to a Claude session that went to the wrong agent would
 * fail its test. The remote caller lets everything through.
 */
function nativeMutations(): NativeSessionMutations {
  const remoteCaller = { check: () => {}, commit: () => {} };
  const codex = { setThreadName: reject, archiveThread: reject, unarchiveThread: reject, deleteThread: reject };
  return new NativeSessionMutations({ claude: claudeMessages, codex, remoteCaller });
}

const reject = async (): Promise<void> => {
  throw new Error('not of Codex');
};
