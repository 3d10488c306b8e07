import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { systemClock } from '#app-shared/base/clock.ts';
import { endWithThisProgram } from './orphan-watch.ts';
import { asTreeRoot, stopProcessTree } from './process-tree.ts';

export interface ProgramRun {
  file: string;
  args?: readonly string[];
  cwd?: string;
  /** The whole environment of the program; the host's own when left out. */
  env?: NodeJS.ProcessEnv;
  input?: string | Uint8Array;
  timeoutMs?: number;
  /** For each of the two streams; what comes after is dropped, or ends the run with `stopWhenFull`. */
  maximumBytes?: number;
  stopWhenFull?: boolean;
  signal?: AbortSignal;
  onOutput?: (chunk: Buffer, stream: 'stdout' | 'stderr') => void;
}

export interface ProgramResult {
  /** "exited" with a code or signal; the others were ended by us, "not_started" never ran. */
  end: 'exited' | 'timed_out' | 'aborted' | 'output_full' | 'not_started';
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: Buffer;
  stderr: Buffer;
  truncated: boolean;
  error?: Error;
}

/** Descendants that inherited the output streams may hold them open; nobody waits longer for them. */
const STREAMS_AFTER_EXIT_MS = 1000;

/** What the program itself said last has been read by then, even if this one stood still all that time. */
export const afterLastOutput = (task: () => void): (() => void) =>
  systemClock.after(STREAMS_AFTER_EXIT_MS, () => void setImmediate(task));

/** Runs a program to its end, without a shell and within limits. Never rejects; leaves no process behind. */
export function runProgram(run: ProgramRun): Promise<ProgramResult> {
  const { file, args = [], cwd, env, input, timeoutMs, maximumBytes = 16 * 1024 * 1024, signal } = run;
  return new Promise((resolve) => {
    const output = { stdout: new Capture(maximumBytes), stderr: new Capture(maximumBytes) };
    let end: ProgramResult['end'] = 'exited';
    let settled = false;
    const cleanUps: (() => void)[] = [];

    const settle = (code: number | null, exitSignal: NodeJS.Signals | null, error?: Error): void => {
      if (settled) return;
      settled = true;
      for (const cleanUp of cleanUps) cleanUp();
      const { stdout, stderr } = output;
      const truncated = stdout.truncated || stderr.truncated;
      resolve({ end, code, signal: exitSignal, stdout: stdout.content(), stderr: stderr.content(), truncated, error });
    };

    if (signal?.aborted) {
      end = 'aborted';
      return settle(null, null);
    }
    let child: ChildProcessWithoutNullStreams;
    try {
      child = spawn(file, args, { cwd, env, stdio: 'pipe', ...asTreeRoot });
    } catch (error) {
      // Some reasons are thrown: a zero in an argument, a file where the folder should be.
      end = 'not_started';
      return settle(null, null, error as Error);
    }
    endWithThisProgram(child);
    const stop = (reason: ProgramResult['end']): void => {
      if (end !== 'exited' || settled) return;
      end = reason;
      void stopProcessTree(child, { graceMs: 500 }).then(() => settle(child.exitCode, child.signalCode));
    };

    child.on('error', (error) => {
      if (child.pid !== undefined) return;
      end = 'not_started';
      settle(null, null, error);
    });
    child.on('close', (code, exitSignal) => {
      if (end === 'exited') settle(code, exitSignal);
    });
    child.on('exit', (code, exitSignal) => {
      cleanUps.push(
        afterLastOutput(() => {
          child.stdout.destroy();
          child.stderr.destroy();
          if (end === 'exited') settle(code, exitSignal);
        }),
      );
    });
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].on('error', () => {});
      child[name].on('data', (chunk: Buffer) => {
        run.onOutput?.(chunk, name);
        output[name].add(chunk);
        if (output[name].truncated && run.stopWhenFull) stop('output_full');
      });
    }
    child.stdin.on('error', () => {});
    child.stdin.end(input);

    if (timeoutMs !== undefined) cleanUps.push(systemClock.after(timeoutMs, () => stop('timed_out')));
    const abort = (): void => stop('aborted');
    signal?.addEventListener('abort', abort, { once: true });
    cleanUps.push(() => signal?.removeEventListener('abort', abort));
  });
}

class Capture {
  readonly #maximum: number;
  readonly #chunks: Buffer[] = [];
  #size = 0;
  truncated = false;

  constructor(maximum: number) {
    this.#maximum = maximum;
  }

  add(chunk: Buffer): void {
    const room = this.#maximum - this.#size;
    if (chunk.length > room) this.truncated = true;
    if (room <= 0) return;
    const part = chunk.subarray(0, room);
    this.#chunks.push(part);
    this.#size += part.length;
  }

  content(): Buffer {
    return Buffer.concat(this.#chunks);
  }
}
