/** Records that tests begin with. */
import { everyAbility, type RuntimeSnapshot, type VendorCapabilities } from './snapshots.ts';

/** A session whose agent is at work. */
export const workingSession: RuntimeSnapshot = {
  session: { vendorType: 'claude_code', nativeSessionId: 's' },
  persistenceMode: 'persistent',
  runtimeInstanceId: 'r',
  processState: 'running',
  executionState: 'running',
  presentationState: 'running',
  queueState: 'running',
  queue: [],
  interactions: [],
  permissionMode: 'ask',
  sendability: { canSend: true },
};

/**
 * The spread comes last, so a member of everyAbility(true) would win over one of the same name
 * above it. The fixed probe time keeps the record equal from one test run to the next.
 */
export const ableAgent: VendorCapabilities = {
  availability: 'available',
  probedAt: '2026-01-01T00:00:00.000Z',
  ...everyAbility(true),
};
