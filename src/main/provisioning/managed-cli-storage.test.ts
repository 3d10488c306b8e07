import { chmod, mkdir, mkdtemp, readFile, readdir, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ManagedCliStorage } from './managed-cli-storage.ts';

let directory: string;
let storage: ManagedCliStorage;
const runs = async (): Promise<boolean> => true;
const fails = async (): Promise<boolean> => false;

beforeEach(async () => {
  directory = await realpath(await mkdtemp(join(tmpdir(), 'managed-cli-')));
  storage = storageOn({});
  await storage.initializeTool('codex');
});
afterEach(() => rm(directory, { recursive: true, force: true }));

const storageOn = (options: { platform?: NodeJS.Platform; arch?: string }) =>
  new ManagedCliStorage({ directory, legacyEntry: () => join(directory, 'legacy'), ...options });

async function place(folder: string, text = ''): Promise<void> {
  const program = join(folder, 'bin/codex');
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, text);
  await chmod(program, 0o755);
}
const version = (name: string): string => join(directory, 'codex/versions', name);
const versions = async (): Promise<string[]> => (await readdir(version('.'))).sort();
const prepare = (name: string, text = 'new'): Promise<void> => place(storage.partialDirectory('codex', name), text);

test('a prepared version becomes the active one, and falls back to the one before', async () => {
  await place(version('1.0.0'));
  await storage.activatePinnedVersion('codex', '1.0.0', runs);
  await prepare('2.0.0');
  await storage.finalizePreparedVersion('codex', '2.0.0', { manualRetry: false });
  expect(await storage.resolveActive('codex')).toMatchObject({ version: '1.0.0', source: 'active' });

  expect(await storage.activatePending('codex', runs)).toMatchObject({ pendingState: 'activated' });
  expect(await storage.activatePending('codex', runs)).toMatchObject({
    pendingState: 'none',
    active: { path: join(version('2.0.0'), 'bin/codex'), version: '2.0.0' },
  });
  await place(version('0.9.0'));
  expect(await storage.cleanupObsoleteVersions('codex')).toEqual(['0.9.0']);
  await rm(version('2.0.0'), { recursive: true });
  expect(await storage.resolveActive('codex')).toMatchObject({ version: '1.0.0', source: 'previous' });
});

test('a version that does not run is refused, and only the user may try it again', async () => {
  await place(version('1.0.0'));
  await storage.activatePinnedVersion('codex', '1.0.0', runs);
  await prepare('2.0.0', 'broken');
  await storage.finalizePreparedVersion('codex', '2.0.0', { manualRetry: false });
  expect(await storage.activatePending('codex', fails)).toMatchObject({
    pendingState: 'rejected',
    active: { version: '1.0.0' },
  });

  await prepare('2.0.0');
  const finalize = (manualRetry: boolean, signal?: AbortSignal) =>
    storage.finalizePreparedVersion('codex', '2.0.0', { manualRetry, signal });
  await expect(finalize(false)).rejects.toThrow('managed_cli_version_conflict');
  await expect(finalize(true, AbortSignal.abort())).rejects.toThrow('managed_cli_prepare_cancelled');
  expect(await readFile(join(version('2.0.0'), 'bin/codex'), 'utf8')).toBe('broken');
  expect(await finalize(true)).toMatchObject({ state: 'ready', version: '2.0.0' });
  expect(await readFile(join(version('2.0.0'), 'bin/codex'), 'utf8')).toBe('new');
  expect(await versions()).toEqual(['1.0.0', '2.0.0']);
});

test('a retry that was cut off is undone at the next start', async () => {
  await prepare('2.0.0', 'broken');
  await storage.quarantineFailedVersion('codex', '2.0.0', 'npm_error');
  await place(version('2.0.0.rejected'), 'set aside');
  await storage.initializeTool('codex');
  expect(await versions()).toEqual(['2.0.0']);
  expect(await readFile(join(version('2.0.0'), 'bin/codex'), 'utf8')).toBe('set aside');
});

test('manifests count only when they are sound and from this kind of machine', async () => {
  await place(version('1.0.0'));
  await storage.activatePinnedVersion('codex', '1.0.0', runs);
  const { active } = storage.manifests('codex');
  const manifest = (await active.read())!;
  const elsewhere = storageOn({ arch: 'other' }).manifests('codex').active;
  await expect(elsewhere.read()).rejects.toThrow('managed_cli_active_manifest_invalid');
  await expect(active.write({ ...manifest, relativeExecutablePath: '../bin/codex' })).rejects.toThrow('_invalid');

  await writeFile(join(directory, 'codex/active.json'), '{');
  await writeFile(join(directory, 'legacy'), '');
  await expect(active.read()).rejects.toThrow('managed_cli_manifest_corrupt');
  expect(await storage.resolveActive('codex')).toEqual({ path: join(directory, 'legacy'), source: 'legacy' });
  expect(() => storageOn({ platform: 'aix' })).toThrow('managed_cli_platform_unsupported');

  const onWindows = storageOn({ platform: 'win32' });
  expect(await onWindows.resolveActive('codex')).toBeUndefined();
  await mkdir(join(directory, 'node_modules/@openai/codex'), { recursive: true });
  expect(await onWindows.resolveActive('codex')).toMatchObject({ source: 'legacy' });
});

test('no link leads out of a version', async () => {
  await place(join(directory, 'outside'));
  await symlink(join(directory, 'outside'), version('1.0.0'));
  await mkdir(version('2.0.0'));
  await symlink(join(directory, 'outside/bin'), join(version('2.0.0'), 'bin'));
  const resolve = (name: string, path = 'bin/codex') => storage.resolveContainedExecutable('codex', name, path);
  await expect(resolve('1.0.0')).rejects.toThrow('managed_cli_manifest_symlink_rejected');
  await expect(resolve('2.0.0')).rejects.toThrow('managed_cli_manifest_path_escape');
  await expect(resolve('2.0.0', '../2.0.0/bin')).rejects.toThrow('managed_cli_manifest_path_invalid');
  await expect(resolve('..')).rejects.toThrow('managed_cli_version_invalid');
});

test('a full disk is noticed beforehand', async () => {
  await storage.ensureDiskSpace(directory, 1);
  await expect(storage.ensureDiskSpace(directory, Infinity)).rejects.toThrow('managed_cli_disk_space_insufficient');
});
