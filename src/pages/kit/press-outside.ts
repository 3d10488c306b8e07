import { onScopeDispose, watch, type Ref } from 'vue';
import { isForInputMethod } from './input-method.ts';

/**
 * Calls `close` on a press outside of the given elements, or on Escape, while `open` holds. A text is a selector: what
 * lies in such an element is inside, too. Menus and dialogs that lie above the page count as inside. With `within` only
 * a press in that element closes.
 */
export function usePressOutside(
  open: Readonly<Ref<boolean>>,
  inside: () => readonly (Element | string | null | undefined)[],
  close: (event: Event) => void,
  within: () => Element | null | undefined = () => null,
): void {
  let listening: AbortController | undefined;
  watch(
    open,
    (isOpen) => {
      listening?.abort();
      if (!isOpen) return;
      listening = new AbortController();
      const { signal } = listening;
      document.addEventListener('pointerdown', (event) => isOutside(event.target) && close(event), {
        signal,
        capture: true,
      });
      // A dialog above takes the key at the document.
      window.addEventListener('keydown', (event) => isEscape(event) && close(event), { signal });
    },
    { immediate: true },
  );
  onScopeDispose(() => listening?.abort());

  const isOutside = (target: EventTarget | null): boolean =>
    target instanceof Element &&
    within()?.contains(target) !== false &&
    !inside().some((place) => (typeof place === 'string' ? target.closest(place) : place?.contains(target))) &&
    !target.closest('.ui-popup, [role="dialog"]');
}

const isEscape = (event: KeyboardEvent): boolean =>
  event.key === 'Escape' && !event.defaultPrevented && !isForInputMethod(event);
