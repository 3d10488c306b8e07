/** What a launch is given, by session execution for one process and by the composition for all. */
import type { Clock } from '#app-shared/base/clock.ts';
import { type ErrorCategory, LocalCliOperationError, type UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ClaudePlugins } from '../adapters/claude/claude-plugins.ts';
import type { RunningTemporarySessions } from '../adapters/claude/claude-session-leftovers.ts';
import { ClaudeExit } from '../adapters/claude/claude-connection.ts';
import { CodexExit, CodexJsonRpcError, type CodexProcessManager } from '../adapters/codex/index.ts';
import type { ItemResolvers } from '../adapters/unified/content-items.ts';
import { errorDetails } from '../adapters/unified/errors.ts';
import type { CredentialSnapshot } from '../credential-resolution/index.ts';
import { type LocalCliDiagnostics, shortErrorCode } from '../diagnostics/index.ts';
import type { RuntimeCallbacks, RuntimeLaunchRequest, RuntimeMcpServer } from '../contract/native-runtime.ts';
import type { ClaudeSessionStore, LocalModelBridge } from './claude-ports.ts';

export interface NativeLaunchRequest extends RuntimeLaunchRequest, RuntimeCallbacks {
  /** Belongs to the launch from now on. */
  credentialSnapshot: CredentialSnapshot;
  /** Nobody at this computer may be there to answer a question. */
  isForBrowser?: boolean;
}

export interface NativeLaunchOptions {
  /** Where the host looks up the files, pictures and tools that the agents mention. */
  resolvers?: Omit<ItemResolvers, 'resolveClaudeSkillDisplayName' | 'resolveInlineMedia'>;
  createInlineMediaResolver?: (session: SessionRef) => ItemResolvers['resolveInlineMedia'];
  diagnostics?: LocalCliDiagnostics;
  clock?: Clock;

  // ---- Codex ----
  codexHome: string;
  codexProcessManager: CodexProcessManager;

  // ---- Claude Code ----
  claudeSessions: ClaudeSessionStore;
  claudePlugins: ClaudePlugins;
  temporarySessions: Pick<RunningTemporarySessions, 'note' | 'clear'>;
  /** Whether the hooks, helpers and servers that a folder brings along may run. */
  isTrustedFolder: (request: Pick<NativeLaunchRequest, 'workingDirectory' | 'isForBrowser'>) => Promise<boolean>;
  loadClaudeSkillDisplayNames: () => Promise<ItemResolvers['resolveClaudeSkillDisplayName']>;
  resolveMcpServerDisplayName?: (serverName: string) => string | undefined;
  claudeSystemPromptAppend?: string;
  claudeSubagentSystemPromptAppend?: string;
  /** What every session gets in addition to the user's own servers. */
  claudeBuiltInMcpServers?: readonly RuntimeMcpServer[];
  /** Without it only providers that speak Claude Code's own protocol can be reached. */
  localModelBridge?: LocalModelBridge;
}

/**
 * A failure of a launch as the user hears of it. The cause is told by its short code, and by what the agent itself has
 * said: only that names the fault in settings of the user's own.
 */
export function launchFailure(
  category: ErrorCategory,
  code: string,
  extra: Partial<UnifiedError>,
  cause?: unknown,
): LocalCliOperationError {
  const internalReason = shortErrorCode(cause);
  const details = errorDetails(wordsOfAgent(cause));
  return new LocalCliOperationError(category, code, {
    ...extra,
    ...(details && { details }),
    ...(internalReason && { context: { internalReason, normalizationSource: 'local' } }),
  });
}

function wordsOfAgent(cause: unknown): string | undefined {
  if (cause instanceof CodexJsonRpcError) return cause.message;
  return cause instanceof ClaudeExit || cause instanceof CodexExit ? cause.lastWords : undefined;
}
