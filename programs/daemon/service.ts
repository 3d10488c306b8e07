/** The online service as this machine sees it. */
export class Service {
  readonly #url: string;
  readonly #readToken: () => string;
  #isConnected = false;
  #timer: NodeJS.Timeout | undefined;

  constructor({ url, readToken }: { url: string; readToken: () => string }) {
    this.#url = url.replace(/\/$/, '');
    this.#readToken = readToken;
  }

  /** The machine is enrolled, and the service answered the latest call. */
  get isConnected(): boolean {
    return this.#isConnected;
  }

  /** Looks at once and then every half minute. */
  async watch(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.watch(), 30_000).unref();
    if (this.#readToken() === '') this.#isConnected = false;
    else this.#isConnected = await this.#answers();
  }

  async uploadSupportBundle(requestId: string, bundle: Uint8Array<ArrayBuffer>): Promise<Response> {
    return fetch(`${this.#url}/api/app/diagnostics/support-bundle`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${this.#readToken()}`,
        'content-type': 'application/gzip',
        'x-request-id': requestId,
      },
      body: bundle,
      signal: AbortSignal.timeout(5 * 60_000),
    });
  }

  #answers(): Promise<boolean> {
    const headers = { authorization: `Bearer ${this.#readToken()}` };
    return fetch(this.#url, { method: 'HEAD', headers, signal: AbortSignal.timeout(5_000) }).then(
      () => true,
      () => false,
    );
  }
}
