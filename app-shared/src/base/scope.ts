/** Taken before a wait and tested after it: has what the work belongs to (account, selection, page) changed since? */
export interface Ticket {
  readonly isCurrent: boolean;
  /** Fails with an `OutdatedError` when the scope has moved on. */
  check(): void;
}

export class OutdatedError extends Error {
  override readonly name = 'OutdatedError';
  constructor() {
    super('outdated');
  }
}

/**
 * `ticket()` joins the present state of things; `renew()` begins a new one, so that every earlier ticket is outdated.
 * "Latest call wins" is a `renew()` at the start of each call.
 */
export class Scope {
  #generation = 0;

  ticket(): Ticket {
    const generation = this.#generation;
    const isCurrent = (): boolean => generation === this.#generation;
    return {
      get isCurrent() {
        return isCurrent();
      },
      check() {
        if (!isCurrent()) throw new OutdatedError();
      },
    };
  }

  renew(): Ticket {
    this.#generation++;
    return this.ticket();
  }
}

/** Calls that belong to a ticket: once it is outdated none begins, and what a former one answers is an `OutdatedError`. */
export const callsDuring =
  (ticket: Ticket) =>
  async <Answer>(call: () => Promise<Answer>): Promise<Answer> => {
    ticket.check();
    const answer = await call();
    ticket.check();
    return answer;
  };

/** A ticket that is current as long as all of the given ones are. */
export function allOf(...tickets: readonly Ticket[]): Ticket {
  return {
    get isCurrent() {
      return tickets.every((ticket) => ticket.isCurrent);
    },
    check() {
      for (const ticket of tickets) ticket.check();
    },
  };
}
