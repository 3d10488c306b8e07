/*
 * Runs one OAuth sign-in with PKCE: start opens a loopback server, sends the browser to the
 * authorization endpoint and waits for it to come back to /callback. Callback, timeout, cancel and
 * failed start all lead to #end, which stops the timer, closes the server and settles `result`
 * once. An instance therefore serves for a single attempt. The code is not exchanged here; the
 * result carries what that takes.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import type { Clock } from '#app-shared/base/clock.ts';
import type { OAuthResult } from '#shared-types/desktop-records.ts';
import { LoopbackServer, type Respond } from './loopback-server.ts';
import type { ResultPages } from './result-page.ts';

const LISTEN_ATTEMPTS = 3;
const TIME_LIMIT_MS = 60_000;

type LoopbackLoginFailureReason = Extract<OAuthResult, { success: false }>['reason'];

export interface GoogleLoginOptions {
  readonly authorizationEndpoint: string;
  readonly port: number;
  readonly clock: Clock;
  readonly pages: ResultPages;
  openExternal(url: string): Promise<unknown>;
}

/** One sign-in through the user's browser, which comes back to a server of this program with a code. */
export class GoogleLogin {
  readonly result: Promise<OAuthResult>;
  readonly #options: GoogleLoginOptions;
  /**
   * Only resolve is kept, so a failed sign-in arrives as a value with a reason and `result` does
   * not reject.
   */
  readonly #settle: (result: OAuthResult) => void;
  readonly #state = randomUUID();
  readonly #codeVerifier = createPkceVerifier();
  #server: LoopbackServer | undefined;
  #cancelTimer = (): void => {};
  #hasEnded = false;

  constructor(options: GoogleLoginOptions) {
    this.#options = options;
    const { promise, resolve } = Promise.withResolvers<OAuthResult>();
    this.result = promise;
    this.#settle = resolve;
  }

  async start(clientId: string, prompt: string | null | undefined): Promise<void> {
    try {
      const server = await this.#listen();
      // cancel may have come while the server was starting. #end had no server to close then, so
      // it is closed here.
      if (this.#hasEnded) return server.close();
      // Has to precede the building of the address, because #redirectUri reads the port from this
      // field.
      this.#server = server;
      const url = new URL(this.#options.authorizationEndpoint);
      url.search = String(
        new URLSearchParams({
          client_id: clientId,
          redirect_uri: this.#redirectUri,
          response_type: 'code',
          scope: 'openid email profile',
          state: this.#state,
          code_challenge: pkceChallenge(this.#codeVerifier),
          code_challenge_method: 'S256',
          ...(prompt && { prompt }),
        }),
      );
      await this.#options.openExternal(url.href);
      // The sign-in may have ended while the browser was being opened. #end has then already
      // cancelled the timer, and one started now would be left running.
      if (this.#hasEnded) return;
      this.#cancelTimer = this.#options.clock.after(TIME_LIMIT_MS, () => this.#fail('timeout'));
    } catch {
      this.#fail('server_error');
    }
  }

  cancel(): void {
    this.#fail('user_cancelled');
  }

  get #redirectUri(): string {
    return `http://127.0.0.1:${this.#server?.port}/callback`;
  }

  readonly #respond: Respond = ({ pathname, searchParams }) => {
    if (pathname !== '/callback' || this.#hasEnded) return undefined;
    if (searchParams.get('error') === 'access_denied') {
      this.#fail('user_cancelled');
      return { status: 200, text: this.#options.pages.render('loginCancelled') };
    }
    const code = searchParams.get('code');
    // The browser may still come back with a code.
    if (!code) return { status: 400, text: this.#options.pages.render('loginFailed') };
    // The random state went out with the address. A callback with another value does not belong to
    // this sign-in, so its code is not passed on.
    if (searchParams.get('state') !== this.#state) {
      this.#fail('state_mismatch');
      return { status: 200, text: this.#options.pages.render('loginFailed') };
    }
    // The verifier leaves this object only now; the browser was given just its hash. The redirect
    // address goes along because OAuth expects the same one when the code is exchanged.
    this.#end({ success: true, code, codeVerifier: this.#codeVerifier, redirectUri: this.#redirectUri });
    return { status: 200, text: this.#options.pages.render('loginSuccess') };
  };

  async #listen(): Promise<LoopbackServer> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await LoopbackServer.listen(this.#options.port, this.#respond);
      } catch (error) {
        // Only a port in use is worth another try. The first and second such failures go round
        // again, the third is thrown and start turns it into 'server_error'.
        if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || attempt === LISTEN_ATTEMPTS) throw error;
      }
    }
  }

  #fail(reason: LoopbackLoginFailureReason): void {
    this.#end({ success: false, reason });
  }

  /** Only the first ending counts. */
  #end(result: OAuthResult): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#cancelTimer();
    this.#server?.close();
    this.#settle(result);
  }
}

/**
 * 32 bytes give 43 characters, the shortest verifier that PKCE allows.
 */
const createPkceVerifier = (): string => randomBytes(32).toString('base64url');

const pkceChallenge = (verifier: string): string => createHash('sha256').update(verifier).digest('base64url');
