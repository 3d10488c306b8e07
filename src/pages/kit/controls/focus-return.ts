/** A control that is switched off while it works loses the keyboard. It gets it back, unless the user has gone on. */
export function installFocusReturn(document: Document): void {
  let waiting: HTMLElement | undefined;
  const observer = new MutationObserver(() => {
    if (!waiting || waiting.matches(':disabled')) return;
    if (document.activeElement === document.body) waiting.focus({ preventScroll: true });
    forget();
  });
  function forget(): void {
    observer.disconnect();
    waiting = undefined;
  }

  document.addEventListener('focusout', ({ target }) => {
    if (!(target instanceof HTMLElement) || !target.matches(':disabled')) return;
    forget();
    waiting = target;
    observer.observe(target, { attributeFilter: ['disabled'] });
  });
  for (const goneOn of ['focusin', 'pointerdown']) document.addEventListener(goneOn, forget, true);
}
