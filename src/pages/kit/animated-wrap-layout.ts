import { onBeforeUnmount, onMounted, onUpdated, type Ref } from 'vue';

interface Place {
  readonly left: number;
  readonly top: number;
}
interface Card {
  place: Place;
  animation?: Animation;
}

const usualDuration = 250;
const usualEasing = 'cubic-bezier(0.4, 0, 0.2, 1)';

/** Lets the cards of a wrapping grid glide to their new places when the grid is resized. */
export function useAnimatedWrapLayout(container: Readonly<Ref<HTMLElement | null>>, childSelector: string): void {
  const cards = new Map<HTMLElement, Card>();
  let observed: HTMLElement | null = null;
  let observer: ResizeObserver | undefined;

  onMounted(() => {
    if (typeof ResizeObserver === 'undefined') return;
    observer = new ResizeObserver((entries) => {
      const isGridResized = entries.some(({ target }) => target === observed);
      const resized = new Set(entries.map(({ target }) => target));
      for (const [element, card] of cards) if (isGridResized || resized.has(element)) move(element, card);
    });
    follow();
  });
  onUpdated(follow);
  onBeforeUnmount(() => {
    observer?.disconnect();
    for (const card of cards.values()) card.animation?.cancel();
    cards.clear();
  });

  function follow(): void {
    if (!observer) return;
    if (observed !== container.value) {
      if (observed) observer.unobserve(observed);
      observed = container.value;
      if (observed) observer.observe(observed);
    }
    const children = Array.from(observed?.children ?? []).filter(
      (child): child is HTMLElement => child instanceof HTMLElement && child.matches(childSelector),
    );
    for (const [element, card] of cards) {
      if (children.includes(element)) continue;
      observer.unobserve(element);
      card.animation?.cancel();
      cards.delete(element);
    }
    for (const element of children) {
      if (cards.has(element)) continue;
      cards.set(element, { place: placeOf(element) });
      observer.observe(element);
    }
  }
}

/** The card stands at its new place already; only the way there is played. */
function move(element: HTMLElement, card: Card): void {
  const before = card.place;
  card.place = placeOf(element);
  const left = before.left - card.place.left;
  const top = before.top - card.place.top;
  const threshold = Math.max(1, Math.min(element.offsetWidth, element.offsetHeight) / 2);
  if (Math.abs(left) < threshold && Math.abs(top) < threshold) return;
  const timing = timingOf(element);
  if (!timing) return;

  card.animation?.cancel();
  const animation = element.animate([{ transform: `translate(${left}px, ${top}px)` }, { transform: 'none' }], timing);
  const forget = (): void => {
    if (card.animation === animation) card.animation = undefined;
  };
  animation.onfinish = forget;
  animation.oncancel = forget;
  card.animation = animation;
}

function timingOf(element: HTMLElement): KeyframeAnimationOptions | undefined {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return undefined;
  const { transitionDuration, transitionTimingFunction } = getComputedStyle(element);
  const [first = ''] = transitionDuration.split(',');
  const value = Number.parseFloat(first) * (first.trim().endsWith('ms') ? 1 : 1000);
  const duration = Number.isNaN(value) ? usualDuration : value;
  return duration > 0 ? { duration, easing: transitionTimingFunction || usualEasing } : undefined;
}

const placeOf = ({ offsetLeft: left, offsetTop: top }: HTMLElement): Place => ({ left, top });
