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
  // Enter that is held presses once, too. Only the text in which it went down gets a line for each of its beats: a message
  // that lies half-written in what it has opened would be sent.
  let heldIn: EventTarget | null;
  const guardHeld = (event: KeyboardEvent): void => {
    if (event.key !== 'Enter') return;
    if (!event.repeat) return void (heldIn = event.target);
    if (event.target === heldIn && (heldIn as Element).closest('textarea, [contenteditable]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('keydown', guardHeld, true);
}
