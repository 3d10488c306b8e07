import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { delay } from '#app-shared/base/clock.ts';
import { noteFailedWrite } from './disk-space.ts';
import { errorCode } from './errors.ts';

export interface AtomicWriteOptions {
  /** Of the file; folders that are made on the way get 0700 when it is 0600. */
  mode?: number;
  /** Asked when everything is written, before the new content takes the old one's place. A failure leaves the old. */
  beforeCommit?: () => unknown;
  rename?: typeof rename;
  /** Where the new content is until then, in the same folder. */
  temporary?: string;
}

/** Readers find either the old or the new content, whatever happens meanwhile. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array,
  {
    mode = 0o666,
    beforeCommit,
    rename: move = rename,
    temporary = `${path}.${randomUUID()}.tmp`,
  }: AtomicWriteOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: mode === 0o600 ? 0o700 : 0o777 });
  beingWritten.add(basename(temporary));
  void removeLeftovers(dirname(path));
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      await file.writeFile(data);
      await file.sync();
    } finally {
      await file.close();
    }
    await beforeCommit?.();
    await renameWithPatience(temporary, path, move);
  } catch (error) {
    noteFailedWrite(error);
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  } finally {
    beingWritten.delete(basename(temporary));
  }
}

const LEFTOVER = /\.[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/;
const clearedFolders = new Set<string>();
/** When the clock was set back after the start, they look older than the program. */
const beingWritten = new Set<string>();

/** A program that is killed while it writes leaves its new file beside the old one; the next start takes it away. */
async function removeLeftovers(folder: string): Promise<void> {
  if (clearedFolders.has(folder)) return;
  clearedFolders.add(folder);
  for (const name of await readdir(folder).catch(() => [])) {
    if (!LEFTOVER.test(name) || beingWritten.has(name)) continue;
    const path = join(folder, name);
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Infinity }));
    if (mtimeMs < performance.timeOrigin) await rm(path, { force: true }).catch(() => {});
  }
}

const MOVE_RETRIES_MS = [20, 50, 100, 200, 400, 800, 1600];

/** On Windows a scanner or another reader can hold the target for a moment, and a program its folder until it has ended. */
export async function renameWithPatience(from: string, to: string, move = rename): Promise<void> {
  for (const wait of MOVE_RETRIES_MS) {
    try {
      return await move(from, to);
    } catch (error) {
      const isHeld = process.platform === 'win32' && ['EPERM', 'EBUSY', 'EACCES'].includes(errorCode(error));
      if (!isHeld) throw error;
      await delay(wait);
    }
  }
  return move(from, to);
}

const READ_RETRIES_MS = [20, 50, 100];
const PASSING_FAILURES = ['EACCES', 'EBUSY', 'EIO', 'EMFILE', 'ENFILE', 'EPERM'];

/** For the text of a stored document, which a scanner or a shortage of handles may keep from us for a moment. */
export async function readWithPatience(
  path: string,
  read = (): Promise<string> => readFile(path, 'utf8'),
): Promise<string> {
  for (const wait of READ_RETRIES_MS) {
    try {
      return await read();
    } catch (error) {
      if (!PASSING_FAILURES.includes(errorCode(error))) throw error;
      await delay(wait);
    }
  }
  return read();
}
