/** Calls `giveUp` once when the signal is aborted before the work is done, or was so from the start. */
export async function whileWanted<T>(
  signal: AbortSignal | undefined,
  giveUp: () => unknown,
  work: () => Promise<T>,
): Promise<T> {
  signal?.addEventListener('abort', giveUp, { once: true });
  if (signal?.aborted) giveUp();
  try {
    return await work();
  } finally {
    signal?.removeEventListener('abort', giveUp);
  }
}

/**
 * Waits for `work`, but not beyond the signal; then fails with the signal's reason. The work itself goes on: what it
 * brings afterwards is dropped, its failure too.
 */
export function unlessAborted<T>(signal: AbortSignal | undefined, work: PromiseLike<T>): Promise<T> {
  const aborted = Promise.withResolvers<never>();
  const giveUp = (): void => aborted.reject(signal?.reason);
  return whileWanted(signal, giveUp, () => Promise.race([work, aborted.promise]));
}
