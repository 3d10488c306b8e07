/*
 * Checks what the timeline makes of recorded turns, from the answer text and file outcome down to
 * single labels, link prefixes and credit hints. Small builders at the top produce completed items
 * of one turn, and a case overrides just the fields it is about. Functions under test are called
 * directly, with no component mounted, and labels are compared as the English sentences that
 * `translate` yields. The builders share one counter for item ids; apart from it no test needs
 * another to run first.
 */
import { describe, expect, test } from 'vitest';
import type {
  ContentItemOf,
  FileChange,
  ProductResource,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedError,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { creditGuidanceActionFor } from '#pages/components/subscription/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { commandActionText, processSummaryText, questionAnswersOf } from './activity-texts.ts';
import { trimCommonDirectoryPrefix } from './changed-paths.ts';
import { creditGuidanceTurn } from './credit-notices.ts';
import { groupTurnOperations, operationGroupSummaryText } from './operation-groups.ts';
import { turnDuration } from './turn-metrics.ts';
import {
  finalResponseText,
  partitionTurnItems,
  stripLongPathPrefix,
  turnFileChanges,
  visibleTurnItems,
} from './turn-presentation.ts';

type Stage = ContentItemOf<'assistant_message'>['stage'];

/**
 * Gives items that look alike different ids, so that `toEqual` can still tell which of them came
 * back. No expectation names a number, so adding items in between is harmless.
 */
let count = 0;
/**
 * A function rather than an object, since each call has to draw a new id. It is spread first,
 * which lets later fields such as `status: 'running'` replace its defaults.
 */
const common = () => ({ itemId: `item${++count}`, turnId: 'turn', status: 'completed' as const });
const says = (text: string, stage: Stage = 'progress'): UnifiedContentItem => ({
  ...common(),
  type: 'assistant_message',
  stage,
  parts: [{ type: 'text', text }],
});
/**
 * `more` comes last and can replace any default. The `callId` is the same for all commands and
 * tools built here, so a case that depends on telling calls apart must pass its own.
 */
const command = (more: Partial<ContentItemOf<'command_execution'>> = {}): ContentItemOf<'command_execution'> => ({
  ...common(),
  type: 'command_execution',
  callId: 'call',
  ...more,
});
const tool = (more: Partial<ContentItemOf<'tool_call'>>): ContentItemOf<'tool_call'> => ({
  ...common(),
  type: 'tool_call',
  callId: 'call',
  toolName: 'Tool',
  ...more,
});
/**
 * The path doubles as the resource id, which is why the expected lists further down can name files
 * by path.
 */
const file = (displayPath: string): ResourceDescriptor => ({
  resourceId: displayPath,
  kind: 'file',
  name: displayPath,
  displayPath,
  preview: 'text',
  availability: 'available',
});
/**
 * Several changes passed together form one item, which matters where files are counted rather than
 * items.
 */
const changes = (...list: FileChange[]): UnifiedContentItem => ({ ...common(), type: 'file_change', changes: list });
const turn = (items: UnifiedContentItem[], more: Partial<UnifiedTurn> = {}): UnifiedTurn => ({
  turnId: 'turn',
  status: 'completed',
  itemsView: 'full',
  items,
  ...more,
});

describe('the answer of a turn', () => {
  const work = command();
  // Stage defaults to `progress`, so position decides in all rows but the one with `final`.
  // Without work both texts are joined by an empty line; with work behind them only the nearest
  // one counts, so a, b, work gives b. The two cancelled rows differ in one point: words after the
  // work remain an answer, words before it do not become one.
  test.each<[string, UnifiedTurn, string | undefined]>([
    ['is what is said after the work', turn([says('first'), work, says('last')]), 'last'],
    ['is everything that is said without any work', turn([says('one'), says('two')]), 'one\n\ntwo'],
    ['is the last word before the work, when nothing follows', turn([says('a'), says('b'), work]), 'b'],
    ['is what the agent calls final', turn([says('final', 'final'), work, says('after')]), 'final'],
    ['is not known while the agent works', turn([says('first'), work, says('last')], { status: 'running' }), undefined],
    ['stays one when it is broken off', turn([says('a'), work, says('b')], { status: 'cancelled' }), 'b'],
    ['never came when the work was broken off', turn([says('a'), work], { status: 'cancelled' }), undefined],
  ])('%s', (_, shown, answer) => {
    expect(finalResponseText(shown)).toBe(answer);
    const { activityItems, finalItems } = partitionTurnItems(shown);
    // The two halves must add up to the whole turn, also in the rows without an answer: what is
    // not the answer has to turn up among the activity.
    expect(activityItems.length + finalItems.length).toBe(shown.items.length);
  });

  test('leaves out what a subagent says, and the other way round', () => {
    // Both messages are marked final, so nothing but the actor can separate them. Without a second
    // argument the main agent is meant.
    const own: UnifiedContentItem = { ...says('own', 'final'), actor: 'main_agent' };
    const other: UnifiedContentItem = { ...says('other', 'final'), actor: 'subagent' };
    expect(partitionTurnItems(turn([own, other])).finalItems).toEqual([own]);
    expect(partitionTurnItems(turn([own, other]), 'subagent').finalItems).toEqual([other]);
  });
});

test('lines without words, old retries and errors that the turn tells itself are not seen', () => {
  // The same notice is used twice below: hidden once the turn is over, shown while the turn still
  // runs.
  const retry: UnifiedContentItem = {
    ...common(),
    type: 'notice',
    level: 'info',
    message: '',
    code: 'upstream_service_retrying',
    status: 'running',
  };
  // One error sits both in the item and on the turn, which is what makes the item superfluous.
  const error: UnifiedError = { category: 'model', message: '', retryable: false };
  const failure: UnifiedContentItem = { ...common(), type: 'error', error };
  // Near misses of a Markdown rule that must stay: two dashes are too few, four leading spaces
  // make it code, and the last two have words after the rules.
  const seen = [says('--'), says('    ---'), says('---\nwords'), says(' - - -\n\n***  \r\nx')];
  const items = [says(''), says('---\r\n\n * * *\n___'), retry, failure, ...seen];
  expect(visibleTurnItems(turn(items, { error }))).toEqual(seen);
  expect(visibleTurnItems(turn([retry], { status: 'running' }))).toEqual([retry]);
});

test('of all that a turn did to files its outcome is told', () => {
  // The order matters, as later changes are merged into earlier ones. For b.ts the two header
  // lines are not counted, but the bare +++ after -x is an added line: 2 added and 1 removed, then
  // 1 and 1 from the second diff, together 3 and 2. The content of e.ts has no plus signs and
  // counts as three lines; replacing one of them leaves 3 and 0, because a file that is new in
  // this turn has nothing old to remove. The failed item at the end leaves no trace.
  const items = [
    changes({ changeType: 'created', resource: file('gone.ts') }, { changeType: 'modified', resource: file('a.ts') }),
    changes({ changeType: 'deleted', resource: file('gone.ts') }, { changeType: 'created', resource: file('old.ts') }),
    changes({ changeType: 'moved', resource: file('new.ts'), previousResource: file('old.ts') }),
    changes({ changeType: 'modified', resource: file('b.ts'), diff: '--- a/b.ts\n+++ b/b.ts\n-x\n+++\n+y\r\n z' }),
    changes({ changeType: 'overwritten', resource: file('a.ts') }),
    changes({ changeType: 'modified', resource: file('b.ts'), diff: '-z\n+w' }),
    changes({ changeType: 'created', resource: file('c.ts'), diff: '@@ -0,0 +1,9 @@' }),
    changes({ changeType: 'created', resource: file('d.ts'), diff: '@@ -0,0 +1,9 @@' }),
    changes({ changeType: 'modified', resource: file('d.ts'), diff: '-1\n+2\n+3' }),
    changes({ changeType: 'modified', resource: file('d.ts'), diff: '-4' }),
    changes({ changeType: 'created', resource: file('e.ts'), diff: '1\n2\n3\n' }),
    changes({ changeType: 'modified', resource: file('e.ts'), diff: '@@ -1,1 +1,1 @@\n-1\n+one' }),
    { ...changes({ changeType: 'modified', resource: file('untouched.ts') }), status: 'failed' as const },
  ];
  // Products carry absolute paths and an id with a prefix, so the result shows where an entry came
  // from: b.ts is listed once under the id of its change, while report.md is known only as a
  // product and is appended with zeros.
  const registered = (path: string): ProductResource => ({
    readOnly: true,
    productId: path,
    source: 'explicit_registration',
    sourceTurnId: 'turn',
    sourceItemId: 'item',
    changeType: 'registered',
    resource: { ...file(path), resourceId: `product:${path}` },
  });
  // The changes of a.ts have no diff, so 7 and 5 can only come from here. The absolute path must
  // be matched with the relative one through the `/work` argument.
  const fileDiffStats = [{ path: '/work/a.ts', added: 7, removed: 5 }];
  const shown = turnFileChanges(
    turn(items, { fileDiffStats }),
    [registered('/work/b.ts'), registered('/work/report.md')],
    '/work',
  );
  expect(shown.map(({ change, added, removed }) => [change.resource.resourceId, added, removed])).toEqual([
    ['a.ts', 7, 5],
    ['b.ts', 3, 2],
    ['c.ts', 0, 0],
    ['d.ts', 9, 0],
    ['e.ts', 3, 0],
    ['product:/work/report.md', 0, 0],
  ]);
});

// Only whole directories are cut, and a single path keeps its file name. Case counts in relative
// paths, so src and Src share nothing, whereas paths with a drive letter match across case and
// kind of slash. When one path is itself the directory of another, as src/lib is, its last name
// has to remain, so only src/ goes.
test.each([
  [
    ['src/a/x.ts', 'src/b/y.ts'],
    ['a/x.ts', 'b/y.ts'],
  ],
  [['src/x.ts'], ['x.ts']],
  [
    ['src/x.ts', 'Src/y.ts'],
    ['src/x.ts', 'Src/y.ts'],
  ],
  [
    ['C:\\Work\\x.ts', 'c:/work/y.ts'],
    ['x.ts', 'y.ts'],
  ],
  [
    ['src/lib', 'src/lib/x.ts'],
    ['lib', 'lib/x.ts'],
  ],
])('%j reads as %j', (paths, shown) => {
  expect(trimCommonDirectoryPrefix(paths)).toEqual(shown);
});

describe('what an agent does', () => {
  test('reads as one line when it does it several times in a row', () => {
    const search = tool({ category: 'search' });
    const mcp = tool({ category: 'mcp', title: 'Tracker' });
    const thought: UnifiedContentItem = { ...common(), type: 'reasoning', summaries: ['Hm'] };
    const mixed = changes(
      { changeType: 'created', resource: file('a') },
      { changeType: 'modified', resource: file('b') },
    );
    const question = tool({ toolName: 'AskUserQuestion' });
    // Neighbours of one kind merge, and anything else ends the run: the thought keeps the two
    // commands apart, the question does the same for the two plain tools. `mixed` is one item but
    // counts as two files. The name Tracker appears only where a single MCP call stands alone.
    const work = [search, search, command(), thought, command(), mcp, mixed, mcp, mcp, tool({}), question, tool({})];
    const groups = groupTurnOperations(work);
    // An empty string marks a group that is a single item and has no summary.
    expect(groups.map((group) => (group.kind === 'item' ? '' : operationGroupSummaryText(group, translate)))).toEqual([
      'Performed 2 searches',
      'Ran 1 command',
      '',
      'Ran 1 command',
      'Invoked 1 MCP tool: Tracker',
      'Changed 2 files',
      'Invoked 2 MCP tools',
      'Used 1 tool',
      '',
      'Used 1 tool',
    ]);
  });

  test('counts only what was done', () => {
    const running = { ...command(), status: 'running' as const };
    const request = { interactionId: 'r', kind: 'permission' as const, subject: 'command_execution' as const };
    // An open request and an answered one differ only in status. The answered one adds no group
    // below, while the open one turns the running command before it into the waiting one.
    const asking = (status: 'running' | 'completed'): UnifiedContentItem => ({
      ...common(),
      type: 'interaction_request',
      status,
      request: { ...request, scopes: ['once'] },
    });
    const denied = { ...command(), status: 'cancelled' as const };
    // Spreads the cancelled command and changes its type, so it is cancelled too, yet it reads as
    // an updated task and not as denied.
    const stopped = { ...denied, type: 'task' as const, title: 'An errand', taskStatus: 'in_progress' as const };
    const others = [denied, stopped, asking('completed'), running, asking('running')];
    const groups = groupTurnOperations([command(), command(), ...others]);
    expect(groups.map((group) => group.kind === 'operations' && operationGroupSummaryText(group, translate))).toEqual([
      'Ran 2 commands',
      'Denied',
      'Updated 1 task',
      'Waiting for permission',
    ]);
    // With the second argument set, an open request on its own leaves no group at all.
    expect(groupTurnOperations([asking('running')], true)).toEqual([]);
  });

  test('a command that runs does not wait for what a subagent asks', () => {
    const running = { ...command(), status: 'running' as const, command: 'npm test' };
    const errand = (title: string): UnifiedContentItem => ({
      ...common(),
      type: 'task',
      status: 'running',
      title,
      taskStatus: 'in_progress',
    });
    const once = { interactionId: 'r', kind: 'permission' as const, scopes: ['once' as const] };
    const asking = (request: { subject: 'file_change' } | { subject: 'command_execution'; command: string }) =>
      ({ ...common(), type: 'interaction_request', status: 'running', request: { ...once, ...request } }) as const;
    // Collects what the reader would see as waiting: the items of waiting groups, plus items that
    // stand alone. Finished or merely running groups contribute nothing.
    const waiting = (...items: UnifiedContentItem[]) =>
      groupTurnOperations(items).flatMap((group) =>
        group.kind === 'item' ? group.item : group.undone === 'waiting' ? group.items : [],
      );
    const [one, another, ls] = [
      errand('One'),
      errand('Another'),
      asking({ subject: 'command_execution', command: 'ls' }),
    ];
    // Nothing but the tool name links this call to a request about a file change.
    const edit = tool({ status: 'running', toolName: 'Edit' });
    // A request is pinned on the running step it fits: the command with the same text, or the edit
    // for a file change, even with another command in between. If the command text differs, as npm
    // test and ls do, a lone errand is taken to be asking. With two errands, or none, the request
    // stands for itself.
    expect(waiting(one, running, asking({ subject: 'command_execution', command: 'npm test' }))).toEqual([running]);
    expect(waiting(one, edit, running, asking({ subject: 'file_change' }))).toEqual([edit]);
    expect(waiting(one, running, ls)).toEqual([one]);
    expect(waiting(one, another, ls)).toEqual([ls]);
    expect(waiting({ ...one, status: 'completed' }, another, ls)).toEqual([ls]);
    expect(waiting(running, ls)).toEqual([ls]);
  });

  // 3,725,000 ms are 3600 + 120 + 5 seconds, hence 1h 2m 5s. 999.6 is rounded but stays in
  // milliseconds, so it reads 1000ms and not 1s. A running command shows no duration even if it
  // has one.
  test.each([
    [{ durationMs: 65_400 }, 'Ran in 1m 5s'],
    [{ durationMs: 999.6 }, 'Ran in 1000ms'],
    [{ durationMs: 3_725_000 }, 'Ran in 1h 2m 5s'],
    [{}, 'Ran'],
    [{ durationMs: 5, status: 'running' as const }, 'Running'],
  ])('command %j: %s', (more, text) => {
    expect(commandActionText(command(more), translate)).toBe(text);
  });

  // A search is described by what it looked for, without its display name. Other tools show their
  // title, and `toolName` is the fallback when there is none.
  test.each([
    [{ category: 'search' as const, inputSummary: 'lease', displayName: 'Grep' }, 'Performed search: lease'],
    [{ category: 'builtin' as const, inputSummary: 'a.md', title: 'Write' }, 'Used built-in tool: Write - a.md'],
    [{}, 'Used tool: Tool'],
  ])('tool %j: %s', (more, text) => {
    expect(processSummaryText(tool(more), translate)).toBe(text);
  });

  // Quotes inside a question or an answer are not escaped, so only the marks between the pairs can
  // divide them: `"="` within a pair and `", "` before the next. Words that follow the closing
  // quote do not belong to the answer.
  test.each([
    ['"Which?"="Blue", "Why?"=""', ['Which?', 'Blue'], ['Why?', '']],
    ['"Is "a" or "b" right?"="Say "c".", "Why?"="So"', ['Is "a" or "b" right?', 'Say "c".'], ['Why?', 'So']],
    ['"Which?"="Blue" with the words "as ever"', ['Which?', 'Blue']],
  ])('answers of the user are found in the words around them: %s', (text, ...pairs) => {
    // The quoted name in front and the sentence behind are there to be skipped: neither may end up
    // in a prompt or an answer.
    const outputSummary = `User "ann" has answered: ${text}. You can go on.`;
    const answers = questionAnswersOf(tool({ toolName: 'AskUserQuestion', outputSummary }));
    expect(answers.map(({ prompt, answer }) => [prompt, answer])).toEqual(pairs);
  });
});

// The literals double each backslash: the first path really begins with two backslashes, a
// question mark and one more. For a network share the prefix gives way to the two leading
// backslashes, and `unc` is recognized in lower case as well.
test.each([
  ['\\\\?\\C:\\work', 'C:\\work'],
  ['\\\\?\\unc\\server\\share', '\\\\server\\share'],
  ['/work', '/work'],
  ['', undefined],
])('%j is shown as %j', (path, shown) => {
  expect(stripLongPathPrefix(path)).toBe(shown);
});

describe('without credits', () => {
  const error = (more: Partial<UnifiedError>): UnifiedError => ({
    category: 'rate_limit',
    message: '',
    retryable: false,
    ...more,
  });
  const exhausted = error({ code: 'credits_exhausted' });

  // An unspecific code is recognized by its message, but only if both phrases stand in the message
  // itself; split between message and details they lead to none. A specific code wins over such a
  // message, as the `buy_plan` row shows. With the scope `both`, the weekly limit is named first.
  test.each<[Partial<UnifiedError>, object]>([
    [
      { code: 'credits_exhausted', context: { limitScope: 'both' } },
      { action: 'upgrade_plan', primaryScope: 'weekly' },
    ],
    [{ code: 'subscription_limit_blocked', context: { limitScope: 'monthly' } }, { action: 'upgrade_plan' }],
    [{ code: 'other', message: '需要预扣费额度 5, 用户剩余额度 1' }, { action: 'upgrade_plan' }],
    [{ code: 'other', message: '需要预扣费额度 5', details: '用户剩余额度 1' }, { action: 'none' }],
    [{ code: 'subscription_required', message: '用户剩余额度 1 需要预扣费额度' }, { action: 'buy_plan' }],
    [{ code: 'subscription_expired' }, { action: 'renew_plan' }],
  ])('%j leads to %j', (more, action) => {
    expect(creditGuidanceActionFor(error(more))).toEqual(action);
  });

  test('the newest turn that ended so offers the way out, until the agent answers again', () => {
    const [good, older, newest] = [
      turn([says('Yes', 'final')]),
      turn([], { status: 'failed', error: exhausted }),
      turn([], { status: 'failed', error: exhausted }),
    ];
    // `older` and `newest` have equal contents, so only `toBe`, which compares identity, can prove
    // that the later one was picked.
    expect(creditGuidanceTurn([good, older, newest])).toBe(newest);
    expect(creditGuidanceTurn([older, newest, good])).toBeUndefined();
  });
});

test.each<[string, Partial<UnifiedTurn>, number | undefined]>([
  ['of which an end is known', { status: 'completed' }, 2000],
  ['whose agent was seen to end', { status: 'interrupted', error: { code: 'x' } as UnifiedError }, 2000],
  ['that was cut off, of which only the last step is known', { status: 'interrupted' }, undefined],
])('how long a turn took %s', (_, more, expected) => {
  // Two seconds apart in all rows, so the differing results come from status and error alone: an
  // interrupted turn without an error has no trustworthy end, and its `completedAt` is not used.
  const times = { startedAt: '2026-01-02T03:04:05.000Z', completedAt: '2026-01-02T03:04:07.000Z' };
  expect(turnDuration({ ...times, ...more } as UnifiedTurn, 0)).toBe(expected);
});
