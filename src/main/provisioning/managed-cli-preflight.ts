import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { delay, systemClock, type Clock } from '#app-shared/base/clock.ts';
import { SerialQueue, SingleFlight } from '#app-shared/base/queues.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import { IDENTIFIER_MAXIMUM } from '#shared-types/codec.ts';
import type { CliPreflightFailure, ManagedCliTool } from '#shared-types/desktop-records.ts';
import { errorMessage } from '../kit/errors.ts';
import type { CliInstaller } from './cli-install.ts';
import { placeAgentCommand } from './agent-command.ts';
import { hasPlatformDependency } from './cli-platform-package.ts';
import { preflightTrace, type EmitDiagnostic, type Trace } from './managed-cli-diagnostics.ts';
import { versionNumberIn, type CliVersionVerification, type ManagedCliVersionVerifier } from './managed-cli-process.ts';
import type { ManagedCliRegistry } from './managed-cli-registry.ts';
import type { ManagedCliStorage } from './managed-cli-storage.ts';
import { managedClis } from './managed-clis.ts';
import { NO_MAIN_WINDOW, type Log, type Publish } from './ports.ts';

/** Where a tool stands when its version is not pinned: what the upgrades go by. */
export interface UnpinnedCli {
  tool: ManagedCliTool;
  activePath: string;
  currentVersion: string;
  rejectedVersion?: string;
}

export interface ManagedCliPreflightOptions {
  storage: ManagedCliStorage;
  installer: CliInstaller;
  verifier: ManagedCliVersionVerifier;
  registry: ManagedCliRegistry;
  /** Where the user starts the agent from a terminal. */
  commandPath: (tool: ManagedCliTool) => string;
  /** Nothing for a tool that follows the registry's newest version. */
  pinnedCliVersion: (tool: ManagedCliTool) => string | undefined;
  latestVersion: (tool: ManagedCliTool) => Promise<string>;
  onUnpinned: (cli: UnpinnedCli) => void;
  publish: Publish;
  hasMainWindow: () => boolean;
  log: Log;
  emitDiagnostic?: EmitDiagnostic;
  clock?: Clock;
}

/** Its message is the failure's code. */
export class ManagedCliPreflightOperationError extends Error {
  override readonly name = 'ManagedCliPreflightOperationError';
  readonly failure: CliPreflightFailure;

  constructor(tool: ManagedCliTool, stage: CliPreflightFailure['stage'], code: string) {
    super(code);
    this.failure = { tool, step: managedClis[tool].step, stage, code, retryable: true };
  }
}

/** A scanner may read a program of this size before its first run, and whoever gives it up has to fetch it anew. */
const VERSION_LIMIT_MS = 60_000;
const ENTRY_LIMIT_MS = 10_000;
const ENTRY_INTERVAL_MS = 500;
const DISK_FULL = 'managed_cli_disk_space_insufficient';

interface VerifiedCli {
  path: string;
  /** As the program words it. */
  version: string;
}

/** Proves that an agent runs, installs it when it does not, and only then lets it be launched. */
export class ManagedCliPreflight {
  readonly #options: ManagedCliPreflightOptions;
  readonly #clock: Clock;
  readonly #repairs = new SingleFlight<ManagedCliTool, VerifiedCli>();
  readonly #oneByOne = new SerialQueue();

  constructor(options: ManagedCliPreflightOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  async run(tool: ManagedCliTool): Promise<void> {
    const { storage, registry, commandPath, pinnedCliVersion, publish, hasMainWindow, log, emitDiagnostic } =
      this.#options;
    if (!hasMainWindow()) throw new Error(NO_MAIN_WINDOW);
    const { vendorType, step } = managedClis[tool];
    const trace = preflightTrace(tool, this.#clock, emitDiagnostic);
    publish('onStartupPreflightProgress', { step, phase: 'checking' });

    const pinned = pinnedCliVersion(tool);
    const installed = await (pinned ? this.#activatePinned(tool, pinned, trace) : this.#activateNewest(tool, trace));
    const { path, version } =
      installed ?? (await this.#repairs.run(tool, () => this.#oneByOne.run(() => this.#repair(tool, pinned, trace))));

    registry.register(vendorType, path, cutUnits(version, IDENTIFIER_MAXIMUM));
    await placeAgentCommand(commandPath(tool), path).catch((error: unknown) => {
      log.warn(`[ManagedCliActivation:${tool}] no command for the terminal`, errorMessage(error));
    });
    const removed = await storage.cleanupObsoleteVersions(tool);
    if (removed.length > 0) log.info(`[ManagedCliActivation:${tool}] removed`, removed.join(', '));
    if (!pinned) await this.#announceUnpinned(tool, path, version);
  }

  async #activatePinned(tool: ManagedCliTool, version: string, trace: Trace): Promise<VerifiedCli | undefined> {
    const probe = this.#probe(tool);
    const active = await this.#options.storage.activatePinnedVersion(tool, version, probe.check).catch((error) => {
      this.#options.log.warn(`[ManagedCliActivation:${tool}] pinned activation failed`, errorMessage(error));
    });
    trace('warm_check', 'version', probe.last ?? 'missing');
    return active && probe.last?.ok ? { path: active.path, version: probe.last.version } : undefined;
  }

  async #activateNewest(tool: ManagedCliTool, trace: Trace): Promise<VerifiedCli | undefined> {
    const { storage, verifier, log } = this.#options;
    const outcome = await storage.activatePending(tool, this.#probe(tool).check).catch((error) => {
      log.warn(`[ManagedCliActivation:${tool}] using previous active after activation failure`, errorMessage(error));
    });
    const active = outcome?.active ?? (await storage.resolveActive(tool));
    const verification = active && (await verifier.verify(tool, active.path, VERSION_LIMIT_MS));
    trace('warm_check', 'version', verification ?? 'missing');
    return verification?.ok ? verification : undefined;
  }

  async #repair(tool: ManagedCliTool, pinned: string | undefined, trace: Trace): Promise<VerifiedCli> {
    const { storage, latestVersion, publish } = this.#options;
    publish('onStartupPreflightProgress', { step: managedClis[tool].step, phase: 'installing' });
    const version = pinned ?? (await storage.resolveActive(tool))?.version ?? (await latestVersion(tool));
    const prefix = storage.partialDirectory(tool, version);
    try {
      await this.#install(tool, version, prefix, trace);
      const verified = await this.#verifyInstalled(tool, version, prefix, trace);
      const { path } = await storage.installPinnedVersion(tool, version);
      return { path, version: verified };
    } finally {
      await rm(prefix, { recursive: true, force: true }).catch(() => {});
    }
  }

  async #install(tool: ManagedCliTool, version: string, prefix: string, trace: Trace): Promise<void> {
    const { storage, installer, log } = this.#options;
    await storage.ensureDiskSpace(storage.versionsDirectory(tool)).catch((error: unknown) => {
      log.error(`[CliInstall:${managedClis[tool].label}]`, errorMessage(error));
      trace('repair', 'install', 'failed');
      const code = errorMessage(error) === DISK_FULL ? DISK_FULL : 'managed_cli_install_failed';
      throw new ManagedCliPreflightOperationError(tool, 'install', code);
    });
    const result = await installer.install({ tool, version, prefix });
    trace('repair', 'install', result.success ? 'success' : 'failed');
    if (result.success) return;
    if (result.category === 'platform_package') {
      throw new ManagedCliPreflightOperationError(
        tool,
        'platform_dependency',
        'managed_cli_platform_dependency_missing',
      );
    }
    const code = result.category === 'disk' ? DISK_FULL : 'managed_cli_install_failed';
    throw new ManagedCliPreflightOperationError(tool, 'install', code);
  }

  /** Answers what the program says of its version. */
  async #verifyInstalled(tool: ManagedCliTool, version: string, prefix: string, trace: Trace): Promise<string> {
    const { storage, verifier } = this.#options;
    const entry = join(prefix, storage.relativeExecutablePath(tool));
    await this.#waitForEntry(tool, entry, trace);

    const verification = await verifier.verify(tool, entry, VERSION_LIMIT_MS);
    trace('repair', 'version', verification);
    if (!verification.ok) {
      const code = verification.kind === 'timeout' ? 'managed_cli_version_timeout' : 'managed_cli_version_failed';
      throw new ManagedCliPreflightOperationError(tool, 'version', code);
    }
    if (versionNumberIn(verification.version) !== version) {
      throw new ManagedCliPreflightOperationError(tool, 'version', 'managed_cli_version_mismatch');
    }
    const isComplete = await hasPlatformDependency(managedClis[tool].packageName, prefix);
    trace('repair', 'platform_dependency', isComplete ? 'success' : 'missing');
    if (!isComplete) {
      const code = 'managed_cli_platform_dependency_missing';
      throw new ManagedCliPreflightOperationError(tool, 'platform_dependency', code);
    }
    return verification.version;
  }

  /** A scanner may hold a new program back for a while. */
  async #waitForEntry(tool: ManagedCliTool, entry: string, trace: Trace): Promise<void> {
    const deadline = this.#clock.now() + ENTRY_LIMIT_MS;
    for (;;) {
      const isPresent = existsSync(entry);
      trace('repair', 'entry', isPresent ? 'present' : 'missing');
      if (isPresent) return;
      const left = deadline - this.#clock.now();
      if (left <= 0) throw new ManagedCliPreflightOperationError(tool, 'entry', 'managed_cli_entry_timeout');
      await delay(Math.min(ENTRY_INTERVAL_MS, left), this.#clock);
    }
  }

  async #announceUnpinned(tool: ManagedCliTool, activePath: string, currentVersion: string): Promise<void> {
    const pending = await this.#options.storage.manifests(tool).pending.readUsable();
    const rejectedVersion = pending?.state === 'rejected' ? pending.version : undefined;
    this.#options.onUnpinned({ tool, activePath, currentVersion, rejectedVersion });
  }

  /** The check that the store asks for, and what it found last. */
  #probe(tool: ManagedCliTool) {
    const probe = {
      last: undefined as CliVersionVerification | undefined,
      check: async (path: string, version: string): Promise<boolean> => {
        const verification = await this.#options.verifier.verify(tool, path, VERSION_LIMIT_MS);
        probe.last = verification;
        return verification.ok && versionNumberIn(verification.version) === version;
      },
    };
    return probe;
  }
}
