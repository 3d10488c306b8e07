import { readFile } from 'node:fs/promises';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { CheckoutReturn as CheckoutReturnUrls, OAuthResult } from '#shared-types/desktop-records.ts';
import { writeFileAtomically } from '../kit/atomic-write.ts';
import { jsonIn, objectIn } from '../kit/json.ts';
import { CheckoutReturn } from './checkout-return.ts';
import { GoogleLogin, type GoogleLoginOptions } from './google-login.ts';
import { ResultPages } from './result-page.ts';

const SIGN_IN_PORT = 17236;

export interface BrowserReturnsOptions {
  /** Google's address for the start of a sign-in. */
  readonly authorizationEndpoint: string;
  openExternal(url: string): Promise<unknown>;
  readLocale(): string;
  /** Remembers where payments return to, for the next start of the program. */
  readonly checkoutFile: string;
  readonly clock?: Clock;
  readonly signInPort?: number;
}

export interface SignInRequest {
  readonly provider: string;
  readonly clientId?: string;
  readonly prompt?: string | null;
}

/** The two errands that lead through the user's browser and back: signing in and paying. */
export class BrowserReturns {
  readonly #loginOptions: GoogleLoginOptions;
  readonly #checkoutFile: string;
  #login: GoogleLogin | undefined;
  /** The newest last. Those before it wait for payment pages that are still open in the browser. */
  #checkouts: readonly CheckoutReturn[] = [];

  constructor({
    readLocale,
    checkoutFile,
    clock = systemClock,
    signInPort = SIGN_IN_PORT,
    ...options
  }: BrowserReturnsOptions) {
    const pages = new ResultPages(readLocale);
    this.#checkoutFile = checkoutFile;
    this.#loginOptions = { ...options, port: signInPort, clock, pages };
  }

  /** A new sign-in takes the place of the one before, whose port it needs. */
  async startSignIn({ provider, clientId = '', prompt }: SignInRequest): Promise<OAuthResult> {
    if (provider !== 'google') return { success: false, reason: 'unknown_provider' };
    this.cancelSignIn();
    const login = new GoogleLogin(this.#loginOptions);
    this.#login = login;
    void login.start(clientId, prompt);
    const result = await login.result;
    if (this.#login === login) this.#login = undefined;
    return result;
  }

  cancelSignIn(): void {
    this.#login?.cancel();
    this.#login = undefined;
  }

  async beginCheckout(): Promise<CheckoutReturnUrls> {
    const checkout = await CheckoutReturn.listen(this.#loginOptions.pages, this.#loginOptions.clock);
    for (const former of this.#checkouts) if (!former.expiresAt) former.close();
    this.#checkouts = [...this.#checkouts.filter(({ expiresAt }) => expiresAt), checkout];
    return checkout.urls;
  }

  /** Payment pages that were opened before the last end of the program still lead to the same addresses. */
  async resumeCheckout(): Promise<void> {
    const { pages, clock } = this.#loginOptions;
    const known = [jsonIn(await readFile(this.#checkoutFile, 'utf8').catch(() => ''))].flat().map(objectIn);
    const resumed = known.map(async ({ port, expiresAt }) => {
      if (typeof port !== 'number' || typeof expiresAt !== 'number' || expiresAt <= clock.now()) return [];
      const checkout = await CheckoutReturn.listen(pages, clock, port).catch(() => undefined);
      checkout?.updateExpiresAt(expiresAt);
      return checkout ?? [];
    });
    this.#checkouts = [...(await Promise.all(resumed)).flat(), ...this.#checkouts];
  }

  /** False when no payment waits or the value names no moment. */
  updateCheckoutExpiry(value: string | number): boolean {
    const time = new Date(value).getTime();
    const checkout = this.#checkouts.at(-1);
    if (!checkout || Number.isNaN(time)) return false;
    checkout.updateExpiresAt(time);
    const open = this.#checkouts.flatMap(({ port, expiresAt }) => (expiresAt ? { port, expiresAt } : []));
    writeFileAtomically(this.#checkoutFile, JSON.stringify(open)).catch(console.warn);
    return true;
  }

  close(): void {
    this.cancelSignIn();
    for (const checkout of this.#checkouts) checkout.close();
  }
}
