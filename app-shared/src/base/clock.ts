/** Time as a port, so that tests move it by hand. */
export interface Clock {
  now(): number;
  /** Calls `task` once after `ms`; the answer cancels it. Any length is safe; the timer never keeps a program alive. */
  after(ms: number, task: () => void): () => void;
}

/** Longer waits overflow the runtime's own timers and would fire at once. */
const LONGEST_TIMER = 2 ** 31 - 1;

/** A timer comes so late only where the computer has slept or the program stood still. */
const STOOD_STILL_MS = 2000;
const CATCH_UP_MS = 1000;

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, task) {
    let timer: ReturnType<typeof setTimeout>;
    const set = (step: number, then: () => void): void => {
      timer = setTimeout(then, step);
      (timer as { unref?: () => void }).unref?.();
    };
    const wait = (left: number): void => {
      const step = Math.min(Math.max(left, 0), LONGEST_TIMER);
      const due = performance.now() + step;
      set(step, () => {
        if (left > step) return wait(left - step);
        // An answer that has arrived meanwhile, or whose sender slept too, must not count as missing.
        if (performance.now() - due > STOOD_STILL_MS) set(CATCH_UP_MS, task);
        else task();
      });
    };
    wait(ms);
    return () => clearTimeout(timer);
  },
};

export const delay = (ms: number, clock: Clock = systemClock): Promise<void> =>
  new Promise((resolve) => void clock.after(ms, resolve));

export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
}

/**
 * Waits for `work`, but no longer than `ms`; then fails with a `TimeoutError` and calls `onLate` once.
 * The work itself goes on: what it brings afterwards is dropped, its failure too.
 */
export function boundedWait<T>(
  work: PromiseLike<T>,
  ms: number,
  { clock = systemClock, onLate }: { clock?: Clock; onLate?: () => void } = {},
): Promise<T> {
  return new Promise((resolve, reject) => {
    const cancel = clock.after(ms, () => {
      reject(new TimeoutError(`no answer within ${ms} ms`));
      onLate?.();
    });
    work.then(
      (value) => {
        cancel();
        resolve(value);
      },
      (error: unknown) => {
        cancel();
        reject(error as Error);
      },
    );
  });
}
