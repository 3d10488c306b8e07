/** So far back it is known where the keyboard was. */
const MOST_STEPS = 20;
/** Where it was, the newest last. */
let steps: HTMLElement[] = [];
let observer: MutationObserver | undefined;

/**
 * A control that is switched off while it works loses the keyboard, and so does one that goes away. The first gets it
 * back, unless the user has gone on; in place of the other the one before it has it.
 */
export function installFocusReturn(document: Document): void {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!(target instanceof HTMLElement) || relatedTarget) return;
    if (target.matches(':disabled')) return focusOnceOn(target);
    const dialog = target.closest<HTMLElement>('[role="dialog"][aria-modal="true"]');
    // Whoever knows a better place has taken it by then.
    setTimeout(() => isUsable(target) || observer || goBack(dialog));
  });
  document.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    steps = [...steps.filter((step) => step !== target && step.isConnected), target].slice(-MOST_STEPS);
  });
  for (const goneOn of ['focusin', 'pointerdown']) document.addEventListener(goneOn, forget, true);
}

/** For a control that is switched off right now. */
export function focusOnceOn(control: HTMLElement): void {
  const dialog = control.closest<HTMLElement>('[role="dialog"][aria-modal="true"]');
  forget();
  observer = new MutationObserver(() => {
    if (control.isConnected && control.matches(':disabled')) return;
    forget();
    if (isUsable(control)) control.focus({ preventScroll: true });
    else goBack(dialog);
  });
  observer.observe(control, { attributeFilter: ['disabled'] });
  observer.observe(document.body, { childList: true, subtree: true });
}

function forget(): void {
  observer?.disconnect();
  observer = undefined;
}

/** Not out of a dialog that is still open. */
function goBack(dialog: HTMLElement | null): void {
  if (document.activeElement !== document.body) return;
  const place = dialog?.isConnected ? dialog : document.body;
  const last = steps.findLast((step) => place.contains(step) && isUsable(step));
  (last ?? place).focus({ preventScroll: true });
}

const isUsable = (element: HTMLElement): boolean => element.checkVisibility() && !element.matches(':disabled');
