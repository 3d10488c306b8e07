import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { isUntracked } from '../resources/git.ts';
import { FolderTrust } from './folder-trust.ts';

let home: string;
const ask = vi.fn<(folder: string) => Promise<boolean | undefined>>();

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'trust-')));
  onTestFinished(() => rm(home, { recursive: true }));
  ask.mockReset();
  await put('.claude/settings.json', '{}');
  await mkdir(join(home, 'work/app/src'), { recursive: true });
});

async function put(path: string, text = ''): Promise<void> {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), text);
}

const start = (): FolderTrust =>
  new FolderTrust({
    home,
    file: join(home, 'data/trusted.json'),
    isOwnFolder: (folder) => folder.endsWith('new-chat'),
    isUntracked,
    ask,
  });

test.each([
  ['nothing', '', 'work/app', false],
  ['a server', 'work/app/.mcp.json', 'work/app', true],
  ['settings that cannot be read', 'work/app/.claude/settings.local.json', 'work/app', true],
  ['skills, further up', 'work/.claude/skills/x/SKILL.md', 'work/app/src', true],
  ['settings, in a folder of the program', 'work/new-chat/.claude/settings.json', 'work/new-chat', false],
])('a folder that brings %s', async (_, file, folder, isAsked) => {
  if (file) await put(file);
  expect(await start().isTrusted(join(home, folder))).toBe(!isAsked);
  expect(ask).toHaveBeenCalledTimes(isAsked ? 1 : 0);
});

test.skipIf(process.platform === 'win32')('settings that are a pipe are not waited for', async () => {
  await mkdir(join(home, 'work/app/.claude'));
  execFileSync('mkfifo', [join(home, 'work/app/.claude/settings.json')]);
  expect(await start().isTrusted(join(home, 'work/app'))).toBe(false);
  expect(ask).toHaveBeenCalledTimes(1);
});

test('permissions are no question where Claude Code has noted them, but where they came with the folder', async () => {
  const app = join(home, 'work/app');
  const git = (...args: string[]) => execFileSync('git', ['-C', app, ...args]);
  const permissions = { allow: ['Bash(npm test)'] };
  const settings = 'work/app/.claude/settings.local.json';
  await put(settings, JSON.stringify({ permissions }));
  expect(await start().isTrusted(app)).toBe(false);
  git('init', '--quiet');
  expect(await start().isTrusted(app)).toBe(true);
  git('add', '.');
  expect(await start().isTrusted(app)).toBe(false);
  git('rm', '--quiet', '--cached', '-r', '.');
  await put(settings, JSON.stringify({ permissions, hooks: {} }));
  expect(await start().isTrusted(app)).toBe(false);
});

test('a yes holds for good and for the folders below, a no until the next start', async () => {
  await put('work/app/.mcp.json');
  const app = join(home, 'work/app');
  ask.mockResolvedValueOnce(false);
  const trust = start();
  expect(await Promise.all([trust.isTrusted(app), trust.isTrusted(app), trust.isTrusted(app)])).not.toContain(true);
  expect(await trust.isTrusted(app)).toBe(false);
  expect(ask.mock.calls).toEqual([[app]]);

  ask.mockResolvedValueOnce(true);
  expect(await start().isTrusted(app)).toBe(true);
  expect(await start().isTrusted(join(app, 'src'))).toBe(true);
  expect(ask).toHaveBeenCalledTimes(2);
});

test('folders that are trusted at the same moment are all remembered', async () => {
  const folders = ['one', 'two', 'three'].map((name) => join(home, name));
  for (const name of ['one', 'two', 'three']) await put(`${name}/.mcp.json`);
  ask.mockResolvedValue(true);
  const areTrusted = (trust: FolderTrust) => Promise.all(folders.map((folder) => trust.isTrusted(folder)));
  await areTrusted(start());
  expect(await areTrusted(start())).toEqual([true, true, true]);
  expect(ask).toHaveBeenCalledTimes(3);
});

test('what Claude Code has on record as trusted needs no question, but for the home itself', async () => {
  await put('work/app/.mcp.json');
  const record = (folder: string) =>
    put('.claude.json', JSON.stringify({ projects: { [folder]: { hasTrustDialogAccepted: true } } }));
  await record(home);
  expect(await start().isTrusted(join(home, 'work/app'))).toBe(false);
  await record(join(home, 'work'));
  expect(await start().isTrusted(join(home, 'work/app'))).toBe(true);
});
