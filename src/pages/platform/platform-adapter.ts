import type { DesktopApi, PageBridge, RemoteAccessBridge, Varlune } from '#shared-types/page-bridge.ts';

/** What a page may ask of the desktop. Outside the desktop shell every member still answers. */
export interface PlatformAdapter extends PassedOn {
  getPlatform(): 'desktop';
  showNotification(title: string, body: string): void;

  readonly localCliChat: Varlune['localCliChat'];
  readonly modelSettings: Varlune['modelSettings'];
  readonly connectors: Varlune['connectors'];
  readonly localPlugins: Varlune['localPlugins'];
  readonly remoteAccess: RemoteAccessApi;

  /** Fails with the reason as its message. */
  startGoogleOAuth(): Promise<GoogleAuthorization>;
  cancelGoogleOAuth(): Promise<void>;
  prepareCheckoutReturn(): ReturnType<Varlune['checkout']['begin']>;
  updateCheckoutReturnExpiry(expiresAt: string | number): Promise<boolean>;
  launchCheckout(url: string): void;

  /** Fails when the program goes on as it is. */
  installUpdate(): Promise<void>;
  exitForMandatoryUpdate(): Promise<void>;

  readFileFromPath(path: string): Promise<File | null>;
  executeLocalFileAction(
    ...input: Abortable<'executeLocalFileAction'>
  ): ReturnType<DesktopApi['executeLocalFileAction']>;
  openWorkspace(...input: Abortable<'openWorkspace'>): ReturnType<DesktopApi['openWorkspace']>;
}

/** Members of the bridge that a page uses as they are. */
type PassedOn = Pick<
  DesktopApi,
  | 'openExternal'
  | 'openLocalPath'
  | 'revealLocalPath'
  | 'getAppVersion'
  | 'getUpdateState'
  | 'checkForUpdate'
  | 'retryUpdateDownload'
  | 'onUpdateStateChanged'
  | 'getCliUpgradeStates'
  | 'requestCliUpgrade'
  | 'onCliUpgradeStateChanged'
  | 'copyPng'
  | 'savePng'
  | 'copyImage'
  | 'saveImageAs'
  | 'recordAttachmentLocal'
  | 'ensureWorkspace'
  | 'cancelDesktopFileOperation'
  | 'cancelDesktopFileOperationsForLogout'
  | 'getFileLocalPath'
  | 'createSupportBundle'
  | 'onSupportBundleProgress'
>;

type Abortable<Name extends 'executeLocalFileAction' | 'openWorkspace'> = [
  request: Parameters<DesktopApi[Name]>[0],
  signal?: AbortSignal,
];

type Subscriptions = 'onStateChanged' | 'onAuthenticationRefresh';
export type RemoteAccessApi = Omit<RemoteAccessBridge, Subscriptions> &
  Partial<Pick<RemoteAccessBridge, Subscriptions>>;

export interface GoogleAuthorization {
  readonly code: string;
  readonly codeVerifier: string;
  readonly redirectUri: string;
}

/** What the bridge has placed in this page; nothing outside the desktop shell. */
export const pageBridge = (): Partial<PageBridge> => globalThis.window ?? {};

let installed: PlatformAdapter | null = null;

export function setPlatformAdapter(adapter: PlatformAdapter): void {
  installed = adapter;
}

export function getPlatformAdapter(): PlatformAdapter {
  if (!installed) throw new Error('PlatformAdapter not initialized. Call setPlatformAdapter() first.');
  return installed;
}

/** For code that may run before the entry has installed the adapter, or without it. */
export const getOptionalPlatformAdapter = (): PlatformAdapter | null => installed;
