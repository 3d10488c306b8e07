interface SettingsWindow {
  /** The document that the window shows now. */
  readonly page: number | undefined;
  on(event: 'pageLoaded', listener: (page: number) => void): unknown;
}

export interface SettingsOpenerOptions<Window extends SettingsWindow> {
  showMainWindow(): Promise<Window | undefined>;
  /** Tells the page to open its settings; nothing happens when the window is gone. */
  tellPage(window: Window): void;
}

/** Opens the settings from outside the page, as soon as the page has loaded. */
export class SettingsOpener<Window extends SettingsWindow> {
  readonly #options: SettingsOpenerOptions<Window>;
  #loadedPage: number | undefined;
  #isWaiting = false;

  constructor(options: SettingsOpenerOptions<Window>) {
    this.#options = options;
  }

  /** To be called with every main window before its page has loaded. */
  watch(window: Window): void {
    window.on('pageLoaded', (page) => {
      this.#loadedPage = page;
      if (this.#isWaiting) this.#options.tellPage(window);
      this.#isWaiting = false;
    });
  }

  async open(): Promise<void> {
    const window = await this.#options.showMainWindow();
    if (!window) return;
    if (window.page !== undefined && window.page === this.#loadedPage) this.#options.tellPage(window);
    else this.#isWaiting = true;
  }
}
