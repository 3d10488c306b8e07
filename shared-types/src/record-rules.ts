/** Rules for records whose members depend on each other. Each takes a validator and gives a stricter one. */
import { objectValue, record, refuse, within } from './codec.ts';
import type { Infer, Members, Optional, RecordOf, Validator } from './codec.ts';

/** One of the listed texts; the failure reads as a sentence. */
export const choice =
  <const T extends string>(...values: T[]): Validator<T> =>
  (value) => {
    if (!values.includes(value as T)) refuse(`expected ${values.join(' or ')}`);
    return value as T;
  };

/** Marks a member of `filledRecord` that may be missing, but is refused when it is there without a value. */
export const filled = <T>(validator: Validator<T>): Optional<T> & { readonly filled: true } => ({
  optional: validator,
  filled: true,
});

/** Stands for a member without a value where one is asked for: no validator accepts it. */
const noValue = Symbol('no value');

/** As `record`, with optional members that may be marked `filled`. */
export function filledRecord<M extends Members>(members: M): Validator<RecordOf<M>> {
  const validate = record(members);
  const filledKeys = Object.keys(members).filter((key) => 'filled' in members[key]!);
  return (value) => {
    const source = objectValue(value);
    const empty = filledKeys.filter((key) => Object.hasOwn(source, key) && source[key] === undefined);
    if (empty.length === 0) return validate(source);
    return validate({ ...source, ...Object.fromEntries(empty.map((key) => [key, noValue])) });
  };
}

/** One of several records, told apart by the text in `key`. */
export const formBy = <Key extends string, Forms extends Record<string, Validator<unknown>>>(
  key: Key,
  forms: Forms,
): Validator<Infer<Forms[keyof Forms]>> => {
  const discriminator = choice(...Object.keys(forms));
  return (value) => {
    const form = within(`.${key}`, () => discriminator(objectValue(value)[key]));
    return forms[form]!(value) as Infer<Forms[keyof Forms]>;
  };
};

/** Tests the names of the members before anything else. */
export const knownMembers = <T>(
  required: readonly string[],
  allowed: readonly string[],
  validate: Validator<T>,
): Validator<T> => {
  const known = new Set([...required, ...allowed]);
  return (value) => {
    const source = objectValue(value);
    for (const key of Object.keys(source)) if (!known.has(key)) refuse('unknown field', `.${key}`);
    for (const key of required) if (!Object.hasOwn(source, key)) refuse('required field', `.${key}`);
    return validate(source);
  };
};

/** Refuses the record when one of these members is there. */
export const withoutMembers =
  <T>(keys: readonly string[], reason: string, validate: Validator<T>): Validator<T> =>
  (value) => {
    const source = objectValue(value);
    if (keys.some((key) => Object.hasOwn(source, key))) refuse(reason);
    return validate(source);
  };

/** Refuses the record when one of these members is missing. */
export const withMembers =
  <T>(keys: readonly string[], reason: string, validate: Validator<T>): Validator<T> =>
  (value) => {
    const source = objectValue(value);
    if (!keys.every((key) => Object.hasOwn(source, key))) refuse(reason);
    return validate(source);
  };

/** Leaves these members out, whatever they hold. */
export const ignoringMembers =
  <T>(keys: readonly string[], validate: Validator<T>): Validator<T> =>
  (value) =>
    validate(Object.fromEntries(Object.entries(objectValue(value)).filter(([key]) => !keys.includes(key))));
