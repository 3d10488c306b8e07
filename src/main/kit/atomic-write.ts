import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { delay } from '#app-shared/base/clock.ts';
import { errorCode } from './errors.ts';

export interface AtomicWriteOptions {
  /** Of the file; folders that are made on the way get 0700 when it is 0600. */
  mode?: number;
  /** Asked when everything is written, before the new content takes the old one's place. A failure leaves the old. */
  beforeCommit?: () => unknown;
  rename?: typeof rename;
}

/** Readers find either the old or the new content, whatever happens meanwhile. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array,
  { mode = 0o666, beforeCommit, rename: move = rename }: AtomicWriteOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: mode === 0o600 ? 0o700 : 0o777 });
  const temporary = `${path}.${randomUUID()}.tmp`;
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
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

const MOVE_RETRIES_MS = [20, 50, 100, 200, 400];

/** On Windows a scanner or another reader can hold the target for a moment. */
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
