import { runProgram, type ProgramResult, type ProgramRun } from '../kit/run-program.ts';

/** Runs everything that provisioning starts, so that one call ends it all. */
export class Programs {
  readonly #ending = new AbortController();
  readonly #running = new Set<Promise<ProgramResult>>();

  run({ signal, ...run }: ProgramRun): Promise<ProgramResult> {
    const ending = this.#ending.signal;
    const result = runProgram({ ...run, signal: signal ? AbortSignal.any([ending, signal]) : ending });
    this.#running.add(result);
    return result.finally(() => this.#running.delete(result));
  }

  /** Settles when nothing runs any more; what is started later ends at once. */
  async close(): Promise<void> {
    this.#ending.abort();
    await Promise.all(this.#running);
  }
}
