import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { ProcessRevisionClock } from '../event-outlet.ts';
import { type SessionReducerOptions, UnifiedEventReducer } from '../unified-event-reducer.ts';

export function newReducer(
  vendorType: SessionRef['vendorType'] = 'claude_code',
  options: Partial<SessionReducerOptions> = {},
): UnifiedEventReducer {
  return new UnifiedEventReducer({
    session: { vendorType, nativeSessionId: 'session-1' },
    runtimeInstanceId: 'runtime-1',
    persistenceMode: 'persistent',
    processState: 'running',
    permissionMode: 'ask',
    selection: { vendorType, supplierId: 'supplier-1', modelId: 'model-1', catalogRevision: 1 },
    appliedRouteEvidence: { vendorType, supplierId: 'supplier-1', canonicalModelId: 'model-1' },
    revisionClock: new ProcessRevisionClock(),
    now: () => 0,
    ...options,
  });
}
