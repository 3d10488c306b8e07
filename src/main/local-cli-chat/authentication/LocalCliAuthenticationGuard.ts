import { randomUUID } from 'node:crypto';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import {
  authenticationRequiredResult,
  type ResultEnvelope,
  succeeded,
  type VoidResult,
} from '#shared-types/local-cli-chat/errors.ts';
import type { AuthenticationSyncRequest } from '#shared-types/local-cli-chat/internal-codecs.ts';
import type { AuthenticationState } from '#shared-types/local-cli-chat/session.ts';
import { AccountPresence } from './account-presence.ts';

/** One document of a window. A reload or a navigation makes another one of it. */
export interface FrameIdentity {
  readonly windowId: number;
  readonly page: number;
}

/** Who is signed in where. The epoch names this one sign-in: it is over as soon as the window has another. */
export interface RendererAuthorization {
  readonly accountId: string;
  readonly authEpoch: string;
  readonly windowId: number;
}

export interface CredentialContext extends RendererAuthorization {
  readonly expiresAtMs: number;
  readonly accessToken: string;
}

export interface AuthenticationGuardOptions {
  /** Whether the window still shows the document. */
  isShown(frame: FrameIdentity): boolean;
  /** Ends what ran under the sign-in. The window's next one waits for it. */
  onAuthenticationClosed(closed: RendererAuthorization): unknown;
  /** The account is gone, and not only a document of its window. Comes ahead of the end of a sign-in that still lasts. */
  onAccountLeft(left: RendererAuthorization): void;
  /** Has the page renew its token. */
  onAuthenticationExpiring(expiring: RendererAuthorization): void;
  readonly clock?: Clock;
}

/** Timers stand still while the computer sleeps, so the clock is looked at all the time. */
const CLOCK_CHECK_MS = 30_000;
const RENEWAL_NOTICE_MS = 5 * 60_000;

interface Account {
  accountId: string;
  expiresAtMs: number;
  accessToken: string;
}

interface Binding {
  readonly frame: FrameIdentity;
  readonly authEpoch: string;
  /** The last state that the page has told; it counts them. */
  authSequence: number;
  account?: Account;
  stopWatch?: () => void;
}

/** Binds the sign-in that a page reports to the document that reported it. */
export class LocalCliAuthenticationGuard {
  readonly #options: AuthenticationGuardOptions;
  readonly #clock: Clock;
  readonly #bindings = new Map<number, Binding>();
  readonly #closures = new KeyedSerialQueue<number>();
  readonly #presence: AccountPresence;

  constructor(options: AuthenticationGuardOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#presence = new AccountPresence((left) => options.onAccountLeft(left), this.#clock);
  }

  async initialize(frame: FrameIdentity, state: AuthenticationState): Promise<ResultEnvelope<{ authEpoch: string }>> {
    const { windowId } = frame;
    await this.#closures.run(windowId, () => {});
    if (!this.#options.isShown(frame)) return authenticationRequiredResult();

    const old = this.#bindings.get(windowId);
    const account = this.#accountIn(state);
    this.#presence.settle(windowId, account?.accountId);
    if (!account && state.state === 'authenticated') {
      if (old) await this.#signOut(old);
      return authenticationRequiredResult();
    }
    const goesOn = account?.accountId === old?.account?.accountId && this.#isSignedIn(old);
    const binding = this.#bind(frame);
    if (old && !goesOn) await this.#finish(old);
    if (this.#bindings.get(windowId) !== binding) return authenticationRequiredResult();
    if (account) this.#signIn(binding, account);
    return succeeded({ authEpoch: binding.authEpoch });
  }

  async sync(frame: FrameIdentity, { authEpoch, authSequence, state }: AuthenticationSyncRequest): Promise<VoidResult> {
    const binding = this.#bindingOf(frame);
    if (binding?.authEpoch !== authEpoch || authSequence <= binding.authSequence) return authenticationRequiredResult();

    const account = this.#accountIn(state);
    if (account && (!binding.account || binding.account.accountId === account.accountId)) {
      binding.authSequence = authSequence;
      this.#signIn(binding, account);
      return succeeded(undefined);
    }
    await this.#signOut(binding);
    return state.state === 'unauthenticated' ? succeeded(undefined) : authenticationRequiredResult();
  }

  /** Nothing when the document is not signed in, or no longer. */
  authorize(frame: FrameIdentity): CredentialContext | undefined {
    const binding = this.#bindingOf(frame);
    if (!binding?.account) return undefined;
    if (this.#isSignedIn(binding)) return { ...binding.account, ...authorizationOf(binding, binding.account) };
    void this.#signOut(binding);
    return undefined;
  }

  isEpochAuthorized(windowId: number, authEpoch: string): boolean {
    const binding = this.#bindings.get(windowId);
    return binding?.authEpoch === authEpoch && this.#isSignedIn(binding);
  }

  isWindowAuthorized(windowId: number): boolean {
    return this.#isSignedIn(this.#bindings.get(windowId));
  }

  /** Settles when everything that ran under the window's sign-in has ended. */
  async closeWindow(windowId: number, { mayReturn = false } = {}): Promise<void> {
    if (!mayReturn) this.#presence.settle(windowId);
    const binding = this.#bindings.get(windowId);
    if (!binding) return;
    binding.stopWatch?.();
    this.#bindings.delete(windowId);
    await this.#finish(binding, mayReturn);
  }

  async closeAll(): Promise<void> {
    this.#presence.settleAll();
    await Promise.all(Array.from(this.#bindings.keys(), (windowId) => this.closeWindow(windowId)));
  }

  #bindingOf({ windowId, page }: FrameIdentity): Binding | undefined {
    const binding = this.#bindings.get(windowId);
    return binding?.frame.page === page ? binding : undefined;
  }

  #isSignedIn(binding: Binding | undefined): boolean {
    return binding?.account !== undefined && binding.account.expiresAtMs > this.#clock.now();
  }

  #accountIn(state: AuthenticationState): Account | undefined {
    if (state.state === 'unauthenticated') return undefined;
    const accountId = state.accountId.trim();
    const expiresAtMs = Date.parse(state.expiresAt);
    const isValid = accountId !== '' && expiresAtMs > this.#clock.now();
    return isValid ? { accountId, expiresAtMs, accessToken: state.accessToken } : undefined;
  }

  /** A fresh epoch, signed out. */
  #bind(frame: FrameIdentity): Binding {
    this.#bindings.get(frame.windowId)?.stopWatch?.();
    const binding = { frame, authEpoch: randomUUID(), authSequence: 0 };
    this.#bindings.set(frame.windowId, binding);
    return binding;
  }

  #signIn(binding: Binding, account: Account): void {
    binding.stopWatch?.();
    binding.account = account;
    const lifetime = account.expiresAtMs - this.#clock.now();
    this.#watch(binding, account, Math.min(RENEWAL_NOTICE_MS, lifetime / 10));
  }

  #watch(binding: Binding, account: Account, notice: number): void {
    const remaining = account.expiresAtMs - this.#clock.now();
    if (remaining <= 0) return void this.#signOut(binding);
    if (remaining <= notice) this.#options.onAuthenticationExpiring(authorizationOf(binding, account));
    const next = Math.min(remaining > notice ? remaining - notice : remaining, CLOCK_CHECK_MS);
    binding.stopWatch = this.#clock.after(next, () => this.#watch(binding, account, notice));
  }

  async #signOut(binding: Binding): Promise<void> {
    this.#bind(binding.frame);
    await this.#finish(binding);
  }

  async #finish(binding: Binding, mayReturn = false): Promise<void> {
    const { account, frame } = binding;
    if (!account) return;
    const closed = authorizationOf(binding, account);
    if (mayReturn) this.#presence.expectReturn(closed);
    else this.#options.onAccountLeft(closed);
    await this.#closures.run(frame.windowId, () => this.#options.onAuthenticationClosed(closed)).catch(() => {});
  }
}

const authorizationOf = (
  { authEpoch, frame: { windowId } }: Binding,
  { accountId }: Account,
): RendererAuthorization => ({ accountId, authEpoch, windowId });
