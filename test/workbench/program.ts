import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { chromium, type Page } from 'playwright-core';
import type { Surroundings } from './surroundings.ts';

/** For what a busy machine takes its time with. It only ends a test that hangs. */
export const PATIENT = { timeout: 120_000 };

export interface RunningProgram {
  process: ChildProcess;
  /** Of the host, which may have been started by another process. */
  pid: number;
  page: Page;
  /** Finds the page again after a crash. */
  findPage(): Promise<Page>;
  /** What the host has written. */
  log: string[];
  /** Settles with the exit code. */
  ended: Promise<number | null>;
}

/** The program as `npm start` runs it, with its window on the display of its own. */
export async function startProgram(
  surroundings: Surroundings,
  profile: string,
  [file, ...start]: readonly [string, ...string[]] = [process.execPath, 'scripts/program.mjs'],
): Promise<RunningProgram> {
  const { environment, service } = surroundings;
  const options = [`--profile=${profile}`, `--service=${service.origin}`, '--json', '--debug-port=0'];
  const child = spawn(file, [...start, ...options], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: environment,
  });
  const log: string[] = [];
  const ended = once(child, 'close').then(([code]) => code as number | null);
  const ready = new Promise<{ debugPort: number; pid: number }>((resolve, reject) => {
    createInterface(child.stderr).on('line', (line) => log.push(line));
    createInterface(child.stdout).on('line', (line) => {
      if (line.startsWith('{"event":"ready"')) resolve(JSON.parse(line) as { debugPort: number; pid: number });
      else log.push(line);
    });
    void ended.then(() => reject(new Error(`It did not start: ${log.join('\n')}`)));
  });
  const { debugPort, pid } = await ready;
  const findPage = async (): Promise<Page> => {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`, PATIENT);
    const context = browser.contexts()[0]!;
    context.setDefaultTimeout(PATIENT.timeout);
    const page = context.pages()[0];
    if (page) return page;
    // A connection made right after a crash never hears of the page.
    await browser.close();
    return findPage();
  };
  return { process: child, pid, page: await findPage(), findPage, log, ended };
}

/**
 * What a page answers later. The browser takes an answer for lost when it clears its memory between the answer and the
 * end of the turn, in which the page may draw: so this one gets a turn of its own.
 */
export const askPage = <Answer>(page: Page, question: () => Promise<Answer>): Promise<Answer> =>
  page.evaluate<Answer>(`(${question})().then((answer) => new Promise((tell) => setTimeout(tell, 0, answer)))`);

/** The command lines of what the program has started: all of it got its home folder. */
export function processesOf(profile: string): string[] {
  const read = (pid: string, file: string): string => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, 'utf8').replaceAll('\0', ' ');
    } catch {
      return '';
    }
  };
  // The browser writes its title over its environment.
  const isOurs = (pid: string): boolean =>
    read(pid, 'environ').includes(`HOME=${profile}/home `) ||
    read(pid, 'cmdline').includes(`--user-data-dir=${profile}/`);
  return readdirSync('/proc')
    .filter((pid) => /^\d+$/.test(pid) && isOurs(pid))
    .map((pid) => read(pid, 'cmdline'));
}
