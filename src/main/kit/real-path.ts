import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** The way to a place without links. What is gone keeps its name, below the way to what is still there. */
export async function realPathOf(path: string): Promise<string> {
  const parent = dirname(path);
  return realpath(path).catch(async () => (parent === path ? path : join(await realPathOf(parent), basename(path))));
}

export function realPathNow(path: string): string {
  const parent = dirname(path);
  try {
    // A Mac would otherwise keep the letter cases that it is asked with.
    return realpathSync.native(path);
  } catch {
    return parent === path ? path : join(realPathNow(parent), basename(path));
  }
}

const tellsLinks = process.platform === 'win32';

/** The way to a folder as the agents that work in it tell it: without links, except on Windows. */
export const physicalPath = async (path: string): Promise<string> => (tellsLinks ? path : realPathOf(path));
export const physicalPathNow = (path: string): string => (tellsLinks ? path : realPathNow(path));
