/*
 * Answers which sessions an account sees, by folder, by project or as one list, a page at a time.
 * A listing takes a snapshot of what the readers found, keeps the sessions in the account's
 * records, lays accepted sessions over them, picks its scope and cuts out a page. Cursors are
 * bound to the snapshot's revision and to the scope, so a reload ends them. Two answers are
 * remembered and found again by the identity of what they were made from. Whatever changes the
 * accepted sessions must therefore renew the snapshot or forget the remembered list.
 */
import { homedir } from 'node:os';
import { type PathStyle, pathStyleOf } from '#app-shared/base/paths.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionGroupPage, SessionListEntry, SessionPage } from '#shared-types/local-cli-chat/listings.ts';
import {
  isSameSession,
  sessionHostKey,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/session.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { realPathOf } from '../../kit/real-path.ts';
import { type AcceptedSession, AcceptedSessions } from './accepted-sessions.ts';
import type { SessionIndexEntry } from './session-entry.ts';
import {
  assignProjects,
  findDirectory,
  groupByDirectory,
  groupKeyOf,
  type IndexedProject,
  inGroupOrder,
  RECENT,
  recentGroup,
  toGroupItem,
  toSessionItem,
} from './session-groups.ts';
import type { SessionOwnershipRecord, SessionOwnershipStore } from './session-ownership.ts';
import {
  compareByLocale,
  inIndexOrder,
  type Page,
  pageOf,
  type PageRequest,
  placeOfSession,
} from './session-paging.ts';
import { type SessionIndexSnapshot, SessionSnapshots, type SessionSnapshotsOptions } from './session-snapshots.ts';
import { normalizeWorkingDirectory, styleOfPlatform } from './working-directories.ts';

export interface SessionIndexOptions extends SessionSnapshotsOptions {
  /** Without it every session on the computer is shown. */
  ownership?: Pick<SessionOwnershipStore, 'read'>;
  /**
   * Sessions that ran directly in it count as having no folder. It also helps to choose the path
   * style.
   */
  homeDirectory?: string;
  pathStyle?: PathStyle;
  /** Folders that the system made for chats without a project. */
  isImplicitWorkingDirectory?: (normalizedDirectory: string, style: PathStyle) => boolean;
  /**
   * The clock for accepted sessions; Date.now if it is left out.
   */
  now?: () => number;
}

interface ListRequest extends PageRequest {
  /** The revision that the page has seen. */
  indexRevision?: string;
  /**
   * The stores are read before indexRevision is compared, so a revision from before the reload no
   * longer fits.
   */
  reloadIndex?: boolean;
}
export interface GroupListRequest extends ListRequest {
  scope: 'active' | 'archived';
}
export interface SessionListRequest extends ListRequest {
  scope: 'recent' | 'working_directory' | 'project' | 'archived';
  /** As an agent stored it, or the key of its group. */
  workingDirectory?: string;
  projectId?: string;
}
export interface WorkspaceListRequest extends ListRequest {
  scope: 'all_recent' | 'project';
  projectId?: string;
  /**
   * The revision of the projects that the browser has seen. If it is given and differs from the
   * current one, the request is refused.
   */
  catalogRevision?: number;
}

/**
 * The project is left out for a session that lies in none.
 */
export interface WorkspaceSession extends SessionListEntry {
  project?: { projectId: string; name: string };
}
export interface WorkspaceSessionPage extends Omit<SessionPage, 'items'> {
  items: WorkspaceSession[];
  catalogRevision: number;
}

/** The one list of sessions. Every account sees those that it started, the latest active first. */
export class SessionIndex {
  readonly #options: SessionIndexOptions;
  readonly #style: PathStyle;
  readonly #home: string;
  readonly #snapshots: SessionSnapshots;
  readonly #accepted = new AcceptedSessions();
  /** By normalised folder: whether nobody has chosen it. */
  readonly #unchosen = new Map<string, boolean>();
  /**
   * Promises and not paths, so that sessions in the same folder which ask at the same time share
   * one look at the disk.
   */
  readonly #realPaths = new Map<string, Promise<string>>();
  /** The sidebar asks once for each project whenever something has changed. */
  readonly #shown = new LastAnswer<Promise<readonly SessionIndexEntry[]>>();
  /**
   * The key undefined holds the active sessions whose folder lies in no project.
   */
  readonly #byProject = new LastAnswer<ReadonlyMap<string | undefined, readonly SessionIndexEntry[]>>();

  constructor(options: SessionIndexOptions) {
    const { homeDirectory = homedir(), pathStyle } = options;
    this.#options = options;
    // A home that looks like a Windows path decides for Windows on any platform; otherwise the
    // platform does, unless the caller has named a style.
    this.#style = pathStyle ?? (pathStyleOf(homeDirectory) === 'windows' ? 'windows' : styleOfPlatform());
    this.#home = normalizeWorkingDirectory(homeDirectory, this.#style);
    this.#snapshots = new SessionSnapshots(options);
    // While a folder could not be looked at, its sessions were listed where the agent has them.
    // That list is forgotten once folders can be seen again, or it would stay until the next
    // snapshot.
    folderLooks.onReturn(() => this.#shown.forget());
  }

  /** Reads the agents' stores again. The new revision includes everything that they held at the time of the call. */
  async reload(): Promise<string> {
    return (await this.#snapshots.reload()).revision;
  }

  async currentRevision(): Promise<string> {
    return (await this.#snapshots.current()).revision;
  }

  /**
   * Shows a session before its agent lists it, and returns the revision that includes it. An empty
   * account id is refused, since the listings take it for no account and would never show the
   * session.
   */
  async projectAcceptedSession(accountId: string, accepted: AcceptedSession): Promise<string> {
    if (accountId === '') throw new Error('invalid_account_id');
    // Awaited before anything is changed. Between `put` and `renew` there is no await, so no
    // listing can come in between and remember a list without the new session under the old
    // snapshot.
    const { revision } = await this.#snapshots.current();
    this.#accepted.put(accountId, accepted, this.#style, (this.#options.now ?? Date.now)());
    // If there is no renewed revision to tell, the one read above is returned.
    return this.#snapshots.renew() ?? revision;
  }

  forgetAcceptedSessionProjection(accountId: string, session: SessionRef): boolean {
    // The snapshot stays the same here, so without this the remembered list would go on showing
    // the session. As the revision stays too, cursors remain good.
    this.#shown.forget();
    return this.#accepted.forget(accountId, session);
  }

  clearTemporarySessionProjections(): boolean {
    const hasCleared = this.#accepted.forgetTemporary();
    // Renewed only if something was cleared; otherwise open listings would lose their cursors for
    // nothing.
    if (hasCleared) this.#snapshots.renew();
    return hasCleared;
  }

  /**
   * Divides the sessions of one scope into one group for those without a folder and one for each
   * folder, then orders and pages the groups together.
   */
  async listSessionGroups(
    request: GroupListRequest,
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<ResultEnvelope<SessionGroupPage>> {
    const snapshot = await this.#snapshotFor(request);
    if (!snapshot) return errorResult('session_index_changed', undefined, 'protocol', true);
    const entries = await this.#visible(snapshot, accountId, vendorType);
    const isActive = request.scope === 'active';
    // One comparison serves both scopes: with isActive true it keeps what is not archived, with
    // false what is.
    const inScope = entries.filter(({ archived }) => archived !== isActive);
    const withoutFolder = inScope.filter((entry) => !this.#isInFolder(entry));
    const groups = [
      ...(isActive || withoutFolder.length > 0 ? [recentGroup(withoutFolder)] : []),
      ...groupByDirectory(inScope.filter(this.#isInFolder), this.#style),
    ];
    const listing = { revision: snapshot.revision, kind: 'groups', scope: request.scope } as const;
    // A group is itself the place by which pages are cut, so it is handed back as it is.
    const page = pageOf(inGroupOrder(groups), request, listing, (group) => group);
    return page ? succeeded(answer(page, toGroupItem, snapshot)) : errorResult('invalid_cursor');
  }

  async listSessions(
    request: SessionListRequest,
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<ResultEnvelope<SessionPage>> {
    const { scope, workingDirectory } = request;
    // This method is given no projects to look in; listProjectSessions answers for them.
    if (scope === 'project') return errorResult('working_directory_missing');
    const snapshot = await this.#snapshotFor(request);
    if (!snapshot) return errorResult('session_index_changed', undefined, 'protocol', true);
    const entries = await this.#visible(snapshot, accountId, vendorType);
    const isArchived = scope === 'archived';
    // Archived sessions without a folder are asked for by the key of their group, as a folder
    // would be.
    if (scope === 'recent' || (isArchived && workingDirectory === RECENT)) {
      const withoutFolder = entries.filter((entry) => entry.archived === isArchived && !this.#isInFolder(entry));
      // The stored folder is the home or one that nobody chose, so it is not told to the page.
      const toItem = (entry: SessionIndexEntry) => ({ ...toSessionItem(entry), workingDirectory: '' });
      return pageOfSessions(withoutFolder, request, `${scope}:${workingDirectory ?? ''}`, snapshot, toItem);
    }
    // Archived ones are taken with or without a folder, because the whole archive may be asked
    // for. For the other scope a session must be active and have a folder.
    const candidates = entries.filter(isArchived ? ({ archived }) => archived : this.#hasFolder);
    if (isArchived && workingDirectory === undefined) {
      return pageOfSessions(candidates, request, 'archived:', snapshot, toSessionItem);
    }
    // Searched among the candidates only, so a folder that the account has no session in is
    // missing for it, even if others work there.
    const directory = workingDirectory === undefined ? undefined : findDirectory(candidates, workingDirectory);
    if (directory === undefined) return errorResult('working_directory_missing');
    const inDirectory = candidates.filter((entry) => entry.normalizedWorkingDirectory === directory);
    // The scope carries the key of the folder that was found and not the name in the request. A
    // cursor thus works with either way of naming the folder, and a long path does not make it
    // longer.
    return pageOfSessions(inDirectory, request, `${scope}:${groupKeyOf(directory)}`, snapshot, toSessionItem);
  }

  async listProjectSessions(
    request: ListRequest & { projectId: string },
    projects: readonly IndexedProject[],
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<ResultEnvelope<SessionPage>> {
    const snapshot = await this.#snapshotFor(request);
    if (!snapshot) return errorResult('session_index_changed', undefined, 'protocol', true);
    const { projectId } = request;
    // An unknown project is refused, while a known one without sessions gets an empty page.
    if (!projects.some(({ id }) => id === projectId)) return errorResult('working_directory_missing');
    const byProject = this.#inProjects(await this.#visible(snapshot, accountId, vendorType), projects);
    return pageOfSessions(byProject.get(projectId) ?? [], request, `project:${projectId}`, snapshot, toSessionItem);
  }

  /** What a paired browser sees: sessions of Claude Code only, with their projects. */
  async listWorkspaceSessions(
    request: WorkspaceListRequest,
    projects: readonly IndexedProject[],
    catalogRevision: number,
    accountId?: string,
  ): Promise<ResultEnvelope<WorkspaceSessionPage>> {
    const { scope, projectId = '' } = request;
    const snapshot = await this.#snapshotFor(request);
    // A request that names no catalogue revision is accepted; one that names another than the
    // current is answered like an outdated index.
    const isCurrent = request.catalogRevision === undefined || request.catalogRevision === catalogRevision;
    if (!snapshot || !isCurrent) return errorResult('invalid_cursor');
    // A hidden project gets the same answer as one that does not exist.
    if (scope === 'project' && !projects.some(({ id, hidden }) => id === projectId && !hidden)) {
      return errorResult('project_not_found');
    }
    const visible = await this.#visible(snapshot, accountId, 'claude_code');
    const projectOf = this.#projectOfEntry(projects);
    // In `all_recent` a session without a project stays, as there is no project that could be
    // hidden; in a project its id has to match. Archived ones are left out of both.
    const entries = visible.filter((entry) => {
      const project = projectOf(entry);
      return !entry.archived && (scope === 'project' ? project?.id === projectId : !project?.hidden);
    });
    const toItem = (entry: SessionIndexEntry): WorkspaceSession => {
      const project = projectOf(entry);
      return { ...toSessionItem(entry), ...(project && { project: { projectId: project.id, name: project.name } }) };
    };
    // Written as JSON so that neighbouring parts cannot run together: "a" and "bc" differ from
    // "ab" and "c". The catalogue revision is in it, so a cursor given at 7 is refused at 8.
    const scopeText = JSON.stringify([accountId, scope, projectId, catalogRevision]);
    const page = pageOfSessions(entries, request, scopeText, snapshot, toItem);
    return page.ok ? succeeded({ ...page.data, catalogRevision }) : page;
  }

  /**
   * Answers in the order of the projects, with a count of 0 for those without sessions. The keys
   * are the ones that the groups of the same folders have, so the two lists can be matched.
   */
  async summarizeProjects(
    projects: readonly IndexedProject[],
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<{ projectId: string; count: number; matchedGroupKeys: string[] }[]> {
    const byProject = this.#inProjects(await this.#visibleNow(accountId, vendorType), projects);
    return projects.map(({ id }) => {
      const entries = byProject.get(id) ?? [];
      const directories = new Set(entries.map((entry) => entry.normalizedWorkingDirectory));
      return { projectId: id, count: entries.length, matchedGroupKeys: [...directories].map(groupKeyOf) };
    });
  }

  /** Folders with sessions that lie in none of the projects, the outer ones first. */
  async findUnmatchedProjectDirectories(
    projects: readonly IndexedProject[],
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<{ workingDirectory: string; normalizedWorkingDirectory: string; latestActivityAtMs: number }[]> {
    const projectOf = assignProjects(projects, this.#style);
    const latest = new Map<string, SessionIndexEntry>();
    for (const entry of (await this.#visibleNow(accountId, vendorType)).filter(this.#hasFolder)) {
      const directory = entry.normalizedWorkingDirectory;
      // The entries come latest first, so the first one of a folder already has its latest time,
      // and later ones can be passed over.
      if (!latest.has(directory) && !projectOf(directory)) latest.set(directory, entry);
    }
    // A folder's path is shorter than those of the folders in it, so sorting by length puts
    // `/work` before `/work/app`. Equal lengths go by the latest activity.
    return [...latest.values()]
      .map(({ workingDirectory, normalizedWorkingDirectory, updatedAtMs: latestActivityAtMs }) => ({
        workingDirectory,
        normalizedWorkingDirectory,
        latestActivityAtMs,
      }))
      .toSorted(
        (a, b) =>
          a.normalizedWorkingDirectory.length - b.normalizedWorkingDirectory.length ||
          b.latestActivityAtMs - a.latestActivityAtMs ||
          compareByLocale(b.normalizedWorkingDirectory, a.normalizedWorkingDirectory),
      );
  }

  /**
   * Undefined for archived sessions and for those without a folder of their own, even if a root
   * lies around them.
   */
  projectForEntry(
    entry: SessionIndexEntry,
    projects: readonly IndexedProject[],
  ): { projectId: string; name: string } | undefined {
    const project = this.#projectOfEntry(projects)(entry);
    return project && { projectId: project.id, name: project.name };
  }

  /** Archived sessions, and those of removed projects. */
  async findPutAway(projects: readonly IndexedProject[], accountId: string): Promise<SessionRef[]> {
    const projectOf = this.#projectOfEntry(projects);
    const entries = await this.#visibleNow(accountId);
    // Archived is asked first and apart, because projectOf gives no project for an archived
    // session.
    return entries.filter((entry) => entry.archived || projectOf(entry)?.hidden).map(({ session }) => session);
  }

  /**
   * Looks up one session without building the account's whole list.
   */
  async findSession(
    vendorType: VendorType,
    nativeSessionId: string,
    accountId?: string,
  ): Promise<SessionIndexEntry | undefined> {
    const isWanted = ({ session }: { session: SessionRef }) => isSameSession(session, { vendorType, nativeSessionId });
    const { entries } = await this.#snapshots.current();
    // Records and entries are narrowed down before they are joined, so no other session has its
    // folder compared on the disk.
    const records = (await this.#recordsOf(accountId))?.filter(isWanted);
    // Searched once more, since laying over brings in the account's other accepted sessions as
    // well.
    return (await this.#findShown(entries.filter(isWanted), accountId, records)).find(isWanted);
  }

  /** Whether its agent no longer has it. Nobody knows while the agent's sessions cannot be read. */
  async isGone(session: SessionRef, accountId: string): Promise<boolean> {
    const { entries, sourceHealth } = await this.#snapshots.current();
    const source = sourceHealth.sources.find(({ vendorType }) => vendorType === session.vendorType);
    // Laid over an empty list, the accepted sessions come out by themselves. One of them may not
    // be listed by its agent yet, which must not be taken for gone.
    const known = [...entries, ...this.#accepted.laidOver(accountId, [])];
    // If the source could not be read, the answer is false even though the session was not found.
    return source?.status === 'available' && !known.some((entry) => isSameSession(entry.session, session));
  }

  /** Whether other sessions work there, whoever has started them: a fork stays where it comes from. */
  async isSharedFolder({ session, normalizedWorkingDirectory: directory }: SessionIndexEntry): Promise<boolean> {
    const { entries } = await this.#snapshots.current();
    return entries.some(
      (other) => other.normalizedWorkingDirectory === directory && !isSameSession(other.session, session),
    );
  }

  /** The folder behind the key of a group with active sessions. */
  async resolveActiveWorkingDirectoryGroup(
    groupKey: string,
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<string | undefined> {
    const entries = (await this.#visibleNow(accountId, vendorType)).filter(this.#hasFolder);
    const directory = findDirectory(entries, groupKey);
    // findDirectory also takes a stored path; comparing the key again makes sure that a key was
    // given and not a path.
    if (!directory || groupKeyOf(directory) !== groupKey) return undefined;
    return entries.find((entry) => entry.normalizedWorkingDirectory === directory)?.workingDirectory;
  }

  // ---- What an account sees ----

  async #visibleNow(accountId?: string, vendorType?: VendorType): Promise<readonly SessionIndexEntry[]> {
    return this.#visible(await this.#snapshots.current(), accountId, vendorType);
  }

  /**
   * Undefined means that the caller has seen another revision than the current one. Each listing
   * turns that into its refusal before it looks at any session.
   */
  async #snapshotFor({ reloadIndex, indexRevision }: ListRequest): Promise<SessionIndexSnapshot | undefined> {
    const snapshot = await (reloadIndex ? this.#snapshots.reload() : this.#snapshots.current());
    return indexRevision === undefined || indexRevision === snapshot.revision ? snapshot : undefined;
  }

  async #visible(
    snapshot: SessionIndexSnapshot,
    accountId?: string,
    vendorType?: VendorType,
  ): Promise<readonly SessionIndexEntry[]> {
    // The records are read each time, so a change in them is noticed. The remembered list is used
    // again only if the store hands out the very same array as before.
    const records = await this.#recordsOf(accountId);
    const find = () => this.#findShown(snapshot.entries, accountId, records);
    // The promise is remembered, so requests that arrive together wait for one search. The vendor
    // is filtered afterwards, so one remembered list serves each of them. Without a vendor the
    // same array comes back, and #inProjects needs that to find its own answer again.
    const shown = await this.#shown.to([snapshot, accountId, records], find);
    return vendorType ? shown.filter(({ session }) => session.vendorType === vendorType) : shown;
  }

  async #recordsOf(accountId: string | undefined): Promise<readonly SessionOwnershipRecord[] | undefined> {
    const { ownership } = this.#options;
    // Three cases: no store gives undefined, which means that nothing is held back; a store
    // without an account gives no records and so no owned sessions; with an account its own
    // records count.
    return ownership && (accountId ? (await ownership.read(accountId)).sessions : []);
  }

  async #findShown(
    entries: readonly SessionIndexEntry[],
    accountId: string | undefined,
    records: readonly SessionOwnershipRecord[] | undefined,
  ): Promise<SessionIndexEntry[]> {
    const owned = records ? await this.#ownedBy(records, entries) : [...entries];
    // Ordered last, because records and accepted sessions bring times of their own that the
    // snapshot's order knows nothing about.
    return inIndexOrder(accountId ? this.#accepted.laidOver(accountId, owned) : owned);
  }

  /**
   * Keeps the entries that a record names and puts the record's time in place of the agent's. An
   * entry without a record becomes an empty array, which `flat` removes while the others keep
   * their order.
   */
  async #ownedBy(
    sessions: readonly SessionOwnershipRecord[],
    entries: readonly SessionIndexEntry[],
  ): Promise<SessionIndexEntry[]> {
    const records = new Map(sessions.map((record) => [sessionHostKey(record.session), record]));
    const owned = entries.map(async (entry) => {
      const record = records.get(sessionHostKey(entry.session));
      if (!record) return [];
      const { workingDirectory, lastActivityAt: updatedAtMs, creditExhaustions } = record;
      // Equal paths are settled without a look at the disk. If they differ but mean the same
      // folder, the user's spelling replaces the agent's, and the normalised one has to change
      // with it or the session would be grouped elsewhere.
      const isChosen =
        workingDirectory !== entry.workingDirectory && (await this.#isSameFolder(workingDirectory, entry));
      return {
        ...entry,
        ...(isChosen && {
          workingDirectory,
          normalizedWorkingDirectory: normalizeWorkingDirectory(workingDirectory, this.#style),
        }),
        updatedAtMs,
        ...(creditExhaustions.length > 0 && { creditExhaustions }),
      };
    });
    return (await Promise.all(owned)).flat();
  }

  // ---- Folders ----

  /** An agent tells the real path of a folder that the user has chosen through a link, or nothing. */
  async #isSameFolder(chosen: string, { workingDirectory, normalizedWorkingDirectory }: SessionIndexEntry) {
    // The agent has told no folder, so nothing speaks against the one in the record.
    if (workingDirectory.trim() === '') return true;
    // While its share is silent, a session stays where it was.
    if (!this.#realPaths.has(chosen) && (await folderLooks.find(chosen)) === undefined) return true;
    // Nothing is awaited between looking for the promise and storing it, so a second caller finds
    // the first one's.
    const real = this.#realPaths.get(chosen) ?? realPathOf(chosen);
    this.#realPaths.set(chosen, real);
    // A record with `/link/app` whose real path is `/disk/app` fits an agent that tells
    // `/disk/app`.
    return normalizeWorkingDirectory(await real, this.#style) === normalizedWorkingDirectory;
  }

  /** Neither the home nor one that nobody chose. */
  readonly #isInFolder = ({ normalizedWorkingDirectory: directory }: SessionIndexEntry): boolean =>
    directory !== '' && !this.#isUnchosen(directory);

  /**
   * Archived sessions fail here, so whatever counts by project leaves them out.
   */
  readonly #hasFolder = (entry: SessionIndexEntry): boolean => !entry.archived && this.#isInFolder(entry);

  #isUnchosen(directory: string): boolean {
    const isImplicit = () => this.#options.isImplicitWorkingDirectory?.(directory, this.#style) ?? false;
    // `??` and not `||`, because a remembered false is an answer too and must not lead to asking
    // again.
    const isUnchosen = this.#unchosen.get(directory) ?? (directory === this.#home || isImplicit());
    this.#unchosen.set(directory, isUnchosen);
    return isUnchosen;
  }

  /**
   * Sorts the sessions into projects once and keeps the result while the same two arrays are
   * passed. Asking for 300 projects in turn then costs one grouping and 300 lookups.
   */
  #inProjects(entries: readonly SessionIndexEntry[], projects: readonly IndexedProject[]) {
    return this.#byProject.to([entries, projects], () => {
      const projectOf = assignProjects(projects, this.#style);
      return Map.groupBy(
        entries.filter(this.#hasFolder),
        ({ normalizedWorkingDirectory }) => projectOf(normalizedWorkingDirectory)?.id,
      );
    });
  }

  /**
   * The roots are sorted when this is called and folders are remembered in the function it
   * returns, so a loop should fetch that function once and use it for all its entries.
   */
  #projectOfEntry(projects: readonly IndexedProject[]): (entry: SessionIndexEntry) => IndexedProject | undefined {
    const projectOf = assignProjects(projects, this.#style);
    return (entry) => (this.#hasFolder(entry) ? projectOf(entry.normalizedWorkingDirectory) : undefined);
  }
}

/** Answers a question that comes again as before. */
class LastAnswer<Answer> {
  #last: { question: readonly unknown[]; answer: Answer } | undefined;

  to(question: readonly unknown[], find: () => Answer): Answer {
    // Also true the first time, when there is no last question. If `find` throws, the earlier
    // question and answer stay as they were.
    if (!this.#last?.question.every((part, index) => part === question[index]))
      this.#last = { question, answer: find() };
    return this.#last.answer;
  }

  forget(): void {
    this.#last = undefined;
  }
}

/**
 * Pages sessions under a scope text that has to be the same for each page of a listing, since a
 * cursor made under another is refused as invalid.
 */
function pageOfSessions<Item extends SessionListEntry>(
  entries: readonly SessionIndexEntry[],
  request: PageRequest,
  scope: string,
  snapshot: SessionIndexSnapshot,
  toItem: (entry: SessionIndexEntry) => Item,
) {
  const page = pageOf(entries, request, { revision: snapshot.revision, kind: 'sessions', scope }, placeOfSession);
  return page ? succeeded(answer(page, toItem, snapshot)) : errorResult('invalid_cursor');
}

/**
 * Only the entries on the page are converted. The revision goes along so that the caller can send
 * it back and learn whether the list has changed.
 */
const answer = <Entry, Item>(
  { items, ...rest }: Page<Entry>,
  toItem: (entry: Entry) => Item,
  { revision: indexRevision, sourceHealth }: SessionIndexSnapshot,
) => ({ items: items.map(toItem), ...rest, indexRevision, sourceHealth });
