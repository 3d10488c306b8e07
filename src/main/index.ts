import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createCertificateTrust } from '#desktop/certificate-trust.ts';
import { startDesktopShell, type Sender } from '#desktop/index.ts';
import { createDesktopServices } from '#desktop/services/index.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import { desktopChannels, secureStorageChannels } from '#shared-types/desktop-channels.ts';
import type { SecretTextResult } from '#shared-types/desktop-records.ts';
import { serveDesktopFamily, type DesktopHandlers } from './desktop-channels.ts';
import { SecretBox, SecretError } from './kit/secret-box.ts';
import { PageChannels, pushToPage } from './page-channels.ts';
import { createPageServer } from './page-server.ts';
import { createProvisioning } from './provisioning/index.ts';
import { appHomeDirectory, userDataDirectory } from './varlune-paths.ts';

export interface ProgramOptions {
  serviceOrigin: string;
  /** Where "certs/ca.crt" is looked for, the authority that may vouch for the service. */
  resourcesDirectory?: string;
  headless: boolean;
  debugPort?: number;
}

export interface RunningProgram {
  debugPort: number | undefined;
  ended: Promise<void>;
  quit(): Promise<void>;
}

const PAGES_ORIGIN = 'https://varlune.invalid';
const scriptDirectory = dirname(fileURLToPath(import.meta.url));
const dist = join(scriptDirectory, '../../dist');

export async function startProgram(options: ProgramOptions): Promise<RunningProgram> {
  const { serviceOrigin, resourcesDirectory, headless, debugPort } = options;
  const channels = new PageChannels();
  const trust = createCertificateTrust({
    resourcesDirectory,
    scriptDirectory,
    packageName: 'varlune',
    logToConsole: (level, values) => console[level](...values),
  });
  const service = new URL(serviceOrigin);
  const shell = await startDesktopShell({
    appId: 'varlune',
    title: 'Varlune',
    profileDirectory: join(userDataDirectory('Varlune'), 'pages'),
    origin: PAGES_ORIGIN,
    preload: await readFile(join(dist, 'preload/index.js'), 'utf8'),
    serve: createPageServer({ folder: join(dist, 'pages'), serviceOrigin }),
    onRequest: channels.answer,
    resourceScheme: 'local-cli-resource',
    privateHost:
      service.protocol === 'https:'
        ? { name: service.hostname, port: Number(service.port || 443), trusts: trust.allowsUnknownCertificate }
        : undefined,
    headless,
    debugPort,
  });
  const ended = Promise.withResolvers<void>();
  const window = await shell.openWindow({
    path: '/',
    size: { width: 1280, height: 800 },
    minimumSize: { width: 800, height: 600 },
    titleBar: false,
    onCloseRequest: () => 'hide',
  });
  const provisioning = createProvisioning({
    homeDirectory: homedir(),
    productDirectory: appHomeDirectory(),
    archiveDirectory: join(dist, 'script-runtime'),
    installDaemon: async () => {},
    publish: (stream, payload) => void pushToPage(window, channelOf('desktop', stream), payload),
    hasMainWindow: () => window.isOpen,
  });
  const services = await createDesktopServices({
    appId: 'varlune',
    appName: 'Varlune',
    dataFolder: userDataDirectory('Varlune'),
    startCommand: [process.execPath, ...process.argv.slice(1)],
    environment: process.env,
  });
  const secrets = new SecretBox(services.secrets);
  const isMainWindowSender = (sender: Sender): boolean => sender.window === window && sender.mainFrame;
  serveDesktopFamily(
    channels,
    'secureStorage',
    secureStorageChannels,
    {
      encrypt: (text) => answerSecret(() => secrets.seal(text)),
      decrypt: (text) => answerSecret(() => secrets.open(text)),
    },
    isMainWindowSender,
  );
  const desktop = {
    ...provisioning.operations,
    getAppVersion: () => '1.0.0',
    getHomeDir: () => homedir(),
    minimizeWindow: () => window.setState('minimized'),
    toggleMaximizeWindow: () => window.setState(window.state === 'maximized' ? 'normal' : 'maximized'),
    closeWindow: () => window.requestClose(),
    getWindowState: () => ({ isMaximized: window.state === 'maximized', isSnapped: false }),
  } as unknown as DesktopHandlers<typeof desktopChannels>;
  serveDesktopFamily(channels, 'desktop', desktopChannels, desktop, isMainWindowSender);
  await window.show();
  return {
    debugPort: shell.debugPort,
    ended: ended.promise,
    async quit() {
      await shell.quit();
      await provisioning.close();
      await services.close();
      ended.resolve();
    },
  };
}

async function answerSecret(work: () => Promise<string>): Promise<SecretTextResult> {
  try {
    return { status: 'completed', text: await work() };
  } catch (error) {
    return {
      status: error instanceof SecretError && error.code === 'secure_storage_unavailable' ? 'unavailable' : 'failed',
    };
  }
}
