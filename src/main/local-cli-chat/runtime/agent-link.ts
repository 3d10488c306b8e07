import { type Clock, TimeoutError } from '#app-shared/base/clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import type {
  NativeComposerEvent,
  NativeInteraction,
  NativeRuntimeHandle,
  NativeTitleSettlement,
  ProcessConfiguration,
  ProcessExit,
  RuntimeCallbacks,
} from '../contract/native-runtime.ts';
import { OrderedDelivery } from './ordered-delivery.ts';

const ANSWER_MS = 60_000;
const GRACEFUL_STOP_MS = 10_000;
const FORCED_STOP_MS = 5_000;

export type StopIntent = 'sleep' | 'configuration_change' | 'shutdown';

/** There is no running agent, or it ended before it answered. */
export class ProcessGone extends Error {
  override readonly name = 'ProcessGone';
}

export class NoAnswer extends Error {
  override readonly name = 'NoAnswer';
}

/** Whether the agent gave no answer to something that it always answers at once. */
export const isUnanswered = (failure: unknown): boolean =>
  failure instanceof Error && failure.cause instanceof TimeoutError;

/** Whoever takes up a process and follows it to its end. */
export interface AgentListener {
  /** Answers the events that this caused. */
  heard(input: RuntimeInput): readonly UnifiedEvent[] | Promise<readonly UnifiedEvent[]>;
  interactionOpened(interaction: NativeInteraction): InteractionRequest;
  interactionCancelled(nativeRequestId: string | number): void;
  permissionModeConfirmed(permissionMode: PermissionMode): void;
  composerEvent(event: NativeComposerEvent): void;
  titleSettled(settlement: NativeTitleSettlement): void;
  stopping(intent: StopIntent): void;
  /** It could not be stopped, not even by force. */
  survived(): void;
  ended(exit: ProcessExit): void;
}

export type StopFailure = 'graceful_stop_timeout' | 'graceful_stop_failed' | 'force_kill_failed';

/**
 * One process, from its launch to its end. What it says before somebody listens is kept, its exit included; from its
 * end on it is silent.
 */
export class AgentLink {
  /** Set before anybody gets the link. */
  runtime!: NativeRuntimeHandle;
  /** Whether it was launched for a new session. */
  operation: 'start' | 'resume' = 'start';
  /** What it runs with. */
  configuration: ProcessConfiguration;
  stopIntent?: StopIntent;
  /** Its way to the model has ended. */
  bridgeLost = false;
  /** Some of its MCP servers are not what they should be. */
  serversFailed = false;
  readonly #clock: Clock;
  readonly #news = new OrderedDelivery<(listener: AgentListener) => void | Promise<void>>();
  readonly #atEnd = new Set<() => void>();
  #listening = false;
  #ended = false;
  #silent = false;
  /** It let a question go unanswered and has said nothing since. */
  #hanging = false;

  constructor(configuration: ProcessConfiguration, clock: Clock) {
    this.configuration = configuration;
    this.#clock = clock;
  }

  get usable(): boolean {
    return this.#listening && !this.#ended && !this.stopIntent && !this.#hanging;
  }

  /** It runs, and nobody listens to it yet. */
  get isWaiting(): boolean {
    return !this.#listening && !this.#ended && !this.stopIntent;
  }

  listen(listener: AgentListener): void {
    this.#listening = true;
    this.#news.open((tell) => tell(listener));
  }

  callbacks(): RuntimeCallbacks {
    return {
      onRuntimeInput: (input) => this.#hear(input),
      onInteraction: (interaction) => this.#ask(interaction),
      onInteractionCancelled: (_, requestId) => this.#tell((listener) => listener.interactionCancelled(requestId)),
      onPermissionModeConfirmed: (_, mode) => this.#tell((listener) => listener.permissionModeConfirmed(mode)),
      onNativeComposerEvent: (event) => this.#tell((listener) => listener.composerEvent(event)),
      onNativeTitleControlSettled: (settlement) => this.#tell((listener) => listener.titleSettled(settlement)),
      onProcessExit: (exit) => this.end(exit),
    };
  }

  /** Settles when everything that was said so far has been heard, if there is a listener. */
  async heard(): Promise<void> {
    if (this.#listening) await new Promise<void>((resolve) => this.#news.push(() => resolve()));
  }

  async ask<T>(question: (runtime: NativeRuntimeHandle) => Promise<T> | T, ms = ANSWER_MS): Promise<T> {
    if (!this.usable) throw new ProcessGone();
    return this.#answerWithin(ms, async () => question(this.runtime));
  }

  /** It seems to hang: unless it says something first, its next use starts another. */
  doubt(): void {
    this.#hanging = true;
  }

  /** Also for a process whose launch has failed, or that has been stopped. */
  end(exit: ProcessExit = { expected: true, exitCode: null, signal: null }): void {
    if (this.#ended) return;
    this.#ended = true;
    for (const giveUp of this.#atEnd) giveUp();
    this.#atEnd.clear();
    this.runtime?.interruptActivities?.();
    this.#silent = true;
    this.#news.push((listener) => listener.ended(exit));
  }

  /** Fails when the process survives even the forced stop. */
  async stop(intent: StopIntent, report: (failure: StopFailure) => void, graceMs = GRACEFUL_STOP_MS): Promise<void> {
    this.stopIntent = intent;
    if (this.#ended) return;
    this.#tell((listener) => listener.stopping(intent));
    const { runtime } = this;
    const end = (): void => this.end();
    await this.#answerWithin(graceMs, () => runtime.stop()).then(end, (failure: unknown) => {
      if (!this.#ended) report(failure instanceof NoAnswer ? 'graceful_stop_timeout' : 'graceful_stop_failed');
    });
    if (this.#hasEnded()) return;
    await this.#answerWithin(FORCED_STOP_MS, () => runtime.forceKillTree(runtime.runtimeInstanceId)).then(
      end,
      () => {},
    );
    if (this.#hasEnded()) return;
    report('force_kill_failed');
    this.#tell((listener) => listener.survived());
    throw new Error('runtime_stop_failed');
  }

  #hasEnded(): boolean {
    return this.#ended;
  }

  #tell(news: (listener: AgentListener) => void | Promise<void>): void {
    this.#hanging = false;
    if (!this.#silent) this.#news.push(news);
  }

  #hear(input: RuntimeInput): readonly UnifiedEvent[] {
    let events: readonly UnifiedEvent[] = [];
    this.#tell((listener) => {
      const caused = listener.heard(input);
      if (caused instanceof Promise) return caused.then(() => {});
      events = caused;
    });
    return events;
  }

  #ask(interaction: NativeInteraction): Promise<InteractionRequest> {
    if (this.#ended) return Promise.reject(new Error('runtime_expired'));
    return new Promise((resolve, reject) => {
      const refuse = (): void => reject(new Error('runtime_expired'));
      this.#atEnd.add(refuse);
      this.#tell((listener) => {
        if (!this.#atEnd.delete(refuse)) return;
        try {
          resolve(listener.interactionOpened(interaction));
        } catch (failure) {
          reject(failure as Error);
        }
      });
    });
  }

  /** Fails at once when the process ends, so that a late answer reaches nobody. */
  #answerWithin<T>(ms: number, question: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      const giveUp = (): void => reject(new ProcessGone());
      const cancelTimer = this.#clock.after(ms, () => {
        this.#hanging = true;
        reject(new NoAnswer());
      });
      this.#atEnd.add(giveUp);
      const done = (): void => {
        cancelTimer();
        this.#atEnd.delete(giveUp);
      };
      question().finally(done).then(resolve, reject);
    });
  }
}
