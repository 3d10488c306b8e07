// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import * as queue from './trace-report-queue.ts';

it('only what the pages measured themselves is read; what is dropped is counted', () => {
  // Has no `queueItemId`, as reading has to supply one, and an extra field that must survive the
  // reading.
  const item = { messageId: 'm', source: 'frontend', clientSessionId: 'c', queuedAt: '2026-01-01T00:00:00Z', extra: 1 };
  localStorage.setItem('varlune_trace_report_queue', JSON.stringify([item, { ...item, source: 'backend' }, 7]));
  localStorage.setItem('varlune_trace_report_queue_diagnostics', '{"overflowDropped":"x","staleDropped":2}');
  const [first, ...others] = queue.readTraceReportQueue();
  expect([first, others]).toEqual([{ ...item, queueItemId: expect.any(String) }, []]);
  // The ids made up while reading are not stored, so a second reading gives the same item another
  // id.
  expect(queue.readTraceReportQueue()[0]?.queueItemId).not.toBe(first?.queueItemId);
  expect(queue.readTraceQueueDiagnostics()).toEqual({ overflowDropped: 0, staleDropped: 2 });

  queue.dropTraceReportQueue();
  // The second drop finds an empty queue and must leave the counter alone: 2 stored plus 1 dropped
  // stays 3.
  queue.dropTraceReportQueue();
  expect(queue.readTraceReportQueue()).toEqual([]);
  expect(queue.readTraceQueueDiagnostics()).toEqual({ overflowDropped: 0, staleDropped: 3 });
});
