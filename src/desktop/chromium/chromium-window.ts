import { randomUUID } from 'node:crypto';
import { boundedWait, delay } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { CoalescingRunner, SerialQueue } from '#app-shared/base/queues.ts';
import type {
  Bounds,
  PageLoss,
  ShellOptions,
  ShellWindow,
  Size,
  WindowEvents,
  WindowOptions,
  WindowState,
} from '../port.ts';
import type { BrowserWindow, ScreenSpace } from './browser-window.ts';
import { keepStorage } from './kept-storage.ts';
import { Page } from './page.ts';
import type { PageNews } from './page-news.ts';
import { FRAME_SCRIPT, HOST_BINDING, ISOLATED_WORLD, isolatedScript, pageScript } from './page-scripts.ts';
import { drawPicture } from './pictures.ts';
import type { Session } from './pipe.ts';

const LOAD_TIMEOUT_MS = 30_000;
/** A page that is lost again so soon comes back after as long, or when somebody wants to see it. */
const REVIVAL_PAUSE_MS = 30_000;
const F12 = 0xffc9;

type News = { [Name in keyof WindowEvents]: { name: Name; news: WindowEvents[Name] } }[keyof WindowEvents];

let lastPage = 0;

/** One window of the program. It outlives the browser that draws it. */
export class ChromiumWindow implements ShellWindow {
  readonly id: number;
  readonly #options: WindowOptions;
  readonly #shell: ShellOptions;
  readonly #events = new Emitter<News>();
  readonly #stateReader = new CoalescingRunner(() => this.#readState());
  /** The desktop takes its time with each, and the last wish counts. */
  readonly #appearances = new SerialQueue();
  /** Settles when the window shows its page; a new one after the browser was lost. */
  #shown = expectedFrame();
  #targetId: string | undefined;
  #page: Page | undefined;
  #url: string;
  #isOpen = true;
  #isHidden = false;
  /** The desktop has done so. */
  #isWithdrawn = false;
  #isFocused = false;
  #state: WindowState = 'normal';
  #normalBounds: Partial<Bounds>;
  /** The page may go without a question: the host, or the page itself, replaces it. */
  #isLeaving = false;
  #lostPageAt = -Infinity;
  #needsPage = false;

  constructor(id: number, options: WindowOptions, shell: ShellOptions) {
    this.id = id;
    this.#options = options;
    this.#shell = shell;
    this.#url = new URL(options.path, shell.origin).href;
    this.#normalBounds = { ...options.position, ...options.size };
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get isVisible(): boolean {
    return this.#isOpen && !this.#isHidden;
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

  async processId(): Promise<number> {
    return (await this.#shown.promise).processId;
  }

  on<Name extends keyof WindowEvents>(name: Name, listener: (news: WindowEvents[Name]) => void): () => void {
    return this.#events.on((event) => {
      if (event.name === name) listener(event.news as WindowEvents[Name]);
    });
  }

  push(text: string): boolean {
    return this.#page?.push(text) ?? false;
  }

  async show(): Promise<void> {
    await this.#appearances.run(async () => {
      const frame = await this.#shown.promise;
      if (this.#needsPage) await this.reload();
      await frame.reveal();
      this.#noteShown();
    });
    await this.#stateReader.request();
  }

  hide(): Promise<void> {
    return this.#appearances.run(async () => {
      const frame = await this.#shown.promise;
      if (this.#isHidden) return;
      this.#isHidden = true;
      this.#emit('visibility', false);
      await frame.withdraw();
      this.#isWithdrawn = true;
    });
  }

  async setState(state: WindowState): Promise<void> {
    const frame = await this.#shown.promise;
    await frame.setState(state);
    await this.#readState();
    // Not every change of state is one of size, which the page would tell.
    this.#emit('state', this.#state);
  }

  async bounds(): Promise<Bounds> {
    const { left = 0, top = 0, width = 0, height = 0 } = await (await this.#shown.promise).bounds();
    return { x: left, y: top, width, height };
  }

  async setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    await (await this.#shown.promise).setBounds({ left: x, top: y, width, height });
    await this.#stateReader.request();
  }

  async reload(): Promise<void> {
    const { page } = await this.#shown.promise;
    this.#needsPage = false;
    this.#isLeaving = true;
    await page.send('Page.reload');
  }

  /** Chromium opens them only for a key, and closes them with the same. */
  async openDeveloperTools(): Promise<void> {
    const frame = await this.#shown.promise;
    await frame.reveal();
    await frame.pressKey(F12);
  }

  async requestClose(): Promise<void> {
    await (this.#options.onCloseRequest() === 'hide' ? this.hide() : this.close());
  }

  async close(): Promise<void> {
    if (!this.#isOpen) return;
    const frame = await this.#shown.promise;
    this.letGo();
    await frame.close();
  }

  async screenshot(): Promise<Uint8Array> {
    const { page } = await this.#shown.promise;
    return Buffer.from((await page.send('Page.captureScreenshot', { format: 'png' })).data, 'base64');
  }

  async isImage(bytes: Uint8Array): Promise<boolean> {
    return drawPicture((await this.#shown.promise).page, bytes, 'only draw');
  }

  async copyImage(bytes: Uint8Array): Promise<void> {
    const isDrawn = await drawPicture((await this.#shown.promise).page, bytes, 'copy');
    if (!isDrawn) throw new Error('not a picture');
  }

  get #minimumSize(): Size {
    return this.#options.minimumSize ?? { width: 200, height: 100 };
  }

  // What follows is for the shell, not for the host.

  isMadeOf(targetId: string): boolean {
    return this.#targetId === targetId;
  }

  /** Fills an empty browser window with this one, as it was when the browser was lost. */
  async attach(frame: BrowserWindow): Promise<void> {
    this.#targetId = frame.targetId;
    const state = this.#state;
    this.#listen(frame);
    const screen = await this.#prepare(frame);
    // The page takes longer to load than the window to find its place.
    await Promise.all([this.#load(frame), this.#fitFrame(frame, screen)]);
    if (this.#isHidden) await frame.withdraw();
    await frame.appear();
    this.#shown.resolve(frame);
    if (state !== 'normal') await this.setState(state);
    await this.#stateReader.request();
  }

  /** The page may be closed without asking `onCloseRequest`. */
  letGo(): void {
    this.#isLeaving = true;
  }

  losePage(loss: PageLoss): void {
    const isLostAgain = performance.now() - this.#lostPageAt < REVIVAL_PAUSE_MS;
    this.#lostPageAt = performance.now();
    this.#page = undefined;
    this.#needsPage = true;
    this.#emit('pageLost', loss);
    const revive = (): void => void (this.#needsPage && this.reload().catch(() => {}));
    if (isLostAgain) setTimeout(revive, REVIVAL_PAUSE_MS).unref();
    else revive();
  }

  /** The browser is gone; another one will be attached. */
  loseBrowser(loss: PageLoss): void {
    this.#expectFrame();
    this.#targetId = undefined;
    this.#page = undefined;
    this.#isFocused = false;
    this.#emit('pageLost', loss);
  }

  markClosed(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#page = undefined;
    this.#expectFrame();
    this.#shown.reject(new Error('the window is closed'));
    this.#emit('closed', undefined);
  }

  /** Answers a page that waits. Its key proves that it is the one that the window shows. */
  async answerWaitingPage(key: string | undefined, text: string): Promise<string> {
    // The first message of a new page may still be on its way.
    for (let attempt = 0; attempt < 50 && this.#page?.key !== key; attempt++) await delay(10);
    if (!this.#page || this.#page.key !== key) throw new Error('only the page of a window may ask');
    return this.#ask(text, this.#page);
  }

  /** Whoever waits for the old one goes on waiting for the new one. */
  #expectFrame(): void {
    const { resolve } = this.#shown;
    this.#shown = expectedFrame();
    resolve(this.#shown.promise);
  }

  #ask(text: string, { number, url }: Page): Promise<string> {
    return this.#shell.onRequest(text, { window: this, page: number, url, mainFrame: true });
  }

  #listen(frame: BrowserWindow): void {
    const { page: session, targetId } = frame;
    const isMain = ({ frameId }: { frameId: string }): boolean => frameId === targetId;

    const worlds = new Set<number>();
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      if (name === ISOLATED_WORLD && isMain(auxData as { frameId: string })) worlds.add(id);
    });
    session.on('Runtime.executionContextsCleared', () => {
      worlds.clear();
      this.#page = undefined;
    });
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (worlds.has(executionContextId)) this.#take(payload, executionContextId, frame);
    });

    for (const beginning of ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating'] as const) {
      session.on(beginning, (news) => {
        if (isMain(news)) this.#isLeaving = true;
      });
    }
    session.on('Page.frameStoppedLoading', (news) => {
      if (isMain(news)) this.#isLeaving = false;
    });
    session.on('Page.navigatedWithinDocument', (news) => {
      if (this.#page && isMain(news)) this.#page.url = this.#url = news.url;
    });
    session.on('Page.loadEventFired', () => {
      if (this.#page) this.#emit('pageLoaded', this.#page.number);
      // Chromium asks a page before it closes it only when the user has touched it.
      session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#answerLeaving(frame).catch(() => {});
    });
  }

  async #prepare(frame: BrowserWindow): Promise<ScreenSpace> {
    const { page: session } = frame;
    const options = {
      origin: this.#shell.origin,
      channel: randomUUID(),
      ownTitleBar: this.#options.titleBar === false && frame.isManaged,
      systemTitleBar: process.platform !== 'linux' && !this.#shell.headless,
      editMenu: this.#shell.editMenu,
    };
    const isolated = { source: isolatedScript(options), worldName: ISOLATED_WORLD };
    const [screen] = await Promise.all([
      frame.screen(),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('DOM.enable'),
      session.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: ISOLATED_WORLD }),
      keepStorage(session, this.#shell.origin, this.#shell.profileDirectory),
      session.send('Page.addScriptToEvaluateOnNewDocument', isolated),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(options, this.#shell.preload) }),
      this.#keepKeysOfFrames(session),
    ]);
    return screen;
  }

  /** A frame that has a process of its own is out of reach for the scripts of the page around it. */
  #keepKeysOfFrames(session: Session): Promise<void> {
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      this.#keepKeysOf(session.frame(sessionId)).catch(() => {}); // gone meanwhile
    });
    const frames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'iframe' }] };
    return session.send('Target.setAutoAttach', frames);
  }

  async #keepKeysOf(frame: Session): Promise<void> {
    frame.on('Runtime.bindingCalled', ({ payload }) => {
      if ((JSON.parse(payload) as PageNews).kind === 'quit') this.#shell.onQuitRequest?.();
    });
    const script = { source: FRAME_SCRIPT, worldName: ISOLATED_WORLD, runImmediately: true };
    await Promise.all([
      frame.send('Page.enable'),
      frame.send('Runtime.enable'),
      frame.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: ISOLATED_WORLD }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', script),
      this.#keepKeysOfFrames(frame),
    ]);
  }

  async #fitFrame(frame: BrowserWindow, screen: ScreenSpace): Promise<void> {
    if (this.#options.titleBar === false) await frame.removeTitleBar();
    await frame.setMinimumSize(this.#minimumSize, screen);
    const size = { ...this.#options.size, ...this.#normalBounds };
    const { x, y } = { ...middleOf(screen, size), ...this.#normalBounds };
    await frame.setBounds({ left: x, top: y, width: size.width, height: size.height });
  }

  async #load({ page, go }: BrowserWindow): Promise<void> {
    this.#isLeaving = true;
    const loaded = new Promise<void>((resolve, reject) => {
      page.on('Page.domContentEventFired', () => {
        // Not yet for the nothing that the window began with.
        if (this.#page) resolve();
      });
      page.on('Page.frameNavigated', ({ frame: { unreachableUrl } }) => {
        if (unreachableUrl) reject(new Error('the window cannot show its page'));
      });
    });
    go(this.#url);
    await boundedWait(loaded, LOAD_TIMEOUT_MS);
  }

  async #answerLeaving(frame: BrowserWindow): Promise<void> {
    const accept = this.#isLeaving || this.#options.onCloseRequest() === 'close';
    await frame.page.send('Page.handleJavaScriptDialog', { accept });
    if (!accept) await this.hide();
  }

  #take(payload: string, contextId: number, frame: BrowserWindow): void {
    if (payload.startsWith('{')) return this.#takeNews(JSON.parse(payload) as PageNews, contextId, frame);
    const page = this.#page;
    const colon = payload.indexOf(':');
    void page?.answer(payload.slice(0, colon), this.#ask(payload.slice(colon + 1), page));
  }

  #takeNews(news: PageNews, contextId: number, frame: BrowserWindow): void {
    const { page: session } = frame;
    switch (news.kind) {
      case 'started':
        this.#url = news.url;
        this.#page = new Page(session, contextId, { number: ++lastPage, key: news.key, url: news.url });
        return this.#emit('pageStarted', lastPage);
      case 'focus':
        if (news.isFocused === this.#isFocused) return;
        this.#isFocused = news.isFocused;
        return this.#emit('focus', news.isFocused);
      case 'resized':
        this.#stateReader.request().then(
          () => this.#emit('state', this.#state),
          () => {},
        );
        return;
      case 'file':
        void this.#page?.answer(String(news.id), pathOf(session, contextId, news.id));
        return;
      case 'outsideAddress':
        return this.#shell.onOutsideAddress?.(news.url);
      case 'quit':
        return this.#shell.onQuitRequest?.();
      case 'drag':
        frame.drag(news, this.#minimumSize).then(
          () => this.#stateReader.request(),
          () => {}, // closed meanwhile
        );
        return;
      case 'edit':
        session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [news.command] }).catch(() => {});
    }
  }

  async #readState(): Promise<void> {
    const frame = await this.#shown.promise;
    const { windowState = 'normal', left, top, width, height } = await frame.bounds();
    if (windowState === 'normal') this.#normalBounds = { x: left, y: top, width, height };
    if (this.#isWithdrawn && !frame.isManaged && windowState !== 'minimized') this.#noteShown();
    // A hidden window is minimised as well; shown again, it is what it was before.
    if (!this.#isHidden) this.#state = windowState;
  }

  #noteShown(): void {
    if (!this.#isHidden) return;
    this.#isHidden = this.#isWithdrawn = false;
    this.#emit('visibility', true);
  }

  #emit<Name extends keyof WindowEvents>(name: Name, news: WindowEvents[Name]): void {
    this.#events.emit({ name, news } as News);
  }
}

function middleOf(screen: ScreenSpace, { width, height }: Size): { x: number; y: number } {
  const start = (space: number): number => Math.max(0, Math.round(space / 2));
  return { x: screen.left + start(screen.width - width), y: screen.top + start(screen.height - height) };
}

/** It fails when the window is closed, whether somebody waits or not. */
function expectedFrame(): PromiseWithResolvers<BrowserWindow> {
  const expected = Promise.withResolvers<BrowserWindow>();
  expected.promise.catch(() => {});
  return expected;
}

async function pathOf(session: BrowserWindow['page'], contextId: number, fileId: number): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', { expression: `takeFile(${fileId})`, contextId });
  if (!result.objectId) return '';
  return (await session.send('DOM.getFileInfo', { objectId: result.objectId })).path;
}
