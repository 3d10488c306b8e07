/*
 * Checks the sidebar lists against a fake host whose answers each test sets or swaps as it goes.
 * The helper that opens a case wires fresh lists to a fresh host, so no rows, titles or revisions
 * pass from one test to the next. Answers are looked at by what the lists show afterwards: which
 * ids, how many rows, which status. Several handlers fail once and put a working one back before
 * they return, so a repeated request within the same call can succeed. The last tests take the
 * rules for titles and for sorting by themselves.
 */
import { describe, expect, test } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import { errorResult, succeeded, type SessionListEntry } from '#shared-types/local-cli-chat/codecs.ts';
import { createBridgeCalls } from './bridge-calls.ts';
import { recentSessions, type SessionGroupSelector } from './records.ts';
import { compareSessionsByUpdate, createSessionLists, preferSessionTitle } from './session-lists.ts';
import { FakeHost } from './testing/fake-host.ts';
import { quietPorts } from './testing/quiet-ports.ts';

const project: SessionGroupSelector = { scope: 'project', groupKey: 'project:1', displayName: 'One', projectId: '1' };
const source = { indexRevision: '1', sourceHealth: { status: 'available' as const, sources: [] } };

const entry = (nativeSessionId: string, more?: Partial<SessionListEntry>): SessionListEntry => ({
  session: { vendorType: 'claude_code', nativeSessionId },
  vendorType: 'claude_code',
  persistenceMode: 'persistent',
  title: nativeSessionId,
  titleSource: 'native',
  workingDirectory: '/work',
  archived: false,
  ...more,
});

function open() {
  const host = new FakeHost();
  const lists = createSessionLists(createBridgeCalls(quietPorts(host)));
  // Holds the inputs of session listings answered through `offer`; a handler that a test sets
  // itself records nothing here.
  const requests: unknown[] = [];
  /** Pages of five out of so many sessions. */
  const offer = (count: number): void => {
    // The cursor is simply the place of the first row. With `offer(20)` the cursor '5' brings s5
    // to s9 and the next cursor '10'; the page from 15 is the last and carries no cursor. The page
    // size asked for is ignored, so a list that wants more than five rows has to go on asking.
    host.answers.listSessions = (input) => {
      requests.push(input);
      const start = Number(input.cursor ?? 0);
      const items = Array.from({ length: Math.min(5, count - start) }, (_, place) => entry(`s${start + place}`));
      const isLast = start + 5 >= count;
      return succeeded({ items, hasMore: !isLast, ...(!isLast && { nextCursor: String(start + 5) }), ...source });
    };
  };
  const ids = (selector = project) =>
    lists.sessionListFor(selector).items.map(({ session }) => session.nativeSessionId);
  return { host, lists, requests, offer, ids };
}

describe('lists of sessions', () => {
  test('keep their rows when everything is loaded anew, the index once', async () => {
    const { lists, requests, offer, ids } = open();
    offer(20);
    await lists.loadSessions(recentSessions);
    await lists.loadSessions(project);
    await lists.loadSessions(project, { append: true });
    await lists.loadSessions(project, { append: true });
    // Only the requests of the reloads are to be counted below, not the four that filled the
    // lists.
    requests.length = 0;
    await Promise.all([lists.reload(), lists.reload(), lists.reload()]);
    expect(ids()).toHaveLength(15);
    // Three calls at once come to two runs, and in each run just the first request of the first
    // list carries `reloadIndex`.
    expect(requests.filter((request) => (request as { reloadIndex?: boolean }).reloadIndex)).toHaveLength(2);
  });

  test('begin again when the index has changed behind them, and show more than before', async () => {
    const { host, lists, offer, ids } = open();
    offer(20);
    await lists.loadSessions(project);
    // Fails once: the working answer is back before the error is returned, so the fresh read that
    // follows gets its rows. That read wants the 5 shown and 5 more, which takes two pages.
    host.answers.listSessions = () => {
      offer(20);
      return errorResult('session_index_changed');
    };
    await lists.loadSessions(project, { append: true });
    expect(ids()).toHaveLength(10);
  });

  test('show more also when they are loaded anew before the answer', async () => {
    const { lists, offer, ids } = open();
    offer(20);
    await lists.loadSessions(project);
    // The first call notes that 10 rows are wanted before it waits. The second makes the first
    // one's answer void but takes over that number, so the rows asked for still come.
    await Promise.all([lists.loadSessions(project, { append: true }), lists.loadSessions(project)]);
    expect(ids()).toHaveLength(10);
    // The note is gone once the rows have arrived; now the 10 rows shown are themselves the
    // measure.
    await lists.loadSessions(project);
    expect(ids()).toHaveLength(10);
  });

  test('follow the newest request, and keep their rows when it fails', async () => {
    const { host, lists, offer, ids } = open();
    const [slow, fast] = [Promise.withResolvers<void>(), entry('new')];
    // This answer waits for `slow`, so 'old' arrives only after 'new' is in the list and must be
    // dropped.
    host.answers.listSessions = async () => {
      await slow.promise;
      return succeeded({ items: [entry('old')], hasMore: false, ...source });
    };
    const first = lists.loadSessions(project);
    host.answers.listSessions = () => succeeded({ items: [fast], hasMore: false, ...source });
    await lists.loadSessions(project);
    slow.resolve();
    await first;
    expect(ids()).toEqual(['new']);
    host.answers.listSessions = () => errorResult('session_busy');
    await lists.loadSessions(project);
    // A failure changes the status alone; the row from the last good answer stays.
    expect(lists.sessionListFor(project)).toMatchObject({ status: 'error', items: [fast] });
    offer(1);
    await lists.reload();
    expect(lists.hasFailed()).toBe(false);
  });

  test('move a session up when something happens in it', async () => {
    const { lists, offer, ids } = open();
    offer(3);
    await lists.loadSessions(project);
    lists.bumpSessionUpdatedAt(entry('s1').session, '2026-01-01T00:00:00Z');
    // s1 is now the only one with a time and comes first. The other two count as equally old, and
    // ties go by id from the highest down, hence s2 before s0.
    expect(ids()).toEqual(['s1', 's2', 's0']);
  });
});

test('a page that comes back reads every list that it shows', async () => {
  const { lists, requests, offer, ids } = open();
  offer(1);
  await lists.loadSessions(project);
  offer(3);
  await lists.loadSidebarCollections();
  expect(ids()).toHaveLength(3);
  // One request fills the project list, then one each for that list and the recent sessions. A
  // fourth would mean that a failure had set off a reload.
  expect(requests).toHaveLength(3);
});

test('a group that has left the archive with its last chat is empty, and no reason to read everything again', async () => {
  const { host, lists, offer, ids } = open();
  const archived: SessionGroupSelector = { scope: 'archived', groupKey: '/work', displayName: 'work' };
  offer(1);
  await lists.loadSessions(archived);
  // For an archived group this error means an empty list that is ready; as a failure it would make
  // `hasFailed` true and lead to another reading of everything.
  host.answers.listSessions = () => errorResult('working_directory_missing');
  await lists.loadSessions(archived);
  expect([ids(archived), lists.hasFailed()]).toEqual([[], false]);
});

test('archived folders are no fewer when they are loaded anew, and more when the index has changed behind them', async () => {
  const { host, lists, offer } = open();
  offer(0);
  const groups = Array.from({ length: 90 }, (_, place) => ({ groupKey: `${place}`, displayName: '', count: 1 }));
  // Unlike the answer for sessions, this one keeps to the page size, so the number of groups shown
  // tells what size was asked for.
  const tell: typeof host.answers.listSessionGroups = ({ pageSize, cursor = '0' }) => {
    const end = Number(cursor) + pageSize;
    return succeeded({ items: groups.slice(Number(cursor), end), hasMore: true, nextCursor: `${end}`, ...source });
  };
  const count = () => lists.groupPages.value.archived.items.length;
  host.answers.listSessionGroups = tell;
  await lists.loadSessionGroups('archived');
  await lists.loadSessionGroups('archived', { append: true });
  await lists.loadSessionGroups('archived');
  // 20 groups and 20 more, then one request of 40 for the fresh read.
  expect(count()).toBe(40);
  host.answers.listSessionGroups = () => {
    host.answers.listSessionGroups = tell;
    return errorResult('session_index_changed');
  };
  await lists.loadSessionGroups('archived', { append: true });
  // The failed request for more turns into a fresh read of 40 + 20 groups.
  expect(count()).toBe(60);
});

test('projects that the host cannot read at first are there all the same', async () => {
  const { host, lists, offer } = open();
  offer(0);
  const page = { items: [], hasMore: false, ...source };
  host.answers.listSessionGroups = () => succeeded(page);
  host.answers.listPinnedSessions = () => succeeded({ revision: 0, sessions: [] });
  // The first reading fails and the next one succeeds. `loadSidebarCollections` finds the error
  // and reloads once, which is how revision 1 gets in.
  host.answers.listProjects = () => {
    host.answers.listProjects = () => succeeded({ revision: 1, projects: [] });
    return errorResult('project_catalog_unavailable');
  };
  await lists.loadSidebarCollections();
  expect(lists.projectCatalog.value).toMatchObject({ status: 'ready', revision: 1 });
});

test('pins of an older revision do not undo newer ones', async () => {
  const { host, lists } = open();
  const pinned = (id: string) => [{ ...entry(id), pinnedAt: 1 }];
  lists.adoptPinnedSessions({ revision: 6, sessions: pinned('new') });
  // Revision 5 is below the 6 already adopted, so its sessions are passed over although the
  // request itself succeeded.
  host.answers.listPinnedSessions = () => succeeded({ revision: 5, sessions: pinned('old') });
  await lists.loadPinnedSessions();
  await settled();
  expect(lists.pinnedSessions.value).toMatchObject({ status: 'ready', revision: 6, sessions: [{ title: 'new' }] });
});

// Each row gives the known title and its source, the incoming title and its source, and the title
// kept. The text 'id' is the session's own id and so counts as no real title, even when its source
// is 'native'.
test.for([
  ['id', 'native', 'Real', 'temporary', 'Real'],
  ['Real', 'temporary', 'id', 'native', 'Real'],
  ['Real', 'native', 'Guess', 'temporary', 'Real'],
  ['Real', 'native', 'Newer', 'native', 'Newer'],
] as const)('of the titles %s (%s) and %s (%s) the session keeps %s', ([known, of, incoming, from, kept]) => {
  const session = { vendorType: 'codex' as const, nativeSessionId: 'id' };
  const titles = [
    { title: known, titleSource: of },
    { title: incoming, titleSource: from },
  ] as const;
  expect(preferSessionTitle(session, ...titles).title).toBe(kept);
});

test('sessions of one time stand in the order of their ids, those without a time last', () => {
  const updatedAt = '2026-01-01T00:00:00Z';
  const entries = [entry('c'), entry('a', { updatedAt }), entry('b', { updatedAt })];
  // 'a' and 'b' share a time, and the higher id goes first; 'c' has none and counts as the oldest.
  expect(entries.toSorted(compareSessionsByUpdate).map(({ title }) => title)).toEqual(['b', 'a', 'c']);
});
