import { isForInputMethod } from '../input-method.ts';

/**
 * What floats above the page, from the lowest to the uppermost: a submenu lies above its menu. A press outside closes
 * everything above the place that was pressed, Escape the uppermost one only.
 */
export interface OpenPopup {
  readonly element: HTMLElement;
  readonly anchor: Element | undefined;
  /** Gets the focus back. */
  readonly opener?: Element;
  close(): void;
}

const openPopups: OpenPopup[] = [];
let lastFocused: Node | undefined;

/** Gives the function that takes the popup away again; it tells whether the focus lay in it or above it. */
export function addPopup(popup: OpenPopup): () => boolean {
  if (openPopups.length === 0) {
    document.addEventListener('pointerdown', closeByPress, true);
    document.addEventListener('keydown', closeByEscape, true);
    document.addEventListener('focusin', noteFocus);
    window.addEventListener('blur', closeByFrame);
  }
  // A submenu that opens together with its menu is there first.
  const submenu = openPopups.findIndex(({ anchor }) => anchor && popup.element.contains(anchor));
  openPopups.splice(submenu < 0 ? openPopups.length : submenu, 0, popup);
  return () => {
    const index = openPopups.indexOf(popup);
    const { activeElement, body } = document;
    // A control that its own press has switched off leaves the focus to nobody.
    const focused = activeElement === body ? lastFocused : activeElement;
    const heldFocus = openPopups.slice(index).some(({ element }) => element.contains(focused ?? null));
    closeFrom(index + 1);
    openPopups.splice(index, 1);
    if (openPopups.length === 0) {
      document.removeEventListener('pointerdown', closeByPress, true);
      document.removeEventListener('keydown', closeByEscape, true);
      document.removeEventListener('focusin', noteFocus);
      window.removeEventListener('blur', closeByFrame);
      lastFocused = undefined;
    }
    return heldFocus;
  };
}

const noteFocus = ({ target }: FocusEvent): void => void (lastFocused = target instanceof Node ? target : undefined);

/** For what a popup opens and outlives: its own way back leads past the popup. */
export function openerBelowPopups(element: Element | null): Element | null {
  const holder = openPopups.findLast((popup) => popup.element.contains(element));
  return holder?.opener ? openerBelowPopups(holder.opener) : element;
}

/** Closes what lies above the popup that holds `target`, except what `target` itself has opened. */
export function closePopupsAbove(target: Node): void {
  const holder = openPopups.findLastIndex(({ element }) => element.contains(target));
  const opened = openPopups.findIndex(({ anchor }, index) => index > holder && anchor?.contains(target));
  closeFrom((opened < 0 ? holder : opened) + 1);
}

/** Before a dialog lies over the page. */
export const closePopups = (): void => closeFrom(0);

function closeFrom(index: number): void {
  for (const popup of openPopups.slice(index).toReversed()) popup.close();
}

function closeByPress(event: Event): void {
  if (event.target instanceof Node) closePopupsAbove(event.target);
}

/** A press in a frame, such as the preview of a web page, is only told to the frame. */
function closeByFrame(): void {
  if (document.activeElement instanceof HTMLIFrameElement) closePopupsAbove(document.activeElement);
}

function closeByEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || isForInputMethod(event)) return;
  event.preventDefault();
  event.stopPropagation();
  openPopups.at(-1)?.close();
}
