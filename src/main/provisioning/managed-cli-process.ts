import { dirname } from 'node:path';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import { withSearchPath } from '../kit/environment.ts';
import { resolveManagedCliInvocation } from './managed-cli-invocation.ts';
import { managedClis } from './managed-clis.ts';
import type { Programs } from './programs.ts';
import type { ScriptRuntime } from './script-runtime.ts';

export type CliVersionVerification = { durationMs: number } & (
  | { ok: true; version: string; path: string }
  | {
      ok: false;
      kind: 'missing' | 'process_failure' | 'timeout' | 'empty_output';
      reason?: string;
      exitCode?: number | null;
    }
);

export interface ManagedCliVersionVerifierOptions {
  programs: Programs;
  runtime: Pick<ScriptRuntime, 'nodePath' | 'binDirectory'>;
  env: NodeJS.ProcessEnv;
  clock?: Clock;
}

const OUTPUT_MAXIMUM = 64 * 1024;

/** Runs an agent with "--version" and tells what came of it. Never fails. */
export class ManagedCliVersionVerifier {
  readonly #options: ManagedCliVersionVerifierOptions;
  readonly #clock: Clock;
  /** Checks that nobody has asked for yet, by the path of the program. */
  readonly #ahead = new Map<string, ReturnType<ManagedCliVersionVerifier['verify']>>();

  constructor(options: ManagedCliVersionVerifierOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Begins a check whose good end spares the next one of the same program. */
  verifyAhead(tool: ManagedCliTool, path: string, timeoutMs: number): void {
    this.#ahead.set(path, this.verify(tool, path, timeoutMs));
  }

  async verify(tool: ManagedCliTool, path: string, timeoutMs: number): Promise<CliVersionVerification> {
    const ahead = this.#ahead.get(path);
    this.#ahead.delete(path);
    const known = await ahead;
    if (known?.ok) return known;
    const start = this.#clock.now();
    const outcome = await this.#run(tool, path, timeoutMs);
    return { ...outcome, durationMs: this.#clock.now() - start };
  }

  async #run(tool: ManagedCliTool, path: string, timeoutMs: number) {
    const { programs, runtime, env } = this.#options;
    const { nodePath, binDirectory } = runtime;
    const invocation = await resolveManagedCliInvocation(managedClis[tool].vendorType, path, ['--version'], {
      nodePath,
    }).catch(() => undefined);
    if (!invocation) return { ok: false, kind: 'missing' } as const;

    const run = await programs.run({
      ...invocation,
      cwd: dirname(path),
      env: withSearchPath(env, [binDirectory, dirname(path)]),
      timeoutMs,
      maximumBytes: OUTPUT_MAXIMUM,
      stopWhenFull: true,
    });
    const failure = (reason: string) => ({ ok: false, kind: 'process_failure', reason }) as const;
    if (run.end === 'not_started') return failure('spawn_error');
    if (run.end === 'timed_out') return { ok: false, kind: 'timeout', reason: 'deadline_exceeded' } as const;
    if (run.end === 'output_full') {
      return failure(`${run.stdout.length === OUTPUT_MAXIMUM ? 'stdout' : 'stderr'}_limit_exceeded`);
    }
    const { code: exitCode } = run;
    if (exitCode !== 0) {
      const hasReason = run.stderr.toString().trim() !== '';
      return { ...failure(hasReason ? 'non_zero_exit_with_stderr' : 'non_zero_exit'), exitCode };
    }
    const version = run.stdout.toString().trim();
    if (!version) return { ok: false, kind: 'empty_output', exitCode } as const;
    return { ok: true, version, path } as const;
  }
}

/** The number in what a program says of its version: "2.1.277 (Claude Code)". */
export const versionNumberIn = (text: string): string | undefined => /\d+\.\d+\.\d+/.exec(text)?.[0];
