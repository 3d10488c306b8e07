import { lstat, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { IDENTIFIER_MAXIMUM } from '#shared-types/codec.ts';
import type { GitFileStatus } from '#shared-types/local-cli-chat/local-resources.ts';
import { runGitIn } from './git.ts';

/** A folder without marks is better than one that does not open. */
const limits = { timeoutMs: 10_000, maximumBytes: 2 * 1024 * 1024 };

interface GitOutput {
  ok: boolean;
  stdout: string;
}

/** `acceptOutputOnFailure` is for diffs, which tell by their exit code that there is one. */
export async function runGit(
  directory: string,
  args: readonly string[],
  acceptOutputOnFailure = false,
): Promise<GitOutput> {
  try {
    const { end, code, stdout } = await runGitIn(directory, args, limits);
    const isDone = end === 'exited' && code === 0;
    const isAccepted = acceptOutputOnFailure && end !== 'timed_out' && stdout.length > 0;
    return { ok: isDone || isAccepted, stdout: stdout.toString() };
  } catch {
    return { ok: false, stdout: '' };
  }
}

interface PorcelainEntry {
  /** From the top of the repository, with "/" between the names. */
  path: string;
  previousPath?: string;
  status: GitFileStatus['status'];
  staged: boolean;
  unstaged: boolean;
}

/** The real path of the repository around a folder. */
export async function findRepositoryRoot(directory: string): Promise<string | undefined> {
  const { ok, stdout } = await runGit(directory, ['rev-parse', '--show-toplevel']);
  const path = stdout.replace(/\r?\n$/, '');
  return ok && path ? realpath(path).catch(() => undefined) : undefined;
}

/** Nothing when the repository is gone: git would then look for another one around it. */
export async function readGitStatus(repositoryRoot: string): Promise<Map<string, PorcelainEntry> | undefined> {
  try {
    await lstat(join(repositoryRoot, '.git'));
  } catch {
    return undefined;
  }
  const { ok, stdout } = await runGit(repositoryRoot, ['status', '--porcelain=v1', '-z', '--untracked-files=all']);
  return ok ? parsePorcelainStatus(stdout) : undefined;
}

export function parsePorcelainStatus(output: string): Map<string, PorcelainEntry> {
  const entries = new Map<string, PorcelainEntry>();
  const records = output.split('\0').values();
  for (const record of records) {
    const [x = '', y = ''] = record;
    const path = normalizeGitPath(record.slice(3));
    if (path === '') continue;
    const isMoved = /[RC]/.test(x + y);
    const previousPath = isMoved ? normalizeGitPath(records.next().value ?? '') : '';
    entries.set(path, {
      path,
      ...(previousPath && { previousPath }),
      status: classifyPorcelainStatus(x, y),
      staged: !' ?'.includes(x),
      unstaged: !' ?'.includes(y),
    });
  }
  return entries;
}

/** A folder that is a repository of its own ends in "/". Elsewhere than on Windows a name may hold a backslash. */
const normalizeGitPath = (path: string): string =>
  (process.platform === 'win32' ? path.replaceAll('\\', '/') : path).replace(/^\/+|\/+$/g, '');

function classifyPorcelainStatus(x: string, y: string): GitFileStatus['status'] {
  const either = x + y;
  if (either.includes('?')) return 'untracked';
  if (either.includes('U') || either === 'AA' || either === 'DD') return 'conflicted';
  if (either.includes('R')) return 'renamed';
  if (either.includes('C')) return 'copied';
  if (either.includes('A')) return 'added';
  return either.includes('D') ? 'deleted' : 'modified';
}

// ---- The marks of one folder ----

/** What git says of a name in the folder: of the file itself, or else the first change below. */
export interface ChildChange {
  name: string;
  own?: PorcelainEntry;
  below?: PorcelainEntry;
}

export function changesIn(
  folder: string,
  entries: Iterable<PorcelainEntry>,
  platform = process.platform,
): Map<string, ChildChange> {
  const changes = new Map<string, ChildChange>();
  // On a Mac git writes "ü" as one letter, whatever the name on the disk.
  const prefix = folder && `${platform === 'darwin' ? folder.normalize() : folder}/`;
  for (const entry of entries) {
    if (!entry.path.startsWith(prefix)) continue;
    const end = entry.path.indexOf('/', prefix.length);
    const name = entry.path.slice(prefix.length, end < 0 ? undefined : end);
    const key = entryNameKey(name);
    let change = changes.get(key);
    if (!change) changes.set(key, (change = { name }));
    if (end < 0) change.own ??= entry;
    else change.below ??= entry;
  }
  return changes;
}

/** Git and the system may write one name in two ways. */
export function entryNameKey(name: string, platform = process.platform): string {
  if (platform === 'win32') return name.toLowerCase();
  return platform === 'darwin' ? name.normalize() : name;
}

export function markOf({ own, below }: ChildChange, isFile: boolean): GitFileStatus | undefined {
  // A folder that is there has taken the place of a deleted file.
  if (own && (isFile || own.status !== 'deleted')) return markFrom(own, own.status, isFile);
  const change = below ?? own;
  return change && markFrom(change, 'modified', false);
}

/** For a folder of which nothing is left on the disk. */
export const deletedFolderMark = (below: PorcelainEntry): GitFileStatus =>
  markFrom({ ...below, staged: false, unstaged: true }, 'deleted', false);

const markFrom = (
  { previousPath, staged, unstaged }: PorcelainEntry,
  status: GitFileStatus['status'],
  diffAvailable: boolean,
): GitFileStatus => ({
  status,
  staged,
  unstaged,
  diffAvailable,
  // One long path must not keep the whole folder from the page.
  ...(previousPath && previousPath.length <= IDENTIFIER_MAXIMUM && { previousPath }),
});
