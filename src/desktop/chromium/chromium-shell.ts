import type { Protocol } from 'devtools-protocol';
import type { DesktopShell, PageResponse, ShellOptions, ShellWindow, WindowOptions } from '../port.ts';
import { Browser } from './browser.ts';
import { ChromiumWindow, LINE_PATH } from './chromium-window.ts';
import { findBrowser } from './program.ts';

type PausedRequest = Protocol.Fetch.RequestPausedEvent;

export class ChromiumShell implements DesktopShell {
  readonly #options: ShellOptions;
  readonly #windows = new Set<ChromiumWindow>();
  #browser: Browser;
  #lastWindow = 0;

  private constructor(options: ShellOptions, browser: Browser) {
    this.#options = options;
    this.#browser = browser;
  }

  static async start(options: ShellOptions): Promise<ChromiumShell> {
    const { appId, profileDirectory, headless = false, debugPort, environment = process.env } = options;
    const program = findBrowser(environment);
    const browser = await Browser.start({
      appId,
      profileDirectory,
      headless,
      debugPort,
      environment,
      program,
      hostRules: [],
    });
    const shell = new ChromiumShell(options, browser);
    await shell.#connect(browser);
    return shell;
  }

  get debugPort(): number | undefined {
    return this.#browser.debugPort;
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const window = new ChromiumWindow(++this.#lastWindow, options, this.#options);
    this.#windows.add(window);
    const frame = await this.#browser.openWindow(this.#options.title, options.backgroundColor ?? '#ffffff');
    await window.attach(frame);
    return window;
  }

  async quit(): Promise<void> {
    await this.#browser.end();
  }

  async #connect({ pipe: { browser } }: Browser): Promise<void> {
    const { origin, resourceScheme } = this.#options;
    browser.on('Fetch.requestPaused', (request) => {
      // The page may have gone before its request is answered.
      this.#handle(request).catch(() => {});
    });
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      const window = this.#windowOf(targetId);
      if (!window) return;
      this.#windows.delete(window);
      window.detach();
      window.emitClosed();
    });
    await browser.send('Fetch.enable', {
      patterns: [
        { urlPattern: `${origin}/*` },
        { urlPattern: '*', resourceType: 'Document' },
        ...(resourceScheme ? [{ urlPattern: `${resourceScheme}:*` }] : []),
      ],
    });
    for (const name of ['loopback-network', 'clipboard-read', 'clipboard-write']) {
      await browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
    }
  }

  async #handle(paused: PausedRequest): Promise<void> {
    const { browser } = this.#browser.pipe;
    const { requestId, request, resourceType, frameId } = paused;
    const url = new URL(request.url);
    const isOwn = request.url.startsWith(`${this.#options.origin}/`);
    if (!isOwn && url.protocol !== `${this.#options.resourceScheme}:`) {
      if (resourceType !== 'Document' || !this.#windowOf(frameId)) {
        await browser.send('Fetch.continueRequest', { requestId });
        return;
      }
      await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      this.#options.onOutsideAddress?.(request.url);
      return;
    }
    const { status, headers, body } = await this.#respond(url, paused);
    await browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body as Uint8Array).toString('base64'),
    });
  }

  async #respond(url: URL, { request, frameId }: PausedRequest): Promise<PageResponse> {
    const body = Buffer.concat((request.postDataEntries ?? []).map(({ bytes }) => Buffer.from(bytes ?? '', 'base64')));
    const headers = Object.fromEntries(
      Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), String(value)]),
    );
    if (url.pathname.startsWith(LINE_PATH)) {
      return this.#answerLine(url, request.method, headers['x-page-key'], frameId, body.toString());
    }
    return this.#options.serve({ url, method: request.method, headers, body });
  }

  async #answerLine(
    url: URL,
    method: string,
    key: string | undefined,
    frameId: string,
    text: string,
  ): Promise<PageResponse> {
    const window = this.#windowOf(frameId);
    const page = await window?.pageWithKey(key);
    const id = url.pathname.slice(LINE_PATH.length + 1);
    if (!window || !page) return { status: 403, headers: {}, body: 'only the page itself may ask' };
    if (method === 'PUT') {
      page.putParcel(id, text);
      return { status: 204, headers: {}, body: '' };
    }
    if (method === 'GET') return { status: 200, headers: {}, body: page.takeParcel(id) ?? '' };
    return window.ask(text, page).then(
      (answer) => ({ status: 200, headers: {}, body: answer }),
      (error: Error) => ({ status: 500, headers: {}, body: error.message }),
    );
  }

  #windowOf(frameId: string): ChromiumWindow | undefined {
    return Array.from(this.#windows).find((window) => window.isMadeOf(frameId));
  }
}
