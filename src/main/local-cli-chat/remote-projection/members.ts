type Present<Record, Key extends keyof Record> = Pick<Record, Key>;

/** These members, as far as they hold something. */
export function copied<Source extends object, Key extends keyof Source>(
  source: Source,
  ...keys: Key[]
): Present<Source, Key> {
  const copy: Partial<Source> = {};
  for (const key of keys) if (source[key] !== undefined) copy[key] = source[key];
  return copy as Present<Source, Key>;
}

/** A member of its own, or none at all. */
export const given = <Name extends string, Value, Shown>(
  name: Name,
  value: Value | undefined,
  show: (value: Value) => Shown,
): { [Key in Name]?: Shown } => (value === undefined ? {} : { [name]: show(value) }) as { [Key in Name]?: Shown };
