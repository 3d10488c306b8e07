import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { BridgeInputFile } from '#shared-types/local-cli-chat/internal-codecs.ts';
import { type CurrentLease, requireCurrent } from './current-lease.ts';
import { storedFileName } from './resource-names.ts';
import { copyVerifiedFile, type StagedInputFile } from './verified-copy.ts';

export interface FileToRegister {
  path: string;
  name?: string;
  /** Its file name, where an equal picture was there before under another. */
  fileName?: string;
  /** Set when the file is our own copy. */
  ownedStorageDirectory?: string;
}

export const privateFolder = { recursive: true, mode: 0o700 } as const;
const newPrivateFile = { flag: 'wx', mode: 0o600 } as const;

export async function storeSentFile(file: BridgeInputFile, ownedStorageDirectory: string): Promise<FileToRegister> {
  if (file.source === 'path') return { path: file.path };
  if (file.bytes.length !== file.sizeBytes) throw new Error('not as many bytes as announced');
  const path = join(ownedStorageDirectory, storedFileName(file.name));
  await mkdir(ownedStorageDirectory, privateFolder);
  await writeFile(path, file.bytes, newPrivateFile);
  return { path, ownedStorageDirectory };
}

/** The folder of a picture holds it once, under the name that it came with first. Answers the path. */
export function keepPicture(folder: string, name: string, data: Uint8Array): string {
  mkdirSync(folder, privateFolder);
  const [known] = readdirSync(folder);
  const path = join(folder, known ?? name);
  if (!known || statSync(path).size !== data.length) writeFileSync(path, data, { mode: 0o600 });
  return path;
}

export async function removeFolders(folders: readonly string[]): Promise<boolean> {
  const removals = await Promise.allSettled(folders.map((folder) => rm(folder, { recursive: true, force: true })));
  return removals.every(({ status }) => status === 'fulfilled');
}

export async function copyStagedFile(
  file: StagedInputFile,
  ownedStorageDirectory: string,
  lease: CurrentLease,
): Promise<FileToRegister> {
  requireCurrent(lease);
  const path = join(ownedStorageDirectory, storedFileName(file.name));
  await mkdir(ownedStorageDirectory, privateFolder);
  await copyVerifiedFile(file, path, lease);
  return { path, name: file.name, ownedStorageDirectory };
}
