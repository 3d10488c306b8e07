type Direction = 'vertical' | 'horizontal';

const steps: Readonly<Record<Direction, Readonly<Record<string, number>>>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
};

/** Letters typed one after the other are the beginning of one name, as long as the focus stays where they led. */
const typingPause = 500;
let search: { typed: string; time: number; item?: HTMLElement } = { typed: '', time: -Infinity };

/** Arrow keys, Home, End and first letters move the focus among the items; gives the item that took it. */
export function moveByKey(
  event: KeyboardEvent,
  items: readonly HTMLElement[],
  direction: Direction,
): HTMLElement | undefined {
  const current = items.findIndex((item) => item === document.activeElement);
  const next = itemForKey(event, items, current, steps[direction]);
  if (!next) return undefined;
  event.preventDefault();
  event.stopPropagation();
  next.focus();
  return next;
}

function itemForKey(
  { key, ctrlKey, metaKey, altKey, timeStamp }: KeyboardEvent,
  items: readonly HTMLElement[],
  current: number,
  arrows: Readonly<Record<string, number>>,
): HTMLElement | undefined {
  if (key === 'Home') return items[0];
  if (key === 'End') return items.at(-1);
  const step = arrows[key];
  if (step !== undefined) return items.at((current < 0 && step < 0 ? -1 : current + step) % items.length);
  // A space chooses, unless a name goes on with it.
  if (key.length !== 1 || ctrlKey || metaKey || altKey) return undefined;
  return itemBeginningWith(key.toLowerCase(), timeStamp, items, current);
}

function itemBeginningWith(
  letter: string,
  time: number,
  items: readonly HTMLElement[],
  current: number,
): HTMLElement | undefined {
  const goesOn = time - search.time < typingPause && items[current] === search.item;
  const typed = goesOn ? search.typed + letter : letter;
  // The same letter again means the next name; a longer beginning may still be that of the current one.
  const isRepeated = typed === letter.repeat(typed.length);
  const start = isRepeated ? current + 1 : Math.max(current, 0);
  const beginning = isRepeated ? letter : typed;
  const found = [...items.slice(start), ...items.slice(0, start)].find((item) =>
    item.textContent?.trim().toLowerCase().startsWith(beginning),
  );
  search = { typed, time, item: found ?? items[current] };
  return found;
}
