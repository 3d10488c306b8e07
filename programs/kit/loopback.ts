import type { IncomingMessage } from 'node:http';

/** Pages in a browser reach servers on this computer too, but under names of their own. */
export function isLocalCaller({ headers }: IncomingMessage): boolean {
  const host = headers.host?.replace(/:\d+$/, '');
  return (host === '127.0.0.1' || host === 'localhost') && headers.origin === undefined;
}

/** Nothing when the body is larger than that. */
export async function readBody(request: IncomingMessage, maximumBytes: number): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maximumBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
