/**
 * Git, as it is asked about folders that agents write to: nothing that a repository names may run because we look, and
 * no lock may stand in the way of a commit.
 */
import { existsSync } from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';
import { type ProgramResult, runProgram } from '../../kit/run-program.ts';

interface GitLimits {
  timeoutMs: number;
  maximumBytes: number;
}

export class GitError extends Error {
  override readonly name = 'GitError';
  readonly exitCode: number | null;

  constructor({ end, code, stderr, error }: Pick<ProgramResult, 'end' | 'code' | 'stderr' | 'error'>) {
    super(stderr.toString() || error?.message || end);
    this.exitCode = end === 'exited' ? code : null;
  }
}

export async function runGitIn(
  directory: string,
  [command = '', ...args]: readonly string[],
  limits: GitLimits,
): Promise<ProgramResult> {
  const readsFiles = readingCommands[command];
  if (!readsFiles) return start(directory, [command, ...args], limits);
  const filters = await filterSwitches(directory, limits);
  return start(directory, [...filters, command, ...readsFiles, ...args], limits);
}

/** Whether the file lies in a repository without being a part of it. */
export async function isUntracked(file: string): Promise<boolean> {
  const question = ['ls-files', '--others', '--', basename(file)];
  const { end, code, stdout } = await runGitIn(dirname(file), question, { timeoutMs: 5000, maximumBytes: 10_000 });
  return end === 'exited' && code === 0 && stdout.length > 0;
}

/** A submodule has a configuration of its own, which `filterSwitches` does not know. */
const inThisRepositoryOnly = '--ignore-submodules=dirty';
const readingCommands: Readonly<Record<string, readonly string[]>> = {
  status: [inThisRepositoryOnly],
  diff: [inThisRepositoryOnly, '--submodule=short', '--no-ext-diff', '--no-textconv', '--no-color'],
};

const settings = [
  'core.fsmonitor=',
  'core.hooksPath=/dev/null',
  'core.quotePath=false',
  // Else a diff locks the index, whatever GIT_OPTIONAL_LOCKS says.
  'diff.autoRefreshIndex=false',
].flatMap((setting) => ['-c', setting]);

/** Git is started elsewhere, as Windows looks for programs in the current folder first. */
const start = async (directory: string, args: readonly string[], { timeoutMs, maximumBytes }: GitLimits) =>
  runProgram({
    file: (await hasGit()) ? 'git' : 'no-git',
    cwd: dirname(process.execPath),
    args: ['-C', directory, '--no-pager', ...settings, ...args],
    env: environment(),
    timeoutMs,
    maximumBytes,
    stopWhenFull: true,
  });

/** A Mac's own git is only an offer to install Apple's developer tools, made at each call, until they are there. */
async function hasGit(): Promise<boolean> {
  if (process.platform !== 'darwin') return true;
  const folder = process.env.PATH?.split(delimiter).find((one) => existsSync(join(one, 'git')));
  if (folder !== '/usr/bin') return true;
  const { code } = await runProgram({ file: '/usr/bin/xcode-select', args: ['-p'], timeoutMs: 5000 });
  return code === 0;
}

/**
 * Switches off the programs through which git would read changed files. Those of the user's own configuration too: a
 * repository can tell them what to run.
 */
async function filterSwitches(directory: string, limits: GitLimits): Promise<string[]> {
  const listed = await start(directory, ['config', '--null', '--name-only', '--get-regexp', '^filter\\.'], limits);
  const isAnswer = listed.end === 'exited' && (listed.code === 0 || listed.code === 1);
  if (!isAnswer) throw new GitError(listed);
  const names = listed.stdout.toString().split('\0').filter(Boolean);
  const filters = new Set(names.map((name) => name.slice(0, name.lastIndexOf('.'))));
  if ([...filters].some((filter) => filter.includes('='))) throw new Error('a filter that cannot be switched off');
  return [...filters].flatMap((filter) =>
    ['clean=', 'process=', 'required=false'].flatMap((setting) => ['-c', `${filter}.${setting}`]),
  );
}

const KEPT = /^GIT_(?:CONFIG_(?:GLOBAL|SYSTEM|NOSYSTEM)|EXEC_PATH|CEILING_DIRECTORIES|DISCOVERY_ACROSS_FILESYSTEM)$/;

function environment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_') || KEPT.test(name));
  return {
    ...Object.fromEntries(inherited),
    LC_ALL: 'C',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_LITERAL_PATHSPECS: '1',
    // A partial clone would fetch what it lacks, through any program that it names.
    GIT_NO_LAZY_FETCH: '1',
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_TERMINAL_PROMPT: '0',
  };
}
