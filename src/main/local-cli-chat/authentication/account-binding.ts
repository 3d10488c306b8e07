import type { AuthorizationLease } from './authorization-leases.ts';
import type { RendererAuthorization } from './LocalCliAuthenticationGuard.ts';

/** A sign-in for those who act under it without a request of the page. Once it is over, it is over for good. */
export interface ProductionAccountContext extends RendererAuthorization {
  readonly runtimeAuthorization: AuthorizationLease;
}

/** The latest sign-in. */
export class AccountBinding {
  readonly #isAuthorized: (windowId: number, authEpoch: string) => boolean;
  #bound: { context: ProductionAccountContext; abort: AbortController } | undefined;

  constructor(isAuthorized: (windowId: number, authEpoch: string) => boolean) {
    this.#isAuthorized = isAuthorized;
  }

  bind({ accountId, authEpoch, windowId }: RendererAuthorization): void {
    if (this.#bound?.context.authEpoch === authEpoch) return;
    this.#bound?.abort.abort();
    const abort = new AbortController();
    const assertCurrent = (): boolean => !abort.signal.aborted && this.#isAuthorized(windowId, authEpoch);
    const runtimeAuthorization: AuthorizationLease = {
      authEpoch,
      signal: abort.signal,
      assertCurrent,
      extend: () => (assertCurrent() ? runtimeAuthorization : undefined),
      release() {},
    };
    this.#bound = { context: { accountId, authEpoch, windowId, runtimeAuthorization }, abort };
  }

  end({ authEpoch }: RendererAuthorization): void {
    if (this.#bound?.context.authEpoch === authEpoch) this.#bound.abort.abort();
  }

  capture(): ProductionAccountContext | undefined {
    const context = this.#bound?.context;
    return context?.runtimeAuthorization.assertCurrent() ? context : undefined;
  }
}
