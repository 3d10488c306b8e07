/*
 * Gathers what the side panes show of the active session and carries out what the user does there.
 * The summary is derived from the chat store alone; the detail adds to it and has watchers that
 * make the store load capabilities and subagent messages, whose results come back through the same
 * computed value. The actions check their preconditions first and return quietly if one is not
 * met.
 */
import { computed, watch } from 'vue';
import type { PluginAction } from '#pages/components/agent/session-detail/capability-presentation.ts';
import type { LoadStatus } from '#pages/components/agent/session-detail/summary-rows.ts';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import {
  type PluginReference,
  reportFailure,
  type RightPane,
  useLocalCliChatStore,
} from '#pages/local-cli-chat/index.ts';
import { translate } from '#pages/messages/locale.ts';

/** What is known of the session on screen beside its conversation. */
export function useSessionSummary() {
  const chat = useLocalCliChatStore();
  const status = (): LoadStatus => {
    if (chat.activeActivitySummary) return 'ready';
    // An idle history counts as loading too; with any other status a missing summary is shown as
    // unavailable.
    return ['idle', 'loading'].includes(chat.activeHistoryState.status) ? 'loading' : 'unavailable';
  };

  return computed(() => ({
    summary: chat.activeActivitySummary,
    summaryStatus: status(),
    capabilities: chat.activeCapabilityState.value,
    capabilitySectionStatuses: Object.fromEntries(
      Object.entries(chat.activeCapabilitySectionStates).map(([section, { status }]) => [section, status]),
    ),
  }));
}

/** What a pane shows of it. */
export function useSessionDetail(pane: () => RightPane, selectedActivityId: () => string | undefined) {
  const chat = useLocalCliChatStore();
  const summary = useSessionSummary();
  function readCapabilities(force: boolean): void {
    const section = pane();
    // Other panes have no capability section to read.
    if (section !== 'skills' && section !== 'mcp' && section !== 'plugins') return;
    void chat.getSessionCapabilitySection(chat.activeSession!, section, force);
  }
  watch([() => chat.activeSessionKey, pane], () => readCapabilities(false), { immediate: true });
  // A server that was switched during a turn waits for its end.
  const runningTurnId = computed(() => {
    // Without a runtime or a turn both fields are undefined, and so is the result.
    const { turnId, status } = chat.activeRuntime?.currentTurn ?? {};
    return status === 'running' ? turnId : undefined;
  });
  // Runs when a turn starts as well as when it ends, since the id changes both times. The read is
  // forced, unlike the one on opening the pane.
  watch(runningTurnId, () => pane() === 'mcp' && readCapabilities(true));
  const subagent = computed(() =>
    chat.activeActivitySummary?.subagents.find(({ activityId }) => activityId === selectedActivityId()),
  );
  // Watches the id and the status, not the object: a new summary with the same values causes no
  // read, while a subagent that finishes has its messages read once more.
  watch(
    [() => chat.activeSessionKey, () => subagent.value?.activityId, () => subagent.value?.status],
    () => subagent.value && void chat.listSubagentMessages(chat.activeSession!, subagent.value.activityId),
    { immediate: true },
  );

  return computed(() => {
    // Read the result only while a session is active: it is passed on unchecked.
    const session = chat.activeSession!;
    // While the subagent runs, its messages may still come. With the state 'unavailable' a running
    // one therefore shows as loading, and only a finished one as unavailable.
    const isRunning = subagent.value?.status === 'running';
    const { status, value } = subagent.value
      ? chat.getSubagentMessageState(session, subagent.value.activityId)
      : { status: 'idle', value: undefined };
    return {
      ...summary.value,
      capabilityUnavailable: chat.activeCapabilityState.status === 'unavailable',
      pluginDetailStates: chat.getSessionPluginDetailStates(session),
      selectedActivityId: selectedActivityId(),
      childTurns: value,
      childLoading: status === 'loading' || (isRunning && status !== 'ready'),
      childUnavailable: status === 'unavailable' && !isRunning,
      stoppingIds: new Set(chat.stoppingActivityIds),
      togglingMcpKeys: new Set(chat.activeTogglingMcpKeys),
      pluginOperationPending: chat.pluginOperationPending,
    };
  });
}

/** What the user can do with it. */
export function useSessionDetailActions() {
  const chat = useLocalCliChatStore();

  async function stop({ activityId, stoppable }: { activityId: string; stoppable?: boolean }): Promise<void> {
    const { activeSession: session, activeRuntime: runtime } = chat;
    // A missing stoppable counts as no; the same holds for toggleable below.
    if (session && runtime && stoppable) {
      reportFailure(await chat.stopSessionActivity(session, runtime.runtimeInstanceId, activityId));
    }
  }

  async function toggleMcp(server: { capabilityKey: string; toggleable?: boolean }, enabled: boolean): Promise<void> {
    if (!chat.activeSession || !server.toggleable) return;
    const answer = await chat.setSessionMcpEnabled(chat.activeSession, server, enabled);
    if (!answer.ok) uiToast.error(translate('localCliChat.sessionSummary.mcpToggleFailed'));
  }

  async function managePlugin(plugin: PluginReference & { displayName: string }, action: PluginAction): Promise<void> {
    // Held across the dialog, so that the action reaches the session it was asked for even if
    // another one is opened meanwhile.
    const session = chat.activeSession;
    // A plugin without a scope or with the scope 'managed' is left alone, and nothing begins while
    // another plugin operation is pending.
    if (!session || !plugin.scope || plugin.scope === 'managed' || chat.pluginOperationPending) return;
    if (action === 'uninstall' && !(await mayUninstall(plugin.displayName, plugin.scope))) return;
    const answer = await chat.manageSessionPlugin(session, plugin, action);
    if (!answer.ok) uiToast.error(translate('localCliChat.sessionSummary.pluginOperationFailed'));
    // What its details tell was of the former version.
    else if (action === 'update') void chat.getSessionPluginDetails(session, plugin);
  }

  const showPlugin = (plugin: PluginReference): void =>
    void (chat.activeSession && chat.getSessionPluginDetails(chat.activeSession, plugin));

  return { stop, toggleMcp, managePlugin, showPlugin };
}

/**
 * Resolves to whether the user agreed; the scope is shown by its translated name, looked up by the
 * scope's value.
 */
const mayUninstall = (name: string, scope: string): Promise<boolean> =>
  uiConfirm({
    title: translate('localCliChat.sessionSummary.pluginUninstallTitle'),
    message: translate('localCliChat.sessionSummary.pluginUninstallConfirm', {
      name,
      scope: translate(`localCliChat.sessionSummary.pluginScope.${scope}`),
    }),
    confirmText: translate('localCliChat.sessionSummary.pluginAction.uninstall'),
    confirmTone: 'danger',
  });
