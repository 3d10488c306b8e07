import { popupPosition } from './popup-position.ts';

const showDelay = 400;

/**
 * One tooltip for the whole page: it shows the `data-tip` of the element under the pointer or the keyboard focus. A
 * press on the element hides it until the pointer comes back, so that it never covers what the press has opened.
 */
export function installTooltips(document: Document): void {
  const tip = document.createElement('div');
  tip.id = 'ui-tooltip';
  tip.className = 'ui-popup ui-tip';
  tip.role = 'tooltip';
  let owner: HTMLElement | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const ownerOf = (target: EventTarget | null) =>
    (target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null) ?? undefined;

  /** Nobody needs to be told what he reads. */
  const isReadable = (element: HTMLElement, text: string): boolean =>
    (element instanceof HTMLInputElement ? element.value : element.innerText?.trim()) === text &&
    [element, ...element.querySelectorAll('.ui-cut')].every(
      // Some letters are a little higher than their line; what is cut is higher by a line at least.
      ({ scrollWidth, clientWidth, scrollHeight, clientHeight }) =>
        scrollWidth <= clientWidth && scrollHeight < clientHeight + 10,
    );

  /** News in the element make the pointer come back. */
  const hasOpened = (element: HTMLElement): boolean => element.matches('[aria-haspopup][aria-expanded=true]');

  function show(): void {
    const text = owner?.isConnected ? owner.dataset.tip : undefined;
    if (!owner || !text || hasOpened(owner) || isReadable(owner, text)) return;
    tip.textContent = text;
    document.body.append(tip);
    if (owner.getAttribute('aria-label') !== text) owner.setAttribute('aria-describedby', tip.id);
    place(owner);
    for (let box = owner.parentElement; box; box = box.parentElement) growth.observe(box);
  }

  /** What comes or goes around an element moves it, or takes it along. */
  const growth = new ResizeObserver(() => (owner?.checkVisibility() ? place(owner) : hide()));

  function place(owner: HTMLElement): void {
    const { left, width, top, height } = owner.getBoundingClientRect();
    const size = { width: tip.offsetWidth, height: tip.offsetHeight };
    const room = { width: window.innerWidth, height: window.innerHeight };
    const place = owner.closest('[data-tip-beside]')
      ? popupPosition(new DOMRectReadOnly(left, top + (height - size.height) / 2, width), size, 'right-start', room)
      : popupPosition(new DOMRectReadOnly(left + (width - size.width) / 2, top, 0, height), size, 'bottom-start', room);
    tip.style.left = `${place.left}px`;
    tip.style.top = `${place.top}px`;
  }

  function hide(): void {
    clearTimeout(timer);
    growth.disconnect();
    tip.remove();
    if (owner?.getAttribute('aria-describedby') === tip.id) owner.removeAttribute('aria-describedby');
  }

  function moveTo(next: HTMLElement | undefined, delay: number): void {
    if (next === owner) return;
    hide();
    owner = next;
    if (owner) timer = setTimeout(show, delay);
  }

  document.addEventListener('pointerover', (event) => moveTo(ownerOf(event.target), showDelay));
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof Element && target.matches(':focus-visible')) moveTo(ownerOf(target), 0);
  });
  // What else loses the focus by a press does not bring back the tooltip of what was pressed.
  document.addEventListener('focusout', ({ target }) => owner === ownerOf(target) && moveTo(undefined, 0));
  for (const event of ['pointerdown', 'keydown', 'scroll', 'wheel']) {
    document.addEventListener(event, hide, { capture: true, passive: true });
  }
  document.documentElement.addEventListener('pointerleave', () => moveTo(undefined, 0));
}
