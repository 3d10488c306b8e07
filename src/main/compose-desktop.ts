import { join } from 'node:path';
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
import { type ApplicationExit, backgroundWorkSealed } from './exit/index.ts';
import { watchDiskSpace } from './kit/disk-space.ts';
import { SecretBox } from './kit/secret-box.ts';
import { type ComposedWindow, GOOGLE_SIGN_IN, PAGES_ORIGIN } from './compose-window.ts';
import { createProvisioning } from './provisioning/index.ts';
import type { Publish } from './provisioning/ports.ts';
import { createKeptText } from './kept-text.ts';
import { createSecretOperations } from './secret-operations.ts';
import { BrowserReturns } from './sign-in/index.ts';
import { SupportBundles } from './support/support-bundles.ts';
import { HostTray, SettingsOpener } from './tray/index.ts';
import { BackgroundMaintenanceQueue, FeedUpdater, UpdateManager } from './updates/index.ts';
import { createWindowOperations } from './window/index.ts';

export interface DesktopOptions {
  readonly window: ComposedWindow;
  readonly services: DesktopServices;
  readonly exit: ApplicationExit;
  readonly folders: Folders;
  /** Starts this program: an executable and its arguments. */
  readonly startCommand: readonly string[];
}

export interface ComposedDesktop {
  readonly desktop: Desktop;
  readonly tray: HostTray;
  readonly updates: UpdateManager;
}

/** The shell of the program: each part is made from those above it, and what is made first ends last. */
export function composeDesktop(options: DesktopOptions): ComposedDesktop {
  const { window, services, exit, folders, startCommand } = options;
  const { settings, diagnostics, trust, onlineService, channels, pages, mainWindow, unfinishedWork, quit } = window;
  const { updateFeed } = settings;
  const { locale, dialogs, opener } = services;
  const { version } = product;
  const secrets = new SecretBox(services.secrets);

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

  exit.onExit(() => window.shell.quit());
  exit.onExit(watchDiskSpace(folders.home, () => mainWindow.push(channelOf('desktop', 'onDiskFull'))));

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
    askBeforeQuitWhile: (isUnderWay) => unfinishedWork.watch(isUnderWay),
    diagnostics,
    serveResources: pages.serveResources,
    signedIn: acceptFileActions,
    signedOut: () => fileActions.operations.cancelAll(),
  };
  return { desktop, tray, updates };
}
