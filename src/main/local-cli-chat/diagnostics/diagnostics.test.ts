import { expect, test } from 'vitest';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import {
  computeSessionHash,
  type DiagnosticRecord,
  diagnosticsForPersistence,
  emitCodexProtocolDiagnostics,
  emitTurnOutputDiagnostics,
  noopLocalCliDiagnostics,
  redactingDiagnostics,
  shortErrorCode,
} from './index.ts';

function recordingSink() {
  const records: DiagnosticRecord[] = [];
  const traces: unknown[] = [];
  const sink = {
    ...noopLocalCliDiagnostics,
    emit: (record: DiagnosticRecord) => void records.push(record),
    trace: (record: unknown) => void traces.push(record),
  };
  return { sink, records, traces };
}

const context = { vendorType: 'codex', runtimeInstanceId: 'r1', sessionHash: computeSessionHash('s1') } as const;

test('of a temporary session only neutral fields reach the sink', () => {
  const { sink, records, traces } = recordingSink();
  const failure = {
    level: 'error',
    event: 'process.launch.failed',
    ...context,
    durationMs: 5,
    error: Object.assign(new Error('no such folder: /home/jo/secret'), { code: 'process_spawn_failed' }),
  } as const;
  const forLaunch = diagnosticsForPersistence(sink, 'ephemeral');
  forLaunch.emit(failure);
  forLaunch.trace({ layer: 'native', ...context, payload: 'the words of the user' });
  redactingDiagnostics(sink).emit(failure);

  const neutral = { level: 'error', event: 'process.launch.failed', vendorType: 'codex', durationMs: 5 };
  expect(records).toEqual([
    { ...neutral, errorCode: 'process_spawn_failed' },
    { ...neutral, errorCode: 'operation_failed' },
  ]);
  expect(traces).toEqual([]);
  expect(diagnosticsForPersistence(sink, 'persistent')).toBe(sink);
  expect(diagnosticsForPersistence(noopLocalCliDiagnostics, 'ephemeral')).toBe(noopLocalCliDiagnostics);
});

test.each([
  [{ code: 'bridge_unavailable' }, 'bridge_unavailable'],
  [new Error('vendor_unavailable'), 'vendor_unavailable'],
  [new Error('Claude session is closed'), undefined],
  [{ code: 'x'.repeat(101) }, undefined],
  [undefined, undefined],
])('the short code of %o is %s', (failure, code) => expect(shortErrorCode(failure)).toBe(code));

test('a turn is told once when it first shows something, and at its end', () => {
  const { sink, records } = recordingSink();
  const seen = new Set<string>();
  const delta: RuntimeInput = { type: 'item.delta', turnId: 't1', itemId: 'i1', delta: { kind: 'text', text: 'a' } };
  emitTurnOutputDiagnostics(sink, [delta, delta], context, seen);
  emitTurnOutputDiagnostics(sink, [delta, { type: 'turn.completed', turnId: 't1', status: 'failed' }], context, seen);
  expect(records.map(({ level, event, turnId, itemId }) => [level, event, turnId, itemId])).toEqual([
    ['info', 'turn.first_output', 't1', 'i1'],
    ['error', 'turn.completed', 't1', undefined],
  ]);
});

test('of the traffic with Codex only error output and failed requests are reported', () => {
  const { sink, records } = recordingSink();
  emitCodexProtocolDiagnostics(sink, { direction: 'stderr', payload: 'x'.repeat(2001) }, context);
  const error = { code: -32600, message: 'thread not loaded', data: [] };
  emitCodexProtocolDiagnostics(sink, { direction: 'stdout', payload: { id: 7, error } }, context);
  emitCodexProtocolDiagnostics(sink, { direction: 'stdout', payload: { id: 8, result: null } }, context);
  emitCodexProtocolDiagnostics(sink, { direction: 'stdin', payload: { id: 9, error } }, context);

  expect(records).toEqual([
    expect.objectContaining({ event: 'codex.stderr', stderr: `${'x'.repeat(2000)}...<truncated>` }),
    expect.objectContaining({
      event: 'codex.rpc_error',
      requestId: 7,
      errorCode: -32600,
      errorMessage: 'thread not loaded',
      errorDataType: 'array',
    }),
  ]);
});
