import { lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { DesktopWorkspaceScope } from '#shared-types/desktop-results.ts';

export class UnsafePath extends Error {
  override readonly name = 'UnsafePath';
}

export const scopeFolder = (root: string, scope: DesktopWorkspaceScope): string => join(root, ...namesOf(scope));

/** The folder of a conversation below `root`, made when it is missing. */
export async function ensureScopeFolder(root: string, scope: DesktopWorkspaceScope): Promise<string> {
  await mkdir(root, { recursive: true });
  return ensureFolders(root, namesOf(scope));
}

/** Goes down name by name, so that a link in the way leads nowhere else. */
export async function ensureFolders(root: string, names: readonly string[]): Promise<string> {
  let path = root;
  for (const name of names) {
    path = join(path, name);
    await mkdir(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    if (!(await lstat(path)).isDirectory()) throw new UnsafePath(path);
  }
  return path;
}

function namesOf(scope: DesktopWorkspaceScope): string[] {
  switch (scope.kind) {
    case 'channel':
      return ['channels', scope.channelId];
    case 'thread':
      return ['threads', scope.channelId, scope.threadRootMessageId];
    case 'dm':
      return ['direct-messages', scope.channelId, scope.agentId];
  }
}
