import type { Protocol } from 'devtools-protocol';
import type { PageResponse, ShellOptions } from '../port.ts';
import type { Browser } from './browser.ts';
import type { ChromiumWindow } from './chromium-window.ts';
import { LINE_PATH } from './page-scripts.ts';

type PausedRequest = Protocol.Fetch.RequestPausedEvent;

/** The browser hangs up on a command of 100 MB, and the body grows by a third on its way. */
const LARGEST_BODY = 64 * 1024 * 1024;

/** Serves the program's own addresses to pages and workers, and keeps the windows from going anywhere else. */
export async function answerRequests(
  browser: Browser,
  options: ShellOptions,
  windowOf: (frameId: string) => ChromiumWindow | undefined,
): Promise<void> {
  const { session } = browser;
  const { origin, resourceScheme } = options;
  const isOwn = (url: string): boolean =>
    url.startsWith(`${origin}/`) || (resourceScheme !== undefined && url.startsWith(`${resourceScheme}:`));

  const respond = async ({ request, frameId }: PausedRequest): Promise<PageResponse> => {
    const goal = browser.goalOf(request.url);
    if (goal) return { status: 302, headers: { location: await goal }, body: '' };
    const url = new URL(request.url);
    const headers = Object.fromEntries(
      Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), String(value)]),
    );
    const parts = request.postDataEntries ?? [];
    const body = Buffer.concat(parts.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')));
    if (!request.url.startsWith(`${origin}${LINE_PATH}`)) {
      return options.serve({ url, method: request.method, headers, body });
    }
    try {
      const window = windowOf(frameId);
      if (!window) throw new Error('only the page of a window may ask');
      return textResponse(200, await window.answerWaitingPage(headers['x-page-key'], body.toString()));
    } catch (error) {
      return textResponse(500, (error as Error).message);
    }
  };

  const handle = async (paused: PausedRequest): Promise<void> => {
    const { requestId, request, resourceType, frameId } = paused;
    if (isOwn(request.url)) {
      const { status, headers, body } = await respond(paused);
      const bytes = Buffer.from(body as Uint8Array);
      if (bytes.length > LARGEST_BODY) throw new Error(`the answer to ${request.url} is too large`);
      await session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: bytes.toString('base64'),
      });
    } else if (resourceType === 'Document' && windowOf(frameId)) {
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      options.onOutsideAddress?.(request.url);
    } else if (browser.isForeign(frameId)) {
      // Whoever gets the link may find that it works only once.
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else {
      await session.send('Fetch.continueRequest', { requestId });
    }
  };

  session.on('Fetch.requestPaused', (paused) => {
    handle(paused).catch(() => {
      // Nobody hears this when the page has gone meanwhile.
      session.send('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' }).catch(() => {});
    });
  });
  const patterns: Protocol.Fetch.RequestPattern[] = [
    { urlPattern: `${origin}/*` },
    { urlPattern: '*', resourceType: 'Document' },
  ];
  if (resourceScheme) patterns.push({ urlPattern: `${resourceScheme}:*` });
  await session.send('Fetch.enable', { patterns });
  // The program's own services answer on this computer; pictures go to and come from the clipboard.
  const grant = async (name: string): Promise<void> => {
    const granted = session.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
    // A version that does not know a permission asks for none.
    await granted.catch(() => {});
  };
  await Promise.all(['loopback-network', 'clipboard-read', 'clipboard-write'].map(grant));
}

const textResponse = (status: number, body: string): PageResponse => ({
  status,
  headers: { 'content-type': 'text/plain; charset=utf-8' },
  body,
});
