/** Values and record rules that the records of models, connectors and plugins share. */
import { objectValue, record, refuse } from './codec.ts';
import type { Members, RecordOf, Validator } from './codec.ts';
import { filledRecord } from './record-rules.ts';

// ---- Single values ----

/** The copy holds the text without the white space around it. */
export const trimmedText =
  (maximum: number): Validator<string> =>
  (value) => {
    if (typeof value !== 'string') refuse('expected string');
    const trimmed = value.trim();
    if (trimmed === '' || trimmed.length > maximum) refuse(`expected 1..${maximum} characters`);
    return trimmed;
  };

/** A trimmed text that may become part of a request's head, where a line break would begin another header. */
export const headerText = (maximum: number): Validator<string> => {
  const text = trimmedText(maximum);
  return (value) => {
    const checked = text(value);
    if (/[\u0000-\u001f\u007f]/.test(checked)) refuse('control characters are not allowed');
    return checked;
  };
};

export function webAddress(text: string): URL | undefined {
  const url = URL.parse(text);
  return url && /^https?:$/.test(url.protocol) && url.hostname !== '' ? url : undefined;
}

/** One of the listed values, with a reason of its own. */
export const listed =
  <const T extends string>(values: readonly T[], reason: string): Validator<T> =>
  (value) =>
    values.find((one) => one === value) ?? refuse(reason);

export const wholeNumber =
  (minimum: number, reason: string): Validator<number> =>
  (value) => {
    if (!Number.isSafeInteger(value) || (value as number) < minimum) refuse(reason);
    return value as number;
  };

// ---- Records checked in steps ----

/** Calls `refuse` when the members do not go together. Those of earlier steps come checked, the others as given. */
type Rule = (members: Record<string, unknown>) => void;

type Joined<Steps> = Steps extends readonly [infer First, ...infer Rest]
  ? (First extends Rule ? unknown : First extends Members ? RecordOf<First> : never) & Joined<Rest>
  : unknown;

/** A strict record whose members are checked group after group, with rules between the groups. */
export function stepwise<const Steps extends readonly (Members | Rule)[]>(...steps: Steps): Validator<Joined<Steps>> {
  const { keys } = record(Object.assign({}, ...steps.filter((step) => typeof step !== 'function')));
  const checks = steps.map((step) => (typeof step === 'function' ? step : membersOf(step)));
  return (value) => {
    keys(value);
    const copy = {};
    for (const check of checks) Object.assign(copy, check({ ...objectValue(value), ...copy }));
    return copy as Joined<Steps>;
  };
}

/** These members of a value whose keys are tested elsewhere; a missing one reaches its validator as no value. */
export function membersOf<M extends Members>(members: M): Validator<RecordOf<M>> {
  const validate = filledRecord(members);
  return (value) => {
    const source = objectValue(value);
    const read = Object.keys(members).filter((key) => typeof members[key] === 'function' || Object.hasOwn(source, key));
    return validate(Object.fromEntries(read.map((key) => [key, source[key]])));
  };
}
