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
  /** May be over while the service cannot be reached: whoever needs the token learns from the service that it is refused. */
  readonly expiresAtMs: number;
  readonly accessToken: string;
  /** Raised when the sign-in ends. */
  readonly signal: AbortSignal;
}

export interface AuthenticationGuardOptions {
  /** Whether the window still shows the document. */
  isShown(frame: FrameIdentity): boolean;
  /** Ends what ran under the sign-in. The window's next one waits for it. */
  onAuthenticationClosed(closed: RendererAuthorization): unknown;
  /** Has the page renew its token. */
  onAuthenticationExpiring(expiring: RendererAuthorization): void;
  readonly clock?: Clock;
}

/** Timers stand still while the computer sleeps, so the clock is looked at all the time. */
const CLOCK_CHECK_MS = 30_000;
const RENEWAL_NOTICE_MS = 5 * 60_000;
/** For a page that has crashed or loads anew to come back. */
const RETURN_MS = 30_000;

interface Account {
  accountId: string;
  expiresAtMs: number;
  accessToken: string;
}

interface Binding {
  readonly windowId: number;
  readonly authEpoch: string;
  /** The document that speaks for the sign-in. Nothing between two documents. */
  page: number | undefined;
  /** The last state that the page has told; it counts them. */
  authSequence: number;
  readonly end: AbortController;
  account?: Account;
  stopWatch?: () => void;
  stopWaiting?: () => void;
}

/**
 * Binds the sign-in that a page reports to the document that reported it. It ends with a sign-out, with another account, and
 * when its page does not come back; a token that has run out only asks for the next one.
 */
export class LocalCliAuthenticationGuard {
  readonly #options: AuthenticationGuardOptions;
  readonly #clock: Clock;
  readonly #bindings = new Map<number, Binding>();
  readonly #closures = new KeyedSerialQueue<number>();

  constructor(options: AuthenticationGuardOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** The account that a document finds signed in goes on as before when the document proves to be of the same one. */
  async initialize(frame: FrameIdentity, state: AuthenticationState): Promise<ResultEnvelope<{ authEpoch: string }>> {
    const { windowId, page } = frame;
    await this.#closures.run(windowId, () => {});
    if (!this.#options.isShown(frame)) return authenticationRequiredResult();

    const old = this.#bindings.get(windowId);
    const account = accountIn(state);
    if (!account && state.state === 'authenticated') {
      if (old) await this.#signOut(old);
      return authenticationRequiredResult();
    }
    const goesOn = old?.account !== undefined && old.account.accountId === account?.accountId;
    const binding = goesOn ? old : this.#bind(frame);
    if (old && !goesOn) await this.#finish(old);
    if (this.#bindings.get(windowId) !== binding) return authenticationRequiredResult();
    binding.stopWaiting?.();
    Object.assign(binding, { page, authSequence: 0 });
    if (account) this.#signIn(binding, account);
    return succeeded({ authEpoch: binding.authEpoch });
  }

  async sync(frame: FrameIdentity, { authEpoch, authSequence, state }: AuthenticationSyncRequest): Promise<VoidResult> {
    const binding = this.#bindingOf(frame);
    if (binding?.authEpoch !== authEpoch || authSequence <= binding.authSequence) return authenticationRequiredResult();

    const account = accountIn(state);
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
    return contextOf(this.#bindingOf(frame));
  }

  /** Who is signed in in the window, also while it is between two documents. */
  accountOf(windowId: number): CredentialContext | undefined {
    return contextOf(this.#bindings.get(windowId));
  }

  isEpochAuthorized(windowId: number, authEpoch: string): boolean {
    return this.accountOf(windowId)?.authEpoch === authEpoch;
  }

  /** The document is gone. What runs under its sign-in goes on for as long as the next one may take. */
  expectReturn(windowId: number): void {
    const binding = this.#bindings.get(windowId);
    if (!binding) return;
    binding.page = undefined;
    binding.stopWaiting?.();
    binding.stopWaiting = this.#clock.after(RETURN_MS, () => void this.closeWindow(windowId));
  }

  /** Settles when everything that ran under the window's sign-in has ended. */
  async closeWindow(windowId: number): Promise<void> {
    const binding = this.#bindings.get(windowId);
    if (!binding) return;
    this.#bindings.delete(windowId);
    await this.#finish(binding);
  }

  async closeAll(): Promise<void> {
    await Promise.all(Array.from(this.#bindings.keys(), (windowId) => this.closeWindow(windowId)));
  }

  #bindingOf({ windowId, page }: FrameIdentity): Binding | undefined {
    const binding = this.#bindings.get(windowId);
    return binding?.page === page ? binding : undefined;
  }

  /** A fresh epoch, signed out. */
  #bind({ windowId, page }: Pick<Binding, 'windowId' | 'page'>): Binding {
    const binding = { windowId, page, authEpoch: randomUUID(), authSequence: 0, end: new AbortController() };
    this.#bindings.set(windowId, binding);
    return binding;
  }

  #signIn(binding: Binding, account: Account): void {
    binding.account = account;
    const lifetime = account.expiresAtMs - this.#clock.now();
    const renewAtMs = account.expiresAtMs - Math.min(RENEWAL_NOTICE_MS, lifetime / 10);
    const watch = (): void => {
      binding.stopWatch?.();
      const wait = renewAtMs - this.#clock.now();
      binding.stopWatch = this.#clock.after(wait > 0 ? Math.min(wait, CLOCK_CHECK_MS) : CLOCK_CHECK_MS, () => {
        if (this.#clock.now() >= renewAtMs) this.#options.onAuthenticationExpiring(authorizationOf(binding, account));
        watch();
      });
    };
    watch();
  }

  async #signOut(binding: Binding): Promise<void> {
    this.#bind(binding);
    await this.#finish(binding);
  }

  async #finish(binding: Binding): Promise<void> {
    const { account, windowId } = binding;
    binding.stopWatch?.();
    binding.stopWaiting?.();
    binding.end.abort();
    if (!account) return;
    const closed = authorizationOf(binding, account);
    await this.#closures.run(windowId, () => this.#options.onAuthenticationClosed(closed)).catch(() => {});
  }
}

function accountIn(state: AuthenticationState): Account | undefined {
  if (state.state === 'unauthenticated') return undefined;
  const accountId = state.accountId.trim();
  const expiresAtMs = Date.parse(state.expiresAt);
  const isValid = accountId !== '' && !Number.isNaN(expiresAtMs);
  return isValid ? { accountId, expiresAtMs, accessToken: state.accessToken } : undefined;
}

const contextOf = (binding: Binding | undefined): CredentialContext | undefined =>
  binding?.account && { ...binding.account, ...authorizationOf(binding, binding.account), signal: binding.end.signal };

const authorizationOf = ({ authEpoch, windowId }: Binding, { accountId }: Account): RendererAuthorization => ({
  accountId,
  authEpoch,
  windowId,
});
