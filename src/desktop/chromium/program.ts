import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TlsRelay } from './tls-relay.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError';
}

const KNOWN_NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'];

/** The Chromium that draws the windows: the one that VARLUNE_CHROMIUM names, else the first known one on the PATH. */
export function findBrowser(environment: Environment): string {
  const chosen = environment.VARLUNE_CHROMIUM;
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new BrowserMissingError(`VARLUNE_CHROMIUM names no program: ${chosen}`);
  }
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  const found = KNOWN_NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).find(isProgram);
  if (found) return found;
  throw new BrowserMissingError(
    'Chromium is missing: install the package "chromium" (sudo apt install chromium), or name a program in VARLUNE_CHROMIUM.',
  );
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export interface FlagOptions {
  appId: string;
  profileDirectory: string;
  headless: boolean;
  relay?: TlsRelay;
}

/** Hosts that the browser asks by itself, whatever is switched off. */
const FOREIGN_HOSTS = ['*.google.com', '*.googleapis.com', '*.gstatic.com', '*.gvt1.com', '*.duckduckgo.com'];

const DISABLED_FEATURES = [
  'AutofillServerCommunication',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'Translate',
];

export function browserFlags({ appId, profileDirectory, headless, relay }: FlagOptions): string[] {
  const hostRules = FOREIGN_HOSTS.map((host) => `MAP ${host} ~NOTFOUND`);
  if (relay) hostRules.push(relay.hostRule);
  return [
    `--user-data-dir=${profileDirectory}`,
    `--class=${appId}`,
    headless ? '--headless' : '--ozone-platform=x11',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-gpu',
    '--disable-search-engine-choice-screen',
    '--disable-sync',
    // A hidden window goes on working: sessions run, tokens are renewed.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--deny-permission-prompts',
    '--hide-crash-restore-bubble',
    '--password-store=basic',
    // Only the last flag of this name counts.
    `--disable-features=${DISABLED_FEATURES.join()}`,
    `--host-resolver-rules=${hostRules.join(', ')}`,
    // Certificates with this one key pass unchecked.
    ...(relay ? [`--ignore-certificate-errors-spki-list=${relay.key}`] : []),
    // Chromium refuses its sandbox to the administrator.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
}
