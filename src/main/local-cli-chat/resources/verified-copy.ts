import { createHash } from 'node:crypto';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { isSameFile } from '../../kit/safe-files.ts';
import { type CurrentLease, requireCurrent } from './current-lease.ts';
import { inspectLocalFile } from './resource-files.ts';
import { openFileOnly } from './text-files.ts';

const BUFFER_BYTES = 64 * 1024;

/** A file that a paired browser has sent. */
export interface StagedInputFile {
  path: string;
  name: string;
  sizeBytes: number;
  sha256: string;
  mimeType: string;
}

/** Copies to a new file exactly what was announced, or fails and leaves a part of it behind. */
export async function copyVerifiedFile(
  { path, sizeBytes, sha256 }: Pick<StagedInputFile, 'path' | 'sizeBytes' | 'sha256'>,
  target: string,
  lease?: CurrentLease,
): Promise<void> {
  const { canonicalPath } = await inspectLocalFile(path);
  await using source = await openFileOnly(canonicalPath);
  await assertStaged(source, path, sizeBytes);
  await using copy = await open(target, 'wx', 0o600);
  const buffer = Buffer.allocUnsafe(BUFFER_BYTES);
  const digest = createHash('sha256');
  for (let offset = 0; ;) {
    requireCurrent(lease);
    const { bytesRead } = await source.read(buffer, 0, BUFFER_BYTES, offset);
    if (bytesRead === 0) break;
    if (offset + bytesRead > sizeBytes) throw new Error('larger than announced');
    const chunk = buffer.subarray(0, bytesRead);
    digest.update(chunk);
    requireCurrent(lease);
    await copy.writeFile(chunk);
    offset += bytesRead;
  }
  if (digest.digest('hex') !== sha256) throw new Error('other content than announced');
  await assertStaged(source, path, sizeBytes);
  requireCurrent(lease);
  await copy.sync();
}

async function assertStaged(source: FileHandle, path: string, sizeBytes: number): Promise<void> {
  const opened = await source.stat({ bigint: true });
  const atPath = await lstat(path, { bigint: true });
  const isStaged = opened.isFile() && isSameFile(opened, atPath) && opened.size === BigInt(sizeBytes);
  if (!isStaged) throw new Error('not the announced file');
}
