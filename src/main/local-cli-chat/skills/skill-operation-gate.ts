import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { SkillOperationError } from './skill-error.ts';

const PATIENCE_MS = 10_000;

/** One at a time works on the installed skills. */
export class SkillOperationGate {
  readonly #clock: Clock;
  #running: { isChange: boolean; end: Promise<unknown> } | undefined;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  /** What only looks does not wait for a change. Whatever waits does so for a while. */
  async run<T>(
    work: () => Promise<T>,
    { isChange = false, mayWait = isChange }: { isChange?: boolean; mayWait?: boolean } = {},
  ): Promise<T> {
    const deadline = this.#clock.now() + PATIENCE_MS;
    while (this.#running) {
      const { end } = this.#running;
      if (this.#running.isChange && !mayWait) throw new SkillOperationError('skill_operation_in_progress');
      await boundedWait(end, deadline - this.#clock.now(), { clock: this.#clock }).catch((cause: unknown) => {
        throw new SkillOperationError('skill_operation_in_progress', { cause });
      });
    }
    const { promise: end, resolve } = Promise.withResolvers<void>();
    this.#running = { isChange, end };
    try {
      return await work();
    } finally {
      this.#running = undefined;
      resolve();
    }
  }
}
