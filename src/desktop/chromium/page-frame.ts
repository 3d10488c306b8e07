import type { PageScriptOptions, Tell } from './page-news.ts';

/**
 * Moves and resizes a window without a title bar from inside its page. Runs in the isolated world of the page.
 * `data-window-drag` marks what moves the window, `data-window-no-drag` what does not inside it.
 */
export function frameWindow(tell: Tell, { ownTitleBar, systemTitleBar }: PageScriptOptions): void {
  // The first time that there is surely a root, and before the scripts of the page.
  const markRoot = (): unknown => document.documentElement.toggleAttribute('data-system-title-bar', systemTitleBar);
  document.addEventListener('readystatechange', markRoot, { once: true });
  if (!ownTitleBar) return;

  const BORDER = 5;
  const NEVER_DRAGS = '[data-window-no-drag], a, button, input, select, textarea, [contenteditable]';

  const fillsScreen = (): boolean => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;

  /** Compass letters. */
  const edgesAt = ({ clientX, clientY }: PointerEvent): string => {
    if (fillsScreen()) return '';
    const vertical = clientY < BORDER ? 'n' : clientY >= innerHeight - BORDER ? 's' : '';
    const horizontal = clientX < BORDER ? 'w' : clientX >= innerWidth - BORDER ? 'e' : '';
    return vertical + horizontal;
  };

  const isOnTitleBar = ({ target }: PointerEvent): boolean => {
    const mark = target instanceof Element && target.closest(`[data-window-drag], ${NEVER_DRAGS}`);
    return mark instanceof Element && !mark.matches(NEVER_DRAGS);
  };

  addEventListener(
    'pointerdown',
    (event) => {
      const edges = edgesAt(event);
      if (event.button !== 0 || (!edges && (fillsScreen() || !isOnTitleBar(event)))) return;
      if (edges) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
      // The host follows the pointer: while a window moves, its page is told wrong places.
      tell({ kind: 'drag', edges, x: event.clientX, y: event.clientY });
    },
    true,
  );

  addEventListener(
    'pointermove',
    (event) => {
      if (event.buttons !== 0) return;
      const edges = edgesAt(event);
      document.documentElement.style.cursor = edges && `${edges}-resize`;
    },
    true,
  );
}
