/*
 * Follows the content box of the element that a ref holds, with one observer that ends with the
 * effect scope.
 */
import { onScopeDispose, shallowRef, watch, type Ref } from 'vue';

/** In pixels, as it changes. */
export function useElementSize(element: Readonly<Ref<HTMLElement | null>>) {
  const size = shallowRef({ width: 0, height: 0 });
  const observer = new ResizeObserver(([entry]) => (size.value = entry?.contentRect ?? size.value));
  watch(
    element,
    (current, former) => {
      // Nothing resets the size here: the last one stays until another report comes.
      if (former) observer.unobserve(former);
      if (current) observer.observe(current);
    },
    { immediate: true },
  );
  onScopeDispose(() => observer.disconnect());
  return size;
}
