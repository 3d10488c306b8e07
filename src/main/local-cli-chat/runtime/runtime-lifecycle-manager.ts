import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { StopFailure, StopIntent } from './agent-link.ts';
import { type ProcessOwner, ProcessSlot } from './process-slot.ts';

/** A session whose process is started, put to sleep and stopped here. */
export interface SupervisedSession extends ProcessOwner {
  readonly vendorType: VendorType;
  /** Whether nobody would miss the process now, as the session can be resumed and nothing runs or waits in it. */
  readonly isIdle: boolean;
  /** Ends the session's work, and its process with it. */
  release(): Promise<void>;
}

export interface RuntimeLifecycleOptions {
  clock?: Clock;
  idleSleepMs?: number;
  /** So many idle processes stay awake; beyond that the one that has rested longest goes to sleep. */
  maxIdleHotRuntimes?: number;
  onDiagnostic?: (diagnostic: { code: StopFailure; vendorType: VendorType; reason: StopIntent }) => void;
}

interface Rest {
  readonly slot: ProcessSlot;
  /** Since when nothing has happened in the session. */
  since: number;
  cancelTimer?: () => void;
}

/** Knows every agent process of the host, and when it sleeps. */
export class RuntimeLifecycleManager {
  readonly #sessions = new Map<SupervisedSession, Rest>();
  readonly #clock: Clock;
  readonly #idleSleepMs: number;
  readonly #maxIdleHotRuntimes: number;
  readonly #onDiagnostic: NonNullable<RuntimeLifecycleOptions['onDiagnostic']>;
  readonly #capacity = new CoalescingRunner(() => this.#keepCapacity());
  #suspended = false;

  constructor({
    clock = systemClock,
    idleSleepMs = 15 * 60_000,
    maxIdleHotRuntimes = 5,
    onDiagnostic = () => {},
  }: RuntimeLifecycleOptions = {}) {
    this.#clock = clock;
    this.#idleSleepMs = idleSleepMs;
    this.#maxIdleHotRuntimes = maxIdleHotRuntimes;
    this.#onDiagnostic = onDiagnostic;
  }

  /** The place for a session's process. From now on `stopAll` reaches the session, also while its first one starts. */
  startSession(session: SupervisedSession): ProcessSlot {
    const { vendorType } = session;
    const slot = new ProcessSlot(session, (code, reason) => this.#onDiagnostic({ code, vendorType, reason }));
    this.#sessions.set(session, { slot, since: this.#clock.now() });
    return slot;
  }

  /** For a session that is over and whose process is gone. */
  forgetSession(session: SupervisedSession): void {
    this.#sessions.get(session)?.cancelTimer?.();
    this.#sessions.delete(session);
  }

  /** Something has happened in the session: its rest begins anew. */
  noteActivity(session: SupervisedSession): void {
    const rest = this.#sessions.get(session);
    if (!rest) return;
    rest.since = this.#clock.now();
    this.#watch(session, rest);
    if (rest.slot.isPrepared || this.#isResting(session, rest)) void this.#capacity.request();
  }

  handleSystemSuspend(): void {
    this.#suspended = true;
    for (const { cancelTimer } of this.#sessions.values()) cancelTimer?.();
  }

  /** The time that the computer slept counts as rest. */
  handleSystemResume(): void {
    this.#suspended = false;
    for (const [session, rest] of this.#sessions) this.#watch(session, rest);
  }

  /** Ends every session that there is now. What begins meanwhile is not touched. */
  async stopAll(): Promise<void> {
    await Promise.allSettled(Array.from(this.#sessions.keys(), (session) => session.release()));
  }

  /** Also while the session is at work: nobody tells when it comes to rest. */
  #watch(session: SupervisedSession, rest: Rest): void {
    rest.cancelTimer?.();
    if (this.#suspended) return;
    const left = rest.since + this.#idleSleepMs - this.#clock.now();
    if (left > 0) rest.cancelTimer = this.#clock.after(left, () => this.#watch(session, rest));
    else if (this.#isResting(session, rest)) void this.#sleep(session, rest);
  }

  async #keepCapacity(): Promise<void> {
    for (;;) {
      // Lets whoever reported the activity finish first.
      await Promise.resolve();
      const sessions = Array.from(this.#sessions);
      const resting = sessions.filter(([session, rest]) => this.#isResting(session, rest));
      // One that waits for the first message of its chat takes a place as well, but does not sleep.
      const prepared = sessions.filter(([, { slot }]) => slot.isPrepared);
      if (resting.length === 0 || resting.length + prepared.length <= this.#maxIdleHotRuntimes) return;
      const [longest] = resting.sort(([, a], [, b]) => a.since - b.since);
      await this.#sleep(...longest!);
    }
  }

  #isResting(session: SupervisedSession, { slot }: Rest): boolean {
    return !this.#suspended && slot.usableLink !== undefined && session.isIdle;
  }

  /** A failed stop has been reported, and the process keeps its place. */
  #sleep(session: SupervisedSession, rest: Rest): Promise<void> {
    return rest.slot.down('sleep', () => this.#isResting(session, rest)).catch(() => {});
  }
}

/** What the desktop tells about the computer's own sleep. */
export interface PowerMonitor {
  onSuspend(listener: () => void): () => void;
  onResume(listener: () => void): () => void;
}

export function bindPowerMonitor(power: PowerMonitor, manager: RuntimeLifecycleManager): () => void {
  const unbind = [
    power.onSuspend(() => manager.handleSystemSuspend()),
    power.onResume(() => manager.handleSystemResume()),
  ];
  return () => {
    for (const remove of unbind) remove();
  };
}
