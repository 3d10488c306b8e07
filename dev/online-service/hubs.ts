import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { emptyReply, jsonReply, type Reply } from '../kit/reply.ts';
import type { ReceivedRequest } from '../kit/stand-in-server.ts';

/** "HUB METHOD" to what it answers to the page that calls it. */
export type HubMethods = Record<string, (caller: HubCaller, ...values: unknown[]) => unknown>;

export interface HubCaller {
  readonly accountId: string;
  /** What it wants to hear of, for as long as it is connected. */
  readonly groups: Set<string>;
}

interface Connection extends HubCaller {
  hub: string;
  shookHands: boolean;
  write?: (frame: string) => void;
  close?: () => void;
}

interface HubMessage {
  type?: number;
  target?: string;
  invocationId?: string;
  arguments?: unknown[];
}

const HUB_PATH = /^\/api\/signalr-hubs\/(\w+)(\/negotiate)?$/;
const INVOCATION = 1;
const COMPLETION = 3;
const PING = 6;
const PING_MS = 10_000;
const END_OF_FRAME = '\x1e';

/** SignalR hubs in JSON, over WebSockets and Server-Sent Events. */
export class Hubs {
  readonly #methods: HubMethods;
  /** By the secret id that a connection gets when it is negotiated. */
  readonly #connections = new Map<string, Connection>();
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #pings = setInterval(() => this.#ping(), PING_MS).unref();

  /** Every event is lost on its way while this is set; the connections stay. */
  isSilent = false;

  constructor(methods: HubMethods) {
    this.#methods = methods;
  }

  /** Tells an event to every page of the account that listens to the hub. */
  push(hub: string, accountId: string, event: string, ...values: unknown[]): void {
    if (this.isSilent) return;
    for (const connection of this.#connections.values())
      if (connection.hub === hub && connection.accountId === accountId && connection.shookHands)
        send(connection, { type: INVOCATION, target: event, arguments: values });
  }

  /** Tells an event to every page that has joined the group. */
  tell(group: string, event: string, ...values: unknown[]): void {
    if (this.isSilent) return;
    for (const connection of this.#connections.values())
      if (connection.groups.has(group)) send(connection, { type: INVOCATION, target: event, arguments: values });
  }

  /** Tells an event to every page that has joined the group, and to all others of these accounts. */
  tellWidely(group: string, accountIds: readonly string[], event: string, ...values: unknown[]): void {
    if (this.isSilent) return;
    for (const connection of this.#connections.values()) {
      const isConcerned = connection.groups.has(group) || accountIds.includes(connection.accountId);
      if (connection.hub === 'messaging' && connection.shookHands && isConcerned)
        send(connection, { type: INVOCATION, target: event, arguments: values });
    }
  }

  /** Cuts every connection, or those to one hub. */
  drop(hub?: string): void {
    for (const connection of this.#connections.values())
      if (connection.hub === (hub ?? connection.hub)) connection.close?.();
  }

  isFor = (path: string): boolean => HUB_PATH.test(path);

  answer(request: ReceivedRequest, response: ServerResponse, accountId: string | undefined): Reply | void {
    const [, hub = '', negotiate] = HUB_PATH.exec(request.path) ?? [];
    if (negotiate) return accountId ? this.#negotiate(hub, accountId) : emptyReply(401);

    const connection = this.#connections.get(request.query.get('id') ?? '');
    if (!connection) return emptyReply(404);
    if (request.method === 'POST') {
      this.#receive(connection, String(request.body));
      return emptyReply(202);
    }
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
    response.write(':\r\n\r\n');
    connection.close = () => response.destroy();
    this.#open(connection, response, (frame) => response.write(`data: ${frame}\r\n\r\n`));
  }

  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { searchParams } = new URL(request.url ?? '/', 'http://localhost');
    const connection = this.#connections.get(searchParams.get('id') ?? '');
    if (!connection) return void socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
    this.#sockets.handleUpgrade(request, socket, head, (webSocket) => {
      webSocket.on('message', (data: Buffer) => this.#receive(connection, data.toString()));
      connection.close = () => webSocket.terminate();
      this.#open(connection, webSocket, (frame) => webSocket.send(frame));
    });
  }

  stop(): void {
    clearInterval(this.#pings);
  }

  #negotiate(hub: string, accountId: string): Reply {
    const connectionToken = randomUUID();
    this.#connections.set(connectionToken, { hub, accountId, groups: new Set(), shookHands: false });
    return jsonReply(200, {
      negotiateVersion: 1,
      connectionId: randomUUID(),
      connectionToken,
      availableTransports: [
        { transport: 'WebSockets', transferFormats: ['Text'] },
        { transport: 'ServerSentEvents', transferFormats: ['Text'] },
      ],
    });
  }

  #open(connection: Connection, carrier: WebSocket | ServerResponse, write: (frame: string) => void): void {
    connection.write = write;
    carrier.on('close', () => {
      for (const [token, open] of this.#connections) if (open === connection) this.#connections.delete(token);
    });
  }

  #receive(connection: Connection, text: string): void {
    for (const frame of text.split(END_OF_FRAME).filter(Boolean)) {
      const message = JSON.parse(frame) as HubMessage;
      if (message.type === INVOCATION) void this.#invoke(connection, message);
      if (connection.shookHands) continue;
      connection.shookHands = true;
      send(connection, {});
    }
  }

  async #invoke(connection: Connection, { target = '', invocationId, arguments: values = [] }: HubMessage) {
    const method = this.#methods[`${connection.hub} ${target}`];
    const outcome = method
      ? { result: await method(connection, ...values) }
      : { error: `The hub has no method ${target}.` };
    if (invocationId) send(connection, { type: COMPLETION, invocationId, ...outcome });
  }

  #ping(): void {
    for (const connection of this.#connections.values()) if (connection.shookHands) send(connection, { type: PING });
  }
}

const send = ({ write }: Connection, message: object): void => write?.(JSON.stringify(message) + END_OF_FRAME);
