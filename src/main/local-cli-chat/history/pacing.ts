import { setImmediate } from 'node:timers/promises';

const LONGEST_STRETCH_MS = 8;

/**
 * For long loops in the host: `await pace()` lets everything else have its turn when this one has taken long enough.
 * It costs a look at the clock, so it may stand at every step that does real work.
 */
export function createPace(): () => Promise<void> | undefined {
  let started = performance.now();
  return () => {
    if (performance.now() - started < LONGEST_STRETCH_MS) return undefined;
    return setImmediate().then(() => void (started = performance.now()));
  };
}
