/**
 * The codec kit: every record that crosses between host, bridge and pages is checked with these pieces.
 *
 * A validator takes a value and returns its normalised copy, or fails. Failures collect their path while they travel
 * outwards, so that a value in order costs nothing for paths that nobody reads.
 */

export type Validator<T> = (value: unknown) => T;
export type Infer<Source> = Source extends Validator<infer T> ? T : never;

/** The check of one whole value. It is a validator as well: inside another record its failures carry the outer path. */
export interface Codec<T> extends Validator<T> {
  parse(value: unknown): T;
  safeParse(value: unknown): { success: true; data: T } | { success: false; error: RuntimeCodecError };
  readonly validate: Validator<T>;
}

export class RuntimeCodecError extends Error {
  override readonly name = 'RuntimeCodecError';
  readonly path: string;

  constructor(path: string, reason: string) {
    super(`${path}: ${reason}`);
    this.path = path;
  }
}

/** A failure on its way to the root of the value. */
class Refusal {
  readonly reason: string;
  path: string;

  constructor(reason: string, path: string) {
    this.reason = reason;
    this.path = path;
  }
}

/** Refuses the value being checked, or the member of it that `path` names (".text", "[2].name"). */
export function refuse(reason: string, path = ''): never {
  throw new Refusal(reason, path);
}

/** Runs one check as part of a larger value, whose place there is `segment` (".text", "[2]"). */
export function within<T>(segment: string, check: () => T): T {
  try {
    return check();
  } catch (failure) {
    throw outwards(failure, segment);
  }
}

function outwards(failure: unknown, segment: string): unknown {
  if (failure instanceof Refusal) failure.path = segment + failure.path;
  return failure;
}

export function defineCodec<T>(validate: Validator<T>): Codec<T> {
  const parse = (value: unknown): T => {
    try {
      return validate(value);
    } catch (failure) {
      if (failure instanceof Refusal) throw new RuntimeCodecError(`$${failure.path}`, failure.reason);
      throw failure;
    }
  };
  const safeParse: Codec<T>['safeParse'] = (value) => {
    try {
      return { success: true, data: parse(value) };
    } catch (error) {
      if (error instanceof RuntimeCodecError) return { success: false, error };
      throw error;
    }
  };
  return Object.assign((value: unknown) => validate(value), { parse, safeParse, validate });
}

// ---- Limits ----

export const IDENTIFIER_MAXIMUM = 512;
export const LABEL_MAXIMUM = 2048;
export const DETAIL_TEXT_MAXIMUM = 65536;
export const TEXT_MAXIMUM = 1048576;
export const BRIDGE_DETAIL_MAXIMUM = 64 * 1024 * 1024;
export const LINE_COUNT_MAXIMUM = 1048577;
export const LIST_MAXIMUM = 10000;
export const PAGE_SIZE_MAXIMUM = 200;

// ---- Single values ----

export const textValue =
  (maximum = TEXT_MAXIMUM): Validator<string> =>
  (value) => {
    if (typeof value !== 'string') refuse('expected string');
    if (value.length > maximum) refuse(`maximum length is ${maximum}`);
    return value;
  };

export const identifierValue = (maximum = IDENTIFIER_MAXIMUM): Validator<string> => {
  const text = textValue(maximum);
  return (value) => {
    const checked = text(value);
    if (checked === '') refuse('must not be empty');
    return checked;
  };
};

export const labelValue = (maximum = LABEL_MAXIMUM): Validator<string> =>
  identifierMatching(maximum, /^[^\u0000-\u001f\u007f]*$/, 'control characters are not allowed');

export const detailTextValue = (maximum = DETAIL_TEXT_MAXIMUM): Validator<string> =>
  identifierMatching(
    maximum,
    /^[^\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]*$/,
    'unsupported control characters are not allowed',
  );

/** An identifier whose whole text fits `pattern`. */
export const identifierMatching = (maximum: number, pattern: RegExp, reason: string): Validator<string> => {
  const identifier = identifierValue(maximum);
  return (value) => {
    const checked = identifier(value);
    if (!pattern.test(checked)) refuse(reason);
    return checked;
  };
};

export const utcTimestampValue = (): Validator<string> => {
  const identifier = identifierValue(64);
  return (value) => {
    const checked = identifier(value);
    if (!checked.endsWith('Z') || Number.isNaN(Date.parse(checked))) refuse('expected UTC timestamp');
    return checked;
  };
};

export const booleanValue = (): Validator<boolean> => (value) => {
  if (typeof value !== 'boolean') refuse('expected boolean');
  return value;
};

export const byteArrayValue = (): Validator<Uint8Array> => (value) => {
  if (!(value instanceof Uint8Array)) refuse('expected byte array');
  return value;
};

export const finiteNumberValue =
  (minimum = 0): Validator<number> =>
  (value) => {
    if (typeof value !== 'number' || !Number.isFinite(value) || value < minimum) {
      refuse(`expected finite number >= ${minimum}`);
    }
    return value;
  };

export const integerValue = (minimum = 0, maximum = Number.MAX_SAFE_INTEGER): Validator<number> => {
  const finite = finiteNumberValue(minimum);
  return (value) => {
    const checked = finite(value);
    if (!Number.isSafeInteger(checked) || checked > maximum) refuse(`expected integer <= ${maximum}`);
    return checked;
  };
};

export const oneOf =
  <const T extends string | number | boolean>(...values: T[]): Validator<T> =>
  (value) => {
    if (!values.includes(value as T)) refuse(`expected one of ${values.join(', ')}`);
    return value as T;
  };

/** One fixed value, with a reason of its own. */
export const exactly =
  <const T extends string | number | boolean>(expected: T, reason: string): Validator<T> =>
  (value) => {
    if (value !== expected) refuse(reason);
    return expected;
  };

export const absentValue = (): Validator<undefined> => (value) => {
  if (value !== undefined) refuse('expected no value');
  return undefined;
};

/** For a member that must be there, but may hold no value. */
export const valueOrNone =
  <T>(validate: Validator<T>): Validator<T | undefined> =>
  (value) =>
    value === undefined ? undefined : validate(value);

export const persistenceModeValue = () => oneOf('persistent', 'ephemeral');

// ---- Lists ----

export const listOf =
  <T>(element: Validator<T>, maximum = LIST_MAXIMUM): Validator<T[]> =>
  (value) => {
    if (!Array.isArray(value)) refuse('expected array');
    if (value.length > maximum) refuse(`maximum length is ${maximum}`);
    return elementsOf(value, element);
  };

export const boundedListOf =
  <T>(element: Validator<T>, count: number): Validator<T[]> =>
  (value) => {
    if (!Array.isArray(value) || value.length > count) refuse(`expected at most ${count} entries`);
    return elementsOf(value, element);
  };

export const nonEmptyIdentifierList = (): Validator<string[]> => {
  const identifiers = listOf(identifierValue());
  return (value) => {
    const checked = identifiers(value);
    if (checked.length === 0) refuse('expected at least one item');
    return checked;
  };
};

function elementsOf<T>(list: readonly unknown[], element: Validator<T>): T[] {
  const copy: T[] = [];
  try {
    for (const item of list) copy.push(element(item));
  } catch (failure) {
    throw outwards(failure, `[${copy.length}]`);
  }
  return copy;
}

// ---- Records ----

/** Marks a member that may be missing. */
export interface Optional<T> {
  readonly optional: Validator<T>;
}
export const optional = <T>(validator: Validator<T>): Optional<T> => ({ optional: validator });

export type Members = Record<string, Validator<unknown> | Optional<unknown>>;
type OptionalKeys<M> = { [Key in keyof M]: M[Key] extends Optional<unknown> ? Key : never }[keyof M];
type Flat<T> = { [Key in keyof T]: T[Key] };
export type RecordOf<M extends Members> = Flat<
  { [Key in Exclude<keyof M, OptionalKeys<M>>]: M[Key] extends Validator<infer T> ? T : never } & {
    [Key in OptionalKeys<M>]?: M[Key] extends Optional<infer T> ? T : never;
  }
>;

export interface RecordValidator<T> extends Validator<T> {
  /** Tests only which members the value has. */
  keys(value: unknown): void;
}

/**
 * A strict record: exactly these members, checked in this order. An unknown member is reported before a missing one,
 * and both before the value of any member.
 */
export function record<M extends Members>(members: M): RecordValidator<RecordOf<M>> {
  const fields = Object.entries(members).map(([key, member]) =>
    typeof member === 'function'
      ? { key, required: true, validate: member }
      : { key, required: false, validate: member.optional },
  );
  const known = new Set(Object.keys(members));
  const keys = (value: unknown): void => {
    const source = objectValue(value);
    for (const key of Object.keys(source)) if (!known.has(key)) refuse('unknown field', `.${key}`);
    for (const { key, required } of fields) {
      if (required && !Object.hasOwn(source, key)) refuse('required field', `.${key}`);
    }
  };
  const validate = (value: unknown): RecordOf<M> => {
    keys(value);
    const source = value as Record<string, unknown>;
    const copy: Record<string, unknown> = {};
    let place = '';
    try {
      for (const { key, required, validate: member } of fields) {
        place = key;
        if (required || source[key] !== undefined) copy[key] = member(source[key]);
      }
    } catch (failure) {
      throw outwards(failure, `.${place}`);
    }
    return copy as RecordOf<M>;
  };
  return Object.assign(validate, { keys });
}

export function objectValue(value: unknown): Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) refuse('expected object');
  return value as Record<string, unknown>;
}

/** Adds a rule over the checked copy; the rule calls `refuse` when it is broken. */
export const refined =
  <T>(validate: Validator<T>, rule: (copy: T) => void): Validator<T> =>
  (value) => {
    const copy = validate(value);
    rule(copy);
    return copy;
  };

/**
 * Checks these members ahead of the others, so that their failures are the ones reported; `rule` may then compare them.
 */
export const checkedFirst =
  <T>(
    members: Record<string, (value: unknown) => unknown>,
    validate: Validator<T> | RecordValidator<T>,
    rule?: (source: Record<string, unknown>) => void,
  ): Validator<T> =>
  (value) => {
    const source = objectValue(value);
    if ('keys' in validate) validate.keys(source);
    for (const [key, member] of Object.entries(members)) within(`.${key}`, () => member(source[key]));
    rule?.(source);
    return validate(source);
  };

type Forms = Record<string, Validator<unknown>>;

/**
 * One of several records, told apart by the text in `key`. Any other text is refused with the reason `otherwise`, or
 * left to the validator `otherwise`.
 */
export function variant<F extends Forms, Otherwise extends string | Validator<unknown> = string>(
  key: string,
  forms: F,
  otherwise: Otherwise = `expected one of ${Object.keys(forms).join(', ')}` as Otherwise,
): Validator<Infer<F[keyof F]> | Infer<Otherwise>> {
  const others: Validator<unknown> =
    typeof otherwise === 'string' ? () => refuse(otherwise, `.${key}`) : (otherwise as Validator<unknown>);
  return (value) => {
    const form = objectValue(value)[key];
    const validate = typeof form === 'string' && Object.hasOwn(forms, form) ? forms[form]! : others;
    return validate(value) as Infer<F[keyof F]> | Infer<Otherwise>;
  };
}
