import type { Clock } from '#app-shared/base/clock.ts';
import type { RendererAuthorization } from './LocalCliAuthenticationGuard.ts';

const RETURN_MS = 60_000;

/** Tells an account that has left from one whose page only loads anew and signs in again. */
export class AccountPresence {
  readonly #onLeft: (left: RendererAuthorization) => void;
  readonly #clock: Clock;
  readonly #expected = new Map<number, { readonly account: RendererAuthorization; readonly cancelTimer: () => void }>();

  constructor(onLeft: (left: RendererAuthorization) => void, clock: Clock) {
    this.#onLeft = onLeft;
    this.#clock = clock;
  }

  /** The next document of the window will say whether the account is still there. */
  expectReturn(account: RendererAuthorization): void {
    const { windowId } = account;
    const cancelTimer = this.#clock.after(RETURN_MS, () => this.settle(windowId));
    this.#expected.set(windowId, { account, cancelTimer });
  }

  settle(windowId: number, accountId?: string): void {
    const expected = this.#expected.get(windowId);
    if (!expected) return;
    expected.cancelTimer();
    this.#expected.delete(windowId);
    if (expected.account.accountId !== accountId) this.#onLeft(expected.account);
  }

  settleAll(): void {
    for (const windowId of this.#expected.keys()) this.settle(windowId);
  }
}
