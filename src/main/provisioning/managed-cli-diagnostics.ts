import { randomUUID } from 'node:crypto';
import type { Clock } from '#app-shared/base/clock.ts';
import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import type { CliVersionVerification } from './managed-cli-process.ts';
import { managedClis } from './managed-clis.ts';

export type EmitDiagnostic = (record: { level: 'info' | 'warn'; event: string; [field: string]: unknown }) => void;

/** Notes one stage of a preflight: a word for its outcome, or the verification that it consisted of. */
export type Trace = (
  operation: 'warm_check' | 'repair',
  stage: 'version' | 'install' | 'entry' | 'platform_dependency',
  outcome: 'success' | 'failed' | 'present' | 'missing' | CliVersionVerification,
) => void;

/** The records of one preflight share an operation id and count their time from here. */
export function preflightTrace(tool: ManagedCliTool, clock: Clock, emit: EmitDiagnostic = () => {}): Trace {
  const start = clock.now();
  const operationId = randomUUID();
  return (operation, stage, found) => {
    const { outcome, exitCode, reason } = typeof found === 'string' ? { outcome: found } : summaryOf(found);
    const durationMs = clock.now() - start;
    const noReason = stage === 'install' ? 'installer_did_not_report_numeric_exit_code' : 'not_applicable';
    emit({
      level: outcome === 'success' || outcome === 'present' ? 'info' : 'warn',
      event: 'managed_cli_preflight',
      operationId,
      vendorType: managedClis[tool].vendorType,
      tool,
      operation,
      stage,
      outcome,
      entryCategory: process.platform === 'win32' ? 'windows_cmd' : 'posix_executable',
      durationMs,
      exitCode: exitCode ?? null,
      exitCodeMissingReason: exitCode == null ? (reason ?? noReason) : undefined,
      pollRelativeMs: stage === 'entry' ? durationMs : undefined,
    });
  };
}

interface Summary {
  outcome: string;
  exitCode?: number | null;
  reason?: string;
}

const summaryOf = (verification: CliVersionVerification): Summary =>
  verification.ok ? { outcome: 'success', exitCode: 0 } : { ...verification, outcome: verification.kind };
