import type { DesktopShell, ShellOptions, ShellWindow, WindowOptions } from '../port.ts';
import { Browser, type BrowserOptions } from './browser.ts';
import { ChromiumWindow } from './chromium-window.ts';
import { answerRequests } from './page-requests.ts';
import { findBrowser } from './program.ts';
import { startTlsRelay, type TlsRelay } from './tls-relay.ts';

/** A browser that is lost more often than this within the time does not come back. */
const MOST_LOSSES = 3;
const LOSS_PERIOD_MS = 60_000;

export class ChromiumShell implements DesktopShell {
  readonly #options: ShellOptions;
  readonly #browserOptions: BrowserOptions;
  readonly #relay: TlsRelay | undefined;
  readonly #windows = new Set<ChromiumWindow>();
  /** Another one after a crash. Nothing after it has ended with its last window. */
  #browser: Promise<Browser> | undefined;
  #debugPort: number | undefined;
  #losses: number[] = [];
  #lastWindow = 0;
  #isOver = false;

  private constructor(options: ShellOptions, browserOptions: BrowserOptions, relay: TlsRelay | undefined) {
    this.#options = options;
    this.#browserOptions = browserOptions;
    this.#relay = relay;
    this.#browser = this.#startBrowser();
    // Whoever opens a window hears of it.
    this.#browser.catch(() => {});
  }

  /** The browser itself is still on its way then. */
  static async start(options: ShellOptions): Promise<ChromiumShell> {
    const { appId, profileDirectory, headless = false, debugPort, environment = process.env, privateHost } = options;
    const program = findBrowser(environment);
    if (process.platform === 'linux' && !headless && !environment.DISPLAY) {
      throw new Error('There is no display for the window: DISPLAY is not set. With --headless none is needed.');
    }
    const relay = privateHost && (await startTlsRelay(privateHost));
    const { origin, neededHosts } = options;
    const place = { program, environment, appId, profileDirectory, origin };
    const onReopen = (): void => options.onReopen?.();
    return new ChromiumShell(options, { ...place, headless, debugPort, relay, neededHosts, onReopen }, relay);
  }

  get debugPort(): number | undefined {
    return this.#debugPort;
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const browser = await (this.#browser ??= this.#startBrowser());
    const window = new ChromiumWindow(++this.#lastWindow, options, this.#options);
    this.#windows.add(window);
    options.onCreated?.(window);
    try {
      await this.#fill(window, browser);
    } catch (error) {
      this.#windows.delete(window);
      throw error;
    }
    return window;
  }

  async quit(): Promise<void> {
    this.#isOver = true;
    for (const window of this.#windows) window.letGo();
    const browser = await this.#browser?.catch(() => undefined);
    await browser?.end();
    this.#relay?.close();
    const windows = Array.from(this.#windows);
    this.#windows.clear();
    for (const window of windows) window.markClosed();
  }

  async #startBrowser(): Promise<Browser> {
    const browser = await Browser.start(this.#browserOptions);
    const { session } = browser;
    session.on('Target.targetDestroyed', ({ targetId }) => {
      const window = this.#windowOf(targetId);
      if (!window) return;
      this.#windows.delete(window);
      window.markClosed();
    });
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.#windowOf(targetId)?.losePage({ reason: status, exitCode: errorCode });
    });
    try {
      await answerRequests(browser, this.#options, this.#windowOf.bind(this));
    } catch (error) {
      await browser.end();
      throw error;
    }
    this.#debugPort = browser.debugPort;
    void browser.gone.then(() => this.#restart(browser));
    return browser;
  }

  /** A new browser for the same windows. */
  async #restart(lost: Browser): Promise<void> {
    if (this.#isOver) return;
    if (this.#windows.size === 0) return void (this.#browser = undefined);
    for (const window of this.#windows) window.loseBrowser({ reason: 'browser lost', exitCode: lost.exitCode });
    const now = performance.now();
    this.#losses = [...this.#losses.filter((time) => now - time < LOSS_PERIOD_MS), now];
    this.#browser = lost.end().then(() => {
      if (this.#losses.length > MOST_LOSSES) throw new Error('the browser ends again and again');
      return this.#startBrowser();
    });
    let browser: Browser | undefined;
    try {
      browser = await this.#browser;
      for (const window of Array.from(this.#windows)) await this.#fill(window, browser);
    } catch (error) {
      // One that is lost meanwhile is replaced in its turn.
      if (this.#isOver || browser?.isGone) return;
      await this.quit();
      this.#options.onLost?.(error as Error);
    }
  }

  async #fill(window: ChromiumWindow, browser: Browser): Promise<void> {
    await window.attach(await browser.openWindow());
  }

  #windowOf(targetId: string): ChromiumWindow | undefined {
    return Array.from(this.#windows).find((window) => window.isMadeOf(targetId));
  }
}
