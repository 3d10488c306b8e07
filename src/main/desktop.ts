import type { PageRequest, PageResponse, Sender, ShellWindow } from '#desktop/index.ts';
import type { DesktopServices } from '#desktop/services/index.ts';
import type { SecretBox } from './kit/secret-box.ts';
import type { LocalCliDiagnostics } from './local-cli-chat/diagnostics/index.ts';
import type { PageChannels } from './page-channels.ts';
import type { Provisioning } from './provisioning/index.ts';

/** What the local chat finds when it is composed: the running shell of the program, and where to hang itself in. */
export interface Desktop {
  /** The address below which the program's own pages lie. */
  readonly pagesOrigin: string;
  /** Where the requests of the pages arrive. */
  readonly channels: PageChannels;
  readonly mainWindow: MainWindowAccess;
  /** Notices, taskbar badge, dialogs, openers, power and the language of the user's desktop. */
  readonly services: DesktopServices;
  readonly secrets: SecretBox;
  readonly folders: Folders;
  readonly onlineService: OnlineServiceAccess;
  /** The private script runtime and the agents that can be launched. */
  readonly provisioning: Provisioning;
  readonly exit: ExitHooks;
  /** While this is true the user is asked before he quits. */
  askBeforeQuitWhile(isUnderWay: () => boolean): void;
  readonly diagnostics: LocalCliDiagnostics;
  /** Answers the pages' requests for "local-cli-resource:" addresses and local media; nothing means not found. */
  serveResources(answer: (request: PageRequest) => Promise<PageResponse | undefined>): void;
  /** To be told whenever the main window's page has signed in. */
  signedIn(): void;
  /** The same for the end of an account. */
  signedOut(): Promise<void>;
}

export interface MainWindowAccess {
  /** The open window, seen or hidden. */
  readonly current: ShellWindow | undefined;
  /** Brings the window to the user, a new one when there is none. Nothing when that is not possible (any more). */
  show(): Promise<ShellWindow | undefined>;
  isSender(sender: Sender): boolean;
  /** False when no page is there to receive it. */
  push(channel: string, ...values: unknown[]): boolean;
  /** A document of the window is gone, and with it whatever it was signed in to. */
  onDocumentEnd(listener: (end: DocumentEnd) => void): () => void;
}

export interface DocumentEnd {
  readonly windowId: number;
  readonly reason: 'replaced' | 'lost' | 'closed';
}

export interface Folders {
  readonly home: string;
  /** The product's own folder in the home. */
  readonly product: string;
  /** Where the operating system keeps the program's data of this user. */
  readonly userData: string;
  readonly codexHome: string;
  /** What the program is shipped with beside its code. */
  readonly resources: string;
}

export interface OnlineServiceAccess {
  readonly origin: string;
  /** The origin and the path below which its REST interface lies, without a slash at the end. */
  readonly apiBase: string;
  /** Trusts the internal certificate authority beside the public ones. */
  readonly fetch: typeof fetch;
  /** That authority's certificate as PEM text, for connections that `fetch` does not make. */
  readonly certificateAuthority: string | undefined;
}

export interface ExitHooks {
  /** Has to succeed before anything stops. A failure keeps the program running; the step itself tells the user why. */
  onPrepare(step: ExitPreparation): void;
  /** Stops a service for good. The youngest service stops first, each after the one before. */
  onExit(stop: () => unknown): void;
}

export interface ExitPreparation {
  prepare(): Promise<unknown>;
  /** The program goes on after all. */
  takeBack(): void;
}
