/** One native session as the agents' stores tell it, before an account's own record is laid over it. */
import { errorResult, type UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { SourceHealth, TemporaryState, TitleSource } from '#shared-types/local-cli-chat/listings.ts';
import type { PersistenceMode, SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import { errorCode } from '../../kit/errors.ts';
import type { CreditExhaustion } from './session-ownership.ts';

export interface SessionIndexEntry {
  session: SessionRef;
  title: string;
  /** "temporary" while the session has no name but its id or its draft's. */
  titleSource: TitleSource;
  /** Claude Code holds a name for it that was not made from its messages. */
  hasRawCustomTitle?: boolean;
  /** As the agent stored it; empty when unknown. */
  workingDirectory: string;
  normalizedWorkingDirectory: string;
  updatedAtMs: number;
  archived: boolean;
  nativeProviderId?: string;
  /** The branch that was checked out when the session was last written. */
  historicalBranch?: string;
  locator:
    | { kind: 'claude_sdk' }
    | { kind: 'codex_sqlite'; databasePath: string; rolloutPath: string }
    /** Accepted a moment ago; its agent does not list it yet. */
    | { kind: 'accepted_runtime' };
  persistenceMode?: PersistenceMode;
  temporaryState?: TemporaryState;
  creditExhaustions?: CreditExhaustion[];
}

type FailureStatus = 'unavailable' | 'denied' | 'failed' | 'incompatible';

/** What a reader of an agent's store answers. It never throws. */
export type IndexSourceResult =
  | { vendorType: VendorType; status: 'available'; entries: SessionIndexEntry[] }
  | { vendorType: VendorType; status: FailureStatus; reason: UnifiedError };

export interface SessionIndexReader {
  readIndex(): Promise<IndexSourceResult>;
}

export function indexSourceFailure(vendorType: VendorType, failure: unknown): IndexSourceResult {
  switch (errorCode(failure)) {
    case 'ENOENT':
    case 'ENOTDIR':
      return unavailableSource(vendorType);
    case 'EACCES':
    case 'EPERM':
      return refusal(vendorType, 'denied', 'history_access_denied', 'permission');
    default:
      return refusal(vendorType, 'failed', 'history_index_failed', 'unknown');
  }
}

/** The agent has stored nothing here. */
export const unavailableSource = (vendorType: VendorType): IndexSourceResult =>
  refusal(vendorType, 'unavailable', 'history_source_unavailable', 'process');

const refusal = (
  vendorType: VendorType,
  status: FailureStatus,
  code: string,
  category: UnifiedError['category'],
): IndexSourceResult => ({ vendorType, status, reason: errorResult(code, code, category, true).error });

export function summarizeSourceHealth(results: readonly IndexSourceResult[]): SourceHealth {
  const available = results.filter(({ status }) => status === 'available').length;
  return {
    status: available === results.length ? 'available' : available === 0 ? 'unavailable' : 'partial',
    sources: results.map((result) =>
      result.status === 'available'
        ? { vendorType: result.vendorType, status: result.status }
        : { vendorType: result.vendorType, status: result.status, reason: result.reason },
    ),
  };
}
