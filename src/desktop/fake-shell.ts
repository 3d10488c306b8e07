import { Emitter } from '#app-shared/base/emitter.ts';
import type {
  Bounds,
  DesktopShell,
  PageLoss,
  PageResponse,
  Sender,
  ShellOptions,
  ShellWindow,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './port.ts';

/** A desktop shell for tests of the host: windows in memory, pages played by the test. */
export class FakeShell implements DesktopShell {
  readonly debugPort: undefined;
  readonly options: ShellOptions;
  readonly windows: FakeWindow[] = [];
  hasQuit = false;

  constructor(options: ShellOptions) {
    this.options = options;
  }

  async openWindow(options: WindowOptions): Promise<FakeWindow> {
    const window = new FakeWindow(this.windows.length + 1, options, this.options);
    this.windows.push(window);
    options.onCreated?.(window);
    return window;
  }

  async quit(): Promise<void> {
    this.hasQuit = true;
    for (const window of this.windows) await window.close();
  }
}

type News = { [Name in keyof WindowEvents]: [Name, WindowEvents[Name]] }[keyof WindowEvents];

let lastPage = 0;

export class FakeWindow implements ShellWindow {
  readonly id: number;
  readonly options: WindowOptions;
  /** What the host pushed to the page that is shown now. */
  pushes: string[] = [];
  copiedImage: Uint8Array | undefined;
  isOpen = true;
  isVisible = true;
  isFocused = true;
  state: WindowState = 'normal';
  page: number | undefined = ++lastPage;
  readonly #shell: ShellOptions;
  readonly #events = new Emitter<News>();
  #bounds: Bounds;

  constructor(id: number, options: WindowOptions, shell: ShellOptions) {
    this.id = id;
    this.options = options;
    this.#shell = shell;
    this.#bounds = { x: 0, y: 0, ...options.position, ...options.size };
  }

  // What a page and its user do.

  /** A request of the page; `sender` lets it come from elsewhere. */
  request(text: string, sender: Partial<Sender> = {}): Promise<string> {
    const url = new URL(this.options.path, this.#shell.origin).href;
    return this.#shell.onRequest(text, { window: this, page: this.page ?? 0, url, mainFrame: true, ...sender });
  }

  fetch(path: string): Promise<PageResponse> {
    const url = new URL(path, this.#shell.origin);
    return this.#shell.serve({ url, method: 'GET', headers: {}, body: new Uint8Array() });
  }

  losePage(loss: PageLoss = { reason: 'crashed', exitCode: 1 }): void {
    this.page = undefined;
    this.#emit('pageLost', loss);
  }

  setFocus(isFocused: boolean): void {
    this.isFocused = isFocused;
    this.#emit('focus', isFocused);
  }

  // What the host does.

  on<Name extends keyof WindowEvents>(event: Name, listener: (news: WindowEvents[Name]) => void): () => void {
    return this.#events.on(([name, news]) => {
      if (name === event) listener(news as WindowEvents[Name]);
    });
  }

  push(text: string): boolean {
    if (!this.isOpen || this.page === undefined) return false;
    this.pushes.push(text);
    return true;
  }

  async show(): Promise<void> {
    this.#requireOpen();
    if (this.page === undefined) await this.reload();
    if (this.state === 'minimized') await this.setState('normal');
    if (!this.isVisible) {
      this.isVisible = true;
      this.#emit('visibility', true);
    }
    this.setFocus(true);
  }

  async hide(): Promise<void> {
    this.#requireOpen();
    if (!this.isVisible) return;
    this.isVisible = false;
    this.#emit('visibility', false);
    this.setFocus(false);
  }

  async processId(): Promise<number> {
    return process.pid;
  }

  async setState(state: WindowState): Promise<void> {
    this.#requireOpen();
    this.state = state;
    this.#emit('state', state);
  }

  async bounds(): Promise<Bounds> {
    return this.#bounds;
  }

  async setBounds(bounds: Partial<Bounds>): Promise<void> {
    this.#requireOpen();
    this.#bounds = { ...this.#bounds, ...bounds };
  }

  async reload(): Promise<void> {
    this.#requireOpen();
    this.pushes = [];
    this.page = ++lastPage;
    this.#emit('pageStarted', this.page);
    this.#emit('pageLoaded', this.page);
  }

  async openDeveloperTools(): Promise<void> {}

  async requestClose(): Promise<void> {
    await (this.options.onCloseRequest() === 'hide' ? this.hide() : this.close());
  }

  async close(): Promise<void> {
    if (!this.isOpen) return;
    this.isOpen = this.isVisible = this.isFocused = false;
    this.page = undefined;
    this.#emit('closed', undefined);
  }

  async screenshot(): Promise<Uint8Array> {
    return PNG_SIGNATURE;
  }

  /** PNG pictures only, told by their first bytes. */
  async isImage(bytes: Uint8Array): Promise<boolean> {
    return PNG_SIGNATURE.every((byte, index) => bytes[index] === byte);
  }

  async copyImage(bytes: Uint8Array): Promise<void> {
    if (!(await this.isImage(bytes))) throw new Error('not a picture');
    this.copiedImage = bytes;
  }

  #emit<Name extends keyof WindowEvents>(name: Name, news: WindowEvents[Name]): void {
    this.#events.emit([name, news] as News);
  }

  #requireOpen(): void {
    if (!this.isOpen) throw new Error('the window is closed');
  }
}

const PNG_SIGNATURE = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
