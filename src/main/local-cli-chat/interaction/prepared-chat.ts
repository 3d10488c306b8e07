import type { Clock } from '#app-shared/base/clock.ts';
import { Scope, type Ticket } from '#app-shared/base/scope.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { Caller } from '../contract/ports.ts';
import type { SessionRuntimeRecord, SessionStart } from './runtime-record.ts';

/** Whoever writes on tells so every minute. */
const KEPT_MS = 2 * 60_000;

export interface PreparedChatOptions {
  clock: Clock;
  launchTarget(vendorType: VendorType): { registrationId?: string };
  /** What an agent finds when it starts in the folder now. Nothing where the user has to be asked first. */
  stateOfFolder(workingDirectory: string): Promise<string | undefined>;
  /** Renewed when something has changed that an agent learns only at its start. */
  facts: Scope;
  begin(start: SessionStart): SessionRuntimeRecord;
}

interface Preparation {
  readonly record: SessionRuntimeRecord;
  /** All that the agent was started with. */
  readonly basis: string;
  readonly facts: Ticket;
  keptUntil: number;
  cancelTimer: () => void;
}

/**
 * The agent of the new chat for which somebody is just writing the first message. Nobody sees it before that message comes,
 * which gets it only if another one, started then, would be the same.
 */
export class PreparedChat {
  readonly #options: PreparedChatOptions;
  readonly #latest = new Scope();
  #preparation: Preparation | undefined;

  constructor(options: PreparedChatOptions) {
    this.#options = options;
  }

  /** Starts it, unless it is there already. */
  async keep(startOf: () => Promise<SessionStart>, caller: Caller): Promise<void> {
    const { clock, begin } = this.#options;
    const latest = this.#latest.renew();
    const facts = this.#options.facts.ticket();
    const start = await startOf();
    const basis = await this.#basisOf(start);
    caller.check();
    if (!latest.isCurrent) return;
    if (!this.#isUsable(basis)) {
      void this.#end();
      if (basis === undefined) return;
      const record = begin(start);
      this.#preparation = { record, basis, facts, keptUntil: 0, cancelTimer: () => {} };
      // The first message tries again, and tells why it fails.
      record.prepare(caller).catch(() => {});
    }
    const preparation = this.#preparation!;
    preparation.cancelTimer();
    preparation.keptUntil = clock.now() + KEPT_MS;
    preparation.cancelTimer = clock.after(KEPT_MS, () => void this.drop());
  }

  /** Belongs to whoever gets it. Ends what does not fit. */
  async take(start: SessionStart): Promise<SessionRuntimeRecord | undefined> {
    const latest = this.#latest.renew();
    if (!this.#preparation) return undefined;
    const basis = await this.#basisOf(start);
    if (!latest.isCurrent) return undefined;
    if (!this.#isUsable(basis)) {
      void this.#end();
      return undefined;
    }
    const { record, cancelTimer } = this.#preparation;
    cancelTimer();
    this.#preparation = undefined;
    return record;
  }

  /** The user has left the chat, or writes no more. Settles when the agent is gone. */
  async drop(): Promise<void> {
    this.#latest.renew();
    await this.#end();
  }

  #isUsable(basis: string | undefined): boolean {
    const { record, facts, keptUntil, basis: own } = this.#preparation ?? {};
    // The computer may have slept, and its timers with it.
    return own === basis && !record?.released && facts?.isCurrent === true && this.#options.clock.now() < keptUntil!;
  }

  async #end(): Promise<void> {
    const preparation = this.#preparation;
    this.#preparation = undefined;
    preparation?.cancelTimer();
    await preparation?.record.release().catch(() => {});
  }

  async #basisOf(start: SessionStart): Promise<string | undefined> {
    const { launchTarget, stateOfFolder } = this.#options;
    const { registrationId } = launchTarget(start.vendorType);
    // Where the folder is gone, the launch tells so.
    const folder = await stateOfFolder(start.workingDirectory).catch(() => undefined);
    return folder === undefined ? undefined : JSON.stringify([start, registrationId, folder]);
  }
}
