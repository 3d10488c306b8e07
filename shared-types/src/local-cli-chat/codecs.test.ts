import { describe, expect, test } from 'vitest';
import { defineCodec, mended, RuntimeCodecError } from '../codec.ts';
import type { Codec, Validator } from '../codec.ts';
import * as records from './codecs.ts';
import type { RuntimeSnapshot, WorkspaceSnapshot } from './codecs.ts';
import { archiveImportCodec, authenticationSyncCodec, registerInputFilesCodec } from './internal-codecs.ts';
import { isClaudeResultErrorSubtype, isClaudeStopReason, isCodexNativeErrorCode } from './native-errors.ts';
import { localCliChatChannels } from './operations.ts';
import { ableAgent, workingSession } from './testing.ts';

const session = { vendorType: 'claude_code', nativeSessionId: 's' } as const;
const codexSession = { ...session, vendorType: 'codex' };
const operation = { operationId: 'o', session };
const time = '2026-01-02T03:04:05.000Z';
const activityId = `claude-activity:${'a'.repeat(43)}`;
const choice = { supplierId: 's', modelId: 'm' };
const error = { category: 'tool', message: 'failed', retryable: false };

const item = { itemId: 'i', turnId: 't', status: 'completed' };
const turn = { turnId: 't', status: 'interrupted', itemsView: 'not_loaded', items: [] };
const usage = { count: { freshness: 'unavailable' }, report: { freshness: 'unavailable' }, refresh: { state: 'idle' } };
const step = { activityId, title: 'Read', status: 'completed' };
const summary = {
  revision: '1',
  plan: { steps: [step, { ...step, status: 'pending' }], completedCount: 1, totalCount: 2 },
  subagents: [],
  backgroundTasks: [],
  skillInvocations: [],
  mcpInvocations: [],
};

const runtime: RuntimeSnapshot = {
  ...workingSession,
  executionState: 'idle',
  presentationState: 'completed',
  queuePausedReason: 'turn_cancelled',
  subagentTurns: [],
};
const snapshot: WorkspaceSnapshot = {
  schemaVersion: 1,
  revision: 1,
  drafts: [],
  runtimes: [runtime],
  capabilities: { claude_code: ableAgent, codex: ableAgent },
  unread: { revision: 0, sessions: [session] },
};
const event = { schemaVersion: 1, revision: 1, session, runtimeInstanceId: 'r', sequence: 0 };

const skill = { capabilityKey: 'a', displayName: 'a', currentlyAvailable: true, invocationCount: 0 };
const plugin = { pluginKey: 'a@b', displayName: 'a', scope: 'user' };
const none = { availableCount: 0, entries: [] };
const capabilities = { session, state: 'ready', skills: none, plugins: none, mcp: none, observedAt: time };
const pluginDetails = { session, pluginKey: 'a@b', scope: 'user', state: 'ready', observedAt: time };

const listed = {
  session,
  persistenceMode: 'persistent',
  title: '',
  titleSource: 'native',
  workingDirectory: '',
  archived: false,
  vendorType: 'codex',
  pinnedAt: 1,
};
const project = {
  id: 'p',
  name: 'p',
  rootPaths: ['/p'],
  createdAt: 1,
  updatedAt: 1,
  pinned: false,
  hidden: false,
  count: 0,
  matchedGroupKeys: [],
};

const { request } = { request: { interactionId: 'i', kind: 'permission', scopes: [] } };
const application = { applicationId: 'a'.repeat(64), name: 'a', isDefault: false };
const file = { bridgeFileId: 'f', source: 'path', path: '/a' };

const answerTo = (validate: Validator<unknown>, value: unknown): string => {
  const answer = defineCodec(validate).safeParse(value);
  return answer.success ? 'passes' : answer.error.message;
};

type Case = [record: Validator<unknown>, value: unknown, message: string];
const groups: Record<string, Case[]> = {
  'errors and answers': [
    [records.unifiedError, { ...error, context: { exitCode: -1 } }, '$.context.exitCode: expected finite number >= 0'],
    [records.unifiedError, { ...error, details: 'x'.repeat(2e6) }, '$.details: maximum length is 1048576'],
    [
      records.unifiedError,
      { ...error, details: 'x'.repeat(2e6), context: { normalizationSource: 'bridge' } },
      'passes',
    ],
    [records.voidResultCodec, { ok: true }, '$.data: required field'],
    [records.voidResultCodec, { ok: true, data: undefined }, 'passes'],
    [records.voidResultCodec, { ok: true, data: null }, '$.data: expected no value'],
    [records.voidResultCodec, { ok: true, data: undefined, error }, '$.error: unknown field'],
    [records.voidResultCodec, { ok: 1 }, '$.ok: expected boolean discriminator'],
    [
      records.voidResultCodec,
      { ok: false, error: { ...error, category: 'other' } },
      `$.error.category: expected one of authentication, rate_limit, permission, model, context_limit, tool, process, protocol, unknown`,
    ],
  ],
  'messages and prompts': [
    [records.messagePart, { type: 'image' }, '$.type: unknown message part type'],
    [records.interactionRequest, { ...request, subject: 'file_change', command: 'ls' }, '$.command: unknown field'],
    [records.interactionRequest, { ...request, subject: 'plan_exit', toolName: 'a' }, '$.toolName: unknown field'],
    [records.interactionRequest, { ...request, subject: 'command_execution', command: 'ls' }, 'passes'],
    [
      records.interactionRequest,
      request,
      '$.subject: expected one of command_execution, file_change, permission_profile, plan_exit, tool, other',
    ],
    [records.interactionRequest, { kind: 'question' }, '$.interactionId: expected string'],
    [records.interactionRequest, { interactionId: 'i', kind: 'poll' }, '$.prompt: expected string'],
    [
      records.interactionRequest,
      { interactionId: 'i', kind: 'poll', prompt: '' },
      '$.kind: unknown interaction request kind',
    ],
    [
      records.interactionResponse,
      { kind: 'question', answers: [{ questionId: 'q', values: ['x'.repeat(2000)] }] },
      'passes',
    ],
    [records.authenticationStateCodec, { state: 'unauthenticated', accountId: 'a' }, '$.accountId: unknown field'],
    [
      records.authenticationStateCodec,
      { state: 'authenticated', accountId: 'a', expiresAt: time, accessToken: 'x'.repeat(16385) },
      '$.accessToken: maximum length is 16384',
    ],
  ],
  'turns and activity': [
    [records.unifiedContentItem, { ...item, type: 'image', other: 1 }, '$.type: unknown content item type'],
    [
      records.unifiedContentItem,
      { ...item, type: 'user_message', parts: [], stage: 'final' },
      '$.stage: unknown field',
    ],
    [records.unifiedContentItem, { ...item, type: 'assistant_message', parts: [] }, '$.stage: required field'],
    [records.unifiedContentItem, { ...item, type: 'context_compaction' }, 'passes'],
    [records.unifiedContentItem, { ...item, type: 'command_execution', callId: 'c', exitCode: -1 }, 'passes'],
    [
      records.unifiedContentItem,
      { ...item, type: 'command_execution', callId: 'c', exitCode: 1.5 },
      '$.exitCode: expected integer <= 9007199254740991',
    ],
    [
      records.unifiedContentItem,
      { ...item, type: 'notice', level: 'info', message: '', retry: { attempt: 0 } },
      '$.retry.attempt: expected finite number >= 1',
    ],
    [records.unifiedTurn, turn, 'passes'],
    [
      records.unifiedTurn,
      { ...turn, items: [{ ...item, type: 'plan', text: '', status: 'interrupted' }] },
      '$.items[0].status: expected one of running, completed, failed, cancelled',
    ],
    [records.sessionActivitySummary, summary, 'passes'],
    [
      records.sessionActivitySummary,
      { ...summary, plan: { ...summary.plan, completedCount: 2 } },
      '$.plan: counts must match steps',
    ],
    [records.publicActivityId, activityId.slice(1), '$: expected public Claude activity ID'],
    [records.contextUsage, usage, 'passes'],
    [records.contextUsage, { ...usage, count: { freshness: 'ready' } }, '$: inconsistent context freshness'],
    [
      records.contextUsage,
      { ...usage, count: { freshness: 'stale', usedTokens: 5 } },
      '$: inconsistent context freshness',
    ],
    [
      records.contextUsage,
      { ...usage, count: { freshness: 'stale', usedTokens: 5, staleReason: 'compacted' } },
      'passes',
    ],
    [
      records.contextUsage,
      { ...usage, count: { freshness: 'unavailable', windowTokens: 5 } },
      '$: unavailable count cannot carry data',
    ],
    [
      records.contextUsage,
      { ...usage, count: { freshness: 'ready', usedTokens: 5, windowTokens: 5 } },
      '$: capacity requires provenance',
    ],
    [records.contextUsage, { ...usage, refresh: { state: 'loading' } }, '$: inconsistent refresh detail'],
    [records.contextUsage, { count: { a: 1 }, report: { b: 1 }, refresh: {} }, '$.count.a: unknown field'],
    [
      records.contextUsageReportCodec,
      { detail: 'full', fetchedAt: 1, model: 'm', categories: Array(129) },
      '$.categories: expected at most 128 entries',
    ],
  ],
  'snapshots and events': [
    [records.runtimeSnapshot, runtime, 'passes'],
    [records.runtimeSnapshot, { ...runtime, session: {}, selection: {} }, '$.selection.supplierId: required field'],
    [records.runtimeSnapshot, { ...runtime, session: {}, sendability: {} }, '$.sendability.canSend: required field'],
    [records.workspaceSnapshot, snapshot, 'passes'],
    [records.workspaceSnapshot, { ...snapshot, schemaVersion: '1' }, '$.schemaVersion: unsupported schema version'],
    [
      records.workspaceSnapshot,
      { ...snapshot, capabilities: { claude_code: ableAgent } },
      '$.capabilities.codex: required field',
    ],
    [records.unreadState, { sessions: [codexSession], revision: -1 }, '$.sessions: expected Claude sessions'],
    [records.selectionChoice, { ...choice, vendorType: 'codex' }, '$.vendorType: unknown field'],
    [records.unifiedEventCodec, { schemaVersion: 2, type: 'other' }, '$.schemaVersion: unsupported schema version'],
    [records.unifiedEventCodec, { schemaVersion: 1, type: 'other' }, '$.type: unknown event type'],
    [
      records.unifiedEventCodec,
      { ...event, type: 'title.changed', title: '', titleSource: 'native' },
      '$.runtimeInstanceId: unknown field',
    ],
    [records.unifiedEventCodec, { ...event, type: 'execution_selection.changed' }, '$.selection: required field'],
    [records.unifiedEventCodec, { ...event, type: 'execution_selection.changed', selection: undefined }, 'passes'],
    [
      records.unifiedEventCodec,
      { ...event, type: 'execution_selection.changed', selection: null },
      '$.selection: expected object',
    ],
    [
      records.unifiedEventCodec,
      { ...event, type: 'item.delta', turnId: 't', itemId: 'i', delta: { kind: 'reasoning', text: '' } },
      '$.delta.kind: expected one of text, output',
    ],
    [
      records.unifiedEventCodec,
      {
        ...event,
        type: 'item.completed',
        turnId: 't',
        item: { ...item, type: 'reasoning', summaries: [], status: 'running' },
      },
      'passes',
    ],
    [
      records.unifiedEventCodec,
      { ...event, type: 'input.settled', operationId: 'o', parts: [], status: 'completed' },
      '$.status: expected one of failed, cancelled',
    ],
    [
      records.unreadChangedEventCodec,
      { type: 'unread.changed', revision: 1, sessions: [codexSession] },
      '$.sessions: expected Claude sessions',
    ],
    [
      records.pendingNavigationTargetCodec,
      { navigationId: 'n', leaseId: 'l', target: { session: codexSession } },
      '$.session.vendorType: expected claude_code',
    ],
  ],
  'listings, capabilities and files': [
    [
      records.sessionPage,
      {
        items: [],
        hasMore: false,
        indexRevision: '1',
        sourceHealth: { status: 'partial', sources: [{ vendorType: 'codex', status: 'available', reason: error }] },
      },
      '$.sourceHealth.sources[0].reason: unknown field',
    ],
    [records.pinnedSessionList, {}, '$.revision: required field'],
    [records.pinnedSessionList, { revision: 1, sessions: [listed, { ...listed, session: codexSession }] }, 'passes'],
    [records.pinnedSessionList, { revision: 1, sessions: [listed, listed] }, '$.sessions: expected unique sessions'],
    [
      records.projectList,
      { revision: 1, projects: [{ ...project, rootPaths: [] }] },
      '$.projects[0].rootPaths: expected at least one item',
    ],
    [
      records.sessionCapabilitySummary,
      { ...capabilities, skills: { availableCount: 2, entries: [skill, { ...skill, currentlyAvailable: false }] } },
      '$.skills.availableCount: must match available entries',
    ],
    [
      records.sessionCapabilitySummary,
      { ...capabilities, session: {}, plugins: { availableCount: 0, entries: [plugin] } },
      '$.plugins.availableCount: must match installed plugin entries',
    ],
    [
      records.sessionCapabilitySummary,
      { ...capabilities, sectionStates: { skills: 'unavailable', mcp: 'unavailable', plugins: 'unavailable' } },
      '$.state: must match section states',
    ],
    [
      records.sessionCapabilitySection,
      { session, section: 'mcp', state: 'ready', skills: none, observedAt: time },
      '$: must contain only the mcp section payload',
    ],
    [
      records.sessionCapabilitySection,
      { session, section: 'mcp', state: 'ready', mcp: none, observedAt: time },
      'passes',
    ],
    [records.sessionPluginDetails, pluginDetails, '$.details: must be present only when state is ready'],
    [
      records.sessionPluginDetails,
      { ...pluginDetails, details: { ...plugin, scope: undefined } },
      '$.details.scope: must match scope',
    ],
    [records.sessionPluginDetails, { ...pluginDetails, details: plugin }, 'passes'],
    [
      records.localResourceApplications,
      { status: 'available', applications: Array(6).fill(application), canUseSystemPicker: true },
      '$.applications: maximum length is 5',
    ],
    [
      records.localResourceApplications,
      {
        status: 'available',
        applications: [{ ...application, iconDataUrl: 'DATA:image/PNG;base64,AA==' }],
        canUseSystemPicker: true,
      },
      'passes',
    ],
    [records.localResourceApplications, { status: 'opened' }, '$.reason: required field'],
    [
      records.endTemporarySessionResultCodec,
      { ok: true, data: { status: 'failed' } },
      '$.data.status: unknown temporary session end status',
    ],
    [
      records.submitMessageResultCodec,
      { ok: true, data: { status: 'queued', session, queueItemId: 'q', turnId: 't' } },
      '$.data.turnId: unknown field',
    ],
  ],
  requests: [
    [
      records.createProjectInputCodec,
      { operationId: 'o', name: 'p' },
      '$: expected exactly one working directory source',
    ],
    [records.updateProjectInputCodec, { operationId: 'o', projectId: 'p' }, '$: expected a project change'],
    [records.updateProjectInputCodec, { operationId: 'o', projectId: 'p', hidden: false }, 'passes'],
    [records.listSessionsInputCodec, { scope: 'recent', pageSize: 201 }, '$.pageSize: expected integer <= 200'],
    [
      records.changeExecutionSelectionInputCodec,
      { operationId: '', ...choice, session, draftId: 'd' },
      '$: expected exactly one of session or draftId',
    ],
    [
      records.openLocalResourceInputCodec,
      { operationId: 'o', resourceId: 'r', useSystemPicker: false },
      '$.useSystemPicker: must be true when present',
    ],
    [
      records.openLocalResourceInputCodec,
      { operationId: 'o', resourceId: 'r', applicationId: 'A'.repeat(64) },
      '$.applicationId: expected SHA-256 application ID',
    ],
    [
      records.openLocalResourceInputCodec,
      { operationId: 'o', resourceId: 'r', applicationId: 'a'.repeat(64), useSystemPicker: true },
      '$: applicationId and useSystemPicker are mutually exclusive',
    ],
    [
      records.markSessionReadInputCodec,
      { ...operation, session: codexSession, throughRevision: 1 },
      '$.session.vendorType: expected claude_code',
    ],
    [
      records.sessionPluginDetailsInputCodec,
      { pluginKey: '--help', session, scope: 'user' },
      '$.pluginKey: invalid plugin identifier',
    ],
    ...['en', 'zh-Hans', 'EN', 'zh_CN'].map((locale): Case => [
      records.presentationStateInputCodec,
      { locale, operationId: 'o', routeVisible: true, contentReady: true },
      /^[a-z-]+(Hans)?$/.test(locale) ? 'passes' : '$.locale: invalid locale',
    ]),
    [
      authenticationSyncCodec,
      { authEpoch: 'e', authSequence: -1, state: {} },
      '$.authSequence: expected non-negative safe integer',
    ],
    [authenticationSyncCodec, { authEpoch: 'e', authSequence: 1, state: {} }, '$.state: unknown authentication state'],
    [registerInputFilesCodec, { operationId: '', files: Array(10001) }, '$.files: expected bounded array'],
    [
      registerInputFilesCodec,
      { operationId: 'o', files: [{ ...file, name: 'a' }] },
      '$.files[0]: expected path file source',
    ],
    [
      registerInputFilesCodec,
      { operationId: 'o', files: [{ ...file, source: 'url' }] },
      '$.files[0].source: expected path or bytes',
    ],
    [archiveImportCodec, undefined, 'passes'],
  ],
};

describe.each(Object.entries(groups))('%s', (_group, cases) => {
  test.each(cases.map(([validate, value, message], index) => ({ index, validate, value, message })))(
    '$index: $message',
    ({ validate, value, message }) => expect(answerTo(validate, value)).toBe(message),
  );
});

test('a draft without a persistence mode is persistent', () => {
  const draft = { operationId: 'o', ...choice, permissionMode: 'ask', persistenceMode: undefined };
  expect(records.createDraftSessionInputCodec.parse(draft).persistenceMode).toBe('persistent');
});

test('the words of the agents are told apart exactly', () => {
  expect([isClaudeStopReason('completed'), isClaudeStopReason('Completed'), isClaudeStopReason(1)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([isCodexNativeErrorCode('badRequest'), isCodexNativeErrorCode('bad_request')]).toEqual([true, false]);
  expect(isClaudeResultErrorSubtype('success')).toBe(false);
});

test('one prompt that breaks the limits keeps neither the snapshot nor the other sessions back', () => {
  const question = { interactionId: 'i', kind: 'question', prompt: 'x'.repeat(2e6), questions: [] } as const;
  const broken: RuntimeSnapshot = {
    ...runtime,
    interactions: [{ ...question, questions: [] }],
    currentTurn: {
      ...turn,
      items: [],
      status: 'running',
      itemsView: 'full',
      error: { ...error, category: 'tool', context: { exitCode: -2 } },
    },
    activitySummary: { ...summary, plan: { steps: [], completedCount: 1, totalCount: 0 } },
  };
  const lost = { ...runtime, session: { ...session, nativeSessionId: '' } };
  const published = mended(defineCodec(records.workspaceSnapshot), { ...snapshot, runtimes: [broken, lost, runtime] });
  expect(published?.runtimes).toHaveLength(2);
  expect(published?.runtimes[0]).toMatchObject({ interactions: [{ prompt: 'x'.repeat(1048576) }] });
  expect(published?.runtimes[0]?.currentTurn?.error).toStrictEqual({ ...error, context: {} });
  expect(published?.runtimes[0]).not.toHaveProperty('activitySummary');
});

describe('what no page sends', () => {
  let nested: unknown = 'deep';
  for (let depth = 0; depth < 100_000; depth++) nested = depth % 2 ? [nested] : { a: nested };
  const hostile: Record<string, unknown> = {
    'prototype keys': JSON.parse('{"__proto__":{"operationId":"o"},"constructor":1}'),
    'deep nesting': { ...operation, session: nested },
    'a huge list': Array(1e6).fill(operation),
    'half a character': { operationId: '\ud83d' },
  };
  const codecs = Object.entries(localCliChatChannels).flatMap(([name, entry]): [string, Codec<unknown>][] => {
    if (entry.kind === 'stream') return [[name, entry.payload]];
    return [
      [`answer of ${name}`, entry.result],
      ...(entry.input ? [[name, entry.input] as [string, Codec<unknown>]] : []),
    ];
  });

  test.each(Object.entries(hostile))('%s is refused everywhere', (_name, value) => {
    for (const [name, codec] of codecs) {
      const failure = expect.any(RuntimeCodecError) as unknown;
      expect(codec.safeParse(value), name).toMatchObject({ success: false, error: failure });
    }
  });

  const message = { ...operation, text: 'Hello', resourceIds: [] };
  test.each<['submitMessage' | 'markSessionRead', object, string]>([
    ['submitMessage', { ...message, constructor: 1 }, '$.constructor: unknown field'],
    ['submitMessage', { ...message, session: nested }, '$.session: expected object'],
    ['submitMessage', { ...message, resourceIds: Array(2 ** 32 - 1) }, '$.resourceIds: maximum length is 10000'],
    ['submitMessage', { ...message, text: 'Hello \ud83d' }, '$.text: expected well-formed text'],
    [
      'markSessionRead',
      { ...operation, session, throughRevision: 2 ** 60 },
      '$.throughRevision: expected integer <= 9007199254740991',
    ],
  ])('is told by its place in a request that is otherwise in order: %#', (name, request, reason) => {
    expect(() => localCliChatChannels[name].input.parse(request)).toThrow(reason);
  });
});
