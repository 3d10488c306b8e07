import { access, constants, readdir, realpath, stat } from 'node:fs/promises';
import { posix } from 'node:path';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import { isExistingDirectory } from '../../kit/folder-looks.ts';
import { stateReason } from '../resources/resource-files.ts';
import { remoteFailure } from './remote-context.ts';

/** Where browsing begins: the drives, or the top and what is mounted. */
export async function listFilesystemRoots(platform = process.platform): Promise<string[]> {
  if (platform === 'win32') {
    const drives = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`);
    const exist = await Promise.all(drives.map(isExistingDirectory));
    return drives.filter((_, index) => exist[index]);
  }
  const mounted = (platform === 'darwin' ? ['/Volumes'] : ['/mnt', '/media']).map(async (folder) => {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => posix.join(folder, name));
  });
  return ['/', ...(await Promise.all(mounted)).flat()];
}

/** The real path of a folder that the user may read. */
export async function resolveReadableDirectory(path: string, missingCode: string): Promise<string> {
  try {
    const canonical = await realpath(path);
    if (!(await stat(canonical)).isDirectory()) throw remoteFailure(missingCode);
    await access(canonical, constants.R_OK);
    return canonical;
  } catch (failure) {
    throw directoryAccessError(failure, missingCode);
  }
}

/** The system's own words would name the path. */
export function directoryAccessError(failure: unknown, missingCode = 'directory_missing'): LocalCliOperationError {
  if (failure instanceof LocalCliOperationError) return failure;
  return remoteFailure(stateReason(failure) === 'denied' ? 'directory_denied' : missingCode);
}
