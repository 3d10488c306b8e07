import { diffLinesOf } from '#app-shared/base/diff-lines.ts';
import { utf8Length } from '#app-shared/base/text.ts';
import type { GitFileStatus } from '#shared-types/local-cli-chat/local-resources.ts';
import type { WorkingDirectoryDiff } from '#shared-types/local-cli-chat/results.ts';
import { runGit } from './git-status.ts';

const SHOWN_MAXIMUM_BYTES = 512 * 1024;

export async function readGitFileDiff(
  repositoryRoot: string,
  path: string,
  { status, previousPath }: GitFileStatus,
): Promise<WorkingDirectoryDiff> {
  // Without its old name a renamed file would be a new one.
  const tracked = status === 'renamed' && previousPath ? ['--find-renames', '--', previousPath, path] : ['--', path];
  // To git a file "-" is what it is given to read.
  const untracked = ['--no-index', '--', '/dev/null', path === '-' ? './-' : path];
  // Of a conflict both would tell the same.
  const changed = status === 'conflicted' ? [tracked] : [['--cached', ...tracked], tracked];
  const kinds = status === 'untracked' ? [untracked] : changed;
  const parts: string[] = [];
  for (const args of kinds) {
    const { ok, stdout } = await runGit(repositoryRoot, ['diff', ...args], true);
    if (ok && stdout) parts.push(stdout);
  }
  return describeDiff(parts.join('\n'));
}

export function describeDiff(text: string): WorkingDirectoryDiff {
  if (text === '') return { status: 'unavailable', reason: 'not_changed' };
  const diff = text.replace(/\r\n?/g, '\n');
  if (/^(?:GIT binary patch|Binary files .* differ)$/m.test(diff)) return { status: 'unavailable', reason: 'binary' };
  if (utf8Length(text) > SHOWN_MAXIMUM_BYTES) return { status: 'unavailable', reason: 'too_large' };
  const lines = diffLinesOf(diff);
  const count = (wanted: string) => lines.filter(({ kind }) => kind === wanted).length;
  return { status: 'available', diff, added: count('added'), removed: count('removed') };
}
