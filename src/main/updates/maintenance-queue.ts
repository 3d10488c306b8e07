import { SerialQueue } from '#app-shared/base/queues.ts';

export type MaintenanceResult<T> = { status: 'completed'; value: T } | { status: 'cancelled' };

const CANCELLED = { status: 'cancelled' } as const;

/** Updates of the program and of the agents run one at a time, and none begins while the program ends. */
export class BackgroundMaintenanceQueue {
  readonly #jobs = new SerialQueue();
  #seal = new AbortController();

  /** "cancelled" when the queue was sealed before the job's turn came. */
  run<T>(job: () => Promise<T>): Promise<MaintenanceResult<T>> {
    const { signal } = this.#seal;
    if (signal.aborted) return Promise.resolve(CANCELLED);
    return new Promise((resolve, reject) => {
      const cancel = (): void => resolve(CANCELLED);
      signal.addEventListener('abort', cancel);
      this.#jobs
        .run(async () => {
          if (signal.aborted) return;
          signal.removeEventListener('abort', cancel);
          resolve({ status: 'completed', value: await job() });
        })
        .catch(reject);
    });
  }

  /** A job that runs goes on to its end. */
  seal(): void {
    this.#seal.abort();
  }

  reopen(): void {
    this.#seal = new AbortController();
  }
}
