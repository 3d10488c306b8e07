/*
 * Runs the pin operations against real pin and project stores in a temporary folder and a real
 * SessionIndex, whose two readers are replaced by functions over plain arrays. The tests steer the
 * outcome through shared variables: the entries of both agents and the clock, which beforeEach
 * resets. After changing entries that have been read, a test calls index.reload() so that the
 * index sees them.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionIndexEntry } from '../history/index.ts';
import { unavailableSource } from '../history/session-entry.ts';
import { SessionIndex } from '../history/session-index.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import { createProjectStore, type ProjectStore } from '../projects/project-store.ts';
import { createSessionPinOperations } from './index.ts';
import { createSessionPinStore } from './session-pin-store.ts';

const request = { accountId: 'ada' } as OperationRequest;
const claude = (nativeSessionId: string): SessionRef => ({ vendorType: 'claude_code', nativeSessionId });
const codex = (nativeSessionId: string): SessionRef => ({ vendorType: 'codex', nativeSessionId });

/**
 * The directory serves as its own normalised form, so the paths in these tests have to be written
 * normalised already.
 */
const entry = (session: SessionRef, directory: string, more: Partial<SessionIndexEntry> = {}): SessionIndexEntry => ({
  session,
  title: session.nativeSessionId,
  titleSource: 'native',
  workingDirectory: directory,
  normalizedWorkingDirectory: directory,
  updatedAtMs: 0,
  archived: false,
  locator: { kind: 'claude_sdk' },
  ...more,
});

let claudeEntries: SessionIndexEntry[];
/**
 * Undefined stands for an agent that cannot be read, which is different from an empty array, an
 * agent without sessions.
 */
let codexEntries: SessionIndexEntry[] | undefined;
let now: number;
let index: SessionIndex;
let projects: ProjectStore;
let operations: ReturnType<typeof createSessionPinOperations>;

beforeEach(async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pins-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  claudeEntries = [entry(claude('a'), '/w/a/b'), entry(claude('b'), '/chats/1'), entry(claude('c'), '/c')];
  codexEntries = [entry(codex('a'), '/w')];
  now = 1000;
  const isImplicitWorkingDirectory = (directory: string) => directory.startsWith('/chats/');
  index = new SessionIndex({
    readers: [
      { readIndex: async () => ({ vendorType: 'claude_code', status: 'available', entries: claudeEntries }) },
      {
        // The variable is read when the index asks, not when it is built, so a test can assign a
        // new value later.
        readIndex: async () =>
          codexEntries
            ? { vendorType: 'codex', status: 'available', entries: codexEntries }
            : unavailableSource('codex'),
      },
    ],
    homeDirectory: '/home/ada',
    isImplicitWorkingDirectory,
  });
  projects = createProjectStore(folder);
  operations = createSessionPinOperations({
    store: createSessionPinStore(folder),
    projects,
    sessionIndex: index,
    isImplicitWorkingDirectory,
    isTemporary: (_, { nativeSessionId }) => nativeSessionId === 'temporary',
    // Also read at the time of the call, so setting `now` between two pins gives them different
    // times.
    now: () => now,
  });
});

const pin = (session: SessionRef, pinned = true) =>
  operations.setSessionPinned({ operationId: 'o', session, pinned }, request);
const list = async () => {
  const answer = await operations.listPinnedSessions(request);
  return answer.ok ? answer.data : undefined;
};
const shown = async () =>
  (await list())?.sessions.map((row) => [row.vendorType, row.title, row.workingDirectory, row.projectName]);

test('pinned sessions are listed with their projects, the latest first', async () => {
  const times = { createdAt: 0, updatedAt: 0, pinned: false };
  await projects.update('ada', (document) => ({
    ...document,
    revision: 1,
    projects: [
      { id: 'p1', name: 'Outer', rootPaths: ['/w'], hidden: false, ...times },
      { id: 'p2', name: 'Inner', rootPaths: ['/w/a'], hidden: false, ...times },
      { id: 'p3', name: 'Hidden', rootPaths: ['/c'], hidden: true, ...times },
    ],
  }));
  // Four calls at time 1000 make three pins: the second one for Claude's "a" changes nothing. The
  // session "c" is accepted although its project is hidden; it is just not listed.
  await Promise.all([pin(codex('a')), pin(claude('a')), pin(claude('a')), pin(claude('c'))]);
  now = 2000;
  await pin(claude('b'));
  // "b" leads with time 2000. The two sessions called "a" share time 1000, so their keys decide.
  // The folder /w/a/b lies within the roots of both Outer and Inner, and the deeper root wins.
  expect(await shown()).toEqual([
    ['claude_code', 'b', '', undefined],
    ['claude_code', 'a', '/w/a/b', 'Inner'],
    ['codex', 'a', '/w', 'Outer'],
  ]);
  // Three pins from the first round and one for "b" make 4. The repeated pin and the listings add
  // nothing.
  expect((await list())?.revision).toBe(4);
  // Removing "b" raises the revision to 5. Unpinning a session that was not pinned succeeds too,
  // but leaves the number as it is.
  await pin(claude('b'), false);
  await pin(claude('unknown'), false);
  expect((await list())?.revision).toBe(5);
});

test('only what lasts and is in use can be pinned', async () => {
  claudeEntries.push(entry(claude('old'), '/w', { archived: true }));
  const codes = [claude('temporary'), claude('unknown'), claude('old')].map(async (session) => {
    const answer = await pin(session);
    return answer.ok ? undefined : answer.error.code;
  });
  const expected = ['invalid_request', 'native_session_missing', 'archived_session_cannot_be_pinned'];
  expect(await Promise.all(codes)).toEqual(expected);
});

test('a pin goes with its session, not with an agent that cannot be read for a while', async () => {
  await pin(claude('a'));
  await pin(codex('a'));
  const stored = codexEntries;
  // From here on Codex is unreadable while Claude's "a" is archived. Both pins vanish from the
  // list, but for different reasons.
  codexEntries = undefined;
  claudeEntries = [entry(claude('a'), '/w', { archived: true })];
  await index.reload();
  // This listing is more than a check: it is what deletes the pin of the archived session from the
  // store.
  expect(await shown()).toEqual([]);

  codexEntries = stored;
  claudeEntries = [entry(claude('a'), '/w')];
  await index.reload();
  // The Codex pin was kept and shows again. Claude's "a" is no longer archived, yet its pin is
  // gone for good. No projects were saved in this test, so the name is undefined.
  expect(await shown()).toEqual([['codex', 'a', '/w', undefined]]);
});
