import { randomUUID } from 'node:crypto';
import type { Clock } from '#app-shared/base/clock.ts';
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  ProcessState,
  QueueItem,
  QueuePausedReason,
  QueueState,
  RuntimeSnapshot,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { TurnOrigin } from '#shared-types/local-cli-chat/turns.ts';
import type { RuntimeInput, RuntimeInputOf } from '../adapters/unified/runtime-inputs.ts';
import type { DiagnosticRecord } from '../diagnostics/index.ts';
import { NoAnswer, ProcessGone } from '../runtime/agent-link.ts';
import type { DispatchError, DispatchOutcome, ProcessExit } from '../contract/native-runtime.ts';
import { limitFailureCode } from './subscription-limits.ts';
import {
  acceptanceUnknown,
  configurationRefusal,
  deliveryFailure,
  interruptedPendingError,
  processStopError,
  publicDispatchError,
} from './queue-errors.ts';

const CANCEL_CONVERGENCE_MS = 5_000;

export type SubmitOutcome = DispatchOutcome | { status: 'queued'; queueItemId: string };

/** The agent hangs, or refuses what goes ahead of the message. Another one, started for it, may take it. */
export class NotTaken extends Error {
  override readonly name = 'NotTaken';
}

/** With what the sender has left for the moment when the message is handed over. */
export interface QueuedMessage<Context> {
  operationId: string;
  parts: MessagePart[];
  context: Context;
}

export interface QueueRuntimePort<Context> {
  readonly session: SessionRef;
  readonly clock: Clock;
  readonly snapshot: Readonly<RuntimeSnapshot>;
  /** Whether the process already works with what the user has chosen. */
  readonly routeApplied: boolean;
  publish(input: RuntimeInput): void;
  report(record: Pick<DiagnosticRecord, 'level' | 'event'> & Record<string, unknown>): void;
  /**
   * Makes the message ready and brings the process up and in line with the wanted configuration. Answers how to hand the
   * message over, or nothing when it has to be refused. Never fails. Handing it over answers nothing when the agent has
   * begun a turn by itself, behind which the message waits.
   */
  beforeDispatch(message: QueuedMessage<Context>): Promise<(() => Promise<DispatchOutcome | undefined>) | undefined>;
  interrupt(turnId: string): Promise<unknown>;
  /** Ends the process if it still works on that turn. */
  stopRuntimeAfterCancel(turnId: string): Promise<unknown>;
  discardAcceptanceUnknown(operationId: string): void;
}

export interface ProcessStopNotice extends ProcessExit {
  processState: ProcessState;
  /** The host stopped the process for reasons of its own: no message that still waits pays for it. */
  keepQueued: boolean;
}

interface Entry<Context> extends QueuedMessage<Context> {
  readonly item: QueueItem;
  readonly origin: TurnOrigin | undefined;
  /** Tells whoever sent the message; only the first answer counts. */
  readonly answer: (outcome: SubmitOutcome) => void;
  /** Handed to the agent, which has not answered yet. */
  inHand: boolean;
  wasNotTaken: boolean;
}

/** How a message ends: what its sender hears, and what the page does. */
interface Fate {
  outcome: DispatchOutcome;
  settled?: { status: 'failed' | 'cancelled'; error?: UnifiedError };
}

interface Cancel {
  readonly turnId: string;
  /** Ends the wait of whoever cancelled the turn. */
  readonly release: () => void;
  cancelTimer: () => void;
  /** The turn did not end in time, so its process is being stopped. */
  escalated: boolean;
}

const rejected = (error: DispatchError): DispatchOutcome => ({ status: 'rejected', error });
const failed = (error: DispatchError, outcome = rejected(error)): Fate => ({
  outcome,
  settled: { status: 'failed', error: publicDispatchError(error) },
});
const unknownFate = failed(acceptanceUnknown, { status: 'acceptance_unknown' });
const cancelledFate: Fate = { outcome: rejected(deliveryFailure), settled: { status: 'cancelled' } };

/** The messages of one session. They are handed to the agent one at a time, each between two turns. */
export class SessionInputQueue<Context> {
  readonly #port: QueueRuntimePort<Context>;
  readonly #errands: (() => Promise<unknown>)[] = [];
  #entries: Entry<Context>[] = [];
  #queueState: QueueState = 'running';
  #pausedReason: QueuePausedReason | undefined;
  #holds = 0;
  #cancel: Cancel | undefined;
  #advancing = false;
  /** The turn that the agent has begun since the last message was handed over. */
  #begunTurnId: string | undefined;

  constructor(port: QueueRuntimePort<Context>) {
    this.#port = port;
  }

  get idle(): boolean {
    return !this.#advancing && this.#entries.length === 0 && !this.#runningTurnId;
  }

  get length(): number {
    return this.#entries.length;
  }

  get pausedReason(): QueuePausedReason | undefined {
    return this.#pausedReason;
  }

  get state(): QueueState {
    return this.#queueState;
  }

  submit(
    operationId: string,
    parts: MessagePart[],
    { origin, context, answer }: { origin?: TurnOrigin; context: Context; answer: (outcome: SubmitOutcome) => void },
  ): void {
    const item: QueueItem = {
      queueItemId: randomUUID(),
      operationId,
      parts,
      admission: this.#runningTurnId ? 'queued_behind_turn' : 'immediate',
      state: 'queued',
      enqueuedAt: this.#now,
    };
    const mustWait = this.#entries.length > 0 || this.#runningTurnId !== undefined;
    const entry: Entry<Context> = {
      operationId,
      parts,
      item,
      origin,
      context,
      answer,
      inHand: false,
      wasNotTaken: false,
    };
    this.#entries.push(entry);
    this.#report(entry, { level: 'info', event: 'input.queued', queueLength: this.#entries.length });
    this.#publishQueueChanged();
    if (mustWait) answer({ status: 'queued', queueItemId: item.queueItemId });
    void this.#advance();
  }

  /** For work on the process, which must not meet a message half handed over. */
  betweenDispatches<T>(errand: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.#errands.push(() => errand().then(resolve, reject));
      void this.#advance();
    });
  }

  pause(reason: QueuePausedReason): void {
    this.restorePauseState('paused', reason);
  }

  restorePauseState(queueState: QueueState, reason?: QueuePausedReason): void {
    if (this.#queueState === queueState && this.#pausedReason === reason) return;
    this.#queueState = queueState;
    this.#pausedReason = reason;
    this.#publishQueueChanged();
    void this.#advance();
  }

  continueQueue(): void {
    if (this.#queueState === 'running') return;
    this.restorePauseState('running');
    this.#port.report({ level: 'info', event: 'queue.continued', queueLength: this.#entries.length });
  }

  /** What still waits leaves without a word, as the page sees it go. */
  cancelQueue(): void {
    const entries = this.#entries;
    this.#leave(
      entries.map((entry) => [
        entry,
        entry.inHand ? { ...cancelledFate, outcome: unknownFate.outcome } : { outcome: cancelledFate.outcome },
      ]),
    );
    this.#port.report({ level: 'info', event: 'queue.cancelled', removedCount: entries.length });
  }

  /** Nothing is handed over until the answered function is called. */
  acquireDispatchHold(): () => void {
    this.#holds++;
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.#holds--;
      void this.#advance();
    };
  }

  /** Settles when the agent has been asked, the turn has ended, or the agent had its time. Fails when it refuses. */
  async stopCurrentTurn(): Promise<void> {
    const turnId = this.#runningTurnId;
    if (!turnId || this.#cancel?.turnId === turnId) return;
    this.#endCancel();
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const cancel: Cancel = {
      turnId,
      release: resolve,
      cancelTimer: this.#port.clock.after(CANCEL_CONVERGENCE_MS, () => void this.#escalate(cancel)),
      escalated: false,
    };
    this.#cancel = cancel;
    this.#port.publish({ type: 'turn.stopping.changed', turnId, stopping: true });
    this.#port.interrupt(turnId).then(
      () => resolve(),
      (failure: unknown) => {
        // A process that has ended takes its turn along.
        if (failure instanceof ProcessGone || cancel.escalated || this.#cancel !== cancel) return resolve();
        reject(failure as Error);
        this.#giveUp(cancel);
      },
    );
    await promise;
  }

  /** `keepQueued` while the host stops the process for reasons of its own. */
  applyRuntimeInput(input: RuntimeInput, keepQueued: boolean): void {
    if (input.type === 'turn.completed') this.#hearOfEnd(input, keepQueued);
    else {
      if (input.type === 'turn.started') this.#begunTurnId = input.turn.turnId;
      const runningTurnId = this.#runningTurnId;
      this.#port.publish(input);
      // Codex tells why a turn fails before it tells that it has ended.
      if (input.type === 'runtime.error' && runningTurnId && !this.#runningTurnId) this.#hearOfFailure(input.error);
    }
    void this.#advance();
  }

  handleProcessStopped(notice: ProcessStopNotice): void {
    const { session, snapshot } = this.#port;
    const { keepQueued, processState, expected } = notice;
    const error = notice.error ?? processStopError(session, notice);
    const affected = this.#entries.filter(({ inHand }) => inHand || !keepQueued);
    const turnId = this.#runningTurnId;
    const cancelled = turnId !== undefined && this.#cancel?.turnId === turnId;
    const hadPrompts = snapshot.interactions.length > 0;
    this.#endCancel();
    if (turnId) {
      this.#reportCutOffTools(turnId);
      const end = cancelled ? { status: 'cancelled' as const } : { status: 'interrupted' as const, error };
      this.#port.publish({ type: 'turn.completed', turnId, ...end, completedAt: this.#now });
    }
    const fate: Fate = cancelled
      ? cancelledFate
      : { outcome: rejected({ ...error, code: error.code! }), settled: { status: 'failed', error } };
    if (turnId || affected.length > 0) this.#leave(affected.map((entry) => [entry, entry.inHand ? unknownFate : fate]));
    if (hadPrompts) this.#port.publish({ type: 'interaction.changed', interactions: [] });
    this.#port.publish({ type: 'process.changed', processState });
    if (!keepQueued) {
      const level = expected ? 'warn' : 'error';
      this.#port.report({ level, event: 'queue.process_exited', ...(notice.error && { error: notice.error }) });
    }
    void this.#advance();
  }

  get #now(): string {
    return new Date(this.#port.clock.now()).toISOString();
  }

  get #runningTurnId(): string | undefined {
    const turn = this.#port.snapshot.currentTurn;
    return turn?.status === 'running' ? turn.turnId : undefined;
  }

  // ---- The end of a turn ----

  #hearOfEnd(completion: RuntimeInputOf<'turn.completed'>, keepQueued: boolean): void {
    const { turnId, status, refineTerminal } = completion;
    const runs = turnId === this.#runningTurnId;
    const isCorrection = refineTerminal && turnId === this.#port.snapshot.currentTurn?.turnId;
    if (!runs && !isCorrection) return;
    const affected = keepQueued ? [] : this.#entries.filter(({ inHand }) => !inHand);
    const cancelled = this.#cancel?.turnId === turnId;
    const end = cancelled && status !== 'completed' ? asCancelled(completion) : completion;
    // Claude Code may end a cancelled turn as a success and correct that right after. Until then nothing new begins.
    if (cancelled && (isCorrection || end.status !== 'completed')) this.#endCancel();
    this.#cancel?.release();
    this.#port.publish(end);
    if (!runs && !cancelled) return;
    if (end.status === 'cancelled') return this.#leave(affected.map((entry) => [entry, cancelledFate]));
    if (end.status === 'interrupted') {
      const error = interruptedPendingError(this.#port.session);
      const outcome = rejected({ ...error, code: error.code! });
      return this.#leave(affected.map((entry) => [entry, { outcome, settled: { status: 'failed', error } }]));
    }
    this.#hearOfFailure(end.error);
  }

  /** Without credits all that waits would fail, one after another, and would have to be written again when there are some. */
  #hearOfFailure(error: UnifiedError | undefined): void {
    if (this.#queueState !== 'running') return;
    const isUnpaid = error && (limitFailureCode(error) ?? error.code === 'upstream_billing_error');
    if (this.#entries.length > 0 && isUnpaid) this.pause('provider_unavailable');
    else this.#publishQueueChanged();
  }

  async #escalate(cancel: Cancel): Promise<void> {
    const { turnId } = cancel;
    cancel.escalated = true;
    cancel.release();
    if (this.#runningTurnId === turnId) {
      const { runtimeInstanceId } = this.#port.snapshot;
      this.#port.report({ level: 'warn', event: 'turn.cancel.convergence_timeout', runtimeInstanceId, turnId });
      await this.#port.stopRuntimeAfterCancel(turnId).catch(() => {});
    }
    if (this.#cancel !== cancel) return;
    if (this.#runningTurnId === turnId) {
      const { runtimeInstanceId } = this.#port.snapshot;
      this.#port.report({ level: 'error', event: 'turn.cancel.convergence_failed', runtimeInstanceId, turnId });
    }
    this.#giveUp(cancel);
  }

  #giveUp({ turnId }: Cancel): void {
    this.#endCancel();
    this.#port.publish({ type: 'turn.stopping.changed', turnId, stopping: false });
    void this.#advance();
  }

  #endCancel(): void {
    this.#cancel?.cancelTimer();
    this.#cancel?.release();
    this.#cancel = undefined;
  }

  #reportCutOffTools(turnId: string): void {
    const { runtimeInstanceId, currentTurn } = this.#port.snapshot;
    for (const item of currentTurn?.items ?? []) {
      if (item.type !== 'tool_call' || item.category !== 'mcp' || item.status !== 'running') continue;
      const tool = { toolUseId: item.callId, toolName: item.toolName, toolStatus: 'cancelled' };
      this.#port.report({ level: 'warn', event: 'mcp_tool.lifecycle', runtimeInstanceId, turnId, ...tool });
    }
  }

  // ---- Handing over ----

  /** One step at a time. Each ends with its message gone or with nothing left to do, so this cannot spin. */
  async #advance(): Promise<void> {
    if (this.#advancing) return;
    this.#advancing = true;
    for (let step = this.#nextStep(); step; step = this.#nextStep()) await step();
    this.#advancing = false;
    for (const { answer, item } of this.#entries) answer({ status: 'queued', queueItemId: item.queueItemId });
  }

  #nextStep(): (() => Promise<unknown>) | undefined {
    return this.#errands.shift() ?? (this.#canDispatch() ? () => this.#dispatch(this.#entries[0]!) : undefined);
  }

  #canDispatch(): boolean {
    const isFree = this.#queueState === 'running' && this.#holds === 0;
    return isFree && this.#entries.length > 0 && !this.#runningTurnId && !this.#cancel;
  }

  async #dispatch(entry: Entry<Context>): Promise<void> {
    const handOver = await this.#port.beforeDispatch(entry);
    if (this.#entries[0] !== entry) return;
    if (!handOver) return this.#leave([[entry, failed(configurationRefusal(this.#pausedReason))]]);
    // A turn that ran while the process was to be brought in line may have ended since: then all of it is done again.
    if (!this.#canDispatch() || !this.#port.routeApplied) return;
    const outcome = await this.#handOver(entry, handOver);
    if (!this.#entries.includes(entry)) return outcome && this.#undo(entry, outcome);
    entry.inHand = false;
    if (!outcome) {
      entry.item.state = 'queued';
      return this.#publishQueueChanged();
    }
    if (outcome.status !== 'accepted') {
      const isUnknown = outcome.status === 'acceptance_unknown';
      if (isUnknown) this.#pauseBehind(entry);
      const error = isUnknown ? undefined : outcome.error;
      this.#report(entry, { level: 'warn', event: `input.dispatch.${outcome.status}`, ...(error && { error }) });
      return this.#leave([[entry, error ? failed(error) : unknownFate]]);
    }
    this.#leave([[entry, { outcome }]]);
    this.#report(entry, { level: 'info', event: 'input.dispatch.accepted', turnId: outcome.turnId });
  }

  /** Answers nothing when it is worth another try. */
  async #handOver(
    entry: Entry<Context>,
    handOver: () => Promise<DispatchOutcome | undefined>,
  ): Promise<DispatchOutcome | undefined> {
    entry.inHand = true;
    entry.item.state = 'waiting_acceptance';
    this.#report(entry, { level: 'info', event: 'input.dispatch.started' });
    this.#begunTurnId = undefined;
    const answer = handOver().catch((failure: unknown) => {
      if (!(failure instanceof NotTaken) || entry.wasNotTaken) return notDelivered(failure);
      entry.wasNotTaken = true;
    });
    this.#publishQueueChanged();
    const outcome = await answer;
    // An agent that names no turn has begun the one for this message meanwhile.
    const isNamed = outcome?.status !== 'accepted' || outcome.turnId !== entry.operationId;
    return isNamed ? outcome : { ...outcome, turnId: this.#begunTurnId ?? outcome.turnId };
  }

  #pauseBehind({ operationId }: Entry<Context>): void {
    this.#port.discardAcceptanceUnknown(operationId);
    this.#queueState = 'paused';
    this.#pausedReason = 'acceptance_unknown';
  }

  /** Given up while the agent was taking it: its turn is stopped as if the user had asked for that. */
  #undo(entry: Entry<Context>, outcome: DispatchOutcome): void {
    if (outcome.status === 'acceptance_unknown') this.#port.discardAcceptanceUnknown(entry.operationId);
    if (outcome.status !== 'accepted' || this.#port.snapshot.processState !== 'running') return;
    this.#publishAccepted(entry, outcome.turnId);
    if (this.#runningTurnId === outcome.turnId) this.stopCurrentTurn().catch(() => {});
  }

  /** The only way out of the queue: the page hears of it first, then whoever waits for the message. */
  #leave(leaving: readonly (readonly [Entry<Context>, Fate])[]): void {
    const gone = new Set(leaving.map(([entry]) => entry));
    this.#entries = this.#entries.filter((entry) => !gone.has(entry));
    if (this.#entries.length === 0 && !leaving.some(([, { outcome }]) => outcome.status === 'accepted')) {
      this.#queueState = 'running';
      this.#pausedReason = undefined;
    }
    for (const [entry, { outcome, settled }] of leaving) {
      if (outcome.status === 'accepted') this.#publishAccepted(entry, outcome.turnId);
      else if (settled) this.#publishSettled(entry, settled);
    }
    this.#publishQueueChanged();
    for (const [{ answer }, { outcome }] of leaving) answer(outcome);
  }

  // ---- What the page sees. It never sees messages that the host sends on its own ----

  #publishAccepted({ operationId, parts, origin }: Entry<Context>, turnId: string): void {
    const shown = isHidden(origin) ? {} : { parts };
    this.#port.publish({ type: 'input.accepted', operationId, turnId, ...shown, ...(origin && { origin }) });
  }

  #publishSettled({ operationId, parts, origin }: Entry<Context>, settled: NonNullable<Fate['settled']>): void {
    const shown = isHidden(origin) ? [] : parts;
    this.#port.publish({ type: 'input.settled', operationId, parts: shown, ...settled, ...(origin && { origin }) });
  }

  #publishQueueChanged(): void {
    const reason = this.#pausedReason;
    const queue = this.#entries.filter(({ origin }) => !isHidden(origin)).map(({ item }) => ({ ...item }));
    this.#port.publish({ type: 'queue.changed', queueState: this.#queueState, queue, ...(reason && { reason }) });
  }

  #report({ operationId, item }: Entry<Context>, record: DiagnosticRecord): void {
    this.#port.report({ diagnosticId: operationId, operationId, queueItemId: item.queueItemId, ...record });
  }
}

const isHidden = (origin: TurnOrigin | undefined): boolean => origin === 'internal_control';

/** What went wrong in it concerns nobody any more. */
function asCancelled({ error: _, ...end }: RuntimeInputOf<'turn.completed'>): RuntimeInputOf<'turn.completed'> {
  return { ...end, status: 'cancelled' };
}

const notDelivered = (failure: unknown): DispatchOutcome =>
  failure instanceof NoAnswer ? { status: 'acceptance_unknown' } : rejected(deliveryFailure);
