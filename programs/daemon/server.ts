/*
 * Turns HTTP requests from this computer into calls on the attachments, the support bundles and
 * the workspace folders, and their results into JSON. Each request passes the check for a local
 * caller, then the open routes, then the token, and only then is a body read and a guarded route
 * run. Handlers return an Answer instead of writing to the response, so status, headers and
 * logging are settled in one place.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { ensureWorkspaceRequestCodec, recordLocalRequestCodec } from '#shared-types/desktop-results.ts';
import { isLocalCaller, readBody } from '../kit/loopback.ts';
import { type Attachments, codeOf } from './attachments.ts';
import type { Log } from './log.ts';
import { attachmentRequestCodec, supportBundleRequestCodec } from './requests.ts';
import { refusal, type SupportBundles } from './support-bundles.ts';
import { ensureScopeFolder } from './workspaces.ts';

/**
 * Without a status the answer goes out as 200.
 */
interface Answer {
  status?: number;
  body: unknown;
}

interface DaemonParts {
  attachments: Attachments;
  supportBundles: SupportBundles;
  log: Log;
  workspaces: string;
  /**
   * Called for each request, so a token that the host has just written counts without a restart.
   */
  readToken: () => string;
  health: () => object;
  reloadToken: () => void;
  shutDown: () => void;
}

const BODY_MAXIMUM_BYTES = 1024 * 1024;
const PROGRESS_PATH = /^\/diagnostics\/support-bundle\/([^/]+)\/progress$/;

/**
 * A refusal shows in the HTTP status, while failed() below reports a failed operation with status
 * 200 and an error code in the body.
 */
const refused = (status: number, code: string): Answer => ({ status, body: { ok: false, error: { code } } });
const failed = (errorCode: string): Answer => ({ body: { status: 'failed', errorCode } });

export function createDaemonServer(parts: DaemonParts): Server {
  const { attachments, supportBundles, workspaces, log } = parts;

  /** Everybody on this computer may ask these; they give and take nothing. Without a token nobody could end it. */
  const openRoutes: Record<string, () => Answer> = {
    'GET /health': () => ({ body: parts.health() }),
    'POST /reload-token': () => {
      parts.reloadToken();
      return { body: { ok: true } };
    },
    'POST /shutdown': () => {
      // Put off until the current work is done, so that the answer can be written before the
      // server begins to close.
      setImmediate(parts.shutDown);
      return { body: { ok: true } };
    },
  };

  const routes: Record<string, (body: unknown, signal: AbortSignal) => Answer | Promise<Answer>> = {
    async 'POST /attachments/record-local'(body) {
      const request = recordLocalRequestCodec.safeParse(body);
      if (!request.success) return refused(400, 'invalid_request');
      try {
        const status = await attachments.record(request.data.attachmentId, request.data.localPath);
        return status === 'source_conflict' ? refused(409, status) : { body: { ok: true, data: { status } } };
      } catch (error) {
        const code = codeOf(error);
        // Only an unsafe path is the fault of the caller; any other error code becomes a 500.
        return refused(code === 'path_unsafe' ? 400 : 500, code);
      }
    },

    async 'POST /desktop/workspaces/ensure'(body) {
      const request = ensureWorkspaceRequestCodec.safeParse(body);
      if (!request.success) return refused(400, 'invalid_scope');
      try {
        return { body: { status: 'ready', localPath: await ensureScopeFolder(workspaces, request.data.scope) } };
      } catch (error) {
        return failed(codeOf(error));
      }
    },

    async 'POST /desktop/attachments/resolve'(body, signal) {
      const request = attachmentRequestCodec.safeParse(body);
      if (!request.success) return failed('invalid_request');
      const { context, requestId, download, cancel } = request.data;
      // Cancelling is looked at first, so a request with both cancel and download only cancels.
      if (requestId && cancel) return { body: attachments.cancel(context, requestId) };
      if (requestId && download) return { body: await attachments.download(context, requestId, download, signal) };
      // What is left here is a request id with nothing to do, or a download or cancel without an
      // id.
      if (requestId || download || cancel) return failed('invalid_request');
      // The limit applies to new requests only. Those that name an offer have returned above, so
      // they can still finish or cancel when it is full.
      if (attachments.isFull) return { status: 503, body: { error: { code: 'operation_capacity_exceeded' } } };
      return { body: await attachments.find(context) };
    },

    'POST /diagnostics/support-bundle'(body) {
      const request = supportBundleRequestCodec.safeParse(body);
      if (request.success) return { body: supportBundles.start(request.data) };
      // Object() turns a missing body into an empty object; taking a member from undefined would
      // throw. The id is echoed as it came, unchecked.
      const { requestId } = Object(body) as { requestId?: unknown };
      return { body: { accepted: false, requestId, ...refusal('ValidationError') } };
    },
  };

  const answer = async (request: IncomingMessage, signal: AbortSignal): Promise<Answer> => {
    // The request holds only a path, and URL needs a base to parse it. The host given here is not
    // used.
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost');
    const route = `${request.method} ${pathname}`;
    if (!isLocalCaller(request)) return refused(403, 'forbidden');
    const token = parts.readToken();
    // The empty token is ruled out first, so a machine without a token has no host.
    const isHost = token !== '' && isAuthorized(request, token);
    // Shutdown is open only while there is no token. With one, a stranger falls through to the 401
    // below.
    const isOpen = route !== 'POST /shutdown' || token === '';
    const open = openRoutes[route];
    if (open && (isHost || isOpen)) return open();
    if (!isHost) return refused(401, 'unauthorized');
    const bundle = request.method === 'GET' && PROGRESS_PATH.exec(pathname)?.[1];
    if (bundle) {
      // A cursor that is missing or not a number becomes 0, which returns the events from the
      // start.
      const progress = supportBundles.progress(decodeURIComponent(bundle), Number(searchParams.get('cursor')) || 0);
      return progress ? { body: progress } : refused(404, 'not_found');
    }
    // For an unknown route the optional call skips its arguments too, so the body is not read
    // before the 404.
    return routes[route]?.(await readJson(request), signal) ?? refused(404, 'not_found');
  };

  return createServer((request, response) => {
    if (request.method === 'GET' && request.url === '/' && isLocalCaller(request)) return void response.end(log.text);
    answer(request, untilClosed(response)).then(
      ({ status = 200, body }) => {
        if (status !== 200) log.add(`${request.method} ${request.url} ${status}`);
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
      },
      (error: unknown) => {
        log.add(`${request.method} ${request.url} ${String(error)}`);
        response
          .writeHead(500, { 'content-type': 'application/json' })
          .end('{"ok":false,"error":{"code":"io_failed"}}');
      },
    );
  });
}

function isAuthorized({ headers }: IncomingMessage, token: string): boolean {
  // timingSafeEqual throws when the lengths differ. Digests are 32 bytes each, whatever the caller
  // sent.
  const digest = (text: string): Buffer => createHash('sha256').update(text).digest();
  return timingSafeEqual(digest(headers.authorization ?? ''), digest(`Bearer ${token}`));
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  try {
    return JSON.parse((await readBody(request, BODY_MAXIMUM_BYTES)) ?? '');
  } catch {
    return undefined; // Every route refuses that in its own words.
  }
}

/**
 * "close" also comes after a complete answer, when the abort finds nothing left to stop. If the
 * caller leaves early, it reaches a running download through the route's signal.
 */
function untilClosed(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  response.once('close', () => controller.abort());
  return controller.signal;
}
