import { existsSync, readFileSync } from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithPatience } from '../kit/atomic-write.ts';

interface ReleaseManifest {
  version?: unknown;
  buildId?: unknown;
}

/** Nothing when there is no readable manifest. */
export function readManifest(folder: string): ReleaseManifest | undefined {
  try {
    return Object(JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))) as ReleaseManifest;
  } catch {
    return undefined;
  }
}

/**
 * Puts a release of the daemon in place, whole or not at all, unless this very build lies there already.
 * `freeTarget` ends whoever keeps the old one from being removed.
 */
export async function installRelease(
  release: string,
  target: string,
  freeTarget: () => Promise<unknown>,
): Promise<void> {
  for (const file of ['index.js', 'package.json']) {
    if (!existsSync(join(release, file))) throw new Error(`找不到 daemon release ${file}`);
  }
  const buildId = readManifest(release)?.buildId;
  const isInstalled = typeof buildId === 'string' && buildId !== '' && readManifest(target)?.buildId === buildId;
  if (isInstalled && existsSync(join(target, 'index.js'))) return;

  const arriving = `${target}.new`;
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await rm(arriving, { recursive: true, force: true });
  await cp(release, arriving, { recursive: true, verbatimSymlinks: true });
  if (!(await removeFolder(target))) {
    console.warn('[daemon] 升级时旧 daemon 目录被占用，尝试停止旧 daemon 后重试:', target);
    await freeTarget();
    if (!(await removeFolder(target))) throw new Error(`无法删除旧 daemon 目录（仍被占用）: ${target}`);
  }
  await renameWithPatience(arriving, target);
}

const removeFolder = (folder: string): Promise<boolean> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).then(
    () => true,
    () => false,
  );
