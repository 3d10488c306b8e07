/*
 * Runs the host's startup checks and keeps their progress for the pages. A run resets the state,
 * listens to progress while the host works, and ends either completed or with a critical error.
 * That error also decides the next run: while it is set, runPreflight continues from the steps
 * that passed instead of starting over.
 */
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type {
  CliPreflightFailure,
  PreflightStep,
  StartupPreflightProgress,
  StartupPreflightResult,
} from '#shared-types/desktop-records.ts';
import { pageBridge } from '#pages/platform/index.ts';

export const startupPreflightSteps: readonly PreflightStep[] = ['node', 'claude', 'codex', 'daemon'];

export type StepStatus = 'pending' | 'active' | 'ok' | 'warned' | 'failed';

/**
 * A phase that is not listed here counts as "active", so the host can report any intermediate
 * phase.
 */
const statusOfPhase: Readonly<Record<string, StepStatus>> = { done: 'ok', warned: 'warned', failed: 'failed' };
const nothingDone = () =>
  Object.fromEntries(startupPreflightSteps.map((step) => [step, 'pending'])) as Record<PreflightStep, StepStatus>;

/** The checks that the host makes before the pages show anything: private runtime, agents, daemon. */
export const useStartupStore = defineStore('startup', () => {
  const desktop = pageBridge().desktopApi;
  const stepStatus = ref(nothingDone());
  const currentStep = ref<PreflightStep | null>(null);
  const currentPhase = ref<string | null>(null);
  // The last phase of each step, kept because the step shown may not be the one that reported
  // last.
  const phases = new Map<PreflightStep, string>();
  const completed = ref(false);
  const running = ref(false);
  const criticalError = shallowRef<NonNullable<StartupPreflightResult['criticalFailure']> | null>(null);
  const cliFailures = shallowRef<readonly CliPreflightFailure[]>([]);

  /** After a failure the steps that have passed are not made again. */
  async function runPreflight(): Promise<void> {
    if (!desktop) {
      completed.value = true;
      return;
    }
    if (running.value) return;
    running.value = true;
    // This has to be read before the error is cleared below. If node is "ok" and claude has
    // failed, only node is handed over as passed; a "warned" step is checked again.
    const passed = criticalError.value
      ? startupPreflightSteps.filter((step) => stepStatus.value[step] === 'ok')
      : undefined;
    if (!passed) stepStatus.value = nothingDone();
    cliFailures.value = [];
    criticalError.value = null;
    currentStep.value = null;
    currentPhase.value = null;

    // Listening starts before the run, so that its first reports are not missed.
    const unsubscribe = desktop.onStartupPreflightProgress(showProgress);
    try {
      const result = await desktop.runStartupPreflight(passed?.map((step) => ({ step, status: 'ok' })));
      completed.value = result.success;
      if (result.success) return;
      // A failure without details is put down to node, because a null error would make the next
      // run start from nothing.
      criticalError.value = result.criticalFailure ?? { step: 'node', error: '' };
      cliFailures.value = result.cliFailures ?? [];
    } catch (error) {
      criticalError.value = { step: 'node', error: error instanceof Error ? error.message : String(error) };
    } finally {
      running.value = false;
      unsubscribe();
    }
  }

  /** Both agents are installed at once: when one is done, the other is named. */
  function showProgress({ step, phase }: StartupPreflightProgress): void {
    phases.set(step, phase);
    stepStatus.value[step] = statusOfPhase[phase] ?? 'active';
    const isActive = (one: PreflightStep): boolean => stepStatus.value[one] === 'active';
    // While claude and codex are both active, a "done" for claude moves the name to codex. When no
    // step is active, the one that just reported stays named.
    const named = isActive(step) ? step : (startupPreflightSteps.find(isActive) ?? step);
    currentStep.value = named;
    currentPhase.value = phases.get(named) ?? null;
  }

  return {
    isDesktop: desktop !== undefined,
    stepStatus,
    currentStep,
    currentPhase,
    completed,
    running,
    criticalError,
    cliFailures,
    runPreflight,
  };
});
