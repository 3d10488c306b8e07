/*
 * Runs an HTTP server that takes requests in Claude Code's format and passes them on to the
 * provider named in their headers. `createBridge` checks the caller and the secret before a
 * handler runs. `answerMessages` then converts the request, asks the provider through the one
 * shared `Upstream`, and converts the events back, either as a stream or as a single JSON message.
 * Handlers just throw: one `catch` turns every error into a failure for the caller and a line for
 * the log.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { isLocalCaller, readBody } from '../kit/loopback.ts';
import { wholeMessage } from './answer.ts';
import { chatCompletionsAnswer, chatCompletionsBody } from './chat-completions.ts';
import type { Body } from './concessions.ts';
import { estimateTokens } from './content.ts';
import { readEvents } from './event-stream.ts';
import { BridgeFailure, NOT_AGAIN } from './failures.ts';
import type { AnswerEvent, MessagesRequest } from './messages.ts';
import { responsesAnswer, responsesBody } from './responses.ts';
import { connectionFailure, keyOf, readRoute, type Route, textHeader, Upstream } from './upstream.ts';

interface Protocol {
  body(request: MessagesRequest, endpoint: string): Body;
  answer(events: AsyncIterable<string>, request: MessagesRequest, endpoint: string): AsyncIterable<AnswerEvent>;
}

const PROTOCOLS: Record<string, Protocol> = {
  openai_responses: { body: responsesBody, answer: responsesAnswer },
  openai_chat_completions: { body: chatCompletionsBody, answer: chatCompletionsAnswer },
};

/** As much as Claude Code's own service takes. */
const REQUEST_MAXIMUM_BYTES = 32 * 1024 * 1024;
/** Claude Code takes a long silence for a lost connection. */
const PING_MS = 15_000;
const LINGER_MS = 2_000;
/** The agent uses its connection again after a long tool call, and takes a closed one for a failure. */
const KEEP_ALIVE_MS = 3_600_000;

export interface BridgeOptions {
  /** Whoever asks has to send it: every user of this computer reaches the port. */
  secret: string;
  /** Told about every request that failed; never any of its content. */
  log?: (line: string) => void;
}

/**
 * The server is returned without listening; that is left to whoever creates it. Its one `Upstream`
 * lives as long as it does, so connections and learnt concessions serve all requests.
 */
export function createBridge({ secret, log = () => {} }: BridgeOptions): Server {
  const upstream = new Upstream();
  const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => Promise<void>> = {
    'POST /v1/messages': (request, response) => answerMessages(upstream, request, response),
    'POST /v1/messages/count_tokens': async (request, response) =>
      sendJson(response, 200, { input_tokens: estimateTokens(await readMessages(request)) }),
    'GET /v1/models': (request, response) => answerModels(upstream, request, response),
  };

  return createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => {
    const path = request.url?.split('?')[0];
    if (request.method === 'HEAD' && path === '/api/hello') return sendJson(response, 200, {});
    // A caller that is not local gets the same 404 as an unknown path. The query was cut off
    // above, so `/v1/messages?beta=true` still finds its route.
    const route = isLocalCaller(request) ? routes[`${request.method} ${path}`] : undefined;
    if (!route) return refuse(response, 404, 'not_found_error', 'Not found');
    if (!isSame(textHeader(request.headers, 'x-varlune-bridge-secret'), secret))
      return refuse(response, 401, 'authentication_error', 'Not the agent of this bridge');
    route(request, response).catch((error: unknown) => {
      if (response.destroyed || response.writableEnded) return; // The caller has gone, or has all it wanted.
      // Goes through `hide` before the log and the caller get to see it, since a provider's
      // message may repeat the key.
      const failure = failureOf(error).hide(keyOf(request.headers));
      log(describe(request, failure));
      // Once the headers are out, the status 200 cannot be taken back, so the failure becomes the
      // last event of the stream.
      if (response.headersSent) response.end(eventText(failure.body));
      else sendJson(response, failure.status, failure.body, failure.headers);
    });
  });
}

const digest = (text: string): Buffer => createHash('sha256').update(text).digest();
/**
 * `timingSafeEqual` throws when the lengths differ. Digests have 32 bytes whatever the text, so
 * any two texts can be compared.
 */
const isSame = (one: string, other: string): boolean => timingSafeEqual(digest(one), digest(other));

/** Its body is not read. */
const refuse = (response: ServerResponse, status: number, type: string, message: string): void =>
  sendJson(response, status, { type: 'error', error: { type, message } }, { connection: 'close' });

async function answerMessages(upstream: Upstream, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const route = readRoute(request.headers);
  const protocol = protocolOf(route);
  const messages = await readMessages(request);
  // Made before the provider is asked, so that a caller who leaves during a long silence ends that
  // request too.
  const signal = untilClosed(response);
  const stream = await upstream.ask(route, protocol.body(messages, route.endpoint), signal);
  const events = protocol.answer(readEvents(stream), messages, route.endpoint);
  if (!messages.stream) return sendJson(response, 200, await wholeMessage(events));

  // The headers wait until the provider has accepted the request. A refusal before this point can
  // still be sent with its own status.
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
  const ping = setInterval(() => {
    // While the caller is behind with reading, a ping would only pile up in memory.
    if (!response.writableNeedDrain) response.write(eventText({ type: 'ping' }));
  }, PING_MS);
  try {
    for await (const event of events) {
      // `write` returns false when the buffer is full, and waiting here slows the provider down to
      // the caller's pace. Without the signal, a caller who left would never cause a `drain` and
      // the wait would not end.
      if (!response.write(eventText(event))) await once(response, 'drain', { signal });
      // The caller has its whole answer at `message_stop`, but the loop reads on so that the
      // provider's stream can run out. The ping has to stop before `end`, after which nothing may
      // be written.
      if (event.type !== 'message_stop') continue;
      clearInterval(ping);
      response.end();
    }
  } finally {
    clearInterval(ping);
  }
}

async function answerModels(upstream: Upstream, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const models = await upstream.listModels(readRoute(request.headers), untilClosed(response));
  // `created` counts seconds and `Date` takes milliseconds: 86400 becomes 1970-01-02. A model
  // without it gets the start of 1970.
  const data = models.map(({ id, created = 0 }) => ({
    type: 'model',
    id,
    display_name: id,
    created_at: new Date(created * 1000).toISOString(),
  }));
  sendJson(response, 200, { data, has_more: false, first_id: data[0]?.id ?? null, last_id: data.at(-1)?.id ?? null });
}

function protocolOf({ protocol }: Route): Protocol {
  const found = PROTOCOLS[protocol];
  if (!found) throw new BridgeFailure('bridge_route_invalid', `The bridge does not speak the protocol "${protocol}".`);
  return found;
}

/**
 * A body over the maximum arrives as undefined. The `?.` covers a body of `null`, and broken JSON
 * throws an error that `failureOf` reports as a failed conversion. Nothing beyond the list of
 * messages is checked here.
 */
async function readMessages(request: IncomingMessage): Promise<MessagesRequest> {
  const body = await readBody(request, REQUEST_MAXIMUM_BYTES);
  if (body === undefined) {
    throw new BridgeFailure('upstream_invalid_request', 'The conversation is too large.', { status: 413 });
  }
  const messages = JSON.parse(body) as MessagesRequest;
  if (!Array.isArray(messages?.messages)) {
    throw new BridgeFailure('bridge_conversion_failed', 'The request holds no messages.');
  }
  return messages;
}

/**
 * Fires when the caller leaves. After a whole answer the provider gets a moment to end its own, so that the next
 * request finds the connection open.
 */
function untilClosed(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  response.once('close', () => {
    // `close` also comes after a normal end, and `writableFinished` tells the two apart. `unref`
    // keeps the timer from holding up the end of the process.
    if (response.writableFinished) setTimeout(() => controller.abort(), LINGER_MS).unref();
    else controller.abort();
  });
  return controller.signal;
}

/**
 * Codes such as `ECONNRESET` and `UND_ERR_SOCKET` match the pattern below. Node's `ERR_` codes do
 * not, because the underscore is outside `[A-Z]`, and neither does an error without a code.
 */
function failureOf(error: unknown): BridgeFailure {
  if (error instanceof BridgeFailure) return error;
  const { code = '', message } = error as NodeJS.ErrnoException;
  // A connection that breaks in the middle of an answer; everything else is content that makes no sense.
  if (/^(UND_|E[A-Z]+$)/.test(code)) return connectionFailure(error);
  return new BridgeFailure('bridge_conversion_failed', `The conversation cannot be converted: ${message}`, NOT_AGAIN);
}

/**
 * Leaves out the failure's message, which may hold words of the provider or the conversation.
 * Headers that were not sent appear as empty strings.
 */
function describe({ method, url, headers }: IncomingMessage, { code, status }: BridgeFailure): string {
  const sessionId = textHeader(headers, 'x-varlune-local-session-id');
  const runtimeInstanceId = textHeader(headers, 'x-varlune-runtime-instance-id');
  const launchDiagnosticId = textHeader(headers, 'x-varlune-launch-diagnostic-id');
  return JSON.stringify({ method, path: url, status, code, sessionId, runtimeInstanceId, launchDiagnosticId });
}

/**
 * The blank line ends the event. `JSON.stringify` escapes line breaks inside strings, so the data
 * stays on one line.
 */
const eventText = (event: { type: string }): string => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;

function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers: Record<string, string> = {},
): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(value));
}
