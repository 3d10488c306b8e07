/** An entry of the second list takes the place of the one with its key in the first; new ones follow in their order. */
export function mergeByKey<Entry>(
  first: readonly Entry[],
  second: readonly Entry[],
  keyOf: (entry: Entry) => string,
): Entry[] {
  return [...new Map([...first, ...second].map((entry) => [keyOf(entry), entry])).values()];
}
