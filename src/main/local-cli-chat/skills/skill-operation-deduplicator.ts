/*
 * Makes a repeated request share the promise of the first one instead of starting the work again.
 * Finished operations stay in a map for a limited time and number, and #prune clears them at the
 * start of each run.
 */
import { isDeepStrictEqual } from 'node:util';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { SkillOperationError } from './skill-error.ts';
import type { SkillContext } from './skill-icons.ts';

interface Operation {
  readonly windowId: number;
  readonly request: { operationId: string };
  readonly outcome: Promise<unknown>;
  completedAt?: number;
}

const KEPT_MS = 15 * 60_000;
const MOST_KEPT = 256;

/** A page that has lost an answer asks again: the work is done once, and both times it hears the same. */
export class SkillOperationDeduplicator {
  readonly #clock: Clock;
  /** Those that have ended in the order of their ends. */
  readonly #operations = new Map<string, Operation>();

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  run<T>(
    { windowId, authEpoch }: SkillContext,
    kind: 'commit' | 'remove',
    request: { operationId: string },
    work: () => Promise<T>,
  ): Promise<T> {
    this.#prune();
    const key = [windowId, authEpoch, kind, request.operationId].join(':');
    const known = this.#operations.get(key);
    // The same id with other contents is an error of the caller. It is thrown at once, not through
    // a rejected promise.
    if (known && !isDeepStrictEqual(known.request, request)) throw new SkillOperationError('invalid_request');
    if (known) return known.outcome as Promise<T>;
    const outcome = work();
    const operation: Operation = { windowId, request, outcome };
    this.#operations.set(key, operation);
    const complete = (): void => {
      operation.completedAt = this.#clock.now();
      // Setting the key anew moves it to the end of the map, which keeps finished operations in
      // the order of their ends. If clearContext has removed it meanwhile, it stays removed.
      if (this.#operations.delete(key)) this.#operations.set(key, operation);
    };
    // Failures are kept too, so a repeated request hears the same error.
    outcome.then(complete, complete);
    return outcome;
  }

  clearContext({ windowId }: Pick<SkillContext, 'windowId'>): void {
    for (const [key, operation] of this.#operations) if (operation.windowId === windowId) this.#operations.delete(key);
  }

  #prune(): void {
    const completed = [...this.#operations].filter(([, { completedAt }]) => completedAt !== undefined);
    const isOld = ({ completedAt = 0 }: Operation): boolean => this.#clock.now() - completedAt >= KEPT_MS;
    completed.forEach(([key, operation], index) => {
      // With 300 finished operations, 300 - 256 = 44, so indexes 0 to 43 go, the ones that ended
      // first. Running operations are neither counted nor removed.
      if (isOld(operation) || index < completed.length - MOST_KEPT) this.#operations.delete(key);
    });
  }
}
