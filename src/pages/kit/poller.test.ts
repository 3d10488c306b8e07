/*
 * Runs five pollers side by side on fake time, one for each way to end: found, stopped, out of
 * reads, out of time, account ended. A read takes 500 ms and the pause 1000, so reads start at 0,
 * 1500, 3000 and 4500.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { endAccount } from './account-scope.ts';
import { startPolling } from './poller.ts';

it('reads a while after the last read has ended, until it has found, been stopped or reached a limit', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const slowRead = (found: number) => {
    const read = vi.fn(async () => {
      await new Promise((resolve) => setTimeout(resolve, 500));
      if (read.mock.calls.length === 1) throw new Error('offline');
      return read.mock.calls.length === found;
    });
    return read;
  };
  const reads = {
    found: slowRead(3),
    stopped: slowRead(99),
    limited: slowRead(99),
    late: slowRead(99),
    account: slowRead(99),
  };
  const onGivenUp = vi.fn();
  startPolling(reads.found, { interval: 1000, onGivenUp: () => expect.unreachable() });
  const stop = startPolling(reads.stopped, { interval: 1000 });
  startPolling(reads.limited, { interval: 1000, maximumReads: 4, onGivenUp });
  startPolling(reads.late, { interval: () => 1000, timeLimit: 5000, onGivenUp });
  startPolling(reads.account, { interval: 1000 });

  await vi.advanceTimersByTimeAsync(1600);
  // At 1600 the second read is under way; it ends, but no third follows.
  stop();
  await vi.advanceTimersByTimeAsync(8000);
  await endAccount();
  const calls = reads.account.mock.calls.length;
  await vi.advanceTimersByTimeAsync(8000);
  // `late` stops at four: its fourth read ends at 5000, and a fifth would start at 6000, past the
  // limit.
  expect(Object.values(reads).map((read) => read.mock.calls.length)).toEqual([3, 2, 4, 4, calls]);
  expect(onGivenUp).toHaveBeenCalledTimes(2);
});
