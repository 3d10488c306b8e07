import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, mkdir, readdir, rm, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import { renameWithPatience } from '../kit/atomic-write.ts';
import { isMissingFile } from '../kit/errors.ts';
import { isAlive } from '../kit/process-tree.ts';
import { realPathWithin } from '../kit/safe-files.ts';
import { isSafeRelativePath, isVersionText, ManagedCliStorageError, manifestsIn } from './managed-cli-manifests.ts';
import type { ManagedCliActiveManifest, ManagedCliPendingManifest, Manifests } from './managed-cli-manifests.ts';
import { managedClis } from './managed-clis.ts';

export interface ManagedCliStorageOptions {
  /** Holds one folder for each tool. */
  directory: string;
  legacyEntry: (tool: ManagedCliTool) => string;
  platform?: NodeJS.Platform;
  arch?: string;
  clock?: Clock;
}

export interface ResolvedManagedCli {
  path: string;
  version?: string;
  source: 'active' | 'previous' | 'legacy';
}

export interface PendingActivationOutcome {
  active: ResolvedManagedCli;
  pendingState: 'none' | 'rejected' | 'already_active' | 'activated';
}

/** Whether the program at this path runs and reports exactly this version. */
export type VersionCheck = (path: string, version: string) => Promise<boolean>;

const PLATFORMS: readonly NodeJS.Platform[] = ['win32', 'darwin', 'linux'];
const ACTIVATION_FAILED = 'managed_cli_activation_failed';
const MINIMUM_FREE_BYTES = 512 * 1024 * 1024;

/** Marks the preparations of this run of the program; another instance tells by the process id that it is alive. */
const THIS_RUN = `${process.pid}-${randomUUID().slice(0, 8)}`;

/**
 * The installed versions of the agents, side by side. A version is prepared in a folder of its own and moved to its
 * place whole; what is damaged is set aside until the new copy has proved to run.
 */
export class ManagedCliStorage {
  readonly #options: ManagedCliStorageOptions;
  readonly #platform: NodeJS.Platform;
  readonly #arch: string;
  readonly #clock: Clock;
  readonly #operationId = `${THIS_RUN}-${randomUUID()}`;
  /** The folders of versions that did not run when they were last looked at. */
  readonly #damaged = new Map<string, bigint | undefined>();

  constructor(options: ManagedCliStorageOptions) {
    const { platform = process.platform, arch = process.arch, clock = systemClock } = options;
    if (!PLATFORMS.includes(platform)) throw new ManagedCliStorageError('managed_cli_platform_unsupported');
    this.#options = options;
    this.#platform = platform;
    this.#arch = arch;
    this.#clock = clock;
  }

  versionsDirectory(tool: ManagedCliTool): string {
    return join(this.#options.directory, tool, 'versions');
  }

  versionDirectory(tool: ManagedCliTool, version: string): string {
    if (!isVersionText(version)) throw new ManagedCliStorageError('managed_cli_version_invalid');
    return join(this.versionsDirectory(tool), version);
  }

  /** Where a version is prepared before it takes its place. */
  partialDirectory(tool: ManagedCliTool, version: string): string {
    return `${this.versionDirectory(tool, version)}.partial-${this.#operationId}`;
  }

  relativeExecutablePath(tool: ManagedCliTool): string {
    const { command } = managedClis[tool];
    return this.#platform === 'win32' ? `${command}.cmd` : join('bin', command);
  }

  manifests(tool: ManagedCliTool): Manifests {
    const place = { tool, platform: this.#platform, arch: this.#arch };
    return manifestsIn(join(this.#options.directory, tool), place);
  }

  async initializeTool(tool: ManagedCliTool): Promise<void> {
    await this.#openTool(tool);
    await this.#recoverRejectedReplacement(tool);
  }

  /** The agent as it was left: the active version, else the one before it, else the legacy entry. */
  async resolveActive(tool: ManagedCliTool): Promise<ResolvedManagedCli | undefined> {
    const manifest = await this.manifests(tool).active.readUsable();
    if (manifest) {
      const { version, relativeExecutablePath, previousVersion } = manifest;
      const path = await this.#findExecutable(tool, version, relativeExecutablePath);
      if (path) return { path, version, source: 'active' };
      const previous = previousVersion && (await this.#findExecutable(tool, previousVersion));
      if (previous) return { path: previous, version: previousVersion, source: 'previous' };
    }
    const path = this.#options.legacyEntry(tool);
    return existsSync(path) && this.#isWhole(tool, path) ? { path, source: 'legacy' } : undefined;
  }

  /** On Windows the command for the terminal is a file that stays when its version is gone. An agent has its package beside it. */
  #isWhole(tool: ManagedCliTool, entry: string): boolean {
    const { packageName } = managedClis[tool];
    return this.#platform !== 'win32' || existsSync(join(dirname(entry), 'node_modules', packageName));
  }

  /** Nothing when the version is not installed or does not run. */
  async activatePinnedVersion(
    tool: ManagedCliTool,
    version: string,
    check: VersionCheck,
  ): Promise<ResolvedManagedCli | undefined> {
    await this.#openTool(tool);
    const directory = this.versionDirectory(tool, version);
    this.#damaged.set(directory, await identityOf(directory));
    const path = await this.#findExecutable(tool, version);
    return path && (await check(path, version)) ? this.#activate(tool, version, path) : undefined;
  }

  /**
   * Puts a verified preparation in the place of the copy that did not run. A copy that another instance has put there
   * meanwhile stays, and serves this one too.
   */
  async installPinnedVersion(tool: ManagedCliTool, version: string): Promise<ResolvedManagedCli> {
    const target = this.versionDirectory(tool, version);
    const partial = this.partialDirectory(tool, version);
    const aside = `${partial}-old`;
    if ((await identityOf(target)) === this.#damaged.get(target)) {
      await renameWithPatience(target, aside).catch((error: unknown) => {
        if (!isMissingFile(error)) throw error;
      });
    }
    await renameWithPatience(partial, target).catch((error: unknown) => {
      if (!existsSync(target)) throw error;
    });
    await remove(aside);
    return this.#activate(tool, version, join(target, this.relativeExecutablePath(tool)));
  }

  /** Makes the version that waits the active one. Nothing when there is no agent yet that it could follow. */
  async activatePending(tool: ManagedCliTool, check: VersionCheck): Promise<PendingActivationOutcome | undefined> {
    await this.initializeTool(tool);
    const current = await this.resolveActive(tool);
    if (!current) return undefined;
    const { active, pending } = this.manifests(tool);
    const waiting = await pending.readUsable();
    if (waiting?.state !== 'ready') return { active: current, pendingState: waiting ? 'rejected' : 'none' };

    const { version, relativeExecutablePath } = waiting;
    const reject = async (): Promise<PendingActivationOutcome> => {
      await pending.write({ ...waiting, state: 'rejected', rejectionCode: ACTIVATION_FAILED });
      return { active: current, pendingState: 'rejected' };
    };
    const path = await this.#findExecutable(tool, version, relativeExecutablePath);
    if (!path || !(await check(path, version))) return reject();

    const isActive = current.source === 'active' && current.version === version;
    if (!isActive) {
      try {
        await active.write({ ...this.#activeManifest(tool, version), previousVersion: current.version });
      } catch {
        return reject();
      }
    }
    await pending.clear().catch(() => {});
    return { active: { path, version, source: 'active' }, pendingState: isActive ? 'already_active' : 'activated' };
  }

  /** Puts a verified preparation in its place, to be activated later. */
  async finalizePreparedVersion(
    tool: ManagedCliTool,
    version: string,
    { manualRetry, signal }: { manualRetry: boolean; signal?: AbortSignal },
  ): Promise<ManagedCliPendingManifest> {
    const target = this.versionDirectory(tool, version);
    if (existsSync(target)) {
      const { active, previous, pending } = await this.protectedVersions(tool);
      const isRejected = pending?.state === 'rejected' && pending.version === version;
      const isInUse = active === version || previous === version || existsSync(`${target}.rejected`);
      if (!manualRetry || !isRejected || isInUse) throw new ManagedCliStorageError('managed_cli_version_conflict');
    }
    const assertWanted = (): void => {
      if (signal?.aborted) throw new ManagedCliStorageError('managed_cli_prepare_cancelled');
    };
    assertWanted();
    return this.#replaceVersion(tool, version, () => {
      assertWanted();
      return this.manifests(tool).pending.write({ ...this.#pendingManifest(tool, version), state: 'ready' });
    });
  }

  /** Remembers that a version failed, and keeps its files when its place is free. */
  async quarantineFailedVersion(tool: ManagedCliTool, version: string, rejectionCode: string) {
    const partial = this.partialDirectory(tool, version);
    const target = this.versionDirectory(tool, version);
    if (existsSync(partial) && !existsSync(target)) await renameWithPatience(partial, target);
    else await remove(partial);
    const manifest = this.#pendingManifest(tool, version);
    return this.manifests(tool).pending.write({ ...manifest, state: 'rejected', rejectionCode });
  }

  async protectedVersions(tool: ManagedCliTool) {
    const { active, pending } = this.manifests(tool);
    const current = await active.readUsable();
    return { active: current?.version, previous: current?.previousVersion, pending: await pending.readUsable() };
  }

  /** Answers the names of the folders that are gone. */
  async cleanupObsoleteVersions(tool: ManagedCliTool): Promise<string[]> {
    const { active, previous, pending } = await this.protectedVersions(tool);
    const kept = [active, previous, pending?.version, pending && `${pending.version}.rejected`];
    const obsolete = (name: string): boolean => !kept.includes(name) && !isPartial(name) && isVersionText(name);
    return this.#removeFolders(tool, obsolete);
  }

  async ensureDiskSpace(directory: string, minimumBytes = MINIMUM_FREE_BYTES): Promise<void> {
    if (!(await stat(directory)).isDirectory()) throw new ManagedCliStorageError('managed_cli_storage_unavailable');
    const { bavail, bsize } = await statfs(directory);
    if (bavail * bsize < minimumBytes) throw new ManagedCliStorageError('managed_cli_disk_space_insufficient');
  }

  /** The real path of a version's executable. Fails when a link or a manifest leads out of the version's folder. */
  async resolveContainedExecutable(tool: ManagedCliTool, version: string, relativePath: string): Promise<string> {
    if (!isSafeRelativePath(relativePath)) throw new ManagedCliStorageError('managed_cli_manifest_path_invalid');
    const directory = this.versionDirectory(tool, version);
    const isLink = (await lstat(directory)).isSymbolicLink();
    const path = await realPathWithin(directory, join(directory, relativePath));
    if (!path) throw new ManagedCliStorageError('managed_cli_manifest_path_escape');
    if (isLink || !(await stat(path)).isFile()) {
      throw new ManagedCliStorageError('managed_cli_manifest_symlink_rejected');
    }
    return path;
  }

  async #activate(tool: ManagedCliTool, version: string, path: string): Promise<ResolvedManagedCli> {
    const { active, pending } = this.manifests(tool);
    const current = await active.readUsable();
    // An agent that is in its place has to start on a full disk too.
    const isNamed = current?.version === version && current.previousVersion === undefined;
    if (!isNamed) await active.write(this.#activeManifest(tool, version));
    await pending.clear();
    return { path, version, source: 'active' };
  }

  #findExecutable(tool: ManagedCliTool, version: string, relativePath = this.relativeExecutablePath(tool)) {
    return this.resolveContainedExecutable(tool, version, relativePath).catch(() => undefined);
  }

  async #openTool(tool: ManagedCliTool): Promise<void> {
    await mkdir(this.versionsDirectory(tool), { recursive: true });
    await this.#removeFolders(tool, (name) => isPartial(name) && !this.#isInPreparation(name));
  }

  #isInPreparation(name: string): boolean {
    if (name.includes(THIS_RUN)) return true;
    const pid = Number(/\.partial-(\d+)-/.exec(name)?.[1]);
    return pid > 1 && pid !== process.pid && isAlive(pid);
  }

  async #removeFolders(tool: ManagedCliTool, isWanted: (name: string) => boolean): Promise<string[]> {
    const root = this.versionsDirectory(tool);
    const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
    const names = entries.filter((entry) => entry.isDirectory() && isWanted(entry.name)).map(({ name }) => name);
    await Promise.all(names.map((name) => remove(join(root, name))));
    return names;
  }

  /** Moves the preparation in; when `commit` then fails, everything is as before. */
  async #replaceVersion<T>(tool: ManagedCliTool, version: string, commit: () => Promise<T>): Promise<T> {
    const target = this.versionDirectory(tool, version);
    const aside = `${target}.rejected`;
    if (existsSync(target)) await renameWithPatience(target, aside);
    try {
      await renameWithPatience(this.partialDirectory(tool, version), target);
      const result = await commit();
      await remove(aside);
      return result;
    } catch (error) {
      await remove(target);
      if (existsSync(aside)) await renameWithPatience(aside, target).catch(() => {});
      throw error;
    }
  }

  /** After a replacement that was cut off: the copy set aside goes back, or goes away when the new one is complete. */
  async #recoverRejectedReplacement(tool: ManagedCliTool): Promise<void> {
    const { active, previous, pending } = await this.protectedVersions(tool);
    if (!pending) return;
    const target = this.versionDirectory(tool, pending.version);
    const aside = `${target}.rejected`;
    if (!existsSync(aside)) return;
    if ([active, previous].includes(pending.version)) {
      throw new ManagedCliStorageError('managed_cli_rejected_recovery_conflict');
    }
    if (pending.state === 'ready') {
      if (!existsSync(target)) throw new ManagedCliStorageError('managed_cli_ready_version_missing');
      await remove(aside);
    } else {
      await remove(target);
      await renameWithPatience(aside, target);
    }
  }

  #manifest(tool: ManagedCliTool, version: string) {
    return {
      schemaVersion: 1 as const,
      tool,
      version,
      relativeExecutablePath: this.relativeExecutablePath(tool),
      platform: this.#platform,
      arch: this.#arch,
    };
  }

  #activeManifest(tool: ManagedCliTool, version: string): ManagedCliActiveManifest {
    return { ...this.#manifest(tool, version), activatedAt: this.#now() };
  }

  #pendingManifest(tool: ManagedCliTool, version: string) {
    return { ...this.#manifest(tool, version), preparedAt: this.#now() };
  }

  #now(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

const isPartial = (name: string): boolean => /\.partial-[a-z\d-]+$/i.test(name);

/** Tells a folder from another one that takes its place. */
const identityOf = (path: string): Promise<bigint | undefined> =>
  stat(path, { bigint: true }).then(
    ({ ino }) => ino,
    () => undefined,
  );

const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true }).catch(() => {});
