import { nextTick, watch, type Ref } from 'vue';

const MOTION = { duration: 250, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' };

interface MovingParts {
  /** Appears. */
  readonly stage: Readonly<Ref<HTMLElement | null>>;
  /** Glides from where its composer was to where that is now. */
  readonly bench: Readonly<Ref<HTMLElement | null>>;
}

/** The composer changes its place with the mode of the page; the eye can follow it there. */
export function useModeTransition(mode: Ref<string>, { bench, stage }: MovingParts): void {
  const placeOfComposer = (): number | undefined =>
    bench.value?.querySelector('.ui-composer')?.getBoundingClientRect().top;

  watch(mode, async () => {
    const from = placeOfComposer();
    await nextTick();
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    stage.value?.animate({ opacity: [0, 1] }, MOTION);
    const to = placeOfComposer();
    if (from === undefined || to === undefined || Math.abs(from - to) < 1) return;
    bench.value?.animate({ transform: [`translateY(${from - to}px)`, 'none'] }, MOTION);
  });
}
