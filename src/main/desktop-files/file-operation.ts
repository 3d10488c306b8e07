import type { Clock } from '#app-shared/base/clock.ts';

/** Called off by the page or with it, or not done in time. */
export type EarlyEnd = 'cancelled' | 'expired';

/** One errand of a page that ends with something opened, or not at all. */
export class FileOperation {
  readonly page: number;
  /** Tells somebody outside that nothing will come of it. */
  callOff: (() => Promise<unknown>) | undefined;
  /** What was found is being opened: that cannot be taken back. */
  isLaunched = false;
  #isEnded = false;
  readonly #onEnd: () => void;
  readonly #clock: Clock;
  readonly #controller = new AbortController();

  constructor(page: number, clock: Clock, onEnd: () => void) {
    this.page = page;
    this.#clock = clock;
    this.#onEnd = onEnd;
  }

  get isTerminal(): boolean {
    return this.#isEnded || this.isLaunched;
  }

  /** Answers what `work` answers, unless the operation ends before. Later results count for nothing. */
  async run<Result>(limitMs: number, work: (signal: AbortSignal) => Promise<Result>): Promise<Result | EarlyEnd> {
    const { signal } = this.#controller;
    const earlyEnd = new Promise<EarlyEnd>((resolve) => {
      signal.addEventListener('abort', () => resolve(signal.reason as EarlyEnd));
    });
    const cancelExpiry = this.#clock.after(limitMs, () => void this.end('expired'));
    const result = await Promise.race([earlyEnd, work(signal).catch(() => 'expired' as const)]);
    cancelExpiry();
    return result;
  }

  /** Settles when everybody knows who has to. */
  async end(reason: EarlyEnd): Promise<void> {
    if (this.#isEnded) return;
    this.finish();
    this.#controller.abort(reason);
    await this.callOff?.();
  }

  finish(): void {
    if (this.#isEnded) return;
    this.#isEnded = true;
    this.#onEnd();
  }
}
