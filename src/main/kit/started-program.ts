import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { endWithThisProgram } from './orphan-watch.ts';
import { asTreeRoot, groupsBelow, signalTree, stopProcessTree } from './process-tree.ts';
import { afterLastOutput } from './run-program.ts';

export interface ProcessEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  /** Why it never began. */
  error?: Error;
}

const CLOSE_MS = 5000;
const KILL_MS = 5000;
/** The waits between the looks at a program that has fallen silent; a shell may take a while to start. */
const LOOK_WAITS_MS = [500, 1500, 6000];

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
    endWithThisProgram(child);
    this.child = child;
    this.#clock = clock;
    endCommandsWith(child);
    this.ended = new Promise((resolve) => {
      child.on('error', (error) => {
        if (child.pid === undefined) resolve({ exitCode: null, signal: null, error });
      });
      child.on('exit', () => {
        void stopProcessTree(child, { graceMs: 0 });
        afterLastOutput(() => {
          child.stdout.destroy();
          child.stderr.destroy();
        });
      });
      child.on('close', (exitCode, signal) => resolve({ exitCode, signal }));
    });
  }

  /** Asks it to end by closing its input, and ends it when it does not. */
  close(): Promise<void> {
    const limit = boundedWait(this.ended, CLOSE_MS, { clock: this.#clock });
    const hasEnded = limit.then(() => true).catch(() => false);
    return this.#endWithCommands(async () => {
      this.child.stdin.end();
      if (!(await hasEnded)) await this.kill();
    });
  }

  /** How long a killed process takes is the computer's business, on a clock of the tests too. */
  kill(): Promise<void> {
    return this.#endWithCommands(async () => {
      void stopProcessTree(this.child, { graceMs: 0 });
      await boundedWait(this.ended, KILL_MS).catch(() => {
        throw new Error('process_tree_exit_timeout');
      });
    });
  }

  /** The agents run each command in a process group of its own, which does not go with theirs. */
  async #endWithCommands(end: () => Promise<void>): Promise<void> {
    const groups = this.child.pid === undefined ? [] : await groupsBelow(this.child.pid);
    try {
      await end();
    } finally {
      for (const group of groups) signalTree(group, 'SIGKILL');
    }
  }
}

/**
 * Once an agent has crashed, nobody knows any more which commands were its own, so they are noted beforehand. It tells
 * of each one that it starts and of each one that ends, and is silent in between.
 */
function endCommandsWith(child: ChildProcessWithoutNullStreams): void {
  const { pid } = child;
  if (pid === undefined) return;
  let groups: number[] = [];
  let looks = 0;
  let timer: NodeJS.Timeout | undefined;
  const isRunning = (): boolean => child.exitCode === null && child.signalCode === null;

  const lookLater = (): void => {
    clearTimeout(timer);
    const wait = LOOK_WAITS_MS[looks];
    if (wait !== undefined && isRunning()) timer = setTimeout(() => void look(), wait).unref();
  };
  const look = async (): Promise<void> => {
    looks++;
    lookLater();
    groups = await groupsBelow(pid);
  };
  child.stdout.on('data', () => {
    looks = 0;
    lookLater();
  });
  child.once('exit', () => {
    clearTimeout(timer);
    for (const group of groups) signalTree(group, 'SIGKILL');
  });
}
