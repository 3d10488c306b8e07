import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { CredentialContext, RendererAuthorization } from './LocalCliAuthenticationGuard.ts';

/** Who is signed in right now. Asked anew each time, as a wait may outlast a sign-in. */
export interface CurrentAccount {
  context(): CredentialContext | undefined;
  id(): string | undefined;
  /** Fails with "authentication_required" when nobody is signed in. */
  requiredId(): string;
  /** Runs when a page has signed in, and each time it has confirmed that it still is. */
  onSignIn(step: (signedIn: RendererAuthorization) => void): void;
  /**
   * For whoever keeps something of the account, to be called where he is made: the step forgets it. It runs when the account
   * has left, not when its page loads anew and comes back. The youngest service starts, none waits for another.
   */
  onEnd(step: AccountStep): void;
}

export type AccountStep = (closed: RendererAuthorization) => unknown;

/** The account for the services, with the ends that its host is to call. */
export class AccountScope implements CurrentAccount {
  readonly context: () => CredentialContext | undefined;
  readonly #signIns: ((signedIn: RendererAuthorization) => void)[] = [];
  readonly #ends: AccountStep[] = [];
  #ended: Promise<unknown> = Promise.resolve();

  constructor(currentContext: () => CredentialContext | undefined) {
    this.context = currentContext;
  }

  readonly id = (): string | undefined => this.context()?.accountId;

  requiredId(): string {
    const accountId = this.id();
    if (accountId === undefined) throw new Error('authentication_required');
    return accountId;
  }

  onSignIn(step: (signedIn: RendererAuthorization) => void): void {
    this.#signIns.push(step);
  }

  onEnd(step: AccountStep): void {
    this.#ends.unshift(step);
  }

  readonly signIn = (signedIn: RendererAuthorization): void => {
    for (const step of this.#signIns) step(signedIn);
  };

  readonly end = (closed: RendererAuthorization): Promise<unknown> => (this.#ended = runAll(this.#ends, closed));

  /** Settles when all has stopped that belonged to the last sign-in. */
  readonly hasEnded = (): Promise<unknown> => this.#ended;
}

const runAll = (steps: readonly AccountStep[], closed: RendererAuthorization): Promise<unknown> =>
  Promise.all(
    steps
      .map(async (step) => step(closed))
      .map((step) => step.catch(() => reportDiagnosticCode('authentication_cleanup_failed'))),
  );
