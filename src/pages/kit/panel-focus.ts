import { nextTick, watch, type Ref } from 'vue';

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
  const isInside = (): boolean => panel.value?.contains(document.activeElement) ?? false;

  watch(isOpen, (open) => {
    if (open) opener = document.activeElement;
    else if (isInside() && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  });
  watch(content, async () => {
    const wasInside = isInside();
    await nextTick();
    if (wasInside && document.activeElement === document.body) panel.value?.focus({ preventScroll: true });
  });
}
