/** For what has just been opened. Somebody who is writing elsewhere goes on writing there. */
export function takeFocus(element: HTMLElement | null): void {
  if (!document.activeElement?.matches('input, textarea, [contenteditable]')) element?.focus({ preventScroll: true });
}
