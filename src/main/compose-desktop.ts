import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCertificateTrust } from '#desktop/certificate-trust.ts';
import { type DesktopShell, startDesktopShell } from '#desktop/index.ts';
import type { DesktopServices } from '#desktop/services/index.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import {
  checkoutChannels,
  desktopChannels,
  oauthChannels,
  keptTextChannels,
  secureStorageChannels,
} from '#shared-types/desktop-channels.ts';
import product from '../../package.json' with { type: 'json' };
import { askDaemon, createDaemonOperations, DaemonManager } from './daemon/index.ts';
import { serveDesktopFamily } from './desktop-channels.ts';
import {
  createFileActionHandlers,
  createFileBridge,
  createImageOperations,
  createLocalFileOperations,
  fetchAttachmentDownload,
  FileActions,
} from './desktop-files/index.ts';
import type { Desktop, Folders } from './desktop.ts';
import { type ApplicationExit, backgroundWorkSealed, UnfinishedWork } from './exit/index.ts';
import { watchDiskSpace } from './kit/disk-space.ts';
import { SecretBox } from './kit/secret-box.ts';
import { noopLocalCliDiagnostics } from './local-cli-chat/diagnostics/index.ts';
import { accessOnlineService, isOnThisComputer, privateHostOf } from './online-service.ts';
import { PageChannels } from './page-channels.ts';
import { PageServer, RESOURCE_SCHEME } from './page-server.ts';
import { createProvisioning, type ProvisioningOptions } from './provisioning/index.ts';
import type { Publish } from './provisioning/ports.ts';
import { createKeptText } from './kept-text.ts';
import { createSecretOperations } from './secret-operations.ts';
import { BrowserReturns } from './sign-in/index.ts';
import { SupportBundles } from './support/support-bundles.ts';
import { contextMenuLabels, HostTray, SettingsOpener } from './tray/index.ts';
import { BackgroundMaintenanceQueue, FeedUpdater, UpdateManager } from './updates/index.ts';
import { createWindowOperations, MainWindow } from './window/index.ts';

/** Settings of the program itself, which no user changes. */
export interface BuildSettings {
  readonly serviceOrigin: string;
  /** Holds "certs/ca.crt", the authority that may vouch for the service. */
  readonly authorityFolder?: string;
  /** Where releases of the program are published. Without one it never looks for them by itself. */
  readonly updateFeed?: string;
  /** Where the agents come from. Left out, npm asks the registry that it is configured with. */
  readonly packageRegistries?: ProvisioningOptions['registries'];
}

export interface DesktopOptions {
  readonly settings: BuildSettings;
  readonly services: DesktopServices;
  readonly exit: ApplicationExit;
  readonly folders: Folders;
  /** Starts this program: an executable and its arguments. */
  readonly startCommand: readonly string[];
  readonly headless: boolean;
  readonly debugPort?: number;
}

export interface ComposedDesktop {
  readonly desktop: Desktop;
  readonly shell: DesktopShell;
  readonly mainWindow: MainWindow;
  readonly tray: HostTray;
  readonly updates: UpdateManager;
}

const PAGES_ORIGIN = 'https://varlune.invalid';
const GOOGLE_SIGN_IN = 'https://accounts.google.com/o/oauth2/v2/auth';

/** The shell of the program: each part is made from those above it, and what is made first ends last. */
export async function composeDesktop(options: DesktopOptions): Promise<ComposedDesktop> {
  const { settings, services, exit, folders, startCommand, headless, debugPort } = options;
  const { updateFeed } = settings;
  const { locale, dialogs, opener } = services;
  const { version } = product;
  const diagnostics = noopLocalCliDiagnostics;
  const secrets = new SecretBox(services.secrets);

  const trust = createCertificateTrust({
    resourcesDirectory: settings.authorityFolder,
    scriptDirectory: import.meta.dirname,
    packageName: product.name,
    logToConsole: (level, values) => console[level](...values),
  });
  const onlineService = accessOnlineService(settings.serviceOrigin, trust);

  /** The user's own wish. */
  const quit = (): void => {
    if (!unfinishedWork.ask()) exit.request().catch(console.error);
  };
  const maintenance = new BackgroundMaintenanceQueue();
  const updates = new UpdateManager({
    version,
    onlineService,
    updater: updateFeed
      ? new FeedUpdater({ feed: updateFeed, fetch: onlineService.fetch, folder: join(folders.userData, 'updates') })
      : undefined,
    maintenance,
    services,
    startCommand,
    quit: () => exit.request(),
    onStateChanged(state) {
      mainWindow.push(channelOf('desktop', 'onUpdateStateChanged'), state);
      tray.refresh();
    },
  });
  exit.onExit(() => updates.installAtExit());

  const channels = new PageChannels();
  const pages = new PageServer({ folder: join(folders.resources, 'pages'), serviceOrigin: onlineService.origin });
  const shell = await startDesktopShell({
    appId: 'varlune',
    title: 'Varlune',
    backgroundColor: '#F7F7F7',
    profileDirectory: join(folders.userData, 'pages'),
    origin: PAGES_ORIGIN,
    preload: await readFile(join(folders.resources, 'preload/index.js'), 'utf8'),
    serve: pages.serve,
    onRequest: channels.answer,
    resourceScheme: RESOURCE_SCHEME,
    privateHost: privateHostOf(onlineService, trust),
    editMenu: contextMenuLabels(locale),
    neededHosts: isOnThisComputer(onlineService) ? [] : [new URL(GOOGLE_SIGN_IN).hostname],
    onQuitRequest: quit,
    onReopen: () => void mainWindow.show(),
    onLost(error) {
      console.error('[Window]', error.message);
      void exit.force();
    },
    headless,
    debugPort,
  });
  exit.onExit(() => shell.quit());
  const mainWindow = new MainWindow({ shell, diagnostics, onClosed: quit });
  exit.onExit(watchDiskSpace(folders.home, () => mainWindow.push(channelOf('desktop', 'onDiskFull'))));
  const unfinishedWork = new UnfinishedWork(mainWindow);

  const daemon = new DaemonManager({
    productFolder: folders.product,
    releaseFolder: join(folders.resources, 'daemon'),
    serviceOrigin: onlineService.origin,
    runtime: () => provisioning.runtime.nodePath,
    certificateFile: trust.findInternalCaCertificate,
    onChange: () => tray.refresh(),
  });
  exit.onExit(() => daemon.close());

  const publish: Publish = (stream, payload) => {
    mainWindow.push(channelOf('desktop', stream), payload);
    if (stream === 'onCliUpgradeStateChanged') tray.refresh();
  };
  const provisioning = createProvisioning({
    homeDirectory: folders.home,
    productDirectory: folders.product,
    archiveDirectory: join(folders.resources, 'script-runtime'),
    registries: settings.packageRegistries,
    emitDiagnostic: (record) => diagnostics.emit(record),
    installDaemon: () => daemon.ensureInstalled(),
    onReady: () => updates.coordinator.start(),
    publish,
    hasMainWindow: () => mainWindow.current !== undefined,
    runWithMaintenance: (job) => maintenance.run(job),
  });
  exit.onExit(() => provisioning.close());
  provisioning.askAhead();
  exit.onPrepare(backgroundWorkSealed({ mainWindow, maintenance, updates, upgrades: provisioning.upgrades }));

  const daemonLink = { ask: askDaemon, address: () => daemon.address };
  const fileActions = new FileActions({
    ...daemonLink,
    opener,
    fetchDownload: (...request) => fetchAttachmentDownload(onlineService, ...request),
  });
  mainWindow.onDocumentEnd(() => void fileActions.operations.cancelAll());
  const supportBundles = new SupportBundles({
    productFolder: folders.product,
    version,
    locale,
    diagnostics,
    ...daemonLink,
    reachDaemon: () => daemon.reach(),
    onProgress: (event) => void mainWindow.push(channelOf('desktop', 'onSupportBundleProgress'), event),
  });
  const browserReturns = new BrowserReturns({
    authorizationEndpoint: GOOGLE_SIGN_IN,
    openExternal: (url) => opener.openExternal(url),
    readLocale: () => locale,
    checkoutFile: join(folders.userData, 'checkout-return.json'),
  });
  void browserReturns.resumeCheckout();
  exit.onExit(() => browserReturns.close());

  const settingsOpener = new SettingsOpener({
    showMainWindow: async () => (await mainWindow.show()) && mainWindow,
    tellPage: () => void mainWindow.push(channelOf('desktop', 'onTrayOpenSettings')),
  });
  settingsOpener.watch(mainWindow);
  const tray = new HostTray({
    tray: services.tray,
    actions: {
      showWindow: () => void mainWindow.show(),
      restartDaemon: () => void daemon.restart().catch(console.error),
      retryDownload: () => void updates.coordinator.retryDownload(),
      openSettings: () => void settingsOpener.open(),
      quit,
    },
    readMenuInputs: () => ({
      locale,
      updateState: updates.coordinator.getState(),
      isDaemonRunning: daemon.currentStatus.running,
      cliUpgrades: provisioning.upgrades.getAllStates(),
    }),
  });

  const acceptFileActions = (): void => fileActions.operations.accept();
  const desktopHandlers = {
    getAppVersion: () => version,
    getHomeDir: () => folders.home,
    quitApp: () => exit.request(),
    noteUnfinishedWork: (isThere: boolean) => unfinishedWork.note(isThere),
    ...createWindowOperations(mainWindow, services.loginItem),
    ...provisioning.operations,
    ...updates.operations,
    ...createDaemonOperations({ daemon, productFolder: folders.product, onEnrolled: acceptFileActions }),
    ...createLocalFileOperations({ opener, productFolder: folders.product }),
    ...createImageOperations({ dialogs, mainWindow: () => mainWindow.current }),
    ...createFileBridge(daemonLink),
    ...createFileActionHandlers(fileActions),
    createSupportBundle: ({ requestId }: { requestId: string }) => supportBundles.create(requestId),
  };
  serveDesktopFamily(channels, 'desktop', desktopChannels, desktopHandlers, mainWindow.isSender);
  serveDesktopFamily(
    channels,
    'oauth',
    oauthChannels,
    { start: (request) => browserReturns.startSignIn(request), cancel: () => browserReturns.cancelSignIn() },
    mainWindow.isSender,
  );
  serveDesktopFamily(
    channels,
    'checkout',
    checkoutChannels,
    {
      begin: () => browserReturns.beginCheckout(),
      updateExpiresAt: (time) => browserReturns.updateCheckoutExpiry(time),
    },
    mainWindow.isSender,
  );
  serveDesktopFamily(
    channels,
    'secureStorage',
    secureStorageChannels,
    createSecretOperations(secrets),
    mainWindow.isSender,
  );
  const keptText = createKeptText(join(folders.userData, 'kept-text'));
  serveDesktopFamily(channels, 'keptText', keptTextChannels, keptText, mainWindow.isSender);

  const desktop: Desktop = {
    pagesOrigin: PAGES_ORIGIN,
    channels,
    mainWindow,
    services,
    secrets,
    folders,
    onlineService,
    provisioning,
    exit,
    diagnostics,
    serveResources: pages.serveResources,
    signedIn: acceptFileActions,
    signedOut: () => fileActions.operations.cancelAll(),
  };
  return { desktop, shell, mainWindow, tray, updates };
}
