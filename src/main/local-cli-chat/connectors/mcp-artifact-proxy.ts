/*
 * Runs a loopback HTTP server that passes MCP exchanges on to upstream servers and changes some
 * messages on the way. start must come before stage, which opens a secret path with its own bearer
 * token for each upstream; a commit closes the paths committed before. A request goes through
 * #answer, which checks path, token and method, to #exchange, which makes the upstream call, and
 * then to #forward, which sends the answer back whole, as it streams, or event by event through
 * #events. Routes and running requests are shared state: close empties the one and aborts the
 * other.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { utf8Length } from '#app-shared/base/text.ts';
import { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';
import { readBody } from '../../kit/download.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import { jsonIn, objectIn } from '../../kit/json.ts';
import type { DiagnosticRecord } from '../diagnostics/index.ts';
import {
  AnswerRewriter,
  eventsIn,
  LONGEST_MESSAGE,
  type Materialize,
  trackedRequest,
} from './mcp-message-rewriting.ts';
import type { ServerStarts } from './server-starts.ts';
import {
  createProxyReport,
  describeFailure,
  type ReportProxy,
  responseFields,
  sessionFields,
  withoutSecrets,
} from './mcp-proxy-diagnostics.ts';

export interface McpArtifactProxyOptions {
  readonly fetchImplementation: typeof fetch;
  readonly materialize: Materialize;
  readonly onDiagnostic: (event: DiagnosticRecord) => void;
  /**
   * Takes a server's key and a function that breaks the start off. What it returns marks the start
   * as over and may be called more than once.
   */
  readonly starts: Pick<ServerStarts, 'begin'>;
  readonly clock?: Clock;
}

export interface McpUpstream {
  /** The name by which the agents know the server. */
  readonly key: string;
  readonly url: string;
  readonly headers?: Readonly<Record<string, string>>;
}

/** New ways to a set of servers. They are open from the start; the first of `commit` and `rollback` counts. */
export interface McpProxyStage {
  readonly definitions: readonly { key: string; url: string; headers: Record<string, string> }[];
  /** Closes the ways that were committed before. */
  commit(): void;
  rollback(): void;
}

/**
 * Found by the token in the path, but a request needs the authorization as well. The aliases live
 * as long as the route, so a name given out in a tools/list answer can be turned back in a later
 * tools/call.
 */
interface Route {
  readonly authorization: string;
  readonly upstream: McpUpstream;
  readonly aliases: McpToolAliases;
}

const METHODS = ['GET', 'POST', 'DELETE'];
/**
 * Left out in both directions, as they belong to one connection or give the length of a body that
 * may change here. Lower case, because Node and Headers both give names so.
 */
const HOP_BY_HOP = new Set(
  'connection keep-alive proxy-authenticate proxy-authorization te trailer transfer-encoding upgrade host content-length'.split(
    ' ',
  ),
);

/** Claude Code gives up a stream that is silent for six minutes, and with it every tool call on that server. */
const SIGN_OF_LIFE_MS = 30_000;

/**
 * 24 bytes become 32 characters out of letters, digits, - and _, which the path patterns in
 * #answer accept.
 */
const randomToken = (): string => randomBytes(24).toString('base64url');

/**
 * The agents' way to MCP servers over HTTP. They learn neither the servers' addresses nor their keys, get tool names
 * that they can use, and pictures as files.
 */
export class McpArtifactProxy {
  readonly #options: McpArtifactProxyOptions;
  readonly #report: ReportProxy;
  readonly #routes = new Map<string, Route>();
  readonly #requests = new Set<AbortController>();
  #activeTokens: readonly string[] = [];
  /**
   * Counts stages as they are made, while #committedGeneration holds the number of the newest one
   * committed.
   */
  #generation = 0;
  #committedGeneration = 0;
  #connections = 0;
  #requestCount = 0;
  #listening: { server: Server; baseUrl: string } | undefined;
  readonly #startsToken = randomToken();

  constructor(options: McpArtifactProxyOptions) {
    this.#options = options;
    this.#report = createProxyReport(options.onDiagnostic);
  }

  async start(): Promise<void> {
    if (this.#listening) return;
    // An agent may use a connection again after any time.
    const server = createServer({ keepAliveTimeout: 0 }, (request, response) => this.#answer(request, response));
    this.#observe(server);
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(0, '127.0.0.1', resolve);
    });
    const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.#listening = { server, baseUrl };
    this.#report('info', 'started', { baseUrl });
  }

  /** Where servers that are programs are watched while they start: their wrapper holds a request open for so long. */
  get startsAddress(): string {
    return `${this.#listening?.baseUrl}/starts/${this.#startsToken}/`;
  }

  stage(upstreams: readonly McpUpstream[]): McpProxyStage {
    if (!this.#listening) throw new Error('mcp_artifact_proxy_unavailable');
    const { baseUrl } = this.#listening;
    // Stages are ordered by when they were made, not by when they are committed. If stage 2 is
    // committed and then stage 1, 1 < 2 closes the paths of stage 1 and leaves 2 in use; the other
    // way round, committing 2 closes those of 1.
    const generation = ++this.#generation;
    const routes = upstreams.map((upstream) => {
      const token = randomToken();
      const aliases = new McpToolAliases(upstream.key, sha256Base64Url);
      const route: Route = { authorization: `Bearer ${randomToken()}`, upstream, aliases };
      this.#routes.set(token, route);
      return { token, route, url: `${baseUrl}/mcp/${token}` };
    });
    const tokens = routes.map(({ token }) => token);
    const fields = { generation, routeCount: tokens.length };
    this.#report('info', 'stage.created', {
      ...fields,
      routes: routes.map(({ url, route: { upstream } }) => {
        return { key: upstream.key, url, upstreamUrl: withoutSecrets(upstream.url) };
      }),
    });

    let isSettled = false;
    const settle = (how: () => void) => (): void => {
      if (!isSettled) how();
      isSettled = true;
    };
    return {
      definitions: routes.map(({ url, route: { upstream, authorization } }) => {
        return { key: upstream.key, url, headers: { Authorization: authorization } };
      }),
      commit: settle(() => {
        if (generation < this.#committedGeneration) {
          this.#close(tokens);
          const committedStageGeneration = this.#committedGeneration;
          return this.#report('debug', 'stage.commit_ignored', { ...fields, committedStageGeneration });
        }
        this.#close(this.#activeTokens);
        this.#activeTokens = tokens;
        this.#committedGeneration = generation;
        this.#report('info', 'stage.committed', { ...fields, activeRouteCount: tokens.length });
      }),
      rollback: settle(() => {
        this.#close(tokens);
        this.#report('info', 'stage.rolled_back', fields);
      }),
    };
  }

  async close(): Promise<void> {
    const { server } = this.#listening ?? {};
    this.#listening = undefined;
    this.#routes.clear();
    this.#activeTokens = [];
    for (const request of this.#requests) request.abort();
    if (!server) return;
    const closed = new Promise((resolve) => server.close(resolve));
    // server.close waits for open connections, and an event stream or a held start could keep it
    // waiting without end.
    server.closeAllConnections();
    await closed;
  }

  #close(tokens: readonly string[]): void {
    for (const token of tokens) this.#routes.delete(token);
  }

  // ---- One request ----

  #answer(request: IncomingMessage, response: ServerResponse): void {
    const { method = '', headers } = request;
    const address = URL.parse(request.url ?? '', 'http://127.0.0.1');
    const path = address?.pathname ?? '';
    const [, token, key] = /^\/starts\/([\w-]+)\/([\w-]+)$/.exec(path) ?? [];
    if (key && isSameSecret(token, this.#startsToken)) {
      // begin runs at once; only the function it returns waits for the close. Nothing is written
      // meanwhile, so the wrapper ends the start by dropping its request, unless the callback ends
      // it first with 410.
      response.once(
        'close',
        this.#options.starts.begin(key, () => response.writeHead(410).end()),
      );
      return;
    }
    const route = this.#routes.get(/^\/mcp\/([\w-]+)$/.exec(path)?.[1] ?? '');
    const start = systemClock.now();
    const known = { proxyRequestId: ++this.#requestCount, method, path, routeKey: route?.upstream.key };
    const report: ReportProxy = (level, event, fields) =>
      this.#report(level, `request.${event}`, { ...known, ...fields, durationMs: systemClock.now() - start });
    const refuse = (status: number, reason: string): void => {
      report('warn', 'rejected', { reason });
      response.writeHead(status, status === 405 ? { allow: METHODS.join(', ') } : {}).end();
    };
    // A wrong token gets the same 404 as an unknown path, so the caller cannot tell the two apart;
    // the report names the reason. The method is looked at last, for those who are let in.
    if (!route) refuse(404, 'route_not_found');
    else if (!isSameSecret(headers.authorization, route.authorization)) refuse(404, 'authorization_mismatch');
    else if (!METHODS.includes(method)) refuse(405, 'method_not_allowed');
    else void this.#exchange(request, response, route, address?.searchParams ?? [], report);
  }

  async #exchange(
    request: IncomingMessage,
    response: ServerResponse,
    route: Route,
    query: Iterable<[string, string]>,
    report: ReportProxy,
  ): Promise<void> {
    // Aborted by close, by a start that is broken off, or when the response closes, so that an
    // agent that goes away also ends the call upstream. After a normal end the abort comes too
    // late to matter.
    const abort = new AbortController();
    this.#requests.add(abort);
    response.once('close', () => abort.abort());
    let hasStarted = (): void => {};
    const address = new URL(route.upstream.url);
    let facts: Record<string, unknown> = { upstreamUrl: withoutSecrets(address) };
    try {
      const received = await text(request);
      const message = request.method === 'POST' ? jsonIn(received) : undefined;
      const tracked = trackedRequest(message);
      // A start lasts from initialize to the first event with data or, for other answers, to the
      // end of the exchange.
      if (objectIn(message).method === 'initialize') {
        hasStarted = this.#options.starts.begin(route.upstream.key, () => abort.abort());
      }
      const isToolCall = tracked?.method === 'tools/call';
      const body = isToolCall ? (route.aliases.forServer(message) ?? received) : received;
      const headers = upstreamHeaders(request.headers, route.upstream);
      const session = sessionFields(request, message, headers);
      facts = { ...facts, ...session, requestBodyBytes: utf8Length(received), isToolCall };
      report('debug', 'forwarding', facts);

      // Added to the upstream's own query, not put in its place: a=1 there and a=2 from the agent
      // go out as a=1&a=2.
      for (const [name, value] of query) address.searchParams.append(name, value);
      // An empty body becomes undefined, since fetch refuses a GET that has a body, even an empty
      // string.
      const answer = await this.#options.fetchImplementation(address, {
        method: request.method,
        headers,
        body: body || undefined,
        signal: abort.signal,
      });
      report(answer.ok ? 'debug' : 'warn', 'forwarded', { ...facts, ...responseFields(request, answer) });
      const rewriter = tracked && new AnswerRewriter(tracked, route.aliases, this.#options.materialize);
      await this.#forward(answer, response, rewriter, hasStarted);
    } catch (failure) {
      report('error', 'failed', { ...facts, error: describeFailure(failure) });
      // Once the status is out it cannot be changed, and only a broken connection tells the agent
      // that the answer is not whole.
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end();
    } finally {
      // Ends the start for JSON answers and failures, where no event has done so; for all but
      // initialize it does nothing.
      hasStarted();
      this.#requests.delete(abort);
    }
  }

  async #forward(
    answer: Response,
    response: ServerResponse,
    rewriter: AnswerRewriter | undefined,
    hasAnswered: () => void,
  ): Promise<void> {
    // fetch has already undone any compression, so content-encoding would no longer fit the body.
    // The pairs are flattened to name, value, name, value, which keeps repeated names such as
    // set-cookie apart.
    const passed = [...answer.headers].filter(([name]) => !HOP_BY_HOP.has(name) && name !== 'content-encoding');
    response.writeHead(answer.status, passed.flat());
    // The first part of the body may come much later.
    response.flushHeaders();
    const type = answer.headers.get('content-type') ?? '';
    if (rewriter && type.includes('application/json')) {
      const message = await readBody(answer, LONGEST_MESSAGE);
      const text = message.toString();
      const rewritten = await rewriter.rewriteJson(text);
      // Unchanged text goes out as the bytes that came, so that decoding cannot alter them.
      return void response.end(rewritten === text ? message : rewritten);
    }
    const body = Readable.from(answer.body ?? []);
    if (type.includes('text/event-stream')) {
      await pipeline(body, (chunks) => this.#events(chunks, response, rewriter, hasAnswered), response);
    } else await pipeline(body, response);
  }

  /** Only whole events go out, so that a comment can stand between any two writes. */
  async *#events(
    chunks: AsyncIterable<Uint8Array>,
    response: ServerResponse,
    rewriter: AnswerRewriter | undefined,
    hasAnswered: () => void,
  ) {
    const { clock = systemClock } = this.#options;
    // Runs every 30 seconds whether or not events come, and writes to the response past the
    // pipeline. A line that begins with a colon is a comment in an event stream, which clients
    // ignore. Each run replaces stop, so that it cancels the latest timer.
    const showLife = (): void => {
      response.write(': still there\n\n');
      stop = clock.after(SIGN_OF_LIFE_MS, showLife);
    };
    let stop = clock.after(SIGN_OF_LIFE_MS, showLife);
    try {
      for await (const event of eventsIn(chunks)) {
        // The server may leave its stream open.
        if (/^data:/m.test(event)) hasAnswered();
        yield (await rewriter?.rewriteEvent(event)) ?? event;
      }
    } finally {
      // Also reached when the agent leaves or the source fails; a timer left over would go on
      // writing to a finished response.
      stop();
    }
  }

  #observe(server: Server): void {
    server.on('connection', (socket) => {
      const connectionId = ++this.#connections;
      const { remoteAddress, remotePort, localPort } = socket;
      this.#report('debug', 'connection.opened', { connectionId, remoteAddress, remotePort, localPort });
      socket.on('error', (failure) =>
        this.#report('error', 'connection.error', { connectionId, error: describeFailure(failure) }),
      );
      socket.on('close', (hadError) => this.#report('debug', 'connection.closed', { connectionId, hadError }));
    });
    // Node leaves the socket to this listener once there is one, so it has to be closed here.
    server.on('clientError', (failure, socket) => {
      const { remoteAddress, remotePort, localPort } = socket as Socket;
      const error = describeFailure(failure);
      this.#report('error', 'client_error', { remoteAddress, remotePort, localPort, error });
      socket.destroy();
    });
  }
}

function isSameSecret(given: string | undefined, expected: string): boolean {
  const [one, other] = [Buffer.from(given ?? ''), Buffer.from(expected)];
  // timingSafeEqual throws on unequal lengths, so these are compared first. A missing header
  // counts as empty text and fails there.
  return one.length === other.length && timingSafeEqual(one, other);
}

function upstreamHeaders(received: IncomingMessage['headers'], { headers = {} }: McpUpstream): Headers {
  const sent = new Headers();
  for (const [name, value] of Object.entries(received)) {
    // The agent's authorization is its key to this proxy and is of no use upstream.
    if (HOP_BY_HOP.has(name) || name === 'authorization') continue;
    for (const one of [value ?? []].flat()) sent.append(name, one);
  }
  // The order decides: configured headers replace the agent's, and accept-encoding replaces both
  // to ask for an uncompressed answer.
  for (const [name, value] of Object.entries(headers)) sent.set(name, value);
  sent.set('accept-encoding', 'identity');
  return sent;
}
