/** So far back it is known where the keyboard was. */
const MOST_STEPS = 20;
/** Where it was, the newest last. */
let steps: HTMLElement[] = [];
let observer: MutationObserver | undefined;
/** Whoever loses the keyboard in one of them stays there as long as it is open. */
const PLACES = '[role="dialog"], aside, main';
/** Nobody is sent to a button that closes the window or the dialog: he only passed it. */
const WAYS_OUT =
  '[data-window-control], [role="dialog"] > :is(.ui-icon-btn, section > .ui-head > .ui-icon-btn), .ui-actions > .cancel';

/**
 * A control that is switched off while it works loses the keyboard, and so does one that goes away. The first gets it
 * back, unless the user has gone on; in place of the other the one before it has it.
 */
export function installFocusReturn(document: Document): void {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!(target instanceof HTMLElement) || relatedTarget) return;
    if (target.matches(':disabled')) return focusOnceOn(target);
    const places = placesOf(target);
    // Whoever knows a better place has taken it by then.
    setTimeout(() => isUsable(target) || observer || goBack(places));
  });
  document.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement) || target.matches(WAYS_OUT)) return;
    steps = [...steps.filter((step) => step !== target && step.isConnected), target].slice(-MOST_STEPS);
  });
  for (const goneOn of ['focusin', 'pointerdown']) document.addEventListener(goneOn, forget, true);
}

/** For a control that is switched off right now. */
export function focusOnceOn(control: HTMLElement): void {
  const places = placesOf(control);
  forget();
  observer = new MutationObserver((changes) => {
    // One that has nothing left to do stays switched off after its work, and after that of the page around it.
    const isDone =
      !control.closest('[aria-busy=true]') && changes.some(({ attributeName }) => attributeName === 'aria-busy');
    if (control.isConnected && control.matches(':disabled') && !isDone) return;
    forget();
    if (isUsable(control)) control.focus({ preventScroll: true });
    else goBack(places);
  });
  observer.observe(control, { attributeFilter: ['disabled', 'aria-busy'] });
  observer.observe(document.body, { childList: true, subtree: true });
}

function forget(): void {
  observer?.disconnect();
  observer = undefined;
}

/** From the innermost one. */
function placesOf(control: HTMLElement): HTMLElement[] {
  const place = control.parentElement?.closest<HTMLElement>(PLACES);
  return place ? [place, ...placesOf(place)] : [];
}

function goBack(places: readonly HTMLElement[]): void {
  if (document.activeElement !== document.body) return;
  focusLastIn(places.find((place) => place.checkVisibility()) ?? document.body);
}

/** Where the keyboard was there, as far as that is still to be had. */
export function focusLastIn(place: HTMLElement): void {
  const last = steps.findLast((step) => step !== place && place.contains(step) && isUsable(step));
  // The whole window begins with the buttons that close it.
  const page = place === document.body && document.querySelector('main');
  if (!last && page) return focusLastIn(page);
  if (!last && !place.hasAttribute('tabindex')) {
    // A part of the page takes the keyboard only while it says so.
    place.tabIndex = -1;
    place.addEventListener(
      'blur',
      () => {
        place.removeAttribute('tabindex');
        steps = steps.filter((step) => step !== place);
      },
      { once: true },
    );
  }
  (last ?? place).focus({ preventScroll: true });
}

const isUsable = (element: HTMLElement): boolean => element.checkVisibility() && !element.matches(':disabled');
