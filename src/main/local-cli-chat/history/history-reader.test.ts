import { describe, expect, test, vi } from 'vitest';
import { sessionHistoryResultCodec } from '#shared-types/local-cli-chat/results.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import type { JsonObject } from '../../kit/json.ts';
import { emptyContextUsage } from '../adapters/unified/context-usage.ts';
import { HistoryReader } from './history-reader.ts';
import { CodexThreadHistoryPendingError } from './native-session-errors.ts';
import type { SessionIndexEntry } from './session-entry.ts';

const claude = { vendorType: 'claude_code', nativeSessionId: 'a' } as const;
const codex = { vendorType: 'codex', nativeSessionId: 'b' } as const;

function setUp(messages: JsonObject[] = [], subagent: JsonObject[] = []) {
  const entryOf = (session: SessionIndexEntry['session']): SessionIndexEntry => ({
    session,
    title: 'T',
    titleSource: 'native',
    workingDirectory: '/work',
    normalizedWorkingDirectory: '/work',
    updatedAtMs: 0,
    archived: false,
    locator: { kind: 'claude_sdk' },
    creditExhaustions: [{ turnId: 'turn', availableCredits: 7 }],
  });
  const readThread = vi.fn(async (): Promise<JsonObject> => ({ thread: { id: 'b' } }));
  const onTiming = vi.fn();
  const reader = new HistoryReader({
    index: {
      findSession: async (vendorType, nativeSessionId, accountId) =>
        accountId === 'me' ? entryOf({ vendorType, nativeSessionId }) : undefined,
    },
    claudeMessages: {
      getSessionMessages: async () => messages,
      getSessionHistoryMessages: async () => ({
        presentationMessages: messages,
        earlierActivityMessages: [],
        activityMessages: messages,
        contextUsage: emptyContextUsage(),
      }),
      getSubagentMessages: async () => subagent,
      resolveSubagentId: async () => (subagent.length > 0 ? 'agent' : undefined),
    },
    codexThreads: { readThread },
    onTiming,
  });
  return { reader, readThread, onTiming };
}

const list = (reader: HistoryReader, session: SessionIndexEntry['session'], accountId = 'me') =>
  reader.listMessages({ session, itemsView: 'full' }, undefined, accountId);

describe('a history that cannot be read', () => {
  test('says why, and that it may be tried again', async () => {
    const { reader, readThread, onTiming } = setUp();
    const codeOf = async (accountId?: string) => {
      const result = await list(reader, codex, accountId);
      return result.ok ? 'read' : `${result.error.code} ${result.error.retryable}`;
    };
    expect(await codeOf('you')).toBe('native_session_missing true');
    readThread.mockRejectedValueOnce(new CodexThreadHistoryPendingError());
    expect(await codeOf()).toBe('native_history_pending true');
    readThread.mockResolvedValueOnce({ thread: { id: 'another' } });
    expect(await codeOf()).toBe('history_read_failed true');
    expect(await codeOf()).toBe('read');
    expect(onTiming.mock.lastCall).toMatchObject([{ operation: 'history_total', status: 'success', turnCount: 0 }]);
  });

  test.each([
    [codex, 'me', 'unsupported_capability'],
    [claude, 'you', 'native_session_missing'],
    [claude, 'me', 'native_session_missing'],
  ])('subagent of %j for %s', async (session, accountId, code) => {
    const request = { session, activityId: 'unknown', itemsView: 'full' } as const;
    const result = await setUp().reader.listSubagentMessages(request, undefined, accountId);
    expect(result).toMatchObject({ ok: false, error: { code, retryable: false } });
  });
});

test.each([
  ['Found it', false, 'completed'],
  ['[Request interrupted by user for tool use]', true, 'cancelled'],
])('a subagent that ended with "%s" is read back so', async (content, isError, status) => {
  const call = { type: 'tool_use', id: 'call', name: 'Agent', input: {} };
  const result = { type: 'tool_result', tool_use_id: 'call', is_error: isError, content };
  const { reader } = setUp(
    [
      { type: 'assistant', message: { content: [call] } },
      { type: 'user', message: { content: [result] } },
    ],
    [{ type: 'assistant', parent_tool_use_id: 'call', message: { content: [{ type: 'text', text: 'I look' }] } }],
  );
  const listed = await list(reader, claude);
  const { activityId } = (listed.ok && listed.data.activitySummary?.subagents[0]) || { activityId: '' };
  const request = { session: claude, activityId, itemsView: 'full' } as const;
  expect(await reader.listSubagentMessages(request, undefined, 'me')).toMatchObject({ data: [{ status }] });
});

test('a share that has gone is known before the files of a chat are looked at', async () => {
  const look = vi.spyOn(folderLooks, 'find');
  const { reader, readThread } = setUp();
  await list(reader, codex);
  expect(look).toHaveBeenCalledWith('/work');
  expect(look.mock.invocationCallOrder[0]).toBeLessThan(readThread.mock.invocationCallOrder[0]!);
  look.mockRestore();
});

test('one message beyond every limit does not hide the others', async () => {
  const path = `/${'deep/'.repeat(200)}picture.png`;
  const content = [
    { type: 'image', source: { path } },
    { type: 'text', text: 'x'.repeat(2 ** 20 + 5) },
  ];
  const { reader } = setUp([
    { type: 'user', uuid: 'first', message: { role: 'user', content } },
    { type: 'user', uuid: 'next', message: { role: 'user', content: 'Hello' } },
  ]);
  const result = await list(reader, claude);
  expect(sessionHistoryResultCodec.safeParse(result)).toMatchObject({ success: true });
  const items = result.ok ? result.data.turns.flatMap((turn) => turn.items) : [];
  expect(items.map(({ itemId, type }) => [itemId, type])).toEqual([
    ['first', 'user_message'],
    ['next', 'user_message'],
  ]);
});

test('a turn that failed for want of credits tells what was left', async () => {
  const answer = {
    role: 'assistant',
    model: '<synthetic>',
    content: [{ type: 'text', text: 'API Error: credits exhausted' }],
  };
  const { reader } = setUp([
    { type: 'user', uuid: 'turn', message: { role: 'user', content: 'Hello' } },
    { type: 'assistant', uuid: 'a', message: answer },
  ]);
  const result = await list(reader, claude);
  expect(result.ok && result.data.turns[0]!.error).toMatchObject({
    code: 'credits_exhausted',
    availableCreditsAtFailure: 7,
  });
});
