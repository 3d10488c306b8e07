import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type CertificateTrust, createCertificateTrust } from '#desktop/certificate-trust.ts';
import { type DesktopShell, startDesktopShell } from '#desktop/index.ts';
import product from '../../package.json' with { type: 'json' };
import type { Folders, OnlineServiceAccess } from './desktop.ts';
import type { ApplicationExit } from './exit/application-exit.ts';
import { UnfinishedWork } from './exit/unfinished-work.ts';
import { noopLocalCliDiagnostics } from './local-cli-chat/diagnostics/local-cli-diagnostics.ts';
import { accessOnlineService, isOnThisComputer, privateHostOf } from './online-service.ts';
import { PageChannels } from './page-channels.ts';
import { PageServer, RESOURCE_SCHEME } from './page-server.ts';
import type { ProvisioningOptions } from './provisioning/index.ts';
import { contextMenuLabels } from './tray/edit-menu-texts.ts';
import { MainWindow } from './window/main-window.ts';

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

export interface WindowOptions {
  readonly settings: BuildSettings;
  readonly exit: ApplicationExit;
  readonly folders: Folders;
  readonly headless: boolean;
  readonly debugPort?: number;
}

export type ComposedWindow = Awaited<ReturnType<typeof composeWindow>>;

export const PAGES_ORIGIN = 'https://varlune.invalid';
export const GOOGLE_SIGN_IN = 'https://accounts.google.com/o/oauth2/v2/auth';

/**
 * The window and what its pages need to be shown at all. Nothing takes longer at a start than the browser, so this comes
 * first and imports little: the rest of the host is loaded while the browser starts.
 */
export async function composeWindow({ settings, exit, folders, headless, debugPort }: WindowOptions) {
  const trust: CertificateTrust = createCertificateTrust({
    resourcesDirectory: settings.authorityFolder,
    scriptDirectory: import.meta.dirname,
    packageName: product.name,
    logToConsole: (level, values) => console[level](...values),
  });
  const onlineService: OnlineServiceAccess = accessOnlineService(settings.serviceOrigin, trust);

  /** The user's own wish. */
  const quit = (): void => {
    if (!unfinishedWork.ask()) exit.request().catch(console.error);
  };
  const channels = new PageChannels();
  const pages = new PageServer({ folder: join(folders.resources, 'pages'), serviceOrigin: onlineService.origin });
  const shell: DesktopShell = await startDesktopShell({
    appId: 'varlune',
    profileDirectory: join(folders.userData, 'pages'),
    origin: PAGES_ORIGIN,
    preload: readFileSync(join(folders.resources, 'preload/index.js'), 'utf8'),
    serve: pages.serve,
    onRequest: channels.answer,
    resourceScheme: RESOURCE_SCHEME,
    privateHost: privateHostOf(onlineService, trust),
    // Of all that know the language, this is made soonest: a date format would keep the browser waiting.
    editMenu: contextMenuLabels(new Intl.PluralRules().resolvedOptions().locale),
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
  const diagnostics = noopLocalCliDiagnostics;
  const mainWindow = new MainWindow({ shell, diagnostics, onClosed: quit });
  const unfinishedWork = new UnfinishedWork(mainWindow);
  return { settings, diagnostics, trust, onlineService, channels, pages, shell, mainWindow, unfinishedWork, quit };
}
