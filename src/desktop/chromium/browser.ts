import { spawn, type ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { boundedWait, delay, TimeoutError } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { launchProgram } from '../services/programs.ts';
import { prepareProfile } from './browser-profile.ts';
import { BrowserWindow } from './browser-window.ts';
import { handOver } from './hand-over.ts';
import { Pipe, type Session } from './pipe.ts';
import { browserEnvironment, browserFlags, type Environment, type FlagOptions } from './program.ts';
import type { XDisplay } from './x11.ts';

export interface BrowserOptions extends FlagOptions {
  /** Of the program's pages. Its own windows begin there. */
  origin: string;
  program: string;
  environment: Environment;
  debugPort?: number;
  onReopen?(): void;
}

const START_TIMEOUT_MS = 30_000;
const NEXT_START_MS = 200;
const END_TIMEOUT_MS = 5000;
const LAST_WORDS_MS = 50;
/** The codes with which the program ends when the browser that runs already has taken the request. */
const HANDED_OVER = process.platform === 'win32' ? [0, 24] : [0];
/** The same, or it could not reach that browser. */
const PROFILE_IN_USE = [...HANDED_OVER, 21];
const COMPLAINTS_KEPT = 16 * 1024;
/** It ends the same way where it may not write: one that comes as a snap is kept out of hidden folders. */
const SHUT_OUT = /Failed to create .+: (?:Permission denied|Read-only file system)/;

/** One running browser process. */
export class Browser {
  readonly session: Session;
  /** Settles when the process is gone, or at least its pipe. */
  readonly gone: Promise<void>;
  readonly debugPort: number | undefined;
  readonly #options: BrowserOptions;
  readonly #process: ChildProcess;
  readonly #pipe: Pipe;
  readonly #display: XDisplay | undefined;
  readonly #opening = new SerialQueue();
  readonly #launchers = new Set<ChildProcess>();
  /** The window that the host has asked for last, until it is there. */
  #expected: { url: string; take(targetId: string): void } | undefined;
  readonly #foreign = new Set<string>();
  /** Where the host's windows go as soon as they are ready, by the address that they begin with. */
  readonly #goals = new Map<string, Promise<string>>();

  private constructor(parts: {
    options: BrowserOptions;
    process: ChildProcess;
    pipe: Pipe;
    display: XDisplay | undefined;
    debugPort: number | undefined;
  }) {
    this.#options = parts.options;
    this.#process = parts.process;
    this.#pipe = parts.pipe;
    this.#display = parts.display;
    this.debugPort = parts.debugPort;
    this.session = parts.pipe.browser;
    this.gone = parts.pipe.closed;
  }

  /** Waits for the browser of a run that was killed to end, and gives one that does not answer a second chance. */
  static async start(options: BrowserOptions): Promise<Browser> {
    const limit = Date.now() + 2 * START_TIMEOUT_MS;
    for (;;) {
      const browser = await Browser.#startOnce(options).catch((error: unknown) => {
        if (!(error instanceof TimeoutError) || Date.now() >= limit) throw error;
      });
      if (browser) return browser;
      if (Date.now() >= limit) throw new Error('the browser of the last run does not end');
      await delay(NEXT_START_MS);
    }
  }

  /** Answers nothing when a browser that still runs on the profile has taken the request: that of a run just killed. */
  static async #startOnce(options: BrowserOptions): Promise<Browser | undefined> {
    const { profileDirectory, environment, headless } = options;
    // At once, so that the browser starts before the caller goes on to something long.
    prepareProfile(profileDirectory);
    const portFile = join(profileDirectory, 'DevToolsActivePort');
    rmSync(portFile, { force: true });

    // One that came with the browser would show itself, and its page, before the host can do anything about it.
    const flags = ['--no-startup-window'];
    if (options.debugPort !== undefined) flags.push(`--remote-debugging-port=${options.debugPort}`);
    const process = launch(options, flags);
    const connecting = headless ? undefined : connectToDisplayOf(environment);
    const pipe = new Pipe(process.stdio[3] as Writable, process.stdio[4] as Readable);
    try {
      const failure = failureOf(process, PROFILE_IN_USE);
      // A pipe that breaks says less than the end of the process.
      const answer = pipe.browser.sendPatiently('Browser.getVersion').catch(() => failure);
      const handedOver = Promise.all([endWith(PROFILE_IN_USE, process), pipe.closed])
        .then(() => delay(2 * LAST_WORDS_MS))
        .then(() => false);
      const isOurs = Promise.race([answer.then(() => true), failure, handedOver]);
      if (!(await boundedWait(isOurs, START_TIMEOUT_MS))) {
        void connecting?.then((display) => display?.close());
        return undefined;
      }
      const debugPort = options.debugPort === 0 ? await readPort(portFile) : options.debugPort;
      const display = await connecting;
      const browser = new Browser({ options, process, pipe, display, debugPort });
      await browser.#closeForeignWindows();
      return browser;
    } catch (error) {
      void connecting?.then((display) => display?.close());
      await end(process);
      throw error;
    }
  }

  get isGone(): boolean {
    return this.#pipe.isClosed;
  }

  /** -1 when a signal ended it. */
  get exitCode(): number {
    return this.#process.exitCode ?? -1;
  }

  /** Whether the browser has opened this page by itself. It is being closed. */
  isForeign(targetId: string): boolean {
    return this.#foreign.has(targetId);
  }

  /** Where the new window goes that has asked for this address; nothing for every other address. */
  goalOf(url: string): Promise<string> | undefined {
    return this.#goals.get(url);
  }

  /** Opens a window whose page waits. One at a time, so that each can be told from the others. */
  openWindow(): Promise<BrowserWindow> {
    return this.#opening.run(async () => {
      const caught = this.#display?.catchNext(this.#options.appId);
      const url = `${this.#options.origin}/-/window?${randomUUID()}`;
      const { promise: goal, resolve: go } = Promise.withResolvers<string>();
      this.#goals.set(url, goal);
      const targetId = await this.#openTarget(url);
      const { sessionId } = await this.session.send('Target.attachToTarget', { targetId, flatten: true });
      const { windowId } = await this.session.send('Browser.getWindowForTarget', { targetId });
      const display = this.#display;
      const window = caught && (await boundedWait(caught, START_TIMEOUT_MS).catch(() => undefined));
      return new BrowserWindow({
        browser: this.session,
        page: this.#pipe.page(sessionId),
        processId: this.#process.pid!,
        targetId,
        windowId,
        x: display && window !== undefined ? { display, window } : undefined,
        go,
      });
    });
  }

  /** Leaves no process, whether the browser still answers or not. */
  async end(): Promise<void> {
    this.session.send('Browser.close').catch(() => {});
    await Promise.all([this.#process, ...this.#launchers].map(end));
    this.#display?.close();
  }

  async #openTarget(url: string): Promise<string> {
    const { promise: opened, resolve: take, reject } = Promise.withResolvers<string>();
    this.#expected = { url, take };
    void this.gone.then(() => reject(new Error('the browser ended before its window was there')));
    opened.catch(() => {});
    try {
      if (this.#options.headless) await this.session.send('Target.createTarget', { url, newWindow: true });
      else await boundedWait(Promise.race([opened, this.#launchWindow(url)]), START_TIMEOUT_MS);
      return await opened;
    } finally {
      this.#expected = undefined;
    }
  }

  /** Only what a second start of the program brings about is a window without tabs and address bar. */
  async #launchWindow(url: string): Promise<never> {
    const { profileDirectory } = this.#options;
    if (await handOver(profileDirectory, [...browserFlags(this.#options), `--app=${url}`]))
      return new Promise(() => {});
    const launcher = launch(this.#options, [`--app=${url}`]);
    this.#launchers.add(launcher);
    launcher.once('exit', () => this.#launchers.delete(launcher));
    return failureOf(launcher, HANDED_OVER);
  }

  /**
   * Shortcuts and menus of the browser can open windows that are no part of the program. So do links from anywhere and
   * clicks in the Dock on macOS, which cannot tell this browser from the user's own.
   */
  async #closeForeignWindows(): Promise<void> {
    this.session.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
      if (type !== 'page') return;
      if (url === this.#expected?.url) return this.#expected.take(targetId);
      this.#foreign.add(targetId);
      this.session.send('Target.closeTarget', { targetId }).catch(() => {});
      if (/^https?:/.test(url)) this.#passOn(url);
      else if (/^\w+:\/\/newtab\//.test(url)) this.#options.onReopen?.();
    });
    await this.session.send('Target.setDiscoverTargets', { discover: true });
  }

  /** Started without our profile, the program hands the link to the browser that the user has open. */
  #passOn(url: string): void {
    const { program, environment } = this.#options;
    launchProgram(program, [url], { environment, graceMs: 0 }).catch(() => {});
  }
}

/** Elsewhere than on Linux such a display shows other programs' windows, and a Mac starts a server for who asks for it. */
async function connectToDisplayOf({ DISPLAY = '' }: Environment): Promise<XDisplay | undefined> {
  if (process.platform !== 'linux') return undefined;
  const { connectToDisplay } = await import('./x11.ts');
  return connectToDisplay(DISPLAY).catch(() => undefined);
}

function launch(options: BrowserOptions, flags: readonly string[]): ChildProcess {
  return spawn(options.program, [...browserFlags(options), '--remote-debugging-pipe', ...flags], {
    env: browserEnvironment(options.environment) as NodeJS.ProcessEnv,
    // The last two are the pipe. When it breaks, because this program has died, the browser ends.
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // A group of its own: the interrupt key of a terminal must not end the windows before the host has.
    detached: true,
  });
}

const endWith = (codes: readonly number[], child: ChildProcess): Promise<void> =>
  new Promise((resolve) => child.once('exit', (code) => codes.includes(code ?? -1) && resolve()));

/** Fails when the program does not start or ends with another code than these; otherwise it never settles. */
function failureOf(child: ChildProcess, peaceful: readonly number[]): Promise<never> {
  let complaints = '';
  child.stderr?.on('data', (data: Buffer) => (complaints = (complaints + String(data)).slice(-COMPLAINTS_KEPT)));
  return new Promise((_, reject) => {
    child.once('error', reject);
    child.once('exit', async (code, signal) => {
      // Its last words may still be on their way.
      await delay(LAST_WORDS_MS);
      if (peaceful.includes(code ?? -1) && !SHUT_OUT.test(complaints)) return;
      const ending = `${child.spawnfile} ended with ${signal ?? `code ${code}`}`;
      reject(new Error([ending, ...reasonIn(complaints)].join(': ')));
    });
  });
}

/** A browser complains about much; this is what keeps it from running, such as a missing display or sandbox. */
const reasonIn = (complaints: string): string[] =>
  /^\[.*(?:FATAL|ozone|zygote|process_singleton).*?\] (.+)$/m.exec(complaints)?.slice(1) ?? [];

async function end(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (!pid) return;
  const isOver = child.exitCode !== null || child.signalCode !== null;
  const exited: Promise<unknown> = isOver ? Promise.resolve() : once(child, 'exit');
  await boundedWait(exited, END_TIMEOUT_MS).catch(() => {});
  try {
    // Its helpers may take longer than itself, or hang with it.
    process.kill(-pid, 'SIGKILL');
  } catch {
    // Nothing is left of them, or the system knows no groups.
    child.kill('SIGKILL');
  }
  await boundedWait(exited, END_TIMEOUT_MS).catch(() => {});
}

/** The browser tells only a port that it has chosen itself. */
async function readPort(file: string): Promise<number> {
  const limit = Date.now() + START_TIMEOUT_MS;
  while (Date.now() < limit) {
    const text = await readFile(file, 'utf8').catch(() => '');
    if (text.includes('\n')) return Number.parseInt(text, 10);
    await delay(20);
  }
  throw new Error('the browser told no debugging port');
}
