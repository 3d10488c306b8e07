/** Runs jobs one after another in the order in which they came. A job that fails does not stop the next. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();
  #size = 0;

  /** Jobs that wait or run. */
  get size(): number {
    return this.#size;
  }

  run<T>(job: () => T | PromiseLike<T>): Promise<T> {
    this.#size++;
    const outcome = this.#last.then(job).finally(() => this.#size--);
    this.#last = outcome.catch(() => {});
    return outcome;
  }

  /** Settles when everything that was given so far has ended. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** One `SerialQueue` for each key; a key without jobs costs nothing. */
export class KeyedSerialQueue<Key> {
  readonly #queues = new Map<Key, SerialQueue>();

  run<T>(key: Key, job: () => T | PromiseLike<T>): Promise<T> {
    let queue = this.#queues.get(key);
    if (!queue) this.#queues.set(key, (queue = new SerialQueue()));
    const own = queue;
    return own.run(job).finally(() => {
      if (own.size === 0 && this.#queues.get(key) === own) this.#queues.delete(key);
    });
  }

  busy(key: Key): boolean {
    return this.#queues.has(key);
  }

  async idle(): Promise<void> {
    while (this.#queues.size > 0) await Promise.all([...this.#queues.values()].map((queue) => queue.idle()));
  }
}

/** Callers that ask for the same key while its work runs share that work. */
export class SingleFlight<Key, T> {
  readonly #flights = new Map<Key, Promise<T>>();
  /** Those that have not begun yet. */
  readonly #waiting = new Set<Promise<T>>();

  run(key: Key, job: () => T | PromiseLike<T>): Promise<T> {
    return this.#flights.get(key) ?? this.#start(key, job);
  }

  /** Like `run`, but work that has already begun does not count: the new one starts when that has ended. */
  fresh(key: Key, job: () => T | PromiseLike<T>): Promise<T> {
    const latest = this.#flights.get(key);
    if (!latest) return this.#start(key, job);
    if (this.#waiting.has(latest)) return latest;
    const begin = (): T | PromiseLike<T> => {
      this.#waiting.delete(flight);
      return job();
    };
    const flight = this.#start(key, () => latest.then(begin, begin));
    this.#waiting.add(flight);
    return flight;
  }

  /** The next caller starts anew; those who wait still get their answer. */
  forget(key: Key): void {
    this.#flights.delete(key);
  }

  clear(): void {
    this.#flights.clear();
  }

  has(key: Key): boolean {
    return this.#flights.has(key);
  }

  #start(key: Key, job: () => T | PromiseLike<T>): Promise<T> {
    const flight = (async () => job())();
    this.#flights.set(key, flight);
    const forget = (): void => {
      if (this.#flights.get(key) === flight) this.#flights.delete(key);
    };
    flight.then(forget, forget);
    return flight;
  }
}

/**
 * Work that always looks at the newest state: any number of requests during a run give one more run after it.
 * The answer settles with a run that began after the request.
 */
export class CoalescingRunner<T = void> {
  readonly #job: () => T | PromiseLike<T>;
  #running: Promise<T> | undefined;
  #next: Promise<T> | undefined;

  constructor(job: () => T | PromiseLike<T>) {
    this.#job = job;
  }

  request(): Promise<T> {
    if (!this.#running) return this.#start();
    this.#next ??= this.#running.then(
      () => this.#start(),
      () => this.#start(),
    );
    return this.#next;
  }

  #start(): Promise<T> {
    this.#next = undefined;
    const run = (async () => this.#job())();
    this.#running = run;
    const end = (): void => {
      if (this.#running === run && !this.#next) this.#running = undefined;
    };
    run.then(end, end);
    return run;
  }
}
