import { SerialQueue } from '#app-shared/base/queues.ts';
import type { Caller } from '../contract/ports.ts';
import type { AgentLink, StopFailure, StopIntent } from './agent-link.ts';

export interface ProcessOwner {
  /** Starts a process with the newest configuration. Leaves none behind when it fails. */
  launch(caller?: Caller): Promise<AgentLink>;
  /** Takes the process up and listens to it, or fails, and it is stopped again. */
  adopt(link: AgentLink, caller?: Caller): Promise<void> | void;
}

/** The place of a session's one process. Whoever starts or stops it waits here for his turn. */
export class ProcessSlot {
  readonly #owner: ProcessOwner;
  readonly #report: (failure: StopFailure, intent: StopIntent) => void;
  readonly #turns = new SerialQueue();
  #link?: AgentLink;

  constructor(owner: ProcessOwner, report: (failure: StopFailure, intent: StopIntent) => void = () => {}) {
    this.#owner = owner;
    this.#report = report;
  }

  get usableLink(): AgentLink | undefined {
    return this.#link?.usable ? this.#link : undefined;
  }

  /** A process is being started or stopped. */
  get isBusy(): boolean {
    return this.#turns.size > 0;
  }

  /** A process that was started ahead runs, and nobody has taken it up. */
  get isPrepared(): boolean {
    return this.#link?.isWaiting === true;
  }

  /** Starts a process ahead of its use. The next `up` takes it up, if it still runs by then. */
  prepare(caller?: Caller): Promise<void> {
    return this.#turns.run(async () => void (this.#link ??= await this.#owner.launch(caller)));
  }

  /** The one way up: first start, resume, wake, restart, start after a crash. */
  up(caller?: Caller): Promise<AgentLink> {
    return this.#turns.run(async () => {
      if (this.usableLink) return this.usableLink;
      caller?.check();
      if (!this.isPrepared) {
        await this.#clear('configuration_change');
        this.#link = await this.#owner.launch(caller);
      }
      const link = this.#link!;
      try {
        await this.#owner.adopt(link, caller);
      } catch (failure) {
        await this.#clear('shutdown').catch(() => {});
        throw failure;
      }
      return link;
    });
  }

  /** The one way down. Whether it is `still` wanted is asked when its turn comes: much may have happened. */
  down(intent: StopIntent, still: () => boolean, graceMs?: number): Promise<void> {
    return this.#turns.run(async () => {
      if (still()) await this.#clear(intent, graceMs);
    });
  }

  /** A process that cannot be stopped keeps its place, so that no second one starts beside it. */
  async #clear(intent: StopIntent, graceMs?: number): Promise<void> {
    const link = this.#link;
    await link?.stop(intent, (failure) => this.#report(failure, intent), graceMs);
    await link?.heard();
    this.#link = undefined;
  }
}
