import { randomUUID } from 'node:crypto';
import type { ErrorStage } from '#shared-types/local-cli-chat/errors.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { ClaudeSessionActivityProjector } from '../activity/claude-session-activity-projector.ts';
import { buildClaudeLaunchSettings, claudeRouteModel } from '../adapters/claude/index.ts';
import type { ClaudeTraceRecord } from '../adapters/claude/claude-trace.ts';
import { ClaudeEventConverter } from '../adapters/unified/claude/claude-event-converter.ts';
import type { CredentialRoute } from '../credential-resolution/index.ts';
import { shortErrorCode } from '../diagnostics/index.ts';
import type { LocalModelBridgeBinding } from './claude-ports.ts';
import { ClaudeRuntime, DEFAULT_CONTEXT_WINDOW } from './claude-runtime.ts';
import { launchFailure, type NativeLaunchOptions, type NativeLaunchRequest } from './native-launch.ts';
import type { RuntimeOutput } from './runtime-output.ts';

/** Starts Claude Code for one session, a new one or a stored one. */
export async function launchClaude(
  request: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  appliedRouteEvidence: RouteEvidence,
): Promise<ClaudeRuntime> {
  const { diagnosticId, operation } = request;
  const route = request.credentialSnapshot.withRoute(readRoute);
  const session = output.nameSession(request.nativeSessionId ?? randomUUID());
  const isFolderTrusted = await options.isTrustedFolder(request);
  const bridge = route.needsBridge ? await startBridge(options) : undefined;
  const readings = await createReadings(request, options, output, route.contextWindowTokens, session.nativeSessionId);
  const runtime = new ClaudeRuntime({
    request,
    options,
    output,
    session,
    appliedRouteEvidence,
    bridgeGeneration: bridge?.generation,
    ...readings,
  });
  await runtime.restore();

  output.emit({ level: 'info', event: 'native.initialize.started', diagnosticId, operation });
  try {
    await runtime.start(
      sessionOptions(request, options, output, { ...route, bridge, isFolderTrusted }, session.nativeSessionId),
    );
  } catch (error) {
    const isBridgeGone = bridge?.signal.aborted || shortErrorCode(error) === 'bridge_unavailable';
    if (isBridgeGone) throw bridgeFailure('native_initialization');
    const extra = { retryable: true, stage: 'process_start', vendorType: 'claude_code' } as const;
    throw launchFailure('process', 'process_spawn_failed', extra, error);
  }
  try {
    bridge?.assertCurrent();
  } catch {
    await runtime.forceKillTree(runtime.runtimeInstanceId).catch(() => {});
    throw bridgeFailure('native_initialization');
  }
  return runtime;
}

function readRoute({ credential, modelId, capabilities, compatibleModelIds }: CredentialRoute) {
  if (credential.vendorType !== 'claude_code') throw new Error('provider_unavailable');
  return {
    model: claudeRouteModel(modelId, capabilities),
    availableModels: [...compatibleModelIds],
    contextWindowTokens: capabilities.maximumContextWindowTokens ?? DEFAULT_CONTEXT_WINDOW,
    maximumOutputTokens: capabilities.maximumOutputTokens,
    needsBridge: credential.bridgeRoute !== undefined,
  };
}

async function startBridge({ localModelBridge }: NativeLaunchOptions): Promise<LocalModelBridgeBinding> {
  try {
    if (!localModelBridge) throw new Error('bridge_unavailable');
    const binding = await localModelBridge.ensureRunning();
    binding.assertCurrent();
    return binding;
  } catch (error) {
    if (shortErrorCode(error) !== 'bridge_version_mismatch') throw bridgeFailure('process_start');
    const extra = { stage: 'native_initialization', vendorType: 'claude_code' } as const;
    throw launchFailure('protocol', 'bridge_version_mismatch', extra);
  }
}

const bridgeFailure = (stage: ErrorStage) =>
  launchFailure('process', 'bridge_unavailable', { stage, vendorType: 'claude_code' });

/** Those who make sense of what Claude Code tells. */
async function createReadings(
  { operation, workingDirectory }: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  routeContextWindowTokens: number,
  nativeSessionId: string,
) {
  const resolveClaudeSkillDisplayName = await options.loadClaudeSkillDisplayNames().catch(() => {
    const extra = { stage: 'configuration', vendorType: 'claude_code' } as const;
    throw launchFailure('process', 'managed_configuration_failed', extra);
  });
  const resolveInlineMedia = options.createInlineMediaResolver?.({ vendorType: 'claude_code', nativeSessionId });
  const resolvers = { ...options.resolvers, resolveInlineMedia, resolveClaudeSkillDisplayName };
  const activity = new ClaudeSessionActivityProjector({ ...resolvers, nativeSessionId, live: true });
  const converter = new ClaudeEventConverter({
    ...resolvers,
    nativeSessionId,
    activityProjector: activity,
    workingDirectory,
    routeContextWindowTokens,
    isResumed: operation === 'resume',
    onMcpToolLifecycle: ({ turnId, status: toolStatus, isError }) =>
      output.emit({
        level: toolStatus === 'failed' ? 'warn' : 'info',
        event: 'mcp_tool.lifecycle',
        turnId,
        toolStatus,
        isError,
      }),
    onModelCapabilityConfirmation: (confirmed) =>
      output.emit({ level: 'info', event: 'model.capability.confirmed', ...confirmed }),
  });
  return { activity, converter };
}

function sessionOptions(
  request: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  route: ReturnType<typeof readRoute> & {
    bridge: LocalModelBridgeBinding | undefined;
    isFolderTrusted: boolean;
  },
  nativeSessionId: string,
) {
  const { executablePath: cliPath, credentialSnapshot, diagnosticId } = request;
  if (!cliPath) throw new Error('vendor_unavailable');
  const { availableModels, bridge: bridgeBinding } = route;
  const initialExecutionSelection = {
    model: route.model,
    requestedReasoningEffort: request.requestedReasoningEffort,
    maximumContextWindowTokens: route.contextWindowTokens,
    maximumOutputTokens: route.maximumOutputTokens,
  };
  const bridgeDiagnosticHeaders = {
    'X-Varlune-Local-Session-Id': nativeSessionId,
    'X-Varlune-Runtime-Instance-Id': output.runtimeInstanceId,
    // Comes from a page; a line break in it would begin another header.
    ...(diagnosticId && /^[!-~]+$/.test(diagnosticId) && { 'X-Varlune-Launch-Diagnostic-Id': diagnosticId }),
  };
  const common = {
    credentialSnapshot,
    bridgeBinding,
    bridgeDiagnosticHeaders,
    availableModels,
    initialExecutionSelection,
  };
  return {
    ...common,
    cliPath,
    nativeSessionId,
    launchSettings: buildClaudeLaunchSettings(common),
    workingDirectory: request.workingDirectory,
    resume: request.operation === 'resume',
    ephemeral: request.persistenceMode === 'ephemeral',
    ignoresFolderSettings: !route.isFolderTrusted,
    permissionMode: request.permissionMode,
    appendSystemPrompt: options.claudeSystemPromptAppend,
    appendSubagentSystemPrompt: options.claudeSubagentSystemPromptAppend,
    clock: options.clock,
    forwardSubagentText: true,
    onSubagentForwardingUnavailable: (reason: 'rejected' | 'timeout') =>
      output.emit({
        level: 'warn',
        event: 'native.capability.degraded',
        capability: 'subagent_text_forwarding',
        reason,
      }),
    onProtocolTrace: output.isTraced
      ? ({ direction, payload }: ClaudeTraceRecord) => output.trace('native', payload, { direction })
      : undefined,
  };
}
