import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { delay } from '#app-shared/base/clock.ts';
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

/** An agent whose program was killed still writes for a moment. */
const AGENTS_END_MS = 3000;

/**
 * The sessions that leave nothing behind, while they run: each has an empty file with its id in the data folder, of which
 * only one program runs. What one that was killed could not remove, the next one does.
 */
export class RunningTemporarySessions {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async note(sessionId: string): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await writeFile(join(this.#folder, sessionId), '', { mode: 0o600 });
  }

  async clear(sessionId: string): Promise<void> {
    await removeClaudeSessionLeftovers(sessionId);
    await rm(join(this.#folder, sessionId), { force: true }).catch(() => {});
  }

  /** For the start, before the first session. */
  async clearKilled(): Promise<void> {
    const killed = await readdir(this.#folder).catch(() => []);
    if (killed.length > 0) await delay(AGENTS_END_MS);
    for (const sessionId of killed) await this.clear(sessionId);
  }
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}
