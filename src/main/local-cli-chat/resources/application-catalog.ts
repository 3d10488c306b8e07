/*
 * Finds the programs that can open a file, opens the file with one of them, or hands the choice to
 * the system's own dialog. A script for the platform prints what the system knows; its output is
 * parsed defensively into candidates, which are then put in order and freed of duplicates. Callers
 * get a hash instead of a path as identifier. Nothing is remembered between calls: opening asks
 * the system again and compares hashes, so only a program that the system still names for this
 * file can be started that way.
 */
import { posix, win32 } from 'node:path';
import type { Opener } from '#desktop/services/index.ts';
import { launchProgram, type LaunchOptions } from '#desktop/services/programs.ts';
import type { OpenWithApplication } from '#shared-types/local-cli-chat/local-resources.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { runProgram } from '../../kit/run-program.ts';
import {
  macApplicationIconScript,
  macApplicationsScript,
  macChooseApplicationScript,
  windowsOpenWithScript,
} from './application-scripts.ts';

/**
 * Holds for the list alone, where it also bounds the number of icons fetched; open searches all
 * candidates.
 */
const LISTED_MAXIMUM = 5;
const OUTPUT_MAXIMUM = 128 * 1024;
/**
 * Applies to each script by itself. On macOS the icons are fetched together after the list, so
 * list may take about twice this long.
 */
const SCRIPT_LIMIT_MS = 2000;
/** The user looks for a program. */
const CHOICE_LIMIT_MS = 120_000;

const OSASCRIPT = '/usr/bin/osascript';
const MAC_OPEN = '/usr/bin/open';

interface ApplicationCandidate {
  path: string;
  name: string;
  isDefault: boolean;
}

type Quoting = Pick<LaunchOptions, 'windowsVerbatimArguments'>;

interface ApplicationCatalogOptions {
  platform: NodeJS.Platform;
  /** The output of a program; fails when it does, or takes too long. */
  run(program: string, args: readonly string[], timeoutMs: number): Promise<string>;
  /** Settles when the program has started. */
  launch(program: string, args: readonly string[], quoting?: Quoting): Promise<void>;
  /** The icon of a program as a PNG data URL; asked on Windows only. */
  programIcon: Opener['programIcon'];
}

/** The programs of this computer that open a file, always as the system names them now. */
export class ApplicationCatalog {
  readonly #options: ApplicationCatalogOptions;

  constructor(options: ApplicationCatalogOptions) {
    this.#options = options;
  }

  async list(filePath: string): Promise<{ applications: OpenWithApplication[]; canUseSystemPicker: boolean }> {
    const { platform } = this.#options;
    const candidates = await this.#candidates(filePath);
    const applications = await Promise.all(
      candidates.slice(0, LISTED_MAXIMUM).map(async ({ path, name, isDefault }) => {
        // Caught for each program, since one rejection would otherwise make Promise.all lose the
        // whole list.
        const iconDataUrl = await this.#getIconDataUrl(path).catch(() => undefined);
        return { applicationId: this.#applicationIdOf(path), name, isDefault, ...(iconDataUrl && { iconDataUrl }) };
      }),
    );
    return { applications, canUseSystemPicker: platform === 'darwin' || platform === 'win32' };
  }

  /** False when there is no such program any more. */
  async open(filePath: string, applicationId: string): Promise<boolean> {
    const candidates = await this.#candidates(filePath);
    const chosen = candidates.find(({ path }) => this.#applicationIdOf(path) === applicationId);
    if (!chosen) return false;
    // A failure to launch rejects here; false is kept for an identifier that matches nothing.
    await this.#launchWith(chosen.path, filePath);
    return true;
  }

  /** Lets the user choose among all programs. */
  async openSystemPicker(filePath: string): Promise<boolean | 'cancelled'> {
    const { platform, run, launch } = this.#options;
    if (platform === 'win32') {
      // The dialog takes all that follows for the path, quotation marks around a blank too.
      await launch('rundll32.exe', ['shell32.dll,OpenAs_RunDLL', filePath], { windowsVerbatimArguments: true });
      // Says that the dialog was started, not that the user chose something in it.
      return true;
    }
    if (platform !== 'darwin') return false;
    try {
      // The output ends in a newline, so it is trimmed before it is tested or used as a path.
      const chosen = (await run(OSASCRIPT, [...macChooseApplicationScript, filePath], CHOICE_LIMIT_MS)).trim();
      if (chosen === '') return 'cancelled';
      if (!posix.isAbsolute(chosen)) return false;
      await this.#launchWith(chosen, filePath);
      return true;
    } catch (failure) {
      // AppleScript reports a cancelled dialog as error -128. It is recognised by the text of the
      // failure, so run has to keep the program's error output in its message. Everything else, a
      // failed launch included, gives false.
      return String(failure).includes('(-128)') ? 'cancelled' : false;
    }
  }

  #launchWith(application: string, filePath: string): Promise<void> {
    const { platform, launch } = this.#options;
    // The "--" ends the options, so that a file called "-x.txt" is not taken for one.
    return platform === 'darwin'
      ? launch(MAC_OPEN, ['-a', application, '--', filePath])
      : launch(application, [filePath]);
  }

  async #candidates(filePath: string): Promise<ApplicationCandidate[]> {
    // A script that fails, runs too long or prints something unreadable counts as no programs at
    // all, which makes list empty and open false.
    const found = await this.#namedBySystem(filePath).catch(() => []);
    const candidates = new Map<string, ApplicationCandidate>();
    // The default goes first, so that it survives both the removal of duplicates and the cut in
    // list. The sort is stable and leaves the others in the system's order.
    for (const candidate of found.toSorted((a, b) => Number(b.isDefault) - Number(a.isDefault))) {
      const key = this.#keyOf(candidate.path);
      if (!candidates.has(key))
        candidates.set(key, { ...candidate, name: candidate.name || nameOfPath(candidate.path) });
    }
    return [...candidates.values()];
  }

  async #namedBySystem(filePath: string): Promise<ApplicationCandidate[]> {
    const { platform, run } = this.#options;
    if (platform === 'darwin') {
      return macApplications(await run(OSASCRIPT, [...macApplicationsScript, filePath], SCRIPT_LIMIT_MS));
    }
    // The extension becomes part of the script's text, between single quotes, so only a dot with 1
    // to 16 letters or digits may pass. "B.TXT" gives ".txt"; a file without an extension gives an
    // empty list and no script is run.
    const extension = win32.extname(filePath).toLowerCase();
    if (platform !== 'win32' || !/^\.[a-z\d]{1,16}$/.test(extension)) return [];
    const script = windowsOpenWithScript(extension);
    const options = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];
    // PowerShell takes everything after -Command as the script, so it has to stay the last option.
    return windowsApplications(await run('powershell.exe', [...options, '-Command', script], SCRIPT_LIMIT_MS));
  }

  async #getIconDataUrl(application: string): Promise<string | undefined> {
    const { platform, run, programIcon } = this.#options;
    if (platform === 'win32') return programIcon(application);
    const picture = (await run(OSASCRIPT, [...macApplicationIconScript, application], SCRIPT_LIMIT_MS)).trim();
    // The whole output must look like base64: "aWNvbg==" becomes a data URL, while an empty text
    // or one with a blank gives no icon.
    return /^[a-z\d+/]+={0,2}$/i.test(picture) ? `data:image/png;base64,${picture}` : undefined;
  }

  #applicationIdOf(path: string): string {
    // Built on the same key that removes duplicates, so on Windows "C:\One.exe" and "c:\one.EXE"
    // share one identifier. A change here makes identifiers already handed out match nothing.
    return sha256Hex(`${this.#options.platform}\0${this.#keyOf(path)}`);
  }

  #keyOf(path: string): string {
    return this.#options.platform === 'win32' ? path.toLowerCase() : path;
  }
}

export const createApplicationCatalog = ({ programIcon }: Pick<Opener, 'programIcon'>): ApplicationCatalog =>
  new ApplicationCatalog({ platform: process.platform, run: outputOf, launch, programIcon });

const isText = (value: unknown): value is string => typeof value === 'string';

function macApplications(output: string): ApplicationCandidate[] {
  const { paths, names, defaultPath } = JSON.parse(output) as {
    paths?: unknown;
    names?: unknown;
    defaultPath?: unknown;
  };
  if (!Array.isArray(paths)) return [];
  // A Map of own entries, so that a path can never hit something inherited from Object.prototype.
  const nameOf = new Map(Object.entries(names ?? {}));
  return paths
    .filter((path) => isText(path) && posix.isAbsolute(path))
    .map((path: string) => {
      const name: unknown = nameOf.get(path);
      return { path, name: isText(name) ? name : '', isDefault: path === defaultPath };
    });
}

function windowsApplications(output: string): ApplicationCandidate[] {
  // Accepts a single object as well as an array, as both are flat after this; empty output counts
  // as an empty array. Entries may be null or lack fields, and a bad one is dropped without losing
  // the rest.
  const found = [JSON.parse(output || '[]')].flat() as ({ [Key in keyof ApplicationCandidate]?: unknown } | null)[];
  return found.flatMap((entry) => {
    const { path, name, isDefault } = entry ?? {};
    if (!isText(path) || !win32.isAbsolute(path)) return [];
    return { path, name: isText(name) ? name : '', isDefault: isDefault === true };
  });
}

/**
 * The Windows rules split at "/" as well as at "\", so this serves both platforms: "/A/6.app"
 * gives "6" and "C:\One.exe" gives "One".
 */
const nameOfPath = (path: string): string => win32.basename(path).replace(/\.(?:app|exe)$/i, '');

async function outputOf(program: string, args: readonly string[], timeoutMs: number): Promise<string> {
  const limits = { timeoutMs, maximumBytes: OUTPUT_MAXIMUM, stopWhenFull: true };
  const { end, code, stdout, stderr } = await runProgram({ file: program, args, ...limits });
  // The error output belongs in the message: openSystemPicker looks there for the code of a
  // cancelled dialog.
  if (end !== 'exited' || code !== 0) throw new Error(`${program}: ${end} ${code} ${stderr.toString()}`);
  return stdout.toString();
}

async function launch(program: string, args: readonly string[], quoting?: Quoting): Promise<void> {
  await launchProgram(program, args, { environment: process.env, graceMs: 0, ...quoting });
}
