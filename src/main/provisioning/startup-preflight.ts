/*
 * Runs the startup steps in order and collects one result per step that was reached. Node comes
 * first, then the agents side by side, then the daemon; a failure in one stage returns before the
 * next begins. Work reports trouble by throwing, and runStep and checkCli turn that into a log
 * entry, a progress event and a recorded failure, so the caller receives a result and not an
 * exception. Results of an earlier run decide which work can be left out.
 */
import type {
  CliPreflightFailure,
  ManagedCliTool,
  PreflightStep,
  StartupPreflightResult,
  StartupPreflightStep,
} from '#shared-types/desktop-records.ts';
import { errorMessage } from '../kit/errors.ts';
import { ManagedCliPreflightOperationError, type ManagedCliPreflight } from './managed-cli-preflight.ts';
import type { ManagedCliReader } from './managed-cli-registry.ts';
import { managedCliTools, managedClis } from './managed-clis.ts';
import type { Log, Publish } from './ports.ts';
import type { ScriptRuntime } from './script-runtime.ts';

export interface StartupPreflightServices {
  runtime: Pick<ScriptRuntime, 'check' | 'repair'>;
  preflight: Pick<ManagedCliPreflight, 'run'>;
  registry: ManagedCliReader;
  /** Puts the files of the local daemon in place. */
  installDaemon: () => Promise<unknown>;
  publish: Publish;
  log: Log;
}

/**
 * Makes the machine ready for the local workbench: the private runtime, then both agents, then the daemon's files.
 * The first stage that fails ends the run; steps that passed in an earlier run are not repeated.
 */
export async function runStartupPreflight(
  services: StartupPreflightServices,
  previousResults: readonly { step: string; status: string }[] = [],
): Promise<StartupPreflightResult> {
  const { runtime, preflight, registry, installDaemon, publish, log } = services;
  const steps: StartupPreflightStep[] = [];
  // Only "ok" counts, so a step that failed earlier is tried again.
  const passed = (step: PreflightStep): boolean =>
    previousResults.some((result) => result.step === step && result.status === 'ok');
  const done = (step: PreflightStep): void => {
    publish('onStartupPreflightProgress', { step, phase: 'done' });
  };
  // Logs and publishes but does not touch `steps`; the callers record the result, because the
  // agents need theirs in a fixed order.
  const failed = (step: PreflightStep, label: string, error: string): void => {
    log.error(`[Preflight] ${label} 失败（关键，阻断）:`, error);
    publish('onStartupPreflightProgress', { step, phase: 'failed', message: error });
  };

  /** Answers whether the run may go on. */
  const runStep = async (step: 'node' | 'daemon', label: string, work: () => Promise<unknown>): Promise<boolean> => {
    try {
      if (!passed(step)) await work();
      // Also reached when the work was skipped, so listeners see each passed step end as done.
      done(step);
      steps.push({ step, status: 'ok' });
      return true;
    } catch (failure) {
      const error = errorMessage(failure);
      failed(step, label, error);
      steps.push({ step, status: 'failed', error });
      return false;
    }
  };
  const checkNode = async (): Promise<void> => {
    publish('onStartupPreflightProgress', { step: 'node', phase: 'checking' });
    // Repair installs right away, so a runtime that already works must return here.
    if ((await runtime.check()).installed) return;
    publish('onStartupPreflightProgress', { step: 'node', phase: 'installing' });
    await runtime.repair();
  };
  const checkDaemon = async (): Promise<void> => {
    publish('onStartupPreflightProgress', { step: 'daemon', phase: 'checking' });
    await installDaemon();
  };
  // Answers undefined for success and catches what the work throws. So one failing agent does not
  // make Promise.all reject while the other is still at work.
  const checkCli = async (tool: ManagedCliTool): Promise<CliPreflightFailure | undefined> => {
    const { step, label, vendorType } = managedClis[tool];
    try {
      // An earlier pass is not enough: the agent must also have a launch target now, otherwise the
      // preflight runs again.
      if (!passed(step) || !registry.getLaunchTarget(vendorType).ok) await preflight.run(tool);
      done(step);
      return undefined;
    } catch (error) {
      // A failure of unknown kind is wrapped to get the same shape, under the general verification
      // code.
      const failure =
        error instanceof ManagedCliPreflightOperationError
          ? error.failure
          : new ManagedCliPreflightOperationError(tool, 'version', 'managed_cli_verification_failed').failure;
      // The page is told the code only, so a message that differs from it is logged here or lost.
      if (failure.code !== errorMessage(error)) log.error(`[Preflight] ${label}:`, errorMessage(error));
      failed(step, label, failure.code);
      return failure;
    }
  };

  if (!(await runStep('node', 'Node.js', checkNode))) return unsuccessful(steps);

  const outcomes = await Promise.all(managedCliTools.map(checkCli));
  // Recorded after both have ended, in the order of the tools and not of finishing, so the result
  // does not depend on which agent was faster.
  managedCliTools.forEach((tool, index) => {
    const { step } = managedClis[tool];
    const failure = outcomes[index];
    steps.push(failure ? { step, status: 'failed', error: failure.code } : { step, status: 'ok' });
  });
  const cliFailures = outcomes.filter((failure) => failure !== undefined);
  // `cliFailures` is present only when an agent failed; a failed runtime or daemon leaves it out.
  if (cliFailures.length > 0) return { ...unsuccessful(steps), cliFailures };

  if (!(await runStep('daemon', 'Daemon', checkDaemon))) return unsuccessful(steps);
  return { success: true, steps };
}

function unsuccessful(steps: StartupPreflightStep[]): StartupPreflightResult {
  // The first failure in step order becomes the critical one. If both agents failed, that is the
  // one listed earlier.
  const failed = steps.find(({ status }) => status === 'failed');
  return { success: false, steps, criticalFailure: failed && { step: failed.step, error: failed.error ?? '' } };
}
