import { unlessAborted } from '#app-shared/base/abort.ts';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import {
  createInitialUpdateState,
  sameUpdateVersion,
  type UpdateInfo,
  type UpdateState,
} from '#shared-types/updates.ts';
import { errorMessage } from '../kit/errors.ts';

export interface DownloadProgress {
  readonly percent: number;
  readonly transferred: number;
  readonly total: number;
}

export interface UpdateCoordinatorOptions {
  /** Only a program that was installed from a release looks for the next one by itself. */
  readonly isPackaged: boolean;
  /** Nothing when the service did not tell. */
  checkUpdate(): Promise<UpdateInfo | undefined>;
  downloadUpdate(info: UpdateInfo, onProgress: (progress: DownloadProgress) => void): Promise<void>;
  /** Ends the program, installs the downloaded version and starts that. Fails when the program goes on. */
  installAndRestart(): Promise<void>;
  runWithMaintenance(job: () => Promise<void>): Promise<unknown>;
  onStateChanged(state: UpdateState): void;
  readonly clock?: Clock;
}

type CheckReason = 'startup' | 'periodic' | 'manual' | 'retry';

const STARTUP_DELAY_MS = 10_000;
const PERIOD_MS = 4 * 3600_000;
const RETRY_DELAY_MS = 5 * 60_000;

/** When to look for a new version of the program, to load it ahead, and to install it. */
export class UpdateCoordinator {
  readonly #options: UpdateCoordinatorOptions;
  readonly #clock: Clock;
  #state = createInitialUpdateState();
  #stateBeforeCheck = this.#state;
  /** It lasts until the version that it found is loaded, or until there is no more hope for that. */
  #activeCheck: Promise<UpdateState> | undefined;
  #isStarted = false;
  /** Aborted when the program begins to end. What began before has no say afterwards. */
  #exit = new AbortController();
  #endRetryWait = (): void => {};
  #cancelStartupCheck = (): void => {};
  #cancelPeriodicCheck = (): void => {};

  constructor(options: UpdateCoordinatorOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  getState(): UpdateState {
    return structuredClone(this.#state);
  }

  /** Allows checks, and begins those that nobody has to ask for. */
  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    this.#armTimers();
  }

  /** To be called when the computer has slept. */
  handleResume(): void {
    const { nextCheckAt } = this.#state;
    if (nextCheckAt && Date.parse(nextCheckAt) <= this.#clock.now()) this.#checkPeriodically();
  }

  checkNow(reason: CheckReason = 'manual'): Promise<UpdateState> {
    const { status } = this.#state;
    if (!this.#isStarted || this.#exit.signal.aborted || status === 'ready') return Promise.resolve(this.getState());
    this.#activeCheck ??= this.#runCheck(reason).finally(() => (this.#activeCheck = undefined));
    return this.#activeCheck;
  }

  /** Whoever asks for the next attempt need not wait until it would begin by itself. */
  retryDownload(): Promise<UpdateState> {
    this.#endRetryWait();
    return this.checkNow('retry');
  }

  /** False when there is nothing to install, or when the program had to go on. */
  async installReadyUpdate(): Promise<boolean> {
    if (this.#state.status !== 'ready') return false;
    try {
      await this.#options.installAndRestart();
      return true;
    } catch (error) {
      this.#patch({ errorMessage: errorMessage(error) });
      return false;
    }
  }

  /** The program ends: no check and no further attempt begins. A download that runs may still become ready. */
  sealForExit(): void {
    this.#exit.abort();
    this.#cancelStartupCheck();
    this.#cancelPeriodicCheck();
    if (this.#state.status === 'checking') this.#replace(this.#stateBeforeCheck);
    if (this.#state.status === 'retry_wait') this.#patch({ status: 'failed', nextRetryAt: null });
  }

  reopenAfterExitFailure(): void {
    this.#exit = new AbortController();
    if (this.#isStarted) this.#armTimers();
  }

  async #runCheck(reason: CheckReason): Promise<UpdateState> {
    const { signal } = this.#exit;
    await this.#options.runWithMaintenance(() => this.#check(reason, signal));
    return this.getState();
  }

  async #check(reason: CheckReason, exit: AbortSignal): Promise<void> {
    const before = (this.#stateBeforeCheck = this.#state);
    const isAskedFor = reason === 'manual' || reason === 'retry';
    this.#patch({ status: 'checking', errorMessage: null, checkOutcome: 'unknown' });
    const [info, failure] = await this.#options.checkUpdate().then(
      (answer) => [answer, 'Update check failed'] as const,
      (error: unknown) => [undefined, errorMessage(error)] as const,
    );
    if (exit.aborted) return;

    const { nextCheckAt } = this.#state;
    const checkedAt = this.#timeIn(0);
    if (!info) {
      const news = isAskedFor ? { errorMessage: failure, checkOutcome: 'check_failed' as const, checkedAt } : {};
      return this.#replace({ ...before, nextCheckAt, ...news });
    }
    if (!info.hasUpdate) {
      const upToDate = { updateInfo: info, checkOutcome: 'up_to_date', checkedAt } as const;
      return this.#replace({ ...createInitialUpdateState(), nextCheckAt, ...upToDate });
    }
    const found = { updateInfo: info, checkOutcome: 'update_available', checkedAt } as const;
    // Loading it anew after it has failed is a button of its own.
    const hasFailedBefore = before.status === 'failed' && sameUpdateVersion(before.updateInfo, info);
    if (reason === 'manual' && hasFailedBefore) return this.#replace({ ...before, nextCheckAt, ...found });
    this.#patch(found);
    await this.#download(info, exit);
  }

  async #download(info: UpdateInfo, exit: AbortSignal): Promise<void> {
    const { maxAttempts } = this.#state;
    for (let attempt = 1; !exit.aborted; attempt++) {
      const nothingYet = { progressPercent: 0, transferredBytes: 0, totalBytes: info.fileSize };
      this.#patch({ status: 'downloading', attempt, nextRetryAt: null, errorMessage: null, ...nothingYet });
      try {
        await this.#options.downloadUpdate(info, (progress) => this.#showProgress(progress));
        const { totalBytes } = this.#state;
        return this.#patch({ status: 'ready', progressPercent: 100, transferredBytes: totalBytes });
      } catch (error) {
        const failure = { errorMessage: errorMessage(error) };
        if (attempt >= maxAttempts || exit.aborted) return this.#patch({ status: 'failed', ...failure });
        this.#patch({ status: 'retry_wait', nextRetryAt: this.#timeIn(RETRY_DELAY_MS), ...failure });
        const askedFor = new Promise<void>((resolve) => (this.#endRetryWait = resolve));
        await unlessAborted(exit, Promise.race([delay(RETRY_DELAY_MS, this.#clock), askedFor])).catch(() => {});
      }
    }
  }

  #showProgress({ percent, transferred, total }: DownloadProgress): void {
    const progressPercent = Math.min(Math.max(Math.round(percent), 0), 100);
    // Told a hundred times, not for every piece that arrives.
    if (progressPercent === this.#state.progressPercent) return;
    this.#patch({ progressPercent, transferredBytes: transferred, totalBytes: total || this.#state.totalBytes });
  }

  #armTimers(): void {
    if (!this.#options.isPackaged) return;
    this.#cancelStartupCheck = this.#clock.after(STARTUP_DELAY_MS, () => void this.checkNow('startup'));
    this.#checkPeriodicallyAt(this.#clock.now() + PERIOD_MS);
  }

  #checkPeriodicallyAt(time: number): void {
    this.#cancelPeriodicCheck();
    this.#patch({ nextCheckAt: new Date(time).toISOString() });
    this.#cancelPeriodicCheck = this.#clock.after(time - this.#clock.now(), () => this.#checkPeriodically());
  }

  /** The next one falls on the same grid of times, however late this one is. */
  #checkPeriodically(): void {
    const due = Date.parse(this.#state.nextCheckAt!);
    const missed = Math.floor((this.#clock.now() - due) / PERIOD_MS);
    this.#checkPeriodicallyAt(due + (missed + 1) * PERIOD_MS);
    void this.checkNow('periodic');
  }

  #timeIn(ms: number): string {
    return new Date(this.#clock.now() + ms).toISOString();
  }

  #patch(change: Partial<UpdateState>): void {
    this.#replace({ ...this.#state, ...change });
  }

  #replace(state: UpdateState): void {
    this.#state = state;
    this.#options.onStateChanged(this.getState());
  }
}
