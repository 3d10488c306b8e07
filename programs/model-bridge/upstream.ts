/*
 * Sends requests to the provider and hands back its stream, or throws a `BridgeFailure` that tells
 * why there is none. `readRoute` takes the address, protocol and key from the caller's headers,
 * and `Upstream` sends everything through one dispatcher. If a provider refuses a body, `ask` lets
 * `Concessions` learn from the refusal and tries again, under a key made of endpoint and model.
 */
import type { IncomingHttpHeaders } from 'node:http';
import { EnvHttpProxyAgent, request } from 'undici';
import { type Body, Concessions } from './concessions.ts';
import { BridgeFailure, NOT_AGAIN, readRefusal, upstreamFailure } from './failures.ts';

/** Where a request goes. It comes with the request, so one bridge serves every session. */
export interface Route {
  endpoint: string;
  protocol: string;
  apiKey: string;
}

/** Models may think for minutes before their first word; Claude Code gives up after ten. */
const SILENCE_MAXIMUM_MS = 600_000;
const REFUSAL_MAXIMUM_BYTES = 1024 * 1024;
const LIST_MAXIMUM_BYTES = 16 * 1024 * 1024;

/**
 * `URL.parse` gives null for a bad address and does not throw. The key has a header of its own, so
 * an address with a user name or password is refused. Whether the protocol is known is checked
 * later, by `protocolOf`.
 */
export function readRoute(headers: IncomingHttpHeaders): Route {
  const endpoint = textHeader(headers, 'x-varlune-upstream-endpoint');
  const protocol = textHeader(headers, 'x-varlune-upstream-protocol');
  const url = URL.parse(endpoint);
  if (!url || !['http:', 'https:'].includes(url.protocol) || url.username || url.password) {
    throw new BridgeFailure('bridge_route_invalid', 'The request names no usable provider endpoint.');
  }
  return { endpoint, protocol, apiKey: keyOf(headers) };
}

/**
 * `x-api-key` goes first; otherwise `Bearer abc` gives `abc`. With neither, the key is empty and
 * `#send` leaves out the authorization.
 */
export const keyOf = (headers: IncomingHttpHeaders): string =>
  textHeader(headers, 'x-api-key') || textHeader(headers, 'authorization').replace(/^Bearer\s+/i, '');

/**
 * Node stores header names in lower case, so `name` has to be written that way. A missing header
 * gives an empty string.
 */
export const textHeader = (headers: IncomingHttpHeaders, name: string): string => String(headers[name] ?? '').trim();

export class Upstream {
  readonly #concessions = new Concessions();
  /**
   * Proxies come from the environment. Giving `noProxy` here replaces the variable, which is why
   * its value is read and joined with the local names: a provider on this computer is reached
   * directly.
   */
  readonly #dispatcher = new EnvHttpProxyAgent({
    headersTimeout: SILENCE_MAXIMUM_MS,
    bodyTimeout: SILENCE_MAXIMUM_MS,
    noProxy: [process.env['no_proxy'] ?? process.env['NO_PROXY'], 'localhost', '127.0.0.1', '::1'].join(','),
  });

  /** The provider's stream of events. Aborting the signal ends the request at the provider too. */
  async ask(route: Route, body: Body, signal: AbortSignal): Promise<AsyncIterable<Uint8Array>> {
    const key = `${route.endpoint} ${String(body['model'])}`;
    // The loop has no limit of its own: it goes on as long as `learn` returns true, which must
    // therefore mean that the next body will differ. Each round starts from the original `body`,
    // while `learn` gets the one that was refused.
    for (;;) {
      const sent = this.#concessions.apply(key, body);
      const { statusCode, headers, body: answer } = await this.#send('POST', route, signal, sent);
      const isStream = String(headers['content-type']).includes('event-stream');
      if (statusCode === 200 && isStream) return answer;

      const refusal = readRefusal(await readStart(answer));
      // Even a 200 lands here if it is not an event stream. It is reported as 502, since its own
      // status would look like success.
      if (statusCode < 400) {
        const message = refusal.message || 'The provider did not answer a stream.';
        throw new BridgeFailure('bridge_conversion_failed', message, { status: 502, ...NOT_AGAIN });
      }
      const mayConcede = statusCode === 400 || statusCode === 422;
      if (mayConcede && this.#concessions.learn(key, sent, refusal)) continue;
      throw upstreamFailure(statusCode, refusal, waitingTime(headers));
    }
  }

  /** The models that the provider lists beside its endpoint. */
  async listModels(route: Route, signal: AbortSignal): Promise<{ id: string; created?: number }[]> {
    // Swaps the end of the path and keeps the query: `/v1/chat/completions?x=1` becomes
    // `/v1/models?x=1`. An endpoint with another ending stays as it is.
    const endpoint = route.endpoint.replace(/\/(chat\/completions|responses)\/?(?=\?|$)/, '/models');
    const { statusCode, headers, body } = await this.#send('GET', { ...route, endpoint }, signal);
    const text = await readStart(body, LIST_MAXIMUM_BYTES);
    if (statusCode !== 200) throw upstreamFailure(statusCode, readRefusal(text), waitingTime(headers));
    const { data = [] } = JSON.parse(text) as { data?: { id: string; created?: number }[] };
    return data;
  }

  /**
   * Throws only when the exchange itself fails. A status such as 404 comes back normally, and the
   * callers judge it.
   */
  async #send(method: 'GET' | 'POST', { endpoint, apiKey }: Route, signal: AbortSignal, body?: Body) {
    try {
      return await request(endpoint, {
        method,
        signal,
        dispatcher: this.#dispatcher,
        headers: {
          accept: method === 'POST' ? 'text/event-stream' : 'application/json',
          ...(body && { 'content-type': 'application/json' }),
          ...(apiKey && { authorization: `Bearer ${apiKey}` }),
        },
        body: body && JSON.stringify(body),
      });
    } catch (error) {
      throw connectionFailure(error);
    }
  }
}

export function connectionFailure(error: unknown): BridgeFailure {
  const { code, message } = error as NodeJS.ErrnoException;
  return new BridgeFailure('bridge_upstream_unavailable', `The connection to the provider failed: ${message || code}`);
}

/**
 * Stops at the maximum without failing, so the text may be cut off, or run over by part of the
 * last chunk. Leaving the loop early also closes the stream, and the rest is not fetched.
 */
async function readStart(body: AsyncIterable<Buffer>, maximum = REFUSAL_MAXIMUM_BYTES): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of body) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > maximum) break;
  }
  return Buffer.concat(chunks).toString('utf8');
}

const waitingTime = (headers: IncomingHttpHeaders): Record<string, string> =>
  Object.fromEntries(
    ['retry-after', 'retry-after-ms'].flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : [])),
  );
