import { copyFile, readFile, rm } from 'node:fs/promises';
import { type AtomicWriteOptions, writeFileAtomically } from './atomic-write.ts';

const copyOf = (path: string): string => `${path}.copy`;

/** For what nobody can tell us a second time: a copy lies beside the file, in case that is damaged one day. */
export async function writeWithCopy(path: string, data: string, options?: AtomicWriteOptions): Promise<void> {
  await writeFileAtomically(path, data, options);
  // An old copy would be worse than none.
  await copyFile(path, copyOf(path)).catch(() => removeCopy(path).catch(() => {}));
}

/** Nothing when there is no copy, or `parse` throws. */
export async function readCopy<Content>(path: string, parse: (text: string) => Content): Promise<Content | undefined> {
  try {
    return parse(await readFile(copyOf(path), 'utf8'));
  } catch {
    return undefined;
  }
}

export const restoreCopy = (path: string): Promise<void> => copyFile(copyOf(path), path);

export const removeCopy = (path: string): Promise<void> => rm(copyOf(path), { force: true });
