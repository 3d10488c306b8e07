import { getCurrentScope, onScopeDispose } from 'vue';
import { delay } from '#app-shared/base/clock.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { Ticket } from '#app-shared/base/scope.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';

/** Before each try. */
const pauses = [0, 1_000, 2_000, 4_000];

const reads = new Set<() => unknown>();

/**
 * Calls `read` after every connection, and whenever else events may have been lost, to read again what they would have
 * told. It lasts as long as a handler of `onHubEvent`. A failure is tried again.
 */
export function onNewsMissed(read: () => unknown): () => void {
  const own = (): unknown => read();
  reads.add(own);
  const leave = (): void => void reads.delete(own);
  if (getCurrentScope()) onScopeDispose(leave);
  return leave;
}

const rounds = new CoalescingRunner(async () => {
  const account = accountTicket();
  await Promise.all(Array.from(reads, (read) => readInTheEnd(read, account)));
});

/** Requests during a round give one more after it. Never fails: what could not be read is left to the next round. */
export const readMissedNews = (): Promise<void> => rounds.request();

async function readInTheEnd(read: () => unknown, account: Ticket): Promise<void> {
  let failure: unknown;
  for (const pause of pauses) {
    if (pause > 0) await delay(pause);
    if (!account.isCurrent || !reads.has(read)) return;
    try {
      await read();
      return;
    } catch (error) {
      failure = error;
    }
  }
  if (account.isCurrent) console.warn('[SignalR] Missed news could not be read:', failure);
}
