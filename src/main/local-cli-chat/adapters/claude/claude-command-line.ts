import { dirname } from 'node:path';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import { withDirectLoopback, withSearchPath } from '../../../kit/environment.ts';
import { privateRuntimeExecutable } from '../../../varlune-paths.ts';
import type { ClaudeMcpServer } from './control-answers.ts';
import { claudePermissionMode } from '../permission-modes.ts';
import {
  type ClaudeExecutionSelection,
  type ClaudeLaunchRoute,
  claudeRouteModel,
  credentialVariables,
  DEFAULT_EFFORT,
} from './claude-launch-settings.ts';

export interface ClaudeArguments {
  nativeSessionId: string;
  /** Continues the stored session of that id. */
  resume: boolean;
  /** Claude Code keeps nothing of the session on disk. */
  ephemeral: boolean;
  permissionMode: PermissionMode;
  availableModels?: readonly string[];
  appendSystemPrompt?: string;
  appendSubagentSystemPrompt?: string;
  /** Start while Claude Code does. Everybody on this computer can read them. */
  mcpServers?: Record<string, ClaudeMcpServer>;
  /** Nothing runs that the working directory brings along. */
  ignoresFolderSettings?: boolean;
  /** The user has said for how long Claude Code keeps conversations. */
  hasChosenRetention?: boolean;
  /** For a session that only tells its commands and skills: no hooks, no MCP servers. */
  metadataDiscovery?: boolean;
}

/** By this Claude Code's records tell through which program something was said. */
export const ENTRYPOINT = 'sdk-ts';

const STREAM_ARGUMENTS = [
  '-p --input-format stream-json --output-format stream-json --verbose --include-partial-messages',
  '--replay-user-messages --autocompact auto --permission-prompt-tool stdio',
  '--allow-dangerously-skip-permissions',
].flatMap((line) => line.split(' '));

/** The user's own helper gives a key for somebody else; Claude Code would send it along with ours. */
const NO_OTHER_KEY = { apiKeyHelper: '' };
/** By itself every session deletes the conversations of all in which nothing has happened for thirty days. */
const KEEP_CONVERSATIONS = { cleanupPeriodDays: 36_500 };
/** Takes back whatever else the settings of a folder would run. */
const NO_PROGRAMS = { disableAllHooks: true, otelHeadersHelper: '', awsAuthRefresh: '' };

export function buildClaudeCliArguments(options: ClaudeArguments): string[] {
  const { appendSystemPrompt, appendSubagentSystemPrompt, availableModels, metadataDiscovery } = options;
  const { ignoresFolderSettings, mcpServers = metadataDiscovery ? {} : undefined } = options;
  assertFilled(appendSystemPrompt, 'Claude appended system prompt must be non-empty');
  assertFilled(appendSubagentSystemPrompt, 'Claude appended subagent system prompt must be non-empty');
  assertModels(availableModels);
  const settings = {
    ...(availableModels && { availableModels }),
    ...NO_OTHER_KEY,
    ...(!options.hasChosenRetention && KEEP_CONVERSATIONS),
    ...(metadataDiscovery && NO_PROGRAMS),
  };
  return [
    ...STREAM_ARGUMENTS,
    ...option('--setting-sources', ignoresFolderSettings ? 'user' : 'user,project,local'),
    ...(ignoresFolderSettings ? ['--strict-mcp-config'] : []),
    ...option('--append-system-prompt', appendSystemPrompt),
    ...option('--append-subagent-system-prompt', appendSubagentSystemPrompt),
    ...option('--settings', JSON.stringify(settings)),
    ...option('--mcp-config', mcpServers && JSON.stringify({ mcpServers })),
    ...(metadataDiscovery ? ['--strict-mcp-config'] : []),
    ...(options.ephemeral ? ['--no-session-persistence'] : []),
    ...option(options.resume ? '--resume' : '--session-id', options.nativeSessionId),
    ...option('--permission-mode', claudePermissionMode(options.permissionMode)),
  ];
}

const option = (name: string, value: string | undefined): string[] => (value === undefined ? [] : [name, value]);

function assertFilled(prompt: string | undefined, message: string): void {
  if (prompt?.trim() === '') throw new Error(message);
}

function assertModels(models: readonly string[] | undefined): void {
  if (!models) return;
  const areCanonical = models.every((id) => id !== '' && id === id.trim()) && new Set(models).size === models.length;
  if (models.length === 0 || !areCanonical) {
    throw new Error('Claude available models must be unique non-empty canonical model IDs');
  }
}

export interface ClaudeEnvironment extends Partial<ClaudeLaunchRoute> {
  cliPath: string;
  initialExecutionSelection?: ClaudeExecutionSelection;
  managedConfiguration?: { environment: Record<string, string> };
  baseEnvironment?: NodeJS.ProcessEnv;
}

/** The environment of a session. Only a session without a credential of ours runs on what the user has configured. */
export function claudeSessionEnvironment(options: ClaudeEnvironment, invocationFile: string): NodeJS.ProcessEnv {
  const { credentialSnapshot, baseEnvironment = process.env, managedConfiguration, cliPath } = options;
  const env = {
    ...(credentialSnapshot ? withCredential(baseEnvironment, { ...options, credentialSnapshot }) : baseEnvironment),
    ...managedConfiguration?.environment,
    ...runtimeVariables(options.initialExecutionSelection),
    CLAUDE_CONFIG_DIR: undefined,
  };
  return buildVendorProcessEnvironment(env, cliPath, invocationFile);
}

/**
 * The program, its neighbours and the private script runtime come first on the search path of either agent. The model
 * bridge and the connectors are reached on this computer, and no company's proxy is to see their keys.
 */
export const buildVendorProcessEnvironment = (
  env: NodeJS.ProcessEnv,
  executablePath: string,
  invocationFile: string,
): NodeJS.ProcessEnv =>
  withSearchPath(
    withDirectLoopback(env),
    [invocationFile, executablePath, privateRuntimeExecutable()].map((path) => dirname(path)),
  );

const VENDOR_VARIABLE = /^(?:ANTHROPIC_|CLAUDE_|USE_LOCAL_OAUTH$|USE_STAGING_OAUTH$)/i;
/** Tells where the shell is that Claude Code needs on Windows. */
const KEPT_VARIABLE = 'CLAUDE_CODE_GIT_BASH_PATH';

function withCredential(base: NodeJS.ProcessEnv, route: ClaudeLaunchRoute): NodeJS.ProcessEnv {
  return route.credentialSnapshot.withRoute(({ credential, modelId, capabilities }) => {
    if (credential.vendorType !== 'claude_code') throw new Error('Claude session requires Claude credentials');
    const inherited = Object.entries(base).filter(([name]) => name === KEPT_VARIABLE || !VENDOR_VARIABLE.test(name));
    return {
      ...Object.fromEntries(inherited),
      ...credentialVariables(credential, route),
      ANTHROPIC_MODEL: claudeRouteModel(modelId, capabilities),
    };
  });
}

function runtimeVariables(selection: ClaudeExecutionSelection | undefined): NodeJS.ProcessEnv {
  return {
    CLAUDE_CODE_EFFORT_LEVEL: selection?.requestedReasoningEffort ?? DEFAULT_EFFORT,
    CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
    CLAUDE_CODE_ENTRYPOINT: ENTRYPOINT,
    ...(selection && {
      CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(selection.maximumContextWindowTokens),
      CLAUDE_CODE_MAX_OUTPUT_TOKENS: selection.maximumOutputTokens?.toString(),
    }),
    LANG: 'en_US.UTF-8',
  };
}

/** What must not be read in anything that the agent prints. */
export function secretsOf({ credentialSnapshot, bridgeBinding }: Partial<ClaudeLaunchRoute>): string[] {
  const texts = credentialSnapshot?.withCredential((credential) => [
    credential.apiKey,
    credential.baseUrl,
    credential.vendorType === 'claude_code' ? credential.bridgeRoute?.upstreamEndpoint : undefined,
    bridgeBinding?.baseUrl,
    bridgeBinding?.secret,
  ]);
  return (texts ?? []).filter((text) => text !== undefined);
}
