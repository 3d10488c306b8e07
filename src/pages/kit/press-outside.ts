import { onScopeDispose, watch, type Ref } from 'vue';

/**
 * Calls `close` on a press outside of the given elements, or on Escape, while `open` holds. A text is a selector: what
 * lies in such an element is inside, too. Menus and dialogs that lie above the page count as inside.
 */
export function usePressOutside(
  open: Readonly<Ref<boolean>>,
  inside: () => readonly (Element | string | null | undefined)[],
  close: () => void,
): void {
  let listening: AbortController | undefined;
  watch(
    open,
    (isOpen) => {
      listening?.abort();
      if (!isOpen) return;
      listening = new AbortController();
      const { signal } = listening;
      document.addEventListener('pointerdown', ({ target }) => isOutside(target) && close(), { signal, capture: true });
      document.addEventListener('keydown', (event) => !event.defaultPrevented && event.key === 'Escape' && close(), {
        signal,
      });
    },
    { immediate: true },
  );
  onScopeDispose(() => listening?.abort());

  const isOutside = (target: EventTarget | null): boolean =>
    target instanceof Element &&
    !inside().some((place) => (typeof place === 'string' ? target.closest(place) : place?.contains(target))) &&
    !target.closest('.ui-popup, [role="dialog"]');
}
