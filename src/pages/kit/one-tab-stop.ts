import { onWatcherCleanup, watch, type Ref } from 'vue';

/**
 * A list of many rows costs one Tab stop, and one for each action of that row: the row that had the focus last, else
 * the current one, else the first, of those that are not folded away. Arrow keys lead to the others (`moveByKey`).
 * A row that moves takes the keyboard along; one that goes leaves it to the next one, the last to the one before.
 */
export function useOneTabStop(
  list: Readonly<Ref<HTMLElement | null>>,
  selectors: { readonly rows: string; readonly actions: string; readonly item: string },
): void {
  watch(list, (element) => {
    if (!element) return;
    let last: Element | undefined;

    const settle = (): void => {
      const rows = [...element.querySelectorAll<HTMLElement>(selectors.rows)];
      const open = rows.filter((row) => !row.matches(':disabled') && !element.contains(row.closest('[inert]')));
      const stop = open.find((row) => row === last) ?? open.find((row) => row.matches('[aria-current]')) ?? open[0];
      for (const row of rows) allowTab(row, row === stop);
      const item = stop?.closest(selectors.item);
      for (const action of element.querySelectorAll<HTMLElement>(selectors.actions))
        allowTab(action, item?.contains(action) ?? false);
    };
    const follow = ({ target }: Event): void => {
      if (!(target instanceof Element) || !target.matches(selectors.rows)) return;
      last = target;
      settle();
    };

    /** What has just lost the keyboard, and who may have it instead. */
    let heirs: HTMLElement[] = [];
    const noteLoss = ({ target, relatedTarget }: FocusEvent): void => {
      // Who has pressed it by mouse is not walking through the list.
      if (relatedTarget || !(target instanceof HTMLElement) || target.hasAttribute('data-pressed')) return;
      const rows = [...element.querySelectorAll<HTMLElement>(selectors.rows)];
      const item = target.closest(selectors.item);
      const place = rows.findIndex((row) => row === target || item?.contains(row));
      if (place < 0) return;
      heirs = [target, ...rows.slice(place + 1), ...rows.slice(0, place).toReversed()];
      setTimeout(() => (heirs = []));
    };
    const handOver = (changes: readonly MutationRecord[]): void => {
      const isTakenOut = ({ removedNodes }: MutationRecord) =>
        [...removedNodes].some((node) => node.contains(heirs[0]!));
      if (heirs.length === 0 || document.activeElement !== document.body || !changes.some(isTakenOut)) return;
      heirs.find((heir) => heir.isConnected && !heir.closest('[inert]'))?.focus({ preventScroll: true });
    };

    const observer = new MutationObserver((changes) => {
      settle();
      handOver(changes);
    });
    observer.observe(element, { childList: true, subtree: true, attributeFilter: ['aria-current', 'inert'] });
    element.addEventListener('focusin', follow);
    element.addEventListener('focusout', noteLoss);
    onWatcherCleanup(() => {
      observer.disconnect();
      element.removeEventListener('focusin', follow);
      element.removeEventListener('focusout', noteLoss);
    });
    settle();
  });
}

/** Writing what stands there already would have the whole list styled anew. */
function allowTab(element: HTMLElement, isStop: boolean): void {
  const tabIndex = isStop ? 0 : -1;
  if (element.getAttribute('tabindex') !== String(tabIndex)) element.tabIndex = tabIndex;
}
