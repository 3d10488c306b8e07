import type { Protocol } from 'devtools-protocol';
import { delay } from '#app-shared/base/clock.ts';
import type { Size, WindowState } from '../port.ts';
import type { DragStart } from './page-news.ts';
import type { Session } from './pipe.ts';
import type { XDisplay } from './x11.ts';

/** A click on the title bar may tremble. */
const CLICK_RADIUS = 3;

export interface WindowParts {
  /** The browser that the window belongs to, and its one page. */
  readonly browser: Session;
  readonly page: Session;
  readonly processId: number;
  readonly targetId: string;
  readonly windowId: number;
  /** Nothing without a display and its window manager. */
  readonly x: { readonly display: XDisplay; readonly window: number } | undefined;
  /** Lets the page that waits in the window go to this address. */
  readonly go: (url: string) => void;
}

/** What a screen leaves to windows, in the pixels of a page, of which each is `scale` real ones wide. */
export interface ScreenSpace extends Size {
  readonly scale: number;
  readonly left: number;
  readonly top: number;
}

/** A window of the browser as the desktop sees it: where it is, whether it is there at all, what frames it. */
export class BrowserWindow {
  readonly page: Session;
  readonly processId: number;
  readonly targetId: string;
  readonly go: (url: string) => void;
  readonly #parts: WindowParts;

  constructor(parts: WindowParts) {
    this.page = parts.page;
    this.processId = parts.processId;
    this.targetId = parts.targetId;
    this.go = parts.go;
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

  /**
   * Whether the desktop hides it and takes its frame away. Else the frame stays, and moves the window, which is only
   * minimised, and brought back without asking us.
   */
  get isManaged(): boolean {
    return this.#parts.x !== undefined;
  }

  async removeTitleBar(): Promise<void> {
    const { x } = this.#parts;
    await x?.display.removeTitleBar(x.window);
  }

  /** As the page sees it, which must not be on its way to another one meanwhile. */
  async screen(): Promise<ScreenSpace> {
    const place = 'left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight';
    return (await this.evaluate(`({ scale: devicePixelRatio, ${place} })`)) as ScreenSpace;
  }

  /** Until then nobody sees the window. */
  async appear(): Promise<void> {
    const { x } = this.#parts;
    await x?.display.release(x.window);
  }

  async setMinimumSize({ width, height }: Size, { scale }: ScreenSpace): Promise<void> {
    const { x } = this.#parts;
    await x?.display.setMinimumSize(x.window, Math.round(width * scale), Math.round(height * scale));
  }

  async state(): Promise<WindowState> {
    return (await this.bounds()).windowState ?? 'normal';
  }

  async setState(wanted: WindowState): Promise<void> {
    const state = await this.state();
    if (state === wanted) return;
    // Chromium leaves these two only by way of what the window was before.
    const isClosedIn = state === 'minimized' || state === 'fullscreen';
    if (isClosedIn && wanted !== 'normal') await this.#change(state, 'normal');
    await this.#change(state, wanted);
  }

  /** Takes the window from the screen and the task bar; without an X display it is only minimised. */
  async withdraw(): Promise<void> {
    const { x } = this.#parts;
    await (x ? x.display.hide(x.window) : this.setState('minimized'));
  }

  /** Puts the window in front of the others, from wherever it was. */
  async reveal(): Promise<void> {
    const { x, page } = this.#parts;
    await x?.display.show(x.window);
    if ((await this.state()) === 'minimized') await this.setBounds({ windowState: 'normal' });
    await x?.display.activate(x.window);
    await page.send('Page.bringToFront');
  }

  /** Lets the window, or the edges that the user took, follow the pointer until its button is released. */
  async drag({ edges, x, y }: DragStart, least: Size): Promise<void> {
    const { display } = this.#parts.x ?? {};
    if (!display) return;
    const scale = Number(await this.evaluate('devicePixelRatio'));
    const { left = 0, top = 0, width = 0, height = 0 } = await this.bounds();

    const follow = async (byX: number, byY: number): Promise<void> => {
      if (!edges) return this.setBounds({ left: left + byX, top: top + byY });
      const newWidth = Math.max(least.width, width + (edges.includes('e') ? byX : edges.includes('w') ? -byX : 0));
      const newHeight = Math.max(least.height, height + (edges.includes('s') ? byY : edges.includes('n') ? -byY : 0));
      await this.setBounds({
        left: edges.includes('w') ? left + width - newWidth : left,
        top: edges.includes('n') ? top + height - newHeight : top,
        width: newWidth,
        height: newHeight,
      });
    };

    let isMoving = false;
    let last = '';
    for (let isPressed = true; isPressed; await delay(8)) {
      const pointer = await display.pointer();
      isPressed = pointer.isPressed;
      const byX = Math.round(pointer.x / scale - left - x);
      const byY = Math.round(pointer.y / scale - top - y);
      isMoving ||= isPressed && Math.hypot(byX, byY) > CLICK_RADIUS;
      if (!isMoving || last === `${byX},${byY}`) continue;
      last = `${byX},${byY}`;
      await follow(byX, byY);
    }
  }

  /** As if the user pressed the key with this name while the window is in front. */
  async pressKey(keySymbol: number): Promise<void> {
    for (let attempt = 0; attempt < 50 && !(await this.evaluate('document.hasFocus()')); attempt++) await delay(20);
    await this.#parts.x?.display.pressKey(keySymbol);
  }

  async close(): Promise<void> {
    const { browser, targetId } = this.#parts;
    await browser.send('Target.closeTarget', { targetId });
  }

  /** The desktop takes its time, or does not do it at all. */
  async #change(from: WindowState, to: WindowState): Promise<void> {
    await this.setBounds({ windowState: to });
    for (let attempt = 0; attempt < 50 && (await this.state()) === from; attempt++) await delay(10);
  }

  async evaluate(expression: string): Promise<unknown> {
    return (await this.page.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
  }
}
