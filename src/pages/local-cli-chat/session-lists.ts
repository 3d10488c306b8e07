/** The lists of the sidebar: groups and sessions page by page, pinned sessions and projects whole. */
import { computed, shallowReactive, shallowRef } from 'vue';
import type {
  SessionGroup,
  SessionGroupPage,
  SessionListEntry,
  SessionPage,
  SessionRef,
  TitleSource,
  UnifiedError,
} from '#shared-types/local-cli-chat/codecs.ts';
import { PAGE_SIZE_MAXIMUM } from '#shared-types/codec.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import { Scope } from '#app-shared/base/scope.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import { sessionKeyOf, type SessionKey } from './keys.ts';
import { mergeByKey } from './merge-by-key.ts';
import {
  emptySessionListState,
  recentSessions,
  sessionListKey,
  type PinnedSessionsState,
  type ProjectCatalogState,
  type SessionGroupSelector,
  type SessionListState,
} from './records.ts';
import type { LoadOptions } from './surface.ts';

/**
 * The least that a request for groups asks for, and the number that each request for more adds.
 */
const GROUPS_A_PAGE = 20;
/**
 * By scope: the smallest page, and the number of rows by which a request for more lengthens the
 * list.
 */
const SESSIONS_A_PAGE = { recent: 10, project: 5, working_directory: 30, archived: 30 } as const;

type GroupScope = 'active' | 'archived';
type Groups = SessionListState<SessionGroup>;
type Sessions = SessionListState<SessionListEntry>;
interface Title {
  readonly title: string;
  readonly titleSource: TitleSource;
}
/**
 * The selector is kept beside the rows because the key of the map is only a string, and reading
 * the list anew needs the selector itself.
 */
interface Listed {
  readonly selector: SessionGroupSelector;
  readonly state: Sessions;
}

export type SessionLists = ReturnType<typeof createSessionLists>;

export function createSessionLists(calls: BridgeCalls) {
  // This and the other shallow refs notice only a new value, not a change inside it. Whoever
  // changes a list must build a new object, array or map and assign it.
  const groupPages = shallowRef<Readonly<Record<GroupScope, Groups>>>({
    active: emptySessionListState,
    archived: emptySessionListState,
  });
  const selectedGroup = shallowRef(recentSessions);
  /** In the order in which they were first loaded. */
  const lists = shallowRef<ReadonlyMap<string, Listed>>(new Map());
  // The revision -1 lies below 0, so a first answer of revision 0 is adopted.
  const pinnedSessions = shallowRef<PinnedSessionsState>({ status: 'idle', revision: -1, sessions: [] });
  const projectCatalog = shallowRef<ProjectCatalogState>({ status: 'idle', revision: -1, projects: [] });

  // The best title learned for each session. Rows from later listings are measured against it, so
  // a poorer title in an answer does not replace a better one.
  const titles = shallowReactive(new Map<SessionKey, Title>());
  /** Until the host has read all its sessions anew, its lists tell the former ones. */
  const givenTitles = new Map<SessionKey, Title>();
  // Nothing is ever removed from this set, whereas a session in `takenOut` may come back.
  const forgotten = shallowReactive(new Set<SessionKey>());
  const takenOut = new Set<SessionKey>();
  const latest = new Map<string, Scope>();
  /** So many rows somebody has asked for who does not have them yet. Whatever reads the list anew brings them. */
  const askedFor = new Map<string, number>();

  /** Of each list the newest request counts, in whatever order the answers come. */
  function renew(list: string): { readonly isCurrent: boolean } {
    // The same scope is used again for a list, since renewing it is what makes the request before
    // no longer current.
    const scope = latest.get(list) ?? new Scope();
    latest.set(list, scope);
    return scope.renew();
  }

  // ---- Groups ----

  /** Loaded anew they are no fewer than before, so that nobody loses the place he has scrolled to. */
  async function loadSessionGroups(
    scope: GroupScope,
    { append, reloadIndex }: LoadOptions = {},
    wanted = groupPages.value[scope].items.length,
  ): Promise<void> {
    const page = groupPages.value[scope];
    // Without a next page a request for more ends here, before `renew`, and so leaves a request
    // under way untouched.
    if (append && !isContinued(page)) return;
    const request = renew(`groups:${scope}`);
    // A list that is ready and read afresh keeps its status, so it does not flicker to 'loading'
    // while its old rows are still good.
    if (append || page.status !== 'ready') setGroups(scope, withStatus(page, 'loading'));
    // With 40 groups shown a fresh read asks for 40 at once, with 5 shown for 20. A request for
    // more asks for 20 whatever is shown.
    const pageSize = append ? GROUPS_A_PAGE : Math.min(Math.max(GROUPS_A_PAGE, wanted), PAGE_SIZE_MAXIMUM);
    const input = { scope, pageSize, ...(append && behind(page)), ...(reloadIndex && { reloadIndex }) };
    const reply = await calls.plain((api) => api.listSessionGroups(input));
    // An outdated answer is dropped whole, errors too; the newer request sets the state.
    if (!request.isCurrent) return;
    const known = groupPages.value[scope];
    if (reply.ok) {
      const { items } = reply.data;
      const all = append ? mergeByKey(known.items, items, ({ groupKey }) => groupKey) : items;
      setGroups(scope, readyState(all, reply.data));
    } else if (append && isIndexChanged(reply.error)) {
      // The old cursor is of no use after the change, so the groups are read from the start: with
      // 40 shown, 60 are asked for. This call is no longer an append, so a second such error ends
      // in the status 'error' and not in another round.
      await loadSessionGroups(scope, { reloadIndex: true }, known.items.length + GROUPS_A_PAGE);
    } else setGroups(scope, withStatus(known, 'error', reply.error));
  }

  function setGroups(scope: GroupScope, state: Groups): void {
    groupPages.value = { ...groupPages.value, [scope]: state };
  }

  // ---- Sessions ----

  const sessionListFor = (selector: SessionGroupSelector): Sessions =>
    lists.value.get(sessionListKey(selector))?.state ?? emptySessionListState;

  /** A list that is loaded anew shows no fewer rows than before, as long as there are so many. */
  async function loadSessions(
    selector = selectedGroup.value,
    { append, reloadIndex }: LoadOptions = {},
    wanted = askedFor.get(sessionListKey(selector)) ?? sessionListFor(selector).items.length,
  ): Promise<void> {
    const key = sessionListKey(selector);
    const shown = sessionListFor(selector);
    if (append && !isContinued(shown)) return;
    // Must be noted before the first `await`, so that a fresh read started meanwhile finds it as
    // its default for `wanted`. It is set, not added up: two requests for more with 5 project rows
    // shown both note 10.
    if (append) askedFor.set(key, shown.items.length + SESSIONS_A_PAGE[selector.scope]);
    const request = renew(key);
    // Assigned even when nothing changes, because this enters the list in the map; from then on
    // reloads include it.
    setSessions(selector, append || shown.status !== 'ready' ? withStatus(shown, 'loading') : shown);

    // A fresh read gathers its rows here while the former ones stay on show, and replaces them in
    // one step at the end.
    let items: readonly SessionListEntry[] = append ? shown.items : [];
    let page: SessionPage | undefined;
    do {
      // Within one read each further page follows the one before. `reloadIndex` goes with the
      // first request alone; repeated, it would have the host read its index again for each page.
      const position = page ? behind(page) : append ? behind(shown) : reloadIndex && { reloadIndex };
      // If 15 rows are wanted and 5 have come, the next request asks for 10. A request for more
      // passes 0 and gets the usual page of its scope.
      const reply = await requestSessions(selector, position || {}, append ? 0 : wanted - items.length);
      // Checked after each page, since a newer request may start during any of the waits.
      if (!request.isCurrent) return;
      // Starts from the first page. `wanted` is left to its default, which is the number noted in
      // `askedFor` above, so the additional rows come with it.
      if (!reply.ok && append && isIndexChanged(reply.error)) return loadSessions(selector, { reloadIndex: true });
      // The index changed between two pages of this read, so the pages no longer belong together.
      // What was gathered is thrown away and the read begins again for the same number of rows.
      if (!reply.ok && page && isIndexChanged(reply.error)) return loadSessions(selector, {}, wanted);
      if (!reply.ok && isGone(selector, reply.error)) return setSessions(selector, noSessions);
      if (!reply.ok) {
        // The state is read again here, since titles may have changed or sessions been dropped
        // during the wait; `shown` would undo that. `askedFor` keeps its number, so the next read
        // still fetches the rows that failed to come.
        setSessions(selector, withStatus(sessionListFor(selector), 'error', reply.error));
        return;
      }
      page = reply.data;
      // Hidden sessions are left out before counting, so that the loop fetches others in their
      // place. If 2 of 5 rows are hidden and 5 are wanted, another page is read as long as there
      // is one.
      items = mergeByKey(items, page.items.filter(isKnown), keyOfEntry);
    } while (!append && items.length < wanted && isContinued(page));
    askedFor.delete(key);
    // Filtered once more because a session may have been forgotten or taken out while a later page
    // was awaited, and because the rows of an append date from before the request.
    setSessions(selector, readyState(items.filter(isKnown).map(withKnownTitle), page));
  }

  function requestSessions(
    { scope, workingDirectory, projectId }: SessionGroupSelector,
    position: { cursor?: string; indexRevision?: string; reloadIndex?: boolean },
    missing: number,
  ) {
    // Fields without a value are left out, not sent as undefined. A project list with nothing
    // missing asks for 5 rows, one with 15 missing for 15, within the maximum.
    const input = {
      scope,
      pageSize: Math.min(Math.max(SESSIONS_A_PAGE[scope], missing), PAGE_SIZE_MAXIMUM),
      ...(workingDirectory !== undefined && { workingDirectory }),
      ...(projectId !== undefined && { projectId }),
      ...position,
    };
    return calls.plain((api) => api.listSessions(input));
  }

  function setSessions(selector: SessionGroupSelector, state: Sessions): void {
    // A copied map keeps its order, and setting a key that is there leaves it in its place, so the
    // lists stay in the order of their first loading.
    lists.value = new Map(lists.value).set(sessionListKey(selector), { selector, state });
  }

  async function selectSessionGroup(selector: SessionGroupSelector, { load = true } = {}): Promise<void> {
    // Set before loading, so the choice holds while the rows are still on their way. With `load`
    // false the group may have no entry in `lists` yet.
    selectedGroup.value = selector;
    if (load) await loadSessions(selector);
  }

  // ---- Pinned sessions and projects ----

  async function loadPinnedSessions(): Promise<void> {
    if (pinnedSessions.value.status !== 'ready') {
      pinnedSessions.value = withStatus(pinnedSessions.value, 'loading');
    }
    // No `renew` here: which answer counts is decided by its revision in `adoptPinnedSessions`,
    // which also takes sessions that come by other ways than this request.
    const reply = await calls.plain((api) => api.listPinnedSessions());
    if (reply.ok) adoptPinnedSessions(reply.data);
    else pinnedSessions.value = withStatus(pinnedSessions.value, 'error', reply.error);
  }

  /** Answers may come in any order; the highest revision is the newest. */
  function adoptPinnedSessions({ revision, sessions }: Pick<PinnedSessionsState, 'revision' | 'sessions'>): void {
    const known = pinnedSessions.value;
    // An equal revision replaces what is known, a lower one does not: with 6 known, 5 is ignored.
    // Even then the status becomes 'ready' and the known sessions pass through the filter and the
    // titles again.
    const newest = revision < known.revision ? known : { revision, sessions };
    pinnedSessions.value = {
      status: 'ready',
      revision: newest.revision,
      sessions: newest.sessions.filter(isKnown).map(withKnownTitle),
    };
  }

  async function loadProjects(): Promise<void> {
    if (projectCatalog.value.status !== 'ready') {
      projectCatalog.value = withStatus(projectCatalog.value, 'loading');
    }
    const reply = await calls.plain((api) => api.listProjects());
    if (reply.ok) adoptProjects(reply.data);
    else projectCatalog.value = withStatus(projectCatalog.value, 'error', reply.error);
  }

  function adoptProjects({ revision, projects }: Pick<ProjectCatalogState, 'revision' | 'projects'>): void {
    const known = projectCatalog.value;
    const newest = revision < known.revision ? known : { revision, projects };
    // Built from these three fields alone, so an error noted earlier disappears with any answer
    // that succeeds.
    projectCatalog.value = { status: 'ready', revision: newest.revision, projects: newest.projects };
  }

  // Stores the error beside the data and leaves the status as it is. `hasFailed` looks at the
  // status, so an error noted here sets off no reload.
  const noteFailure = {
    pinnedSessions: (error: UnifiedError): void => void (pinnedSessions.value = { ...pinnedSessions.value, error }),
    projects: (error: UnifiedError): void => void (projectCatalog.value = { ...projectCatalog.value, error }),
  };

  // ---- All of them ----

  /** Of every list that was ever read, and of this one. */
  function selectorsWith(selector: SessionGroupSelector): SessionGroupSelector[] {
    const known = [...lists.value.values()].map((list) => list.selector);
    // The given group may have been selected without being loaded. Merging by key adds it in that
    // case and does not read it twice otherwise.
    return mergeByKey(known, [selector], sessionListKey);
  }

  /**
   * Of a damaged file the host tells once. It has set it aside then, and has an answer for who asks again. The page may
   * come back after a while in which it heard nothing.
   */
  async function loadSidebarCollections(): Promise<void> {
    await Promise.all([
      loadSessionGroups('active'),
      loadSessionGroups('archived'),
      ...selectorsWith(recentSessions).map((selector) => loadSessions(selector)),
      loadProjects(),
      loadPinnedSessions(),
    ]);
    // At most one further round: `reload` does not call this function, so what fails again stays
    // in the status 'error'.
    if (hasFailed()) await reload.request();
  }

  /** The first list has the host read its index anew; the others then need not. */
  const reload = new CoalescingRunner(async () => {
    const [first, ...others] = selectorsWith(selectedGroup.value);
    // Has to be finished before the others start, or they could be answered from the former index.
    await loadSessions(first, { reloadIndex: true });
    await Promise.all([
      ...others.map((selector) => loadSessions(selector)),
      loadSessionGroups('active'),
      loadSessionGroups('archived'),
      loadPinnedSessions(),
      loadProjects(),
    ]);
  });

  const hasFailed = (): boolean => {
    const { active, archived } = groupPages.value;
    const states = [active, archived, pinnedSessions.value, projectCatalog.value, ...lists.value.values()];
    // Entries of `lists` carry their status one level deeper than the groups, pins and projects,
    // hence the test for 'state'.
    return states.some((entry) => ('state' in entry ? entry.state : entry).status === 'error');
  };

  // ---- Single sessions ----

  const isKnown = (entry: SessionListEntry): boolean =>
    !forgotten.has(keyOfEntry(entry)) && !takenOut.has(keyOfEntry(entry));

  // Also teaches `titles` what the entry says. An entry whose title stands is returned as the same
  // object.
  function withKnownTitle<Entry extends SessionListEntry>(entry: Entry): Entry {
    const title = learnTitle(entry.session, entry);
    return title.title === entry.title && title.titleSource === entry.titleSource ? entry : { ...entry, ...title };
  }

  function learnTitle(session: SessionRef, incoming: Title): Title {
    const key = sessionKeyOf(session);
    // While a name given by the user is held, it takes the place of whatever comes in. If the user
    // has chosen 'Mine' and a listing still says 'Old', 'Old' is not even compared.
    const { title, titleSource } = preferSessionTitle(session, titles.get(key), givenTitles.get(key) ?? incoming);
    const known = titles.get(key);
    // The map is written only on a real change, since each new object set in it would wake
    // whatever depends on that title.
    if (known?.title !== title || known.titleSource !== titleSource) titles.set(key, { title, titleSource });
    return { title, titleSource };
  }

  function applySessionTitle(session: SessionRef, incoming: Title): void {
    const title = learnTitle(session, incoming);
    // Writes the title that won, which may be the known one and not the incoming one.
    changeEntries(session, (entry) => ({ ...entry, ...title }));
  }

  /** A name of the user's own, which no list changes until what this answers is called. */
  function giveTitle(session: SessionRef, title: string): () => void {
    const key = sessionKeyOf(session);
    // Marked 'native' so that a temporary title cannot displace it once it is released; another
    // native one can.
    const given: Title = { title, titleSource: 'native' };
    givenTitles.set(key, given);
    applySessionTitle(session, given);
    return () => {
      // Compared as an object, so that an earlier rename does not release a later one. After 'A'
      // and then 'B', the function returned for 'A' finds B's entry and leaves it.
      if (givenTitles.get(key) === given) givenTitles.delete(key);
    };
  }

  /** Something has happened in the session: it moves up. */
  function bumpSessionUpdatedAt(session: SessionRef, updatedAt: string): void {
    changeEntries(session, (entry) => ({ ...entry, updatedAt }), { sorted: true });
  }

  function changeEntries(
    session: SessionRef,
    change: <Entry extends SessionListEntry>(entry: Entry) => Entry,
    { sorted = false } = {},
  ): void {
    const key = sessionKeyOf(session);
    const changed = <Entry extends SessionListEntry>(entries: readonly Entry[]): readonly Entry[] =>
      entries.map((entry) => (keyOfEntry(entry) === key ? change(entry) : entry));
    // When sorting is asked for, each list is sorted, also one that does not hold the session.
    changeLists((items) => (sorted ? changed(items).toSorted(compareSessionsByUpdate) : changed(items)));
    // Pinned sessions take over new titles, but a bump leaves them as they are, their order
    // included.
    if (!sorted) pinnedSessions.value = { ...pinnedSessions.value, sessions: changed(pinnedSessions.value.sessions) };
  }

  function changeLists(change: (items: readonly SessionListEntry[]) => readonly SessionListEntry[]): void {
    const changed = [...lists.value].map(([key, { selector, state }]) => {
      const items = change(state.items);
      // Only the rows are exchanged; status, cursor and revision stay, so paging goes on from
      // where it was.
      return [key, { selector, state: { ...state, items } }] as const;
    });
    lists.value = new Map(changed);
  }

  /** Deleted or ended: no later listing brings it back. */
  function forgetSession(session: SessionRef): void {
    // Must come before `dropUnknown`, which filters by this set. Later listings are filtered
    // before titles are learned, so they do not bring the deleted title back either.
    forgotten.add(sessionKeyOf(session));
    titles.delete(sessionKeyOf(session));
    dropUnknown();
  }

  /** No list shows it until what this answers is called, and then as the host tells it. */
  function takeOut(session: SessionRef): () => void {
    takenOut.add(sessionKeyOf(session));
    dropUnknown();
    // Releasing puts no row back by itself; the session appears again with the next answer that
    // contains it.
    return () => void takenOut.delete(sessionKeyOf(session));
  }

  function dropUnknown(): void {
    changeLists((items) => items.filter(isKnown));
    pinnedSessions.value = { ...pinnedSessions.value, sessions: pinnedSessions.value.sessions.filter(isKnown) };
  }

  /** Every session that some list shows. */
  const entries = computed<ReadonlyMap<SessionKey, SessionListEntry>>(() => {
    const listed = [...lists.value.values()].flatMap(({ state }) => state.items);
    // For one key the last entry in a map wins. The lists are therefore reversed, so that the one
    // loaded first prevails, and the pins come last and prevail over them all.
    return new Map(
      [...listed.toReversed(), ...pinnedSessions.value.sessions].map((entry) => [keyOfEntry(entry), entry]),
    );
  });

  return {
    groupPages,
    selectedGroup,
    pinnedSessions,
    projectCatalog,
    entries,
    noteFailure,
    loadSessionGroups,
    loadSessions,
    selectSessionGroup,
    sessionListFor,
    loadPinnedSessions,
    loadProjects,
    adoptPinnedSessions,
    adoptProjects,
    loadSidebarCollections,
    reload: () => reload.request(),
    hasFailed,
    applySessionTitle,
    giveTitle,
    bumpSessionUpdatedAt,
    forgetSession,
    takeOut,
    // True only after `forgetSession`; a session that is merely taken out does not count.
    isForgotten: (session: SessionRef) => forgotten.has(sessionKeyOf(session)),
    titleOf: (session: SessionRef) => titles.get(sessionKeyOf(session))?.title,
  };
}

// ---- Rules ----

/** An agent names a session by its id until it has a better title. */
export function preferSessionTitle({ nativeSessionId }: SessionRef, known: Title | undefined, incoming: Title): Title {
  // With nothing to compare, even a bare id is taken; a better title replaces it later.
  if (!known) return incoming;
  const isBare = ({ title }: Title): boolean => title.trim() === nativeSessionId;
  // If just one of the two is the bare id, the other wins whatever the sources: 'Real' (temporary)
  // stays against 'id' (native).
  if (isBare(known) !== isBare(incoming)) return isBare(known) ? incoming : known;
  // Otherwise the incoming title wins, except that a temporary one does not replace a native one.
  return known.titleSource === 'native' && incoming.titleSource === 'temporary' ? known : incoming;
}

/** The newest first. */
export function compareSessionsByUpdate(a: SessionListEntry, b: SessionListEntry): number {
  // A missing time counts as 0, the beginning of 1970, which puts the session below those with a
  // recent time.
  const [first, second] = [a, b].map(({ updatedAt }) => (updatedAt === undefined ? 0 : Date.parse(updatedAt)));
  // Equal times give 0 and pass on to the ids, highest first. This keeps the order the same
  // however the rows arrived.
  return second! - first! || b.session.nativeSessionId.localeCompare(a.session.nativeSessionId);
}

const keyOfEntry = ({ session }: SessionListEntry): SessionKey => sessionKeyOf(session);
const isIndexChanged = ({ code }: UnifiedError): boolean => code === 'session_index_changed';

/** The last chat has left the archive, and its group with it. */
const isGone = ({ scope }: SessionGroupSelector, { code }: UnifiedError): boolean =>
  scope === 'archived' && code === 'working_directory_missing';
/**
 * Ready and not idle: the host has answered, and the answer is that nothing is left.
 */
const noSessions: Sessions = { ...emptySessionListState, status: 'ready' };

/**
 * What a page from the host and a stored list have in common, so that both can serve as the place
 * to go on from.
 */
interface Position {
  readonly hasMore: boolean;
  readonly nextCursor?: string;
  readonly indexRevision?: string;
}
/**
 * `hasMore` without a cursor counts as the end. A request without a cursor would begin at the
 * first page again, and the loop in `loadSessions` might not end.
 */
const isContinued = ({ hasMore, nextCursor }: Position): boolean => hasMore && nextCursor !== undefined;
/**
 * The cursor travels together with the revision of the index it came from: next cursor '5' of
 * revision '1' gives `{ cursor: '5', indexRevision: '1' }`.
 */
const behind = ({ nextCursor, indexRevision }: Position) => ({
  ...(nextCursor !== undefined && { cursor: nextCursor }),
  ...(indexRevision !== undefined && { indexRevision }),
});

function readyState<Item>(
  items: readonly Item[],
  { hasMore, nextCursor, indexRevision, sourceHealth }: SessionGroupPage | SessionPage,
): SessionListState<Item> {
  // Nothing is taken over from the former state, so an old error or an old cursor cannot linger.
  return {
    status: 'ready',
    items,
    hasMore,
    indexRevision,
    sourceHealth,
    ...(nextCursor !== undefined && { nextCursor }),
  };
}

/**
 * Removes the former error and sets a new one only if given. Rows and cursor stay, so a failed
 * request for more can be made again from the same place.
 */
function withStatus<State extends { readonly status: string; readonly error?: UnifiedError }>(
  { error: _, ...state }: State,
  status: 'loading' | 'error',
  error?: UnifiedError,
): State {
  return { ...state, status, ...(error && { error }) } as State;
}
