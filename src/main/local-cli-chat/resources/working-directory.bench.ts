import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { LocalResourceRegistry } from './local-resource-registry.ts';
import { WorkingDirectoryTree } from './working-directory-tree.ts';

const FIRST_LEVEL = 10_000;
const FOLDERS = 400;
const FILES_IN_FOLDER = 100;
const RUNS = 15;

const run = promisify(execFile);
const session = { vendorType: 'claude_code', nativeSessionId: 'bench' } as const;

/** Opening the folder of a session with git's marks, beside what git alone takes to tell them. */
export async function benchWorkingDirectory(
  report: (what: string, ratio: number, goal?: number) => void,
): Promise<void> {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'tree-bench-')));
  const repository = join(home, 'repository');
  try {
    await makeRepository(repository);
    /** For the first time: nothing in it has an id or a handle yet. */
    const prepareOpening = async () => {
      const tree = new WorkingDirectoryTree({
        resources: new LocalResourceRegistry({ storageDirectory: join(home, 'copies') }),
        homeDirectory: home,
        resolveWorkingDirectory: async () => repository,
      });
      const root = await tree.listEntries({ session }, 1);
      const parentEntryId = root.ok ? root.data.items[0]?.entryId : undefined;
      return async (): Promise<void> => {
        const level = await tree.listEntries({ session, parentEntryId }, 1);
        const marks = level.ok ? level.data.items.filter(({ git }) => git).length : 0;
        if (marks !== 2) throw new Error('The folder is not listed as it is');
      };
    };
    const askGit = () => run('git', ['status', '--porcelain=v1', '-z', '--untracked-files=all'], { cwd: repository });
    const files = FIRST_LEVEL + FOLDERS * FILES_IN_FOLDER;
    const [ours = 0, gits = 0] = await fastest(prepareOpening, async () => askGit);
    report(`${FIRST_LEVEL} entries of a repository with ${files} files, beside git status`, ours / gits, 1.5);
  } finally {
    await rm(home, { recursive: true });
  }
}

async function makeRepository(repository: string): Promise<void> {
  const git = (...args: string[]) =>
    run('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', '-c', 'gc.auto=0', ...args], { cwd: repository });
  await mkdir(repository);
  await git('init', '--quiet');
  await writeFiles(repository, FIRST_LEVEL - 1);
  for (let number = 0; number < FOLDERS; number++) {
    const folder = join(repository, 'packages', `package-${number}`);
    await mkdir(folder, { recursive: true });
    await writeFiles(folder, FILES_IN_FOLDER);
  }
  await git('add', '.');
  await git('commit', '--quiet', '--message', 'All');
  await writeFile(join(repository, 'file-1.txt'), 'changed');
  await writeFile(join(repository, 'packages', 'package-1', 'file-1.txt'), 'changed');
}

async function writeFiles(folder: string, count: number): Promise<void> {
  await Promise.all(
    Array.from({ length: count }, (_, n) => writeFile(join(folder, `file-${n}.txt`), `${folder} ${n}`)),
  );
}

/** Of each the run that other programs have disturbed least. In turns, as those come and go. */
async function fastest(...preparations: (() => Promise<() => Promise<unknown>>)[]): Promise<number[]> {
  const best = preparations.map(() => Infinity);
  for (let count = 0; count < RUNS; count++) {
    for (const [index, prepare] of preparations.entries()) {
      const work = await prepare();
      const began = performance.now();
      await work();
      best[index] = Math.min(best[index]!, performance.now() - began);
    }
  }
  return best;
}
