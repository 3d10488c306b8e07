import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import type { Power } from './ports.ts';

const TICK_MS = 10_000;
const SLEPT_MS = 30_000;

export type SleepState = 'suspended' | 'resumed';
/** Reports sleep and waking until the answered function is called. */
export type SleepWatch = (report: (state: SleepState) => void) => () => void;

export class WatchedPower implements Power {
  readonly #news = new Emitter<SleepState>();
  readonly close: () => void;

  constructor(watch: SleepWatch) {
    this.close = watch((state) => this.#news.emit(state));
  }

  onSuspend(listener: () => void): () => void {
    return this.#news.on((state) => state === 'suspended' && listener());
  }

  onResume(listener: () => void): () => void {
    return this.#news.on((state) => state === 'resumed' && listener());
  }
}

/** For systems that announce nothing: a sleep shows afterwards, as a gap between two ticks. */
export const watchTicks =
  (clock: Clock = systemClock): SleepWatch =>
  (report) => {
    let last = clock.now();
    let cancel = (): void => {};
    const tick = (): void => {
      cancel = clock.after(TICK_MS, tick);
      const gap = clock.now() - last;
      last = clock.now();
      if (gap < SLEPT_MS) return;
      report('suspended');
      report('resumed');
    };
    cancel = clock.after(TICK_MS, tick);
    return () => cancel();
  };
