import { readdir, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { isOwn } from '../../../kit/safe-files.ts';

/**
 * Beside a transcript, and even when it is told to keep none, Claude Code writes down the plan of a session, what its
 * subagents were asked, long results of tools and the output of tasks. What cannot be removed stays.
 */
export async function removeClaudeSessionLeftovers(
  sessionId: string,
  { home = homedir(), temporary = tmpdir() } = {},
): Promise<void> {
  if (!/^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(sessionId)) return;
  const store = join(home, '.claude');
  const scratch = process.getuid ? `claude-${process.getuid()}` : 'claude';
  const scratches = [join(temporary, scratch), join('/tmp', scratch)];
  const areOwn = await Promise.all(scratches.map(isOwn));
  const byProject = [join(store, 'projects'), ...scratches.filter((_, place) => areOwn[place])];
  const folders = [
    ...['tasks', 'session-env', 'file-history'].map((name) => join(store, name)),
    ...(await Promise.all(byProject.map(foldersIn))).flat(),
  ];
  await Promise.allSettled(folders.map((folder) => rm(join(folder, sessionId), { recursive: true, force: true })));
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}
