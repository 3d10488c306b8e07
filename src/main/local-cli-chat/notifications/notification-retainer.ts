import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { Notice } from '#desktop/services/index.ts';

const RETENTION_MS = 10 * 60_000;

/** Holds on to notices that are shown, so that a click still finds somebody. */
export class NotificationRetainer {
  readonly #clock: Clock;
  readonly #timers = new Map<Notice, () => void>();

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  get size(): number {
    return this.#timers.size;
  }

  retain(notice: Notice, onClick: () => void): void {
    const release = (): void => this.release(notice);
    this.#timers.set(notice, this.#clock.after(RETENTION_MS, release));
    notice.on('failed', release);
    notice.on('close', release);
    notice.on('click', () => {
      release();
      onClick();
    });
  }

  release(notice: Notice): void {
    this.#timers.get(notice)?.();
    this.#timers.delete(notice);
  }

  clear(): void {
    for (const notice of this.#timers.keys()) this.release(notice);
  }
}
