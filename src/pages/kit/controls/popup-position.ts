export type PopupPlacement = 'bottom-start' | 'bottom-end' | 'top-start' | 'top-end' | 'right-start' | 'left-start';
/** An element, or a point for context menus. */
export type PopupAnchor = Element | { readonly x: number; readonly y: number };

interface Size {
  readonly width: number;
  readonly height: number;
}

const gap = 4;
const margin = 8;

export const anchorRect = (anchor: PopupAnchor): DOMRectReadOnly =>
  anchor instanceof Element ? anchor.getBoundingClientRect() : new DOMRectReadOnly(anchor.x, anchor.y, 0, 0);

/** The place beside the anchor, on the other side when there is more room, and always inside the window. */
export function popupPosition(
  anchor: DOMRectReadOnly,
  popup: Size,
  placement: PopupPlacement,
  window: Size,
): { left: number; top: number } {
  const beside = placement.startsWith('right') || placement.startsWith('left');
  const [start, end, length, room] = beside
    ? [anchor.left, anchor.right, popup.width, window.width]
    : [anchor.top, anchor.bottom, popup.height, window.height];
  const before = start - gap - length;
  const after = end + gap;
  const wantsAfter = placement.startsWith('bottom') || placement.startsWith('right');
  const fitsAfter = after + length <= room - margin;
  const fitsBefore = before >= margin;
  const goesAfter = wantsAfter ? fitsAfter || !fitsBefore : fitsAfter && !fitsBefore;
  const main = goesAfter ? after : before;
  if (beside)
    return { left: inside(main, popup.width, window.width), top: inside(anchor.top, popup.height, window.height) };
  const left = placement.endsWith('end') ? anchor.right - popup.width : anchor.left;
  return { left: inside(left, popup.width, window.width), top: inside(main, popup.height, window.height) };
}

const inside = (position: number, length: number, room: number): number =>
  Math.max(margin, Math.min(position, room - margin - length));
