import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { delay, systemClock, type Clock } from '#app-shared/base/clock.ts';
import type { CliUpgradeError, ManagedCliTool } from '#shared-types/desktop-records.ts';
import type { CliInstaller } from './cli-install.ts';
import { versionNumberIn, type ManagedCliVersionVerifier } from './managed-cli-process.ts';
import type { ManagedCliStorage } from './managed-cli-storage.ts';

export type UpgradeTrigger = 'manual' | 'automatic';

export interface CliPrepareRequest {
  tool: ManagedCliTool;
  targetVersion: string;
  trigger: UpgradeTrigger;
  signal: AbortSignal;
}

export type CliPrepareResult = { success: true } | { success: false; error: CliUpgradeError; rejectedVersion?: string };

export interface ManagedCliPreparerOptions {
  storage: ManagedCliStorage;
  installer: Pick<CliInstaller, 'install'>;
  verifier: Pick<ManagedCliVersionVerifier, 'verify'>;
  hasMainWindow: () => boolean;
  clock?: Clock;
}

const VERIFICATION_WINDOW_MS = 5000;
const ATTEMPT_MS = 1000;

/** Installs a newer version beside the active one, where the next preflight finds it ready or refused. */
export class ManagedCliPreparer {
  readonly #options: ManagedCliPreparerOptions;
  readonly #clock: Clock;

  constructor(options: ManagedCliPreparerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  async prepare({ tool, targetVersion, trigger, signal }: CliPrepareRequest): Promise<CliPrepareResult> {
    const { storage, installer, hasMainWindow } = this.#options;
    const cancelled: CliPrepareResult = { success: false, error: { code: 'request_failed' } };
    if (!hasMainWindow()) return cancelled;
    await storage.initializeTool(tool);
    await storage.ensureDiskSpace(storage.versionsDirectory(tool));
    if (signal.aborted) return cancelled;

    const reject = async (code: string): Promise<CliPrepareResult> => {
      await storage.quarantineFailedVersion(tool, targetVersion, code);
      return { success: false, rejectedVersion: targetVersion, error: { code } };
    };
    const prefix = storage.partialDirectory(tool, targetVersion);
    try {
      const installed = await installer.install({ tool, prefix, version: targetVersion, signal, quiet: true });
      if (signal.aborted) return cancelled;
      if (!installed.success) return await reject(installed.upgradeError.code);

      const entry = join(prefix, storage.relativeExecutablePath(tool));
      const isVerified = await this.#verify(tool, entry, targetVersion, signal);
      if (signal.aborted) return cancelled;
      if (!isVerified) return await reject('version_verification_failed');

      await storage.finalizePreparedVersion(tool, targetVersion, { manualRetry: trigger === 'manual', signal });
      await storage.cleanupObsoleteVersions(tool);
      return { success: true };
    } finally {
      await rm(prefix, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** Tries again every second: a scanner may hold a new program back for a while. */
  async #verify(tool: ManagedCliTool, entry: string, version: string, signal: AbortSignal): Promise<boolean> {
    const end = this.#clock.now() + VERIFICATION_WINDOW_MS;
    for (let due = this.#clock.now(); !signal.aborted;) {
      const left = end - this.#clock.now();
      if (left <= 0) return false;
      const verification = await this.#options.verifier.verify(tool, entry, Math.min(ATTEMPT_MS, left));
      if (verification.ok && versionNumberIn(verification.version) === version) return true;
      due += ATTEMPT_MS;
      await delay(Math.max(Math.min(due, end) - this.#clock.now(), 0), this.#clock);
    }
    return false;
  }
}
