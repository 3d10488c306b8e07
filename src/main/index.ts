import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createCertificateTrust } from '#desktop/certificate-trust.ts';
import { startDesktopShell } from '#desktop/index.ts';
import { PageChannels } from './page-channels.ts';
import { createPageServer } from './page-server.ts';
import { userDataDirectory } from './varlune-paths.ts';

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
  await window.show();
  return {
    debugPort: shell.debugPort,
    ended: ended.promise,
    async quit() {
      await shell.quit();
      ended.resolve();
    },
  };
}
