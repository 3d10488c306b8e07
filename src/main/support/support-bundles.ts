/*
 * Asks the daemon for a support bundle and reports its progress to the page. create puts the
 * host's logs into a folder named after the request, has the daemon started and sends the request;
 * a refusal or failure removes the folder again. After an acceptance a loop in the background
 * polls with a cursor and hands on events until a final status or the time limit. Answers pass
 * through codecs first, so malformed ones and those about another bundle are not taken over.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import { booleanValue, defineCodec, identifierValue, oneOf, refined, refuse, textValue } from '#shared-types/codec.ts';
import type {
  SupportBundleAcceptance,
  SupportBundleErrorCode,
  SupportBundleProgressEvent,
} from '#shared-types/desktop-records.ts';
import { membersOf } from '#shared-types/extension-values.ts';
import type { AskDaemon, DaemonAddress, DaemonAnswer } from '../daemon/index.ts';
import { errorMessage } from '../kit/errors.ts';
import type { LocalCliDiagnostics } from '../local-cli-chat/diagnostics/index.ts';

export interface SupportBundlesOptions {
  readonly productFolder: string;
  readonly version: string;
  readonly locale: string;
  readonly diagnostics: Pick<LocalCliDiagnostics, 'snapshotSupportLogs'>;
  readonly ask: AskDaemon;
  /** Where the daemon answers, which is started for it. */
  reachDaemon(): Promise<DaemonAddress>;
  /** Where it answers now: anybody may take the port of a daemon that has ended. */
  address(): DaemonAddress;
  onProgress(event: SupportBundleProgressEvent): void;
  readonly clock?: Clock;
}

/**
 * A UUID of version 1 to 8 in either case. The id becomes the name of a folder that is deleted
 * with all its contents, so a slash or dots in it must not get through.
 */
const REQUEST_ID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
/**
 * Serves twice: as the time limit of the request, and as the measure of whether a missing answer
 * was late.
 */
const ACCEPTANCE_LIMIT_MS = 5000;
const POLL_MS = 500;
const PROGRESS_LIMIT_MS = 10 * 60_000;
const LAST_STATUSES = new Set(['completed', 'failed', 'cancelled']);

/**
 * A code outside this list makes the whole refusal unreadable, and the page then gets
 * DiagnosticsDisabled instead.
 */
const refusalCodec = defineCodec(
  membersOf({
    errorCode: oneOf(
      'Busy',
      'QuotaExceeded',
      'InsufficientDisk',
      'DiagnosticsDisabled',
      'ValidationError',
      'UploadFailed',
    ),
    messageKey: textValue(),
  }),
);

/** The daemon packs and sends what helps to find a fault; the host adds its own logs and tells the page how it goes. */
export class SupportBundles {
  readonly #options: SupportBundlesOptions;
  readonly #clock: Clock;

  constructor(options: SupportBundlesOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /**
   * Failures while preparing or asking come back as a rejection, so the caller need not tell a
   * thrown error from a refusal.
   */
  async create(requestId: string): Promise<SupportBundleAcceptance> {
    if (!REQUEST_ID.test(requestId)) return rejection(requestId, 'ValidationError');
    const { productFolder, diagnostics, reachDaemon } = this.#options;
    const input = join(productFolder, 'diagnostics/support-input', requestId);
    const removeInput = () => rm(input, { recursive: true, force: true });
    try {
      // Clears what an earlier attempt with the same id may have left, so old logs do not mix with
      // the new ones.
      await removeInput();
      // Finished before the daemon is asked, so the logs are complete by the time it learns of the
      // request.
      await diagnostics.snapshotSupportLogs(join(input, 'local-cli'));
      const address = await reachDaemon();
      const acceptance = await this.#ask(address, requestId);
      // Not awaited, so the page gets its answer at once while polling goes on. The folder stays
      // in this case.
      if (acceptance.accepted) void this.#followProgress(requestId);
      else await removeInput();
      return acceptance;
    } catch (error) {
      console.warn('[diagnostics] createSupportBundle failed:', errorMessage(error));
      // A failed cleanup is ignored here, as it would otherwise replace the rejection below with
      // an exception.
      await removeInput().catch(() => {});
      return rejection(requestId, 'DiagnosticsDisabled');
    }
  }

  async #ask(address: DaemonAddress, requestId: string): Promise<SupportBundleAcceptance> {
    const { ask, version, locale } = this.#options;
    const askedAt = this.#clock.now();
    const answer = await ask(address, '/diagnostics/support-bundle', {
      body: { requestId, desktopAppVersion: version, locale },
      timeoutMs: ACCEPTANCE_LIMIT_MS,
    });
    // Silence for the full limit may mean that the daemon took the request and is slow, so
    // progress is polled as if it had accepted. Unavailable after 20 ms is a refusal; after 5000
    // ms it is an acceptance.
    if (answer.kind === 'unavailable' && this.#clock.now() - askedAt >= ACCEPTANCE_LIMIT_MS) {
      const detail = 'createSupportBundle response unavailable; polling optimistic progress';
      console.warn(`[diagnostics] ${detail}`, requestId);
      return { accepted: true, requestId };
    }
    return acceptanceIn(answer, requestId);
  }

  /** Ends with the bundle, or after ten minutes. An answer that is missing or out of form is asked for again. */
  async #followProgress(requestId: string): Promise<void> {
    const { ask, address, onProgress } = this.#options;
    // Checked only before each wait, so the last poll may fall shortly after this moment.
    const end = this.#clock.now() + PROGRESS_LIMIT_MS;
    let cursor = 0;
    while (this.#clock.now() < end) {
      await delay(POLL_MS, this.#clock);
      const progress = progressIn(
        await ask(address(), `/diagnostics/support-bundle/${encodeURIComponent(requestId)}/progress?cursor=${cursor}`),
        requestId,
        cursor,
      );
      for (const event of progress?.events ?? []) {
        onProgress(event);
        // Events that follow a final one in the same answer are dropped, so the page hears nothing
        // after the end.
        if (LAST_STATUSES.has(event.status)) return;
      }
      // Without a usable answer the cursor stays, and the next poll asks for the same events
      // again.
      cursor = progress?.nextCursor ?? cursor;
    }
    // The page would otherwise wait for ever for a bundle that never reports an end.
    const { errorCode, messageKey } = rejection(requestId, 'UploadFailed');
    onProgress({ requestId, status: 'failed', progressPercent: 100, errorCode, messageKey });
  }
}

const rejection = (requestId: string, errorCode: SupportBundleErrorCode) => ({
  accepted: false as const,
  requestId,
  errorCode,
  messageKey: `observability.supportBundle.errors.${errorCode}`,
});

const isSuccess = (answer: DaemonAnswer) => answer.kind === 'response' && answer.status >= 200 && answer.status <= 299;

/** What concerns another bundle does not count. */
const about = (requestId: string) =>
  refined(identifierValue(), (id) => {
    // Refusing makes the surrounding parse fail, so a foreign id is treated like a malformed body.
    if (id !== requestId) refuse('expected the id of the request');
  });

/**
 * An acceptance needs a 2xx status, the id of the request and accepted set to true. A refusal
 * needs the same id plus a known code and a message key; anything else ends as DiagnosticsDisabled
 * with a warning.
 */
function acceptanceIn(answer: DaemonAnswer, requestId: string): SupportBundleAcceptance {
  const body = answer.kind === 'response' && isSuccess(answer) ? answer.body : undefined;
  const decision = defineCodec(membersOf({ requestId: about(requestId), accepted: booleanValue() })).safeParse(body);
  if (decision.success && decision.data.accepted) return { accepted: true, requestId };
  const refusal = refusalCodec.safeParse(body);
  if (decision.success && refusal.success) return { accepted: false, requestId, ...refusal.data };
  const reason = answer.kind === 'unavailable' ? 'no daemon' : `status ${answer.status}`;
  console.warn('[diagnostics] createSupportBundle returned unexpected response:', reason);
  return rejection(requestId, 'DiagnosticsDisabled');
}

/**
 * Gives undefined when the body itself is not an event of this bundle, even if it carries a list.
 */
function progressIn(answer: DaemonAnswer, requestId: string, cursor: number) {
  const eventCodec = defineCodec(membersOf({ requestId: about(requestId), status: textValue() }));
  const isEvent = (value: unknown): value is SupportBundleProgressEvent => eventCodec.safeParse(value).success;
  if (answer.kind !== 'response' || !isSuccess(answer) || !isEvent(answer.body)) return undefined;
  // Without a list, the body is the one event. An empty list stays empty and yields no event.
  const { events: given = [answer.body], nextCursor } = answer.body as { events?: unknown; nextCursor?: unknown };
  const events = Array.isArray(given) ? given.filter(isEvent) : [answer.body];
  // The cursor must not run backwards, or events would be delivered twice. At cursor 7, a
  // nextCursor of 3 with no events gives 7 + 0 = 7; at cursor 0, a single event without nextCursor
  // gives 1.
  const isAhead = Number.isFinite(nextCursor) && (nextCursor as number) >= cursor;
  return { events, nextCursor: isAhead ? (nextCursor as number) : cursor + events.length };
}
