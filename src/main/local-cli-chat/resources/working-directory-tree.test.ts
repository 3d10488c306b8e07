import { execFileSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import {
  chmod,
  mkdir,
  mkdtemp,
  readFile,
  realpath,
  rename,
  rm,
  symlink,
  unlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DirectoryEntry } from '#shared-types/local-cli-chat/local-resources.ts';
import { directoryListingResultCodec } from '#shared-types/local-cli-chat/results.ts';
import { describeDiff, readGitFileDiff } from './git-diff.ts';
import { changesIn, entryNameKey, parsePorcelainStatus } from './git-status.ts';
import { LocalResourceRegistry } from './local-resource-registry.ts';
import { WorkingDirectoryGitInspector } from './working-directory-git-inspector.ts';
import { WorkingDirectoryTree } from './working-directory-tree.ts';

const session = { vendorType: 'codex', nativeSessionId: 's' } as const;
const WINDOW = 1;

let home: string;
let project: string;
let resources: LocalResourceRegistry;
let tree: WorkingDirectoryTree;

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'tree-')));
  onTestFinished(() => rm(home, { recursive: true }));
  project = join(home, '项目');
  await mkdir(project);
  resources = new LocalResourceRegistry({ storageDirectory: join(home, 'copies') });
  tree = new WorkingDirectoryTree({ resources, homeDirectory: home, resolveWorkingDirectory: async () => project });
});

const git = (...args: string[]): string => {
  const settings = ['user.name=a', 'user.email=a@b', 'gc.auto=0', 'init.defaultBranch=main'].flatMap((s) => ['-c', s]);
  return execFileSync('git', [...settings, ...args], { cwd: project, encoding: 'utf8', stdio: 'pipe' });
};

async function write(path: string, content = `${path}\n`): Promise<void> {
  await mkdir(dirname(join(project, path)), { recursive: true });
  await writeFile(join(project, path), content);
}

async function commit(...paths: string[]): Promise<void> {
  for (const path of paths) await write(path);
  if (!existsSync(join(project, '.git'))) git('init', '--quiet');
  git('add', '.');
  git('commit', '--quiet', '--message', 'x');
}

/** A program that leaves a trace when it runs. */
async function makeTrap(end = 'cat'): Promise<{ trap: string; ran: string }> {
  const ran = join(home, 'ran');
  const trap = join(home, 'trap.sh');
  await writeFile(trap, `#!/bin/sh\necho "$0 $@" >> '${ran}'\n${end}\n`);
  await chmod(trap, 0o755);
  return { trap, ran };
}

/** The entries below the names on the way, as the page gets them. */
async function list(...way: string[]): Promise<DirectoryEntry[]> {
  let items: DirectoryEntry[] = [];
  for (const name of [undefined, '项目', ...way]) {
    const parentEntryId = items.find((item) => item.name === name)?.entryId;
    if (name !== undefined && parentEntryId === undefined) throw new Error(`no ${name}`);
    const answer = directoryListingResultCodec.parse(await tree.listEntries({ session, parentEntryId }, WINDOW));
    if (!answer.ok) throw new Error(answer.error.code);
    items = answer.data.items;
  }
  return items;
}

const marks = (items: DirectoryEntry[]) =>
  items.map(({ name, kind, git: mark }) => [name, kind, mark?.status, mark?.staged, mark?.unstaged]);

async function diffOf(name: string, ...way: string[]) {
  const { entryId } = (await list(...way)).find((item) => item.name === name)!;
  const answer = await tree.getDiff({ session, entryId }, WINDOW);
  return answer.ok ? answer.data : answer;
}

describe('marks of git', () => {
  test('renames, deletions, new and changed files, whatever their names', async () => {
    await commit('说明.md', 'old.txt', 'src/旧.ts', 'src/kept.ts', 'gone/a/b.ts', '[id].tsx', 'i.tsx', 'same.txt');
    git('mv', 'old.txt', '新 名字.txt');
    await rm(join(project, 'gone'), { recursive: true });
    await unlink(join(project, 'src/旧.ts'));
    await write('说明.md', '改\n');
    await write('[id].tsx', 'changed\n');
    await write('line\nbreak.txt');
    await write('back\\slash');
    await write('-');
    await symlink('same.txt', join(project, 'link'));

    expect(marks(await list())).toEqual([
      ['.git', 'directory', undefined, undefined, undefined],
      ['gone', 'directory', 'deleted', false, true],
      ['src', 'directory', 'modified', false, true],
      ['link', 'symlink', undefined, undefined, undefined],
      ['-', 'file', 'untracked', false, false],
      ['[id].tsx', 'file', 'modified', false, true],
      ['back\\slash', 'file', 'untracked', false, false],
      ['i.tsx', 'file', undefined, undefined, undefined],
      ['line\nbreak.txt', 'file', 'untracked', false, false],
      ['same.txt', 'file', undefined, undefined, undefined],
      ['新 名字.txt', 'file', 'renamed', true, false],
      ['说明.md', 'file', 'modified', false, true],
    ]);
    expect(marks(await list('src'))).toEqual([
      ['kept.ts', 'file', undefined, undefined, undefined],
      ['旧.ts', 'file', 'deleted', false, true],
    ]);
    expect(marks(await list('gone', 'a'))).toEqual([['b.ts', 'file', 'deleted', false, true]]);

    const renamed = (await list()).find(({ name }) => name === '新 名字.txt');
    expect(renamed).toMatchObject({
      git: { previousPath: 'old.txt', diffAvailable: true },
      resource: { kind: 'file' },
    });
    expect(await diffOf('新 名字.txt')).toMatchObject({ added: 0, removed: 0 });
    await write('新 名字.txt', 'after the move\n');
    expect(await diffOf('新 名字.txt')).toMatchObject({ added: 1, removed: 1 });
    expect(await diffOf('说明.md')).toMatchObject({ status: 'available', added: 1, removed: 1 });
    expect(await diffOf('说明.md')).toMatchObject({ diff: expect.stringContaining('+++ b/说明.md\n') });
    expect(await diffOf('[id].tsx')).toMatchObject({ diff: expect.not.stringContaining('i.tsx b/i.tsx') });
    expect(await diffOf('line\nbreak.txt')).toMatchObject({ added: 2, removed: 0 });
    expect(await diffOf('-')).toMatchObject({ added: 1, removed: 0 });
    expect(await diffOf('旧.ts', 'src')).toMatchObject({ added: 0, removed: 1 });
    expect(await diffOf('same.txt')).toEqual({ status: 'unavailable', reason: 'not_changed' });
  });

  test('a folder within the repository has its own, one outside of it none', async () => {
    await commit('packages/app/a.ts', 'b.ts');
    await write('packages/app/a.ts', 'changed');
    await write('b.ts', 'changed');
    await mkdir(join(home, 'outside'));
    await writeFile(join(home, 'outside', 'b.ts'), '');
    await symlink(join(home, 'outside'), join(project, 'packages/outside'));
    await symlink('app', join(project, 'packages/inside'));
    expect(marks(await list('packages', 'outside'))).toEqual([['b.ts', 'file', undefined, undefined, undefined]]);
    expect(marks(await list('packages', 'inside'))).toEqual([['a.ts', 'file', 'modified', false, true]]);
  });

  test('a conflict is told once', async () => {
    await commit('a.txt', 'b.txt');
    git('checkout', '--quiet', '-b', 'theirs');
    git('rm', '--quiet', 'a.txt');
    await write('b.txt', 'theirs\n');
    git('commit', '--quiet', '--all', '--message', 'x');
    git('checkout', '--quiet', '-');
    await write('a.txt', 'ours\n');
    await write('b.txt', 'ours\n');
    git('commit', '--quiet', '--all', '--message', 'x');
    expect(() => git('merge', 'theirs')).toThrow();
    expect(await diffOf('a.txt')).toMatchObject({ diff: '* Unmerged path a.txt\n' });
    expect(await diffOf('b.txt')).toMatchObject({ diff: expect.stringMatching(/^diff --cc b\.txt[^*]+$/) as string });
  });

  test('nothing that a repository names runs because we look', async () => {
    await commit('a.txt', 'b.txt');
    const { trap, ran } = await makeTrap();
    await write('.gitattributes', '*.txt filter=trap diff=trap\n');
    const traps = {
      'core.fsmonitor': trap,
      'core.pager': trap,
      'credential.helper': trap,
      'diff.external': trap,
      'diff.trap.command': trap,
      'diff.trap.textconv': trap,
      'filter.trap.clean': trap,
      'filter.trap.required': 'true',
      'pager.status': trap,
    };
    for (const [name, value] of Object.entries(traps)) git('config', name, value);
    await symlink(trap, join(project, '.git/hooks/post-index-change'));
    await write('a.txt', 'other\n');
    await write('new.txt');
    await utimes(join(project, 'b.txt'), 1, 1);
    await rm(ran, { force: true });

    expect(marks((await list()).filter(({ name }) => name.endsWith('.txt')))).toEqual([
      ['a.txt', 'file', 'modified', false, true],
      ['b.txt', 'file', undefined, undefined, undefined],
      ['new.txt', 'file', 'untracked', false, false],
    ]);
    expect(await diffOf('a.txt')).toMatchObject({ added: 1, removed: 1 });
    expect(await diffOf('new.txt')).toMatchObject({ added: 1, removed: 0 });
    const summary = await new WorkingDirectoryGitInspector().inspect({ workingDirectory: project });
    expect(summary).toMatchObject({ state: 'ready', branch: 'main', codeAdded: 1, codeRemoved: 1 });
    expect(await readFile(ran, 'utf8').catch(() => 'nothing')).toBe('nothing');
    // The trap does work.
    git('status');
    expect(existsSync(ran)).toBe(true);
  });

  test('nor what a submodule in it names', async () => {
    await commit('a.txt');
    const { trap, ran } = await makeTrap();
    const inner = (...args: string[]) => git('-C', 'inner', ...args);
    git('init', '--quiet', 'inner');
    inner('commit', '--quiet', '--allow-empty', '--message', 'x');
    git('add', 'inner');
    git('commit', '--quiet', '--message', 'x');
    await write('inner/b.txt');
    inner('add', '.');
    inner('commit', '--quiet', '--message', 'x');
    inner('config', 'diff.external', trap);
    git('config', 'diff.submodule', 'diff');
    await rm(ran, { force: true });

    const summary = await new WorkingDirectoryGitInspector().inspect({ workingDirectory: project });
    expect(summary).toMatchObject({ state: 'ready' });
    await list();
    await readGitFileDiff(project, 'inner', { status: 'modified', staged: false, unstaged: true, diffAvailable: true });
    expect(existsSync(ran)).toBe(false);
    git('diff');
    expect(existsSync(ran)).toBe(true);
  });

  test('what a partial clone lacks is not fetched', async () => {
    await commit('a.txt');
    const { trap, ran } = await makeTrap('exit 1');
    const blob = git('rev-parse', 'HEAD:a.txt').trim();
    await rm(join(project, '.git/objects', blob.slice(0, 2), blob.slice(2)));
    const remote = { promisor: 'true', url: project, uploadpack: trap };
    for (const [name, value] of Object.entries(remote)) git('config', `remote.trap.${name}`, value);
    git('config', 'core.repositoryFormatVersion', '1');
    git('config', 'extensions.partialClone', 'trap');
    await write('a.txt', 'changed\n');
    expect(await diffOf('a.txt')).toEqual({ status: 'unavailable', reason: 'not_changed' });
    expect(existsSync(ran)).toBe(false);
    expect(() => git('diff')).toThrow();
    expect(existsSync(ran)).toBe(true);
  });

  test.each([
    [
      ' R new\0old\0 M next\0',
      [
        ['new', 'renamed', 'old'],
        ['next', 'modified', undefined],
      ],
    ],
    ['C  copy\0from\0', [['copy', 'copied', 'from']]],
    [
      'AA both\0UD theirs\0?? nested/\0',
      [
        ['both', 'conflicted', undefined],
        ['theirs', 'conflicted', undefined],
        ['nested', 'untracked', undefined],
      ],
    ],
    ['\0 M\0', []],
  ])('%j', (output, entries) => {
    const read = [...parsePorcelainStatus(output).values()];
    expect(read.map(({ path, status, previousPath }) => [path, status, previousPath])).toEqual(entries);
  });

  test('one name is one entry, however git and the system write it', () => {
    expect(entryNameKey('Readme.md', 'win32')).toBe(entryNameKey('readme.md', 'win32'));
    expect(entryNameKey('e\u0301', 'darwin')).toBe(entryNameKey('\u00e9', 'darwin'));
    expect(entryNameKey('Readme.md', 'linux')).not.toBe(entryNameKey('readme.md', 'linux'));
    const entries = parsePorcelainStatus(' M caf\u00e9/menu\0').values();
    expect(changesIn('cafe\u0301', entries, 'darwin')).toHaveProperty('size', 1);
  });

  test('a diff is shown whole or not at all', () => {
    const line = `+${'x'.repeat(1022)}\n`;
    const head = 'diff --git a/q.sql b/q.sql\n--- a/q.sql\n+++ b/q.sql\n@@ -1 +1 @@\n';
    expect(describeDiff(`${head}--- a comment\n+++i;\n${head}+x\n`)).toMatchObject({ added: 2, removed: 1 });
    expect(describeDiff(`@@\n${line.repeat(512).slice(0, -3)}`)).toMatchObject({ status: 'available', added: 512 });
    expect(describeDiff(`${line.repeat(512)}+`)).toEqual({ status: 'unavailable', reason: 'too_large' });
    expect(describeDiff('diff\nBinary files a/x and b/x differ\n')).toMatchObject({ reason: 'binary' });
  });
});

describe('the tree', () => {
  test('belongs to one window and one session, and keeps the ids of what is listed again', async () => {
    await write('src/a.ts');
    const [src] = await list();
    const [file] = await list('src');
    await write('src/b.ts');
    expect((await list('src')).map(({ entryId }) => entryId)).toContain(file!.entryId);
    const ask = (request: object, windowId = WINDOW) =>
      tree.listEntries({ session, parentEntryId: src!.entryId, ...request }, windowId);
    expect(await ask({})).toMatchObject({ ok: true });
    const missing = { ok: false, error: { code: 'working_directory_missing' } };
    expect(await ask({}, 2)).toMatchObject(missing);
    expect(await ask({ session: { ...session, nativeSessionId: 'other' } })).toMatchObject(missing);
    expect(await tree.getDiff({ session, entryId: file!.entryId }, 2)).toMatchObject({ data: { reason: 'missing' } });

    await tree.listEntries({ session, reload: true }, WINDOW);
    expect(await ask({})).toMatchObject(missing);
  });

  test('a folder that was replaced, by itself or on the way, is not opened any more', async () => {
    await write('a/b/c.ts');
    const [b] = await list('a');
    await mkdir(join(home, 'elsewhere/b'), { recursive: true });
    await rename(join(project, 'a'), join(project, 'moved'));
    await symlink(join(home, 'elsewhere'), join(project, 'a'));
    const answer = await tree.listEntries({ session, parentEntryId: b!.entryId }, WINDOW);
    expect(answer).toMatchObject({ ok: false, error: { code: 'local_resource_changed' } });
  });

  test('shows the way to a file, and no home directory', async () => {
    await write('src/deep/a.ts');
    const path = join(project, 'src/deep/a.ts');
    const file = resources.registerTrustedPathSync({ path, owner: WINDOW, ownerSession: session })!;
    const shown = await tree.listEntries({ session, targetResourceId: file.resourceId }, WINDOW);
    expect(shown).toMatchObject({ data: { targetPathSegments: ['src', 'deep', 'a.ts'], items: [{ name: '项目' }] } });
    project = `${home}/`;
    expect(await tree.listEntries({ session }, WINDOW)).toMatchObject({ ok: true, data: { items: [] } });
    project = join(home, 'nowhere');
    expect(await tree.listEntries({ session }, WINDOW)).toMatchObject({ error: { code: 'working_directory_missing' } });
  });

  test('a folder with more entries than a page takes opens with the first of them', async () => {
    await mkdir(join(project, 'z-folder'));
    const files = Array.from({ length: 20_000 }, (_, number) => `${number}`);
    for (const name of files) writeFileSync(join(project, name), '');
    const items = await list();
    expect(items.map(({ name }) => name)).toEqual(['z-folder', ...files.toSorted().slice(0, 9999)]);
    const used = await resources.use(WINDOW, items[1]!.resource!.resourceId, session);
    expect(used).toMatchObject({ descriptor: { name: '0', sizeBytes: 0 } });
  });
});

describe('the summary', () => {
  const inspect = (options = {}) =>
    new WorkingDirectoryGitInspector({ now: () => 0 }).inspect({ workingDirectory: project, ...options });

  test('of a folder without repository, without commit, without branch', async () => {
    vi.stubEnv('LC_ALL', 'zh_CN.UTF-8');
    vi.stubEnv('GIT_DIR', join(home, 'another'));
    onTestFinished(() => void vi.unstubAllEnvs());
    const observed = { scope: 'primary_working_directory', observedAt: '1970-01-01T00:00:00.000Z' };
    expect(await inspect()).toEqual({ ...observed, state: 'not_git' });
    vi.unstubAllEnvs();
    git('init', '--quiet');
    const historicalBranchFallback = ' feature\n';
    expect(await inspect({ historicalBranchFallback })).toEqual({
      ...observed,
      state: 'unavailable',
      historicalBranchFallback: 'feature',
    });
    await commit('a');
    git('checkout', '--quiet', '--detach');
    const detachedCommit = git('rev-parse', '--short', 'HEAD').trim();
    expect(await inspect()).toEqual({ ...observed, state: 'ready', detachedCommit, codeAdded: 0, codeRemoved: 0 });
  });

  test('of a branch with an upstream', async () => {
    await commit('a');
    git('branch', 'upstream');
    git('branch', '--set-upstream-to=upstream');
    await commit('b');
    await commit('c');
    await write('a', '1\n2\n');
    const expected = { branch: 'main', upstream: 'upstream', ahead: 2, behind: 0, codeAdded: 2, codeRemoved: 1 };
    expect(await inspect()).toMatchObject({ state: 'ready', ...expected, trackingBasis: 'local_remote_ref' });
  });
});
