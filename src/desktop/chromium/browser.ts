import { spawn, type ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { boundedWait, delay } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { Pipe, type Session } from './pipe.ts';
import { browserFlags, type Environment, type FlagOptions } from './program.ts';
import { connectToDisplay, type XDisplay } from './x11.ts';

export interface BrowserOptions extends FlagOptions {
  program: string;
  environment: Environment;
  debugPort?: number;
}

/** One page of the browser, alone in its window. */
export interface BrowserWindow {
  readonly browser: Browser;
  readonly targetId: string;
  readonly session: Session;
  /** Nothing without a display and its window manager. */
  readonly xWindow: number | undefined;
}

const START_TIMEOUT_MS = 30_000;
const END_TIMEOUT_MS = 5000;

/** One running browser process. It ends by itself when this program dies, as its pipe then breaks. */
export class Browser {
  readonly pipe: Pipe;
  readonly display: XDisplay | undefined;
  readonly debugPort: number | undefined;
  readonly #options: BrowserOptions;
  readonly #process: ChildProcess;
  readonly #opening = new SerialQueue();
  readonly #launchers = new Set<ChildProcess>();
  /** Windows that the host asked for, by the address that they began with or by their target. */
  readonly #expected = new Map<string, (targetId: string) => void>();
  readonly #own = new Set<string>();

  private constructor(
    options: BrowserOptions,
    process: ChildProcess,
    pipe: Pipe,
    display?: XDisplay,
    debugPort?: number,
  ) {
    this.#options = options;
    this.#process = process;
    this.pipe = pipe;
    this.display = display;
    this.debugPort = debugPort;
  }

  static async start(options: BrowserOptions): Promise<Browser> {
    const { profileDirectory, environment, headless, debugPort } = options;
    await mkdir(profileDirectory, { recursive: true, mode: 0o700 });
    const portFile = join(profileDirectory, 'DevToolsActivePort');
    await rm(portFile, { force: true });

    // Without a window of its own the browser also stays when the last window closes.
    const flags = ['--remote-debugging-pipe', '--no-startup-window'];
    if (debugPort !== undefined) flags.push(`--remote-debugging-port=${debugPort}`);
    const child = launch(options, flags, ['ignore', 'ignore', 'ignore', 'pipe', 'pipe']);
    const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
    try {
      await boundedWait(Promise.race([pipe.browser.send('Browser.getVersion'), failureOf(child)]), START_TIMEOUT_MS);
      const display = headless ? undefined : await connectToDisplay(environment.DISPLAY ?? '').catch(() => undefined);
      const port = debugPort === undefined ? undefined : await readPort(portFile);
      const browser = new Browser(options, child, pipe, display, port);
      await browser.#closeForeignWindows();
      return browser;
    } catch (error) {
      await end(child);
      throw error;
    }
  }

  /** Opens an empty window. One at a time, so that each can be told from the others. */
  openWindow(title: string, backgroundColor: string): Promise<BrowserWindow> {
    return this.#opening.run(async () => {
      const before = new Set(await this.#xWindows());
      const targetId = this.#options.headless
        ? (await this.pipe.browser.send('Target.createTarget', { url: 'about:blank', newWindow: true })).targetId
        : await this.#launchWindow(title, backgroundColor);
      this.#own.add(targetId);
      const { sessionId } = await this.pipe.browser.send('Target.attachToTarget', { targetId, flatten: true });
      const xWindow = this.display && (await this.#newXWindow(before));
      return { browser: this, targetId, session: this.pipe.page(sessionId), xWindow };
    });
  }

  async end(): Promise<void> {
    await this.pipe.browser.send('Browser.close').catch(() => {});
    await Promise.all([this.#process, ...this.#launchers].map(end));
    this.display?.close();
  }

  /** Only a second start of the program with the same profile gives a window without tabs and address bar. */
  async #launchWindow(title: string, backgroundColor: string): Promise<string> {
    const mark = randomUUID();
    const page = `<title>${escapeHtml(title)}</title><body bgcolor="${backgroundColor}" id="${mark}">`;
    const opened = new Promise<string>((resolve) => this.#expected.set(mark, resolve));
    const launcher = launch(this.#options, [`--app=data:text/html,${encodeURIComponent(page)}`], 'ignore');
    this.#launchers.add(launcher);
    launcher.once('exit', () => this.#launchers.delete(launcher));
    try {
      return await boundedWait(Promise.race([opened, failureOf(launcher)]), START_TIMEOUT_MS);
    } catch (error) {
      await end(launcher);
      throw error;
    } finally {
      this.#expected.delete(mark);
    }
  }

  /** Shortcuts and menus of the browser can open windows that are no part of the program. */
  async #closeForeignWindows(): Promise<void> {
    const { browser } = this.pipe;
    browser.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
      if (type !== 'page' || url.startsWith('devtools:') || this.#own.has(targetId)) return;
      const mark = Array.from(this.#expected.keys()).find((expected) => url.includes(expected));
      if (mark) this.#expected.get(mark)!(targetId);
      else if (!this.#options.headless) browser.send('Target.closeTarget', { targetId }).catch(() => {});
    });
    await browser.send('Target.setDiscoverTargets', { discover: true });
  }

  async #xWindows(): Promise<number[]> {
    return (await this.display?.windowsOf(this.#process.pid!)) ?? [];
  }

  async #newXWindow(before: ReadonlySet<number>): Promise<number | undefined> {
    for (let attempt = 0; attempt < 100; attempt++) {
      const found = (await this.#xWindows()).find((window) => !before.has(window));
      if (found !== undefined) return found;
      await delay(20);
    }
    return undefined;
  }
}

type Stdio = 'ignore' | ('ignore' | 'pipe')[];

function launch(options: BrowserOptions, flags: readonly string[], stdio: Stdio): ChildProcess {
  // A group of its own: the interrupt key of a terminal must not end the windows before the host has.
  return spawn(options.program, [...browserFlags(options), ...flags], {
    env: options.environment as NodeJS.ProcessEnv,
    stdio,
    detached: true,
  });
}

/** Fails when the program does not start or ends in failure; otherwise it never settles. */
function failureOf(child: ChildProcess): Promise<never> {
  return new Promise((_, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) => {
      if (code !== 0) reject(new Error(`${child.spawnfile} ended with ${signal ?? `code ${code}`}`));
    });
  });
}

async function end(child: ChildProcess): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, 'exit');
  await boundedWait(exited, END_TIMEOUT_MS).catch(async () => {
    process.kill(-child.pid!, 'SIGKILL');
    await exited;
  });
}

async function readPort(file: string): Promise<number> {
  for (let attempt = 0; attempt < 100; attempt++) {
    const text = await readFile(file, 'utf8').catch(() => '');
    if (text.includes('\n')) return Number.parseInt(text, 10);
    await delay(20);
  }
  throw new Error('the browser told no debugging port');
}

const escapeHtml = (text: string): string => text.replace(/[&<"]/g, (character) => `&#${character.charCodeAt(0)};`);
