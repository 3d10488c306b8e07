import { createHash, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';

/** Both count: the user may turn the one back, and the other may stand still while the computer sleeps. */
export interface Clocks {
  now(): number;
  monotonicNow(): number;
}

/** What a browser brings along to be let in for the first time. It is good once, and not for long. */
export class Exchange {
  readonly id = randomUUID();
  readonly expiresAt: number;
  isConsumed = false;
  readonly #clocks: Clocks;
  readonly #deadline: number;
  readonly #secretHash: Buffer;

  private constructor(lifetimeMs: number, clocks: Clocks, secretHash: Buffer) {
    this.#clocks = clocks;
    this.expiresAt = clocks.now() + lifetimeMs;
    this.#deadline = clocks.monotonicNow() + lifetimeMs;
    this.#secretHash = secretHash;
  }

  /** The secret itself is kept nowhere. */
  static create(lifetimeMs: number, clocks: Clocks): { exchange: Exchange; secret: string } {
    const secret = randomBytes(32).toString('base64url');
    return { exchange: new Exchange(lifetimeMs, clocks, hashExchangeSecret(secret)), secret };
  }

  get status(): 'pending' | 'consumed' | 'expired' {
    if (this.isConsumed) return 'consumed';
    const isOver = this.#clocks.now() >= this.expiresAt || this.#clocks.monotonicNow() >= this.#deadline;
    return isOver ? 'expired' : 'pending';
  }

  isOpenedBy(secret: string): boolean {
    return timingSafeEqual(hashExchangeSecret(secret), this.#secretHash);
  }
}

const hashExchangeSecret = (secret: string): Buffer =>
  createHash('sha256').update(Buffer.from(secret, 'base64url')).digest();
