/**
 * Hands things on in the order in which they came: kept until somebody receives them, and never one amid another. A
 * receiver that answers a promise gets the next one when that has settled.
 */
export class OrderedDelivery<T> {
  readonly #waiting: T[] = [];
  #receive: ((thing: T) => void | Promise<void>) | undefined;
  #delivering = false;

  open(receive: (thing: T) => void | Promise<void>): void {
    this.#receive = receive;
    this.#deliver();
  }

  push(...things: T[]): void {
    this.#waiting.push(...things);
    this.#deliver();
  }

  #deliver(): void {
    if (!this.#receive || this.#delivering) return;
    this.#delivering = true;
    let wait: void | Promise<void> = undefined;
    try {
      while (!wait && this.#waiting.length > 0) wait = this.#receive(this.#waiting.shift()!);
    } finally {
      this.#delivering = wait !== undefined;
    }
    const goOn = (): void => {
      this.#delivering = false;
      this.#deliver();
    };
    wait?.then(goOn, goOn);
  }
}
