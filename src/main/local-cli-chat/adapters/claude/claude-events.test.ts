import { expect, test } from 'vitest';
import { classifyClaudeEvent, parseClaudeUsage, readClaudeLine } from './claude-events.ts';
import { mcpErrorCategory } from './claude-trace.ts';
import type { JsonObject } from '../../../kit/json.ts';

const result = (more: JsonObject): JsonObject => ({ type: 'result', subtype: 'success', is_error: false, ...more });

/** Lines as Claude Code 2.1.277 wrote them, without what nobody reads. */
test.each<[string, JsonObject, JsonObject]>([
  [
    'an edited file',
    {
      type: 'user',
      message: { role: 'user', content: [{ tool_use_id: 't1', type: 'tool_result', content: 'updated' }] },
      parent_tool_use_id: null,
      tool_use_result: {
        type: 'update',
        structuredPatch: [{ oldStart: 1, lines: ['-Hello', '+Goodbye'] }, { lines: ['+More'] }],
      },
    },
    {
      type: 'tool_result',
      results: [
        {
          toolUseId: 't1',
          content: 'updated',
          isError: false,
          diff: '-Hello\n+Goodbye\n+More',
          operationType: 'update',
        },
      ],
    },
  ],
  [
    'a result that belongs to no call',
    { type: 'user', message: { content: [{ type: 'tool_result', content: 'lost' }] }, origin: 'human' },
    {
      type: 'user',
      message: { content: [{ type: 'tool_result', content: 'lost' }] },
      isMeta: false,
      origin: { kind: 'human' },
    },
  ],
  [
    'the end of a stop by the user while a tool ran',
    result({
      subtype: 'error_during_execution',
      is_error: true,
      stop_reason: 'tool_use',
      terminal_reason: 'aborted_tools',
    }),
    { success: false, cancelled: true },
  ],
  [
    'the end of a stop while it spoke',
    result({ terminal_reason: 'aborted_streaming' }),
    { success: true, cancelled: true },
  ],
  [
    'too many steps, though not called an error',
    result({ subtype: 'error_max_turns' }),
    { success: false, cancelled: false },
  ],
  [
    'a turn that a background task has begun',
    result({ origin: { kind: 'task-notification' }, total_cost_usd: 0.5 }),
    { success: true, origin: { kind: 'task-notification' }, usage: { costUsd: 0.5 } },
  ],
  [
    'a question that is withdrawn',
    { type: 'control_cancel_request', request_id: 'r1' },
    { type: 'control', direction: 'cancel', requestId: 'r1' },
  ],
  [
    'a message that runs',
    { type: 'command_lifecycle', command_uuid: 'u1', state: 'started' },
    { type: 'command_lifecycle', commandUuid: 'u1', state: 'started' },
  ],
  [
    'a message that was dropped',
    { type: 'command_lifecycle', command_uuid: 'u1', state: 'cancelled' },
    { type: 'known' },
  ],
  ['something new', { type: 'constructor' }, { type: 'unsupported', nativeType: 'constructor' }],
  ['nothing at all', {}, { type: 'unsupported', nativeType: 'unknown' }],
])('%s', (_, line, event) => expect(classifyClaudeEvent(line)).toMatchObject(event));

test('usage counts what can be counted', () => {
  expect(parseClaudeUsage({ input_tokens: 5, output_tokens: 2, cache_read_input_tokens: -1 })).toEqual({
    inputTokens: 5,
    outputTokens: 2,
    totalTokens: 7,
  });
  expect(parseClaudeUsage(null)).toEqual({});
});

test.each([
  ['HTTP 401: no', 'authentication_failed'],
  ['spawn mcp ENOENT', 'command_not_found'],
  ['timeout during the TLS handshake', 'timeout'],
  ['certificate has expired', 'tls_failed'],
  ['error 4010', 'unknown'],
  [undefined, 'unknown'],
])('an MCP server that says %s: %s', (error, category) => expect(mcpErrorCategory(error)).toBe(category));

test('of a long line everything is read but what nobody asks for', () => {
  const message = {
    content: [{ type: 'tool_result', tool_use_id: 't1', content: 'a "long" answer \n'.repeat(20_000) }],
  };
  const result = { type: 'update', structuredPatch: [{ lines: ['+More'] }] };
  const lineWith = (more: object) => ({ type: 'user', message, tool_use_result: { ...more, ...result }, uuid: 'u1' });
  const text = JSON.stringify(
    lineWith({ structuredContent: { rows: [1, { tool_use_result: 2 }] }, originalFile: '}' }),
  );
  expect(readClaudeLine(text)).toEqual(lineWith({ structuredContent: null, originalFile: null }));
  expect(readClaudeLine(JSON.stringify({ type: 'user', message }))).toEqual({ type: 'user', message });
  for (const broken of [text.slice(0, -1), `${text}}`, text.slice(1)]) expect(readClaudeLine(broken)).toBeUndefined();
});
