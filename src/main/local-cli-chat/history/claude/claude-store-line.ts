import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import type { Worker } from 'node:worker_threads';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { startThread } from '../../../kit/thread.ts';
import { NativeSessionHistoryPendingError } from '../native-session-errors.ts';
import type { ClaudeSessionStore } from './claude-session-store.ts';

export interface StoreRequest {
  id: number;
  operation: keyof ClaudeSessionStore;
  values: unknown[];
}

/** A piece of the answer as the inside of a JSON list; its end; or a failure. */
export interface StoreAnswer {
  id: number;
  piece?: string;
  failure?: { name: string; message: string; code?: string };
}

interface Call {
  list: unknown[];
  resolve: (list: unknown[]) => void;
  reject: (reason: unknown) => void;
}

/** Long enough for somebody who leafs through his sessions. The thread keeps far more memory than it uses. */
const IDLE_MS = 30_000;

export interface ClaudeStoreLineOptions {
  /** Names the home in which Claude Code keeps its sessions; that of the agents that the host starts when left out. */
  environment?: NodeJS.ProcessEnv;
  clock?: Clock;
}

/** The line to the thread that reads Claude Code's store. The thread starts with the first call and ends when idle. */
export class ClaudeStoreLine {
  readonly #options: ClaudeStoreLineOptions;
  readonly #calls = new Map<number, Call>();
  #worker: Worker | undefined;
  #nextId = 1;
  #cancelEnd: (() => void) | undefined;

  constructor(options: ClaudeStoreLineOptions = {}) {
    this.#options = options;
  }

  call<Operation extends keyof ClaudeSessionStore>(
    operation: Operation,
    ...values: Parameters<ClaudeSessionStore[Operation]>
  ): Promise<unknown[]> {
    const id = this.#nextId++;
    const { promise, resolve, reject } = Promise.withResolvers<unknown[]>();
    this.#calls.set(id, { list: [], resolve, reject });
    this.#cancelEnd?.();
    const worker = (this.#worker ??= this.#start());
    worker.ref();
    worker.postMessage({ id, operation, values } satisfies StoreRequest);
    return promise;
  }

  /** Ends the thread; the next call starts another. What is still asked fails with the reason. */
  async close(reason: unknown = new Error('The reader of Claude Code sessions has ended')): Promise<void> {
    this.#cancelEnd?.();
    const worker = this.#worker;
    this.#worker = undefined;
    for (const { reject } of this.#calls.values()) reject(reason);
    this.#calls.clear();
    await worker?.terminate();
  }

  #start(): Worker {
    const { environment = environmentOfAgents() } = this.#options;
    // A thread shares the host's cache of translated files only when it is told; it is kept in a folder for each version.
    const cache = getCompileCacheDir();
    const env = { ...environment, ...(cache && { NODE_COMPILE_CACHE: dirname(cache) }) };
    const worker = startThread(new URL('./claude-store-worker.ts', import.meta.url), {
      env,
      // More would be taken from the system for every reading, which costs longer than the collections that it saves.
      resourceLimits: { maxYoungGenerationSizeMb: 16 },
    });
    const end = (failure: unknown): void => {
      if (this.#worker === worker) void this.close(failure);
    };
    worker.on('message', (answer: StoreAnswer) => this.#take(worker, answer));
    worker.on('error', end);
    worker.on('exit', () => end(undefined));
    return worker;
  }

  #take(worker: Worker, { id, piece, failure }: StoreAnswer): void {
    const call = this.#calls.get(id);
    if (!call) return;
    if (piece !== undefined) {
      for (const value of JSON.parse(`[${piece}]`) as unknown[]) call.list.push(value);
      worker.postMessage({ taken: id });
      return;
    }
    this.#calls.delete(id);
    if (failure) call.reject(toError(failure));
    else call.resolve(call.list);
    if (this.#calls.size > 0) return;
    worker.unref();
    this.#cancelEnd = (this.#options.clock ?? systemClock).after(IDLE_MS, () => void this.close());
  }
}

function environmentOfAgents(): NodeJS.ProcessEnv {
  const environment = { ...process.env };
  // They are started without it, so their sessions are not where it points.
  delete environment.CLAUDE_CONFIG_DIR;
  return environment;
}

function toError({ name, message, code }: NonNullable<StoreAnswer['failure']>): Error {
  if (name === 'NativeSessionHistoryPendingError') return new NativeSessionHistoryPendingError();
  return Object.assign(new Error(message), code && { code });
}
