import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isMissingFile } from '../kit/errors.ts';
import type { ProgramResult } from '../kit/run-program.ts';
import { classifyNpmFailure, DOWNLOAD_LIMIT_MS, runNpm, type Npm } from './npm-registry.ts';

/** Of a package's manifest, the part that names its program for each system. */
export interface PackageManifest {
  optionalDependencies?: unknown;
}

interface PlatformPackage {
  packageName: string;
  packageSpec: string;
}

export function resolvePlatformPackage(
  packageName: string,
  { optionalDependencies }: PackageManifest,
  platform: string = process.platform,
  arch: string = process.arch,
): PlatformPackage | undefined {
  const name = `${packageName}-${platform}-${arch}`;
  const value = (optionalDependencies as Record<string, unknown> | null | undefined)?.[name];
  if (typeof value !== 'string' || !value.trim()) return undefined;
  const packageSpec = value.startsWith('npm:') ? value.slice('npm:'.length) : `${name}@${value}`;
  return { packageName: name, packageSpec };
}

/** True as well for a package that declares no program for this system: it needs none. */
export async function hasPlatformDependency(packageName: string, prefix: string): Promise<boolean> {
  try {
    const plan = await planPlatformPackage(packageName, prefix);
    return !plan || (await holdsFiles(plan.expectedDirectory));
  } catch {
    return false;
  }
}

export interface PlatformRepair {
  packageName: string;
  prefix: string;
  registry: string;
  npm: Npm;
  signal: AbortSignal;
}

/** Windows' own one: another that is first on the path may take the letter of a drive for another computer. */
const TAR = process.platform === 'win32' ? join(process.env.SystemRoot ?? '', 'System32/tar.exe') : 'tar';
const DOWNLOAD_REPEATS = 3;

/**
 * npm counts an installation as a success even when it could not fetch the platform package. This brings it in, then
 * has the package's own install script put the program in its place. Fails with what went wrong.
 */
export async function repairPlatformPackage({ packageName, prefix, registry, npm, signal }: PlatformRepair) {
  const plan = await planPlatformPackage(packageName, prefix);
  if (!plan || (await holdsFiles(plan.expectedDirectory))) return;

  const limits = { signal, timeoutMs: DOWNLOAD_LIMIT_MS };
  const folder = await mkdtemp(join(tmpdir(), 'varlune-repair-'));
  try {
    const fetching = { ...npm, env: { ...npm.env, npm_config_cache: join(folder, 'cache') } };
    const pack = () =>
      runNpm(fetching, ['pack', plan.packageSpec, '--pack-destination', folder], { ...limits, registry });
    let packed = await pack();
    // npm gives a download up that was cut off, however much of it had come.
    for (let left = DOWNLOAD_REPEATS; left > 0 && isCutOff(packed); left--) packed = await pack();
    assertSuccess(packed, 'npm pack 退出');
    const tarball = packed.stdout.toString().trim().split('\n').at(-1)?.trim();
    if (!tarball) throw new Error('npm pack 未输出 tarball 文件名');
    if (!existsSync(join(folder, tarball))) throw new Error(`npm pack 未生成文件: ${tarball}`);

    await mkdir(plan.expectedDirectory, { recursive: true });
    const args = ['-xzf', join(folder, tarball), '-C', plan.expectedDirectory, '--strip-components=1'];
    assertSuccess(await npm.programs.run({ file: TAR, args, ...limits }), 'tar 解压失败');
    if (!(await holdsFiles(plan.expectedDirectory))) {
      throw new Error('Platform package directory is empty after extraction');
    }
    assertSuccess(await runNpm(npm, ['rebuild', '-g', '--prefix', prefix, packageName], limits), 'npm rebuild 退出');
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Nothing when the installed package declares no program for this system. */
async function planPlatformPackage(packageName: string, prefix: string) {
  const packages = process.platform === 'win32' ? 'node_modules' : 'lib/node_modules';
  const packageDirectory = join(prefix, packages, packageName);
  const text = await readFile(join(packageDirectory, 'package.json'), 'utf8').catch((error: unknown) => {
    throw new Error(`Installed CLI package metadata is ${isMissingFile(error) ? 'missing' : 'invalid'}`);
  });
  const plan = resolvePlatformPackage(packageName, parseManifest(text));
  return plan && { ...plan, expectedDirectory: join(packageDirectory, 'node_modules', plan.packageName) };
}

function parseManifest(text: string): PackageManifest {
  try {
    return (JSON.parse(text) as PackageManifest | null) ?? {};
  } catch {
    throw new Error('Installed CLI package metadata is invalid');
  }
}

const isCutOff = ({ end, code, stderr }: ProgramResult): boolean =>
  end === 'exited' && code !== 0 && classifyNpmFailure(stderr.toString()) === 'network';

function assertSuccess({ end, code, stderr, error }: ProgramResult, step: string): void {
  if (error) throw error;
  if (end !== 'exited' || code !== 0) throw new Error(stderr.toString().trim() || `${step}，退出码: ${code}`);
}

const holdsFiles = (directory: string): Promise<boolean> =>
  readdir(directory).then(
    (entries) => entries.length > 0,
    () => false,
  );
