/** What the first click has put under the pointer is not meant by the second: it could delete the next one, or log out. */
export function installDoubleClickGuard(document: Document): void {
  let clicked: Element | null;
  const guard = (event: MouseEvent): void => {
    const target = event.target as Element;
    const control = target.closest('label')?.control ?? target.closest('button, a, summary, input');
    if (event.detail < 2) clicked = control;
    if (control === clicked) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('click', guard, true);
}
