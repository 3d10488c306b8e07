/*
 * Follows the content height of an element until the surrounding scope ends; the ref must be
 * filled after the call, because the watcher skips its initial value.
 */
import { onScopeDispose, shallowRef, watch, type Ref } from 'vue';

/** In pixels, as it changes. */
export function useElementHeight(element: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<number>> {
  const height = shallowRef(0);
  const observer = new ResizeObserver(([entry]) => (height.value = entry?.contentRect.height ?? 0));
  watch(element, (current, former) => {
    if (former) observer.unobserve(former);
    if (current) observer.observe(current);
  });
  onScopeDispose(() => observer.disconnect());
  return height;
}
