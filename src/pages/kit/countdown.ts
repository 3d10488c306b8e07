import { onScopeDispose, readonly, ref } from 'vue';

/** Whole seconds down to 0, for the time of a store or component. A new start replaces the running one. */
export function useCountdown() {
  const seconds = ref(0);
  let timer: ReturnType<typeof setInterval> | undefined;

  function start(from: number): void {
    clearInterval(timer);
    seconds.value = Math.max(0, Math.trunc(from));
    if (seconds.value > 0) timer = setInterval(tick, 1000);
  }

  function tick(): void {
    seconds.value--;
    if (seconds.value === 0) clearInterval(timer);
  }

  const stop = () => start(0);
  onScopeDispose(stop);
  return { seconds: readonly(seconds), start, stop };
}
