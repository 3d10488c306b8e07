import { boundedWait, systemClock, type Clock } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type {
  CliUpgradeError,
  CliUpgradeRequestResult,
  CliUpgradeState,
  ManagedCliTool,
} from '#shared-types/desktop-records.ts';
import { errorMessage } from '../kit/errors.ts';
import { truncateCliErrorDetail } from './cli-install.ts';
import type { UnpinnedCli } from './managed-cli-preflight.ts';
import type { CliPrepareRequest, CliPrepareResult, UpgradeTrigger } from './managed-cli-prepare.ts';
import { isManagedCliTool } from './managed-clis.ts';

export interface CliUpgradeCoordinatorOptions {
  latestVersion: (tool: ManagedCliTool) => Promise<string>;
  /** What the active program says of itself. */
  readVersion: (tool: ManagedCliTool, activePath: string) => Promise<string>;
  prepare: (request: CliPrepareRequest) => Promise<CliPrepareResult>;
  /** What the store has waiting for the tool. */
  readPending: (tool: ManagedCliTool) => Promise<{ state: 'ready' | 'rejected'; version: string } | undefined>;
  onStateChanged: (state: CliUpgradeState) => void;
  /** Keeps an upgrade from running beside other maintenance; drops it when the program is about to end. */
  runWithMaintenance?: (task: () => Promise<void>) => Promise<unknown>;
  resetTimeoutMs?: number;
  clock?: Clock;
}

interface Registration {
  readonly activePath: string;
  currentVersion: string;
  /** A version that failed before; only the user's own request tries it again. */
  rejectedVersion?: string;
}

const REJECTED: CliUpgradeError = { code: 'managed_cli_pending_rejected' };

/** Looks for newer versions of the agents whose version is not pinned and has them prepared, one at a time. */
export class CliUpgradeCoordinator {
  readonly #options: CliUpgradeCoordinatorOptions;
  readonly #registrations = new Map<ManagedCliTool, Registration>();
  readonly #states = new Map<ManagedCliTool, CliUpgradeState>();
  /** The tools that wait or run. */
  readonly #busy = new Set<ManagedCliTool>();
  readonly #queue = new SerialQueue();
  /** Aborted by a reset: whatever began before it changes nothing any more. */
  #epoch = new AbortController();
  #reset: Promise<void> | undefined;
  #isDisposed = false;

  constructor(options: CliUpgradeCoordinatorOptions) {
    this.#options = options;
  }

  register({ tool, activePath, currentVersion: told, rejectedVersion }: UnpinnedCli): void {
    if (this.#isDisposed || this.#reset) return;
    this.#registrations.set(tool, { activePath, currentVersion: extractCliVersion(told) ?? told });
    this.#restore(tool, rejectedVersion === undefined ? undefined : { state: 'rejected', version: rejectedVersion });
  }

  getAllStates(): CliUpgradeState[] {
    return [...this.#registrations.keys()].map((tool) => this.#states.get(tool) ?? { tool, status: 'idle' });
  }

  requestPrepare(tool: string, trigger: UpgradeTrigger = 'manual'): CliUpgradeRequestResult {
    if (this.#isDisposed) return refusedUpgrade('disposed');
    if (this.#reset) return refusedUpgrade('already_running');
    if (!isManagedCliTool(tool)) return refusedUpgrade('invalid_tool');
    const registration = this.#registrations.get(tool);
    if (!registration) return refusedUpgrade('not_registered');
    if (this.#busy.has(tool)) return refusedUpgrade('already_running');

    const { runWithMaintenance = (task: () => Promise<void>) => task() } = this.#options;
    const { signal } = this.#epoch;
    this.#busy.add(tool);
    const run = this.#queue.run(() => runWithMaintenance(() => this.#upgrade(tool, registration, trigger, signal)));
    const end = (): void => {
      if (!signal.aborted) this.#busy.delete(tool);
    };
    run.then(end, end);
    return { accepted: true };
  }

  /** Stops what runs and drops what waits. Answers when that is done, or after a while in which it goes on. */
  async cancelAndReset(): Promise<void> {
    if (this.#isDisposed) return;
    const { resetTimeoutMs = 2500, clock = systemClock } = this.#options;
    this.#reset ??= this.#resetNow().finally(() => (this.#reset = undefined));
    await boundedWait(this.#reset, resetTimeoutMs, { clock }).catch(() => {});
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#epoch.abort();
  }

  async #resetNow(): Promise<void> {
    this.#epoch.abort();
    await this.#queue.idle();
    const tools = [...this.#registrations.keys()];
    const waiting = await Promise.all(tools.map((tool) => this.#options.readPending(tool).catch(() => undefined)));
    if (this.#isDisposed) return;
    this.#busy.clear();
    this.#epoch = new AbortController();
    tools.forEach((tool, index) => this.#restore(tool, waiting[index]));
  }

  /** Puts a tool back to what the store says of it. */
  #restore(tool: ManagedCliTool, waiting: { state: 'ready' | 'rejected'; version: string } | undefined): void {
    const registration = this.#registrations.get(tool);
    if (!registration) return;
    const { currentVersion } = registration;
    const targetVersion = waiting?.version;
    registration.rejectedVersion = waiting?.state === 'rejected' ? targetVersion : undefined;
    if (!waiting) this.#set({ tool, status: 'idle', currentVersion });
    else if (waiting.state === 'ready') this.#set({ tool, status: 'ready', currentVersion, targetVersion });
    else this.#set({ tool, status: 'failed', currentVersion, targetVersion, error: REJECTED });
  }

  async #upgrade(
    tool: ManagedCliTool,
    registration: Registration,
    trigger: UpgradeTrigger,
    signal: AbortSignal,
  ): Promise<void> {
    const set = (state: Omit<CliUpgradeState, 'tool' | 'currentVersion'>): void => {
      if (!signal.aborted) this.#set({ tool, currentVersion: registration.currentVersion, ...state });
    };
    let targetVersion: string | undefined;
    try {
      if (signal.aborted) return;
      set({ status: 'checking' });
      if (!extractCliVersion(registration.currentVersion)) {
        const told = extractCliVersion(await this.#options.readVersion(tool, registration.activePath));
        if (!told) throw new Error('managed_cli_active_version_invalid');
        registration.currentVersion = told;
      }
      const latest = extractCliVersion(await this.#options.latestVersion(tool));
      if (!latest || !isNewerCliVersion(latest, registration.currentVersion)) return set({ status: 'idle' });
      targetVersion = latest;
      if (trigger === 'automatic' && latest === registration.rejectedVersion) {
        return set({ status: 'failed', targetVersion, error: REJECTED });
      }
      if (signal.aborted) return;
      set({ status: 'preparing', targetVersion });
      const result = await this.#options.prepare({ tool, targetVersion, trigger, signal });
      if (signal.aborted) return;
      if (result.success) {
        registration.rejectedVersion = undefined;
        set({ status: 'ready', targetVersion });
      } else {
        registration.rejectedVersion = result.rejectedVersion ?? registration.rejectedVersion;
        set({ status: 'failed', targetVersion, error: result.error });
      }
    } catch (failure) {
      const message = errorMessage(failure);
      const error = { code: 'unknown', detail: truncateCliErrorDetail(message) };
      set({ status: 'failed', targetVersion, error, errorMessage: message });
    }
  }

  #set(state: CliUpgradeState): void {
    this.#states.set(state.tool, state);
    this.#options.onStateChanged(state);
  }
}

export const refusedUpgrade = (reason: string): CliUpgradeRequestResult => ({
  accepted: false,
  error: { code: 'request_failed', params: { reason } },
});

const extractCliVersion = (text: string): string | undefined => /\d+\.\d+\.\d+(?:-[a-z\d.-]+)?/i.exec(text)?.[0];

/** By the three numbers alone; what follows them does not count. */
export function isNewerCliVersion(candidate: string, current: string): boolean {
  const numbers = (version: string): number[] => version.split(/[.-]/, 3).map(Number);
  const [theirs, ours] = [numbers(candidate), numbers(current)];
  const decisive = [0, 1, 2].find((index) => (theirs[index] ?? 0) !== (ours[index] ?? 0));
  return decisive !== undefined && (theirs[decisive] ?? 0) > (ours[decisive] ?? 0);
}
