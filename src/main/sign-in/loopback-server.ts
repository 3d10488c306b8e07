import { createServer, type Server } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';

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
  /** Connections without an answer. Browsers also open some ahead of time, and would use them for the next server. */
  readonly #waiting: Set<Socket>;

  private constructor(server: Server, waiting: Set<Socket>) {
    this.#server = server;
    this.#waiting = waiting;
    this.port = (server.address() as AddressInfo).port;
  }

  static async listen(port: number, respond: Respond): Promise<LoopbackServer> {
    const waiting = new Set<Socket>();
    const server = createServer((request, response) => {
      const url = URL.parse(request.url ?? '', 'http://127.0.0.1');
      waiting.delete(request.socket);
      const answer = url && respond(url);
      if (!answer) return void waiting.add(request.socket);
      const { status, text, type = 'text/html' } = answer;
      response.writeHead(status, { 'Content-Type': `${type}; charset=utf-8`, Connection: 'close' });
      response.end(text);
    });
    server.on('connection', (socket) => waiting.add(socket));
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
    for (const socket of this.#waiting) socket.destroy();
  }
}
