import { errorMessage } from '../kit/errors.ts';
import { jsonIn } from '../kit/json.ts';
import { resolvePlatformPackage, type PackageManifest } from './cli-platform-package.ts';
import { NpmRegistryError, type NpmViewRunner } from './npm-registry.ts';

export interface CliPackageSpec {
  packageSpec: string;
  version: string;
  /** The stable version stands in while the latest lacks its program for this system. */
  source: 'latest' | 'stable';
}

/** Which version of a package to install when none is asked for. Fails with an `NpmRegistryError`. */
export async function resolveCliPackageSpec(packageName: string, view: NpmViewRunner): Promise<CliPackageSpec> {
  const latest = await readVersion(packageName, 'latest', view).catch(unreadable('latest'));
  const latestGap = await platformPackageGap(packageName, latest, view);
  if (!latestGap) return { packageSpec: packageName, version: latest.version, source: 'latest' };

  const tag = await view(packageName, 'dist-tags.stable', '--json').then(parseText, () => undefined);
  if (!tag) {
    throw new NpmRegistryError(
      'platform_package',
      `${packageName}@latest 平台依赖不可用，且未找到 stable dist-tag: ${latestGap}`,
    );
  }
  const stable = await readVersion(packageName, tag, view).catch(unreadable('stable'));
  const { version } = stable;
  const stableGap = await platformPackageGap(packageName, stable, view);
  if (!stableGap) return { packageSpec: `${packageName}@${version}`, version, source: 'stable' };
  throw new NpmRegistryError(
    'platform_package',
    `${packageName}@latest 平台依赖不可用: ${latestGap}; ${packageName}@${version} 平台依赖不可用: ${stableGap}`,
  );
}

const unreadable =
  (source: CliPackageSpec['source']) =>
  (error: unknown): never => {
    throw new NpmRegistryError('metadata', `无法读取 ${source} 包信息: ${errorMessage(error)}`, error);
  };

async function readVersion(packageName: string, tag: string, view: NpmViewRunner) {
  const version = parseText(await view(`${packageName}@${tag}`, 'version', '--json'));
  if (!version) throw new Error(`npm view 未返回有效版本: ${packageName}@${tag}`);
  const optionalDependencies = await view(`${packageName}@${version}`, 'optionalDependencies', '--json').then(
    parseJson,
    () => undefined,
  );
  return { version, optionalDependencies };
}

/** What is wrong with the version's program for this system; nothing when it is published or none is declared. */
async function platformPackageGap(
  packageName: string,
  manifest: PackageManifest,
  view: NpmViewRunner,
): Promise<string | undefined> {
  const platformPackage = resolvePlatformPackage(packageName, manifest);
  if (!platformPackage) return undefined;
  const { packageSpec } = platformPackage;
  try {
    const version = parseText(await view(packageSpec, 'version', '--json'));
    return version ? undefined : `平台依赖未返回有效版本: ${packageSpec}`;
  } catch (error) {
    return `平台依赖不可用: ${packageSpec}: ${errorMessage(error)}`;
  }
}

/** npm prints a single text with or without quotes. */
const parseJson = (output: string): unknown => jsonIn(output) ?? output.trim();

function parseText(output: string): string | undefined {
  const value = parseJson(output);
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}
