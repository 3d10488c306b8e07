/** The objects that the bridge places in every page of the program, as the pages see them. */
import type { InputOf, PayloadOf, ResultOf, Stream } from './catalogue.ts';
import type {
  checkoutChannels,
  DesktopChannels,
  folderTrustChannels,
  keptTextChannels,
  secureStorageChannels,
} from './desktop-channels.ts';
import type { OAuthResult } from './desktop-records.ts';
import type { DesktopWorkspaceScope } from './desktop-results.ts';
import type {
  connectorChannels,
  localPluginChannels,
  modelCatalogChannels,
  remoteAccessChannels,
  serverStartChannels,
} from './extension-channels.ts';
import type { LocalCliChatBridge } from './local-cli-chat/bridge.ts';

/**
 * An input that may be undefined becomes an argument that can be left out: string | undefined
 * gives [input?: string], while string gives [input: string].
 */
type Given<Input> = undefined extends Input ? [input?: Input] : [input: Input];
/**
 * An entry without input is sorted out first, so its member takes no argument at all. Given alone
 * would still offer an optional one.
 */
type Arguments<Entry> = Entry extends { input: undefined } ? [] : Given<InputOf<Entry>>;
type Pushed<Entry> = Entry extends { payload: undefined } ? [] : [payload: PayloadOf<Entry>];

/** One entry of a family as a member of its bridge object. A subscription answers the action that ends it. */
type Member<Entry> = Entry extends Stream
  ? (listener: (...payload: Pushed<Entry>) => void) => () => void
  : Entry extends { kind: 'notice' | 'immediate' }
    ? (...input: Arguments<Entry>) => ResultOf<Entry>
    : (...input: Arguments<Entry>) => Promise<ResultOf<Entry>>;

/** A family under the names that its entries have in a page. */
export type BridgeOf<
  Entries,
  Names extends Record<string, keyof Entries> = { [Name in keyof Entries & string]: Name },
> = {
  /**
   * Each page name leads to a key of the family, and that key to the entry whose signature is
   * used: getModelCatalog gives "get", which gives Member of that entry. Without a table of names
   * each entry keeps its own.
   */
  readonly [Name in keyof Names]: Member<Entries[Names[Name]]>;
};

// ---- The extension families ----

export const modelSettingsMembers = {
  getModelCatalog: 'get',
  replaceServerModelCatalog: 'replaceOfficial',
  discoverCustomProviderModels: 'discoverModels',
  testCustomProviderConnection: 'testProviderConnection',
  createCustomProvider: 'createProvider',
  updateCustomProvider: 'updateProvider',
  revealCustomProviderApiKey: 'revealApiKey',
  addCustomModel: 'addModel',
  updateCustomModel: 'updateModel',
  previewDeletion: 'previewDeletion',
  confirmDeletion: 'confirmDeletion',
  subscribeModelCatalog: 'changed',
} as const;
/**
 * The constraint on Names makes a table entry that points to no channel a compile error. The
 * reverse goes unnoticed: a channel missing from the table is simply absent from the bridge.
 */
export type ModelSettingsBridge = BridgeOf<typeof modelCatalogChannels, typeof modelSettingsMembers>;

/**
 * "as const" is needed here: widened to string, the values would no longer count as keys of the
 * channels, and BridgeOf would reject the table.
 */
export const connectorsMembers = {
  getSnapshot: 'get',
  getCustom: 'getCustom',
  setBuiltIn: 'setBuiltIn',
  importCustom: 'importCustom',
  updateCustom: 'updateCustom',
  setCustomEnabled: 'setCustomEnabled',
  deleteCustom: 'deleteCustom',
  refreshCliOwned: 'refreshCliOwned',
  listTools: 'listTools',
  subscribe: 'changed',
} as const;
export type ConnectorsBridge = BridgeOf<typeof connectorChannels, typeof connectorsMembers>;

export const serverStartsMembers = { skip: 'skip', subscribe: 'waitedFor' } as const;
export type ServerStartsBridge = BridgeOf<typeof serverStartChannels, typeof serverStartsMembers>;

export const localPluginsMembers = {
  listStates: 'list',
  getState: 'get',
  install: 'install',
  setEnabled: 'setEnabled',
  update: 'update',
  uninstall: 'uninstall',
  subscribe: 'changed',
} as const;
export type LocalPluginsBridge = BridgeOf<typeof localPluginChannels, typeof localPluginsMembers>;

/**
 * The names here do not decide the form of a member. Whether it takes a listener or answers a
 * promise follows from the channel entry behind it.
 */
export const remoteAccessMembers = {
  onStateChanged: 'stateChanged',
  onAuthenticationRefresh: 'authenticationRefresh',
  getState: 'getState',
  createExchange: 'createExchange',
  setEnabled: 'setEnabled',
  revokeAuthorization: 'revokeAuthorization',
} as const;
export type RemoteAccessBridge = BridgeOf<typeof remoteAccessChannels, typeof remoteAccessMembers>;

// ---- The desktop ----

type Desktop = BridgeOf<DesktopChannels>;

/** Members that the bridge answers itself, or whose arguments it puts into one record. */
interface AdaptedDesktop {
  /** The operating system as Node names it: "win32", "darwin", "linux". */
  getPlatform(): string;
  /** Empty for a file that is not on this computer's disk. */
  getFileLocalPath(file: File): Promise<string>;
  /**
   * The arguments are written by hand, but the answer is taken from the channel, so a changed
   * result there reaches pages without an edit here. The members below do the same, except
   * configureUpdateMock, which states its own.
   */
  checkVendorLogin(
    vendor: 'claude' | 'codex',
    trigger?: 'automatic' | 'manual',
  ): ReturnType<Desktop['checkVendorLogin']>;
  configureUpdateMock(mode: string, percent: number): Promise<void>;
  recordAttachmentLocal(attachmentId: string, localPath: string): ReturnType<Desktop['recordAttachmentLocal']>;
  ensureWorkspace(scope: DesktopWorkspaceScope): ReturnType<Desktop['ensureWorkspace']>;
  cancelDesktopFileOperation(operationId: string): ReturnType<Desktop['cancelDesktopFileOperation']>;
  cancelDesktopFileOperationsForLogout(): ReturnType<Desktop['cancelDesktopFileOperationsForLogout']>;
}
/**
 * Omit removes the channel's own signature before the adapted one is added. Otherwise an interface
 * could not extend both where the two signatures conflict. A member added to AdaptedDesktop
 * therefore replaces its namesake without further steps.
 */
export interface DesktopApi extends Omit<Desktop, keyof AdaptedDesktop>, AdaptedDesktop {}

export interface Varlune {
  readonly oauth: {
    /**
     * Takes separate arguments instead of the single input that BridgeOf would give. The prompt
     * may be null as well as left out, which the other optional arguments do not allow.
     */
    start(provider: string, clientId?: string, prompt?: string | null, redirectUri?: string): Promise<OAuthResult>;
    cancel(): Promise<void>;
  };
  /**
   * No table of names is given, so pages see the entries under their channel names. The same holds
   * for secureStorage, keptText and folderTrust.
   */
  readonly checkout: BridgeOf<typeof checkoutChannels>;
  readonly localCliChat: LocalCliChatBridge;
  readonly modelSettings: ModelSettingsBridge;
  readonly connectors: ConnectorsBridge;
  readonly localPlugins: LocalPluginsBridge;
  readonly remoteAccess: RemoteAccessBridge;
  readonly serverStarts: ServerStartsBridge;
  readonly secureStorage: BridgeOf<typeof secureStorageChannels>;
  readonly keptText: BridgeOf<typeof keptTextChannels>;
  readonly folderTrust: BridgeOf<typeof folderTrustChannels>;
}

/**
 * These members become properties of the window itself, so their names share one space with those
 * of the browser.
 */
export interface PageBridge {
  readonly desktopApi: DesktopApi;
  stopDaemon(): Promise<void>;
  restartDaemon(): Promise<void>;
  /**
   * The answer can be null, which a page has to handle before it connects.
   */
  getDaemonUrl(): Promise<string | null>;
  readonly varlune: Varlune;
}

/**
 * The imports above make this a module, which is what permits a global declaration. Partial makes
 * each member possibly undefined, so a page has to test for desktopApi or varlune before using it.
 */
declare global {
  /** A page that runs outside the desktop shell finds none of them. */
  interface Window extends Partial<PageBridge> {}
}
