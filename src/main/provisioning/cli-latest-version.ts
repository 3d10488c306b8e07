import type { CliLatestVersionResult } from '#shared-types/desktop-records.ts';
import { errorMessage } from '../kit/errors.ts';
import { resolveCliPackageSpec } from './cli-install-package-spec.ts';
import { isNewerCliVersion } from './cli-upgrade-coordinator.ts';
import { versionNumberIn } from './managed-cli-process.ts';
import { managedClis } from './managed-clis.ts';
import { npmEnvironment, npmViewRunner, type NpmRegistryExecutor } from './npm-registry.ts';
import type { Programs } from './programs.ts';
import type { ScriptRuntime } from './script-runtime.ts';

export interface LatestVersionSource {
  programs: Programs;
  runtime: ScriptRuntime;
  registries: NpmRegistryExecutor;
  env: NodeJS.ProcessEnv;
}

/** The version of a package that an installation would take now. */
export async function readLatestVersion(
  { programs, runtime, registries, env }: LatestVersionSource,
  packageName: string,
): Promise<string> {
  const { nodePath, npmPath } = runtime;
  if (!nodePath) throw new Error('Node.js 未安装');
  if (!npmPath) throw new Error('npm 未找到');
  const npm = { programs, nodePath, npmPath, env: npmEnvironment(env, nodePath) };
  const { version } = await registries.execute(`view:${packageName}`, (registry) =>
    resolveCliPackageSpec(packageName, npmViewRunner(npm, registry)),
  );
  return version;
}

/** Of an agent that stays at its version, no registry is asked. */
export async function checkCliLatestVersion(
  source: LatestVersionSource,
  packageName: string,
  currentVersion = '',
): Promise<CliLatestVersionResult> {
  const pinned = Object.values(managedClis).find((cli) => cli.packageName === packageName);
  if (pinned) return { latestVersion: pinned.pinnedVersion, hasUpdate: false };
  try {
    const latestVersion = await readLatestVersion(source, packageName);
    const current = versionNumberIn(currentVersion);
    return { latestVersion, hasUpdate: !current || isNewerCliVersion(latestVersion, current) };
  } catch (error) {
    return { latestVersion: null, hasUpdate: false, error: errorMessage(error) };
  }
}
