import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { asTreeRoot, stopProcessTree } from './process-tree.ts';

export interface ProcessEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  /** Why it never began. */
  error?: Error;
}

const CLOSE_MS = 5000;
const KILL_MS = 5000;
/** Somebody may have inherited its pipes and keep them open. */
const OUTPUT_AFTER_EXIT_MS = 1000;

/** A program that runs for a while, with everything that it starts itself. */
export class StartedProgram {
  readonly child: ChildProcessWithoutNullStreams;
  /** Settles when it is gone and all that it wrote has been read. */
  readonly ended: Promise<ProcessEnd>;
  readonly #clock: Clock;

  constructor(
    file: string,
    args: readonly string[],
    { cwd, env, clock = systemClock }: { cwd: string; env: NodeJS.ProcessEnv; clock?: Clock },
  ) {
    const child = spawn(file, args, { cwd, env, stdio: 'pipe', ...asTreeRoot });
    this.child = child;
    this.#clock = clock;
    this.ended = new Promise((resolve) => {
      child.on('error', (error) => {
        if (child.pid === undefined) resolve({ exitCode: null, signal: null, error });
      });
      child.on('exit', () => {
        void stopProcessTree(child, { graceMs: 0 });
        systemClock.after(OUTPUT_AFTER_EXIT_MS, () => {
          child.stdout.destroy();
          child.stderr.destroy();
        });
      });
      child.on('close', (exitCode, signal) => resolve({ exitCode, signal }));
    });
  }

  /** Asks it to end by closing its input, and ends it when it does not. */
  async close(): Promise<void> {
    this.child.stdin.end();
    await boundedWait(this.ended, CLOSE_MS, { clock: this.#clock }).catch(() => this.kill());
  }

  async kill(): Promise<void> {
    void stopProcessTree(this.child, { graceMs: 0 });
    await boundedWait(this.ended, KILL_MS, { clock: this.#clock }).catch(() => {
      throw new Error('process_tree_exit_timeout');
    });
  }
}
