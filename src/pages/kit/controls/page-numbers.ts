const shown = 7;

/** The numbers that a pager offers, always as many; `undefined` stands for those left out. */
export function pageNumbers(page: number, last: number): (number | undefined)[] {
  if (last <= shown) return Array.from({ length: last }, (_, index) => index + 1);
  const first = Math.min(Math.max(page - 1, 3), last - 4);
  const middle = [first, first + 1, first + 2];
  return [1, first > 3 ? undefined : 2, ...middle, first + 2 < last - 2 ? undefined : last - 1, last];
}
