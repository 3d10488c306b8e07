import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { promisify } from 'node:util';
import { boundedWait, delay } from '#app-shared/base/clock.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import { errorCode } from './errors.ts';

/**
 * Options for `spawn` that make `stopProcessTree` reach the descendants too: on POSIX systems the child leads a process
 * group of its own.
 */
export const asTreeRoot = { detached: process.platform !== 'win32', windowsHide: true } as const;

const LIST_LIMIT_MS = 2000;

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/** Sends a signal to the child's group (started with `asTreeRoot`), 0 only asks. False when nothing of it is left. */
export function signalTree(pid: number, signal: NodeJS.Signals | 0): boolean {
  // -1 and -0 would reach every process of the user, or our own group.
  if (!Number.isSafeInteger(pid) || pid <= 1) throw new RangeError(`not a child's process id: ${pid}`);
  try {
    process.kill(-pid, signal);
    return true;
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/**
 * The further process groups in the tree of a child started with `asTreeRoot`: a shell gives some commands one of their
 * own. Only to be learned while the child lives; afterwards nobody knows who started them.
 */
export async function groupsBelow(pid: number): Promise<number[]> {
  if (process.platform === 'win32') return [];
  const processes = await processList.request();
  const below = (parent: number): number[][] =>
    processes.filter(([, itsParent]) => itsParent === parent).flatMap((one) => [one, ...below(one[0]!)]);
  const isRoot = processes.some(([id, , group]) => id === pid && group === pid);
  return isRoot ? [...new Set(below(pid).map(([, , group]) => group!))].filter((group) => group !== pid) : [];
}

/** Each with its id, its parent's, and that of its group. Dozens of agents may ask at once. */
const processList = new CoalescingRunner(() =>
  process.platform === 'linux' ? processesOfLinux() : processesByProgram(),
);

/** The switches of `ps` for these columns without headers. On a Mac a header takes all that stands behind its "=". */
export const psColumns = (...names: string[]): string[] => names.flatMap((name) => ['-o', `${name}=`]);

async function processesByProgram(): Promise<number[][]> {
  const list = promisify(execFile)('ps', ['-A', ...psColumns('pid', 'ppid', 'pgid')], { timeout: LIST_LIMIT_MS });
  const { stdout } = await list.catch(() => ({ stdout: '' }));
  return stdout
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
}

const READ_IN_ONE_GO = 100;

/**
 * Starting a program holds up the host, on a busy computer for a second and more. So would reading of all processes at once,
 * as others may have thousands.
 */
async function processesOfLinux(): Promise<number[][]> {
  const processes: number[][] = [];
  const beginning = Buffer.alloc(512);
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  for (const [index, id] of ids.entries()) {
    if (index % READ_IN_ONE_GO === READ_IN_ONE_GO - 1) await setImmediate();
    try {
      const stat = readBeginning(`/proc/${id}/stat`, beginning);
      const [, parent, group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
      processes.push([Number(id), Number(parent), Number(group)]);
    } catch {
      // It has just ended.
    }
  }
  return processes;
}

/** In half the time that the whole file takes. */
function readBeginning(path: string, buffer: Buffer): string {
  const file = openSync(path, 'r');
  try {
    return buffer.toString('latin1', 0, readSync(file, buffer));
  } finally {
    closeSync(file);
  }
}

export interface StopOptions {
  /** A polite request to end (closing its input, say); without it the stop begins with the signal. */
  gentle?: () => void;
  /** How long the polite request, and then the terminate signal, may take. 0 skips the step. */
  graceMs?: number;
  /** How long the exit may take after the kill. */
  killMs?: number;
}

/**
 * Ends a child started with `asTreeRoot` and everything it started: politely, then by terminate, then by kill.
 * Answers whether all of it is gone.
 */
export async function stopProcessTree(
  child: ChildProcess,
  { gentle, graceMs = 5000, killMs = 5000 }: StopOptions = {},
): Promise<boolean> {
  const { pid } = child;
  if (pid === undefined) return true;
  const gone = (): boolean => hasExited(child) && !groupIsAlive(pid);

  if (gone()) return true;
  if (gentle) {
    gentle();
    if (await until(gone, graceMs)) return true;
  }
  if (process.platform === 'win32') {
    await taskkill(pid);
    return until(gone, killMs);
  }
  if (graceMs > 0 && signalTree(pid, 'SIGTERM') && (await until(gone, graceMs))) return true;
  signalTree(pid, 'SIGKILL');
  return until(gone, killMs);
}

const hasExited = (child: ChildProcess): boolean => child.exitCode !== null || child.signalCode !== null;

const groupIsAlive = (pid: number): boolean => process.platform !== 'win32' && signalTree(pid, 0);

async function until(condition: () => boolean, ms: number): Promise<boolean> {
  const end = performance.now() + ms;
  for (let wait = 2; !condition(); wait = Math.min(wait * 2, 50)) {
    if (performance.now() >= end) return false;
    await delay(wait);
  }
  return true;
}

function taskkill(pid: number): Promise<void> {
  const ended = new Promise<void>((resolve) => {
    const killer = spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true });
    killer.on('error', () => resolve());
    killer.on('close', () => resolve());
  });
  return boundedWait(ended, 5000).catch(() => {});
}
