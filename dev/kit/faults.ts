import type { Delivery, Reply } from './reply.ts';
import { routeMatcher, type RouteMatcher } from './route-pattern.ts';

export interface Fault extends Delivery {
  /** How many requests it strikes; all when absent. */
  times?: number;
  /** Waits before anything else happens. */
  delayMs?: number;
  /** The work is done twice, as when a request is sent again on its way. */
  isDoubled?: boolean;
  /** Answered in place of the real answer. */
  reply?: Reply;
  /** "hang" never answers, "drop" loses the connection at once, "lose_answer" does the work and then loses it. */
  ending?: 'hang' | 'drop' | 'lose_answer';
}

/** Misbehaviour on request: one fault for each route pattern, the newest that fits strikes. */
export class Faults {
  readonly #faults = new Map<string, { fits: RouteMatcher; fault: Fault; left: number }>();

  set(pattern: string, fault: Fault): void {
    this.#faults.delete(pattern);
    this.#faults.set(pattern, { fits: routeMatcher(pattern), fault, left: fault.times ?? Infinity });
  }

  clear(pattern?: string): void {
    if (pattern === undefined) this.#faults.clear();
    else this.#faults.delete(pattern);
  }

  /** The fault for this request, counted as used. */
  take(method: string, path: string): Fault {
    const found = [...this.#faults.values()].findLast(({ fits, left }) => left > 0 && fits(method, path));
    if (!found) return {};
    found.left -= 1;
    return found.fault;
  }
}
