/** The sessions that the agents have stored: listed, read back and changed; and those that leave nothing behind. */
import { join } from 'node:path';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { Chat } from '../contract/chat.ts';
import { ClaudeSdkMessageSource } from './claude/claude-sdk-message-source.ts';
import { CodexThreadReader } from './codex/codex-thread-reader.ts';
import { createDefaultHistoryOperations, type HistoryOperationsOptions } from './default-operations.ts';
import { type SessionMutationOptions, SessionMutationService } from './native-session-mutation.ts';
import { NativeSessionMutations } from './native-session-mutations.ts';
import { SessionOwnershipStore } from './session-ownership.ts';
import { TemporarySessionRegistry } from './temporary-session-registry.ts';
import { timingDiagnostic } from './timing.ts';

export { type ActiveMutation, sessionMutationPort } from './native-session-mutation.ts';
export type { SessionIndexEntry } from './session-entry.ts';
export type { SessionIndex } from './session-index.ts';
export { recordSessionActivity, type SessionOwnershipStore } from './session-ownership.ts';
export { SingleFlightOperations, type TemporarySessionRegistry } from './temporary-session-registry.ts';

export type HistoryOptions = Pick<
  HistoryOperationsOptions,
  | 'isImplicitWorkingDirectory'
  | 'createResourceResolver'
  | 'createInlineMediaResolver'
  | 'resolveMcpToolDisplayName'
  | 'resolveClaudeSkillDisplayName'
>;

export type History = ReturnType<typeof startHistory>;

export function startHistory({ desktop, account, remoteCaller }: Chat, options: HistoryOptions) {
  const { provisioning, folders, exit, diagnostics } = desktop;
  const { home, userData, codexHome } = folders;
  const claudeSessions = new ClaudeSdkMessageSource({ listPath: join(userData, 'local-cli', 'claude-sessions.json') });
  const codexThreads = new CodexThreadReader({
    registry: provisioning.registry,
    codexHome,
    homeDirectory: home,
    inheritedEnv: process.env,
  });
  account.onEnd(() => codexThreads.close());
  exit.onExit(() => Promise.all([claudeSessions.close(), codexThreads.close()]));
  const temporarySessions = new TemporarySessionRegistry();
  account.onEnd(() => temporarySessions.clear());
  const ownership = new SessionOwnershipStore(userData);
  const stored = createDefaultHistoryOperations({
    ...options,
    homeDirectory: home,
    codexHome,
    userDataDirectory: userData,
    claudeMessages: claudeSessions,
    codexThreads,
    ownership,
    onTiming: (report) => diagnostics.emit(timingDiagnostic(report)),
    remoteCaller,
  });
  account.onEnd(() => stored.index.clearTemporarySessionProjections());
  return { ...stored, ownership, temporarySessions, claudeSessions, codexThreads };
}

export interface SessionMutationsOptions extends Pick<
  SessionMutationOptions,
  'runtime' | 'activeMutation' | 'manualTitleFence' | 'deletionRuntime'
> {
  /** The model that each session works with. */
  selections: {
    inheritSessionSelection(caller: RendererAuthorization, source: SessionRef, target: SessionRef): Promise<void>;
    forgetSessionSelection(caller: RendererAuthorization, session: SessionRef): Promise<void>;
  };
  resources: { forgetSession(session: SessionRef, attachments: readonly string[]): Promise<void> };
  /** The folders that were made for chats without a project. */
  draftDirectories: { clear(directory: string): Promise<void> };
}

/** For the changes to stored sessions, in which the running ones have a part. */
export function createSessionMutations(
  { account, remoteCaller, publishIndex }: Chat,
  { index, ownership, archiveMetadata, claudeSessions, codexThreads }: History,
  { selections, resources, draftDirectories, ...sessions }: SessionMutationsOptions,
): SessionMutationService {
  return new SessionMutationService({
    ...sessions,
    forkModelSelection: {
      async inherit(accountId, source, target) {
        const authorization = account.context();
        if (authorization?.accountId !== accountId) throw new Error('authentication_required');
        await selections.inheritSessionSelection(authorization, source, target);
      },
    },
    async forget(accountId, deleted, attachments) {
      const { session, workingDirectory } = deleted;
      const authorization = account.context();
      const clearFolder = async (): Promise<void> => {
        if (!(await index.isSharedFolder(deleted))) await draftDirectories.clear(workingDirectory);
      };
      await Promise.allSettled([
        ownership.forget(accountId, session),
        authorization?.accountId === accountId && selections.forgetSessionSelection(authorization, session),
        resources.forgetSession(session, attachments),
        clearFolder(),
      ]);
    },
    native: new NativeSessionMutations({ claude: claudeSessions, codex: codexThreads, remoteCaller }),
    index,
    remoteCaller,
    claudeArchive: archiveMetadata!,
    ownership,
    onIndexInvalidated: publishIndex,
  });
}
