import type { DesktopShell, ShellOptions, ShellWindow, WindowOptions } from '../port.ts';
import { Browser, type BrowserOptions } from './browser.ts';
import { ChromiumWindow } from './chromium-window.ts';
import { answerRequests } from './page-requests.ts';
import { findBrowser } from './program.ts';
import { startTlsRelay, type TlsRelay } from './tls-relay.ts';

/** A browser that is lost more often than this within the time does not come back. */
const MOST_RESTARTS = 3;
const RESTART_PERIOD_MS = 60_000;

export class ChromiumShell implements DesktopShell {
  readonly #options: ShellOptions;
  readonly #browserOptions: BrowserOptions;
  readonly #relay: TlsRelay | undefined;
  readonly #windows = new Set<ChromiumWindow>();
  /** Another one after a crash. */
  #browser: Promise<Browser>;
  #debugPort: number | undefined;
  #restarts: number[] = [];
  #lastWindow = 0;
  #isQuitting = false;

  private constructor(options: ShellOptions, browserOptions: BrowserOptions, relay: TlsRelay | undefined) {
    this.#options = options;
    this.#browserOptions = browserOptions;
    this.#relay = relay;
    this.#browser = this.#startBrowser();
  }

  static async start(options: ShellOptions): Promise<ChromiumShell> {
    const { appId, profileDirectory, headless = false, debugPort, environment = process.env, privateHost } = options;
    const program = findBrowser(environment);
    const relay = privateHost && (await startTlsRelay(privateHost));
    const browserOptions = { program, environment, appId, profileDirectory, headless, debugPort, relay };
    const shell = new ChromiumShell(options, browserOptions, relay);
    try {
      await shell.#browser;
    } catch (error) {
      relay?.close();
      throw error;
    }
    return shell;
  }

  get debugPort(): number | undefined {
    return this.#debugPort;
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const browser = await this.#browser;
    const window = new ChromiumWindow(++this.#lastWindow, options, this.#options);
    this.#windows.add(window);
    try {
      await this.#fill(window, browser);
    } catch (error) {
      this.#windows.delete(window);
      throw error;
    }
    return window;
  }

  async quit(): Promise<void> {
    this.#isQuitting = true;
    for (const window of this.#windows) window.letGo();
    const browser = await this.#browser.catch(() => undefined);
    await browser?.end();
    this.#relay?.close();
    this.#closeWindows();
  }

  async #startBrowser(): Promise<Browser> {
    const browser = await Browser.start(this.#browserOptions);
    this.#debugPort = browser.debugPort;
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
    await answerRequests(session, this.#options, (frameId) => this.#windowOf(frameId));
    void browser.gone.then(() => this.#restart(browser));
    return browser;
  }

  async #restart(lost: Browser): Promise<void> {
    if (this.#isQuitting) return;
    const now = performance.now();
    this.#restarts = [...this.#restarts.filter((time) => now - time < RESTART_PERIOD_MS), now];
    for (const window of this.#windows) window.loseBrowser({ reason: 'browser lost', exitCode: lost.exitCode });
    this.#browser = lost.end().then(() => {
      if (this.#restarts.length > MOST_RESTARTS) throw new Error('the browser ends again and again');
      return this.#startBrowser();
    });
    try {
      const browser = await this.#browser;
      for (const window of Array.from(this.#windows)) await this.#fill(window, browser);
    } catch (error) {
      if (this.#isQuitting) return;
      this.#closeWindows();
      this.#options.onLost?.(error as Error);
    }
  }

  async #fill(window: ChromiumWindow, browser: Browser): Promise<void> {
    await window.attach(await browser.openWindow(this.#options.title, window.backgroundColor));
  }

  #windowOf(targetId: string): ChromiumWindow | undefined {
    return Array.from(this.#windows).find((window) => window.isMadeOf(targetId));
  }

  #closeWindows(): void {
    const windows = Array.from(this.#windows);
    this.#windows.clear();
    for (const window of windows) window.markClosed();
  }
}
