import { errorResult, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionGroupPage, SessionPage } from '#shared-types/local-cli-chat/listings.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { codexHomeOf } from '../../varlune-paths.ts';
import type { RemoteBrowser } from '../contract/ports.ts';
import { ClaudeArchiveMetadataStore } from './claude/claude-archive-metadata.ts';
import { type ClaudeSessionIndexOptions, ClaudeSessionIndexReader } from './claude/claude-index.ts';
import { ClaudeSdkMessageSource } from './claude/claude-sdk-message-source.ts';
import { type CodexSessionIndexOptions, CodexSessionIndexReader } from './codex/codex-index.ts';
import { HistoryReader, type HistoryReaderOptions } from './history-reader.ts';
import {
  type GroupListRequest,
  SessionIndex,
  type SessionIndexOptions,
  type SessionListRequest,
} from './session-index.ts';
import { type HistoryTimingReport, startTiming } from './timing.ts';

export interface HistoryOperationsOptions
  extends
    Omit<HistoryReaderOptions, 'index' | 'claudeMessages'>,
    Pick<SessionIndexOptions, 'ownership' | 'isImplicitWorkingDirectory'>,
    Pick<CodexSessionIndexOptions, 'sqliteReader'> {
  homeDirectory: string;
  /** The value of CODEX_HOME. */
  codexHome?: string;
  /** Without it sessions of Claude Code cannot be archived. */
  userDataDirectory?: string;
  claudeMessages?: HistoryReaderOptions['claudeMessages'] & ClaudeSessionIndexOptions['sessions'];
  claudeSessions?: ClaudeSessionIndexOptions['sessions'];
  remoteCaller: { current(): Pick<RemoteBrowser, 'isCurrent'> | undefined };
}

/** A paired browser knows folders only by the keys of their groups. */
type SessionListInput = SessionListRequest & { groupKey?: string };

/** The index and the reader of stored sessions, and what the pages and paired browsers may ask of them. */
export function createDefaultHistoryOperations(options: HistoryOperationsOptions) {
  const { homeDirectory, userDataDirectory, ownership, isImplicitWorkingDirectory, sqliteReader, onTiming } = options;
  const { remoteCaller, resolveClaudeSkillDisplayName } = options;
  const claudeMessages = options.claudeMessages ?? new ClaudeSdkMessageSource();
  const sessions = options.claudeSessions ?? claudeMessages;
  const archiveMetadata = userDataDirectory ? new ClaudeArchiveMetadataStore({ userDataDirectory }) : undefined;
  const index = new SessionIndex({
    readers: [
      new ClaudeSessionIndexReader({ sessions, archiveMetadata, resolveClaudeSkillDisplayName }),
      new CodexSessionIndexReader({ codexHome: codexHomeOf(options.codexHome, homeDirectory), sqliteReader }),
    ],
    ownership,
    homeDirectory,
    isImplicitWorkingDirectory,
    onTiming,
  });
  const history = new HistoryReader({ ...options, index, claudeMessages });

  const vendorShown = (): VendorType | undefined => (remoteCaller.current() ? 'claude_code' : undefined);

  const timed = async <Page extends SessionGroupPage | SessionPage>(
    operation: HistoryTimingReport['operation'],
    scope: string,
    list: () => Promise<ResultEnvelope<Page>>,
  ): Promise<ResultEnvelope<Page>> => {
    const elapsed = startTiming();
    const result = await list();
    const outcome = result.ok
      ? { status: 'success' as const, entryCount: result.data.items.length }
      : { status: 'failed' as const, error: result.error.code };
    onTiming?.({ operation, durationMs: elapsed(), scope, ...outcome });
    return result;
  };

  /** The same request with the folder that its group key stands for. */
  const withFolder = async (
    { groupKey, ...request }: SessionListInput,
    accountId?: string,
  ): Promise<ResultEnvelope<SessionListRequest>> => {
    const browser = remoteCaller.current();
    const needsKey = browser !== undefined && request.scope === 'working_directory';
    if (needsKey ? !groupKey : groupKey !== undefined) return errorResult('invalid_working_directory');
    if (!needsKey || !groupKey) return { ok: true, data: request };
    if (request.reloadIndex) await index.reload();
    if (!browser.isCurrent()) return errorResult('authentication_required');
    const workingDirectory = await index.resolveActiveWorkingDirectoryGroup(groupKey, accountId, 'claude_code');
    if (!browser.isCurrent()) return errorResult('authentication_required');
    if (!workingDirectory) return errorResult('invalid_working_directory');
    return { ok: true, data: { ...request, workingDirectory, reloadIndex: false } };
  };

  return {
    index,
    history,
    archiveMetadata,
    operations: {
      listSessionGroups: (request: GroupListRequest, accountId?: string) =>
        timed('list_session_groups', request.scope, () => index.listSessionGroups(request, accountId, vendorShown())),
      async listSessions(input: SessionListInput, accountId?: string): Promise<ResultEnvelope<SessionPage>> {
        const request = await withFolder(input, accountId);
        if (!request.ok) return request;
        return timed('list_sessions', input.scope, () => index.listSessions(request.data, accountId, vendorShown()));
      },
      listMessages: history.listMessages.bind(history),
      listSubagentMessages: history.listSubagentMessages.bind(history),
    },
  };
}
