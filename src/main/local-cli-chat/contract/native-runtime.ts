/** One running agent, whichever it is, as session execution drives it. The launcher provides it. */
import type {
  ContextUsage,
  ContextUsageReport,
  SessionActivitySummary,
} from '#shared-types/local-cli-chat/activity.ts';
import type { ErrorCategory, ErrorStage, UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode, PersistenceMode, SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { NativeInput } from '../adapters/unified/native-input-mapper.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';

export type RuntimeMcpServer =
  | { key: string; transport: 'http'; url: string; headers?: Record<string, string> }
  | { key: string; transport: 'stdio'; command: string; args?: string[]; env?: Record<string, string> };

/** All servers that sessions get, as of one moment. */
export interface McpRuntimeConfiguration {
  revision: number;
  authEpoch: string;
  servers: readonly RuntimeMcpServer[];
}

/** What a process runs with, or shall run with. */
export interface ProcessConfiguration {
  readonly selection: SelectionChoice;
  /** The catalog's revision that last changed something which a process only reads at its start. */
  readonly catalogRevision: number;
  /** Counts the service's credentials; 0 for the user's own suppliers. */
  readonly credentialGeneration: number;
  readonly mcp?: McpRuntimeConfiguration | undefined;
  /** The servers that are switched off for this session. */
  readonly disabledServers: ReadonlySet<string>;
}

/** What became of a message that was handed to the agent. */
export type DispatchOutcome =
  | { status: 'accepted'; turnId: string }
  | { status: 'rejected'; error: DispatchError }
  | { status: 'acceptance_unknown' };

export interface DispatchError {
  category: ErrorCategory;
  code: string;
  retryable: boolean;
  stage?: ErrorStage;
  details?: string;
  context?: UnifiedError['context'];
}

export interface NativeRuntimeHandle {
  readonly session: SessionRef;
  readonly runtimeInstanceId: string;
  readonly appliedRouteEvidence: RouteEvidence;
  readonly mcpStartup?: { readonly outcome: Promise<{ status: 'ready' | 'failed' | 'cancelled'; error?: unknown }> };

  /** Answers nothing, and sends nothing, when a turn runs by then: agents begin some by themselves. */
  sendNative(
    input: NativeInput & { presentation?: 'internal_control' },
    permissionMode: PermissionMode,
    turnRuns: () => boolean,
  ): Promise<DispatchOutcome | undefined>;
  interrupt(turn: { session: SessionRef; turnId: string }): Promise<unknown>;
  discardAcceptanceUnknown(input: { session: SessionRef; operationId: string }): void;
  changeModel(
    modelId: string,
    reasoningEffort: string | undefined,
    contextWindowTokens: number,
    maximumOutputTokens: number | undefined,
    availableModels: readonly string[],
  ): Promise<void> | void;
  discoverSkills(): Promise<unknown>;
  mutateSession(mutation: { method: 'rename'; name: string } | { method: 'archive' | 'unarchive' }): Promise<unknown>;
  stop(): Promise<void>;
  forceKillTree(runtimeInstanceId: string): Promise<void>;

  // ---- Codex only ----
  readonly runsCommands?: boolean;

  // ---- Claude Code only ----
  /** Whether the session has gone on without this process, which knows nothing of that. */
  isContinuedElsewhere?(): Promise<boolean>;
  /** The user has chosen a permission mode, maybe the one the process was in before he allowed it more. */
  permissionModeChosen?(): void;
  /** Counts the runs of the model bridge, for a process that reaches its model through it. */
  readonly bridgeGeneration?: number;
  readonly initialContextUsage?: ContextUsage;
  readonly nativeTitleGenerationEnabled?: boolean;
  getContextUsage?(detail: ContextUsageReport['detail']): Promise<ContextUsageReport>;
  generateSessionTitle?(request: {
    generationId: string;
    turnId: string;
    description: string;
  }): Promise<Omit<NativeTitleSettlement, 'runtimeInstanceId' | 'generationId' | 'turnId'>>;
  discardNativeTitleGeneration?(generationId: string): void;
  getMcpServerStatus?(): Promise<{ name: string; status: string; displayName?: string }[]>;
  /** Answers the names of those that did not come up; the others are there all the same. */
  applyMcpServers?(servers: readonly RuntimeMcpServer[], disabledNames?: readonly string[]): Promise<string[]>;
  listPlugins?(): Promise<unknown[]>;
  getPluginDetails?(pluginKey: string, scope: string): Promise<unknown>;
  managePlugin?(
    request: { pluginKey: string; scope: string; action: string },
    isCurrent: () => boolean,
  ): Promise<unknown>;
  reloadPlugins?(pluginKey: string): Promise<unknown>;
  getActivitySummary?(): SessionActivitySummary;
  resolveNativeActivityTask?(activityId: string): string | undefined;
  resolveNativeScheduledActivity?(activityId: string): string | undefined;
  isActivityRunningAndStoppable?(activityId: string): boolean;
  isActivityScheduledAndStoppable?(activityId: string): boolean;
  stopActivity?(nativeTaskId: string): Promise<unknown>;
  interruptActivities?(): void;
}

/** A question of the agent to the user. A refused one has to be denied to the agent. */
export interface NativeInteraction {
  runtimeInstanceId: string;
  nativeRequestId: string | number;
  request: InteractionRequest;
  respond(response: InteractionResponse): Promise<void>;
  expire(): void;
}

export interface ProcessExit {
  expected: boolean;
  exitCode: number | null;
  signal: string | null;
  error?: UnifiedError;
}

export type NativeComposerEvent =
  | { vendorType: 'claude_code'; event: unknown }
  | { vendorType: 'codex'; notification: { method: string; params?: unknown } };

export interface NativeTitleSettlement {
  runtimeInstanceId: string;
  generationId: string;
  turnId: string;
  requestId: string;
  outcome: 'generated' | 'retryable_null' | 'protocol_mismatch' | 'native_error' | 'closed' | 'wait_timed_out';
  durationMs: number;
}

export interface RuntimeLaunchRequest {
  /** The operation that needs the process. */
  diagnosticId?: string;
  vendorType: VendorType;
  /** Absent at a start: the launcher makes the session. */
  nativeSessionId?: string;
  operation: 'start' | 'resume';
  persistenceMode: PersistenceMode;
  supplierId: string;
  modelId: string;
  requestedReasoningEffort?: string;
  permissionMode: PermissionMode;
  workingDirectory: string;
  projectRoot?: string;
  mcpServers?: readonly RuntimeMcpServer[];
  executablePath?: string;
  /** Aborted when nobody waits for the process any more. One that is still starting then ends at once. */
  signal?: AbortSignal;
}

/** What the process has to say, from the first moment on: also before its launch has been answered. */
export interface RuntimeCallbacks {
  /** Answers the events that it has caused so far. */
  onRuntimeInput(input: RuntimeInput): readonly UnifiedEvent[];
  onInteraction(interaction: NativeInteraction): Promise<InteractionRequest>;
  onInteractionCancelled(runtimeInstanceId: string, nativeRequestId: string | number): void;
  onPermissionModeConfirmed(runtimeInstanceId: string, permissionMode: PermissionMode): void;
  onNativeComposerEvent(event: NativeComposerEvent): void;
  onNativeTitleControlSettled(settlement: NativeTitleSettlement): void;
  /** Comes after everything that the process has said. */
  onProcessExit(exit: ProcessExit): void;
}
