import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import { MISSED_CREDENTIAL_NOTICES } from '#shared-types/local-cli-chat/requests.ts';
import type { SubscriptionCredentialProvider } from './subscription-credential-provider.ts';
import { isOfficialSupplier } from './subscription-replies.ts';

export interface CredentialChangeOptions {
  clearCredentialCache: () => void;
  mayHaveChanged: () => Promise<boolean>;
  /** Has every process on the service's models start anew before its next message. */
  markOfficialRuntimesStale: () => void;
  retainedEventCount?: number;
}

/** For the account that is signed in, until it leaves. `onRenewed` comes when the next key is yet to be fetched. */
export function startCredentialChanges(
  account: { onEnd(step: () => void): void },
  options: Pick<CredentialChangeOptions, 'markOfficialRuntimesStale'> & {
    subscription: Pick<SubscriptionCredentialProvider, 'clear' | 'mayHaveChanged'>;
    onRenewed: () => void;
  },
): CredentialChangeCoordinator {
  const { subscription, onRenewed, markOfficialRuntimesStale } = options;
  const changes = new CredentialChangeCoordinator({
    clearCredentialCache() {
      subscription.clear();
      onRenewed();
    },
    mayHaveChanged: () => subscription.mayHaveChanged(),
    markOfficialRuntimesStale,
  });
  account.onEnd(() => changes.clear());
  return changes;
}

/** Gives up a subscription credential that is not valid any more. */
export class CredentialChangeCoordinator {
  readonly #options: CredentialChangeOptions;
  /** The notices that have been seen, oldest first: the service may send one twice. */
  readonly #seen = new Set<string>();

  constructor(options: CredentialChangeOptions) {
    this.#options = options;
  }

  handle({ eventId }: { eventId: string }): void {
    if (eventId === MISSED_CREDENTIAL_NOTICES) return void this.#renewIfChanged();
    if (this.#seen.has(eventId)) return;
    this.#renew();
    this.#seen.add(eventId);
    const [oldest] = this.#seen;
    if (this.#seen.size > Math.max(1, this.#options.retainedEventCount ?? 128)) this.#seen.delete(oldest!);
  }

  /** A turn that fails for its credential tells of a change too: the notice may have been lost. */
  observeFailedTurn(error: UnifiedError | undefined, supplierId = ''): void {
    if (error?.category === 'authentication' && isOfficialSupplier(supplierId)) this.#renew();
  }

  clear(): void {
    this.#seen.clear();
  }

  /** A lost connection alone is no reason to start the agents anew: their work in the background would end. */
  async #renewIfChanged(): Promise<void> {
    if (await this.#options.mayHaveChanged()) this.#renew();
  }

  #renew(): void {
    this.#options.clearCredentialCache();
    this.#options.markOfficialRuntimesStale();
  }
}
