/** Runs as a thread of its own: reads the threads that Codex keeps, answers once and ends. */
import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import type { CodexStateDatabaseResult, CodexThreadRow } from './codex-state-database.ts';

/**
 * All of these must exist, or the database counts as unsupported. The column name is not among
 * them because threadsIn can do without it.
 */
const requiredColumns = [
  'id',
  'title',
  'preview',
  'cwd',
  'recency_at_ms',
  'archived',
  'model_provider',
  'thread_source',
  'rollout_path',
];

/** Codex writes while we read. */
const LOCK_PATIENCE_MS = 5000;

// The one message settles the promise in readCodexStateDatabase. If readThreads throws, nothing is
// posted and the parent gets an error event instead.
parentPort?.postMessage(readThreads(workerData as string[]));

function readThreads(databasePaths: string[]): CodexStateDatabaseResult {
  const reasons: string[] = [];
  for (const databasePath of databasePaths) {
    const database = new DatabaseSync(databasePath, { readOnly: true, timeout: LOCK_PATIENCE_MS });
    try {
      const rows = threadsIn(database);
      // The first database with a fitting schema wins, even if it holds no threads: an empty list
      // is truthy, and only undefined leads on to the next path.
      if (rows) return { status: 'available', databasePath, rows };
      reasons.push('unsupported_threads_schema');
    } finally {
      // Runs on the return and on a throw too, so no database stays open.
      database.close();
    }
  }
  return { status: 'incompatible', reasons };
}

function threadsIn(database: DatabaseSync): CodexThreadRow[] | undefined {
  const columns = new Set(
    database
      .prepare("SELECT name FROM pragma_table_info('threads')")
      .all()
      .map(({ name }) => name),
  );
  if (!requiredColumns.every((column) => columns.has(column))) return undefined;
  // Without that column the query still yields a name field, which is null and becomes undefined
  // in toThread.
  const name = columns.has('name') ? 'name' : 'NULL AS name';
  const query = database.prepare(
    `SELECT id, ${name}, title, preview, cwd, recency_at_ms, archived, model_provider, rollout_path FROM threads
     WHERE thread_source IN ('user', 'varlune') ORDER BY recency_at_ms DESC, id DESC`,
  );
  return (query.all() as StoredThread[]).map(toThread);
}

type StoredThread = Record<
  'id' | 'name' | 'title' | 'preview' | 'cwd' | 'model_provider' | 'rollout_path',
  string | null
> &
  Record<'recency_at_ms' | 'archived', number | null>;

function toThread(row: StoredThread): CodexThreadRow {
  const { id, rollout_path: rolloutPath } = row;
  // A row without an id or a log path fails the whole read and does not fall through to an older
  // database, unlike a missing column.
  if (id === null || rolloutPath === null) throw new Error('unsupported_threads_data');
  return {
    id,
    name: row.name ?? undefined,
    title: row.title ?? undefined,
    preview: row.preview ?? undefined,
    workingDirectory: row.cwd ?? '',
    updatedAtMs: Number(row.recency_at_ms),
    archived: row.archived === 1,
    nativeProviderId: row.model_provider ?? undefined,
    rolloutPath,
  };
}
