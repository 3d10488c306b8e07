import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { delay } from '#app-shared/base/clock.ts';
import { Faults } from './faults.ts';
import { deliver, type Reply } from './reply.ts';

export interface ReceivedRequest {
  at: number;
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  /** Parsed when it is JSON, a form as its fields, otherwise the bytes. */
  body: unknown;
}

export interface StandInServer {
  server: Server;
  origin: string;
  /** The newest requests, oldest first. */
  requests: ReceivedRequest[];
  faults: Faults;
  /** Offline, every connection is lost and none comes up. */
  setOnline(online: boolean): void;
  /** Ends the server and every connection that hangs on it. */
  stop(): Promise<void>;
}

export interface StandInOptions {
  port?: number;
  /** With a certificate the server speaks HTTPS. */
  certificate?: { key: string; certificate: string };
  /** Answers a reply, or nothing when it has written to the response itself. */
  answer(request: ReceivedRequest, response: ServerResponse): Promise<Reply | void> | Reply | void;
}

const KEPT_REQUESTS = 200;

/** A server on this computer that keeps what it was asked and misbehaves on request. */
export async function startStandIn({ port = 0, certificate, answer }: StandInOptions): Promise<StandInServer> {
  const faults = new Faults();
  const requests: ReceivedRequest[] = [];

  const respond = async (incoming: IncomingMessage, response: ServerResponse): Promise<void> => {
    const request = await receive(incoming);
    allowEveryOrigin(incoming, response);
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();
    requests.push(request);
    if (requests.length > KEPT_REQUESTS) requests.shift();

    const fault = faults.take(request.method, request.path);
    if (fault.delayMs) await delay(fault.delayMs);
    if (fault.ending === 'hang') return;
    if (fault.ending === 'drop') return void response.destroy();
    if (fault.isDoubled) await answer(request, response);
    const reply = fault.reply ?? (await answer(request, response));
    if (fault.ending === 'lose_answer') response.destroy();
    else if (reply) await deliver(response, reply, fault);
  };
  const listener = (incoming: IncomingMessage, response: ServerResponse): void => {
    respond(incoming, response).catch((error: unknown) => {
      if (!incoming.destroyed) console.error(`[stand-in] ${incoming.method} ${incoming.url}`, error);
      response.destroy();
    });
  };

  const server = certificate
    ? createSecureServer({ key: certificate.key, cert: certificate.certificate }, listener)
    : createServer(listener);
  const sockets = new Set<Socket>();
  let isOnline = true;
  const dropConnections = (): void => sockets.forEach((socket) => socket.destroy());
  server.on('connection', (socket: Socket) => {
    if (!isOnline) return void socket.destroy();
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    server,
    origin: `${certificate ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    faults,
    setOnline(online) {
      isOnline = online;
      if (!online) dropConnections();
    },
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        dropConnections();
      }),
  };
}

async function receive(incoming: IncomingMessage): Promise<ReceivedRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk as Buffer);
  const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://localhost');
  return {
    at: Date.now(),
    method: incoming.method ?? 'GET',
    path: pathname,
    query: searchParams,
    headers: incoming.headers,
    body: parseBody(Buffer.concat(chunks), incoming.headers['content-type'] ?? ''),
  };
}

function parseBody(bytes: Buffer, type: string): unknown {
  if (bytes.length === 0) return undefined;
  if (type.startsWith('application/json')) return JSON.parse(bytes.toString());
  if (type.startsWith('application/x-www-form-urlencoded'))
    return Object.fromEntries(new URLSearchParams(bytes.toString()));
  return bytes;
}

/** The pages have an origin of their own. */
function allowEveryOrigin(incoming: IncomingMessage, response: ServerResponse): void {
  response.setHeader('access-control-allow-origin', incoming.headers.origin ?? '*');
  response.setHeader('access-control-allow-credentials', 'true');
  response.setHeader('access-control-allow-headers', incoming.headers['access-control-request-headers'] ?? '*');
  response.setHeader('access-control-allow-methods', incoming.headers['access-control-request-method'] ?? '*');
}
