import { systemClock } from '#app-shared/base/clock.ts';
import type { SubscriptionCredentialSource } from '../credential-resolution/index.ts';
import {
  SubscriptionCredentialUnavailableError,
  SubscriptionRequiredError,
} from '../credential-resolution/subscription-errors.ts';
import { ConnectorError } from './connector-error.ts';

const RETRY_MS = 20_000;

/** The key of the account's subscription, with which the built-in connectors are reached. */
export class ServiceKey {
  readonly #credentials: SubscriptionCredentialSource;
  #known: { readonly accountId: string; readonly value: string } | undefined;

  readonly #onRetry: () => void;
  #stopTimer = (): void => {};

  /** `onRetry` is to read again what the service could not give: until then the agents lack its connectors. */
  constructor(credentials: SubscriptionCredentialSource, onRetry: () => void) {
    this.#credentials = credentials;
    this.#onRetry = onRetry;
  }

  async read(accountId: string): Promise<string> {
    try {
      const value = await this.#credentials.withCredential(({ apiKey }, owner) => {
        if (owner !== accountId) throw new ConnectorError('connector_authentication_required');
        return apiKey;
      });
      this.#known = { accountId, value };
      return value;
    } catch (failure) {
      // A service that does not answer takes nothing away; an account without a subscription has no key.
      if (failure instanceof SubscriptionRequiredError) this.#known = undefined;
      if (failure instanceof SubscriptionCredentialUnavailableError && !this.#known) {
        this.#stopTimer();
        this.#stopTimer = systemClock.after(RETRY_MS, this.#onRetry);
      }
      throw failure;
    }
  }

  /** As it was read last, without asking anybody. */
  knownTo(accountId: string): string | undefined {
    return this.#known?.accountId === accountId ? this.#known.value : undefined;
  }

  clear(): void {
    this.#stopTimer();
    this.#known = undefined;
  }
}
