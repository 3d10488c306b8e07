/*
 * Runs SessionIndex against readers and ownership records held in memory, with a fixed home and
 * path style, so that the results do not depend on the computer. The helpers build entries, an
 * account's records and an index over them; the tests then change the entry array and call
 * `reload` to play an agent that has written something new. They cover paging, what an account
 * sees, failing sources and projects, and last how folders are normalised. One test makes real
 * folders and a link, because it is about real paths.
 */
import { mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { errorResult, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import { indexSourceFailure, type IndexSourceResult, type SessionIndexEntry } from './session-entry.ts';
import { SessionIndex, type SessionIndexOptions } from './session-index.ts';
import type { SessionOwnershipRecord } from './session-ownership.ts';
import { normalizeWorkingDirectory } from './working-directories.ts';

/**
 * The normalised folder is derived as a reader would have to do it, since grouping and matching go
 * by that field and not by the stored spelling.
 */
const entry = (id: string, updatedAtMs: number, workingDirectory = '/work/app'): SessionIndexEntry => ({
  session: { vendorType: 'claude_code', nativeSessionId: id },
  title: `Title of ${id}`,
  titleSource: 'native',
  workingDirectory,
  normalizedWorkingDirectory: normalizeWorkingDirectory(workingDirectory, 'posix'),
  updatedAtMs,
  archived: false,
  locator: { kind: 'claude_sdk' },
});

/**
 * Only the account 'me' owns anything; others get an empty record. The activity replaces the time
 * of the entry itself, so with the default each owned session is shown with time 1.
 */
const ownedBy = (entries: SessionIndexEntry[], activity: (index: number) => number = () => 1) => {
  const sessions = entries.map(({ session, workingDirectory }, index): SessionOwnershipRecord => ({
    session,
    workingDirectory,
    createdAt: 0,
    lastActivityAt: activity(index),
    creditExhaustions: [],
  }));
  return {
    read: async (account: string) => ({ version: 3, revision: 1, sessions: account === 'me' ? sessions : [] }) as const,
  };
};

/**
 * Each read answers with the same array, so what a test pushes or replaces in it is found by the
 * next `reload`.
 */
const listing = (entries: SessionIndexEntry[]) => ({
  readIndex: async (): Promise<IndexSourceResult> => ({ vendorType: 'claude_code', status: 'available', entries }),
});

/**
 * The options come last, so a test can replace the readers as well; its entries then count for
 * nothing.
 */
const indexOf = (entries: SessionIndexEntry[], options: Partial<SessionIndexOptions> = {}) =>
  new SessionIndex({ readers: [listing(entries)], homeDirectory: '/home/me', pathStyle: 'posix', ...options });

/**
 * A refusal becomes an exception with its code as the message, so an unexpected one fails the test
 * by name and an expected one can be caught with `rejects.toThrow`.
 */
const dataOf = <T>(result: ResultEnvelope<T>): T => {
  if (!result.ok) throw new Error(result.error.code);
  return result.data;
};

const idsOf = ({ items }: { items: { session: { nativeSessionId: string } }[] }): string[] =>
  items.map(({ session }) => session.nativeSessionId);

/**
 * Compared as a whole envelope: a changed category or retryable flag fails a test just as a
 * changed code does.
 */
const refusal = (code: string, retryable = false) => errorResult(code, code, 'protocol', retryable);

describe('pages', () => {
  test('every session comes once, in the order of activity, whatever the agents say', async () => {
    const entries = Array.from({ length: 500 }, (_, index) => entry(`s${index}`, index));
    // The agent's times rise with the index while the record's fall, so the order shows which of
    // them counts. Three neighbours share a time: s0, s1 and s2 have 1000, s3 to s5 have 999.
    const index = indexOf(entries, { ownership: ownedBy(entries, (at) => 1000 - Math.floor(at / 3)) });
    const seen: string[] = [];
    let cursor: string | undefined;
    do {
      const request = { scope: 'working_directory', workingDirectory: '/work/app', pageSize: 30, cursor } as const;
      const page = dataOf(await index.listSessions(request, 'me'));
      seen.push(...idsOf(page));
      cursor = page.nextCursor;
    } while (cursor);
    // Both counts are needed: 500 different ids show that none is missing, 500 in all that none
    // came twice.
    expect(new Set(seen).size).toBe(500);
    // These three have the same time, so their order among themselves is left open and they are
    // sorted before the comparison.
    expect(seen.slice(0, 3).toSorted()).toEqual(['s0', 's1', 's2']);
    expect(seen).toHaveLength(500);
  });

  test('sessions that arrive meanwhile never shift a page: the listing goes on as it was, or is refused', async () => {
    const entries = Array.from({ length: 500 }, (_, index) => entry(`s${index}`, index));
    const index = indexOf(entries);
    const pageAfter = (cursor?: string) =>
      index.listSessions({ scope: 'working_directory', workingDirectory: '/work/app', pageSize: 30, cursor });
    const readAll = async (): Promise<string[]> => {
      let page = dataOf(await pageAfter());
      const seen = idsOf(page);
      while (page.nextCursor) {
        // The newcomer has the latest time of all and would head the list. Were it let into the
        // running listing, each later page would begin one session too early and repeat one.
        entries.push(entry(`s${entries.length}`, entries.length));
        page = dataOf(await pageAfter(page.nextCursor));
        seen.push(...idsOf(page));
      }
      return seen;
    };
    // Times rise with the position in the array, so reversed it is the order that the listing must
    // have.
    const latestFirst = () => idsOf({ items: entries.toReversed() });
    // Taken before readAll adds anything. 500 sessions make 17 pages of 30, so 16 are pushed on
    // the way and none of them may show up.
    const known = latestFirst();
    expect(await readAll()).toEqual(known);

    const { nextCursor } = dataOf(await pageAfter());
    // The cursor was made before this reload and belongs to the old revision. From here on the 16
    // newcomers are part of the listing.
    await index.reload();
    expect(await pageAfter(nextCursor)).toEqual(refusal('invalid_cursor'));
    const withNew = latestFirst();
    expect(await readAll()).toEqual(withNew);
  });

  test('a cursor is good for its own listing and snapshot alone', async () => {
    // Three folders, one of them more than 400 characters long, and the empty recent group make
    // four groups.
    const entries = [entry('a', 1), entry('b', 2), entry('c', 3, `/long/${'x'.repeat(400)}`), entry('d', 4, '/other')];
    const index = indexOf(entries);
    const groups = dataOf(await index.listSessionGroups({ scope: 'active', pageSize: 1 }));
    expect(groups.nextCursor!.length).toBeLessThan(512);
    const cursor = groups.nextCursor!;
    // The revision is still the right one here; the cursor is refused because it was made for
    // groups and not for sessions.
    expect(await index.listSessions({ scope: 'archived', pageSize: 1, cursor })).toEqual(refusal('invalid_cursor'));
    // One of the four groups was on the first page, so three are left. The page size may change
    // from page to page.
    expect(dataOf(await index.listSessionGroups({ scope: 'active', pageSize: 9, cursor })).items).toHaveLength(3);
    const indexRevision = groups.indexRevision;
    // Nothing has changed in the store, yet the revision is a new one, and that alone ends the
    // cursor.
    await index.reload();
    expect(await index.listSessionGroups({ scope: 'active', pageSize: 1, cursor })).toEqual(refusal('invalid_cursor'));
    // Without a cursor the outdated revision is refused with another code, one that may be
    // retried: the caller has to start over from the first page.
    const request = { scope: 'active', pageSize: 1, indexRevision } as const;
    expect(await index.listSessionGroups(request)).toEqual(refusal('session_index_changed', true));
  });

  test('archived chats without a project are one group, whatever folders were made for them', async () => {
    // The two made folders, the home and the session without a folder fall together into one group
    // of 4; `/work/app` stands alone. The active session in a made folder belongs to the other
    // scope and is not counted.
    const folders = ['/made/new-chat', '/made/new-chat-2', '/home/me', '', '/work/app'];
    const archived = folders.map((folder, at) => ({ ...entry(`s${at}`, at, folder), archived: true }));
    const index = indexOf([entry('active', 9, '/made/new-chat-3'), ...archived], {
      isImplicitWorkingDirectory: (directory) => directory.startsWith('/made/'),
    });
    const { items } = dataOf(await index.listSessionGroups({ scope: 'archived', pageSize: 9 }));
    expect(items.map(({ displayName, count }) => [displayName, count])).toEqual([
      ['app', 1],
      ['recent', 4],
    ]);
    // The key of this group is no hashed folder, so listSessions has to know it as a name of its
    // own.
    const ofGroup = { scope: 'archived', workingDirectory: items[1]!.groupKey, pageSize: 9 } as const;
    expect(idsOf(dataOf(await index.listSessions(ofGroup)))).toEqual(['s3', 's2', 's1', 's0']);
  });

  test('a folder is named by its group or as it was stored, however long it is', async () => {
    // 180 characters, which are 540 bytes in UTF-8: a cursor that carried the folder itself would
    // break the limit of 512 that is checked below.
    const long = `/${'文件夹'.repeat(60)}`;
    const entries = [entry('a', 1, long), entry('b', 2, long), entry('home', 3, '/home/me/')];
    const index = indexOf(entries);
    const groups = dataOf(await index.listSessionGroups({ scope: 'active', pageSize: 9 })).items;
    const groupKey = groups.find(({ count }) => count === 2)!.groupKey;
    const list = (workingDirectory: string, cursor?: string) =>
      index.listSessions({ scope: 'working_directory', workingDirectory, pageSize: 1, cursor });
    const first = dataOf(await list(long));
    expect(idsOf(first)).toEqual(['b']);
    expect(first.nextCursor!.length).toBeLessThan(512);
    // The cursor was given for the path and is used with the group key. Both lead to the same
    // folder, so it is the same listing.
    expect(idsOf(dataOf(await list(groupKey, first.nextCursor)))).toEqual(['a']);
    // There is a session in the home, but it is shown under recent, so the home cannot be listed
    // as a folder.
    expect(await list('/home/me')).toEqual(refusal('working_directory_missing'));
    const recent = dataOf(await index.listSessions({ scope: 'recent', pageSize: 9 })).items;
    // The stored folder was `/home/me/`; among the recent sessions it is not told.
    expect(recent).toMatchObject([{ workingDirectory: '', session: { nativeSessionId: 'home' } }]);
    expect(await index.resolveActiveWorkingDirectoryGroup(groupKey)).toBe(long);
  });
});

describe('what an account sees', () => {
  test('only its own sessions, and accepted ones before their agent lists them', async () => {
    const known = entry('known', 5);
    const entries = [known, entry('of somebody else', 6)];
    const index = indexOf(entries, { ownership: ownedBy([known]) });
    const session = { vendorType: 'claude_code', nativeSessionId: 'new' } as const;
    const before = await index.currentRevision();
    const revision = await index.projectAcceptedSession('me', {
      session,
      title: ' Draft ',
      workingDirectory: '/work/app',
      updatedAtMs: 9,
    });
    expect(revision).not.toBe(before);
    const list = async (account?: string) =>
      dataOf(
        await index.listSessions({ scope: 'working_directory', workingDirectory: '/work/app', pageSize: 9 }, account),
      );
    // The new session leads with its time 9. The known one has the time of its record, 1, and not
    // the 5 that its agent tells.
    expect((await list('me')).items).toMatchObject([
      { title: 'Draft', titleSource: 'temporary', session },
      { session: known.session },
    ]);
    // For these accounts the folder holds no session, and a folder without visible sessions is
    // answered like one that does not exist.
    for (const account of ['you', undefined]) await expect(list(account)).rejects.toThrow('working_directory_missing');
    expect(await index.findSession('claude_code', 'of somebody else', 'me')).toBeUndefined();

    // The agent lists it now, but the account's record still does not name it. The agent's entry
    // is therefore dropped, and the accepted one stays with its draft title and the time 9 instead
    // of 8.
    entries.push(entry('new', 8));
    await index.reload();
    expect(await index.findSession('claude_code', 'new', 'me')).toMatchObject({ title: 'Draft', updatedAtMs: 9 });
  });

  test('a session that its agent has named is shown by that name', async () => {
    // A temporary title is no name given by the agent, so the draft may be laid over it. The same
    // session comes back below with a native title, and then the draft gives way.
    const native: SessionIndexEntry = { ...entry('a', 1), titleSource: 'temporary' };
    const entries = [native];
    const index = indexOf(entries, { ownership: ownedBy(entries) });
    await index.projectAcceptedSession('me', { ...native, title: 'Draft' });
    expect(await index.findSession('claude_code', 'a', 'me')).toMatchObject({ title: 'Draft' });
    entries[0] = entry('a', 1);
    await index.reload();
    expect(await index.findSession('claude_code', 'a', 'me')).toMatchObject({ title: 'Title of a' });
    // False, because the draft is already gone once the agent's own name is shown.
    expect(index.forgetAcceptedSessionProjection('me', native.session)).toBe(false);
  });

  test('temporary sessions leave nothing behind', async () => {
    const index = indexOf([]);
    const session = { vendorType: 'codex', nativeSessionId: 'temporary' } as const;
    const accepted = { session, title: 'T', workingDirectory: '/tmp/x', temporaryState: 'active' } as const;
    await index.projectAcceptedSession('me', { ...accepted, persistenceMode: 'ephemeral' });
    expect(await index.findSession('codex', 'temporary', 'me')).toMatchObject({ persistenceMode: 'ephemeral' });
    expect(index.clearTemporarySessionProjections()).toBe(true);
    expect(await index.findSession('codex', 'temporary', 'me')).toBeUndefined();
    // The second call finds nothing to clear and says so.
    expect(index.clearTemporarySessionProjections()).toBe(false);
  });
});

describe('sources', () => {
  test('what one agent has stored is shown while the other cannot be read', async () => {
    const failing = {
      // EACCES becomes the status "denied", so a reader that was refused still gives an answer
      // instead of throwing.
      readIndex: async () => indexSourceFailure('codex', Object.assign(new Error(), { code: 'EACCES' })),
    };
    const index = indexOf([], { readers: [listing([entry('a', 1)]), failing] });
    const page = dataOf(await index.listSessionGroups({ scope: 'active', pageSize: 9 }));
    expect(page.items.map(({ displayName, count }) => [displayName, count])).toEqual([
      ['app', 1],
      ['recent', 0],
    ]);
    // One of two sources is available, which makes the whole "partial".
    expect(page.sourceHealth).toMatchObject({
      status: 'partial',
      sources: [{ status: 'available' }, { status: 'denied', reason: { code: 'history_access_denied' } }],
    });
  });

  test('a reload that is asked for during another sees what has changed since', async () => {
    // The reader answers when the test says so, which keeps a read open for as long as the reloads
    // need to arrive during it.
    const pending: ((result: IndexSourceResult) => void)[] = [];
    const readIndex = vi.fn(() => new Promise<IndexSourceResult>((resolve) => pending.push(resolve)));
    const index = indexOf([], { readers: [{ readIndex }] });
    const first = index.currentRevision();
    // Both are asked for while the first read is open. That read may have missed what they want to
    // see, so they wait for a new one and share it: two reads in all, not three.
    const [second, third] = [index.reload(), index.reload()];
    const answerWith = (id: string): void => {
      pending.shift()?.({ vendorType: 'claude_code', status: 'available', entries: [entry(id, 1)] });
    };
    // The read need not begin within the call itself, so the test waits until the reader has been
    // asked.
    await vi.waitFor(() => expect(pending).toHaveLength(1));
    answerWith('old');
    await first;
    await vi.waitFor(() => expect(pending).toHaveLength(1));
    answerWith('new');
    expect(await second).toBe(await third);
    expect(readIndex).toHaveBeenCalledTimes(2);
    expect(await index.findSession('claude_code', 'new')).toBeDefined();
  });
});

describe('projects', () => {
  const project = (id: string, rootPaths: string[], hidden = false) => ({
    id,
    name: `Project ${id}`,
    rootPaths,
    hidden,
  });
  // `/workshop` begins with the same letters as `/work` but does not lie in it. The archived
  // session and the one in the home belong to no project whatever the roots are.
  const entries = [
    entry('outer', 5, '/work/tool'),
    entry('inner', 4, '/work/app/src'),
    entry('beside', 3, '/workshop'),
    { ...entry('gone', 2, '/work'), archived: true },
    entry('home', 1, '/home/me'),
  ];
  // The second and the third project have the same root once the slash at the end is gone. The
  // later id gets the sessions, so b counts 0 and c counts 1.
  const projects = [project('a', ['/work']), project('b', ['/work/app/', '/nowhere']), project('c', ['/work/app'])];

  test('a session belongs to the deepest root around its folder', async () => {
    const index = indexOf(entries);
    expect((await index.summarizeProjects(projects)).map(({ count }) => count)).toEqual([1, 0, 1]);
    // The root `/` lies around every folder, yet 3 is the count: outer, inner and beside. The
    // archived session and the home stay out.
    expect((await index.summarizeProjects([project('all', ['/'])]))[0]).toMatchObject({ count: 3 });
    expect(await index.findUnmatchedProjectDirectories(projects)).toEqual([
      { workingDirectory: '/workshop', normalizedWorkingDirectory: '/workshop', latestActivityAtMs: 3 },
    ]);
    const inA = await index.listProjectSessions({ projectId: 'a', pageSize: 9 }, projects);
    expect(idsOf(dataOf(inA))).toEqual(['outer']);
  });

  test('to ask for each of many projects takes hardly longer than for one of them', async () => {
    const many = Array.from({ length: 300 }, (_, number) => project(`${number}`, [`/many/${number}`]));
    // Ten sessions for each of 300 folders, so a page of 9 is full for each project.
    const stored = Array.from({ length: 3000 }, (_, number) => entry(`${number}`, number, `/many/${number % 300}`));
    const index = indexOf(stored, { ownership: ownedBy(stored) });
    const processorTimeFor = async (asked: typeof many): Promise<number> => {
      // A new snapshot ends the remembered answers, so each measurement pays once for finding and
      // grouping the sessions.
      await index.reload();
      // Processor time and not the clock, as other programs on the computer would disturb the
      // latter. It is counted in microseconds, so the 50,000 below are 50 ms of allowance.
      const start = process.cpuUsage();
      // All requests pass the same project array, as a remembered grouping is found by identity; a
      // copy for each would make it be worked out each time.
      const pages = asked.map(({ id }) => index.listProjectSessions({ projectId: id, pageSize: 9 }, many, 'me'));
      for (const page of await Promise.all(pages)) expect(dataOf(page).items).toHaveLength(9);
      const { user, system } = process.cpuUsage(start);
      return user + system;
    };
    // A run that is not measured, so that the cost of first use does not fall on the single
    // request and loosen the bound.
    await processorTimeFor(many);
    const one = await processorTimeFor(many.slice(0, 1));
    expect(await processorTimeFor(many)).toBeLessThan(20 * one + 50_000);
  });

  test('a session stays in the project that the user has opened through a link, also when its folder is gone', async () => {
    // The temporary folder may itself lie behind a link. Without its real path the agent's folders
    // below would not be the real ones.
    const folder = await realpath(await mkdtemp(join(tmpdir(), 'links-')));
    onTestFinished(() => rm(folder, { recursive: true }));
    // Only 'there' is created. 'gone' has no folder on the disk, and its link must be followed as
    // far as it exists.
    await mkdir(join(folder, 'disk/there'), { recursive: true });
    await symlink(join(folder, 'disk'), join(folder, 'link'));
    const names = ['there', 'gone'];
    // The agent tells the path through `disk`, the account's record the one through `link`. They
    // are the same folder, so the record's path is shown and lies in the opened project.
    const told = names.map((name) => entry(name, 1, join(folder, 'disk', name)));
    const chosen = names.map((name) => entry(name, 1, join(folder, 'link', name)));
    // For 'moved' the record names a folder that is not the agent's, so the agent's `/work/app`
    // stands and the session counts for the project at `/work`.
    const index = indexOf([...told, entry('moved', 1)], { ownership: ownedBy([...chosen, entry('moved', 1, '/old')]) });
    const opened = [project('opened', [join(folder, 'link')]), project('moved', ['/work'])];
    expect((await index.summarizeProjects(opened, 'me')).map(({ count }) => count)).toEqual([2, 1]);
  });

  test('a paired browser sees the projects that are not hidden; what lies in the others is put away', async () => {
    const index = indexOf(entries);
    const shown = [projects[0]!, project('c', ['/work/app'], true)];
    // Shown are outer, beside and home; inner lies in the hidden project and gone is archived. A
    // page of two therefore has one more to come, and beside has no project to name.
    const all = dataOf(await index.listWorkspaceSessions({ scope: 'all_recent', pageSize: 2 }, shown, 7, 'me'));
    expect(all).toMatchObject({ catalogRevision: 7, hasMore: true });
    expect(all.items.map((item) => item.project?.name)).toEqual(['Project a', undefined]);
    const ofHidden = { scope: 'project', projectId: 'c', pageSize: 9 } as const;
    expect(await index.listWorkspaceSessions(ofHidden, shown, 7, 'me')).toEqual(refusal('project_not_found'));
    const changed = { scope: 'all_recent', pageSize: 2, cursor: all.nextCursor } as const;
    // Same sessions, but the catalogue has moved from 7 to 8, and the cursor is bound to that
    // number too.
    expect(await index.listWorkspaceSessions(changed, shown, 8, 'me')).toEqual(refusal('invalid_cursor'));
    const putAway = await index.findPutAway(shown, 'me');
    expect(putAway.map(({ nativeSessionId }) => nativeSessionId)).toEqual(['inner', 'gone']);
  });
});

// No style is given, so it has to be told from the path. Windows folders are compared in small
// letters with backslashes, others keep their case. A drive keeps its last backslash, an accent
// written as a separate character is joined to its letter, and blanks alone count as no folder.
test.each([
  ['C:\\Work\\App\\', 'c:\\work\\app'],
  ['c:/work/app', 'c:\\work\\app'],
  ['\\\\?\\C:\\Work', 'c:\\work'],
  ['C:\\', 'c:\\'],
  ['/Users/Me/App/', '/Users/Me/App'],
  ['/Users/Me/Cafe\u0301', '/Users/Me/Caf\u00e9'],
  ['  ', ''],
])('the folder %s is compared as %s', (path, normalized) => {
  expect(normalizeWorkingDirectory(path)).toBe(normalized);
});
