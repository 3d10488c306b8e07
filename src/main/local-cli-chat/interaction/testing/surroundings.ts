import { ManualClock } from '#app-shared/base/manual-clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession, VendorCapabilities } from '#shared-types/local-cli-chat/snapshots.ts';
import type { SupplierOption } from '../../credential-resolution/index.ts';
import { type DiagnosticRecord, noopLocalCliDiagnostics } from '../../diagnostics/index.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '../../runtime/event-outlet.ts';
import { RuntimeLifecycleManager } from '../../runtime/runtime-lifecycle-manager.ts';
import type { ExistingSessionContext } from '../live-sessions.ts';
import { SessionExecutionController, type SessionExecutionOptions } from '../session-execution-controller.ts';
import { FakeAgent } from './fake-agent.ts';

export const storedSession: ExistingSessionContext = {
  supplierId: 'own',
  modelId: 'small',
  permissionMode: 'ask',
  workingDirectory: '/work',
  sendability: { canSend: true },
};

export const newDraft: DraftSession = {
  draftId: 'draft',
  persistenceMode: 'persistent',
  vendorType: 'claude_code',
  supplierId: 'own',
  modelId: 'small',
  catalogRevision: 1,
  permissionMode: 'ask',
  workingDirectory: '/work',
  text: '',
  resources: [],
};

const supplier = (supplierId: string, vendorType: VendorType): SupplierOption => ({
  supplierId,
  displayName: supplierId,
  vendorType,
  compatibleModelIds: ['small', 'large'],
  maximumContextWindowTokensByModel: { large: 1_000_000 },
  maximumOutputTokensByModel: {},
});

/** Everything around a controller, answering at once and as one would wish. */
export const surroundings = (
  own: Pick<SessionExecutionOptions, 'clock' | 'lifecycle' | 'outlet' | 'runtimeFactory'> &
    Partial<SessionExecutionOptions>,
): SessionExecutionOptions => ({
  diagnostics: noopLocalCliDiagnostics,
  revisionClock: new ProcessRevisionClock(),
  interactions: { registerRuntime: () => () => {}, open: ({ request }) => request, cancelNative: () => {} },
  features: [],
  managedCliRegistry: {
    getLaunchTarget: (vendorType) => ({ ok: true, executablePath: '/agent', registrationId: `${vendorType}:1` }),
    getCapabilities: () => ({ imageInput: true, regularFileInput: true, temporarySession: true }) as VendorCapabilities,
  },
  catalog: {
    listAvailable: async ({ vendorType }) => [
      supplier('own', vendorType),
      supplier(`default:${vendorType}`, vendorType),
    ],
    normalizeSelection: async ({ selection }) => selection,
    getCatalogRevision: () => 1,
  },
  existingSessions: { resolve: async () => storedSession },
  sessionMcpPreferences: {
    readDisabled: async () => [],
    deleteSession: async () => {},
    clearEphemeral: () => {},
  },
  drafts: { get: (draftId) => ({ ...newDraft, draftId }), titleOf: (text) => text, accepted: () => {} },
  resources: {
    resolveDescriptorsForInput: async () => ({ ok: true, data: [] }),
    bindToSession: async () => ({ ok: true, data: undefined }),
  },
  commands: { resolve: () => Promise.reject(new Error('no commands')) },
  nativeInputMapper: {
    map: async ({ session, operationId }) => ({
      ok: true,
      data: { vendorType: 'claude_code', session, operationId, content: [] },
    }),
  },
  limitGate: { check: async () => ({ ok: true }) },
  limitErrorEnricher: { shouldEnrich: () => false, enrich: async (input) => input },
  resolveDefaultPermissionMode: async () => 'ask',
  remoteCaller: { check: () => {}, commit: () => {} },
  recordMessageSent: () => {},
  stateOfFolder: async () => '',
  onNativeSessionResolved: async () => {},
  onExecutionSelectionCommitted: () => {},
  onPersistenceDiagnostic: () => {},
  ...own,
});

/** A controller whose agents do at once what they are asked, with what it has sent and reported. */
export function liveSessions(own: Partial<SessionExecutionOptions> = {}) {
  const clock = new ManualClock();
  const outlet = new BatchingEventOutlet(clock);
  const events: UnifiedEvent[] = [];
  const reports: DiagnosticRecord[] = [];
  const agents: FakeAgent[] = [];
  outlet.setSink((batch) => void events.push(...batch));
  const controller = new SessionExecutionController(
    surroundings({
      clock,
      outlet,
      lifecycle: new RuntimeLifecycleManager({ clock }),
      diagnostics: { ...noopLocalCliDiagnostics, emit: (report) => void reports.push(report) },
      runtimeFactory: {
        async start(request, callbacks) {
          const agent = new FakeAgent(request, callbacks);
          agents.push(agent);
          return agent;
        },
      },
      ...own,
    }),
  );
  return { controller, clock, events, reports, agents };
}
