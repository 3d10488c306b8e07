import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { UnifiedEvent, UnifiedEventType } from '#shared-types/local-cli-chat/events.ts';
import type { EventOutlet, RevisionClock } from '../contract/ports.ts';
import { OrderedDelivery } from './ordered-delivery.ts';

const HELD_MS = 50;
/** They come at the rate at which an agent writes. */
const heldTypes: ReadonlySet<UnifiedEventType> = new Set<UnifiedEventType>(['item.delta', 'runtime.snapshot.changed']);

/** Numbers whatever changes for the pages, over all sessions. A program has one. */
export class ProcessRevisionClock implements RevisionClock {
  #revision = 0;

  current(): number {
    return this.#revision;
  }

  next(): number {
    return ++this.#revision;
  }
}

/** Sends events in the order in which they come. Text waits a moment for more of it, but never behind anything else. */
export class BatchingEventOutlet implements EventOutlet {
  readonly #clock: Clock;
  readonly #batches = new OrderedDelivery<readonly UnifiedEvent[]>();
  #held: UnifiedEvent[] = [];
  #cancelTimer: (() => void) | undefined;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  setSink(sink: (batch: readonly UnifiedEvent[]) => void): void {
    this.#batches.open(sink);
  }

  emit(events: readonly UnifiedEvent[]): void {
    if (events.some(({ type }) => !heldTypes.has(type))) return this.#flush(events);
    this.#held.push(...events);
    if (events.length > 0) this.#cancelTimer ??= this.#clock.after(HELD_MS, () => this.#flush());
  }

  /** Sends the text that waits. */
  flush(): void {
    this.#flush();
  }

  #flush(...batches: (readonly UnifiedEvent[])[]): void {
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
    const held = this.#held;
    this.#held = [];
    if (held.length > 0) batches.unshift(held);
    this.#batches.push(...batches);
  }
}
