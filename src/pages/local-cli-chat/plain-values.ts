/** Deep equality of plain values; a member without a value is no member. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  const [first, second] = [presentEntries(a), new Map(presentEntries(b))];
  return (
    first.length === second.size && first.every(([key, value]) => second.has(key) && isEqual(value, second.get(key)))
  );
}

const presentEntries = (value: object): [string, unknown][] =>
  Object.entries(value).filter(([, member]) => member !== undefined);

/** The record without some of its members. */
export function omit<Value extends object, Name extends keyof Value>(
  value: Value,
  ...names: readonly Name[]
): Omit<Value, Name> {
  const copy: Partial<Value> = { ...value };
  for (const name of names) delete copy[name];
  return copy as Omit<Value, Name>;
}
