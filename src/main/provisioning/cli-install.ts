import { mkdir, rm } from 'node:fs/promises';
import type { CliUpgradeError, ManagedCliTool } from '#shared-types/desktop-records.ts';
import { withSearchPath } from '../kit/environment.ts';
import { errorMessage } from '../kit/errors.ts';
import type { ProgramResult } from '../kit/run-program.ts';
import { repairPlatformPackage } from './cli-platform-package.ts';
import { managedClis } from './managed-clis.ts';
import {
  classifyNpmFailure,
  DOWNLOAD_LIMIT_MS,
  npmEnvironment,
  npmFailureCode,
  NpmRegistryError,
  runNpm,
} from './npm-registry.ts';
import type { Npm, NpmFailureCategory, NpmRegistryExecutor } from './npm-registry.ts';
import type { Log, Publish, ReportInstall } from './ports.ts';
import type { Programs } from './programs.ts';
import { prefixBinDirectory, type ScriptRuntime } from './script-runtime.ts';

export interface CliInstallRequest {
  tool: ManagedCliTool;
  /** Emptied before every attempt. */
  prefix: string;
  version: string;
  signal?: AbortSignal;
  /** Tells the pages nothing: for an installation that nobody waits for. */
  quiet?: boolean;
}

export type CliInstallResult =
  { success: true } | { success: false; error: string; category: NpmFailureCategory; upgradeError: CliUpgradeError };

export interface CliInstallerOptions {
  programs: Programs;
  runtime: ScriptRuntime;
  registries: NpmRegistryExecutor;
  env: NodeJS.ProcessEnv;
  publish: Publish;
  log: Log;
}

const DETAIL_MAXIMUM = 300;
const CANCELLED = 'managed_cli_prepare_cancelled';

class CliInstallError extends NpmRegistryError {
  override readonly name = 'CliInstallError';
  readonly upgradeError: CliUpgradeError;

  constructor(category: NpmFailureCategory, message: string, upgradeError: CliUpgradeError) {
    super(category, message);
    this.upgradeError = upgradeError;
  }
}

/** Installs an agent's package into a folder of its own, from the first registry that can give it. */
export class CliInstaller {
  readonly #options: CliInstallerOptions;
  readonly #running = new Set<{ tool: ManagedCliTool; controller: AbortController }>();

  constructor(options: CliInstallerOptions) {
    this.#options = options;
  }

  async install(request: CliInstallRequest): Promise<CliInstallResult> {
    const { tool, quiet = false } = request;
    const { label, packageName } = managedClis[tool];
    const { programs, runtime, registries, publish, env, log } = this.#options;
    const report: ReportInstall = (stage, message) => {
      if (!quiet) publish('onCliInstallProgress', { tool, stage, message });
    };
    const own = { tool, controller: new AbortController() };
    const signal = AbortSignal.any([own.controller.signal, ...(request.signal ? [request.signal] : [])]);
    this.#running.add(own);
    try {
      const ready = await runtime.ensure(report);
      if (!ready.success) throw new CliInstallError('local', ready.error, npmError(ready.error));
      report('npm', `正在安装 ${label}...`);
      const npm = { ...ready, programs, env: npmEnvironment(env, ready.nodePath) };
      await registries.execute(`install:${packageName}`, (registry) =>
        this.#attempt({ ...request, registry, npm, signal, report }),
      );
      report('done', `${label} 安装完成`);
      return { success: true };
    } catch (failure) {
      const { message: error, category, upgradeError } = asInstallError(failure);
      log.error(`[CliInstall:${label}]`, quiet ? upgradeError.code : error);
      report('error', error);
      return { success: false, error, category, upgradeError };
    } finally {
      this.#running.delete(own);
    }
  }

  /** Ends the installations of the tool, together with every process they started. */
  cancel(tool: ManagedCliTool): void {
    for (const running of this.#running) if (running.tool === tool) running.controller.abort();
  }

  async #attempt(
    attempt: CliInstallRequest & { registry: string; npm: Npm; signal: AbortSignal; report: ReportInstall },
  ): Promise<void> {
    const { tool, version, prefix, registry, npm, signal, report } = attempt;
    const { packageName } = managedClis[tool];
    assertNotCancelled(signal);
    await rm(prefix, { recursive: true, force: true });
    await mkdir(prefix, { recursive: true });

    const env = {
      ...withSearchPath(npm.env, [prefixBinDirectory(prefix)]),
      npm_config_prefix: prefix,
      // The package's install script puts the program in its place, whatever the user's own npm settings are.
      npm_config_ignore_scripts: 'false',
      // Without a network npm would wait a minute before its last attempt, and the user with it.
      npm_config_fetch_retry_maxtimeout: '10000',
    };
    const args = ['install', '-g', `${packageName}@${version}`, '--prefix', prefix];
    args.push('--include=optional', '--fetch-timeout=30000');
    const run = await runNpm(npm, args, {
      registry,
      env,
      signal,
      timeoutMs: DOWNLOAD_LIMIT_MS,
      onOutput: (chunk, stream) => reportOutput(chunk, stream, report),
    });
    assertNotCancelled(signal);
    // Of files that it could not write for want of room npm only warns.
    const isCutShort = /TAR_ENTRY_ERROR (?:ENOSPC|EDQUOT)/.test(run.stderr.toString());
    if (run.end !== 'exited' || run.code !== 0 || isCutShort) throw installFailure(run, prefix);

    await repairPlatformPackage({ packageName, prefix, registry, npm: { ...npm, env }, signal }).catch(
      (error: unknown) => {
        assertNotCancelled(signal);
        const text = errorMessage(error);
        const category = npmFailureCode(text) ? classifyNpmFailure(text) : 'platform_package';
        throw new CliInstallError(category, text, { code: 'unknown', detail: truncateCliErrorDetail(text) });
      },
    );
  }
}

function reportOutput(chunk: Buffer, stream: 'stdout' | 'stderr', report: ReportInstall): void {
  const text = chunk.toString().trim();
  if (!text) return;
  if (stream === 'stderr') return report('npm-info', text);
  for (const line of text.split(/\r?\n/).filter((entry) => entry !== '')) {
    report(/added|changed|removed/.test(line) ? 'npm-done' : 'npm', line);
  }
}

function assertNotCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new CliInstallError('local', CANCELLED, { code: 'request_failed' });
}

function installFailure({ end, code, stderr, error }: ProgramResult, prefix: string): CliInstallError {
  if (error) {
    const text = `启动安装进程失败: ${error.message}`;
    return new CliInstallError('local', text, { code: 'unknown', detail: truncateCliErrorDetail(text) });
  }
  const text = stderr.toString().trim();
  const upgradeError = classifyCliInstallFailure(text, prefix, code ?? -1);
  const category = end === 'timed_out' ? 'network' : classifyNpmFailure(text);
  return new CliInstallError(category, upgradeError.detail ?? upgradeError.code, upgradeError);
}

/** What to tell the user, from all that npm wrote on its standard error. */
export function classifyCliInstallFailure(text: string, prefix: string, exitCode: number): CliUpgradeError {
  const detail = truncateCliErrorDetail(text);
  if (/EBUSY|resource busy or locked/i.test(text)) return { code: 'cli_in_use', detail };
  if (/EACCES|permission denied/i.test(text)) return { code: 'permission_denied', params: { prefix }, detail };
  const code = npmFailureCode(text);
  if (code) {
    const reason = /^npm (?:error|ERR!) (?!code )(.+)$/m.exec(text)?.[1] ?? '';
    return { code: 'npm_error', params: { code }, detail: truncateCliErrorDetail(`${code}: ${reason}`) };
  }
  return detail ? { code: 'unknown', detail } : { code: 'process_exit', params: { exitCode } };
}

export function truncateCliErrorDetail(text: string): string | undefined {
  const detail = text.trim();
  return detail.length > DETAIL_MAXIMUM ? `${detail.slice(0, DETAIL_MAXIMUM - 3)}...` : detail || undefined;
}

function asInstallError(failure: unknown): CliInstallError {
  if (failure instanceof CliInstallError) return failure;
  const message = errorMessage(failure);
  const category = failure instanceof NpmRegistryError ? failure.category : classifyNpmFailure(message);
  return new CliInstallError(category, message, npmError(message));
}

const npmError = (text: string): CliUpgradeError => ({ code: 'npm_error', detail: truncateCliErrorDetail(text) });
