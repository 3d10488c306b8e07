import { accountTicket } from './account-scope.ts';

export interface PollingOptions {
  /** From the end of one read to the start of the next; a function when each read decides anew. */
  readonly interval: number | (() => number);
  /** The first read waits for the interval, too. */
  readonly isDelayed?: boolean;
  readonly maximumReads?: number;
  /** In milliseconds from now. */
  readonly timeLimit?: number;
  /** When the limit is reached before `read` has found what it waits for. */
  readonly onGivenUp?: () => void;
}

/**
 * Reads again and again until `read` answers true, the limit is reached, the account changes or the answer is called. A
 * failed read is followed by the next. After a wait of its own, `read` looks at `isWanted` before it keeps what it got.
 */
export function startPolling(
  read: (isWanted: () => boolean) => Promise<boolean>,
  { interval, isDelayed, maximumReads = Infinity, timeLimit = Infinity, onGivenUp }: PollingOptions,
): () => void {
  const account = accountTicket();
  const end = Date.now() + timeLimit;
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isWanted = (): boolean => !isStopped && account.isCurrent;

  async function next(readsLeft: number): Promise<void> {
    const isFound = await read(isWanted).catch(() => false);
    if (isFound || !isWanted()) return;
    if (readsLeft <= 1) onGivenUp?.();
    else later(readsLeft - 1);
  }

  function later(readsLeft: number): void {
    const pause = Math.max(0, typeof interval === 'number' ? interval : interval());
    if (Date.now() + pause > end) onGivenUp?.();
    else timer = setTimeout(() => isWanted() && void next(readsLeft), pause);
  }

  if (isDelayed) later(maximumReads);
  else void next(maximumReads);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
