/** What the views read of the conversation on screen. */
import { computed, type Ref } from 'vue';
import type { WorkspaceSnapshot } from '#shared-types/local-cli-chat/codecs.ts';
import type { Conversations } from './conversations/conversations.ts';
import { sessionKeyOf } from './keys.ts';
import { runtimeOf } from './mirror.ts';
import { emptyHistoryState, type WithdrawnText } from './records.ts';
import type { SessionLists } from './session-lists.ts';
import { mergeSessionActivitySummaries } from './timeline/activity-merge.ts';
import type { createHistories } from './timeline/histories.ts';
import { createTimeline } from './timeline/timeline.ts';

export interface ActiveConversationPorts {
  readonly conversations: Conversations;
  readonly snapshot: Readonly<Ref<WorkspaceSnapshot | null>>;
  readonly histories: ReturnType<typeof createHistories>;
  readonly lists: SessionLists;
}

export type ActiveConversation = ReturnType<typeof createActiveConversation>;

export function createActiveConversation({ conversations, snapshot, histories, lists }: ActiveConversationPorts) {
  const { shown } = conversations;
  const activeSession = computed(() => shown.value.session.value);
  const activeSessionKey = computed(() => activeSession.value && sessionKeyOf(activeSession.value));
  const activeSessionSummary = computed(
    () => activeSessionKey.value && lists.entries.value.get(activeSessionKey.value),
  );
  const activeRuntime = computed(() => runtimeOf(snapshot.value, activeSession.value));
  const activeHistory = computed(() => activeSession.value && histories.of(activeSession.value));
  const activeHistoryState = computed(() => activeHistory.value?.state.value ?? emptyHistoryState);
  /** As the agent's store has it. */
  const stored = computed(() => activeSessionSummary.value ?? activeHistoryState.value.history);
  const activeMessages = computed(() => conversations.messagesOf(shown.value));
  const historyDirectory = computed(() => activeHistoryState.value.history?.workingDirectory);
  /** A chat without a project works in a folder that the host has made. The lists leave it out, the history names it. */
  const activeWorkingDirectory = computed(() => {
    const isOfProject = lists.projectCatalog.value.projects.some(({ rootPaths }) =>
      rootPaths.includes(historyDirectory.value ?? ''),
    );
    const summary = activeSessionSummary.value;
    const directory = summary ? summary.workingDirectory : isOfProject && historyDirectory.value;
    return directory || shown.value.workingDirectory.value;
  });

  return {
    activeConversationId: computed(() => shown.value.contextId),
    activeSession,
    activeSessionKey,
    activeSessionSummary,
    activeRuntime,
    activeHistory,
    activeHistoryState,
    newChatRequests: computed(() => shown.value.requests.value),
    activeDraft: computed(() => shown.value.draft.value),
    activeSessionTitle: computed(
      () => activeSession.value && (lists.titleOf(activeSession.value) ?? stored.value?.title),
    ),
    activePersistenceMode: computed(() => (activeRuntime.value ?? stored.value ?? shown.value).persistenceMode),
    activeConversationEnded: computed(() => {
      const isForgotten = activeSession.value !== undefined && lists.isForgotten(activeSession.value);
      return isForgotten || (stored.value?.temporaryState ?? 'active') !== 'active';
    }),
    activeWithdrawn: computed((): readonly WithdrawnText[] => shown.value.withdrawn),
    activeWorkingDirectory,
    agentWorkingDirectory: computed(() => historyDirectory.value || activeWorkingDirectory.value),

    ...createTimeline(activeRuntime, activeHistory, activeMessages),
    hasEarlierTimelineTurns: computed(() => {
      const { history, visibleTurnCount } = activeHistoryState.value;
      return history !== undefined && (history.turns.length > visibleTurnCount || history.earlierTurns !== undefined);
    }),
    /** An agent that sleeps cannot tell it, the list of projects can. */
    workingDirectoryMissing: computed(() => {
      const { canSend = true, reason } = activeRuntime.value?.sendability ?? {};
      const directory = activeSession.value && stored.value?.workingDirectory;
      const project = lists.projectCatalog.value.projects.find(({ rootPaths }) => rootPaths[0] === directory);
      return (!canSend && reason === 'working_directory_missing') || project?.directoryExists === false;
    }),
    activeSessionBusy: computed(() => {
      const { currentTurn, queue = [] } = activeRuntime.value ?? {};
      return currentTurn?.status === 'running' || queue.length > 0;
    }),
    activeActivitySummary: computed(() =>
      mergeSessionActivitySummaries(
        activeHistoryState.value.history?.activitySummary,
        activeRuntime.value?.activitySummary,
      ),
    ),
  };
}
