import type { PageScriptOptions, Tell } from './page-scripts.ts';

/**
 * Moves and resizes a window without a title bar from inside its page. Runs in the isolated world of the page.
 * `data-window-drag` marks what moves the window, `data-window-no-drag` what does not inside it.
 */
export function frameWindow(tell: Tell, { ownTitleBar, minimumSize }: PageScriptOptions): void {
  if (!ownTitleBar) return;

  const BORDER = 5;
  /** A click on the title bar may tremble. */
  const CLICK_RADIUS = 3;
  const NEVER_DRAGS = '[data-window-no-drag], a, button, input, select, textarea, [contenteditable]';

  interface Drag {
    /** Compass letters of the edges that follow the pointer; none when the whole window does. */
    readonly edges: string;
    readonly pointerX: number;
    readonly pointerY: number;
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  }
  let drag: Drag | undefined;

  const fillsScreen = (): boolean => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;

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
      const place = { x: screenX, y: screenY, width: outerWidth, height: outerHeight };
      drag = { edges, pointerX: event.screenX, pointerY: event.screenY, ...place };
    },
    true,
  );

  addEventListener(
    'pointermove',
    (event) => {
      const root = document.documentElement;
      if (!drag) {
        const edges = edgesAt(event);
        root.style.cursor = edges && `${edges}-resize`;
        return;
      }
      const { edges, x, y, width, height } = drag;
      const byX = event.screenX - drag.pointerX;
      const byY = event.screenY - drag.pointerY;
      if (!root.hasPointerCapture(event.pointerId)) {
        if (!edges && Math.hypot(byX, byY) < CLICK_RADIUS) return;
        root.setPointerCapture(event.pointerId);
      }
      if (!edges) return tell({ kind: 'place', x: x + byX, y: y + byY, width, height });

      const grown = (size: number, least: number, by: number, start: string, end: string): number =>
        Math.max(least, size + (edges.includes(end) ? by : edges.includes(start) ? -by : 0));
      const newWidth = grown(width, minimumSize.width, byX, 'w', 'e');
      const newHeight = grown(height, minimumSize.height, byY, 'n', 's');
      tell({
        kind: 'place',
        x: edges.includes('w') ? x + width - newWidth : x,
        y: edges.includes('n') ? y + height - newHeight : y,
        width: newWidth,
        height: newHeight,
      });
    },
    true,
  );

  for (const end of ['pointerup', 'pointercancel', 'blur']) {
    addEventListener(end, () => (drag = undefined), true);
  }
}
