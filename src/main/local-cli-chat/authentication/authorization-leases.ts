import type { RendererAuthorization } from './LocalCliAuthenticationGuard.ts';

/** The right of one request to act for a sign-in. */
export interface AuthorizationLease {
  readonly authEpoch: string;
  /** Raised when the sign-in ends while the work still runs. */
  readonly signal: AbortSignal;
  /** To be asked after every wait. */
  assertCurrent(): boolean;
  /** For work that outlives the request; it has to release it. Nothing when the sign-in has ended. */
  extend(): AuthorizationLease | undefined;
  release(): void;
}

interface Holding {
  readonly windowId: number;
  /** Whether the end of the sign-in waits for the work. */
  readonly isAwaited: boolean;
  readonly abort: AbortController;
  readonly released: Promise<void>;
}

export class AuthorizationLeases {
  readonly #isAuthorized: (windowId: number, authEpoch: string) => boolean;
  readonly #held = new Set<Holding>();

  constructor(isAuthorized: (windowId: number, authEpoch: string) => boolean) {
    this.#isAuthorized = isAuthorized;
  }

  acquire(
    { windowId, authEpoch }: Pick<RendererAuthorization, 'windowId' | 'authEpoch'>,
    isAwaited = true,
  ): AuthorizationLease {
    const abort = new AbortController();
    const { promise: released, resolve } = Promise.withResolvers<void>();
    const holding: Holding = { windowId, isAwaited, abort, released };
    this.#held.add(holding);
    const isAuthorized = (): boolean => this.#isAuthorized(windowId, authEpoch);
    return {
      authEpoch,
      signal: abort.signal,
      assertCurrent: () => this.#held.has(holding) && isAuthorized(),
      extend: () => (isAuthorized() ? this.acquire({ windowId, authEpoch }) : undefined),
      release: () => {
        this.#held.delete(holding);
        resolve();
      },
    };
  }

  /** Tells those who act for the window that its sign-in has ended. Settles when the awaited ones have stopped. */
  async revoke(windowId: number): Promise<void> {
    const revoked = [...this.#held].filter((holding) => holding.windowId === windowId);
    for (const { abort } of revoked) abort.abort();
    await Promise.all(revoked.flatMap(({ isAwaited, released }) => (isAwaited ? released : [])));
  }
}
