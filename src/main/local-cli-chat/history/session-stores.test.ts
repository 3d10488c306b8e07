/*
 * Runs the ownership store and the store of archive flags against real files in a temporary folder
 * that is made anew for each test. Clocks are passed in, so times and the names of files set aside
 * are predictable. Many steps make a new store on the same folder, so that what they read must
 * come from the disk and not from memory.
 */
import { mkdtemp, readdir, readFile, rename, rm, writeFile, mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { ClaudeArchiveMetadataStore } from './claude/claude-archive-metadata.ts';
import { recordSessionActivity, SessionOwnershipStore } from './session-ownership.ts';

let directory: string;
beforeEach(async () => void (directory = await mkdtemp(join(tmpdir(), 'history-'))));
afterEach(() => rm(directory, { recursive: true }));

const session = { vendorType: 'codex', nativeSessionId: 'thread-1' } as const;
/**
 * The record expected for a session registered at 100 without a project root. The tests of older
 * and damaged files also build their input from it.
 */
const owned = { session, workingDirectory: '/work', createdAt: 100, lastActivityAt: 100, creditExhaustions: [] };

describe('ownership of sessions', () => {
  let now = 100;
  // The clock reads `now` at each call, so a test can move the time of a store it has already
  // made.
  const newStore = () => new SessionOwnershipStore(directory, () => now);
  beforeEach(() => void (now = 100));

  test('sessions are registered, moved and kept active', async () => {
    const store = newStore();
    expect(await store.read('me')).toEqual({ version: 3, revision: 0, sessions: [] });
    await store.upsert('me', { session, workingDirectory: ' /work ', projectRoot: '/root' });
    // The clock runs backwards here: the activity at 50 must leave the stored 100 alone, and the
    // one observed at 250.9 then raises it to 250.
    now = 50;
    await store.recordActivity('me', { session });
    await store.recordActivity('me', { session, observedAt: 250.9 });
    await store.recordCreditExhaustion('me', { session, turnId: 't1', availableCredits: 5 });
    await store.recordCreditExhaustion('me', { session, turnId: 't2', availableCredits: 4 });
    await store.recordCreditExhaustion('me', { session, turnId: 't1', availableCredits: 3 });
    // The padded id must find the known session instead of adding a second one. No root is given,
    // so '/root' has to survive the move.
    await store.upsert('me', { session: { ...session, nativeSessionId: ' thread-1 ' }, workingDirectory: '/moved' });
    const creditExhaustions = [
      { turnId: 't2', availableCredits: 4 },
      { turnId: 't1', availableCredits: 3 },
    ];
    const sessions = [
      { ...owned, workingDirectory: '/moved', projectRoot: '/root', lastActivityAt: 250, creditExhaustions },
    ];
    const stored = JSON.parse(await readFile(store.pathFor('me'), 'utf8')) as unknown;
    // Seven changes were made, each worth one revision: two upserts, two activities and three
    // credit failures.
    expect(stored).toEqual({ version: 3, revision: 7, sessions });
    expect((await store.read('somebody else')).sessions).toEqual([]);
  });

  test.each([
    ['a blank folder', (store: SessionOwnershipStore) => store.upsert('me', { session, workingDirectory: ' ' })],
    [
      'a fraction of credits',
      (store: SessionOwnershipStore) =>
        store.recordCreditExhaustion('me', { session, turnId: 't', availableCredits: 1.5 }),
    ],
  ])('%s is refused and writes nothing', async (_, change) => {
    await expect(change(newStore())).rejects.toMatchObject({ code: 'invalid_session_ownership_document' });
    // Not even the folder of the store has been created, so the refusal came before anything
    // touched the disk.
    expect(await readdir(directory)).toEqual([]);
  });

  const store = async (document: unknown): Promise<void> => {
    // Asking for the path creates nothing, so the folder has to be made before the file is
    // written.
    const path = newStore().pathFor('me');
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, JSON.stringify(document));
  };

  test('files of earlier versions are read', async () => {
    // Taking these two members out leaves what the records of both earlier versions have in
    // common.
    const { lastActivityAt, creditExhaustions, ...common } = owned;
    await store({ version: 1, revision: 4, sessions: [{ ...common, lastSeenAt: 900 }] });
    expect(await newStore().read('me')).toEqual({ version: 3, revision: 4, sessions: [owned] });
    await store({ version: 2, revision: 5, sessions: [{ ...common, lastActivityAt }] });
    expect((await newStore().read('me')).sessions).toEqual([{ ...owned, creditExhaustions }]);
  });

  // The first breaks the rule of distinct sessions, the second has no validator for its version,
  // and the third has a member that the codec does not know.
  test.each([
    ['two records of one session', { version: 3, revision: 1, sessions: [owned, owned] }],
    ['another version', { version: 4, revision: 1, sessions: [] }],
    ['an unknown member', { version: 3, revision: 1, sessions: [], more: true }],
  ])('a file with %s is set aside, once', async (_, document) => {
    await store(document);
    const reader = newStore();
    await expect(reader.read('me')).rejects.toMatchObject({ code: 'session_ownership_unavailable' });
    // The first read reported the damage and moved the file away, so the second finds none and
    // starts from the empty document.
    expect((await reader.read('me')).sessions).toEqual([]);
    const [file] = await readdir(dirname(reader.pathFor('me')));
    // The stamp is the test clock, 100 milliseconds after the epoch, with hyphens for the colons
    // and the point.
    expect(file).toMatch(/\.json\.corrupt-1970-01-01T00-00-00-100Z$/);
  });

  test('a passing read error loses nothing', async () => {
    await newStore().upsert('me', { session, workingDirectory: '/work' });
    const path = newStore().pathFor('me');
    await rename(path, `${path}.away`);
    // A folder in the place of the file makes reading fail in a way that differs from a missing
    // file.
    await mkdir(path);
    const reader = newStore();
    await expect(reader.read('me')).rejects.toMatchObject({ code: 'session_ownership_unavailable' });
    // This would throw if the store had set the path aside as damaged. The same reader must then
    // succeed, so it may not hold on to the earlier failure.
    await rm(path, { recursive: true });
    await rename(`${path}.away`, path);
    expect((await reader.read('me')).sessions).toEqual([owned]);
  });

  test('activity is told to the lists, unless the account has changed meanwhile', async () => {
    const publish = vi.fn();
    const reloadIndex = vi.fn(async () => 'next');
    const record = (answers: boolean[]) =>
      recordSessionActivity(
        newStore(),
        'me',
        { session },
        {
          // Each check of the account takes the next answer, so the position of the first false
          // tells where the account changes.
          isCurrent: () => answers.shift() ?? false,
          reloadIndex,
          publish,
        },
      );
    // The account changes during the write, so the index is not reloaded. In the next case it
    // changes during the reload, so nothing is published.
    await record([true, false]);
    expect(reloadIndex).not.toHaveBeenCalled();
    await record([true, true, false]);
    expect(publish).not.toHaveBeenCalled();
    await record([true, true, true]);
    expect(publish).toHaveBeenCalledExactlyOnceWith('next');
  });
});

describe('archive flags of Claude Code sessions', () => {
  const path = () => join(directory, 'local-cli', 'session-metadata.json');
  const newStore = () => new ClaudeArchiveMetadataStore({ userDataDirectory: directory, now: () => new Date(0) });
  const archived = (...ids: string[]) => newStore().readArchivedSessionIds(new Set(ids));

  test('a flag lasts while its session is listed, and while nothing can be listed', async () => {
    await newStore().setArchived('never', false);
    // Clearing a flag that was never set writes no file.
    expect(await readdir(directory)).toEqual([]);
    await newStore().setArchived('a', true);
    await newStore().setArchived('b', true);
    // An empty listing gives no flags but must not delete them either; the next read still finds
    // both. There 'c' is listed without a flag and stays out of the result.
    expect(await archived()).toEqual(new Set());
    expect(await archived('a', 'b', 'c')).toEqual(new Set(['a', 'b']));
    await newStore().setArchived('a', false);
    await newStore().setArchived('b', false);
    // A cleared flag is removed, not stored as false. The comparison also fixes the indentation
    // and the final line break.
    expect(await readFile(path(), 'utf8')).toBe('{\n  "version": 1,\n  "sessions": []\n}\n');
  });

  test('a session that is out of reach for a moment keeps its flag, one that stays away loses it', async () => {
    let minutes = 0;
    const store = new ClaudeArchiveMetadataStore({
      userDataDirectory: directory,
      now: () => new Date(minutes * 60_000),
    });
    const listed = (at: number, ...ids: string[]) => {
      minutes = at;
      return store.readArchivedSessionIds(new Set(ids));
    };
    await store.setArchived('a', true);
    await listed(0, 'b');
    // Being listed again at 100 ends the absence that began at 0. If it went on counting, the miss
    // at 101 would be a long one and cost the flag.
    expect(await listed(100, 'a', 'b')).toEqual(new Set(['a']));
    await listed(101, 'b');
    expect(await listed(102, 'a', 'b')).toEqual(new Set(['a']));
    await listed(103, 'b');
    // Now 'a' has been missed at 103 and again at 200 with no return between. Those 97 minutes are
    // enough to lose the flag, so coming back at 201 does not restore it.
    await listed(200, 'b');
    expect(await listed(201, 'a', 'b')).toEqual(new Set());
  });

  test('the sessions are listed also when no flag can be taken away, as on a full disk', async () => {
    let hours = 0;
    await newStore().setArchived('a', true);
    await newStore().setArchived('b', true);
    const store = new ClaudeArchiveMetadataStore({
      userDataDirectory: directory,
      now: () => new Date(hours * 3_600_000),
      // Every write through this store fails, while both flags were written before by stores with
      // working writes.
      writeAtomic: () => Promise.reject(new Error('ENOSPC')),
    });
    await store.readArchivedSessionIds(new Set(['a']));
    // By now 'b' has been out of the listing for two hours, longer than what cost a flag in the
    // test above. The failed write must not keep 'a' from being returned.
    hours = 2;
    expect(await store.readArchivedSessionIds(new Set(['a']))).toEqual(new Set(['a']));
  });

  test('a damaged file is set aside instead of hiding every session', async () => {
    await newStore().setArchived('a', true);
    await writeFile(path(), '{"version":1,');
    // Unlike the ownership store, which rejects the first read of a damaged file, this one answers
    // at once with no flags.
    expect(await archived('a')).toEqual(new Set());
    expect(await readdir(dirname(path()))).toEqual(['session-metadata.json.corrupt-1970-01-01T00-00-00-000Z']);
  });
});
