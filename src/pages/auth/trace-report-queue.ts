/** Measurements of the message delivery that wait to be sent to the service, in the page storage. */
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';

const queueKey = 'varlune_trace_report_queue';
const diagnosticsKey = 'varlune_trace_report_queue_diagnostics';
/** In the storage of the single tab. */
export const traceClientSessionIdKey = 'varlune_trace_client_session_id';

export interface TraceReportQueueItem {
  readonly messageId: string;
  readonly source: 'frontend';
  readonly clientSessionId: string;
  readonly queuedAt: string;
  readonly queueItemId: string;
  readonly [field: string]: unknown;
}

export interface TraceQueueDiagnostics {
  readonly overflowDropped: number;
  readonly staleDropped: number;
}

/**
 * Anything but a stored array reads as an empty queue. An item without an id gets a new one at
 * each reading, so whoever needs a lasting id has to write the items back.
 */
export function readTraceReportQueue(): TraceReportQueueItem[] {
  const stored = read(queueKey);
  if (!Array.isArray(stored)) return [];
  return stored.filter(isQueueItem).map((item) => ({ ...item, queueItemId: item.queueItemId || createClientId() }));
}

/**
 * Replaces the whole queue: to add an item, read the queue first and write it back with the
 * addition.
 */
export const writeTraceReportQueue = (items: readonly TraceReportQueueItem[]): void => write(queueKey, items);

export function readTraceQueueDiagnostics(): TraceQueueDiagnostics {
  // `Object(null)` is an empty object, so missing diagnostics end up as two zeros instead of an
  // exception.
  const { overflowDropped, staleDropped } = Object(read(diagnosticsKey)) as Record<string, unknown>;
  return { overflowDropped: countOf(overflowDropped), staleDropped: countOf(staleDropped) };
}

export const writeTraceQueueDiagnostics = (counters: TraceQueueDiagnostics): void => write(diagnosticsKey, counters);

/** At sign-out: what was measured for one account is never sent for another. */
export function dropTraceReportQueue(): void {
  // Counted before the queue is emptied, and only items that pass `isQueueItem` count: with one
  // valid item among three entries, `staleDropped` grows by 1.
  const dropped = readTraceReportQueue().length;
  writeTraceReportQueue([]);
  if (dropped === 0) return;
  const counters = readTraceQueueDiagnostics();
  writeTraceQueueDiagnostics({ ...counters, staleDropped: counters.staleDropped + dropped });
}

/**
 * `randomUUID` exists in secure contexts only; elsewhere the time and a random part, both in base
 * 36, make the id.
 */
export const createClientId = (): string =>
  globalThis.crypto?.randomUUID?.() ?? `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;

/**
 * `queueItemId` is not asked for although the type promises it; `readTraceReportQueue` fills it in
 * right after this check.
 */
function isQueueItem(value: unknown): value is TraceReportQueueItem {
  const { messageId, source, clientSessionId, queuedAt } = Object(value) as Record<string, unknown>;
  return source === 'frontend' && [messageId, clientSessionId, queuedAt].every((field) => typeof field === 'string');
}

/**
 * `Number.isFinite` does not convert, so a stored "3" counts as 0 just like a missing value.
 */
const countOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);
const read = (key: string): unknown => parseJson(readStored(key));
const write = (key: string, value: unknown): void => writeStored(key, JSON.stringify(value));
