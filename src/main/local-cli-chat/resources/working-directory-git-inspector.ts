import { cutUnits } from '#app-shared/base/text.ts';
import type { SessionGitSummary } from '#shared-types/local-cli-chat/local-resources.ts';
import { GitError, runGitIn } from './git.ts';

const limits = { timeoutMs: 5000, maximumBytes: 64 * 1024 };
const LONGEST_TEXT = 256;

/** Answers what git prints, without white space around it. */
type GitQuestion = (directory: string, args: readonly string[]) => Promise<string>;

async function execGit(directory: string, args: readonly string[]): Promise<string> {
  const result = await runGitIn(directory, args, limits);
  if (result.end !== 'exited' || result.code !== 0) throw new GitError(result);
  return result.stdout.toString().trim();
}

/** Tells on which branch a folder is, and how far it is from its last commit and from its upstream. */
export class WorkingDirectoryGitInspector {
  readonly #exec: GitQuestion;
  readonly #now: () => number;

  constructor({ exec = execGit, now = Date.now }: { exec?: GitQuestion; now?: () => number } = {}) {
    this.#exec = exec;
    this.#now = now;
  }

  async inspect({
    workingDirectory,
    historicalBranchFallback,
  }: {
    workingDirectory: string;
    historicalBranchFallback?: string;
  }): Promise<SessionGitSummary> {
    const observed = {
      scope: 'primary_working_directory',
      observedAt: new Date(this.#now()).toISOString(),
    } as const;
    const ask = (...args: string[]) => this.#exec(workingDirectory, args);
    try {
      await ask('rev-parse', '--show-toplevel');
      await ask('rev-parse', '--git-common-dir');
      return { state: 'ready', ...observed, ...(await readSummary(ask)) };
    } catch (failure) {
      if (isNotGitRepository(failure)) return { state: 'not_git', ...observed };
      return { state: 'unavailable', ...observed, ...named('historicalBranchFallback', historicalBranchFallback) };
    }
  }
}

async function readSummary(ask: (...args: string[]) => Promise<string>): Promise<Partial<SessionGitSummary>> {
  const optional = (...args: string[]) => ask(...args).catch(() => undefined);
  const branch = await optional('symbolic-ref', '--quiet', '--short', 'HEAD');
  const commit = await ask('rev-parse', '--short', 'HEAD');
  const changed = await optional('diff', '--numstat', 'HEAD');
  const summary = {
    ...(branch ? named('branch', branch) : named('detachedCommit', commit)),
    ...(changed !== undefined && parseNumstatTotals(changed)),
  };
  const upstream = await optional('rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}');
  if (!upstream) return summary;
  const counts = await ask('rev-list', '--left-right', '--count', 'HEAD...@{upstream}');
  const [, ahead, behind] = /^(\d+)\s+(\d+)$/.exec(counts) ?? [];
  if (ahead === undefined) throw new Error('invalid_git_count');
  return {
    ...summary,
    ...named('upstream', upstream),
    ahead: Number(ahead),
    behind: Number(behind),
    trackingBasis: 'local_remote_ref',
  };
}

const isNotGitRepository = (failure: unknown): boolean =>
  failure instanceof GitError && failure.exitCode === 128 && failure.message.includes('not a git repository');

function parseNumstatTotals(output: string): { codeAdded: number; codeRemoved: number } {
  const totals = { codeAdded: 0, codeRemoved: 0 };
  for (const [, added, removed] of output.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)/gm)) {
    totals.codeAdded += Number(added);
    totals.codeRemoved += Number(removed);
  }
  return totals;
}

/** A member of the summary, unless nothing of its text can be shown. */
function named(member: 'branch' | 'detachedCommit' | 'upstream' | 'historicalBranchFallback', text = '') {
  const shown = sanitizeGitText(text);
  return shown ? { [member]: shown } : {};
}

const sanitizeGitText = (text: string): string =>
  cutUnits(
    text
      .normalize()
      .replace(/\p{Cc}/gu, ' ')
      .trim(),
    LONGEST_TEXT,
  );
