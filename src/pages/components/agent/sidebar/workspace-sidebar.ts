/** The lists of the local workspace as its sidebar shows them. They outlive the pages beside it. */
import {
  computed,
  inject,
  onScopeDispose,
  provide,
  reactive,
  shallowRef,
  triggerRef,
  watch,
  type InjectionKey,
} from 'vue';
import type {
  ExecutionState,
  PinnedSession,
  ResultEnvelope,
  SessionListEntry,
} from '#shared-types/local-cli-chat/codecs.ts';
import { temporaryTitle } from '#app-shared/base/text.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { formatRecentDate } from '#pages/kit/date-format.ts';
import {
  recentSessions as recentSelector,
  sessionKeyOf,
  useLocalCliChatStore,
  type PendingChat,
  type SessionGroupSelector,
} from '#pages/local-cli-chat/index.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { expandWhatIsInUse } from './automatic-expansion.ts';
import { expansion, RECENT } from './expansion.ts';
import { selectorOf, useLocalCliProjectPresentation, type ProjectPresentation } from './project-presentation.ts';
import type { SidebarListState, SidebarProjectGroup, SidebarSessionRow } from './rows.ts';
import { isPathWithinDirectory } from './working-directories.ts';

export type WorkspaceSidebarModel = ReturnType<typeof createWorkspaceSidebarModel>;

const providedModel: InjectionKey<WorkspaceSidebarModel> = Symbol('workspace sidebar');

/**
 * Makes one model for a component and all below it, so that they share rows, watchers and the
 * timer. It has to be called during setup, as provide does.
 */
export function provideLocalCliWorkspaceSidebar(): WorkspaceSidebarModel {
  const model = createWorkspaceSidebarModel();
  provide(providedModel, model);
  return model;
}

/**
 * The third argument makes the default a factory: a model is created only where no component above
 * provides one, and it then lives as long as the component that asked.
 */
export const useLocalCliWorkspaceSidebar = (): WorkspaceSidebarModel =>
  inject(providedModel, createWorkspaceSidebarModel, true);

/**
 * Joins the chat store, the listed projects and the shared folding state into rows and groups, and
 * keeps them going with watchers. It has to run inside a component's setup or an effect scope,
 * since the timer, the watchers and the chat page end with that scope. What is unfolded is kept in
 * expansion and not here, so a later model finds it again.
 */
export function createWorkspaceSidebarModel() {
  const chat = useLocalCliChatStore();
  const auth = useAuthStore();
  const { t } = useTranslation();
  const { projects: allProjects, projectIn, removedProjectAround, beginIn } = useLocalCliProjectPresentation();
  const { expanded } = expansion;

  // ---- Rows ----

  /** As text, so that rows are made anew when an agent begins or ends and not with every word it says. */
  const writtenStates = computed(() =>
    JSON.stringify(
      chat.snapshot?.runtimes.map(({ session, executionState }) => [sessionKeyOf(session), executionState]),
    ),
  );
  // Without a snapshot the text is undefined, and the map is empty instead of failing to parse.
  const agentStates = computed(
    () => new Map(JSON.parse(writtenStates.value ?? '[]') as readonly (readonly [string, ExecutionState])[]),
  );
  /** "Just now" does not stay true. */
  const describeAge = shallowRef(formatRecentDate);
  // The formatter itself stays the same, so setting it again would notify nobody. The trigger
  // makes every row that read it work out its age anew.
  const minutes = setInterval(() => triggerRef(describeAge), 60_000);
  onScopeDispose(() => clearInterval(minutes));
  const pinnedKeys = computed(() => new Set(chat.pinnedSessions.sessions.map(({ session }) => sessionKeyOf(session))));

  // The archive passes isArchived by the list that it reads, the pinned list relies on the entry's
  // own flag. Optional fields are left out rather than set to undefined.
  function rowOf(entry: SessionListEntry & Pick<PinnedSession, 'projectName'>, isArchived = entry.archived) {
    const key = sessionKeyOf(entry.session);
    return {
      key,
      title: entry.title,
      session: entry.session,
      isPinned: pinnedKeys.value.has(key),
      isArchived,
      thinking: agentStates.value.get(key) === 'running',
      waitingInteraction: agentStates.value.get(key) === 'waiting_interaction',
      unread: chat.unreadSessionKeys.has(key),
      ...(entry.projectName !== undefined && { projectName: entry.projectName }),
      ...(entry.updatedAt !== undefined && { updatedLabel: describeAge.value(entry.updatedAt) }),
    } satisfies SidebarSessionRow;
  }

  // A chat that was just sent has no runtime yet, so a missing state counts as running. Once the
  // state is 'waiting_interaction', thinking is false and waitingInteraction true; after a failure
  // thinking is false whatever the state.
  function pendingRowOf({ key, operationId, session, submission, failed }: PendingChat): SidebarSessionRow {
    const { text, attachmentNames } = submission;
    return {
      key,
      operationId,
      ...(session && { session }),
      title: temporaryTitle(text, attachmentNames, t('localCliChat.temporaryFileTitle')),
      isPinned: false,
      isArchived: false,
      thinking: !failed && (agentStates.value.get(key) ?? 'running') === 'running',
      waitingInteraction: agentStates.value.get(key) === 'waiting_interaction',
      unread: false,
    };
  }

  /** Incognito chats leave no row, and what is pinned stands above. */
  const rowsOf = (selector: SessionGroupSelector): SidebarSessionRow[] =>
    chat
      .sessionListFor(selector)
      .items.filter(({ persistenceMode }) => persistenceMode !== 'ephemeral')
      .map((entry) => rowOf(entry, selector.scope === 'archived'))
      .filter(({ isPinned, isArchived }) => isArchived || !isPinned);

  const pinnedSessions = computed(() =>
    chat.pinnedSessions.sessions
      .filter(({ persistenceMode }) => persistenceMode !== 'ephemeral')
      .map((entry) => rowOf(entry)),
  );
  // projectIn knows listed projects only. A chat under way in a hidden project therefore shows
  // here, above what the host lists.
  const recentSessions = computed(() => [
    ...chat.pendingChats.filter(({ workingDirectory }) => !projectIn(workingDirectory)).map(pendingRowOf),
    ...rowsOf(recentSelector),
  ]);

  // ---- Groups ----

  function groupOf(
    selector: SessionGroupSelector,
    workingDirectory: string,
    project: ProjectPresentation | undefined,
  ): SidebarProjectGroup {
    const isArchived = selector.scope === 'archived';
    // The prefix keeps the two places of one project apart: unfolding 'active:project:shop' leaves
    // its archived group folded.
    const key = `${isArchived ? 'archived' : 'active'}:${selector.groupKey}`;
    const list = chat.sessionListFor(selector);
    // Compared by identity, which works because projectIn and the callers take their objects from
    // the same computed list. A copy of a project would lose its pending chats.
    const begun = isArchived
      ? []
      : chat.pendingChats.filter((pending) => projectIn(pending.workingDirectory) === project);
    const rows = [...begun.map(pendingRowOf), ...rowsOf(selector)];
    // Pending rows come first and count towards the limit. With three rows and a limit of two, two
    // are shown and hasMore below is true even if the host has no more.
    const sessions = rows.slice(0, expansion.limitOf(key));
    return {
      key,
      selector,
      displayName: project?.displayName ?? selector.displayName,
      workingDirectory,
      ...(project && { projectId: project.projectId }),
      directoryExists: project?.directoryExists ?? true,
      isPinned: !isArchived && project?.isPinned === true,
      isArchived,
      isExpanded: expanded.value.has(key),
      sessions,
      sessionState: { ...list, hasMore: list.hasMore || sessions.length < rows.length },
    };
  }

  const projects = computed(() =>
    allProjects.value
      .slice(0, expansion.shownProjectCount.value)
      .map((project) => groupOf(selectorOf(project), project.workingDirectory, project)),
  );
  const archivedProjects = computed(() =>
    chat.groupPages.archived.items.flatMap(({ groupKey, displayName, workingDirectory }) => {
      // The group of sessions without a project is shown by archivedRecent, and one without a
      // folder cannot be assigned to a project.
      if (groupKey === recentSelector.groupKey || !workingDirectory) return [];
      // An archived folder may lie deep inside a project; the group then takes over that project's
      // name and id.
      const project = allProjects.value.find(({ rootPaths }) =>
        rootPaths.some((root) => isPathWithinDirectory(root, workingDirectory)),
      );
      return [groupOf({ scope: 'archived', groupKey, displayName, workingDirectory }, workingDirectory, project)];
    }),
  );

  /** Those without a project are no projects in the archive either. */
  const archivedRecent = computed(() => {
    const { groupKey } = recentSelector;
    if (!chat.groupPages.archived.items.some((group) => group.groupKey === groupKey)) return undefined;
    const displayName = t('localCliChat.archived');
    // There is no folder here, so the selector carries the group key in its place. The group
    // itself gets an empty one, which lies in no project, so restoring from it brings none back.
    return groupOf({ scope: 'archived', groupKey, displayName, workingDirectory: groupKey }, '', undefined);
  });

  const activeProjectsState = computed<SidebarListState>(() => {
    const { active } = chat.groupPages;
    // An error of the catalog itself goes first; that of the active groups shows only where the
    // catalog has none.
    const { status, error = active.error } = chat.projectCatalog;
    // The catalog is not paged: more means projects that are known but not shown yet.
    const hasMore = allProjects.value.length > expansion.shownProjectCount.value;
    return { status, hasMore, sourceHealth: active.sourceHealth, ...(error && { error }) };
  });

  // ---- Where the user is ----

  /** A chat under way has a row before it has a session. */
  const activeSessionKey = computed(
    () => chat.activeSessionKey ?? chat.pendingChats.find(({ isShown }) => isShown)?.key,
  );
  /** Where the new chat on screen is going to work, not what was merely unfolded. */
  const activeProjectGroupKey = computed(() => {
    const groupKey = projectIn(chat.activeWorkingDirectory)?.groupKey;
    // A project beyond the shown part of the list has no group to mark.
    const isShown = projects.value.some(({ selector }) => selector.groupKey === groupKey);
    return activeSessionKey.value === undefined && isShown ? groupKey : undefined;
  });

  // ---- Folding and paging ----

  async function toggleProject({ key, selector, isExpanded, isArchived }: SidebarProjectGroup): Promise<void> {
    if (isExpanded) return expansion.collapse(key);
    // Unfolded before the reading, so the group opens at once and not only when the host has
    // answered.
    expansion.expand(key);
    // Nobody begins a chat among the archived ones.
    await (isArchived ? chat.loadSessions(selector) : chat.selectSessionGroup(selector));
  }

  const toggleRecent = (): void => (expanded.value.has(RECENT) ? expansion.collapse(RECENT) : expansion.expand(RECENT));

  function loadMoreProjectSessions({ key, selector, sessions }: SidebarProjectGroup): Promise<void> {
    // The limit has to grow along with the reading, or the rows that arrive would be cut off by
    // groupOf.
    expansion.extend(key, sessions.length);
    return chat.loadSessions(selector, { append: true });
  }

  /** Whoever takes a chat back wants to see it, also in a project that was removed from the list. */
  async function restoreSession({ key, session }: SidebarSessionRow): Promise<ResultEnvelope<unknown>> {
    // Looked up before the request, because the row may have left the archive when it returns.
    const group = archivedProjects.value.find(({ sessions }) => sessions.some((row) => row.key === key));
    // Archived rows are made from entries of the host, so they have a session; only pending rows
    // can lack one.
    const restored = await chat.unarchiveSession(session!);
    const removed = removedProjectAround(group?.workingDirectory);
    // If the project is brought back too, the answer is that of the second request. It can report
    // a failure although the chat itself is already restored.
    return restored.ok && removed ? chat.updateProject(removed.id, { hidden: false }) : restored;
  }

  async function refresh(): Promise<void> {
    await chat.loadSessionGroups('active', { reloadIndex: true });
    await chat.reloadIndexViews();
  }

  // ---- Life ----

  watch(
    () => chat.pendingChats[0]?.operationId,
    () => {
      // The watcher follows the operation id, so a chat that merely gets its session does not
      // unfold again what the user has folded meanwhile. It also runs when the last pending chat
      // goes, and then there is nothing to do.
      const [latest] = chat.pendingChats;
      if (!latest) return;
      const project = projectIn(latest.workingDirectory);
      expansion.expand(project ? `active:${project.groupKey}` : RECENT);
      if (!project) return;
      // Without this a project beyond the shown part would be unfolded where nobody sees it.
      expansion.showProject(allProjects.value.indexOf(project));
      // Only a list that was read once follows the host, and takes the new chat over.
      if (chat.sessionListFor(selectorOf(project)).status === 'idle') void chat.loadSessions(selectorOf(project));
    },
  );
  // Also when another device removes the project: a chat that began there would stand in no list.
  watch(
    () => activeSessionKey.value === undefined && removedProjectAround(chat.activeWorkingDirectory) !== undefined,
    (isRemoved) => isRemoved && beginIn(undefined),
    { immediate: true },
  );
  // Reads everything at the start and again whenever another user signs in or the authentication
  // is renewed.
  watch(
    () => [auth.userId, auth.localCliAuthenticationGeneration],
    () => void chat.initialize(),
    { immediate: true },
  );
  // What is pinned stands above: a list that begins with nothing else would look empty.
  watch(
    () => {
      const unfolded = projects.value.filter(({ isExpanded }) => isExpanded);
      // The filter returns a new array at each run, so the watcher fires again even if the same
      // list is still empty after an append. It goes on page by page until a row shows or hasMore
      // is false. Folded projects are left out; recent sessions are always included.
      return [recentSelector, ...unfolded.map(({ selector }) => selector)].filter((selector) => {
        const { status, hasMore } = chat.sessionListFor(selector);
        return status === 'ready' && hasMore && rowsOf(selector).length === 0;
      });
    },
    (lists) => lists.forEach((selector) => void chat.loadSessions(selector, { append: true })),
  );
  expandWhatIsInUse({ projects: allProjects, activeSessionKey });
  onScopeDispose(() => chat.disposePage());

  // A counter and not a flag, so that a second request in a row is a change as well.
  const composerRequests = shallowRef(0);

  // reactive unwraps the refs, so readers write sidebar.projects without .value. Read values
  // through the model: destructuring takes out what they are at that moment.
  return reactive({
    projects,
    archivedProjects,
    archivedRecent,
    pinnedSessions,
    recentSessions,
    activeProjectsState,
    archivedProjectsState: computed<SidebarListState>(() => chat.groupPages.archived),
    pinnedState: computed<SidebarListState>(() => ({ ...chat.pinnedSessions, hasMore: false })),
    recentState: computed<SidebarListState>(() => chat.sessionListFor(recentSelector)),
    recentExpanded: computed(() => expanded.value.has(RECENT)),
    activeSessionKey,
    activeProjectGroupKey,
    toggleProject,
    toggleRecent,
    restoreSession,
    refresh,
    loadMoreProjects: expansion.showMoreProjects,
    loadMoreArchivedProjects: () => chat.loadSessionGroups('archived', { append: true }),
    loadMoreRecentSessions: () => chat.loadSessions(recentSelector, { append: true }),
    loadMoreProjectSessions,
    /** Rises whenever the user wants to write next. */
    composerRequests,
    focusComposer(): void {
      composerRequests.value++;
    },
    /** The row that has the focus is about to go. Whoever tidies up by keyboard goes on in the list. */
    leaveRow(): void {
      // If nothing has the focus, nothing matches either, and the composer is asked for as after a
      // mouse press.
      if (!document.querySelector(':focus:not([data-pressed])')) composerRequests.value++;
    },
  });
}
