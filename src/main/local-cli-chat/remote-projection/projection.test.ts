/*
 * Feeds the projection records whose texts hold paths under HOME, and checks the shortened texts
 * as well as, over the serialized result, that certain words do not occur. The shared items and
 * turn serve both the history and the snapshot; the last test calls buildFinalFileSummary
 * directly, with changes of its own. The clock, the file handles and the memory of turns are
 * replaced by fixed answers, so that the outcomes do not depend on the machine.
 */
import { expect, test } from 'vitest';
import type { FileChange, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { RemoteOperation } from '#shared-types/local-cli-chat/remote-operations.ts';
import type { RemoteRuntimeSnapshot, RemoteWorkspaceSnapshot } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { RuntimeSnapshot, WorkspaceSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { ableAgent, workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { RemoteData } from '../remote-workspace/index.ts';
import { buildFinalFileSummary } from './final-files.ts';
import { projectRemoteOperationResult, RemoteProjection } from './index.ts';

const claude = { vendorType: 'claude_code', nativeSessionId: 'c' } as const;
const codex = { vendorType: 'codex', nativeSessionId: 'x' } as const;
/**
 * Its last folder has a space, so the redaction cannot take the first blank for the end of the
 * path: both words of the folder name must come out together.
 */
const HOME = '/home/ann secret';

/**
 * name and displayPath hold the full path too, so a resource that was copied instead of projected
 * would be caught by the search for '/home'.
 */
const resource = (path: string): ResourceDescriptor => ({
  resourceId: `id of ${path.split('/').at(-1)}`,
  kind: 'file',
  name: path,
  displayPath: path,
  localPath: path,
  preview: 'text',
  availability: 'available',
});
const common = { turnId: 't', status: 'completed' } as const;
/**
 * details and the Codex session have to vanish, and the message must shrink to 'No x'.
 */
const error = { category: 'tool', message: `No ${HOME}/x`, retryable: false, details: HOME, session: codex } as const;

/**
 * One string serves as value and label: for HOME the value must be replaced, while the label is
 * merely shortened.
 */
const option = (value: string) => ({ value, label: value });

/** One of each kind, every text of which names a path. */
const items: UnifiedContentItem[] = [
  { ...common, itemId: '1', type: 'user_message', parts: [{ type: 'resource', resource: resource(`${HOME}/a.txt`) }] },
  {
    ...common,
    itemId: '2',
    type: 'assistant_message',
    stage: 'final',
    parts: [{ type: 'text', text: `See ${HOME}/a.txt` }],
    citations: [
      { kind: 'file', uri: `file://${HOME}/a.txt`, text: HOME },
      { kind: 'url', uri: 'https://a.b/c', label: 'Page' },
    ],
  },
  {
    ...common,
    itemId: '3',
    type: 'command_execution',
    callId: 'c',
    command: `ls ${HOME}/ \u202e`,
    workingDirectory: HOME,
    error,
  },
  { ...common, itemId: '4', type: 'task', title: HOME, taskStatus: 'completed', childSessions: [claude, codex] },
  {
    ...common,
    itemId: '5',
    type: 'file_change',
    changes: [{ changeType: 'modified', resource: resource(`${HOME}/b.txt`), diff: `--- ${HOME}/b.txt\n@@\n-- x\n+y` }],
  },
  {
    ...common,
    itemId: '6',
    type: 'interaction_request',
    request: {
      interactionId: 'i',
      kind: 'permission',
      subject: 'file_change',
      scopes: ['once'],
      targetPath: `${HOME}/b.txt`,
      reason: HOME,
    },
  },
  {
    ...common,
    itemId: '7',
    type: 'interaction_request',
    request: {
      interactionId: 'i',
      kind: 'question',
      prompt: 'Which?',
      questions: [{ questionId: 'q1', prompt: 'Which?', secret: false, options: [HOME, 'No'].map(option) }],
    },
  },
];
/**
 * The route evidence is of Codex, so the turn must come out without it.
 */
const turn: UnifiedTurn = {
  turnId: 't',
  status: 'completed',
  itemsView: 'full',
  items,
  fileDiffStats: [{ path: `${HOME}/b.txt`, added: 3, removed: 1 }],
  turnRouteEvidence: { vendorType: 'codex', supplierId: 's', canonicalModelId: 'm' },
};

const projection = new RemoteProjection({
  accountId: 'ann',
  // The fixed name 'file' shows that a resource came through this function and was not copied.
  projectResource: ({ resourceId, kind, availability }) => ({ resourceId, kind, availability, name: 'file' }),
  sourceTurn: () => undefined,
  // 90 seconds after the startedAt that the snapshot test gives its running turn.
  now: () => Date.parse('2026-01-01T00:01:30Z'),
});

/**
 * The cast lets a test pass plain objects; the result still goes through the codec.
 */
const project = <Name extends RemoteOperation>(operation: Name, data: unknown) =>
  projectRemoteOperationResult(operation, data as RemoteData<Name>, projection);

test('a history tells everything but the places of this computer, and nothing of another agent', async () => {
  const history = await project('listMessages', {
    session: claude,
    persistenceMode: 'persistent',
    title: `Work in ${HOME}`,
    titleSource: 'native',
    workingDirectory: HOME,
    nativeProviderId: 'p',
    forkedFrom: codex,
    turns: [turn],
    git: { repositoryRoot: HOME },
  });
  expect(history.title).toBe('Work in ann secret');
  const [shown] = history.turns;
  // toMatchObject looks at the members named here and lets others pass, so it cannot show that
  // something is gone. That is left to the search in the serialized text below.
  expect(shown!.items).toMatchObject([
    { parts: [{ resource: { name: 'file' } }] },
    { parts: [{ text: 'See a.txt' }], citations: [{ text: 'ann secret' }, { uri: 'https://a.b/c' }] },
    { command: 'ls ann secret \\u{202e}', error: { message: 'No x' } },
    { childSessions: [claude] },
    { changes: [{ diff: '--- b.txt\n@@\n-- x\n+y' }] },
    { request: { targetName: 'b.txt', reason: 'ann secret' } },
    { request: { questions: [{ options: [{ value: 'option-1', label: 'ann secret' }, { value: 'No' }] }] } },
  ]);
  expect(shown!.fileDiffStats).toEqual([{ name: 'b.txt', added: 3, removed: 1 }]);
  // The diff of b.txt adds a single line, '+y', so the 3 expected here has to come from
  // fileDiffStats.
  expect(shown!.finalFileSummary).toMatchObject([{ changeType: 'modified', added: 3, removed: 1 }]);
  // The first part finds a path that was left in, the others the foreign agent and two member
  // names that the projection does not copy.
  expect(JSON.stringify(history)).not.toMatch(/\/home|codex|details|nativeProviderId/);
});

test('a snapshot holds what runs with Claude Code', async () => {
  // The session is Claude Code's but the selection is Codex's, so the runtime must stay and lose
  // its selection. The stored duration of 5 must give way to the one counted from startedAt.
  const runtime: RuntimeSnapshot = {
    ...workingSession,
    session: claude,
    sendability: { canSend: false, reason: HOME },
    currentTurn: { ...turn, status: 'running', startedAt: '2026-01-01T00:00:00Z', durationMs: 5 },
    selection: { vendorType: 'codex', supplierId: 's', modelId: 'm', catalogRevision: 1 },
  };
  const snapshot: WorkspaceSnapshot = {
    schemaVersion: 1,
    revision: 7,
    activeSession: claude,
    drafts: [],
    runtimes: [runtime, { ...runtime, session: codex }],
    capabilities: { claude_code: ableAgent, codex: ableAgent },
    unread: { revision: 1, sessions: [claude] },
  };
  const shown = (await project('getSnapshot', snapshot)) as RemoteWorkspaceSnapshot;
  expect(shown.runtimes).toHaveLength(1);
  const [own] = shown.runtimes as [RemoteRuntimeSnapshot];
  expect(own.currentTurn?.durationMs).toBe(90_000);
  expect(own.selection).toBeUndefined();
  expect(JSON.stringify(shown)).not.toMatch(/\/home|codex|activeSession/);
  // workspace skips such a runtime; asked for directly, it is refused.
  await expect(projection.runtime({ ...runtime, session: codex })).rejects.toThrow('session_not_visible');
});

test('a finished turn lists the files that it leaves', () => {
  // Every such diff counts as 2 added and 1 removed: the head lines '--- a' and '+++ b' are not
  // counted.
  const change = (changeType: FileChange['changeType'], name: string, previous?: string): FileChange => ({
    changeType,
    resource: resource(`/w/${name}`),
    ...(previous && { previousResource: resource(`/w/${previous}`) }),
    diff: '--- a\n+++ b\n+x\n+y\n-z',
  });
  // Of these changes the expected list shows the modifications alone: one of a gives 2 and 1, two
  // of b sum to 4 and 2. The file that was created and deleted again is absent.
  const changes = [
    change('created', 'a'),
    change('created', 'gone'),
    change('modified', 'b'),
    change('modified', 'b'),
    change('modified', 'a'),
    change('deleted', 'gone'),
    change('created', 'old'),
    change('moved', 'new', 'old'),
  ];
  const reply = (text: string, stage: 'final' | 'progress'): UnifiedContentItem => ({
    ...common,
    itemId: 'r',
    type: 'assistant_message',
    stage,
    parts: [{ type: 'text', text }],
  });
  // more is spread last, so a case can overrule the status or the view of the turn.
  const files = (last: UnifiedContentItem, more: Partial<UnifiedTurn> = {}) => {
    const done: UnifiedTurn = {
      turnId: 't',
      status: 'completed',
      itemsView: 'full',
      items: [{ ...common, itemId: 'f', type: 'file_change', changes }, last],
      ...more,
    };
    return buildFinalFileSummary(done, 'ann', claude, () => []).map(
      ({ changeType, resource: { name }, added, removed }) => [changeType, name, added, removed].join(' '),
    );
  };
  const left = ['modified /w/a 2 1', 'modified /w/b 4 2'];
  expect(files(reply('Done.', 'final'))).toEqual(left);
  // In a completed turn a closing message of stage 'progress' serves as well as a final one; once
  // the turn is interrupted, the same message yields no files.
  expect(files(reply('Done.', 'progress'))).toEqual(left);
  expect(files(reply('Done.', 'progress'), { status: 'interrupted' })).toEqual([]);
  // A final reply made of nothing but rules and blank lines yields no files either.
  expect(files(reply('---\n\n * * *\n', 'final'))).toEqual([]);
  expect(files(reply('Done.', 'final'), { itemsView: 'summary' })).toEqual([]);
});
