import { watch } from 'vue';
import { CoalescingRunner } from '#app-shared/base/queues.ts';

const pauses = [1_000, 2_000, 5_000, 10_000, 30_000, 60_000];

/** Longer with every attempt, and over at once when the network or the user comes back. */
export function recoveryPause(attempt: number): Promise<void> {
  return new Promise((resolve) => {
    const isBack = new AbortController();
    const { signal } = isBack;
    const timer = setTimeout(end, pauses[Math.min(attempt, pauses.length - 1)]);
    window.addEventListener('online', end, { signal });
    window.addEventListener('focus', end, { signal });
    document.addEventListener('visibilitychange', () => !document.hidden && end(), { signal });

    function end(): void {
      clearTimeout(timer);
      isBack.abort();
      resolve();
    }
  });
}

/** Repeats `attempt` until it answers true or nobody wants it any more. A failure counts as a false answer. */
export async function persist(attempt: () => Promise<boolean>, isWanted: () => boolean): Promise<void> {
  for (let failures = 0; isWanted(); failures++) {
    if (await attempt().catch(() => false)) return;
    if (isWanted()) await recoveryPause(failures);
  }
}

/** Repeats `attempt` after a first pause until it works: once, and once more when it was asked for meanwhile. */
export function createRecovery(attempt: () => Promise<boolean>, isWanted: () => boolean): () => Promise<void> {
  const recoveries = new CoalescingRunner(async () => {
    if (isWanted()) await recoveryPause(0);
    await persist(attempt, isWanted);
  });
  return () => recoveries.request();
}

/** Calls `attempt` whenever it is asked to, and after a failure until it works. */
export function persistently(attempt: () => Promise<boolean>, isWanted: () => boolean): () => Promise<void> {
  const recover = createRecovery(attempt, isWanted);
  return async () => {
    if (!(await attempt().catch(() => false))) await recover();
  };
}

/** Reads what an outage has hidden until it is there, for the time of the component that calls it. */
export function readAgainWhile(isMissing: () => boolean, read: () => Promise<unknown>): void {
  watch(
    isMissing,
    async (missing, _, onCleanup) => {
      let isWanted = missing;
      onCleanup(() => (isWanted = false));
      if (!missing) return;
      await recoveryPause(0);
      await persist(
        async () => {
          await read();
          return !isMissing();
        },
        () => isWanted,
      );
    },
    { immediate: true },
  );
}
