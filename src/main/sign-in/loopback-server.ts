import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface Answer {
  readonly status: number;
  readonly text: string;
  readonly type?: 'text/html' | 'text/plain';
}

/** Answers one request; nothing leaves the browser waiting until the server closes. */
export type Respond = (url: URL) => Answer | undefined;

/** A web server that only this computer reaches and that waits for the browser to come back. */
export class LoopbackServer {
  readonly port: number;
  readonly #server: Server;
  readonly #waiting: Set<ServerResponse>;

  private constructor(server: Server, waiting: Set<ServerResponse>) {
    this.#server = server;
    this.#waiting = waiting;
    this.port = (server.address() as AddressInfo).port;
  }

  static async listen(port: number, respond: Respond): Promise<LoopbackServer> {
    const waiting = new Set<ServerResponse>();
    const server = createServer((request, response) => {
      const url = URL.parse(request.url ?? '', 'http://127.0.0.1');
      const answer = url && respond(url);
      if (!answer) return void waiting.add(response);
      const { status, text, type = 'text/html' } = answer;
      response.writeHead(status, { 'Content-Type': `${type}; charset=utf-8`, Connection: 'close' });
      response.end(text);
    });
    server.unref();
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, '127.0.0.1', resolve);
    });
    return new LoopbackServer(server, waiting);
  }

  /** Frees the port at once; an answer under way still arrives. */
  close(): void {
    this.#server.close();
    this.#server.closeIdleConnections();
    for (const response of this.#waiting) response.destroy();
  }
}
