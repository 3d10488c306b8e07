import { spawnSync } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TlsRelay } from './tls-relay.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError';
}

/** The last one may be a script that starts a snap. */
const KNOWN_NAMES = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'chromium-browser'];
/** A snap may not write to hidden folders, where its profile is kept. */
const SNAPS = '/snap/bin/';

const WINDOWS_PROGRAMS = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
];
/** macOS hands a clicked link to any running browser of the kind that the user has chosen, which is mostly Chrome. */
const MACOS_PROGRAMS = ['Chromium', 'Microsoft Edge', 'Google Chrome'].map(
  (name) => `Applications/${name}.app/Contents/MacOS/${name}`,
);

/** The Chromium that draws the windows: the one that VARLUNE_CHROMIUM names, else the first known one in its place. */
export function findBrowser(environment: Environment, platform = process.platform): string {
  const chosen = environment.VARLUNE_CHROMIUM;
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new BrowserMissingError(`VARLUNE_CHROMIUM names no program: ${chosen}`);
  }
  const found = usualPlaces(environment, platform).filter(isProgram);
  const best = found.find((path) => !path.includes(SNAPS)) ?? found[0];
  if (best) return best;
  const wanted =
    platform === 'linux' ? 'the package "chromium" (sudo apt install chromium)' : 'Chromium, Chrome or Edge';
  throw new BrowserMissingError(`Chromium is missing: install ${wanted}, or name a program in VARLUNE_CHROMIUM.`);
}

function usualPlaces(environment: Environment, platform: NodeJS.Platform): string[] {
  const within = (folders: (string | undefined)[], names: string[]): string[] =>
    names.flatMap((name) => folders.flatMap((folder) => (folder ? [join(folder, name)] : [])));
  const { ProgramFiles, 'ProgramFiles(x86)': olderProgramFiles, LOCALAPPDATA, HOME, PATH = '' } = environment;
  if (platform === 'win32') return within([ProgramFiles, olderProgramFiles, LOCALAPPDATA], WINDOWS_PROGRAMS);
  if (platform === 'darwin') return within(['/', HOME], MACOS_PROGRAMS);
  return within(PATH.split(delimiter), KNOWN_NAMES);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * Without UTF-8 the browser's storage fails in a folder with other than English letters, and the window stays blank. Nor
 * does the page get a file with such a name.
 */
export function browserEnvironment(environment: Environment, platform = process.platform): Environment {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  if (platform !== 'linux') return environment;
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '') && isInstalled(environment);
  return isUtf8 ? environment : { ...environment, LC_ALL: 'C.UTF-8' };
}

/** Whether this computer has the locale that the environment names. */
function isInstalled(environment: Environment): boolean {
  const env = environment as NodeJS.ProcessEnv;
  const { stdout } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' });
  return !stdout || stdout.startsWith('UTF-8');
}

export interface FlagOptions {
  appId: string;
  profileDirectory: string;
  headless: boolean;
  relay?: TlsRelay;
  neededHosts?: readonly string[];
}

/** Hosts that the browser asks by itself, whatever is switched off. */
const FOREIGN_HOSTS = ['*.google.com', '*.googleapis.com', '*.gstatic.com', '*.gvt1.com', '*.duckduckgo.com'];

const DISABLED_FEATURES = [
  'AutofillServerCommunication',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  // A process for the next page, started when the first one needs the processor most. There is no next page.
  'SpareRendererForSitePerProcess',
  'Translate',
];

export function browserFlags({ appId, profileDirectory, headless, relay, neededHosts = [] }: FlagOptions): string[] {
  const hostRules = [
    ...(relay ? [relay.hostRule] : []),
    ...neededHosts.map((host) => `EXCLUDE ${host}`),
    ...FOREIGN_HOSTS.map((host) => `MAP ${host} ~NOTFOUND`),
  ];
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
    // What the online service answers, messages among it, would outlast the sign-in there.
    '--disk-cache-size=1',
    // A hidden window goes on working: sessions run, tokens are renewed.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    // Else a browser that is killed loses up to minutes of what the pages have stored: the sign-in, the language.
    '--enable-aggressive-domstorage-flushing',
    // The browser's own question for signed-in accounts would go to a host that the pages may need.
    '--gaia-url=https://nowhere.google.com',
    '--deny-permission-prompts',
    '--hide-crash-restore-bubble',
    '--password-store=basic',
    '--use-mock-keychain',
    // On Windows a browser that starts itself anew loses the pipe.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    // Only the last flag of this name counts.
    `--disable-features=${DISABLED_FEATURES.join()}`,
    `--host-resolver-rules=${hostRules.join(', ')}`,
    // Certificates with this one key pass unchecked.
    ...(relay ? [`--ignore-certificate-errors-spki-list=${relay.key}`] : []),
    // Else a bar above every page warns of the flags.
    '--test-type',
    // Chromium refuses its sandbox to the administrator.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}
