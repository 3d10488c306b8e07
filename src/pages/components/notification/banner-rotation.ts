/*
 * Moves an index through a list of ids, one step every five seconds. One watcher keeps the list in
 * step with the ids, another restarts the timer when its length, the hold or the focus changes. It
 * has to be called within an effect scope, whose end removes the listeners and the timer.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue';

const timeOfEach = 5_000;

/** Shows one after the other while somebody looks at the window and does not point at what is shown. */
export function useBannerRotation(ids: () => readonly string[]) {
  /** What was there keeps its place. */
  const order = shallowRef<readonly string[]>([]);
  const place = shallowRef(0);
  const isHeld = shallowRef(false);
  const isWatched = shallowRef(true);

  watch(
    ids,
    (present) => {
      // With a, b, c in order and d, c, a present, the new order is a, c, d. The index stays, so a
      // reader at b now sees c; only an index past the end returns to 0.
      const kept = order.value.filter((id) => present.includes(id));
      order.value = [...kept, ...present.filter((id) => !kept.includes(id))];
      if (place.value >= order.value.length) place.value = 0;
    },
    { immediate: true },
  );

  let timer: ReturnType<typeof setTimeout> | undefined;
  function arm(): void {
    // Each call drops the timer before it, so no two run at once and a resumed banner gets its
    // full time.
    clearTimeout(timer);
    if (order.value.length < 2 || isHeld.value || !isWatched.value || document.hidden) return;
    timer = setTimeout(() => {
      place.value = (place.value + 1) % order.value.length;
      arm();
    }, timeOfEach);
  }
  watch([() => order.value.length, isHeld, isWatched], arm, { immediate: true });

  const listening = new AbortController();
  window.addEventListener('blur', () => (isWatched.value = false), listening);
  window.addEventListener('focus', () => (isWatched.value = true), listening);
  document.addEventListener('visibilitychange', arm, listening);
  onScopeDispose(() => {
    listening.abort();
    clearTimeout(timer);
  });

  return { current: computed(() => order.value[place.value]), isHeld };
}
