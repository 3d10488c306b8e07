import { randomUUID } from 'node:crypto';
import { boundedWait, delay } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/disposables.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { Bounds, ShellOptions, ShellWindow, WindowEvents, WindowOptions, WindowState } from '../port.ts';
import type { BrowserWindow } from './browser.ts';
import { LARGEST_MESSAGE, Page } from './page.ts';
import {
  HOST_BINDING,
  ISOLATED_WORLD,
  isolatedScript,
  type PageNews,
  pageScript,
  type PageScriptOptions,
} from './page-scripts.ts';

export const LINE_PATH = '/-/line';

const LOAD_TIMEOUT_MS = 30_000;

let lastPage = 0;

export class ChromiumWindow implements ShellWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly #shell: ShellOptions;
  readonly #events = new Emitter<{ [Name in keyof WindowEvents]: [Name, WindowEvents[Name]] }[keyof WindowEvents]>();
  readonly #stateReader = new CoalescingRunner(() => this.#readState());
  /** What the window is made of now; another one after the browser has crashed. */
  #frame: BrowserWindow | undefined;
  #windowId = 0;
  #page: Page | undefined;
  #isNavigating = false;
  #isHidden = false;
  #isFocused = false;
  #state: WindowState = 'normal';

  constructor(id: number, options: WindowOptions, shell: ShellOptions) {
    this.id = id;
    this.options = options;
    this.#shell = shell;
  }

  get isOpen(): boolean {
    return this.#frame !== undefined;
  }

  get isVisible(): boolean {
    return this.isOpen && !this.#isHidden;
  }

  get isFocused(): boolean {
    return this.isVisible && this.#isFocused;
  }

  get state(): WindowState {
    return this.#state;
  }

  get page(): number | undefined {
    return this.#page?.number;
  }

  on<Name extends keyof WindowEvents>(event: Name, listener: (news: WindowEvents[Name]) => void): () => void {
    return this.#events.on(([name, news]) => {
      if (name === event) listener(news as WindowEvents[Name]);
    });
  }

  push(text: string): boolean {
    return this.#page?.push(text) ?? false;
  }

  /** Fills an empty browser window. */
  async attach(frame: BrowserWindow): Promise<void> {
    this.#frame = frame;
    this.#listen(frame);
    await this.#prepare(frame);
    await this.#place(frame);
    await this.#load(frame);
  }

  /** The browser window is gone. */
  detach(): void {
    this.#frame = undefined;
    this.#page = undefined;
    this.#isFocused = false;
  }

  emitClosed(): void {
    this.#emit('closed', undefined);
  }

  isMadeOf(targetId: string): boolean {
    return this.#frame?.targetId === targetId;
  }

  /** The page that sent a request with this key. Its first message may still be on the way. */
  async pageWithKey(key: string | undefined): Promise<Page | undefined> {
    for (let attempt = 0; attempt < 100; attempt++) {
      if (this.#page?.key === key) return this.#page;
      await delay(10);
    }
    return undefined;
  }

  async ask(text: string, page: Page): Promise<string> {
    return this.#shell.onRequest(text, { window: this, page: page.number, url: page.url, mainFrame: true });
  }

  async show(): Promise<void> {
    const { browser, session, xWindow } = this.#required();
    if (this.#isHidden && xWindow !== undefined) await browser.display?.show(xWindow);
    if (this.#isHidden || this.#state === 'minimized') await this.#setBrowserBounds({ windowState: 'normal' });
    if (this.#isHidden) {
      this.#isHidden = false;
      this.#emit('visibility', true);
    }
    if (xWindow !== undefined) await browser.display?.activate(xWindow);
    await session.send('Page.bringToFront');
    await this.#stateReader.request();
  }

  async hide(): Promise<void> {
    const { browser, xWindow } = this.#required();
    if (this.#isHidden) return;
    this.#isHidden = true;
    this.#isFocused = false;
    // Minimised first, as only then the page knows that nobody sees it.
    await this.#setBrowserBounds({ windowState: 'minimized' });
    await this.#untilPageIsHidden();
    if (xWindow !== undefined) await browser.display?.hide(xWindow);
    this.#emit('visibility', false);
  }

  async setState(state: WindowState): Promise<void> {
    await this.#stateReader.request();
    if (this.#state === state) return;
    // Chromium goes from one special state to another only by way of the normal one.
    if (state !== 'normal' && this.#state !== 'normal') await this.#setBrowserBounds({ windowState: 'normal' });
    await this.#setBrowserBounds({ windowState: state });
    await this.#stateReader.request();
  }

  async bounds(): Promise<Bounds> {
    const { left = 0, top = 0, width = 0, height = 0 } = await this.#browserBounds();
    return { x: left, y: top, width, height };
  }

  async setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    await this.#setBrowserBounds({ left: x, top: y, width, height });
  }

  async reload(): Promise<void> {
    this.#isNavigating = true;
    await this.#required().session.send('Page.reload');
  }

  async openDeveloperTools(): Promise<void> {}

  async requestClose(): Promise<void> {
    await (this.options.onCloseRequest() === 'hide' ? this.hide() : this.close());
  }

  async close(): Promise<void> {
    const frame = this.#frame;
    if (!frame) return;
    this.#isNavigating = true;
    await frame.browser.pipe.browser.send('Target.closeTarget', { targetId: frame.targetId });
  }

  async screenshot(): Promise<Uint8Array> {
    const { data } = await this.#required().session.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(data, 'base64');
  }

  async pdf(): Promise<Uint8Array> {
    const { data } = await this.#required().session.send('Page.printToPDF', { printBackground: true });
    return Buffer.from(data, 'base64');
  }

  async isImage(): Promise<boolean> {
    return false;
  }

  async copyImage(): Promise<void> {}

  #listen({ session, targetId }: BrowserWindow): void {
    const contexts = new Set<number>();
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = context.auxData as { frameId?: string };
      if (context.name === ISOLATED_WORLD && frameId === targetId) contexts.add(context.id);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      contexts.delete(executionContextId);
      if (this.#page?.contextId === executionContextId) this.#page = undefined;
    });
    session.on('Runtime.executionContextsCleared', () => {
      contexts.clear();
      this.#page = undefined;
    });
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (contexts.has(executionContextId)) this.#take(payload, executionContextId);
    });

    const navigates = ({ frameId }: { frameId: string }): void => {
      if (frameId === targetId) this.#isNavigating = true;
    };
    session.on('Page.frameRequestedNavigation', navigates);
    session.on('Page.frameStartedNavigating', navigates);
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId) this.#isNavigating = false;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (this.#page && frameId === targetId) this.#page.url = url;
    });
    session.on('Page.loadEventFired', () => {
      this.#emit('pageLoaded', undefined as never);
      // Chromium asks before it closes a page only after the user has touched it.
      session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') void this.#answerBeforeUnload().catch(() => {});
    });
  }

  async #prepare({ session, browser, targetId }: BrowserWindow): Promise<void> {
    const options: PageScriptOptions = {
      origin: this.#shell.origin,
      channel: randomUUID(),
      linePath: LINE_PATH,
      largestMessage: LARGEST_MESSAGE,
      ownTitleBar: this.options.titleBar === false,
    };
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('DOM.enable'),
      session.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: ISOLATED_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: isolatedScript(options),
        worldName: ISOLATED_WORLD,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(options, this.#shell.preload) }),
    ]);
    this.#windowId = (await browser.pipe.browser.send('Browser.getWindowForTarget', { targetId })).windowId;
  }

  async #place({ browser: { display }, xWindow }: BrowserWindow): Promise<void> {
    const { position, size, minimumSize, titleBar } = this.options;
    if (display && xWindow !== undefined) {
      if (titleBar === false) await display.removeTitleBar(xWindow);
      if (minimumSize) await display.setMinimumSize(xWindow, minimumSize.width, minimumSize.height);
    }
    await this.setBounds({ ...position, ...size });
  }

  async #load({ session }: BrowserWindow): Promise<void> {
    this.#isNavigating = true;
    const loaded = new Promise<void>((resolve) => session.on('Page.domContentEventFired', () => resolve()));
    const { errorText } = await session.send('Page.navigate', {
      url: new URL(this.options.path, this.#shell.origin).href,
    });
    if (errorText) throw new Error(`the window cannot show its page: ${errorText}`);
    await boundedWait(loaded, LOAD_TIMEOUT_MS);
    // Nobody goes back to the empty page that the window began with.
    await session.send('Page.resetNavigationHistory');
    await this.#stateReader.request();
  }

  async #answerBeforeUnload(): Promise<void> {
    const { session } = this.#required();
    const accept = this.#isNavigating || this.options.onCloseRequest() === 'close';
    await session.send('Page.handleJavaScriptDialog', { accept });
    if (!accept) await this.hide();
  }

  #take(payload: string, contextId: number): void {
    if (payload.startsWith('{')) return this.#takeNews(JSON.parse(payload) as PageNews, contextId);
    const page = this.#page;
    if (!page) return;
    const colon = payload.indexOf(':');
    const id = payload.slice(1, colon);
    const text = payload[0] === 'L' ? page.takeParcel(id) : payload.slice(colon + 1);
    this.#answer(page, id, this.ask(text ?? '', page));
  }

  #answer(page: Page, id: string, work: Promise<string>): void {
    work.then(
      (answer) => page.answer(id, answer),
      (error: unknown) => page.fail(id, error instanceof Error ? error.message : String(error)),
    );
  }

  #takeNews(news: PageNews, contextId: number): void {
    switch (news.kind) {
      case 'started': {
        const { session } = this.#required();
        this.#page = new Page(session, contextId, { number: ++lastPage, key: news.key, url: news.url });
        return this.#emit('pageStarted', lastPage);
      }
      case 'appearance':
        return this.#takeAppearance(news.isFocused);
      case 'file':
        if (this.#page) this.#answer(this.#page, String(news.id), this.#pathOf(news.id, contextId));
        return;
      case 'outsideAddress':
        return this.#shell.onOutsideAddress?.(news.url);
    }
  }

  async #pathOf(fileId: number, contextId: number): Promise<string> {
    const { session } = this.#required();
    const { result } = await session.send('Runtime.evaluate', { expression: `takeFile(${fileId})`, contextId });
    if (!result.objectId) return '';
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId })).path;
  }

  #takeAppearance(isFocused: boolean): void {
    if (isFocused !== this.#isFocused) {
      this.#isFocused = isFocused;
      this.#emit('focus', isFocused);
    }
    this.#stateReader.request().then(
      () => this.#emit('state', this.#state),
      () => {},
    );
  }

  async #readState(): Promise<void> {
    this.#state = (await this.#browserBounds()).windowState ?? 'normal';
  }

  async #untilPageIsHidden(): Promise<void> {
    const { session } = this.#required();
    for (let attempt = 0; attempt < 30; attempt++) {
      const { result } = await session.send('Runtime.evaluate', { expression: 'document.visibilityState' });
      if (result.value === 'hidden') return;
      await delay(10);
    }
  }

  async #browserBounds() {
    const { browser, targetId } = this.#required();
    return (await browser.pipe.browser.send('Browser.getWindowForTarget', { targetId })).bounds;
  }

  async #setBrowserBounds(bounds: {
    left?: number;
    top?: number;
    width?: number;
    height?: number;
    windowState?: WindowState;
  }): Promise<void> {
    await this.#required().browser.pipe.browser.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
  }

  #required(): BrowserWindow {
    if (!this.#frame) throw new Error('the window is closed');
    return this.#frame;
  }

  #emit<Name extends keyof WindowEvents>(name: Name, news: WindowEvents[Name]): void {
    this.#events.emit([name, news] as never);
  }
}
