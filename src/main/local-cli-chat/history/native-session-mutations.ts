import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RemoteAdmission } from '../contract/ports.ts';
import { buildClaudeHistoryTurns } from './claude/claude-history-turns.ts';
import type { ClaudeSdkMessageSource } from './claude/claude-sdk-message-source.ts';
import { findCodexAttachments } from './codex/codex-attachments.ts';
import type { CodexThreadReader } from './codex/codex-thread-reader.ts';
import type { SessionIndexEntry } from './session-entry.ts';

export interface NativeSessionMutationsOptions {
  claude: Pick<ClaudeSdkMessageSource, 'getSessionMessages' | 'renameSession' | 'forkSession' | 'deleteSession'>;
  codex: Pick<CodexThreadReader, 'setThreadName' | 'archiveThread' | 'unarchiveThread' | 'deleteThread'>;
  remoteCaller: RemoteAdmission;
}

/** The turn has no answer that a new session could begin after. */
export class ForkBoundaryMissingError extends Error {
  override readonly name = 'ForkBoundaryMissingError';
  readonly code = 'fork_boundary_missing';
}

/** Changes to sessions in the agents' own stores. A paired browser that loses its access can stop them until they begin. */
export class NativeSessionMutations {
  readonly #options: NativeSessionMutationsOptions;

  constructor(options: NativeSessionMutationsOptions) {
    this.#options = options;
  }

  async rename({ vendorType, nativeSessionId }: SessionRef, name: string): Promise<void> {
    const { claude, codex } = this.#options;
    this.#commit();
    if (vendorType === 'claude_code') await claude.renameSession(nativeSessionId, name);
    else await codex.setThreadName(nativeSessionId, name);
  }

  /** Answers what only the session itself held: the digests of pictures, the paths of other attached files. */
  async delete({ vendorType, nativeSessionId }: SessionRef, locator?: SessionIndexEntry['locator']): Promise<string[]> {
    const { claude, codex } = this.#options;
    this.#commit();
    if (vendorType === 'claude_code') return claude.deleteSession(nativeSessionId);
    const hasLog = locator?.kind === 'codex_sqlite';
    const attachments = hasLog ? await findCodexAttachments(locator.rolloutPath).catch(() => []) : [];
    await codex.deleteThread(nativeSessionId);
    return attachments;
  }

  async setCodexArchived({ nativeSessionId }: SessionRef, archived: boolean): Promise<void> {
    const { codex } = this.#options;
    this.#commit();
    await (archived ? codex.archiveThread(nativeSessionId) : codex.unarchiveThread(nativeSessionId));
  }

  /** A new session of Claude Code with everything up to the answer of this turn. */
  async fork(entry: SessionIndexEntry, turnId: string): Promise<SessionRef> {
    const { claude } = this.#options;
    const { nativeSessionId } = entry.session;
    const messages = await claude.getSessionMessages(nativeSessionId);
    const { forkBoundaries } = await buildClaudeHistoryTurns(entry, 'full', messages);
    const boundary = forkBoundaries.get(turnId);
    if (!boundary) throw new ForkBoundaryMissingError();
    this.#commit();
    const forkedId = await claude.forkSession(nativeSessionId, boundary);
    return { vendorType: 'claude_code', nativeSessionId: forkedId };
  }

  #commit(): void {
    this.#options.remoteCaller.check();
    this.#options.remoteCaller.commit();
  }
}
