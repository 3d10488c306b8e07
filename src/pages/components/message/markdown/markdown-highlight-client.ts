/*
 * Colours code by way of a worker and remembers the answers. `highlight` turns down what it cannot
 * or should not send, then tries the cache, then a request already under way for the same code,
 * and only then posts a new one. Each request waits in `#pending` until a reply, a failure or its
 * timer calls `finish`. Failures go through `#fail`, which stops the worker and ends all waiting
 * requests, while `#state` keeps count of how often that may happen. Callers get a result with a
 * status in each of these cases, not an exception.
 */
import { unlessAborted } from '#app-shared/base/abort.ts';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import { createWorkerLine } from '#pages/kit/worker-line.ts';
import { highlightLanguageFor, type HighlightLanguage } from './highlight-languages.ts';
import {
  highlightReplyCodec,
  rebuildsSource,
  type HighlightLines,
  type HighlightRequest,
} from './highlight-messages.ts';
import { fnv1aHash } from './markdown-document.ts';

const LONGEST_SOURCE = 100_000;
const MOST_LINES = 5000;
const MOST_IN_FLIGHT = 32;
const LONGEST_REQUEST = 15_000;
const CACHE_ENTRIES = 64;
const CACHE_BYTES = 4 * 1024 * 1024;

export type HighlightResult =
  | { readonly status: 'highlighted'; readonly language: HighlightLanguage; readonly lines: HighlightLines }
  | { readonly status: 'plain' | 'error'; readonly language?: HighlightLanguage };

interface Answer {
  readonly source: string;
  readonly lines: HighlightLines;
  readonly bytes: number;
}

interface Pending {
  readonly request: HighlightRequest;
  readonly outcome: Promise<HighlightLines | undefined>;
  readonly finish: (lines?: HighlightLines) => void;
}

/**
 * Owns the highlight worker. One that fails is started anew once; when the new one fails before it has highlighted
 * anything, code stays plain for the life of the page.
 */
export class MarkdownHighlightClient {
  readonly #clock: Clock;
  readonly #worker: ReturnType<typeof createWorkerLine<HighlightRequest>>;
  readonly #pending = new Map<string, Pending>();
  readonly #answers = new BoundedMap<string, Answer>({
    entries: CACHE_ENTRIES,
    bytes: CACHE_BYTES,
    sizeOf: ({ bytes }) => bytes,
  });
  /**
   * A failure leads from 'working' to 'failed', and the next request makes that 'retrying'. A good
   * answer then leads back to 'working', while another failure leads to 'disabled', where
   * `highlight` sends nothing more.
   */
  #state: 'working' | 'failed' | 'retrying' | 'disabled' = 'working';
  #requestCount = 0;

  constructor({ create, clock = systemClock }: { create: () => Worker; clock?: Clock }) {
    this.#clock = clock;
    this.#worker = createWorkerLine({
      create,
      onMessage: (message) => this.#receive(message),
      onFailure: () => this.#fail(),
    });
  }

  /** `info` is what stands behind the opening fence. */
  async highlight(source: string, info?: string, signal?: AbortSignal): Promise<HighlightResult> {
    const language = highlightLanguageFor(info);
    if (!language || !isHighlightable(source) || signal?.aborted) return { status: 'plain', language };
    if (this.#state === 'disabled') return { status: 'error', language };
    const known = this.#answers.get(answerKey(language, source));
    if (known?.source === source) return { status: 'highlighted', language, lines: known.lines };

    const isSame = ({ request }: Pending) => request.language === language && request.source === source;
    const shared = [...this.#pending.values()].find(isSame);
    // Too many requests give 'plain', not 'error'. Nothing is remembered of it, so the same code
    // can be tried again later.
    if (!shared && this.#pending.size >= MOST_IN_FLIGHT) return { status: 'plain', language };
    const { outcome } = shared ?? this.#send(language, source);
    // An abort ends the wait of this caller alone. The request goes on, since others may share it,
    // and its answer still reaches the cache.
    const lines = await unlessAborted(signal, outcome).catch(() => 'aborted' as const);
    if (lines === 'aborted') return { status: 'plain', language };
    return lines ? { status: 'highlighted', language, lines } : { status: 'error', language };
  }

  /**
   * Requests under way are not touched, so their answers are stored again when they come.
   */
  forget(): void {
    this.#answers.clear();
  }

  #send(language: HighlightLanguage, source: string): Pending {
    const requestId = `markdown-highlight-${++this.#requestCount}`;
    const request: HighlightRequest = { requestId, language, source, themeContractVersion: 1 };
    const { promise: outcome, resolve } = Promise.withResolvers<HighlightLines | undefined>();
    // The time runs from the posting, so waiting behind other requests in the worker counts as
    // well. One request that runs out of time ends all of them.
    const stopTimer = this.#clock.after(LONGEST_REQUEST, () => this.#fail());
    const finish = (lines?: HighlightLines) => {
      stopTimer();
      this.#pending.delete(requestId);
      resolve(lines);
    };
    const pending = { request, outcome, finish };
    this.#pending.set(requestId, pending);
    // Set before posting, so that any failure from here on counts against the new worker.
    if (this.#state === 'failed') this.#state = 'retrying';
    this.#worker.post(request);
    return pending;
  }

  #receive(message: unknown): void {
    const reply = highlightReplyCodec.adopt(message);
    if (!reply.success) return this.#fail();
    const pending = this.#pending.get(reply.data.requestId);
    // A reply may come for a request that has already been finished; it is dropped.
    if (!pending) return;
    // The worker is sound but has no lines for this code: this request ends as 'error', the others
    // go on.
    if (reply.data.status !== 'highlighted') return pending.finish();
    const { lines } = reply.data;
    const { source, language } = pending.request;
    // Lines that do not add up to the source would show other code than was written, so they count
    // as a failure of the worker.
    if (!rebuildsSource(lines, source)) return this.#fail();
    this.#state = 'working';
    const bytes = 2 * source.length + estimatedBytes(lines);
    // An answer too large for the cache is still handed to those who wait.
    if (bytes <= CACHE_BYTES) this.#answers.set(answerKey(language, source), { source, lines, bytes });
    pending.finish(lines);
  }

  #fail(): void {
    this.#worker.stop();
    this.#state = this.#state === 'retrying' ? 'disabled' : 'failed';
    // `finish` deletes from the map that is being walked, which a Map allows.
    for (const { finish } of this.#pending.values()) finish();
  }
}

function isHighlightable(source: string): boolean {
  // The limit on `split` stops it one piece past the most allowed, which is enough to tell. A line
  // break at the end counts as one more line: 5000 lines that end with one make 5001 pieces and
  // stay plain.
  return source.length <= LONGEST_SOURCE && source.split('\n', MOST_LINES + 1).length <= MOST_LINES;
}

const answerKey = (language: HighlightLanguage, source: string): string => `${language}:1:${fnv1aHash(source)}`;

/**
 * A rough size: 16 bytes for a line, and 64 plus two for each character for a piece. A line of
 * "ab" and "c" comes to 16 + 68 + 66 = 150.
 */
const estimatedBytes = (lines: HighlightLines): number =>
  lines.reduce((sum, line) => line.reduce((bytes, { text }) => bytes + 2 * text.length + 64, sum + 16), 0);
