import { whileWanted } from '#app-shared/base/abort.ts';
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, objectIn, textIn } from '../../kit/json.ts';
import {
  type CodexAppServerClient,
  type CodexNotification,
  type CodexProtocolTrace,
  isThreadOpenElsewhere,
} from '../adapters/codex/index.ts';
import { CodexEventConverter } from '../adapters/unified/codex/codex-event-converter.ts';
import { emitCodexProtocolDiagnostics, shortErrorCode } from '../diagnostics/index.ts';
import { CodexRuntime } from './codex-runtime.ts';
import { toCodexMcpServerConfig, watchCodexMcpStartup } from './mcp-startup.ts';
import { launchFailure, type NativeLaunchOptions, type NativeLaunchRequest } from './native-launch.ts';
import { codexApprovalPolicy } from '../adapters/permission-modes.ts';
import type { RuntimeOutput } from './runtime-output.ts';

/** Starts a Codex process for one session, with a new thread or a stored one. */
export async function launchCodex(
  request: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  appliedRouteEvidence: RouteEvidence,
): Promise<CodexRuntime> {
  const sessionKey = `chat:${output.runtimeInstanceId}`;
  const { diagnosticId, operation } = request;
  output.emit({ level: 'info', event: 'native.initialize.started', diagnosticId, operation });
  const giveUp = (): void => void options.codexProcessManager.closeSession(sessionKey).catch(() => {});
  request.signal?.throwIfAborted();
  return whileWanted(request.signal, giveUp, () =>
    startSession(sessionKey, request, options, output, appliedRouteEvidence),
  );
}

async function startSession(
  sessionKey: string,
  request: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  appliedRouteEvidence: RouteEvidence,
): Promise<CodexRuntime> {
  const client = await startProcess(sessionKey, request, options, output);
  try {
    const runtime = await openThread(sessionKey, client, request, options, output, appliedRouteEvidence);
    output.emit({ level: 'info', event: 'native.initialize.completed', diagnosticId: request.diagnosticId });
    return runtime;
  } catch (error) {
    await options.codexProcessManager.closeSession(sessionKey).catch(() => {});
    const ofSession = { stage: 'session_operation', vendorType: 'codex' } as const;
    if (shortErrorCode(error) === 'native_session_missing') {
      throw launchFailure('protocol', 'native_session_missing', ofSession);
    }
    if (isThreadOpenElsewhere(error)) {
      throw launchFailure('protocol', 'session_open_elsewhere', { ...ofSession, retryable: true });
    }
    const extra = { retryable: true, stage: 'native_initialization', vendorType: 'codex' } as const;
    throw launchFailure('protocol', 'native_initialization_failed', extra, error);
  }
}

async function startProcess(
  sessionKey: string,
  { credentialSnapshot, executablePath, workingDirectory }: NativeLaunchRequest,
  { codexProcessManager, codexHome }: NativeLaunchOptions,
  output: RuntimeOutput,
): Promise<CodexAppServerClient> {
  const { runtimeInstanceId } = output;
  const { credential, maximumContextWindowTokens } = credentialSnapshot.withRoute((route) => {
    if (route.credential.vendorType !== 'codex') throw new Error('provider_unavailable');
    return { credential: { ...route.credential }, ...route.capabilities };
  });
  credentialSnapshot.dispose();
  try {
    if (!executablePath) throw new Error('vendor_unavailable');
    return await codexProcessManager.startSession({
      sessionKey,
      runtimeInstanceId,
      executablePath,
      workingDirectory,
      codexHome,
      credential,
      maximumContextWindowTokens,
      clientOptions: {
        onProtocolTrace: output.isTraced ? protocolTrace(output, [credential.apiKey, credential.baseUrl]) : undefined,
      },
      onExit: (exit) => output.exited(exit),
    });
  } catch (error) {
    const extra = { retryable: true, stage: 'process_start', vendorType: 'codex' } as const;
    throw launchFailure('process', 'process_spawn_failed', extra, error);
  }
}

async function openThread(
  sessionKey: string,
  client: CodexAppServerClient,
  request: NativeLaunchRequest,
  options: NativeLaunchOptions,
  output: RuntimeOutput,
  appliedRouteEvidence: RouteEvidence,
): Promise<CodexRuntime> {
  const { diagnosticId, operation, workingDirectory, mcpServers = [] } = request;
  // Both listen from now on: Codex may tell of the thread before it answers.
  const trackMcpServers = watchCodexMcpStartup(client, mcpServers, options.clock);
  const early: CodexNotification[] = [];
  let hear = (notification: CodexNotification): void => void early.push(notification);
  client.onNotification((notification) => hear(notification));

  const answer = await startOrResume(client, request);
  const thread = objectIn(answer.thread);
  const threadId = request.nativeSessionId ?? textIn(thread.id) ?? textIn(answer.threadId) ?? textIn(answer.id);
  if (!threadId) throw new Error('native_session_missing');
  const session = output.nameSession(threadId);
  options.codexProcessManager.bindNativeSession(sessionKey, threadId);

  const runtime = new CodexRuntime({
    request,
    options,
    output,
    client,
    sessionKey,
    session,
    rolloutPath: textIn(thread.path),
    converter: new CodexEventConverter({
      ...options.resolvers,
      resolveInlineMedia: options.createInlineMediaResolver?.(session),
      threadId,
      workingDirectory,
    }),
    mcpStartup: trackMcpServers(threadId, (record) => output.emit({ diagnosticId, operation, ...record })),
    appliedRouteEvidence,
  });
  hear = (notification) => runtime.hear(notification);
  early.forEach(hear);
  return runtime;
}

async function startOrResume(client: CodexAppServerClient, request: NativeLaunchRequest): Promise<JsonObject> {
  const { nativeSessionId: threadId, workingDirectory: cwd, modelId: model, requestedReasoningEffort } = request;
  const { approvalPolicy, sandboxPolicy: sandbox } = codexApprovalPolicy(request.permissionMode);
  const common = { cwd, approvalPolicy, sandbox, config: toCodexMcpServerConfig(request.mcpServers ?? []) };
  if (request.operation === 'start') {
    return client.threadStart({
      ...common,
      threadSource: 'varlune',
      experimentalRawEvents: true,
      ephemeral: request.persistenceMode === 'ephemeral',
    });
  }
  if (!threadId) throw new Error('native_session_missing');
  client.setModelForNextTurn(model, requestedReasoningEffort);
  const resume = () => client.threadResume({ ...common, threadId, model, excludeTurns: true });
  return resume().catch(async (error: Error) => {
    if (error.message.startsWith('no rollout found')) throw new Error('native_session_missing');
    if (!/^session \S+ is archived/.test(error.message)) throw error;
    // Codex goes on with none that is put away, and the user has written in it.
    await client.unarchiveThread(threadId);
    return resume();
  });
}

/** Everything that passes, but neither the credential nor the headers and variables of MCP servers. */
const protocolTrace =
  (output: RuntimeOutput, secrets: readonly string[]) =>
  ({ direction, payload: native }: CodexProtocolTrace): void => {
    const payload = isText(native) ? redactCredentialText(native, secrets) : withoutServers(native);
    output.trace('native', payload, { direction });
    emitCodexProtocolDiagnostics(output.diagnostics, { direction, payload }, output.context);
  };

function withoutServers(message: unknown): unknown {
  const params = objectIn(objectIn(message).params);
  if (!isObject(params.config)) return message;
  const config = { mcp_servers: Object.keys(objectIn(params.config.mcp_servers)) };
  return { ...objectIn(message), params: { ...params, config } };
}
