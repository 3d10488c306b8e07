/** Of a long conversation only what has come near the view is drawn. */
import { inject, onBeforeUnmount, onMounted, onScopeDispose, provide, ref, type InjectionKey, type Ref } from 'vue';
import { createFrameScheduler } from '#pages/kit/frame-scheduler.ts';

interface Surroundings {
  observe(element: Element, arrive: () => void): void;
  forget(element: Element): void;
}
const key: InjectionKey<Surroundings> = Symbol('nearness');

const DRAWN_A_FRAME = 3;

export function provideNearness(scroller: Readonly<Ref<HTMLElement | null>>): void {
  const arrivals = new Map<Element, () => void>();
  let observer: IntersectionObserver | undefined;

  function observe(element: Element, arrive: () => void): void {
    observer ??= new IntersectionObserver(drawNear, { root: scroller.value, rootMargin: '150% 0px' });
    arrivals.set(element, arrive);
    observer.observe(element);
  }

  function forget(element: Element): void {
    arrivals.delete(element);
    observer?.unobserve(element);
  }

  function draw(element: Element): void {
    const arrive = arrivals.get(element);
    forget(element);
    arrive?.();
  }

  function drawNear(entries: readonly IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of entries) if (isIntersecting) draw(target);
  }

  /** A few at a time, the latest first: hundreds at once would hold up the words that are searched for. */
  const rest = createFrameScheduler(() => {
    for (const element of [...arrivals.keys()].slice(-DRAWN_A_FRAME)) draw(element);
    if (arrivals.size > 0) rest.request();
  });

  /** The browser finds only what is drawn. */
  const noteSearch = ({ key, ctrlKey, metaKey }: KeyboardEvent): void => {
    if (key.toLowerCase() === 'f' && (ctrlKey || metaKey)) rest.request();
  };
  addEventListener('keydown', noteSearch);

  provide(key, { observe, forget });
  onScopeDispose(() => {
    observer?.disconnect();
    rest.cancel();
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
  onMounted(() => {
    if (!isNear.value) surroundings?.observe(element.value!, () => (isNear.value = true));
  });
  onBeforeUnmount(() => element.value && surroundings?.forget(element.value));
  return isNear;
}
