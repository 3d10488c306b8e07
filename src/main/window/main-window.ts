import { Emitter } from '#app-shared/base/emitter.ts';
import type { DesktopShell, PageLoss, Sender, ShellWindow } from '#desktop/index.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import type { WindowState } from '#shared-types/desktop-records.ts';
import type { DocumentEnd, MainWindowAccess } from '../desktop.ts';
import { errorMessage } from '../kit/errors.ts';
import type { LocalCliDiagnostics } from '../local-cli-chat/diagnostics/index.ts';
import { pushToPage } from '../page-channels.ts';

export interface MainWindowOptions {
  readonly shell: Pick<DesktopShell, 'openWindow'>;
  readonly diagnostics: Pick<LocalCliDiagnostics, 'emit'>;
  /** It is gone for good, not only hidden. On macOS a program goes on without windows. */
  onClosed(): void;
}

/** The one window of the program. Closing it only hides it, until the program ends. */
export class MainWindow implements MainWindowAccess {
  readonly #options: MainWindowOptions;
  readonly #documentEnds = new Emitter<DocumentEnd>();
  readonly #pageLoads = new Emitter<number>();
  #window: ShellWindow | undefined;
  #opening: Promise<ShellWindow> | undefined;

  constructor(options: MainWindowOptions) {
    this.#options = options;
  }

  get current(): ShellWindow | undefined {
    return this.#window?.isOpen ? this.#window : undefined;
  }

  get page(): number | undefined {
    return this.current?.page;
  }

  /** Seen by nobody until it is shown. */
  open(): Promise<ShellWindow> {
    this.#opening ??= this.#open().finally(() => (this.#opening = undefined));
    return this.#opening;
  }

  async show(): Promise<ShellWindow | undefined> {
    try {
      const window = await (this.#opening ?? this.current ?? this.open());
      await window.show();
      return window;
    } catch (error) {
      console.error('[Window]', errorMessage(error));
      return undefined;
    }
  }

  readonly isSender = (sender: Sender): boolean => sender.window === this.current && sender.mainFrame;

  readonly push = (channel: string, ...values: unknown[]): boolean => pushToPage(this.current, channel, ...values);

  onDocumentEnd(listener: (end: DocumentEnd) => void): () => void {
    return this.#documentEnds.on(listener);
  }

  on(_event: 'pageLoaded', listener: (page: number) => void): () => void {
    return this.#pageLoads.on(listener);
  }

  readState(): WindowState {
    return { isMaximized: this.current?.state === 'maximized', isSnapped: false };
  }

  async toggleMaximize(): Promise<void> {
    const isPlain = this.current?.state === 'normal';
    await this.current?.setState(isPlain ? 'maximized' : 'normal');
  }

  async #open(): Promise<ShellWindow> {
    try {
      const window = await this.#options.shell.openWindow({
        path: '/',
        size: { width: 1280, height: 800 },
        minimumSize: { width: 800, height: 600 },
        titleBar: false,
        onCreated: (created) => this.#follow(created),
        onCloseRequest: () => 'hide',
      });
      window.on('pageStarted', () => this.#documentEnds.emit({ windowId: window.id, reason: 'replaced' }));
      // The first page has loaded meanwhile.
      if (window.page !== undefined) this.#pageLoads.emit(window.page);
      this.#pushState();
      return window;
    } catch (error) {
      this.#window = undefined;
      throw error;
    }
  }

  #follow(window: ShellWindow): void {
    this.#window = window;
    const endDocument = (reason: DocumentEnd['reason']) => () =>
      this.#documentEnds.emit({ windowId: window.id, reason });
    window.on('state', () => this.#pushState());
    window.on('pageLoaded', (page) => this.#pageLoads.emit(page));
    window.on('pageLost', (loss) => this.#reportLoss(loss));
    window.on('pageLost', endDocument('lost'));
    window.on('closed', endDocument('closed'));
    if (process.platform !== 'darwin') window.on('closed', this.#options.onClosed);
  }

  #pushState(): void {
    this.push(channelOf('desktop', 'onWindowStateChange'), this.readState());
  }

  #reportLoss(loss: PageLoss): void {
    const { rss, heapTotal, heapUsed, external, arrayBuffers } = process.memoryUsage();
    const mainProcessMemoryBytes = { rss, heapTotal, heapUsed, external, arrayBuffers };
    const report = { level: 'error', event: 'renderer.process.gone', ...loss, mainProcessMemoryBytes } as const;
    console.error('[Window] renderer process gone', report);
    this.#options.diagnostics.emit(report);
  }
}
