/** Values and record rules that the records of models, connectors and plugins share. */
import { defineCodec, listOf, objectValue, record, refuse } from './codec.ts';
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

export const anyNumberOf = <T>(element: Validator<T>): Validator<T[]> => listOf(element, Infinity);

// ---- Records checked in steps ----

/** Some members of a record, or a rule between them: it gets the members of earlier steps checked, the others as given. */
type Step = Members | ((members: Record<string, unknown>) => unknown);

type Joined<Steps> = Steps extends readonly [infer First, ...infer Rest] ? CopyOf<First> & Joined<Rest> : unknown;
type CopyOf<One> = One extends (members: never) => infer Copy
  ? Copy extends object
    ? Copy
    : unknown
  : One extends Members
    ? RecordOf<One>
    : never;

/** A strict record whose members are checked group after group. */
export function stepwise<const Steps extends readonly Step[]>(...steps: Steps): Validator<Joined<Steps>> {
  const checks = steps.map((step) => (typeof step === 'function' ? step : membersOf(step)));
  const { keys } = record(Object.assign({}, ...checks.map((check) => ('members' in check ? check.members : {}))));
  return (value) => {
    keys(value);
    const copy = {};
    for (const check of checks) Object.assign(copy, check({ ...objectValue(value), ...copy }));
    return copy as Joined<Steps>;
  };
}

type MembersValidator<M extends Members> = Validator<RecordOf<M>> & { readonly members: M };

/** These members of a value whose keys are tested elsewhere; a missing one reaches its validator as no value. */
export function membersOf<M extends Members>(members: M): MembersValidator<M> {
  const validate = filledRecord(members);
  const read = (value: unknown) => {
    const source = objectValue(value);
    const keys = Object.keys(members).filter((key) => typeof members[key] === 'function' || Object.hasOwn(source, key));
    return validate(Object.fromEntries(keys.map((key) => [key, source[key]])));
  };
  return Object.assign(read, { members });
}

/** Members that fail as one: at the record itself, with one reason. */
export function together<M extends Members>(reason: string, members: M): MembersValidator<M> {
  const codec = defineCodec(membersOf(members));
  const read = (value: unknown) => {
    const checked = codec.safeParse(value);
    return checked.success ? checked.data : refuse(reason);
  };
  return Object.assign(read, { members });
}
