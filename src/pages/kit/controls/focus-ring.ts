/**
 * The ring shows where the keyboard is. What a press has focused is known to the user: it stays without one, also when
 * a key is pressed there later.
 */
export function installFocusRing(document: Document): void {
  let isPressing = false;
  document.addEventListener('pointerdown', () => (isPressing = true), true);
  document.addEventListener('keydown', () => (isPressing = false), true);
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof Element) target.toggleAttribute('data-pressed', isPressing);
  });
  document.addEventListener('focusout', ({ target }) => {
    if (target instanceof Element) target.removeAttribute('data-pressed');
  });
}
