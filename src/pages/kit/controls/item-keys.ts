type Direction = 'vertical' | 'horizontal';

const steps: Readonly<Record<Direction, Readonly<Record<string, number>>>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
};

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
  { key, ctrlKey, metaKey, altKey }: KeyboardEvent,
  items: readonly HTMLElement[],
  current: number,
  arrows: Readonly<Record<string, number>>,
): HTMLElement | undefined {
  if (key === 'Home') return items[0];
  if (key === 'End') return items.at(-1);
  const step = arrows[key];
  if (step !== undefined) return items.at((current < 0 && step < 0 ? -1 : current + step) % items.length);
  if (key.length !== 1 || key === ' ' || ctrlKey || metaKey || altKey) return undefined;
  const following = [...items.slice(current + 1), ...items.slice(0, current + 1)];
  return following.find((item) => item.textContent?.trim().toLowerCase().startsWith(key.toLowerCase()));
}
