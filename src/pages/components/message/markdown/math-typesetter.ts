import type katex from 'katex';
import { SerialQueue } from '#app-shared/base/queues.ts';

const LONGEST_FORMULA = 5000;
/** In units of the text: a formula cannot cover the screen. */
const LARGEST_SIZE = 50;
/** The browser gives up the whole page over elements within elements by the thousand. */
const DEEPEST = 400;
/** With names of its own, a formula of two lines can fill any memory. */
const ownDefinition = /\\(?:[egx]?def|let|futurelet|(?:re)?newcommand|providecommand)(?![a-z])/i;
/** How long formulas may hold up the page before it draws again. */
const SLICE_MS = 10;

let loading: Promise<typeof katex> | undefined;

/** Loaded with the first formula. A load that fails is tried again with the next one. */
export function loadMathTypesetter(): Promise<typeof katex> {
  loading ??= Promise.all([import('katex'), import('katex/dist/katex.min.css')]).then(
    ([module]) => module.default,
    (error: unknown) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

const queue = new SerialQueue();
let sliceEnd = 0;

/** The formula in an element of its own. Fails for what is none, and for one that would hurt the page. */
export async function typesetMath(expression: string, displayMode: boolean): Promise<HTMLElement> {
  if (expression.length > LONGEST_FORMULA || ownDefinition.test(expression)) throw new RangeError('not typeset');
  const { render } = await loadMathTypesetter();
  return queue.run(async () => {
    if (performance.now() > sliceEnd) {
      await new Promise((resolve) => setTimeout(resolve));
      sliceEnd = performance.now() + SLICE_MS;
    }
    const element = document.createElement('span');
    const output = { strict: 'ignore', throwOnError: true, output: 'htmlAndMathml', maxSize: LARGEST_SIZE } as const;
    render(expression, element, { displayMode, ...output });
    if (isDeeperThan(DEEPEST, element)) throw new RangeError('not typeset');
    return element;
  });
}

function isDeeperThan(limit: number, element: Element): boolean {
  let level = [element];
  for (let depth = 0; depth < limit && level.length > 0; depth++) {
    level = level.flatMap(({ children }) => [...children]);
  }
  return level.length > 0;
}
