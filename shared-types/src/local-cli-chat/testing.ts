/** Records that tests begin with. */
import type { RuntimeSnapshot, VendorCapabilities } from './snapshots.ts';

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

export const ableAgent: VendorCapabilities = {
  availability: 'available',
  probedAt: '2026-01-01T00:00:00.000Z',
  textInput: true,
  imageInput: true,
  regularFileInput: true,
  rename: true,
  archive: true,
  unarchive: true,
  permanentDelete: true,
  temporarySession: true,
};
