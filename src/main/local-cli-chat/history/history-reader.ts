import type { ActivityEntry } from '#shared-types/local-cli-chat/activity.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionHistory } from '#shared-types/local-cli-chat/listings.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { ClaudeSessionActivityProjector } from '../activity/claude-session-activity-projector.ts';
import { classifyClaudeEvent } from '../adapters/claude/claude-events.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { isObject } from '../../kit/json.ts';
import type { ItemResolvers } from '../adapters/unified/content-items.ts';
import type { ResolveInlineMedia, ResolveResource } from '../adapters/unified/local-resources.ts';
import type { MessageOwner } from '../contract/ports.ts';
import { buildClaudeHistoryTurns, type ClaudeHistoryOptions } from './claude/claude-history-turns.ts';
import type { LoadSkillDisplayName } from './claude/claude-index.ts';
import type { ClaudeSdkMessageSource } from './claude/claude-sdk-message-source.ts';
import { collectManagedSkillNames, type SkillNames } from './claude/claude-user-prompts.ts';
import { readCodexHistoryTurns } from './codex/codex-history-turns.ts';
import type { CodexThreadReader } from './codex/codex-thread-reader.ts';
import type { ConversationPart } from './conversation-part.ts';
import { NativeSessionHistoryPendingError } from './native-session-errors.ts';
import { createPace } from './pacing.ts';
import { publishableTurns } from './publishable-turn.ts';
import type { SessionIndexEntry } from './session-entry.ts';
import { timeOf } from './session-groups.ts';
import type { SessionIndex } from './session-index.ts';
import type { CreditExhaustion } from './session-ownership.ts';
import { type OnHistoryTiming, startTiming } from './timing.ts';

export interface HistoryReaderOptions {
  index: Pick<SessionIndex, 'findSession'>;
  claudeMessages: Pick<
    ClaudeSdkMessageSource,
    'getSessionMessages' | 'getSessionHistoryMessages' | 'getSubagentMessages' | 'resolveSubagentId'
  >;
  codexThreads: Pick<CodexThreadReader, 'readThread'> & Partial<Pick<CodexThreadReader, 'readTurns'>>;
  /** For requests that nobody owns. */
  resolveResource?: ResolveResource;
  createResourceResolver?: (session: SessionRef, owner: MessageOwner) => ResolveResource | undefined;
  createInlineMediaResolver?: (session: SessionRef, owner: MessageOwner) => ResolveInlineMedia | undefined;
  resolveMcpToolDisplayName?: ItemResolvers['resolveMcpToolDisplayName'];
  resolveClaudeSkillDisplayName?: LoadSkillDisplayName;
  onTiming?: OnHistoryTiming;
}

interface HistoryRequest {
  session: SessionRef;
  itemsView: 'summary' | 'full';
}

type ListRequest = HistoryRequest & Partial<ConversationPart>;

type Resolvers = Pick<ItemResolvers, 'resolveResource' | 'resolveInlineMedia' | 'resolveMcpToolDisplayName'>;
type TurnsView = Pick<SessionHistory, 'turns'> &
  Partial<Pick<SessionHistory, 'earlierTurns' | 'contextUsage' | 'activitySummary' | 'forkedFrom'>>;

/** Reads stored sessions back as they were shown. */
export class HistoryReader {
  readonly #options: HistoryReaderOptions;

  constructor(options: HistoryReaderOptions) {
    this.#options = options;
  }

  async listMessages(
    { session, itemsView, latestTurns, earlierTurns }: ListRequest,
    owner?: MessageOwner,
    accountId?: string,
  ): Promise<ResultEnvelope<SessionHistory>> {
    const { vendorType, nativeSessionId } = session;
    const elapsed = startTiming();
    const report = (outcome: { turnCount: number } | { error: string }): void =>
      this.#options.onTiming?.({
        operation: 'history_total',
        durationMs: elapsed(),
        status: 'error' in outcome ? 'failed' : 'success',
        vendorType,
        nativeSessionId,
        ...outcome,
      });
    const entry = await this.#find(session, accountId);
    if (!entry) {
      report({ error: 'native_session_missing' });
      return errorResult('native_session_missing', undefined, 'protocol', true);
    }
    try {
      const part = latestTurns === undefined ? undefined : { latestTurns, earlierTurns };
      const view = await this.#readTurns(entry, itemsView, this.#resolversFor(session, owner), part);
      const turns = await publishableTurns(withCreditsAtFailure(view.turns, entry.creditExhaustions));
      report({ turnCount: turns.length });
      return succeeded({ ...persistentHistory(entry), ...view, turns });
    } catch (failure) {
      const error = historyErrorCode(failure);
      report({ error });
      return errorResult(error, undefined, 'protocol', true);
    }
  }

  /** What a subagent of a Claude Code session has said and done. */
  async listSubagentMessages(
    { session, activityId, itemsView }: HistoryRequest & { activityId: string },
    owner?: MessageOwner,
    accountId?: string,
  ): Promise<ResultEnvelope<UnifiedTurn[]>> {
    const entry = await this.#find(session, accountId);
    if (!entry) return errorResult('native_session_missing');
    if (session.vendorType !== 'claude_code') return errorResult('unsupported_capability');
    const { claudeMessages } = this.#options;
    const { nativeSessionId } = session;
    try {
      const parentMessages = await claudeMessages.getSessionMessages(nativeSessionId);
      const skillNames = await this.#skillNamesIn(parentMessages);
      const activity = await this.#projectActivity(nativeSessionId, parentMessages, skillNames);
      const toolUseId = activity.getNativeToolUseId(activityId);
      const agentId =
        activity.getNativeAgentId(activityId) ??
        (toolUseId && (await claudeMessages.resolveSubagentId(nativeSessionId, toolUseId)));
      if (!agentId) return errorResult('native_session_missing');
      const messages = await claudeMessages.getSubagentMessages(nativeSessionId, agentId);
      if (messages.length === 0) return errorResult('native_session_missing', undefined, 'protocol', true);
      const options = { ...this.#resolversFor(session, owner), skillNames };
      const { turns } = await buildClaudeHistoryTurns(entry, itemsView, messages, options);
      const { status } = activity.getSummary().subagents.find((subagent) => subagent.activityId === activityId) ?? {};
      return succeeded(await publishableTurns(withStop(turns, status)));
    } catch {
      return errorResult('history_read_failed', undefined, 'protocol', true);
    }
  }

  async #readTurns(
    entry: SessionIndexEntry,
    itemsView: UnifiedTurn['itemsView'],
    resolvers: Resolvers,
    part: ConversationPart | undefined,
  ): Promise<TurnsView> {
    const { onTiming, codexThreads } = this.#options;
    const { vendorType, nativeSessionId } = entry.session;
    const isClaude = vendorType === 'claude_code';
    const elapsed = startTiming();
    const report = (outcome: { turnCount: number } | { error: string }): void =>
      onTiming?.({
        operation: 'history_source',
        durationMs: elapsed(),
        status: 'error' in outcome ? 'failed' : 'success',
        vendorType,
        source: isClaude ? 'claude_agent_sdk' : 'codex_app_server_thread_read',
        nativeSessionId,
        ...outcome,
      });
    try {
      const view = isClaude
        ? await this.#readClaude(entry, itemsView, resolvers, part)
        : await readCodexHistoryTurns(codexThreads, entry, itemsView, resolvers, part);
      report({ turnCount: view.turns.length });
      return view;
    } catch (failure) {
      report({ error: historyErrorCode(failure) });
      throw failure;
    }
  }

  async #readClaude(
    entry: SessionIndexEntry,
    itemsView: UnifiedTurn['itemsView'],
    resolvers: Resolvers,
    part: ConversationPart | undefined,
  ): Promise<TurnsView> {
    const { nativeSessionId } = entry.session;
    const { presentationMessages, earlierActivityMessages, activityMessages, ...known } =
      await this.#options.claudeMessages.getSessionHistoryMessages(nativeSessionId, part);
    const skillNames = await this.#skillNamesIn([...activityMessages, ...presentationMessages]);
    const activityProjector = this.#newProjector(nativeSessionId, skillNames);
    for (const message of earlierActivityMessages) activityProjector.replay(classifyClaudeEvent(message), message);
    const options: ClaudeHistoryOptions = { ...resolvers, skillNames, activityProjector };
    const { turns } = await buildClaudeHistoryTurns(entry, itemsView, presentationMessages, options);
    const activity = await this.#projectActivity(nativeSessionId, activityMessages, skillNames);
    const { forkedFrom, earlierTurns, contextUsage } = known;
    const isFork = forkedFrom !== undefined && forkedFrom !== nativeSessionId;
    return {
      turns,
      contextUsage,
      activitySummary: activity.getSummary(),
      ...(earlierTurns && { earlierTurns }),
      ...(isFork && { forkedFrom: { vendorType: 'claude_code', nativeSessionId: forkedFrom } }),
    };
  }

  #newProjector(nativeSessionId: string, skillNames: SkillNames): ClaudeSessionActivityProjector {
    return new ClaudeSessionActivityProjector({
      nativeSessionId,
      resolveClaudeSkillDisplayName: (id) => skillNames.get(id),
      resolveMcpToolDisplayName: this.#options.resolveMcpToolDisplayName,
    });
  }

  async #projectActivity(nativeSessionId: string, messages: readonly unknown[], skillNames: SkillNames) {
    const projector = this.#newProjector(nativeSessionId, skillNames);
    const pace = createPace();
    for (const message of messages.filter(isObject)) {
      projector.observe(classifyClaudeEvent(message), message);
      await pace();
    }
    projector.interruptUnresolvedActivities();
    return projector;
  }

  #skillNamesIn(messages: readonly unknown[]): Promise<Map<string, string>> {
    return collectManagedSkillNames(messages, this.#options.resolveClaudeSkillDisplayName);
  }

  /** The files that it has written are looked at in one go: a share that has gone must be known by then. */
  async #find({ vendorType, nativeSessionId }: SessionRef, accountId?: string): Promise<SessionIndexEntry | undefined> {
    const entry = await this.#options.index.findSession(vendorType, nativeSessionId, accountId);
    if (entry) await Promise.all([folderLooks.find(entry.workingDirectory), folderLooks.findShares()]);
    return entry;
  }

  #resolversFor(session: SessionRef, owner: MessageOwner | undefined): Resolvers {
    const { resolveResource, resolveMcpToolDisplayName, ...create } = this.#options;
    if (owner === undefined) return { resolveResource, resolveMcpToolDisplayName };
    return {
      resolveResource: create.createResourceResolver?.(session, owner) ?? resolveResource,
      resolveInlineMedia: create.createInlineMediaResolver?.(session, owner),
      resolveMcpToolDisplayName,
    };
  }
}

const persistentHistory = (entry: SessionIndexEntry): Omit<SessionHistory, 'turns'> => ({
  session: entry.session,
  persistenceMode: 'persistent',
  ...(entry.nativeProviderId && { nativeProviderId: entry.nativeProviderId }),
  title: entry.title,
  titleSource: entry.titleSource,
  workingDirectory: entry.workingDirectory,
  ...timeOf(entry.updatedAtMs),
});

/** When a turn failed for want of credits, what was left of them then. */
function withCreditsAtFailure(
  turns: readonly UnifiedTurn[],
  exhaustions: readonly CreditExhaustion[] = [],
): UnifiedTurn[] {
  const credits = new Map(exhaustions.map(({ turnId, availableCredits }) => [turnId, availableCredits]));
  return turns.map((turn) => {
    const { turnId, error } = turn;
    const availableCreditsAtFailure = credits.get(turnId);
    const isWantOfCredits = error?.code === 'credits_exhausted' || error?.code === 'rate_limit_exceeded';
    if (availableCreditsAtFailure === undefined || !isWantOfCredits) return turn;
    const code = 'credits_exhausted';
    return { ...turn, error: { ...error, code, message: code, retryable: false, availableCreditsAtFailure } };
  });
}

/** That a subagent was stopped, or ended with its agent, stands in the session that has started it. */
function withStop(turns: readonly UnifiedTurn[], status: ActivityEntry['status'] | undefined): readonly UnifiedTurn[] {
  const last = turns.at(-1);
  const hasAnswered = last?.items.at(-1)?.type === 'assistant_message';
  const wasStopped = status === 'cancelled' || (status === 'interrupted' && !hasAnswered);
  return last && wasStopped ? turns.with(-1, { ...last, status }) : turns;
}

const historyErrorCode = (failure: unknown): string =>
  failure instanceof NativeSessionHistoryPendingError ? 'native_history_pending' : 'history_read_failed';
