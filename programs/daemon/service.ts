import { WebSocket } from 'ws';

const LINK_PATH = '/api/app/machine-link';
const HANDSHAKE_MS = 10_000;
/** A line that was cut without a word, as by sleep, is noticed within two of these. */
const PING_MS = 60_000;
const SHORTEST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

/** The online service as this machine sees it. */
export class Service {
  readonly #url: string;
  readonly #readToken: () => string;
  #link: WebSocket | undefined;
  #linkToken = '';
  #pause = SHORTEST_PAUSE_MS;
  #retry: NodeJS.Timeout | undefined;

  constructor({ url, readToken }: { url: string; readToken: () => string }) {
    this.#url = url.replace(/\/$/, '');
    this.#readToken = readToken;
  }

  get isConnected(): boolean {
    return this.#link?.readyState === WebSocket.OPEN;
  }

  /**
   * Opens a link with the present token in place of the one before, and from then on another one for each that ends. A link
   * that has this token stays: everybody on this computer can ask for a new one.
   */
  connect(): void {
    const token = this.#readToken();
    const isUnderWay = this.#link?.readyState === WebSocket.CONNECTING || this.isConnected;
    if (isUnderWay && token === this.#linkToken) return;
    clearTimeout(this.#retry);
    this.#link?.terminate();
    this.#link = undefined;
    this.#linkToken = token;
    if (token === '' || this.#url === '') return;

    const link = new WebSocket(this.#url.replace(/^http/, 'ws') + LINK_PATH, {
      headers: { authorization: `Bearer ${token}` },
      handshakeTimeout: HANDSHAKE_MS,
      perMessageDeflate: false,
    });
    this.#link = link;
    link.on('open', () => {
      this.#pause = SHORTEST_PAUSE_MS;
      endWhenSilent(link);
    });
    link.on('error', () => {}); // "close" follows.
    link.on('close', () => {
      if (this.#link !== link) return;
      this.#retry = setTimeout(() => this.connect(), this.#pause).unref();
      this.#pause = Math.min(this.#pause * 2, LONGEST_PAUSE_MS);
    });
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
}

function endWhenSilent(link: WebSocket): void {
  let isAnswered = true;
  link.on('pong', () => (isAnswered = true));
  const pings = setInterval(() => {
    if (!isAnswered) return link.terminate();
    isAnswered = false;
    link.ping();
  }, PING_MS).unref();
  link.once('close', () => clearInterval(pings));
}
