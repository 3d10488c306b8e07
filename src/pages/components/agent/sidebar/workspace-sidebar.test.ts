// @vitest-environment happy-dom
import { expect, it, onTestFinished } from 'vitest';
import { effectScope, nextTick } from 'vue';
import {
  succeeded,
  type Project,
  type SessionGroup,
  type SessionListEntry,
} from '#shared-types/local-cli-chat/codecs.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { useLocalCliProjectPresentation } from './project-presentation.ts';
import type { SidebarSessionRow } from './rows.ts';
import { isPathWithinDirectory, isSameWorkingDirectory } from './working-directories.ts';
import { createWorkspaceSidebarModel } from './workspace-sidebar.ts';

const HOUR = 3_600_000;
/**
 * The frame of a healthy last page. Answers spread it first, so that a list with more to come can
 * override hasMore.
 */
const page = { hasMore: false, indexRevision: '1', sourceHealth: { status: 'available' as const, sources: [] } };

/**
 * An hour old unless a test says otherwise. That is beyond the half hour within which a list
 * unfolds by itself, so lists stay folded until a test unfolds them or makes an entry newer.
 */
const entry = (name: string, changes: Partial<SessionListEntry> = {}): SessionListEntry => ({
  session: { vendorType: 'claude_code', nativeSessionId: name },
  vendorType: 'claude_code',
  persistenceMode: 'persistent',
  title: name,
  titleSource: 'native',
  workingDirectory: '/work',
  updatedAt: new Date(Date.now() - HOUR).toISOString(),
  archived: false,
  ...changes,
});
/**
 * The id is also the name and the only root: project('shop', 1) works in /shop. Of projects that
 * are equally pinned, the one with the higher createdAt stands first.
 */
const project = (id: string, createdAt: number, changes: Partial<Project> = {}): Project => ({
  id,
  name: id,
  rootPaths: [`/${id}`],
  createdAt,
  updatedAt: createdAt,
  pinned: false,
  hidden: false,
  count: 1,
  matchedGroupKeys: [],
  ...changes,
});

interface Found {
  readonly projects?: Project[];
  readonly recent?: SessionListEntry[];
  readonly pinned?: SessionListEntry[];
  readonly archived?: SessionGroup[];
  /** By project, a page at a time. */
  readonly sessions?: Record<string, SessionListEntry[][]>;
}

/**
 * Starts a chat page on a fake host and builds the sidebar model on it. The answers have to be in
 * place before the page starts, because the model begins to read as soon as it is created. A test
 * that needs other answers later replaces them on the returned host.
 */
async function open(
  { projects = [], recent = [], pinned = [], archived = [], sessions = {} }: Found,
  host = new FakeHost(),
) {
  host.answers.listProjects = () => succeeded({ revision: 1, projects });
  host.answers.listPinnedSessions = () =>
    succeeded({ revision: 1, sessions: pinned.map((session) => ({ ...session, pinnedAt: 1 })) });
  host.answers.listSessionGroups = (input) =>
    succeeded({ ...page, items: input?.scope === 'archived' ? archived : [] });
  host.answers.listSessions = (input) => {
    // The cursor is the index of a page in the project's list, and none means the first. With two
    // pages the first answer says hasMore with nextCursor '1'; for cursor '1' next is 2, which is
    // not below 2, so the answer ends the list.
    const { projectId = '', cursor = '0', scope } = input ?? {};
    if (scope === 'recent') return succeeded({ ...page, items: recent });
    const pages = sessions[projectId] ?? [];
    const next = Number(cursor) + 1;
    const rest = next < pages.length ? { hasMore: true, nextCursor: String(next) } : {};
    return succeeded({ ...page, items: pages[Number(cursor)] ?? [], ...rest });
  };
  const { chat } = await startChatPage(host);
  // The model registers watchers and a timer for disposal, which takes a scope where there is no
  // component. Stopping it after the test ends them.
  const scope = effectScope();
  const sidebar = scope.run(createWorkspaceSidebarModel)!;
  onTestFinished(() => scope.stop());
  // From here on the first reading of the recent list is over, so tests start from a filled
  // sidebar.
  await expect.poll(() => sidebar.recentState.status).toBe('ready');
  return { host, chat, sidebar };
}

const titles = (rows: readonly SidebarSessionRow[]) => rows.map(({ title }) => title);

// The hidden project is missing, and the pinned one leads in spite of its lowest createdAt. 'kept'
// is in both answers but shows only among the pinned rows, and the ephemeral 'secret' shows
// nowhere. The archived folder /old/part takes the name of the project around it, /elsewhere keeps
// its own, and the 'recent' group is no project.
it('sorts sessions into what is pinned, projects and the rest', async () => {
  const { host, sidebar } = await open({
    projects: [
      project('old', 1),
      project('new', 2),
      project('first', 0, { pinned: true }),
      project('gone', 3, { hidden: true }),
    ],
    recent: [entry('a'), entry('kept'), entry('secret', { persistenceMode: 'ephemeral' })],
    pinned: [entry('kept')],
    archived: [
      { groupKey: 'x', displayName: 'x', workingDirectory: '/old/part', count: 1 },
      { groupKey: 'y', displayName: 'y', workingDirectory: '/elsewhere', count: 1 },
      { groupKey: 'recent', displayName: 'recent', count: 1 },
    ],
  });
  expect(sidebar.projects.map(({ displayName }) => displayName)).toEqual(['first', 'new', 'old']);
  expect(sidebar.archivedProjects.map(({ displayName }) => displayName)).toEqual(['old', 'y']);
  expect([titles(sidebar.pinnedSessions), titles(sidebar.recentSessions)]).toEqual([['kept'], ['a']]);
  // The title spells out what was asked for, which proves the scope and the folder of the request.
  // The archived group without a project sends its group key 'recent' in place of a folder.
  host.answers.listSessions = ({ scope, workingDirectory } = { scope: 'recent', pageSize: 1 }) =>
    succeeded({ ...page, items: [entry(`${scope} ${workingDirectory}`)] });
  await sidebar.toggleProject(sidebar.archivedRecent!);
  expect(titles(sidebar.archivedRecent!.sessions)).toEqual(['archived recent']);
});

it('shows a new chat at once, where it belongs, until the host lists it', async () => {
  const { host, chat, sidebar } = await open({ projects: [project('shop', 1)] });
  // Empty for now, so the host does not know the chat yet. The answer below hands out this same
  // array, and a later push is enough to list it.
  const lists: SessionListEntry[] = [];
  const answerBefore = host.answers.listSessions!;
  host.answers.listSessions = (input, order) =>
    input?.projectId ? succeeded({ ...page, items: lists }) : answerBefore(input, order);
  // The trailing slash is deliberate: /shop/ and the root /shop have to count as one folder.
  await chat.startNewChat({ workingDirectory: '/shop/' });
  chat.updateText('fix the till');
  // Not awaited yet, because the row has to be there while the message is still under way.
  const sent = chat.send({ selection: { supplierId: 's', modelId: 'm' } });
  const shop = () => sidebar.projects[0]!;
  await expect.poll(() => shop().isExpanded).toBe(true);
  expect(shop().sessions).toMatchObject([{ title: 'fix the till', thinking: true }]);
  expect(sidebar.activeSessionKey).toBe(shop().sessions[0]!.key);
  expect(sidebar.recentSessions).toEqual([]);

  await sent;
  // The entry carries the session that the host made for this chat but another title. If 'till' is
  // the only row afterwards, the entry has replaced the pending row and does not stand beside it.
  lists.push({ ...entry('till'), session: host.sessions[0]!.ref });
  await chat.reloadIndexViews();
  expect(titles(shop().sessions)).toEqual(['till']);
});

it('marks the project in which a new chat is going to work, as long as it is listed', async () => {
  const { host, chat, sidebar } = await open({ projects: [project('shop', 1), project('code', 2)] });
  const presentation = useLocalCliProjectPresentation();
  presentation.beginIn('/shop');
  // Unfolding another project selects its group in the chat store, yet the mark has to stay on the
  // folder chosen with beginIn.
  await sidebar.toggleProject(sidebar.projects.find(({ displayName }) => displayName === 'code')!);
  expect([sidebar.activeProjectGroupKey, chat.activeWorkingDirectory]).toEqual(['project:shop', '/shop']);
  // The project is now hidden, as if it had been removed elsewhere. A watcher of the model answers
  // that by choosing no folder, and it runs only after the tick awaited below.
  host.answers.listProjects = () => succeeded({ revision: 2, projects: [project('shop', 1, { hidden: true })] });
  await chat.loadProjects();
  await nextTick();
  expect([sidebar.activeProjectGroupKey, chat.activeWorkingDirectory]).toEqual([undefined, undefined]);
});

// The chat lies in /code/shop/till, inside both roots. The archive shows it under 'code', as
// 'shop' is hidden, but the longest root around it is /code/shop, so 'shop' is the project that
// has to come back. It then stands first, being the newer one.
it('a chat that is taken back brings its removed project along', async () => {
  const projects = [project('code', 1), project('shop', 2, { rootPaths: ['/code/shop'], hidden: true })];
  const archived = [{ groupKey: 'x', displayName: 'till', workingDirectory: '/code/shop/till', count: 1 }];
  const { host, sidebar } = await open({ projects, archived });
  host.answers.listSessions = () => succeeded({ ...page, items: [entry('a', { archived: true })] });
  // Unfolding reads the archived sessions; without it there would be no row to restore.
  await sidebar.toggleProject(sidebar.archivedProjects[0]!);
  host.answers.unarchiveSession = () => succeeded(undefined);
  host.answers.updateProject = ({ projectId, hidden }) =>
    succeeded({
      revision: 2,
      projects: projects.map((one) => (one.id === projectId ? { ...one, hidden: hidden! } : one)),
    });
  await sidebar.restoreSession(sidebar.archivedProjects[0]!.sessions[0]!);
  expect(sidebar.projects.map(({ displayName }) => displayName)).toEqual(['shop', 'code']);
});

// Paging goes from 'ab' to 'abc'. After folding and unfolding only 'ab' may show, and hasMore has
// to be true again although the last page had been reached before, or the way back to 'c' would be
// gone.
it('a list that is folded begins as short as at first', async () => {
  const { sidebar } = await open({
    projects: [project('shop', 1, { count: 0 })],
    sessions: { shop: [[entry('a'), entry('b')], [entry('c')]] },
  });
  const shop = () => sidebar.projects[0]!;
  const shown = () => [titles(shop().sessions).join(''), shop().sessionState.hasMore];
  await sidebar.toggleProject(shop());
  expect(shown()).toEqual(['ab', true]);
  await sidebar.loadMoreProjectSessions(shop());
  expect(shown()).toEqual(['abc', false]);
  await sidebar.toggleProject(shop());
  await sidebar.toggleProject(shop());
  expect(shown()).toEqual(['ab', true]);
  await sidebar.loadMoreProjectSessions(shop());
  expect(shown()).toEqual(['abc', false]);
});

// The first two pages hold nothing but pinned sessions, which the project does not repeat. The
// model has to read on by itself until 'c' gives it a row, and then stop: hasMore stays true
// because 'd' was not fetched.
it('a project whose newest sessions are all pinned shows the next ones', async () => {
  const { sidebar } = await open({
    projects: [project('shop', 1, { count: 0 })],
    pinned: [entry('a'), entry('b')],
    sessions: { shop: [[entry('a')], [entry('b')], [entry('c')], [entry('d')]] },
  });
  await sidebar.toggleProject(sidebar.projects[0]!);
  // Polled, since the further pages are fetched by a watcher for which toggleProject does not
  // wait.
  await expect.poll(() => titles(sidebar.projects[0]!.sessions)).toEqual(['c']);
  expect(sidebar.projects[0]!.sessionState.hasMore).toBe(true);
});

/**
 * Changes for entry(), counted back from now, so that the cases do not depend on the clock.
 */
const minutesAgo = (minutes: number) => ({ updatedAt: new Date(Date.now() - minutes * 60_000).toISOString() });

// The list with the newest entry wins: 10 minutes beat 20 in either direction. In the last case 31
// and 45 minutes are both past the limit of 30, and nothing unfolds. A project's key is its place,
// 'active:', followed by its group key.
it.each([
  { name: 'the newest work', recent: 20, shop: 10, unfolded: ['active:project:shop'] },
  { name: 'recent sessions', recent: 10, shop: 20, unfolded: ['recent'] },
  { name: 'nothing that is older than half an hour', recent: 31, shop: 45, unfolded: [] },
])('after the sign-in unfolds $name', async ({ recent, shop, unfolded }) => {
  const { sidebar } = await open({
    projects: [project('shop', 1)],
    recent: [entry('a', minutesAgo(recent))],
    sessions: { shop: [[entry('b', minutesAgo(shop))]] },
  });
  await expect.poll(() => sidebar.projects[0]!.sessionState.status).toBe('ready');
  const open_ = [sidebar.recentExpanded && 'recent', ...sidebar.projects.map((group) => group.isExpanded && group.key)];
  expect(open_.filter(Boolean)).toEqual(unfolded);
});

// The second model has a scope of its own but reads the same expansion state. If folding were kept
// inside a model, this one would start with its lists folded.
it('finds its lists as they were left when the user comes back from pages without a sidebar', async () => {
  const { sidebar } = await open({ projects: [project('shop', 1)], recent: [entry('a')] });
  sidebar.toggleRecent();
  await sidebar.toggleProject(sidebar.projects[0]!);
  const scope = effectScope();
  const later = scope.run(createWorkspaceSidebarModel)!;
  onTestFinished(() => scope.stop());
  expect([later.recentExpanded, later.projects[0]!.isExpanded]).toEqual([true, true]);
});

it('unfolds the list in use also when it is read anew at that moment', async () => {
  let readings = 0;
  // Lets the first reading of sessions through, for which open() waits, and holds back those after
  // it. The name is tested first, so other requests do not count.
  const host = new FakeHost((name) => name === 'listSessions' && ++readings > 1);
  const sessions = { shop: [[entry('a', minutesAgo(5))]] };
  const { chat, sidebar } = await open({ projects: [project('shop', 1)], sessions }, host);
  const isOpen = () => sidebar.projects[0]!.isExpanded;
  // Asks for the list again while its first reading is still held back, so two requests for the
  // same list are open.
  void chat.loadSessions(sidebar.projects[0]!.selector);
  expect(host.requests).toHaveLength(2);
  host.requests[0]!.answer();
  // Gives pending promises time to finish. Otherwise the list could be folded merely because
  // nothing had run yet.
  await new Promise((resolve) => setTimeout(resolve));
  expect(isOpen()).toBe(false);
  host.requests[1]!.answer();
  await expect.poll(isOpen).toBe(true);
});

// Windows paths ignore case, the direction of slashes, a closing slash and the long-path prefix;
// with POSIX paths case counts. Two empty paths are equal as text but name no folder, so they are
// not the same one.
it.each([
  ['C:\\Code\\Shop\\', 'c:/code/shop', true],
  ['\\\\?\\C:\\code', 'C:\\code', true],
  ['\\\\?\\UNC\\server\\share', '\\\\server\\share', true],
  ['/code/Shop', '/code/shop', false],
  ['', '', false],
])('%s and %s are the same folder: %s', (a, b, same) => expect(isSameWorkingDirectory(a, b)).toBe(same));

// /code/shopping begins with the text /code/shop but is its neighbour, so comparing beginnings
// would not do.
it.each([
  ['/code/shop', '/code/shop/till', true],
  ['/code/shop', '/code/shopping', false],
  ['/', '/anything', true],
])('%s contains %s: %s', (root, path, contains) => expect(isPathWithinDirectory(root, path)).toBe(contains));

// The project was not unfolded by hand. The new chat has to bring about the reading of its list,
// or 'hello' would stand there alone.
it('a chat that begins in a folded project stands above the sessions that are there', async () => {
  const projects = [project('one', 1, { count: 0 })];
  const { chat, sidebar } = await open({ projects, sessions: { one: [[entry('earlier')]] } });
  await chat.startNewChat({ workingDirectory: '/one' });
  chat.updateText('hello');
  await chat.send({ selection: { supplierId: 's', modelId: 'm' } });
  await expect.poll(() => titles(sidebar.projects[0]!.sessions)).toEqual(['hello', 'earlier']);
});

it('a chat that is opened from elsewhere unfolds its list, unless it is seen already', async () => {
  const there = [entry('one'), entry('two'), entry('kept')];
  const pinned = [entry('kept')];
  const { chat, sidebar } = await open({ projects: [project('shop', 1)], sessions: { shop: [there] }, pinned });
  const shop = () => sidebar.projects[0]!;
  await expect.poll(() => shop().sessionState.status).toBe('ready');
  // 'kept' is also in the project's list, but its pinned row is in view already, so nothing has to
  // unfold.
  await chat.selectSession(there[2]!);
  expect(shop().isExpanded).toBe(false);
  await chat.selectSession(there[0]!);
  expect(shop().isExpanded).toBe(true);
  // The chat 'one' is still active here. The user's folding has to hold against the automatic
  // unfolding.
  await sidebar.toggleProject(shop());
  expect(shop().isExpanded).toBe(false);
});

it('a row that goes leaves the keyboard in the list, unless it was pressed by mouse', async () => {
  const { sidebar } = await open({});
  const row = document.body.appendChild(document.createElement('button'));
  row.focus();
  sidebar.leaveRow();
  expect(sidebar.composerRequests).toBe(0);
  // The row keeps the focus and only the mark of a mouse press is added, so the attribute alone
  // makes the difference.
  row.toggleAttribute('data-pressed', true);
  sidebar.leaveRow();
  expect(sidebar.composerRequests).toBe(1);
  // The document is shared by the tests of this file.
  row.remove();
});
