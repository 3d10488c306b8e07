import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';

const tellsLinks = process.platform === 'win32';

/** The way to a folder as the agents that work in it tell it: without links, except on Windows. */
export const physicalPath = async (path: string): Promise<string> =>
  tellsLinks ? path : realpath(path).catch(() => path);

export function physicalPathNow(path: string): string {
  try {
    return tellsLinks ? path : realpathSync(path);
  } catch {
    return path;
  }
}
