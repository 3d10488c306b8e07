import type { ServerResponse } from 'node:http';
import { delay } from '#app-shared/base/clock.ts';

export interface Reply {
  status: number;
  headers: Record<string, string>;
  body: string | Buffer;
}

export const jsonReply = (status: number, value: unknown, headers: Record<string, string> = {}): Reply => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8', ...headers },
  body: JSON.stringify(value),
});

export const bytesReply = (body: Buffer, type = 'application/octet-stream'): Reply => ({
  status: 200,
  headers: { 'content-type': type },
  body,
});

export const emptyReply = (status = 204): Reply => ({ status, headers: {}, body: '' });

export const redirectReply = (location: string): Reply => ({ ...emptyReply(302), headers: { location } });

export interface Delivery {
  /** Spreads the body over this time. */
  spreadMs?: number;
  /** Loses the connection after half of the body. */
  half?: boolean;
}

const PIECES = 20;

export async function deliver(response: ServerResponse, reply: Reply, { spreadMs = 0, half }: Delivery = {}) {
  const body = Buffer.from(reply.body);
  response.writeHead(
    reply.status,
    reply.status === 204 ? reply.headers : { ...reply.headers, 'content-length': body.length },
  );
  if (!spreadMs && !half) return void response.end(body);

  const end = half ? body.length >> 1 : body.length;
  const step = Math.ceil(body.length / PIECES) || 1;
  for (let sent = 0; sent < end && !response.destroyed; sent += step) {
    response.write(body.subarray(sent, Math.min(sent + step, end)));
    await delay(spreadMs / PIECES);
  }
  if (half) response.destroy();
  else response.end();
}
