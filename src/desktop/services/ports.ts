/** What the desktop around the window offers. The host knows these ports only, never the system behind them. */
export interface DesktopServices {
  readonly tray: Tray;
  readonly notices: Notices;
  readonly secrets: Secrets;
  readonly dialogs: Dialogs;
  readonly opener: Opener;
  readonly loginItem: LoginItem;
  readonly power: Power;
  readonly taskbarBadge: TaskbarBadge;
  /** The language of the user's desktop as a language tag, such as "zh-CN". */
  readonly locale: string;
  /** Where the user keeps documents. */
  readonly documentsFolder: string;
  /** Takes the tray icon away and leaves the desktop's buses. */
  close(): Promise<void>;
}

export interface Tray {
  /** Without a desktop that shows such icons the icon is simply not seen; it appears as soon as there is one. */
  create(options: TrayOptions): TrayIcon;
}

export interface TrayOptions {
  /** A PNG picture; the desktop scales it. */
  readonly iconPath: string;
  readonly toolTip: string;
  /** A single click opens it. */
  readonly menu: readonly TrayMenuItem[];
  onDoubleClick(): void;
}

export type TrayMenuItem = 'separator' | TrayMenuAction;

export interface TrayMenuAction {
  readonly label: string;
  readonly enabled: boolean;
  click(): void;
}

export interface TrayIcon {
  setMenu(menu: readonly TrayMenuItem[]): void;
}

export interface Notices {
  isSupported(): boolean;
  create(text: NoticeText): Notice;
}

export interface NoticeText {
  readonly title: string;
  readonly body: string;
}

export type NoticeEvent = 'shown' | 'failed' | 'click' | 'close';

export interface Notice {
  on(event: NoticeEvent, listener: () => void): unknown;
  show(): void;
}

/** Encrypts texts with a key that only the signed-in user of this computer can reach. */
export interface Secrets {
  isAvailable(): boolean;
  /** "basic_text" where the system keeps no secrets: `encrypt` and `decrypt` then refuse. */
  backend(): string;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(encrypted: Uint8Array): Promise<string>;
}

/** Every dialog fails with a `DialogUnavailableError` where the desktop can show none. */
export interface Dialogs {
  /** The chosen paths; none when the user cancelled. */
  open(options: OpenDialogOptions): Promise<string[]>;
  save(options: SaveDialogOptions): Promise<string | undefined>;
  /** Settles when the user has closed the message. */
  showError(message: ErrorMessage): Promise<unknown>;
}

export interface OpenDialogOptions {
  readonly title: string;
  readonly select: 'file' | 'folder';
  readonly multiple?: boolean;
  readonly filters?: readonly FileFilter[];
}

export interface SaveDialogOptions {
  readonly title: string;
  readonly defaultName: string;
  readonly filters?: readonly FileFilter[];
}

export interface FileFilter {
  readonly name: string;
  /** Without their dots. */
  readonly extensions: readonly string[];
}

export interface ErrorMessage {
  readonly title: string;
  readonly message: string;
}

export class DialogUnavailableError extends Error {
  override readonly name = 'DialogUnavailableError';
}

export interface Opener {
  /** Opens a file or folder with its default program: an empty text, or why it did not open. */
  openPath(path: string): Promise<string>;
  /** Shows a file or folder in the file manager; fails when that is not possible. */
  revealPath(path: string): Promise<unknown>;
  /** Opens a web address in the user's browser; fails when that is not possible. */
  openExternal(url: string): Promise<unknown>;
  /** The icon of a program as a PNG data URL; only Windows tells it. */
  programIcon(path: string): Promise<string | undefined>;
}

export interface LoginItem {
  isOpenAtLogin(): Promise<boolean>;
  setOpenAtLogin(openAtLogin: boolean): Promise<void>;
}

/** Each subscription answers the function that ends it. */
export interface Power {
  onSuspend(listener: () => void): () => void;
  onResume(listener: () => void): () => void;
}

export interface TaskbarBadge {
  /** Lays a 16 × 16 PNG picture over the taskbar button of a process, or takes it away. Fails where there is none. */
  setOverlay(processId: number, picture: Uint8Array | undefined, description: string): Promise<void>;
}
