/** The sidebar's lists over the program's own index, projects and pins, while the user and others change them. */
import { assert, historiesOf, on, settled, takeFrom, type World } from '#pages/kit/testing/histories.ts';
import { createAccountChat } from '#pages/local-cli-chat/chat.ts';
import { recentSessions, type SessionGroupSelector } from '#pages/local-cli-chat/index.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { quietPorts } from '#pages/local-cli-chat/testing/quiet-ports.ts';
import { SessionIndex, type SessionIndexOptions } from '#main/local-cli-chat/history/session-index.ts';
import type { SessionIndexEntry } from '#main/local-cli-chat/history/session-entry.ts';
import { ProjectCoordinator, type ProjectStore } from '#main/local-cli-chat/projects/index.ts';
import { SessionPinCoordinator } from '#main/local-cli-chat/session-pins/session-pin-coordinator.ts';
import type { SessionPinStore } from '#main/local-cli-chat/session-pins/session-pin-store.ts';
import { errorResult, type SessionListEntry, type SessionRef, succeeded } from '#shared-types/local-cli-chat/codecs.ts';

const ACCOUNT = 'ann';
/**
 * Calls and events with these names are held back, and a history lets them through one by one, in
 * any order for the calls.
 */
const reads = ['listSessionGroups', 'listSessions', 'listProjects', 'listPinnedSessions', 'getSnapshot'];
const changes = [
  'setSessionPinned',
  'createProject',
  'updateProject',
  'renameSession',
  'archiveSession',
  'unarchiveSession',
];
/**
 * The first 24 sessions go round the first three folders, eight to each. The last folder has none
 * until a step puts one there. One folder lies inside another, and the one below /chats/ counts as
 * implicit.
 */
const folders = ['/work', '/work/inner', '/chats/1', '/new'];
const held = new Set(['event', ...reads, ...changes, 'deleteSession']);

/** Of one account, on no disk. */
function storeOf<Document extends object>(document: Document) {
  // Reads and updates hand out clones, so nobody can alter the stored document from outside. A
  // change that returns undefined leaves it as it was, even if it has modified the clone it was
  // given.
  let current = document;
  return {
    read: async () => structuredClone(current),
    async update(_: string, change: (document: Document) => Document | undefined) {
      current = change(structuredClone(current)) ?? current;
      return structuredClone(current);
    },
  };
}

function createWorld(): World {
  const host = new FakeHost((name) => held.has(name));
  let [time, count] = [0, 0];
  // Sessions, projects and pins share this counter. Each call gives a higher number than the last,
  // so no two moments are equal and an order by time has no ties.
  const now = () => ++time;
  let entries: SessionIndexEntry[] = [];
  function add(folder: string): void {
    // The first id is s0.1 and the 24th is s23.24. The length can fall after a deletion, but the
    // count never does, so the id of a deleted session does not return.
    const session = { vendorType: 'claude_code' as const, nativeSessionId: `s${entries.length}.${++count}` };
    const place = { workingDirectory: folder, normalizedWorkingDirectory: folder };
    const facts = {
      titleSource: 'native',
      updatedAtMs: now(),
      archived: false,
      locator: { kind: 'claude_sdk' },
    } as const;
    entries.push({ session, title: `title ${count}`, ...place, ...facts });
  }
  for (let each = 0; each < 24; each++) add(folders[each % 3]!);

  const isImplicitWorkingDirectory = (folder: string) => folder.startsWith('/chats/');
  // The index gets copies, so a rename or an archiving does not reach what it has already read. It
  // takes a new reload, which publish brings about.
  const copies = () => entries.map((entry) => ({ ...entry }));
  const sessionIndex = new SessionIndex({
    readers: [{ readIndex: async () => ({ vendorType: 'claude_code', status: 'available', entries: copies() }) }],
    homeDirectory: '/home/ann',
    isImplicitWorkingDirectory,
  } satisfies SessionIndexOptions);
  const projectStore = storeOf({ version: 1, revision: 0, projects: [] }) as unknown as ProjectStore;
  const projects = new ProjectCoordinator({ store: projectStore, sessionIndex, now });
  const store = storeOf({ version: 1, revision: 0, sessions: [] }) as unknown as SessionPinStore;
  const pins = new SessionPinCoordinator({
    store,
    projects: projectStore,
    sessionIndex,
    isImplicitWorkingDirectory,
    now,
  });

  async function publish(): Promise<void> {
    // The reload is awaited before the event goes out, so whoever hears of a revision can already
    // read it from the index.
    host.emit({ type: 'session_index.invalidated', indexRevision: await sessionIndex.reload() });
  }
  // Wraps a change to one session as an answer of the host. The session is looked up when the
  // request is answered, not when it is made, so one that others have deleted meanwhile gives an
  // error. The event is emitted before the answer returns.
  const changing =
    <Input extends { session: SessionRef }>(change: (entry: SessionIndexEntry, input: Input) => unknown) =>
    async (input: Input) => {
      const entry = entries.find(({ session }) => session.nativeSessionId === input.session.nativeSessionId);
      if (!entry) return errorResult('native_session_missing');
      change(entry, input);
      await publish();
      return succeeded(undefined);
    };
  // Puts a new array in place of the old one, so the entries have to be read through the variable
  // at the time of use, as copies does.
  const remove = (entry: SessionIndexEntry) => void (entries = entries.filter((other) => other !== entry));
  Object.assign(host.answers, {
    listSessionGroups: (input) => sessionIndex.listSessionGroups(input),
    // Only the project scope needs the project definitions, and they are fetched anew for every
    // such call, so a list follows the projects as they are when it is answered.
    listSessions: async ({ scope, projectId = '', ...page }) =>
      scope === 'project'
        ? sessionIndex.listProjectSessions({ ...page, projectId }, await projects.definitions(ACCOUNT))
        : sessionIndex.listSessions({ ...page, scope }),
    listProjects: async () => succeeded(await projects.list(ACCOUNT)),
    createProject: ({ name, workingDirectory = '' }) =>
      projects.create(ACCOUNT, name, workingDirectory).then(succeeded, () => errorResult('project_root_conflict')),
    updateProject: async (change) => succeeded(await projects.update(ACCOUNT, change)),
    listPinnedSessions: async () => succeeded(await pins.list(ACCOUNT)),
    setSessionPinned: ({ session, pinned }) =>
      pins.setPinned(ACCOUNT, session, pinned).then(succeeded, () => errorResult('native_session_missing')),
    renameSession: changing((entry, { name }: { session: SessionRef; name: string }) => (entry.title = name)),
    archiveSession: changing((entry) => (entry.archived = true)),
    unarchiveSession: changing((entry) => (entry.archived = false)),
    deleteSession: changing(remove),
  } satisfies FakeHost['answers']);

  let chat = open();
  function open() {
    const opened = createAccountChat(quietPorts(host));
    // Not awaited, because its requests are held until a step answers them; waiting here would
    // block the history that has to answer.
    void opened.surface.initialize();
    return opened;
  }
  // A function rather than a constant, since settle replaces the chat and later calls have to
  // reach the new one.
  const surface = () => chat.surface;
  const ofProject = ({ id, name }: { id: string; name: string }): SessionGroupSelector => ({
    scope: 'project',
    groupKey: `project:${id}`,
    displayName: name,
    projectId: id,
  });
  // Built anew at each use from what the page shows at that moment: recent sessions, then each
  // project, then each archived group. An archived group without a working directory uses its key
  // instead.
  const selectors = (): SessionGroupSelector[] => [
    recentSessions,
    ...surface().projectCatalog.value.projects.map(ofProject),
    ...surface().groupPages.value.archived.items.map(({ groupKey, displayName, workingDirectory = groupKey }) => ({
      scope: 'archived' as const,
      groupKey,
      displayName,
      workingDirectory,
    })),
  ];
  const rowsOf = (selector: SessionGroupSelector) => surface().sessionListFor(selector).items;
  // A session that is both listed and pinned is among these rows more than once, so either of its
  // rows can be picked.
  const onRow = (act: (row: SessionListEntry) => unknown) => (pick: number) =>
    on([...selectors().flatMap(rowsOf), ...surface().pinnedSessions.value.sessions], pick * 7, (row) => void act(row));
  // Changes an entry behind the page's back: no request is made, and the page learns of it only
  // through the published event.
  const onEntry = (act: (entry: SessionIndexEntry) => unknown) => (pick: number) =>
    on(entries, pick * 5, (entry) => {
      act(entry);
      void publish();
    });

  // The user's steps go through the surface and are not awaited, as their requests stay open until
  // an answer step. Those that begin with "others" change the entries directly and then publish.
  // An answer step can pick among the waiting requests, while events leave strictly in the order
  // in which they came.
  const steps: World['steps'] = {
    load: [3, (pick) => on(selectors(), pick, (selector) => void surface().loadSessions(selector))],
    more: [2, (pick) => on(selectors(), pick, (selector) => void surface().loadSessions(selector, { append: true }))],
    pin: [2, onRow(({ session }) => surface().setSessionPinned(session, true))],
    unpin: [1, onRow(({ session }) => surface().setSessionPinned(session, false))],
    archive: [2, onRow(({ session }) => surface().archiveSession(session))],
    restore: [2, onRow(({ session, archived }) => archived && surface().unarchiveSession(session))],
    rename: [1, onRow(({ session }) => surface().renameSession(session, `name ${++count}`))],
    delete: [0.5, onRow(({ session }) => surface().deleteSession(session))],
    hide: [
      0.5,
      (pick) =>
        on(
          surface().projectCatalog.value.projects,
          pick,
          ({ id, hidden }) => void surface().updateProject(id, { hidden: !hidden }),
        ),
    ],
    create: [
      1.5,
      (pick) => void surface().createProject(`project ${++count}`, { workingDirectory: folders[pick % 4] }),
    ],
    leave: [0.5, () => surface().disposePage()],
    enter: [1, () => void surface().initialize()],
    othersBegin: [
      1,
      (pick) => {
        // With a pick of 7 this is folders[3], which is /new.
        add(folders[pick % 4]!);
        void publish();
      },
    ],
    othersRename: [0.5, onEntry((entry) => (entry.title = `theirs ${++count}`))],
    othersArchive: [0.5, onEntry((entry) => (entry.archived = !entry.archived))],
    othersDelete: [0.5, onEntry(remove)],
    answer: [25, (pick) => takeFrom(host.requests, pick)?.answer()],
    event: [12, () => host.events.length > 0 && host.listener?.(host.events.shift()!)],
    rest: [1, rest],
  };

  async function rest(): Promise<void> {
    for (let quiet = 0, rounds = 0; quiet < 3; rounds++) {
      assert(rounds < 300, 'the lists never come to rest');
      // One empty round is not enough, because handling an answer may lead to new requests. Three
      // in a row are needed, and anything that waits sets the count back to 0.
      quiet = host.events.length + host.requests.length === 0 ? quiet + 1 : 0;
      // Taking the whole batch out first leaves whatever is added meanwhile for the next round.
      for (const event of host.events.splice(0)) host.listener?.(event);
      for (const request of host.requests.splice(0)) request.answer();
      await settled();
    }
  }

  /** What a page shows that has listened all the time is what one shows that is opened anew. */
  async function settle(): Promise<void> {
    // A leave step may have disposed of the page, so it is entered again before anything is
    // compared.
    void surface().initialize();
    await rest();
    // The user may have loaded more rows than a new page does at first. The counts tell how far
    // each list of the new page has to be loaded.
    const shown = selectors().map((selector) => ({ selector, count: rowsOf(selector).length }));
    const before = viewOf(shown);
    chat.end();
    chat = open();
    await rest();
    for (const { selector, count: wanted } of shown) {
      void surface().loadSessions(selector);
      await rest();
      // Stops at the wanted number of rows or at the end of the list. Without the second condition
      // a list that comes out shorter would be asked for more forever; as it is, the comparison
      // below reports it.
      while (rowsOf(selector).length < wanted && surface().sessionListFor(selector).hasMore) {
        void surface().loadSessions(selector, { append: true });
        await rest();
      }
    }
    const anew = viewOf(shown);
    for (const [part, text] of Object.entries(before))
      assert(text === anew[part], `${part} ${text}\nnot ${anew[part]}`);
    chat.end();
  }

  function viewOf(shown: readonly { selector: SessionGroupSelector; count: number }[]): Record<string, string> {
    const { projectCatalog, pinnedSessions, groupPages } = surface();
    // Cut to the old page's count, as loading may bring more than was wanted: if 3 rows were shown
    // and the new page has 5, only the first 3 are compared.
    const lists = shown.map(({ selector, count: rows }) => [
      `${selector.scope} ${selector.groupKey}`,
      rowsOf(selector).slice(0, rows),
    ]);
    const parts = {
      projects: projectCatalog.value.projects,
      pinned: pinnedSessions.value.sessions,
      groups: [groupPages.value.active.items, groupPages.value.archived.items],
      ...Object.fromEntries(lists),
    };
    // Text freezes the state at this moment, so the view of the old page survives its end, and a
    // difference can be reported part by part.
    return Object.fromEntries(Object.entries(parts).map(([part, value]) => [part, JSON.stringify(value)]));
  }

  // Nothing is checked between steps; the lists are compared only once all is at rest.
  return { steps, check: () => {}, settle };
}

export const { findFailure } = historiesOf(createWorld);
