/**
 * The desktop shell as the host knows it: windows that show the program's own pages, and a private line to each page.
 * The host never sees which program draws the windows.
 */
export interface DesktopShell {
  /** Settles when the page is there; nobody sees the window before, where the desktop lets us hide it. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** Where a test can drive the pages from outside; only when `ShellOptions.debugPort` asked for it. */
  readonly debugPort: number | undefined;
  /** Closes every window without asking and leaves nothing behind. */
  quit(): Promise<void>;
}

export interface ShellOptions {
  /** The window class; the same as the name of the program's `.desktop` file. */
  readonly appId: string;
  /** Belongs to the shell alone: page storage, caches. Created when missing. */
  readonly profileDirectory: string;
  /** The address of the program's pages, "https://" and a host that nobody else answers for. */
  readonly origin: string;
  /** The text of a script that declares `var preload = { start }`; `start` gets the `PageLine` before any page script. */
  readonly preload: string;
  /** Answers every request for `origin` and `resourceScheme`, of pages and workers alike. */
  serve(request: PageRequest): Promise<PageResponse>;
  /** Answers a page. A failure reaches the page as an `Error` with the same message. */
  onRequest(text: string, sender: Sender): Promise<string>;
  /** A link or a script wanted to leave `origin` or to open a window. It was refused in any case. */
  onOutsideAddress?(url: string): void;
  /** The user pressed the system's keys for quitting a program. Not every desktop has a tray to quit from. */
  onQuitRequest?(): void;
  /** The user wants to see the program again: on macOS, a click on its place in the Dock. */
  onReopen?(): void;
  /** What draws the windows ended by itself and could not be started again. Every window is closed. */
  onLost?(error: Error): void;
  /** A scheme beside `origin` for pictures, without its colon. */
  readonly resourceScheme?: string;
  readonly privateHost?: PrivateHost;
  /** Hosts that the pages have to reach, though the browser is kept from calling its maker there. */
  readonly neededHosts?: readonly string[];
  /** The context menu of text fields and selected text; without it there is none. */
  readonly editMenu?: EditMenuTexts;
  /** Without a display: windows exist, nobody sees them. */
  readonly headless?: boolean;
  /** For tests only, as any local process could then drive the pages. 0 takes a free port. */
  readonly debugPort?: number;
  readonly environment?: Readonly<Record<string, string | undefined>>;
}

/** The one host whose certificate may be vouched for by somebody else than the public authorities. */
export interface PrivateHost {
  readonly name: string;
  readonly port: number;
  /** Asked for the certificate (as PEM text) of that host when the public authorities do not vouch for it. */
  trusts(certificate: string, host: string): boolean;
}

export type EditMenuTexts = Readonly<
  Record<'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'delete' | 'selectAll', string>
>;

export interface PageRequest {
  readonly url: URL;
  readonly method: string;
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
}

export interface PageResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | string;
}

export interface Sender {
  readonly window: ShellWindow;
  /** Which document of the window asked. A reload or a navigation gives a new number, never used before. */
  readonly page: number;
  readonly url: string;
  readonly mainFrame: boolean;
}

export interface WindowOptions {
  readonly path: string;
  /** The middle of the screen when left out. */
  readonly position?: { readonly x: number; readonly y: number };
  readonly size: Size;
  readonly minimumSize?: Size;
  /**
   * False leaves the title bar to the page: `data-window-drag` marks what moves the window, `data-window-no-drag` what
   * does not inside it; the edges resize. Where the desktop keeps its own bar, the page's root has the attribute
   * `data-system-title-bar`.
   */
  readonly titleBar?: boolean;
  /** The window is there, and so may be the first questions of its page at any moment. */
  onCreated?(window: ShellWindow): void;
  /** The user, the desktop or the page asks to close the window. "hide" keeps the page and everything in it. */
  onCloseRequest(): 'hide' | 'close';
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Bounds extends Size {
  readonly x: number;
  readonly y: number;
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowEvents {
  /** Resized, or its state changed. */
  state: WindowState;
  visibility: boolean;
  focus: boolean;
  /** The window begins to show another document; the one before is gone. */
  pageStarted: number;
  pageLoaded: number;
  pageLost: PageLoss;
  closed: undefined;
}

/** The process behind the page ended by itself. The window gets a fresh page, at the latest when it is shown. */
export interface PageLoss {
  readonly reason: string;
  readonly exitCode: number;
}

export interface ShellWindow {
  readonly id: number;
  readonly isOpen: boolean;
  readonly isVisible: boolean;
  readonly isFocused: boolean;
  readonly state: WindowState;
  /** The document that the window shows now, as in `Sender`. */
  readonly page: number | undefined;
  /** To whom the window belongs in the eyes of the desktop. */
  processId(): Promise<number>;
  on<Name extends keyof WindowEvents>(event: Name, listener: (news: WindowEvents[Name]) => void): () => void;

  /** Sends a text to the page. False when there is none, or when it has long stopped taking them. */
  push(text: string): boolean;
  /** Shows the window, restores it when minimised and gives it the focus. */
  show(): Promise<void>;
  hide(): Promise<void>;
  /** "normal" ends the last of the others: a minimised or full-screen window may be maximised again. */
  setState(state: WindowState): Promise<void>;
  bounds(): Promise<Bounds>;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  reload(): Promise<void>;
  openDeveloperTools(): Promise<void>;
  /** Asks `onCloseRequest` first, as a click on the close button does. */
  requestClose(): Promise<void>;
  close(): Promise<void>;

  /** The page as a PNG picture. */
  screenshot(): Promise<Uint8Array>;
  /** Whether the bytes are a picture that can be drawn. */
  isImage(bytes: Uint8Array): Promise<boolean>;
  /** Puts a picture on the clipboard. */
  copyImage(bytes: Uint8Array): Promise<void>;
}
