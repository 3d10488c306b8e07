import { onWatcherCleanup, watch, type Ref } from 'vue';

/**
 * A list of many rows costs one Tab stop, and one for each action of that row: the row that had the focus last, else
 * the current one, else the first, of those that are not folded away. Arrow keys lead to the others (`moveByKey`).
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

    const observer = new MutationObserver(settle);
    observer.observe(element, { childList: true, subtree: true, attributeFilter: ['aria-current', 'inert'] });
    element.addEventListener('focusin', follow);
    onWatcherCleanup(() => {
      observer.disconnect();
      element.removeEventListener('focusin', follow);
    });
    settle();
  });
}

/** Writing what stands there already would have the whole list styled anew. */
function allowTab(element: HTMLElement, isStop: boolean): void {
  const tabIndex = isStop ? 0 : -1;
  if (element.getAttribute('tabindex') !== String(tabIndex)) element.tabIndex = tabIndex;
}
