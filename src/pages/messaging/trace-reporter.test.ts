// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { readTraceQueueDiagnostics, readTraceReportQueue } from '#pages/auth/trace-report-queue.ts';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import type { ChannelMessage } from './records.ts';
import { readTraceIds, traceIdsForReceivedMessage } from './trace-ids.ts';
import { createTraceReporter } from './trace-reporter.ts';

/**
 * These texts are the keys under which the test page's `service` looks up the answer to a request,
 * so a test changes an answer by assigning to the same key again.
 */
const reports = 'POST /api/app/trace-reports';
const clock = 'POST /api/app/trace-reports/clock-sync';

interface Report {
  readonly clientSessionId: string;
  readonly items: readonly Record<string, unknown>[];
}

it('what was measured waits for the service, leaves in batches and ends with its account', async () => {
  const { service } = startTestPage();
  const sent: Report[] = [];
  // Answers as the service does and keeps each parsed body, so that the size and the order of the
  // batches can be compared afterwards.
  const take = ({ body }: { body: string }) => {
    sent.push(JSON.parse(body) as Report);
    return reply(204);
  };
  service[reports] = take;
  // Both server times are equal, so the service's own share is 0 and each round trip is at least
  // 1, which the comparison accepts.
  service[clock] = () => ({ clockSyncId: 'sync', serverReceivedAt: '2026-03-01', serverSentAt: '2026-03-01' });
  const traces = createTraceReporter();
  // Two readings in a row may fall into the same millisecond. The second must still be greater.
  const times = [traces.captureTimestamp(), traces.captureTimestamp()];
  expect(times[1]).toBeGreaterThan(times[0]!);

  // The queue holds 200, so of 205 reports m0 to m4 fall off its front and are counted. Nothing
  // leaves yet, as no network has been started.
  for (let count = 0; count < 205; count++) traces.reportMessageSent(`m${count}`, 't', 7);
  expect([readTraceReportQueue().length, readTraceQueueDiagnostics().overflowDropped, sent]).toEqual([200, 5, []]);

  traces.startAuthenticatedNetwork();
  await vi.waitFor(() => expect(readTraceReportQueue()).toEqual([]));
  expect(sent.map(({ items }) => items.length)).toEqual([100, 100]);
  const fields = { t0: 7, platform: 'desktop' };
  // m5 is the oldest that was left. The fields that only the queue needs are gone, and there is no
  // `clockSyncId`, since the item was queued before any comparison.
  expect(sent[0]!.items[0]).toEqual({
    messageId: 'm5',
    source: 'frontend',
    traceId: 't',
    triggerMessageId: 'm5',
    fields,
  });

  // By now the clocks are compared.
  service[reports] = () => reply(503);
  // The refusal by 503 keeps the item in the queue, where its clock comparison can be looked at.
  traces.reportMessageReceived({ messageId: 'answer', replyMessageId: 'answer' });
  expect(readTraceReportQueue()).toMatchObject([{ messageId: 'answer', clockSyncId: 'sync' }]);
  traces.endAccount();
  expect([readTraceReportQueue(), readTraceQueueDiagnostics().staleDropped]).toEqual([[], 1]);
});

// The rows show the precedence: `trace.trace_id` goes before `traceId`, and a blank one gives way
// to `varluneTrace`.
it.each<[object | undefined, object]>([
  [{ trace: { trace_id: 'a' }, traceId: 'b' }, { traceId: 'a' }],
  [
    { trace: { trace_id: ' ' }, varluneTrace: { traceId: 'c', replyMessageId: 'r' } },
    { traceId: 'c', replyMessageId: 'r' },
  ],
  [undefined, {}],
])('the ids of %j', (metadata, ids) => {
  // `JSON.stringify(undefined)` gives undefined and not a text, so the last row stands for a
  // message without metadata.
  expect(readTraceIds(JSON.stringify(metadata))).toEqual(ids);
});

it('only answers are reported as received', () => {
  const message = { id: 'm', senderType: 'human' } as ChannelMessage;
  expect(traceIdsForReceivedMessage(message)).toBeUndefined();
  const answer = { messageId: 'm', replyMessageId: 'm' };
  expect(traceIdsForReceivedMessage({ ...message, senderType: 'agent' })).toEqual(answer);
});
