import { setFlagsFromString } from 'node:v8';
import { Worker, type WorkerOptions } from 'node:worker_threads';

/** Runs a file as a thread, which may be ended at any time. */
export function startThread(file: URL, options: WorkerOptions): Worker {
  // Node reads TypeScript with WebAssembly. What an ended thread has left of that is freed while the next one takes it up,
  // and the whole process crashes. So it is kept: a few kilobytes, which every thread shares.
  setFlagsFromString('--no-wasm-code-gc');
  return new Worker(file, options);
}
