/** What the first click has put under the pointer is not meant by the second: it could delete the next one, or log out. */
export function installDoubleClickGuard(document: Document): void {
  let clicked: Element | null;
  const controlUnder = ({ target }: MouseEvent): Element | null => {
    const element = target as Element;
    return element.closest('label')?.control ?? element.closest('button, a, summary, input');
  };
  const guard = (event: MouseEvent): void => {
    const control = controlUnder(event);
    if (event.detail < 2) clicked = control;
    if (control === clicked) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('click', guard, true);
  // Nor does it take the keyboard from a dialog that has opened, or mark a word in it.
  const keepFocus = (event: MouseEvent): void => {
    if (event.detail > 1 && controlUnder(event) !== clicked) event.preventDefault();
  };
  document.addEventListener('mousedown', keepFocus, true);
  // Enter that is held presses once, too. Only a text gets a line for each of its beats.
  const guardHeld = (event: KeyboardEvent): void => {
    if (!event.repeat || event.key !== 'Enter') return;
    if ((event.target as Element).closest('textarea, [contenteditable]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('keydown', guardHeld, true);
}
