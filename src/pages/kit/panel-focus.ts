import { watch, type Ref } from 'vue';

/**
 * Whoever is in a panel beside the page by keyboard stays there when `content` takes the place of what he was on, and is
 * back where he opened it when it closes. The panel needs a `tabindex`.
 */
export function usePanelFocus(
  panel: Readonly<Ref<HTMLElement | null>>,
  isOpen: () => boolean,
  content: () => unknown = () => null,
): void {
  let opener: Element | null = null;
  watch(isOpen, (open) => {
    const focused = document.activeElement;
    if (open) opener = focused;
    // What had it in the panel may have gone.
    const isHere = focused === document.body || panel.value?.contains(focused);
    if (!open && isHere && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  });
  watch(content, () => document.activeElement === document.body && panel.value?.focus({ preventScroll: true }), {
    flush: 'post',
  });
}
