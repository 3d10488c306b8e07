import { EventEmitter } from 'node:events';
import { Emitter } from '#app-shared/base/emitter.ts';
import type { DesktopServices, Notice, NoticeEvent, NoticeText, TrayMenuItem } from './ports.ts';

/** A desktop for tests: it does what it is told and remembers what it was asked. */
export class FakeDesktop implements DesktopServices {
  menu: readonly TrayMenuItem[] = [];
  readonly shownNotices: FakeNotice[] = [];
  readonly opened: string[] = [];
  readonly errors: string[] = [];
  /** What the user answers to file dialogs; nothing cancels them. */
  chosenPaths: string[] = [];
  hasSecrets = true;
  supportsNotices = true;
  openAtLogin = false;
  readonly suspend = new Emitter<void>();
  readonly resume = new Emitter<void>();
  readonly secondStart = new Emitter<void>();
  doubleClickTray = (): void => {};
  locale = 'en-US';
  documentsFolder = '/documents';

  readonly tray: DesktopServices['tray'] = {
    create: ({ menu, onDoubleClick }) => {
      this.menu = menu;
      this.doubleClickTray = onDoubleClick;
      return { setMenu: (next) => (this.menu = next) };
    },
  };
  readonly notices: DesktopServices['notices'] = {
    isSupported: () => this.supportsNotices,
    create: (text) => new FakeNotice(text, this.shownNotices),
  };
  readonly secrets: DesktopServices['secrets'] = {
    isAvailable: () => this.hasSecrets,
    backend: () => (this.hasSecrets ? 'fake' : 'basic_text'),
    encrypt: async (text) => Buffer.from(text, 'utf8').map((byte) => byte ^ 0x55),
    decrypt: async (encrypted) => Buffer.from(encrypted.map((byte) => byte ^ 0x55)).toString('utf8'),
  };
  readonly dialogs: DesktopServices['dialogs'] = {
    open: async () => this.chosenPaths,
    save: async () => this.chosenPaths[0],
    showError: async ({ message }) => this.errors.push(message),
  };
  readonly opener: DesktopServices['opener'] = {
    openPath: async (path) => {
      this.opened.push(path);
      return '';
    },
    revealPath: async (path) => this.opened.push(path),
    openExternal: async (url) => this.opened.push(url),
    programIcon: async () => undefined,
  };
  readonly loginItem: DesktopServices['loginItem'] = {
    isOpenAtLogin: async () => this.openAtLogin,
    setOpenAtLogin: async (openAtLogin) => void (this.openAtLogin = openAtLogin),
  };
  readonly power: DesktopServices['power'] = {
    onSuspend: (listener) => this.suspend.on(listener),
    onResume: (listener) => this.resume.on(listener),
  };
  readonly taskbarBadge: DesktopServices['taskbarBadge'] = { setOverlay: async () => {} };

  async close(): Promise<void> {}
}

/** Nothing happens to it by itself: the test emits "shown", "click" and the rest. */
class FakeNotice extends EventEmitter<Record<NoticeEvent, []>> implements Notice {
  readonly text: NoticeText;
  readonly #shownNotices: FakeNotice[];

  constructor(text: NoticeText, shownNotices: FakeNotice[]) {
    super();
    this.text = text;
    this.#shownNotices = shownNotices;
  }

  show(): void {
    this.#shownNotices.push(this);
  }
}
