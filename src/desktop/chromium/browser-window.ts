import type { Protocol } from 'devtools-protocol';
import { delay } from '#app-shared/base/clock.ts';
import type { Size } from '../port.ts';
import type { Session } from './pipe.ts';
import type { XDisplay } from './x11.ts';

export interface WindowParts {
  /** The browser that the window belongs to, and its one page. */
  readonly browser: Session;
  readonly page: Session;
  readonly targetId: string;
  readonly windowId: number;
  /** Nothing without a display and its window manager. */
  readonly x: { readonly display: XDisplay; readonly window: number } | undefined;
}

/** A window of the browser as the desktop sees it: where it is, whether it is there at all, what frames it. */
export class BrowserWindow {
  readonly page: Session;
  readonly targetId: string;
  readonly #parts: WindowParts;

  constructor(parts: WindowParts) {
    this.page = parts.page;
    this.targetId = parts.targetId;
    this.#parts = parts;
  }

  async bounds(): Promise<Protocol.Browser.Bounds> {
    const { browser, targetId } = this.#parts;
    return (await browser.send('Browser.getWindowForTarget', { targetId })).bounds;
  }

  async setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { browser, windowId } = this.#parts;
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async removeTitleBar(): Promise<void> {
    const { x } = this.#parts;
    await x?.display.removeTitleBar(x.window);
  }

  async setMinimumSize({ width, height }: Size): Promise<void> {
    const { x } = this.#parts;
    if (!x) return;
    const scale = Number(await this.evaluate('devicePixelRatio'));
    await x.display.setMinimumSize(x.window, Math.round(width * scale), Math.round(height * scale));
  }

  /** Takes the window from the screen and the task bar; without an X display it is only minimised. */
  async withdraw(): Promise<void> {
    const { x } = this.#parts;
    // Minimised first, as only then the page knows that nobody sees it.
    await this.setBounds({ windowState: 'minimized' });
    for (let attempt = 0; attempt < 30; attempt++) {
      if ((await this.evaluate('document.visibilityState')) === 'hidden') break;
      await delay(10);
    }
    await x?.display.hide(x.window);
  }

  /** Puts the window in front of the others, from wherever it was. */
  async reveal(): Promise<void> {
    const { x, page } = this.#parts;
    await x?.display.show(x.window);
    if ((await this.bounds()).windowState === 'minimized') await this.setBounds({ windowState: 'normal' });
    await x?.display.activate(x.window);
    await page.send('Page.bringToFront');
  }

  /** As if the user pressed the key with this name while the window is in front. */
  async pressKey(keySymbol: number): Promise<void> {
    await this.#parts.x?.display.pressKey(keySymbol);
  }

  async close(): Promise<void> {
    const { browser, targetId } = this.#parts;
    await browser.send('Target.closeTarget', { targetId });
  }

  async evaluate(expression: string): Promise<unknown> {
    return (await this.page.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
  }
}
