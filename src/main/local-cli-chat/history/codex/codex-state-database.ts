import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { startThread } from '../../../kit/thread.ts';

export interface CodexThreadRow {
  id: string;
  name?: string;
  title?: string;
  preview?: string;
  workingDirectory: string;
  updatedAtMs: number;
  archived: boolean;
  nativeProviderId?: string;
  rolloutPath: string;
}

export type CodexStateDatabaseResult =
  { status: 'available'; databasePath: string; rows: CodexThreadRow[] } | { status: 'incompatible'; reasons: string[] };

/**
 * Reads the threads from the first of these databases that has them, on a thread of its own: a query in an agent's
 * database can take any time, and only a thread can be ended in the middle of one.
 */
export async function readCodexStateDatabase(
  databasePaths: readonly string[],
  timeLimitMs = 30_000,
  clock: Clock = systemClock,
): Promise<CodexStateDatabaseResult> {
  if (databasePaths.length === 0) return { status: 'incompatible', reasons: ['state_database_missing'] };
  const worker = startThread(new URL('./codex-sqlite-worker.ts', import.meta.url), { workerData: databasePaths });
  const { promise, resolve, reject } = Promise.withResolvers<CodexStateDatabaseResult>();
  const cancel = clock.after(timeLimitMs, () => reject(new Error('Codex SQLite worker timed out')));
  worker.on('message', resolve);
  worker.on('error', reject);
  worker.on('exit', (code) => reject(new Error(`Codex SQLite worker exited with code ${code}`)));
  try {
    return await promise;
  } finally {
    cancel();
    void worker.terminate();
  }
}
