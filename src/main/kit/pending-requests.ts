import { systemClock, TimeoutError, type Clock } from '#app-shared/base/clock.ts';

/** Questions to another process, each answered, failed or timed out exactly once. */
export class PendingRequests<Id, Answer> {
  readonly #clock: Clock;
  readonly #open = new Map<Id, { resolve: (answer: Answer) => void; reject: (error: Error) => void; end(): void }>();
  #closed: Error | undefined;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  get size(): number {
    return this.#open.size;
  }

  has(id: Id): boolean {
    return this.#open.has(id);
  }

  add(id: Id, timeoutMs: number): Promise<Answer> {
    if (this.#closed) return Promise.reject(this.#closed);
    return new Promise((resolve, reject) => {
      const cancel = this.#clock.after(timeoutMs, () =>
        this.reject(id, new TimeoutError(`no answer within ${timeoutMs} ms`)),
      );
      this.#open.set(id, { resolve, reject, end: cancel });
    });
  }

  /** False when nobody waits (any more). */
  resolve(id: Id, answer: Answer): boolean {
    const request = this.#take(id);
    request?.resolve(answer);
    return request !== undefined;
  }

  reject(id: Id, error: Error): boolean {
    const request = this.#take(id);
    request?.reject(error);
    return request !== undefined;
  }

  /** Fails what is open and everything that is still asked. */
  close(error: Error): void {
    this.#closed ??= error;
    for (const id of this.#open.keys()) this.reject(id, error);
  }

  #take(id: Id) {
    const request = this.#open.get(id);
    this.#open.delete(id);
    request?.end();
    return request;
  }
}
