/** Keeps the private script runtime and the agents installed, and says which agent can be launched. */
import { join } from 'node:path';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { InstalledProgram, InstallResult, ManagedCliTool } from '#shared-types/desktop-records.ts';
import { errorMessage } from '../kit/errors.ts';
import { checkClaudeLoginStatus } from './claude-login-status.ts';
import { CliInstaller } from './cli-install.ts';
import { checkCliLatestVersion, readLatestVersion } from './cli-latest-version.ts';
import { CliUpgradeCoordinator, refusedUpgrade } from './cli-upgrade-coordinator.ts';
import { CodexAuthValidator } from './codex-auth-validator.ts';
import { findAgent, findAgentPath } from './installed-agent.ts';
import type { EmitDiagnostic } from './managed-cli-diagnostics.ts';
import { ManagedCliPreflight } from './managed-cli-preflight.ts';
import { ManagedCliPreparer } from './managed-cli-prepare.ts';
import { ManagedCliVersionVerifier } from './managed-cli-process.ts';
import { fullCliCapabilities, ManagedCliRegistry, type ManagedCliReader } from './managed-cli-registry.ts';
import { ManagedCliStorage } from './managed-cli-storage.ts';
import { isManagedCliTool, managedClis, managedCliTools } from './managed-clis.ts';
import { NpmRegistryExecutor, registryName, type NpmRegistryOptions } from './npm-registry.ts';
import type { Log, Publish } from './ports.ts';
import { Programs } from './programs.ts';
import { ScriptRuntime } from './script-runtime.ts';
import { runStartupPreflight } from './startup-preflight.ts';

export { cliLaunchEnvironment, resolveManagedCliInvocation } from './managed-cli-invocation.ts';
export type { ManagedCliInvocation } from './managed-cli-invocation.ts';
export type { ManagedCliLaunchTarget, ManagedCliReader } from './managed-cli-registry.ts';

export interface ProvisioningOptions {
  homeDirectory: string;
  /** The product's own folder in the home. */
  productDirectory: string;
  /** Holds the archive of the private runtime. */
  archiveDirectory: string;
  /** `explicitRegistry` is VARLUNE_NPM_REGISTRY when left out. */
  registries?: Omit<NpmRegistryOptions, 'onFallback'>;
  /** The host's environment, from which the children's follow. */
  env?: NodeJS.ProcessEnv;
  /** A tool that is given none follows the newest version. */
  pinnedCliVersion?: (tool: ManagedCliTool) => string | undefined;
  installDaemon: () => Promise<unknown>;
  /** After a start-up check in which everything passed. */
  onReady?: () => void;
  publish: Publish;
  hasMainWindow: () => boolean;
  runWithMaintenance?: (task: () => Promise<void>) => Promise<unknown>;
  emitDiagnostic?: EmitDiagnostic;
  log?: Log;
  clock?: Clock;
}

type ProvisioningOperation =
  | 'runStartupPreflight'
  | 'checkClaudeCode'
  | 'checkCodexCli'
  | 'checkVendorLogin'
  | 'checkNodeRuntime'
  | 'installNodeRuntime'
  | 'cancelNodeInstall'
  | 'installClaudeCode'
  | 'installCodexCli'
  | 'cancelCliInstall'
  | 'checkCliLatestVersion'
  | 'getCliUpgradeStates'
  | 'requestCliUpgrade';

export interface Provisioning {
  /** Which agent can be launched, from which executable, with which capabilities. */
  registry: ManagedCliReader;
  /** The private Node: its executable, its npm, and the folder of its commands. */
  runtime: ScriptRuntime;
  upgrades: CliUpgradeCoordinator;
  /**
   * Asks the installed agents for their versions. To be called while the window is still on its way: its first
   * preflight then finds the answers.
   */
  askAhead(): void;
  /** What the pages may ask. */
  operations: Pick<MethodsOf<DesktopChannels>, ProvisioningOperation>;
  /** Ends every process that was started here. */
  close(): Promise<void>;
}

const INSTALLED_CHECK_MS = 5000;

export function createProvisioning(options: ProvisioningOptions): Provisioning {
  const { homeDirectory, productDirectory, archiveDirectory, publish, hasMainWindow } = options;
  const { env = process.env, log = console, clock = systemClock, emitDiagnostic, installDaemon } = options;
  const { pinnedCliVersion = (tool: ManagedCliTool) => managedClis[tool].pinnedVersion } = options;
  const programs = new Programs();
  const common = { programs, env, publish, hasMainWindow, log, clock };

  const registry = new ManagedCliRegistry({ capabilitiesForVendor: () => fullCliCapabilities, now: clock.now });
  const reader = registry.asReader();
  const registries = new NpmRegistryExecutor({
    explicitRegistry: env.VARLUNE_NPM_REGISTRY,
    ...options.registries,
    onFallback: (failed, next, operation) =>
      log.warn('[NpmRegistry]', operation, registryName(failed), '→', registryName(next)),
  });
  const runtime = new ScriptRuntime({
    ...common,
    directory: join(productDirectory, 'node'),
    archiveDirectory,
  });
  const storage = new ManagedCliStorage({
    directory: join(productDirectory, 'managed-cli'),
    legacyEntry: (tool) => runtime.agentCommand(tool),
    clock,
  });
  const verifier = new ManagedCliVersionVerifier({ ...common, runtime });
  const installer = new CliInstaller({ ...common, runtime, registries });
  const latestVersionSource = { ...common, runtime, registries };
  const latestVersion = (tool: ManagedCliTool): Promise<string> =>
    readLatestVersion(latestVersionSource, managedClis[tool].packageName);

  const preparer = new ManagedCliPreparer({ ...common, storage, installer, verifier });
  const upgrades = new CliUpgradeCoordinator({
    latestVersion,
    async readVersion(tool, activePath) {
      const answer = await verifier.verify(tool, activePath, INSTALLED_CHECK_MS);
      if (!answer.ok) throw new Error(answer.reason ?? answer.kind);
      return answer.version;
    },
    prepare: (request) => preparer.prepare(request),
    readPending: (tool) => storage.manifests(tool).pending.readUsable(),
    onStateChanged: (state) => publish('onCliUpgradeStateChanged', state),
    runWithMaintenance: options.runWithMaintenance,
    clock,
  });
  const preflight = new ManagedCliPreflight({
    ...common,
    storage,
    installer,
    verifier,
    registry,
    commandPath: (tool) => runtime.agentCommand(tool),
    pinnedCliVersion,
    latestVersion,
    onUnpinned: (cli) => upgrades.register(cli),
    emitDiagnostic,
  });

  const lookup = { ...common, registry: reader, storage, runtime, homeDirectory };
  const codexAuth = new CodexAuthValidator({
    ...common,
    findCodex: () => findAgent(lookup, 'codex'),
    homeDirectory,
    nodePath: () => runtime.nodePath,
  });

  const install = async (tool: ManagedCliTool): Promise<InstallResult> => {
    try {
      await preflight.run(tool);
      return { success: true };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  };
  const checkInstalled = async (tool: ManagedCliTool): Promise<InstalledProgram> => {
    const path = await findAgentPath(lookup, tool);
    const verification = path && (await verifier.verify(tool, path, INSTALLED_CHECK_MS));
    return verification && verification.ok ? { installed: true, version: verification.version } : { installed: false };
  };

  return {
    registry: reader,
    runtime,
    upgrades,
    askAhead() {
      for (const tool of managedCliTools) {
        const begin = async (): Promise<void> => {
          const active = await storage.resolveActive(tool);
          if (active) verifier.verifyAhead(tool, active.path, INSTALLED_CHECK_MS);
        };
        begin().catch(() => {});
      }
    },
    operations: {
      async runStartupPreflight(previousResults) {
        const services = { ...common, runtime, preflight, registry: reader, installDaemon };
        const result = await runStartupPreflight(services, previousResults);
        if (result.success) options.onReady?.();
        return result;
      },
      checkClaudeCode: () => checkInstalled('claude-code'),
      checkCodexCli: () => checkInstalled('codex'),
      async checkVendorLogin({ vendor, trigger }) {
        if (vendor === 'codex') return codexAuth.check(trigger);
        return checkClaudeLoginStatus(await findAgent(lookup, 'claude-code'));
      },
      checkNodeRuntime: () => runtime.check(),
      installNodeRuntime: () => runtime.install(),
      cancelNodeInstall: async () => runtime.cancelInstall(),
      installClaudeCode: () => install('claude-code'),
      installCodexCli: () => install('codex'),
      async cancelCliInstall(tool) {
        if (isManagedCliTool(tool)) installer.cancel(tool);
      },
      checkCliLatestVersion: ({ packageName, currentVersion }) =>
        checkCliLatestVersion(latestVersionSource, packageName, currentVersion),
      getCliUpgradeStates: async () => upgrades.getAllStates(),
      async requestCliUpgrade(tool) {
        if (isManagedCliTool(tool) && pinnedCliVersion(tool)) return refusedUpgrade('not_registered');
        return upgrades.requestPrepare(tool);
      },
    },
    async close() {
      upgrades.dispose();
      await programs.close();
    },
  };
}
