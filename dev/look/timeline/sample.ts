/* oxlint-disable no-restricted-imports -- this page shows the program's own components */
import type {
  ContentItemOf,
  ContentItemType,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { sample as markdown } from '../markdown/sample.ts';

let count = 0;
const day = '2026-05-21T';

/** An item of the turn that it will be put into. */
const item = <Type extends ContentItemType>(
  type: Type,
  content: Omit<ContentItemOf<Type>, 'type' | 'itemId' | 'turnId' | 'status'> & {
    status?: ContentItemOf<Type>['status'];
  },
): UnifiedContentItem =>
  ({ status: 'completed', ...content, type, itemId: `item${++count}`, turnId: '' }) as unknown as UnifiedContentItem;

const user = (text: string, ...resources: ResourceDescriptor[]): UnifiedContentItem =>
  item('user_message', {
    parts: [{ type: 'text', text }, ...resources.map((resource) => ({ type: 'resource' as const, resource }))],
  });
const answer = (text: string, stage: 'progress' | 'final' = 'final'): UnifiedContentItem =>
  item('assistant_message', { stage, parts: [{ type: 'text', text }] });

const file = (path: string, more: Partial<ResourceDescriptor> = {}): ResourceDescriptor => ({
  resourceId: `file:${path}`,
  kind: 'file',
  name: path.split('/').at(-1)!,
  displayPath: path,
  preview: 'text',
  availability: 'available',
  ...more,
});
const picture = (name: string): ResourceDescriptor =>
  file(name, { kind: 'image', preview: 'image', localPath: `/pictures/${name}`, mimeType: 'image/svg+xml' });

const changed = (path: string, added: number, removed: number, changeType: 'modified' | 'created' = 'modified') => ({
  changeType,
  resource: file(path),
  diff: [...Array(added).fill('+ line'), ...Array(removed).fill('- line')].join('\n'),
});

const turn = (turnId: string, items: UnifiedContentItem[], more: Partial<UnifiedTurn> = {}): UnifiedTurn => ({
  turnId,
  status: 'completed',
  itemsView: 'full',
  origin: 'human',
  startedAt: `${day}14:26:00Z`,
  completedAt: `${day}14:28:00Z`,
  ...more,
  items: items.map((entry) => ({ ...entry, turnId })),
});

const usage = { totalTokens: 18400, inputTokens: 2100, outputTokens: 1300, cachedInputTokens: 15000 };

/** The conversation of the drawings. */
export const drawn: readonly UnifiedTurn[] = [
  turn(
    'drawn1',
    [
      user('The nightly export sometimes writes the same invoice twice. Find out why and fix it.'),
      item('command_execution', { callId: '1', command: 'rg lease', durationMs: 80 }),
      item('file_change', { changes: [changed('src/lease.ts', 15, 6), changed('src/worker.ts', 12, 4)] }),
      item('file_change', { changes: [changed('src/lease.test.ts', 58, 0)] }),
      answer(`The export takes its lease for 30 seconds, but the month-end batch needs about 50. When the lease runs out, a second worker starts the same batch, and both write.

- The lease is now renewed every 10 seconds while the batch runs.
- A worker that has lost its lease stops before its next write and leaves the rest to the new holder.

I did not change the 30 seconds in \`config/export.ts\`: with renewal they only decide how soon a crashed worker is replaced.`),
    ],
    { usage, durationMs: 102_000 },
  ),
  turn(
    'drawn2',
    [
      user('Good. Prove it with a test against a real database, then run the whole suite.'),
      item('reasoning', {
        summaries: [
          'The unit test uses a fake clock, so it cannot show two workers racing. I need two connections and a batch that outlives the first lease.',
        ],
      }),
      ...['lease.ts', 'worker.ts', 'export.ts', 'pool.ts'].map((path, callId) =>
        item('tool_call', {
          callId: `read${callId}`,
          toolName: 'Read',
          category: 'file_read',
          inputSummary: `src/${path}`,
          outputSummary: 'export function …',
        }),
      ),
      item('file_change', { changes: [changed('test/export.test.ts', 20, 1), changed('src/pool.ts', 2, 2)] }),
      item('command_execution', {
        callId: '2',
        command: 'pnpm test export --integration',
        workingDirectory: '~/code/harbor-api',
        exitCode: 1,
        durationMs: 6100,
      }),
      item('command_execution', { callId: '3', command: 'docker compose up -d postgres-test', status: 'running' }),
    ],
    { status: 'running', completedAt: undefined, startedAt: new Date(Date.now() - 72_000).toISOString() },
  ),
];

const failure = {
  category: 'model',
  code: 'upstream_service_unavailable',
  message: 'overloaded',
  retryable: true,
} as const;

/** Every kind of item, and every way in which a turn can end. */
export const everything: readonly UnifiedTurn[] = [
  turn('unloaded', [], { itemsView: 'not_loaded' }),
  turn(
    'kinds',
    [
      user('/review the export\n\nand look at these', picture('before.svg'), file('notes.md'), file('data.csv')),
      item('reasoning', { summaries: ['**Planning** the review, step by step.'] }),
      answer('First I look at what is there.', 'progress'),
      item('plan', {
        text: 'Review the export',
        steps: [
          { text: 'Read the code', status: 'completed' },
          { text: 'Run the tests', status: 'in_progress' },
          { text: 'Write the report', status: 'pending' },
        ],
      }),
      item('skill_call', { callId: '4', skillName: 'code-review' }),
      item('tool_call', {
        callId: '5',
        toolName: 'list_issues',
        category: 'mcp',
        displayName: 'Tracker',
        outputSummary: '12 issues',
      }),
      item('tool_call', {
        callId: '6',
        toolName: 'WebSearch',
        category: 'web',
        inputSummary: 'postgres advisory locks',
      }),
      item('tool_call', {
        callId: '7',
        toolName: 'AskUserQuestion',
        outputSummary: 'User has answered: "Which database?"="Postgres", "Since when?"="Monday".',
      }),
      item('command_execution', { callId: '8', command: 'pnpm lint', status: 'failed', exitCode: 2, error: failure }),
      item('task', { title: 'Check the migration', taskStatus: 'completed' }),
      item('mode_change', { name: 'Mode', value: 'plan' }),
      item('context_compaction', {}),
      item('file_change', {
        changes: ['a', 'b', 'c', 'd', 'e'].map((name, place) => changed(`src/deep/${name}.ts`, place, 1)),
      }),
      answer(markdown),
      item('generated_media', { resources: [picture('after.svg')] }),
    ],
    { usage },
  ),
  turn('cancelled', [user('Stop in the middle'), answer('I had just beg')], { status: 'cancelled' }),
  turn('failed', [user('And this one fails')], { status: 'failed', error: failure }),
  turn('credits', [user('No credits left')], {
    status: 'failed',
    error: { category: 'rate_limit', code: 'credits_exhausted', message: 'credits_exhausted', retryable: false },
  }),
];

/** A long working life. */
export const long = (turns: number): readonly UnifiedTurn[] =>
  Array.from({ length: turns }, (_, place) =>
    turn(`long${place}`, [
      user(`Question ${place}`),
      answer(place % 10 === 0 ? markdown : `Answer ${place}. ${'It is quite simple. '.repeat(place % 23)}`),
    ]),
  );
