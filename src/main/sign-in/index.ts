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
  /** Remembers where a payment returns to, for the next start of the program. */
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
  #checkout: CheckoutReturn | undefined;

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
    this.#checkout?.close();
    this.#checkout = checkout;
    return checkout.urls;
  }

  /** A payment page that was opened before the last end of the program still leads to the same address. */
  async resumeCheckout(): Promise<void> {
    const { pages, clock } = this.#loginOptions;
    const { port, expiresAt } = objectIn(jsonIn(await readFile(this.#checkoutFile, 'utf8').catch(() => '')));
    if (typeof port !== 'number' || typeof expiresAt !== 'number' || expiresAt <= clock.now()) return;
    const checkout = await CheckoutReturn.listen(pages, clock, port).catch(() => undefined);
    if (this.#checkout) return checkout?.close();
    checkout?.updateExpiresAt(expiresAt);
    this.#checkout = checkout;
  }

  /** False when no payment waits or the value names no moment. */
  updateCheckoutExpiry(value: string | number): boolean {
    const time = new Date(value).getTime();
    if (!this.#checkout || Number.isNaN(time)) return false;
    this.#checkout.updateExpiresAt(time);
    const { port } = this.#checkout;
    writeFileAtomically(this.#checkoutFile, JSON.stringify({ port, expiresAt: time })).catch(console.warn);
    return true;
  }

  close(): void {
    this.cancelSignIn();
    this.#checkout?.close();
  }
}
