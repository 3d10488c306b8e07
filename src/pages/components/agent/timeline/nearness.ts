/** Of a long conversation only what has come near the view is drawn. */
import { inject, onMounted, onScopeDispose, provide, ref, watch, type InjectionKey, type Ref } from 'vue';

interface Surroundings {
  observe(element: Element, arrive: () => void): void;
  /** How often the user has begun to search. */
  readonly searches: Readonly<Ref<number>>;
}
const key: InjectionKey<Surroundings> = Symbol('nearness');

export function provideNearness(scroller: Readonly<Ref<HTMLElement | null>>): void {
  const arrivals = new WeakMap<Element, () => void>();
  let observer: IntersectionObserver | undefined;

  function draw(entries: readonly IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of entries) {
      if (!isIntersecting) continue;
      observer?.unobserve(target);
      arrivals.get(target)?.();
    }
  }

  function observe(element: Element, arrive: () => void): void {
    observer ??= new IntersectionObserver(draw, { root: scroller.value, rootMargin: '150% 0px' });
    arrivals.set(element, arrive);
    observer.observe(element);
  }

  /** The browser finds only what is drawn. */
  const searches = ref(0);
  const noteSearch = ({ key, ctrlKey, metaKey }: KeyboardEvent): void => {
    if (key.toLowerCase() === 'f' && (ctrlKey || metaKey)) searches.value++;
  };
  addEventListener('keydown', noteSearch);

  provide(key, { observe, searches });
  onScopeDispose(() => {
    observer?.disconnect();
    removeEventListener('keydown', noteSearch);
  });
}

/** Whether the element has ever been near. */
export function useNearness(
  element: Readonly<Ref<HTMLElement | null>>,
  isNearAtFirst: boolean,
): Readonly<Ref<boolean>> {
  const isNear = ref(isNearAtFirst);
  const surroundings = inject(key);
  const arrive = (): void => void (isNear.value = true);
  onMounted(() => {
    if (!isNear.value) surroundings?.observe(element.value!, arrive);
  });
  watch(() => surroundings?.searches.value, arrive);
  return isNear;
}
