import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDefaultHistoryOperations } from './default-operations.ts';

const sessions = {
  listSessions: async () => [
    { sessionId: 'a', cwd: '/work', lastModified: 1, customTitle: ' My  session ' },
    { sessionId: 'b', cwd: '/home/me', lastModified: 2, summary: '/skill-00000000000000000000000000000000 fix it' },
    { sessionId: 'c', lastModified: 3 },
    { sessionId: 'd', lastModified: 'yesterday' },
    {
      sessionId: 'e',
      cwd: '/home/me',
      lastModified: 1,
      firstPrompt: '@"/home/me/my plans/notes of may.txt"\n@/home/me/a.txt',
    },
    'no session',
  ],
};

let codexHome: string;
beforeAll(async () => {
  codexHome = await mkdtemp(join(tmpdir(), 'codex-'));
  await writeFile(join(codexHome, 'state_1.sqlite'), '');
});
afterAll(() => rm(codexHome, { recursive: true }));

function setUp(remote?: { isCurrent: boolean }) {
  const row = {
    id: 'codex',
    title: 'T',
    workingDirectory: '/work',
    updatedAtMs: 4,
    archived: false,
    rolloutPath: '/r',
  };
  return createDefaultHistoryOperations({
    homeDirectory: '/home/me',
    codexHome,
    claudeSessions: sessions,
    codexThreads: { readThread: async () => ({}) },
    resolveClaudeSkillDisplayName: async () => 'review',
    sqliteReader: async () => ({ status: 'available', databasePath: '/db', rows: [row] }),
    remoteCaller: { current: () => remote && { isCurrent: () => remote.isCurrent } },
  });
}

const folder = { scope: 'working_directory', pageSize: 9 } as const;
const groupKey = 'wd_5mKD3bnlVRpAeo62HMRFnZ-wyKuIpAlzqXQHCRU6jWo';

test('titles come from names, summaries and ids', async () => {
  const { operations } = setUp();
  const inFolder = await operations.listSessions({ ...folder, workingDirectory: '/work' });
  expect(inFolder.ok && inFolder.data.items.map(({ title }) => title)).toEqual(['T', 'My session']);
  const page = await operations.listSessions({ scope: 'recent', pageSize: 9 });
  expect(page.ok && page.data.items.map(({ title, titleSource }) => [title, titleSource])).toEqual([
    ['c', 'temporary'],
    ['/review fix it', 'native'],
    ['notes of may.txt a.txt', 'native'],
  ]);
});

test('a paired browser sees the sessions of Claude Code, and names folders by their groups', async () => {
  const { operations } = setUp({ isCurrent: true });
  const groups = await operations.listSessionGroups({ scope: 'active', pageSize: 9 });
  expect(groups.ok && groups.data.items.map(({ displayName, count }) => [displayName, count])).toEqual([
    ['recent', 3],
    ['work', 1],
  ]);
  const key = groups.ok ? groups.data.items[1]?.groupKey : undefined;
  const page = await operations.listSessions({ ...folder, groupKey: key });
  expect(page.ok && page.data.items).toMatchObject([{ title: 'My session', workingDirectory: '/work' }]);
});

test.each([
  ['a window that names a group', undefined, { ...folder, groupKey }, 'invalid_working_directory'],
  [
    'a browser that names a folder',
    { isCurrent: true },
    { ...folder, workingDirectory: '/work' },
    'invalid_working_directory',
  ],
  ['a browser with a key of no group', { isCurrent: true }, { ...folder, groupKey }, 'invalid_working_directory'],
  ['a browser without access', { isCurrent: false }, { ...folder, groupKey }, 'authentication_required'],
])('%s is refused', async (_, remote, request, code) => {
  expect(await setUp(remote).operations.listSessions(request)).toMatchObject({ ok: false, error: { code } });
});
