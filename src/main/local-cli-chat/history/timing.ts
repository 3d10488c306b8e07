import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { computeSessionHash, type DiagnosticRecord } from '../diagnostics/index.ts';

/** How long a listing or a read took, for the diagnostics. */
export interface HistoryTimingReport {
  operation:
    'index_source' | 'index_total' | 'list_session_groups' | 'list_sessions' | 'history_source' | 'history_total';
  durationMs: number;
  status: 'success' | 'failed';
  vendorType?: VendorType;
  source?: string;
  nativeSessionId?: string;
  entryCount?: number;
  turnCount?: number;
  scope?: string;
  error?: string;
}

export type OnHistoryTiming = (report: HistoryTimingReport) => void;

export const timingDiagnostic = ({ nativeSessionId, error, ...report }: HistoryTimingReport): DiagnosticRecord => ({
  level: report.status === 'failed' ? 'warn' : 'debug',
  event: 'native_history.timing',
  ...report,
  ...(nativeSessionId && { sessionHash: computeSessionHash(nativeSessionId) }),
  ...(error && { errorCode: error }),
});

/** Begins to measure; the answer tells how long it has taken, in milliseconds with two decimals. */
export function startTiming(): () => number {
  const started = performance.now();
  return () => Math.round((performance.now() - started) * 100) / 100;
}
