/** The online service in this process. What goes to it and comes from it is late or lost as `line` says. */
import { EventEmitter } from 'node:events';
import type { ServerResponse } from 'node:http';
import type * as signalr from '@microsoft/signalr';
import { delay } from '#app-shared/base/clock.ts';
import { Faults } from '#dev/kit/faults.ts';
import type { Reply } from '#dev/kit/reply.ts';
import type { StandInOptions, StandInServer } from '#dev/kit/stand-in-server.ts';

const origin = 'http://service.test';

/** The page finds the service's address in it. */
export function createDocument(): object {
  const parts = { documentElement: {}, createElement: () => ({}), querySelector: () => ({ content: origin }) };
  return Object.assign(new EventTarget(), parts, { hidden: false });
}

interface Fate {
  readonly before: number;
  readonly after: number;
  readonly end?: 'lost' | 'answer lost' | 'busy';
}
export const line = {
  isOnline: true,
  fateOf: (_request: string): Fate => ({ before: 5, after: 5 }),
};

let answer: StandInOptions['answer'] = () => {};
const sockets = new Set<LineSocket>();

/** In place of a server with a port. */
export async function startStandIn(options: StandInOptions): Promise<StandInServer> {
  answer = options.answer;
  const server = new EventEmitter() as StandInServer['server'];
  return { server, origin, requests: [], faults: new Faults(), setOnline, stop: async () => {} };
}

export function setOnline(isOnline: boolean): void {
  line.isOnline = isOnline;
  if (!isOnline) for (const socket of sockets) socket.end(1006);
}

function ask(method: string, url: URL, headers: Record<string, string>, body: unknown, response = {}) {
  const request = { at: Date.now(), method, path: url.pathname, query: url.searchParams, headers, body };
  return answer(request, response as ServerResponse);
}

export async function fetchOverLine(address: string | URL, request: RequestInit = {}): Promise<Response> {
  const { method = 'GET', headers, body, signal } = request;
  const gone = new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  return Promise.race([gone, send(method, new URL(address, origin), new Headers(headers), body)]);
}

async function send(method: string, url: URL, headers: Headers, body: unknown): Promise<Response> {
  const { before, after, end } = line.fateOf(`${method} ${url.pathname}`);
  await delay(before);
  if (!line.isOnline || end === 'lost') throw new TypeError('Failed to fetch');
  const fields = body instanceof URLSearchParams ? Object.fromEntries(body) : undefined;
  const content = typeof body === 'string' && body !== '' ? (JSON.parse(body) as unknown) : fields;
  const busy: Reply = { status: 503, headers: {}, body: '' };
  const reply = end === 'busy' ? busy : await ask(method, url, Object.fromEntries(headers), content);
  // The records that it was made of may change on the way.
  const { status, body: text } = { ...(reply as Reply) };
  await delay(after);
  if (!line.isOnline || end === 'answer lost') throw new TypeError('Failed to fetch');
  return { status, ok: status < 300, type: 'basic', text: async () => String(text) } as Response;
}

/** A WebSocket whose frames go through the service's other way, which needs no port. */
class LineSocket {
  static readonly OPEN = 1;
  readyState = 0;
  onopen?: (event: object) => void;
  onmessage?: (event: { readonly data: string }) => void;
  onclose?: (event: object) => void;
  readonly #url: URL;
  readonly #carrier = new EventEmitter();

  constructor(address: string) {
    this.#url = new URL(address);
    void this.#open();
  }

  async #open(): Promise<void> {
    await delay(5);
    if (this.readyState !== 0) return;
    const write = (text: string) => void (text.startsWith('data: ') && this.#arrive(text.slice(6, -4)));
    const carrier = Object.assign(this.#carrier, { write, writeHead() {}, destroy: () => this.end(1006) });
    if (!line.isOnline || (await ask('GET', this.#url, {}, undefined, carrier))) return this.end(1006);
    sockets.add(this);
    this.readyState = 1;
    this.onopen?.({});
  }

  async #arrive(data: string): Promise<void> {
    await delay(5);
    if (this.readyState === 1) this.onmessage?.({ data });
  }

  send(data: string): void {
    void ask('POST', this.#url, {}, data);
  }

  close(): void {
    this.end(1000);
  }

  end(code: number): void {
    if (this.readyState === 3) return;
    this.readyState = 3;
    sockets.delete(this);
    this.#carrier.emit('close');
    this.onclose?.({ code, reason: '', wasClean: code === 1000 });
  }
}

/** The live connections, over the same line. */
export function overLine(real: typeof signalr): typeof signalr {
  class Client extends real.HttpClient {
    async send({ method, url = '', headers, content }: signalr.HttpRequest): Promise<signalr.HttpResponse> {
      const response = await fetchOverLine(url, { method, headers, body: content as string });
      if (!response.ok) throw new real.HttpError(`${response.status}`, response.status);
      return new real.HttpResponse(response.status, '', await response.text());
    }
    override getCookieString = (): string => '';
  }
  const { withUrl } = real.HubConnectionBuilder.prototype;
  class Builder extends real.HubConnectionBuilder {
    override withUrl = (url: string, options?: object | signalr.HttpTransportType): signalr.HubConnectionBuilder => {
      const way = { httpClient: new Client(), WebSocket: LineSocket as unknown as typeof WebSocket };
      return withUrl.call(this, url, { ...Object(options), ...way });
    };
  }
  return { ...real, HubConnectionBuilder: Builder };
}
