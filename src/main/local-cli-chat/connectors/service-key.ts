import type { SubscriptionCredentialSource } from '../credential-resolution/index.ts';
import { SubscriptionRequiredError } from '../credential-resolution/subscription-errors.ts';
import { ConnectorError } from './connector-error.ts';

/** The key of the account's subscription, with which the built-in connectors are reached. */
export class ServiceKey {
  readonly #credentials: SubscriptionCredentialSource;
  #known: { readonly accountId: string; readonly value: string } | undefined;

  constructor(credentials: SubscriptionCredentialSource) {
    this.#credentials = credentials;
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
      throw failure;
    }
  }

  /** As it was read last, without asking anybody. */
  knownTo(accountId: string): string | undefined {
    return this.#known?.accountId === accountId ? this.#known.value : undefined;
  }

  clear(): void {
    this.#known = undefined;
  }
}
