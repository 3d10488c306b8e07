/** Measures how long a message takes to its answer on the screen, and tells the service when it can be reached. */
import { nextTick } from 'vue';
import { CoalescingRunner, SingleFlight } from '#app-shared/base/queues.ts';
import { Scope, type Ticket } from '#app-shared/base/scope.ts';
import {
  createClientId,
  dropTraceReportQueue,
  readTraceQueueDiagnostics,
  readTraceReportQueue,
  traceClientSessionIdKey,
  writeTraceQueueDiagnostics,
  writeTraceReportQueue,
  type TraceReportQueueItem,
} from '#pages/auth/trace-report-queue.ts';
import { apiClient } from '#pages/client/index.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/platform-adapter.ts';
import type { ReceivedTraceIds, TraceIds } from './trace-ids.ts';

/**
 * Counts items in the stored queue. Beyond it the oldest are dropped and counted as overflow.
 */
const queueLimit = 200;
const batchSize = 100;
const clockSamples = 5;
/**
 * In milliseconds of `performance.now()`, so two minutes after a comparison ends its result is no
 * longer added to items.
 */
const clockLifetime = 120_000;

/** How this computer's clock stands to the service's. */
interface ClockSync {
  readonly clockSyncId: string;
  readonly clockSyncClientReceivedAt: string;
}
interface ClockAnswer {
  readonly clockSyncId: string;
  readonly serverReceivedAt: string;
  readonly serverSentAt: string;
}

/**
 * Every measurement goes into the stored queue first and leaves from there, so a report made
 * without a network or during a failure is kept. `network` decides whether anything is sent, and
 * `clock` is what new items take along. Both belong to one sign-in and go with it in `endAccount`.
 */
export function createTraceReporter() {
  const clientSessionId = traceClientSessionId();
  const captureTimestamp = createTraceClock();
  const networks = new Scope();
  /** While somebody is signed in. */
  let network: Ticket | undefined;
  let clock: { readonly sync: ClockSync; readonly staleAt: number } | undefined;
  const clockSyncs = new SingleFlight<Ticket, void>();

  function report(messageId: string, ids: TraceIds, fields: Readonly<Record<string, unknown>>): void {
    // Not awaited: the item takes the comparison that is there now, and one that ends later serves
    // later items only.
    if (network) void synchronizeClock(network);
    const item: TraceReportQueueItem = {
      messageId,
      source: 'frontend',
      ...ids,
      fields,
      ...(clock && performance.now() < clock.staleAt && clock.sync),
      clientSessionId,
      queuedAt: new Date().toISOString(),
      queueItemId: createClientId(),
    };
    const queue = [...readTraceReportQueue(), item];
    // With 200 items waiting, the new one makes 201, so 1 is dropped from the front, and the
    // newest measurement is in the queue whatever happens.
    const dropped = Math.max(0, queue.length - queueLimit);
    writeTraceReportQueue(queue.slice(dropped));
    if (dropped > 0) {
      const counters = readTraceQueueDiagnostics();
      writeTraceQueueDiagnostics({ ...counters, overflowDropped: counters.overflowDropped + dropped });
    }
    flush();
  }

  // ---- The way to the service ----

  const flushes = new CoalescingRunner(async () => {
    // The ticket is taken once, so a run that began in one sign-in does not go on with the network
    // of the next.
    const own = network;
    for (let batch = readBatch(); own?.isCurrent && batch.length > 0; batch = readBatch()) {
      // A request names one session, but the stored queue may hold items of several. Of a batch
      // with 60 items of one session followed by 40 of another, the 60 leave first and the next
      // batch begins with the 40. The first item always matches itself, so no request is empty.
      const session = batch[0]!.clientSessionId;
      const sent = batch.filter((item) => item.clientSessionId === session);
      const items = sent.map(({ clientSessionId: _, queuedAt: __, queueItemId: ___, ...item }) => item);
      await apiClient.post('/trace-reports', { sentAt: new Date().toISOString(), clientSessionId: session, items });
      const sentIds = new Set(sent.map(({ queueItemId }) => queueItemId));
      // The queue is read anew, because reports may have been added during the request, and
      // removal by id keeps them. A failed request throws before this line, so its items stay.
      // After the sign-in has ended the queue is left alone.
      if (own.isCurrent) writeTraceReportQueue(readTraceReportQueue().filter((item) => !sentIds.has(item.queueItemId)));
    }
  });

  /** What cannot be sent waits for the next time. */
  function flush(): void {
    if (network) flushes.request().catch(() => {});
  }

  function synchronizeClock(own: Ticket): Promise<void> {
    if (clock && performance.now() < clock.staleAt) return Promise.resolve();
    return clockSyncs.run(own, async () => {
      let best: { readonly sync: ClockSync; readonly roundTrip: number } | undefined;
      // The samples are taken one after another and the shortest round trip wins, as it leaves the
      // least doubt about the clocks. Of 40, 25, a failure, 31 and 25 the second is kept, since
      // only a strictly shorter one replaces it.
      for (let sample = 0; sample < clockSamples; sample++) {
        const taken = await sampleClock().catch(() => undefined);
        // `endAccount` has cleared `clock` by then, and a late result must not fill it again.
        if (!own.isCurrent) return;
        if (taken && taken.roundTrip >= 0 && taken.roundTrip < (best?.roundTrip ?? Infinity)) best = taken;
      }
      // When all samples have failed `best` is undefined, and so is `clock`: the next report tries
      // again.
      clock = best && { sync: best.sync, staleAt: performance.now() + clockLifetime };
    });
  }

  async function sampleClock() {
    const sentAt = captureTimestamp();
    const { clockSyncId, serverReceivedAt, serverSentAt } = await apiClient.post<ClockAnswer>(
      '/trace-reports/clock-sync',
      { source: 'frontend', clientSessionId, clientSentAt: new Date(sentAt).toISOString() },
      { suppressAuthRedirectLogout: true },
    );
    const receivedAt = captureTimestamp();
    // Each difference is taken within one clock, so it does not matter how far the two are apart.
    // Sent at 1000 and received at 1090, with 30 spent in the service, gives 60. A negative result
    // is passed over by `synchronizeClock`.
    const roundTrip = receivedAt - sentAt - (Date.parse(serverSentAt) - Date.parse(serverReceivedAt));
    return { sync: { clockSyncId, clockSyncClientReceivedAt: new Date(receivedAt).toISOString() }, roundTrip };
  }

  return {
    captureTimestamp,

    /** `sentAt` was taken before the message left. */
    reportMessageSent(messageId: string, traceId: string | undefined, sentAt = captureTimestamp()): void {
      const platform = getOptionalPlatformAdapter()?.getPlatform();
      // The message that was sent is its own trigger.
      report(messageId, { traceId, triggerMessageId: messageId }, { t0: sentAt, platform });
    },
    reportMessageReceived({ messageId, ...ids }: ReceivedTraceIds): void {
      report(messageId, ids, { t7a: captureTimestamp() });
    },
    async reportMessageRendered({ messageId, ...ids }: ReceivedTraceIds): Promise<void> {
      // The ticket is taken before the waiting, so a sign-in that ends before the message is drawn
      // gets no report in the queue of the next one.
      const session = networks.ticket();
      await nextTick();
      // After `nextTick` the page's elements are updated, and the frame callback comes just before
      // they are painted. Where there are no frames, the update has to do.
      if (typeof requestAnimationFrame === 'function') await new Promise(requestAnimationFrame);
      if (session.isCurrent) report(messageId, ids, { t7: captureTimestamp() });
    },

    startAuthenticatedNetwork(): void {
      // A repeated call keeps the running network and only looks at the clock and the queue again.
      network ??= networks.renew();
      void synchronizeClock(network);
      flush();
    },
    flush,
    /** What was measured for one account is never sent for another. */
    endAccount(): void {
      // The tickets lapse first, so a flush or a comparison that is still waiting for its answer
      // writes nothing back after the queue has been dropped.
      networks.renew();
      network = clock = undefined;
      dropTraceReportQueue();
    },
  };
}

const readBatch = (): TraceReportQueueItem[] => readTraceReportQueue().slice(0, batchSize);

function traceClientSessionId(): string {
  // Read back after writing: when the storage has not kept the new id, the result is the fixed
  // name and not an id that changes with each call.
  const stored = (): string | null => readStored(traceClientSessionIdKey, 'page');
  if (stored() === null) writeStored(traceClientSessionIdKey, `frontend-${createClientId()}`, 'page');
  return stored() ?? 'frontend-memory-session';
}

/** Milliseconds that only rise, whatever happens to the computer's clock. */
function createTraceClock(): () => number {
  let last = 0;
  // Readings of 1000, 1000 and 1003 give 1000, 1001 and 1003, so no two events share a time and
  // their order can be told from it.
  return () => (last = Math.max(last + 1, Math.round(performance.timeOrigin + performance.now())));
}
