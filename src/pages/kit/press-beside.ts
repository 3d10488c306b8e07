/** For the frame of a text field: a press on its empty parts goes into the field, where who writes keeps his place. */
export function pressBeside(press: PointerEvent, field: HTMLElement | null, focus: () => unknown): void {
  const isOnControl = press.target instanceof Element && press.target.closest('button, input, textarea') !== null;
  if (press.defaultPrevented || isOnControl) return;
  press.preventDefault();
  if (document.activeElement !== field) focus();
}
