/** Of a long conversation only what has come near the view is drawn. */
import { inject, onMounted, onScopeDispose, provide, ref, type InjectionKey, type Ref } from 'vue';

type Observe = (element: Element, arrive: () => void) => void;
const key: InjectionKey<Observe> = Symbol('nearness');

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

  provide(key, (element, arrive) => {
    observer ??= new IntersectionObserver(draw, { root: scroller.value, rootMargin: '150% 0px' });
    arrivals.set(element, arrive);
    observer.observe(element);
  });
  onScopeDispose(() => observer?.disconnect());
}

/** Whether the element has ever been near. */
export function useNearness(
  element: Readonly<Ref<HTMLElement | null>>,
  isNearAtFirst: boolean,
): Readonly<Ref<boolean>> {
  const isNear = ref(isNearAtFirst);
  const observe = inject(key);
  onMounted(() => {
    if (!isNear.value) observe?.(element.value!, () => (isNear.value = true));
  });
  return isNear;
}
