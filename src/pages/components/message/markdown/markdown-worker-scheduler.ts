/*
 * Hands texts to a parse worker and answers each request with a promise. `#admit` starts a request
 * at once when the worker is idle; otherwise it waits in `#pending`, bounded by number and bytes,
 * or is turned away. `#finish` ends the request in flight and picks the next, so control goes
 * round between it and `#start` until nothing waits. `#disable` is the way out for good: it
 * empties everything, and from then on requests get a 'fallback' result.
 */
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import { createWorkerLine, type WorkerFailure } from '#pages/kit/worker-line.ts';
import type { MarkdownDocument, MarkdownParseOptions } from './markdown-document.ts';
import { parseReplyCodec, type MarkdownParseRequest } from './parse-messages.ts';

const MOST_PENDING = 16;
/**
 * Bytes of waiting source texts, at two for each UTF-16 unit, so about four million characters.
 * The request in flight does not count.
 */
const BUDGET = 8 * 1024 * 1024;
const LONGEST_PARSE = 5000;

export interface MarkdownScheduleRequest {
  /** Of several requests for one part only the latest waits. */
  readonly partKey: string;
  readonly source: string;
  readonly options: MarkdownParseOptions;
}

export type MarkdownScheduleResult =
  | { readonly status: 'parsed'; readonly document: MarkdownDocument }
  /** A later request of the part has taken its place. */
  | { readonly status: 'superseded' }
  /** No room; the next change of the part tries again. */
  | { readonly status: 'rejected' }
  | { readonly status: 'fallback'; readonly reason: 'worker' | 'budget' };

type DisableReason = WorkerFailure | 'invalid_result' | 'parse_error' | 'source_mismatch';
type FallbackReason = 'single_source_oversize' | 'pending_budget_exhausted';

export interface MarkdownWorkerSchedulerOptions {
  readonly create: () => Worker;
  readonly report: (event: string, reason: DisableReason | FallbackReason | 'timeout') => void;
  readonly clock?: Clock;
}

interface Entry extends MarkdownScheduleRequest {
  readonly bytes: number;
  readonly resolve: (result: MarkdownScheduleResult) => void;
}

/**
 * Owns the parse worker: one request at a time, finished texts before streaming ones. The first sign that the worker
 * misbehaves ends it for good; a text that it cannot finish only costs it its life, and the next text gets a new one.
 */
export class MarkdownWorkerScheduler {
  readonly #report: MarkdownWorkerSchedulerOptions['report'];
  readonly #clock: Clock;
  readonly #worker: ReturnType<typeof createWorkerLine<MarkdownParseRequest>>;
  /** At most one for each part, in the order in which they came. */
  #pending: Entry[] = [];
  #inFlight: (Entry & { readonly requestId: string; readonly stopTimer: () => void }) | undefined;
  #requestCount = 0;
  #isDisabled = false;

  constructor({ create, report, clock = systemClock }: MarkdownWorkerSchedulerOptions) {
    this.#report = report;
    this.#clock = clock;
    this.#worker = createWorkerLine({
      create,
      onMessage: (message) => this.#receive(message),
      onFailure: (reason) => this.#disable(reason),
    });
  }

  schedule(request: MarkdownScheduleRequest): Promise<MarkdownScheduleResult> {
    // Being turned away is a result too, not a rejection, so callers have to look at `status`.
    return new Promise((resolve) => this.#admit({ ...request, bytes: 2 * request.source.length, resolve }));
  }

  #admit(entry: Entry): void {
    const { partKey, options, bytes, resolve } = entry;
    if (this.#isDisabled) return resolve({ status: 'fallback', reason: 'worker' });
    // Comes before the check for an idle worker, so a finished text over the budget is not parsed
    // even then. A streaming one of that size can start when the worker is idle, but finds no room
    // to wait.
    if (!options.streaming && bytes > BUDGET) return this.#fallBack(entry, 'single_source_oversize');
    // Nothing waits while nothing is in flight, because `#finish` starts the next request itself.
    // Starting at once therefore overtakes nobody.
    if (!this.#inFlight) return this.#start(entry);

    // Gives up its place before room is counted, so the older request is gone even if the new one
    // is then rejected. A request of the same part that is already in flight goes on.
    this.#supersede(this.#pending.find((pending) => pending.partKey === partKey));
    if (!options.streaming) {
      // Finished texts push out streaming ones, the oldest first, and no more than needed: with 16
      // small texts waiting, one streaming text makes way. `filter` gives a copy to walk, since
      // `#supersede` replaces `#pending`.
      for (const pending of this.#pending.filter((other) => other.options.streaming)) {
        if (!this.#hasRoomFor(bytes)) this.#supersede(pending);
      }
    }
    if (this.#hasRoomFor(bytes)) this.#pending.push(entry);
    else if (options.streaming) resolve({ status: 'rejected' });
    else this.#fallBack(entry, 'pending_budget_exhausted');
  }

  #hasRoomFor(bytes: number): boolean {
    const waiting = this.#pending.reduce((sum, entry) => sum + entry.bytes, 0);
    return this.#pending.length < MOST_PENDING && waiting + bytes <= BUDGET;
  }

  #supersede(entry: Entry | undefined): void {
    if (!entry) return;
    this.#pending = this.#pending.filter((other) => other !== entry);
    entry.resolve({ status: 'superseded' });
  }

  /**
   * The reason 'budget' tells the caller that this text was too much, while the worker stays in
   * use for others.
   */
  #fallBack(entry: Entry, reason: FallbackReason): void {
    this.#report('local_cli_markdown_terminal_budget_fallback', reason);
    entry.resolve({ status: 'fallback', reason: 'budget' });
  }

  #start(entry: Entry): void {
    const requestId = `markdown-${++this.#requestCount}`;
    const stopTimer = this.#clock.after(LONGEST_PARSE, () => this.#giveUp());
    // Set before posting, since `#receive` drops messages when nothing is in flight.
    this.#inFlight = { ...entry, requestId, stopTimer };
    this.#worker.post({ requestId, source: entry.source, options: entry.options });
  }

  #giveUp(): void {
    // Stopped before `#finish`, which may post the next text at once: the other way round, the
    // stop would hit that one.
    this.#worker.stop();
    this.#report('local_cli_markdown_worker_stopped', 'timeout');
    this.#finish({ status: 'fallback', reason: 'worker' });
  }

  #receive(message: unknown): void {
    const entry = this.#inFlight;
    if (!entry) return;
    const reply = parseReplyCodec.adopt(message);
    // With one request at a time, an answer with another id cannot be a late one that is due, so
    // it counts as misbehaviour.
    if (!reply.success || reply.data.requestId !== entry.requestId) return this.#disable('invalid_result');
    if (reply.data.status === 'error') return this.#disable('parse_error');
    if (reply.data.document.source !== entry.source) return this.#disable('source_mismatch');
    this.#finish({ status: 'parsed', document: reply.data.document });
  }

  /** Ends the request in flight and starts the next. */
  #finish(result: MarkdownScheduleResult): void {
    this.#inFlight?.stopTimer();
    this.#inFlight?.resolve(result);
    this.#inFlight = undefined;
    // The oldest finished text goes first; streaming ones get their turn when no finished one
    // waits.
    const next = this.#pending.find(({ options }) => !options.streaming) ?? this.#pending[0];
    if (!next) return;
    this.#pending = this.#pending.filter((other) => other !== next);
    this.#start(next);
  }

  #disable(reason: DisableReason): void {
    this.#isDisabled = true;
    this.#worker.stop();
    this.#inFlight?.stopTimer();
    this.#report('local_cli_markdown_worker_disabled', reason);
    // Taken together before both are cleared, so that the request in flight gets its answer along
    // with the waiting ones. None is started again.
    const waiting = [this.#inFlight, ...this.#pending];
    this.#inFlight = undefined;
    this.#pending = [];
    for (const entry of waiting) entry?.resolve({ status: 'fallback', reason: 'worker' });
  }
}
