/** Text files that the user reads and edits in the window, while the agents and other programs may write to them too. */
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, realpath } from 'node:fs/promises';
import { FileTooLargeError, isSameFile, openWithoutLink, readBounded } from '../../kit/safe-files.ts';
import { type StateReason, stateReason } from './resource-files.ts';

export const TEXT_FILE_MAXIMUM_BYTES = 1024 * 1024;

/** Whoever puts a pipe in the place of a file must not make us wait for its other end. */
export const openFileOnly = (path: string, access = constants.O_RDONLY): Promise<FileHandle> =>
  openWithoutLink(path, access | (constants.O_NONBLOCK ?? 0));

/** Fails as the system does when the file cannot be opened. */
export async function readTextPreviewFile(canonicalPath: string): Promise<Buffer | 'changed' | 'too_large'> {
  await using file = await openFileOnly(canonicalPath);
  return await readUnchanged(file, canonicalPath);
}

/** Without byte-order mark and with plain line ends. Nothing when the bytes are no text. */
export function decodeResourceText(bytes: Uint8Array): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n');
  } catch {
    return undefined;
  }
}

type TextWriteRefusal = StateReason | 'too_large' | 'not_text' | 'stale';

/** Writes only while the file still holds `expectedContent`. Answers why it did not. */
export async function writeTextFileIfUnchanged(
  canonicalPath: string,
  expectedContent: string,
  content: string,
): Promise<TextWriteRefusal | undefined> {
  const bytes = Buffer.from(content);
  if (bytes.length > TEXT_FILE_MAXIMUM_BYTES) return 'too_large';
  try {
    await using file = await openFileOnly(canonicalPath, constants.O_RDWR);
    const present = await readUnchanged(file, canonicalPath);
    if (typeof present === 'string') return present;
    const text = decodeResourceText(present);
    if (text === undefined) return 'not_text';
    if (text !== expectedContent) return 'stale';
    await replaceContent(file, present, bytes);
    return undefined;
  } catch (failure) {
    return stateReason(failure);
  }
}

/** In place, as the file keeps its owner, its rights and its links. When the disk refuses, the old content returns. */
export async function replaceContent(
  file: Pick<FileHandle, 'write' | 'truncate' | 'sync'>,
  old: Uint8Array,
  next: Uint8Array,
): Promise<void> {
  try {
    await writeWhole(file, next);
  } catch (failure) {
    await writeWhole(file, old);
    throw failure;
  }
}

async function writeWhole(file: Pick<FileHandle, 'write' | 'truncate' | 'sync'>, content: Uint8Array): Promise<void> {
  for (let offset = 0; offset < content.length;) {
    offset += (await file.write(content, offset, content.length - offset, offset)).bytesWritten;
  }
  await file.truncate(content.length);
  await file.sync();
}

/** The whole file, if nobody has replaced, moved or written it meanwhile. */
async function readUnchanged(file: FileHandle, canonicalPath: string): Promise<Buffer | 'changed' | 'too_large'> {
  const before = await file.stat({ bigint: true });
  if (!before.isFile()) return 'changed';
  if (before.size > TEXT_FILE_MAXIMUM_BYTES) return 'too_large';
  if (!(await isStillAt(canonicalPath, before))) return 'changed';
  try {
    const bytes = await readBounded(file, TEXT_FILE_MAXIMUM_BYTES);
    const after = await file.stat({ bigint: true });
    const isUnchanged = after.size === BigInt(bytes.length) && after.mtimeNs === before.mtimeNs;
    return isUnchanged ? bytes : 'changed';
  } catch (failure) {
    if (failure instanceof FileTooLargeError) return 'too_large';
    throw failure;
  }
}

/** The path is no link and still leads to the opened file. */
async function isStillAt(path: string, opened: BigIntStats): Promise<boolean> {
  const atPath = await lstat(path, { bigint: true });
  return atPath.isFile() && isSameFile(atPath, opened) && (await realpath(path)) === path;
}
