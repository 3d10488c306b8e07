/*
 * Checks how native Codex items and Claude Code blocks become unified items, and what happens to
 * these later: pictures drawn from results, open calls settled, file changes grouped. Most cases
 * convert a literal record under one shared `context` and compare the text that `shown` renders,
 * so a single expected string covers type, wording and resources together. Where that text would
 * not show a field, such as an error code, the item itself is examined. The resolvers are fakes
 * whose answers depend only on their arguments or are fixed.
 */
import { expect, test } from 'vitest';
import { defineCodec } from '#shared-types/codec.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { type UnifiedContentItem, unifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import type { JsonObject } from '../../../kit/json.ts';
import { convertClaudeBlockWithProjections } from './claude/claude-content.ts';
import { codexItemStatus, convertCodexThreadItemWithProjections } from './codex/codex-content.ts';
import { hasPublicContent, type ItemConversionContext } from './content-items.ts';
import { type ExecutionItem, settleExecutionItem } from './execution-items.ts';
import { unavailableResource } from './local-resources.ts';
import { renderedConversation } from './testing/rendered-conversation.ts';
import { projectToolResultMedia } from './tool-media.ts';

/**
 * Used to prove that even shortened or replaced items still fit the shared schema.
 */
const itemCodec = defineCodec(unifiedContentItem);

/** Every file exists, unless its name says otherwise. */
const resolveResource = (path: string, kind: ResourceDescriptor['kind']): ResourceDescriptor | undefined =>
  path.includes('gone')
    ? undefined
    : {
        resourceId: path,
        kind,
        name: path.split('/').at(-1)!,
        preview: 'none',
        availability: 'available',
      };

const context: ItemConversionContext = {
  turnId: 't',
  status: 'completed',
  workingDirectory: '/work',
  resolveResource,
  // The picture is named after its own bytes read as text, so the expected strings can tell
  // pictures apart: `image('cat')` is rendered as `cat`.
  resolveInlineMedia: ({ data, mimeType }) => ({
    resourceId: `inline-${Buffer.from(data).toString()}`,
    kind: 'image',
    name: Buffer.from(data).toString(),
    mimeType,
    preview: 'image',
    availability: 'available',
  }),
  // Only this name has a display name; any other gets undefined.
  resolveMcpToolDisplayName: (name) => (name === 'mcp__srv__do' ? 'Server · do' : undefined),
  resolveClaudeSkillDisplayName: () => 'my-skill',
};

/**
 * Removes the heading of the turn and one indent of two spaces from each line. Lines nested deeper
 * keep the rest, which is why later changes in an expected text begin with two spaces.
 */
const shown = (items: UnifiedContentItem[]): string =>
  renderedConversation(items.map((item) => ({ type: 'item.completed', turnId: 't', item })))
    .replace('turn (running)\n', '')
    .replaceAll(/^ {2}/gm, '');

/**
 * The default id stands before the spread so that a record can replace it, as the case with an
 * empty id does.
 */
const codex = (item: JsonObject) => convertCodexThreadItemWithProjections({ id: 'i', ...item }, context);
const claude = (block: JsonObject) => convertClaudeBlockWithProjections(block, 'b', context);
/**
 * The bytes are plain text despite the PNG type; the tests rely on their being carried through,
 * not on a valid picture.
 */
const image = (text: string) => ({ type: 'image', data: Buffer.from(text).toString('base64'), mimeType: 'image/png' });

// The long file change traces the merging: four changes give three lines, because adding `/work/a`
// and then updating it is one modification. The move is shown by its target `/work/c`, and the
// deleted file is marked missing because its path contains `gone`. In the user message the mention
// of a skill turns `$pdf` into `/pdf`, and the skill has no text of its own.
test.each<[JsonObject, string]>([
  [
    {
      type: 'userMessage',
      content: [
        { type: 'text', text: '$pdf make it' },
        { type: 'text', text: 'See Use the local file at this absolute path as an attachment: "/a b.txt"' },
        { type: 'localImage', path: '/gone.png' },
        { type: 'skill', name: 'pdf' },
        { type: 'mention', name: 'app' },
      ],
    },
    'user: /pdf make itSee <a b.txt><gone.png missing>mention: app',
  ],
  [{ type: 'agentMessage', text: '[Request interrupted by user]' }, 'agent: '],
  [{ type: 'dynamicToolCall', arguments: { pattern: '*.ts' }, output: 'x' }, 'tool: tool *.ts = x'],
  [{ type: 'webSearch', query: 'weather' }, 'tool: web_search weather'],
  [{ type: 'imageView', path: '/a.png' }, 'tool: image_view /a.png <a.png>'],
  [{ type: 'imageGeneration', result: image('cat').data }, 'media: cat'],
  [{ type: 'imageGeneration', savedPath: '/cat.png' }, 'media: cat.png'],
  [{ type: 'imageGeneration' }, 'unsupported: imageGeneration'],
  [{ type: 'enteredReviewMode' }, 'mode: review entered'],
  [{ type: 'sleep', status: 'completed', error: null }, 'task: sleep completed'],
  [{ type: 'collabAgentToolCall', tool: 'spawnAgent', prompt: 'Count the files.' }, 'task: Count the files. completed'],
  [
    { type: 'fileChange', status: 'declined', changes: [{ path: '/a', kind: { type: 'add' } }] },
    'unsupported: fileChange',
  ],
  [
    {
      type: 'fileChange',
      changes: [
        { path: '/work/a', kind: { type: 'add' } },
        { path: '/work/b', kind: { type: 'update', move_path: '/work/c' } },
        { path: '/work/a', kind: { type: 'update' } },
        { path: '/work/gone', kind: { type: 'delete' } },
      ],
    },
    'modified: /work/a\n  moved: /work/c\n  deleted: /work/gone missing',
  ],
  [{ type: 'somethingNew' }, 'unsupported: somethingNew'],
  [{ id: '' }, 'unsupported: codex:invalid_item'],
])('Codex item %#', (item, expected) => {
  expect(shown(codex(item))).toBe(expected);
});

test('a change that the user has denied names its files', () => {
  const change = { id: 'i', type: 'fileChange', changes: [{ path: '/work/a', kind: { type: 'add' } }] };
  // The cancelled status comes from the context, as the record has none. The declined change in
  // the table above is converted under a completed context and ends as unsupported instead.
  const [item] = convertCodexThreadItemWithProjections(change, { ...context, status: 'cancelled' });
  expect(item).toMatchObject({ type: 'file_change', status: 'cancelled', changes: [{ resource: { name: 'a' } }] });
});

// The two `Write` cases differ only in whether the file can be resolved: an existing one becomes a
// created file, a missing one stays a plain tool call that names its path.
test.each<[JsonObject, string]>([
  [{ type: 'text', text: 'Hi' }, 'agent: Hi'],
  [{ type: 'tool_use', name: 'Write', input: { file_path: '/work/a' } }, 'created: a'],
  [{ type: 'tool_use', name: 'Write', input: { file_path: '/work/gone' } }, 'tool: Write /work/gone'],
  [{ type: 'tool_use', name: 'mcp__srv__do', input: {} }, 'tool: Server · do'],
  [{ type: 'tool_use', name: 'Agent', input: { description: 'Look' } }, 'task: Look completed'],
  [{ type: 'tool_use', name: 'Skill', input: { skill: `skill-${'0'.repeat(32)}`, args: 'x' } }, 'skill: my-skill x'],
  [{ type: 'tool_use', name: 'Bash', input: { command: 'ls' } }, 'runs: ls'],
  [{ type: 'image', source: { type: 'base64', data: image('dog').data, media_type: 'image/png' } }, 'media: dog'],
  [{ type: 5 }, 'unsupported: claude:invalid_block'],
])('Claude Code block %#', (block, expected) => {
  expect(shown(claude(block))).toBe(expected);
});

test('what breaks a limit of the pages is shown as far as it goes', () => {
  // 605 characters in all. It is used both as a path and, after `new`, as the name of an unknown
  // type.
  const path = `/${'x'.repeat(600)}.png`;
  // Each record goes beyond what is usual in its own way: long paths, a path without a file name,
  // a command of two million characters, a broken exit code with a negative duration, a long id
  // and a long type name.
  const records: JsonObject[] = [
    { type: 'imageView', path: `/gone${path}` },
    { type: 'imageView', path: '/gone/' },
    { type: 'commandExecution', command: 'x'.repeat(2_000_000), exitCode: 1.5, durationMs: -1 },
    { type: 'agentMessage', id: 'i'.repeat(600), text: 'Hi' },
    { type: `new${path}` },
  ];
  const items = records.flatMap(codex);
  // Five records give five items, so nothing is dropped. An overlong id costs the message its
  // type, while an overlong path or command keeps it.
  expect(items.map(({ type }) => type)).toEqual([
    'tool_call',
    'tool_call',
    'command_execution',
    'unsupported',
    'unsupported',
  ]);
  // The type alone would not show that the values inside were brought within bounds; the schema
  // does.
  for (const item of items) expect(itemCodec.safeParse(item)).toMatchObject({ success: true });
});

test('pictures in the result of a tool', () => {
  const call = (toolName: string): Parameters<typeof projectToolResultMedia>[0] => ({
    itemId: 'c',
    turnId: 't',
    status: 'completed',
    type: 'tool_call',
    callId: 'c',
    toolName,
  });
  // The pictures are hidden one level down, as JSON inside a text block. The first two are equal,
  // and the result lists that picture once.
  const wrapped = { type: 'text', text: JSON.stringify({ content: [image('a'), image('a'), image('b')] }) };
  // The path has to be picked out of a line of its own between two sentences.
  const saved = 'The generated image has been saved to this internal source file path:\n/x.png\nDone';
  const marker = { varluneProduct: { version: 1, path: '/report.pdf' } };
  expect(shown(projectToolResultMedia(call('Read'), [wrapped], context))).toBe('tool: Read <a> <b>');
  // This tool made the picture, so besides the call there is a media item; `Read` above only gains
  // resources on the call.
  expect(shown(projectToolResultMedia(call('x/generate_image'), [{ text: saved }], context))).toBe(
    'tool: x/generate_image\nmedia: x.png',
  );
  const product = projectToolResultMedia(
    call('varlune_products/register_product'),
    [{ text: JSON.stringify(marker) }],
    context,
  );
  expect(shown(product)).toBe('tool: varlune_products/register_product <report.pdf>');
});

test('a file is one file, however its path is written', () => {
  const idOf = (path: string) => unavailableResource(path, 'file').resourceId;
  // Drive paths are one file whatever the slashes and the case, but paths from the root keep their
  // case, as the next line checks.
  expect(idOf('C:\\Temp\\A.png')).toBe(idOf('c:/temp/a.png'));
  expect(idOf('/tmp/A.png')).not.toBe(idOf('/tmp/a.png'));
  // The relative path is shown with forward slashes and without the working directory, while the
  // path on another drive stays absolute.
  const changes = ['a\\b.txt', 'D:\\x\\y.txt'].map((path) => ({ path, type: 'add' }));
  const result = { type: 'mcpToolCall', cwd: 'C:\\w', result: { changes } };
  expect(shown(codex(result))).toContain('created: a/b.txt\n  created: D:/x/y.txt');
});

test('many new files are shown as their folders', () => {
  // The files alternate between the folders `0` and `1`. Without the first there are five, which
  // are listed one by one; with all six only the two folders are named. This pins the limit
  // between five and six.
  const changes = Array.from({ length: 6 }, (_, index) => ({ path: `/work/${index % 2}/f${index}`, kind: 'create' }));
  const few = { type: 'mcpToolCall', changes: changes.slice(1) };
  expect(shown(codex(few))).toContain('media: /work/1/f1, /work/0/f2, /work/1/f3, /work/0/f4, /work/1/f5');
  expect(shown(codex({ type: 'mcpToolCall', changes }))).toContain('media: 0, 1');
});

test('an open call is settled by its result, or by the end of its turn', () => {
  // The casts take the first item of each list and narrow it to what `settleExecutionItem`
  // accepts.
  const [task] = claude({ type: 'tool_use', name: 'Task', input: {} }) as [ExecutionItem];
  const [skill] = claude({ type: 'tool_use', name: 'Skill', input: { skill: 'x' } }) as [ExecutionItem];
  const [tool] = claude({ type: 'tool_use', name: 'Grep', input: {} }) as [ExecutionItem];
  // The block was converted under a completed context, so `taskStatus` was already completed and
  // is kept, while the status of the item changes.
  expect(settleExecutionItem(task, 'cancelled', 'protocol')).toMatchObject({
    status: 'cancelled',
    taskStatus: 'completed',
  });
  // The text `boom` is replaced by a fixed message for a skill, whereas the plain tool below keeps
  // it as output and as message.
  expect(settleExecutionItem(skill, 'failed', 'tool', 'boom')).toMatchObject({
    error: { message: 'Skill invocation failed' },
  });
  const failed = settleExecutionItem(tool, 'failed', 'tool', 'boom');
  expect(failed).toMatchObject({ outputSummary: 'boom', error: { code: 'native_tool_failed', message: 'boom' } });
  // Settling an item again as completed has to take the old error away, or a success would still
  // carry a failure.
  expect(settleExecutionItem(failed, 'completed', 'tool')).not.toHaveProperty('error');
  // The third argument decides the code: the same failure is a tool error above and a protocol
  // error here.
  expect(settleExecutionItem(tool, 'failed', 'protocol')).toMatchObject({ error: { code: 'native_protocol_error' } });
});

test('hooks and subagents of Codex tell what they are about', () => {
  // The text of the fragment is what is shown; the id of the hook run does not appear.
  const fragments = [{ text: 'Run the tests first', hookRunId: 'stop:0' }];
  expect(shown(codex({ type: 'hookPrompt', fragments }))).toBe('tool: hook Run the tests first');
  expect(shown(codex({ type: 'subAgentActivity', kind: 'started', agentPath: '/root/errand' }))).toBe(
    'task: /root/errand completed',
  );
});

test('stored items that say how they ended are believed', () => {
  // Being in progress is not an ending, so the fallback `failed` applies to the third; the first
  // two say how they ended and ignore it.
  expect(['completed', 'declined', 'inProgress'].map((status) => codexItemStatus({ status }, 'failed'))).toEqual([
    'completed',
    'cancelled',
    'failed',
  ]);
  // A message of one space is converted, but has nothing to show.
  expect(codex({ type: 'agentMessage', text: ' ' }).some(hasPublicContent)).toBe(false);
});
