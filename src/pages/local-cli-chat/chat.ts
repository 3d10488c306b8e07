/** The local chat of one account. The next account gets another one: a late answer reaches only what nobody reads. */
import { computed, effectScope, watch } from 'vue';
import {
  errorResult,
  isAtWork,
  type RuntimeSnapshot,
  type SessionRef,
  type UnifiedEvent,
  type VoidResult,
  type WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import { createActiveConversation } from './active-conversation.ts';
import { createActiveModel } from './active-model.ts';
import { createBridgeCalls, type BridgeCalls, type ChatPorts } from './bridge-calls.ts';
import { createComposer } from './conversations/composer.ts';
import type { Conversation } from './conversations/conversation.ts';
import { createConversations } from './conversations/conversations.ts';
import { keepConversations } from './conversations/kept-conversations.ts';
import { createExecutionSelections } from './execution-selections.ts';
import { sameSession, sessionKeyOf } from './keys.ts';
import { createLifecycle } from './lifecycle.ts';
import { createMessageOutcomes } from './message-outcomes.ts';
import { createMirror, runtimeOf, type RuntimeChange } from './mirror.ts';
import { createOperations } from './operations.ts';
import { createPaneLayouts } from './pane-layouts.ts';
import { createPendingChats } from './pending-chats.ts';
import { createPermissionModes } from './permission-modes.ts';
import { isEqual } from './plain-values.ts';
import { createSessionDetails } from './session-details.ts';
import { createSessionLists } from './session-lists.ts';
import type { LocalCliChat, Refs } from './surface.ts';
import { createHistories } from './timeline/histories.ts';
import { userMessagesOf, userTextOf } from './timeline/turn-content.ts';
import { createUnreadSessions } from './unread-sessions.ts';

const FIRST_END_PAUSE_MS = 500;
const LONGEST_END_PAUSE_MS = 60_000;

export function createAccountChat(ports: ChatPorts) {
  const scope = effectScope(true);
  const calls = createBridgeCalls(ports);
  const { surface, conversations } = scope.run(() => createSurface(ports, calls))!;

  /** What is under way comes to nothing. */
  function end(): void {
    surface.disposePage();
    calls.end();
    scope.stop();
  }

  return { surface, conversations, end };
}

function createSurface(ports: ChatPorts, calls: BridgeCalls) {
  const lists = createSessionLists(calls);
  const unread = createUnreadSessions();
  const permissions = createPermissionModes(calls);
  const layouts = createPaneLayouts();

  const mirror = createMirror({
    runtimeReplaced,
    fellBehind: () => life.catchUp(),
    textArrived: () => frames.request(),
  });
  const frames = ports.createFrames(mirror.catchUp);
  const runtimeNow = (session: SessionRef | undefined): RuntimeSnapshot | undefined =>
    runtimeOf(mirror.snapshot.value, session);

  const selections = createExecutionSelections(calls, ports.catalog, (session) => runtimeNow(session)?.selection);
  const details = createSessionDetails(calls, runtimeNow);
  const histories = createHistories({
    calls,
    isOnScreen,
    loaded(history) {
      lists.applySessionTitle(history.session, history);
      void selections.loadExecutionSelection(history.session);
      outcomes.dropStored(history);
    },
  });
  const conversations = createConversations({
    calls,
    now: () => ports.clock.now(),
    revision: () => mirror.snapshot.value?.revision ?? -1,
    answered: (message) => void outcomes.lookFor(message),
    permissionMode: permissions.current,
    located(session, draft) {
      histories.of(session).expectFirst();
      if (draft) selections.begin(session, draft);
      endUnreachable();
    },
  });
  const { shown } = conversations;
  const outcomes = createMessageOutcomes({
    calls,
    clock: ports.clock,
    conversations,
    histories,
    snapshot: mirror.snapshot,
    readSnapshot: () => life.readSnapshot(),
  });
  const { resumeLeft } = keepConversations({
    kept: ports.kept,
    conversations,
    snapshot: mirror.snapshot,
    isTemporary: (session) =>
      (runtimeNow(session) ?? lists.entries.value.get(sessionKeyOf(session)))?.persistenceMode === 'ephemeral',
    lookForLeft: (left, places) => outcomes.lookForLeft(left.map(conversations.resume), places),
  });
  const activeSession = computed(() => shown.value.session.value);
  const composer = createComposer({
    calls,
    shown,
    capabilitiesOf: (vendorType) => mirror.snapshot.value?.capabilities[vendorType],
    hasModel(session) {
      const { status, selection } = selections.stateOf(session);
      return selection !== undefined || status !== 'unavailable';
    },
  });
  const operations = createOperations({
    calls,
    lists,
    unread,
    leave(session) {
      // The host is going to refuse it: its turn has to be stopped first, right there.
      if (!active.activeSessionBusy.value) conversations.leave(session);
    },
    forget,
    forgetDraft: conversations.giveUp,
    stopSending: conversations.stop,
    prepareToOpen() {
      const before = shown.value;
      return async (session) =>
        shown.value === before ? open(conversations.ofSession(session)) : errorResult('session_selection_superseded');
    },
  });
  const life = createLifecycle({
    ...ports,
    calls,
    hear,
    hearUnread: unread.adopt,
    paused(anew) {
      mirror.pause();
      if (anew) for (const owner of [mirror, unread]) owner.expectNewCount();
    },
    isBehind: mirror.isBehind,
    hasSnapshot: () => mirror.snapshot.value !== null,
    expectSnapshot() {
      const follow = conversations.listen();
      return (snapshot, isCurrent) => adopt(snapshot, isCurrent, follow);
    },
    signedInAnew() {
      histories.outdate();
      outcomes.takeBackQueued();
      conversations.renewResources();
      // The host has forgotten what is open; the user has not left it.
      if (activeSession.value) void conversations.show(shown.value);
      layouts.closePanes();
    },
    loadSidebar: lists.loadSidebarCollections,
    loadPreferences: permissions.load,
    ready: () =>
      Promise.all([selections.loadExecutionSelectionOptions(), operations.loadReminderPreferences(), lookAtShown()]),
    async retryFailed() {
      // He may have gone on in a terminal.
      histories.outdate();
      outcomes.lookForDoubtful();
      if (lists.hasFailed()) void lists.reload();
      void permissions.load();
      if (selections.executionSelectionOptions.value.status === 'error') {
        void selections.loadExecutionSelectionOptions();
      }
      const session = activeSession.value;
      if (session && selections.stateOf(session).status === 'error') void selections.loadExecutionSelection(session);
      await lookAtShown();
    },
  });

  // ---- News of the host ----

  /** What an event tells besides the snapshot counts on arrival, even when a snapshot is already past it. */
  function hear(event: UnifiedEvent): void {
    switch (event.type) {
      case 'session_index.invalidated':
        void reloadIndexViews();
        break;
      case 'title.changed':
        lists.applySessionTitle(event.session, event);
        break;
      case 'input.accepted':
        lists.bumpSessionUpdatedAt(event.session, new Date().toISOString());
        conversations.see(event.operationId, event.session, false);
        histories.of(event.session).forgetUnsent(event.operationId);
        break;
      case 'input.settled':
        resumeLeft(event.operationId);
        outcomes.noteSettled(event);
        break;
      case 'turn.completed':
        if (event.status === 'completed') lists.bumpSessionUpdatedAt(event.session, new Date().toISOString());
        break;
      case 'permission.changed':
      case 'permission_preferences.changed':
        void permissions.load();
        break;
      case 'composer_commands.changed':
        composer.outdateCommands(event.session || event.draftId ? conversations.find(event) : [...conversations.all()]);
        break;
    }
    mirror.receive(event);
  }

  function adopt(
    snapshot: WorkspaceSnapshot,
    isCurrent: boolean,
    follow: ReturnType<typeof conversations.listen>,
  ): void {
    const hasMissed = mirror.install(snapshot, isCurrent);
    unread.adopt(snapshot.unread);
    const before = activeSession.value;
    follow(snapshot.activeSession, snapshot.revision);
    // Somebody else may have deleted it.
    if (before && !activeSession.value) void outcomes.leaveEnded(before);
    if (!hasMissed) return;
    histories.outdate();
    outcomes.lookForMissed();
    void lookAtShown();
  }

  /** A turn that gives way stays until the history has it, whether or not its end was seen. */
  function runtimeReplaced({ session, previous, next, missed }: RuntimeChange): void {
    if (lists.isForgotten(session)) return;
    const [before, after] = [previous?.currentTurn, next?.currentTurn];
    const isOther = before?.turnId !== after?.turnId;
    // A new chat's agent stores nothing before its first words, also when the page is loaded anew meanwhile.
    if (next && !previous) histories.of(session).expectFirst();
    const wasRunning = before?.status === 'running';
    const hasEnded = after !== undefined && after.status !== 'running' && (isOther || wasRunning);
    if (before && isOther) histories.of(session).keep(before, after?.turnId);
    if (next?.selection) selections.followRuntime(session, next.selection);
    if (previous) outcomes.findIn(previous, { isPast: true });
    const isFirstHeard = isOther || (before !== undefined && userMessagesOf(before).length === 0);
    // Its agent may be dead already.
    if (next && isFirstHeard && !missed && after?.status !== 'completed') outcomes.learnTurn(next);
    if (next) outcomes.findIn(next);
    if (previous && next && !isOther && (!missed || after?.status === 'running'))
      outcomes.dropCancelled(previous, next);
    if (hasEnded || (isOther && (missed || wasRunning))) histories.of(session).outdate();
    else return;
    if (hasEnded && next) followTypedChoice(next);
    if (isOnScreen(session)) void lookAtShown({ force: true });
    // An agent that has answered may not have been able to store the question.
    else if (conversations.ofSession(session).unstored.size > 0) void histories.open(session);
    if (wasRunning) void reloadIndexViews();
  }

  /** The agent obeys "/model …" and "/effort …" by itself: what is chosen here has to follow. */
  function followTypedChoice({ session, currentTurn, selection }: RuntimeSnapshot): void {
    const text = currentTurn ? userMessagesOf(currentTurn).map(userTextOf).join('') : '';
    const [, command, value = ''] = /^\/(model|effort)\s+(\S+)\s*$/.exec(text) ?? [];
    if (!command || !selection) return;
    const { supplierId, modelId, requestedReasoningEffort } = selection;
    if (value === (command === 'model' ? modelId : requestedReasoningEffort)) return;
    const supplier = selections.modelCatalogSuppliers.value.find((other) => other.supplierId === supplierId);
    const modelOf = (id: string) => supplier?.models.find((other) => other.modelId === id);
    if (command === 'model' && modelOf(value)) {
      void selections.changeExecutionSelection(session, { supplierId, modelId: value });
    } else if (command === 'effort' && modelOf(modelId)?.reasoningEfforts.includes(value)) {
      void selections.changeExecutionSelection(session, { supplierId, modelId, requestedReasoningEffort: value });
    } else if (command === 'effort' && value === 'auto') {
      // The usual one of the model.
      void selections.changeExecutionSelection(session, { supplierId, modelId });
    }
  }

  async function reloadIndexViews(): Promise<void> {
    await lists.reload();
    const session = activeSession.value;
    if (!session) return;
    details.readRefusedSections(session);
    if (histories.of(session).isAwaited()) await histories.open(session);
  }

  // ---- What is on screen ----

  function isOnScreen(session: SessionRef): boolean {
    return sameSession(session, activeSession.value);
  }

  async function lookAtShown({ force = false } = {}): Promise<void> {
    const session = activeSession.value;
    if (!session) return;
    const isClaude = session.vendorType === 'claude_code';
    const firstWords = answered(session);
    if (isClaude) void firstWords.then(() => refreshContextUsageIfStale(session));
    await histories.open(session);
    // Starting git holds up the host: the conversation comes first.
    void firstWords.then(() => {
      if (isClaude && isOnScreen(session)) void details.getSessionGitSummary(session, force);
    });
  }

  /** An agent that is asked about itself before its first words says them later. */
  async function answered(session: SessionRef): Promise<void> {
    const isAnswered = (): boolean => {
      const { currentTurn } = runtimeNow(session) ?? {};
      if (currentTurn?.status === 'running') return currentTurn.items.some(({ type }) => type !== 'user_message');
      const messages = conversations.messagesOf(conversations.ofSession(session));
      return messages.every(({ outcome, submission }) => outcome !== 'arrived' || submission.queueItemId);
    };
    if (isAnswered()) return;
    await new Promise((resolve) => watch(isAnswered, resolve, { flush: 'sync', once: true }));
  }

  function refreshContextUsageIfStale(session: SessionRef): void {
    const { processState, contextUsage } = runtimeNow(session) ?? {};
    const isWanted = contextUsage?.refresh.state !== 'loading' && contextUsage?.report.freshness !== 'ready';
    if (processState === 'running' && isWanted) void operations.refreshContextUsage({ session, detail: 'summary' });
  }

  watch(
    activeSession,
    (session, former) => {
      if (sameSession(session, former)) return;
      composer.resetComposerCommandDiscovery();
      void lookAtShown();
    },
    { flush: 'sync' },
  );

  const open = (conversation: Conversation): Promise<VoidResult> => leaving(conversations.show(conversation));

  /** Nothing on the page leads back to an incognito chat. */
  async function leaving(shown: Promise<VoidResult>): Promise<VoidResult> {
    const reply = await shown;
    if (reply.ok) endUnreachable();
    return reply;
  }

  function endUnreachable(): void {
    for (const session of conversations.leaveTemporary()) void endTemporary(session);
  }

  /** Right after its first message the host does not know the session yet. */
  async function endTemporary(session: SessionRef, pause = FIRST_END_PAUSE_MS): Promise<void> {
    const { ok } = await operations.endTemporarySession(session);
    if (!ok && pause <= LONGEST_END_PAUSE_MS) ports.clock.after(pause, () => void endTemporary(session, pause * 2));
  }

  function forget(session: SessionRef): void {
    lists.forgetSession(session);
    unread.markRead(session);
    for (const owner of [histories, selections, details, layouts, conversations]) owner.forget(session);
  }

  const active = createActiveConversation({ conversations, snapshot: mirror.snapshot, histories, lists });
  const activeDetails = details.activeDetails(() => activeSession.value);

  const surface: Refs<LocalCliChat> = {
    ...life,
    snapshot: mirror.snapshot,
    latestRevision: computed(() => mirror.snapshot.value?.revision ?? 0),
    runningTitles: computed<readonly string[]>((before) => {
      const titles = (mirror.snapshot.value?.runtimes ?? [])
        .filter(isAtWork)
        .map(
          ({ session, currentTurn }) =>
            lists.titleOf(session) ??
            lists.entries.value.get(sessionKeyOf(session))?.title ??
            (currentTurn ? userMessagesOf(currentTurn) : []).map(userTextOf).join(' '),
        );
      return isEqual(titles, before) ? before! : titles;
    }),
    ...unread,
    deltaProjectionMetrics: mirror.deltaProjectionMetrics,
    resetDeltaProjectionMetrics: mirror.resetDeltaProjectionMetrics,
    async reconcileSnapshot() {
      await life.readSnapshot();
    },

    ...lists,
    pendingChats: createPendingChats(conversations, lists),
    reloadIndexViews,

    ...active,
    startNewChat: ({ persistenceMode = 'persistent', workingDirectory } = {}) =>
      leaving(conversations.beginNewChat(persistenceMode, workingDirectory)),
    selectSession: ({ session }) => open(conversations.ofSession(session)),
    openPendingChat(operationId) {
      const beginning = conversations.begun.value.find((other) => other.operationId === operationId);
      return beginning ? open(beginning.conversation) : Promise.resolve(errorResult('native_session_missing'));
    },
    chooseWorkingDirectory: conversations.chooseWorkingDirectory,
    showEarlierHistory: () => active.activeHistory.value?.showEarlier(),
    async refreshActiveSession() {
      const history = active.activeHistory.value;
      if (!history) return errorResult('native_session_missing');
      await lists.reload();
      history.outdate();
      await histories.open(history.session);
      const { error } = history.state.value;
      if (error) return { ok: false, error };
      return (await life.readSnapshot()) ? { ok: true, data: undefined } : errorResult('request_failed');
    },

    ...composer,
    sending: conversations.sending,
    send: (options) => conversations.send(composer.checkSendable, options),

    ...selections,
    ...createActiveModel(active, selections),
    async changeDraftExecutionSelection(draftId, selection) {
      const { draft } = shown.value;
      if (draft.value?.draftId !== draftId) return errorResult('draft_missing');
      return selections.changeDraftExecutionSelection(shown.value, draft.value, selection);
    },
    ...permissions,
    activePermissionMode: computed(() => permissions.modeOf(active.activeSession.value, active.activeRuntime.value)),

    ...operations,

    ...details,
    activeGitState: computed(() => activeDetails.value.git ?? { status: 'idle' }),
    activeCapabilityState: computed(() => activeDetails.value.capabilities ?? { status: 'idle' }),
    activeCapabilitySectionStates: computed(() => activeDetails.value.sections),
    stoppingActivityIds: computed(() => details.runningIds('activity', activeSession.value)),
    activeTogglingMcpKeys: computed(() => details.runningIds('mcp', activeSession.value)),
    ...layouts,
  };
  return { surface, conversations };
}
