import { constants, type BigIntStats } from 'node:fs';
import { lstat, open, realpath, type FileHandle } from 'node:fs/promises';
import { pathRules } from '#app-shared/base/paths.ts';

export const localPathRules = pathRules(
  process.platform === 'win32' ? 'windows' : 'posix',
  process.platform !== 'win32' && process.platform !== 'darwin',
);

/** Opens without following a link in the last place. Windows has no such flag: compare identities there. */
export const openWithoutLink = (path: string, flags = constants.O_RDONLY, mode?: number): Promise<FileHandle> =>
  open(path, flags | (constants.O_NOFOLLOW ?? 0), mode);

/** Whoever puts a pipe in the place of a file must not make us wait for its other end. */
export const withoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** 64-bit numbers, because file numbers on Windows do not fit into a double. */
export const isSameFile = (a: BigIntStats, b: BigIntStats): boolean => a.dev === b.dev && a.ino === b.ino;

/** The real path of `path` when it lies in the real `root`, links included; nothing when it leads out. */
export async function realPathWithin(root: string, path: string): Promise<string | undefined> {
  const [realRoot, real] = await Promise.all([realpath(root), realpath(path)]);
  return localPathRules.contains(realRoot, real) ? real : undefined;
}

/**
 * Whether this user has made it. In a folder that all users share anybody can place a name that we look for, and turn what
 * lies below it into links to our files while we clear it away.
 */
export async function isOwn(path: string): Promise<boolean> {
  const status = await lstat(path).catch(() => undefined);
  return status !== undefined && (!process.getuid || status.uid === process.getuid());
}

export class FileTooLargeError extends Error {
  override readonly name = 'FileTooLargeError';
}

/** Reads a whole file, but no more than `maximumBytes`, whatever its size was said to be. Devices and pipes are none. */
export async function readBounded(file: FileHandle, maximumBytes: number): Promise<Buffer> {
  if (!(await file.stat()).isFile()) throw new Error('not a file');
  const chunks: Buffer[] = [];
  let size = 0;
  for (;;) {
    const chunk = Buffer.allocUnsafe(Math.min(1024 * 1024, maximumBytes + 1 - size));
    const { bytesRead } = await file.read(chunk, 0, chunk.length, size);
    if (bytesRead === 0) return Buffer.concat(chunks);
    size += bytesRead;
    if (size > maximumBytes) throw new FileTooLargeError(`larger than ${maximumBytes} bytes`);
    chunks.push(chunk.subarray(0, bytesRead));
  }
}
