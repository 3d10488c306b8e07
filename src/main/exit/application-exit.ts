import { boundedWait } from '#app-shared/base/clock.ts';
import type { ExitHooks, ExitPreparation } from '../desktop.ts';
import { errorMessage } from '../kit/errors.ts';

/** Longer than every service needs that ends in order. */
const STOP_LIMIT_MS = 40_000;
const PREPARATION_LIMIT_MS = 5000;

/**
 * The one way out. Until the first service stops everything can be taken back; after that the program ends, whatever
 * fails on the way.
 */
export class ApplicationExit implements ExitHooks {
  readonly #preparations: ExitPreparation[] = [];
  readonly #stops: (() => unknown)[] = [];
  readonly #stopLimitMs: number;
  readonly #finished = Promise.withResolvers<void>();
  #request: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;

  constructor(stopLimitMs = STOP_LIMIT_MS) {
    this.#stopLimitMs = stopLimitMs;
  }

  /** Settles when nothing runs any more. */
  get finished(): Promise<void> {
    return this.#finished.promise;
  }

  /** The youngest step comes first. */
  onPrepare(step: ExitPreparation): void {
    this.#preparations.unshift(step);
  }

  onExit(stop: () => unknown): void {
    this.#stops.unshift(stop);
  }

  /** Everybody who asks joins the exit that is under way. Fails when the program has to go on. */
  request(): Promise<void> {
    this.#request ??= this.#leave().catch((error: unknown) => {
      this.#request = undefined;
      throw error;
    });
    return this.#request;
  }

  /** Settles at once while the program goes on, and else only when an exit had to be taken back. */
  async unlessLeaving(): Promise<void> {
    await this.#request?.then(
      () => new Promise(() => {}),
      () => {},
    );
  }

  /** For an end that nobody can put off, such as that of the user's session. */
  async force(): Promise<void> {
    await boundedWait(this.request(), PREPARATION_LIMIT_MS).catch(() => this.#stop());
  }

  async #leave(): Promise<void> {
    await this.#prepare();
    await this.#stop();
  }

  #stop(): Promise<void> {
    return (this.#stopping ??= this.#stopAll());
  }

  async #stopAll(): Promise<void> {
    for (const stop of this.#stops) {
      await boundedWait((async () => stop())(), this.#stopLimitMs).catch((error: unknown) =>
        console.error('[Exit] 停止服务失败:', errorMessage(error)),
      );
    }
    this.#finished.resolve();
  }

  async #prepare(): Promise<void> {
    const begun: ExitPreparation[] = [];
    try {
      for (const step of this.#preparations) {
        begun.unshift(step);
        await step.prepare();
      }
    } catch (error) {
      for (const step of begun) step.takeBack();
      throw error;
    }
  }
}
