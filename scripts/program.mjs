// The program on the pinned runtime, which keeps what it makes of the files for the next start.
import { stat } from 'node:fs/promises';
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '../dist/compile-cache'));
if (!process.env.UV_THREADPOOL_SIZE) await startFileThreads();
await import('../dist/host/program.js');

/** Each look at a share that has gone holds up a thread: of the usual four none would be left for any other file. */
async function startFileThreads() {
  process.env.UV_THREADPOOL_SIZE = '32';
  await stat(import.meta.dirname);
  // The agents inherit the rest.
  delete process.env.UV_THREADPOOL_SIZE;
}
