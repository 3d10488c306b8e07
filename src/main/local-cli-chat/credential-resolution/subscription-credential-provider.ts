import { isDeepStrictEqual } from 'node:util';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { Codec } from '#shared-types/codec.ts';
import { readText } from '../../kit/download.ts';
import type { SubscriptionCredential, SubscriptionCredentialSource } from './composite-credential-resolver.ts';
import {
  authenticationExpired,
  authenticationRequired,
  SubscriptionCredentialInvalidResponseError,
  SubscriptionCredentialUnavailableError,
  SubscriptionRequiredError,
} from './subscription-errors.ts';
import {
  limitClassificationCodec,
  type LimitFailureClassification,
  subscriptionCredentialCodec,
  usageSummaryCodec,
} from './subscription-replies.ts';

/** The sign-in of the main window. */
export interface CredentialContext {
  accountId: string;
  authEpoch: string;
  expiresAtMs: number;
  accessToken: string;
}

export interface SubscriptionCredentialProviderOptions {
  /** The service's REST base, "/api/app" included. */
  apiBaseUrl?: string;
  /** One that trusts what the host trusts. */
  fetch: typeof fetch;
  getAuthentication: () => CredentialContext | undefined;
  clock?: Clock;
}

/** For the account that is signed in, until it leaves. */
export function startSubscription(
  { apiBase, fetch }: { apiBase: string; fetch: typeof globalThis.fetch },
  account: { context(): CredentialContext | undefined; onEnd(step: () => void): void },
): SubscriptionCredentialProvider {
  const getAuthentication = () => account.context();
  const subscription = new SubscriptionCredentialProvider({ apiBaseUrl: apiBase, fetch, getAuthentication });
  account.onEnd(() => subscription.clear());
  return subscription;
}

export interface LimitFailureReport {
  code: 'credits_exhausted' | 'subscription_limit_blocked';
  limitScope?: string;
  fiveHourResetAt?: string;
  monthlyResetAt?: string;
  weeklyResetAt?: string;
  diagnosticId?: string;
}

export type CreditUsageSummary = Awaited<ReturnType<SubscriptionCredentialProvider['getCreditUsageSummary']>>;

const CREDENTIAL_MS = 30_000;
/** A message waits for it. */
const USAGE_MS = 5000;

interface Reply {
  status: number;
  body: string;
}

/** Asks the online service for the credential of the user's subscription, and how much of it is used. */
export class SubscriptionCredentialProvider implements SubscriptionCredentialSource {
  readonly #options: SubscriptionCredentialProviderOptions;
  readonly #clock: Clock;
  /** The credential of one sign-in, from the moment that it is asked for. */
  #current: { key: string; load: Promise<SubscriptionCredential>; cancel: AbortController } | undefined;

  constructor(options: SubscriptionCredentialProviderOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  async withCredential<T>(callback: (credential: SubscriptionCredential, accountId: string) => T): Promise<Awaited<T>> {
    const { key, accountId } = this.#authentication();
    if (this.#current?.key !== key) {
      this.clear();
      this.#load(key);
    }
    const own = this.#current!;
    const credential = await own.load;
    if (this.#current !== own || !this.#isCurrent(key)) {
      if (this.#current === own) this.clear();
      throw authenticationExpired();
    }
    return await callback(credential, accountId);
  }

  /** Whether the account has a subscription; nothing when that cannot be told now. */
  async getAvailability(accountId: string): Promise<boolean | undefined> {
    const authentication = this.#options.getAuthentication();
    if (authentication?.accountId !== accountId) return undefined;
    const { authEpoch } = authentication;
    const answer = await this.withCredential(() => true).catch((error: unknown) =>
      error instanceof SubscriptionRequiredError ? false : undefined,
    );
    return this.#options.getAuthentication()?.authEpoch === authEpoch ? answer : undefined;
  }

  /** False when the service still gives the credential that is kept here, or does not say. */
  async mayHaveChanged(): Promise<boolean> {
    const kept = this.#current;
    if (!kept) return true;
    return Promise.all([kept.load, this.#askForCredential(kept.cancel.signal)]).then(
      ([before, now]) => !isDeepStrictEqual(before, now),
      (error: unknown) => error instanceof SubscriptionRequiredError,
    );
  }

  async getCreditUsageSummary() {
    const { accountId, key } = this.#authentication();
    const reply = await this.#ask('token-metering/usage-summary', { limitMs: USAGE_MS });
    if (!this.#isCurrent(key)) throw authenticationExpired();
    const summary = parsed(usageSummaryCodec, accepted(reply));
    return {
      accountId,
      remainingQuota: summary.remainingQuota,
      pending: summary.pending,
      subscriptionStatus: summary.subscriptionStatus ?? null,
      upgradeAvailable: summary.upgradeAvailable ?? null,
      fiveHourWindow: summary.fiveHourWindow ?? null,
      weeklyWindow: summary.weeklyWindow ?? null,
      promoRemainingQuota: summary.promoRemainingQuota ?? null,
      promoCreditsActive: summary.promoCreditsActive ?? false,
      promoCreditsExpiresAt: summary.promoCreditsExpiresAt ?? null,
    };
  }

  async reportLimitFailure(report: LimitFailureReport): Promise<LimitFailureClassification> {
    const { key } = this.#authentication();
    const reply = await this.#ask('token-metering/report-limit-failure', { limitMs: USAGE_MS, content: report });
    if (!this.#isCurrent(key)) throw authenticationExpired();
    if (!isSuccess(reply)) throw new SubscriptionCredentialUnavailableError({ httpStatus: reply.status });
    return parsed(limitClassificationCodec, reply);
  }

  clear(): void {
    this.#current?.cancel.abort();
    this.#current = undefined;
  }

  toJSON(): never {
    throw new Error('Subscription credential providers are not serializable');
  }

  #load(key: string): void {
    const cancel = new AbortController();
    const load = this.#askForCredential(cancel.signal);
    const current = { key, load, cancel };
    this.#current = current;
    // The next caller asks anew.
    load.catch(() => {
      if (this.#current === current) this.#current = undefined;
    });
  }

  async #askForCredential(signal: AbortSignal): Promise<SubscriptionCredential> {
    const reply = await this.#ask('subscription/current-user-credential', { limitMs: CREDENTIAL_MS, signal });
    const { status, body } = accepted(reply);
    if (status === 204 || body.trim() === 'null') throw new SubscriptionRequiredError();
    return parsed(subscriptionCredentialCodec, reply);
  }

  /** The present sign-in. Its key differs for each account and each time that it signs in. */
  #authentication(): CredentialContext & { key: string } {
    const authentication = this.#options.getAuthentication();
    if (!authentication?.accessToken) {
      this.clear();
      throw authenticationRequired();
    }
    return { ...authentication, key: `${authentication.accountId}\0${authentication.authEpoch}` };
  }

  #isCurrent(key: string): boolean {
    try {
      return this.#authentication().key === key;
    } catch {
      return false;
    }
  }

  async #ask(
    path: string,
    { limitMs, signal, content }: { limitMs: number; signal?: AbortSignal; content?: object },
  ): Promise<Reply> {
    const url = endpoint(this.#options.apiBaseUrl, path);
    const { accessToken } = this.#authentication();
    const late = new AbortController();
    const exchange = async (): Promise<Reply> => {
      const response = await this.#options.fetch(url, {
        method: content ? 'POST' : 'GET',
        headers: {
          Accept: 'application/json',
          Authorization: `Bearer ${accessToken}`,
          ...(content && { 'Content-Type': 'application/json' }),
        },
        body: content && JSON.stringify(content),
        redirect: 'manual',
        signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
      });
      return { status: response.status, body: await readText(response) };
    };
    return boundedWait(exchange(), limitMs, { clock: this.#clock, onLate: () => late.abort() }).catch(() => {
      throw new SubscriptionCredentialUnavailableError();
    });
  }
}

function endpoint(base = '', path: string): URL {
  const url = URL.parse(path, base.endsWith('/') ? base : `${base}/`);
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    throw new SubscriptionCredentialUnavailableError({ retryable: false });
  }
  return url;
}

const isSuccess = ({ status }: Reply): boolean => status >= 200 && status < 300;

function accepted(reply: Reply): Reply {
  if (reply.status === 401 || reply.status === 403) throw authenticationRequired(reply.status);
  if (!isSuccess(reply)) throw new SubscriptionCredentialUnavailableError({ httpStatus: reply.status });
  return reply;
}

function parsed<T>(codec: Codec<T>, { body }: Reply): T {
  try {
    return codec.parse(JSON.parse(body));
  } catch {
    throw new SubscriptionCredentialInvalidResponseError();
  }
}
