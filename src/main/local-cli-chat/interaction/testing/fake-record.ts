import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import { noopLocalCliDiagnostics } from '../../diagnostics/index.ts';
import type { NativeRuntimeHandle } from '../../contract/native-runtime.ts';
import type { RuntimeRecord } from '../../contract/ports.ts';

const session: SessionRef = { vendorType: 'claude_code', nativeSessionId: 'session' };

export const idleSnapshot: RuntimeSnapshot = {
  ...workingSession,
  session,
  runtimeInstanceId: 'runtime',
  executionState: 'idle',
  presentationState: 'completed',
  backgroundTasks: [],
};

export interface FakeRecord extends RuntimeRecord {
  /** What the feature under test has put into the snapshot. */
  readonly published: RuntimeInput[];
  readonly sessionEvents: { title: string }[];
}

/** A live session without queue and processes, for the tests of one feature. */
export function fakeRecord({
  snapshot = {},
  runtime,
  ...members
}: Partial<Omit<RuntimeRecord, 'snapshot' | 'runtime'>> & {
  snapshot?: Partial<RuntimeSnapshot>;
  runtime?: Partial<NativeRuntimeHandle>;
} = {}): FakeRecord {
  const handle = runtime as NativeRuntimeHandle | undefined;
  const published: RuntimeInput[] = [];
  const sessionEvents: { title: string }[] = [];
  return {
    session: snapshot.session ?? session,
    persistenceMode: 'persistent',
    workingDirectory: '/work',
    diagnostics: noopLocalCliDiagnostics,
    snapshot: { ...idleSnapshot, ...snapshot },
    ...(handle && { runtime: handle }),
    released: false,
    routeApplied: true,
    disabledMcpServerNames: new Set(),
    pendingMcpServers: new Map(),
    ask: async (question) => {
      if (!handle) throw new Error('no running agent');
      return question(handle);
    },
    publish: (input) => void published.push(input),
    publishSessionEvent: (event) => void sessionEvents.push(event),
    inputsApplied: async () => {},
    ...members,
    published,
    sessionEvents,
  };
}
