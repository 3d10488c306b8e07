/**
 * The codec kit: every record that crosses between host, bridge and pages is checked with these pieces.
 *
 * A validator takes a value and returns its normalised copy, or fails. Failures collect their path while they travel
 * outwards, so that a value in order costs nothing for paths that nobody reads.
 */

export type Validator<T> = (value: unknown) => T;
export type Infer<Source> = Source extends Validator<infer T> ? T : never;

export type Checked<T> = { success: true; data: T } | { success: false; error: RuntimeCodecError };

/** The check of one whole value. It is a validator as well: inside another record its failures carry the outer path. */
export interface Codec<T> extends Validator<T> {
  parse(value: unknown): T;
  safeParse(value: unknown): Checked<T>;
  /** As `safeParse`, for a fresh value that nobody else holds: it is not copied, but becomes the copy itself. */
  adopt(value: unknown): Checked<T>;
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

const isRefusal = (failure: unknown): boolean => failure instanceof Refusal || failure instanceof RuntimeCodecError;

/**
 * How a value is gone through. "copying" and "adopting" take the members as they come and only find out whether all is
 * well. If not, "ordered" finds the failure to report. "mending" cuts or leaves out what is refused.
 */
let pass: 'copying' | 'adopting' | 'ordered' | 'mending' = 'copying';
const isFirstPass = (): boolean => pass === 'copying' || pass === 'adopting';

function inPass<T>(next: typeof pass, check: () => T): T {
  const before = pass;
  pass = next;
  try {
    return check();
  } finally {
    pass = before;
  }
}

export function defineCodec<T>(validate: Validator<T>): Codec<T> {
  const parse = (value: unknown): T => {
    try {
      return validate(value);
    } catch (failure) {
      if (!isRefusal(failure)) throw failure;
      if (isFirstPass()) return inPass('ordered', () => parse(value));
      throw failure instanceof Refusal ? new RuntimeCodecError(`$${failure.path}`, failure.reason) : failure;
    }
  };
  const safeParse = (value: unknown): Checked<T> => {
    try {
      return { success: true, data: parse(value) };
    } catch (error) {
      if (error instanceof RuntimeCodecError) return { success: false, error };
      throw error;
    }
  };
  const adopt = (value: unknown) => inPass('adopting', () => safeParse(value));
  return Object.assign((value: unknown) => validate(value), { parse, safeParse, adopt, validate });
}

/**
 * For what has to reach its reader although a part of it breaks a limit: texts are cut, members that may be missing and
 * entries of lists are left out. Answers nothing when even that does not help.
 */
export function mended<T>(codec: Codec<T>, value: unknown): T | undefined {
  const checked = codec.safeParse(value);
  if (checked.success) return checked.data;
  const remains = inPass('mending', () => codec.safeParse(value));
  return remains.success ? remains.data : undefined;
}

// ---- Limits ----

export const IDENTIFIER_MAXIMUM = 512;
const LABEL_MAXIMUM = 2048;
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
    return value.length > maximum ? cut(value, maximum) : value;
  };

/** A text that names something, so that a part of it would be wrong. */
export const identifierValue =
  (maximum = IDENTIFIER_MAXIMUM): Validator<string> =>
  (value) => {
    if (typeof value !== 'string') refuse('expected string');
    if (value.length > maximum) refuse(`maximum length is ${maximum}`);
    if (value === '') refuse('must not be empty');
    return wellFormed(value);
  };

/** Half a character has no form in a path, in an address or in what an agent reads. */
export function wellFormed(text: string): string {
  if (text.isWellFormed()) return text;
  return pass === 'mending' ? text.toWellFormed() : refuse('expected well-formed text');
}

/** As an identifier, but only ever read. */
export const nameValue = (maximum = IDENTIFIER_MAXIMUM): Validator<string> => {
  const text = textValue(maximum);
  return (value) => text(value) || refuse('must not be empty');
};

function cut(text: string, maximum: number): string {
  if (pass !== 'mending') refuse(`maximum length is ${maximum}`);
  const halfCharacter = /[\ud800-\udbff]$/;
  return text.slice(0, maximum).replace(halfCharacter, '');
}

export const labelValue = (maximum = LABEL_MAXIMUM): Validator<string> =>
  nameWithout(/[\u0000-\u001f\u007f]/, maximum, 'control characters are not allowed');

export const detailTextValue = (maximum = DETAIL_TEXT_MAXIMUM): Validator<string> =>
  nameWithout(
    /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/,
    maximum,
    'unsupported control characters are not allowed',
  );

function nameWithout(unwanted: RegExp, maximum: number, reason: string): Validator<string> {
  const name = nameValue(maximum);
  const everywhere = new RegExp(unwanted, 'g');
  return (value) => {
    const checked = name(value);
    if (!unwanted.test(checked)) return checked;
    return pass === 'mending' ? checked.replace(everywhere, ' ') : refuse(reason);
  };
}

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
    return elementsOf(value, element, maximum, `maximum length is ${maximum}`);
  };

export const boundedListOf =
  <T>(element: Validator<T>, count: number): Validator<T[]> =>
  (value) => {
    const reason = `expected at most ${count} entries`;
    return Array.isArray(value) ? elementsOf(value, element, count, reason) : refuse(reason);
  };

export const nonEmptyIdentifierList = (): Validator<string[]> => {
  const identifiers = listOf(identifierValue());
  return (value) => {
    const checked = identifiers(value);
    if (checked.length === 0) refuse('expected at least one item');
    return checked;
  };
};

function elementsOf<T>(list: unknown[], element: Validator<T>, maximum: number, reason: string): T[] {
  if (pass === 'mending') return mendedElements(list.slice(-maximum), element);
  if (list.length > maximum) refuse(reason);
  const copy = pass === 'adopting' ? list : [...list];
  let index = 0;
  try {
    for (; index < copy.length; index++) {
      const checked = element(copy[index]);
      if (checked !== copy[index]) copy[index] = checked;
    }
  } catch (failure) {
    throw outwards(failure, `[${index}]`);
  }
  return copy as T[];
}

function mendedElements<T>(list: unknown[], element: Validator<T>): T[] {
  const copy: T[] = [];
  for (const item of list) attempt(() => copy.push(element(item)));
  return copy;
}

/** Does nothing when the check refuses its value. */
function attempt(check: () => unknown): void {
  try {
    check();
  } catch (failure) {
    if (!isRefusal(failure)) throw failure;
  }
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
 * A strict record: exactly these members, checked in this order, those named in `first` ahead of the others. An unknown
 * member is reported before a missing one, and both before the value of any member.
 */
export function record<M extends Members>(
  members: M,
  first: readonly (keyof M & string)[] = [],
): RecordValidator<RecordOf<M>> {
  const fields = Object.entries(members).map(([key, member]) =>
    typeof member === 'function'
      ? { key, required: true, validate: member }
      : { key, required: false, validate: member.optional },
  );
  const fieldOf = new Map(fields.map((field) => [field.key, field]));
  const inTurn = [...first.map((key) => fieldOf.get(key)!), ...fields.filter(({ key }) => !first.includes(key))];
  const requiredCount = fields.filter(({ required }) => required).length;
  /** The fields as the members of the latest value came: those of the next one mostly come alike. */
  const latest: typeof fields = [];

  const asTheyCome = (source: Record<string, unknown>): Record<string, unknown> => {
    const copy = pass === 'adopting' ? source : { ...source };
    let place = 0;
    let present = 0;
    let hasEmpty = false;
    for (const key in copy) {
      let field = latest[place];
      if (field?.key !== key) latest[place] = field = fieldOf.get(key) ?? refuse('unknown field');
      place++;
      const member = copy[key];
      if (field.required) present++;
      else if (member === undefined) {
        hasEmpty = true;
        continue;
      }
      const checked = field.validate(member);
      if (checked !== member) copy[key] = checked;
    }
    if (present < requiredCount) refuse('required field');
    return hasEmpty ? withoutEmpty(copy) : copy;
  };

  /** A member that must be there may stay without a value. */
  const withoutEmpty = (copy: Record<string, unknown>): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries(copy).filter(([key, member]) => member !== undefined || fieldOf.get(key)?.required),
    );

  const keys = (value: unknown): void => {
    const source = objectValue(value);
    if (pass !== 'mending') {
      for (const key of Object.keys(source)) if (!fieldOf.has(key)) refuse('unknown field', `.${key}`);
    }
    for (const { key, required } of fields) {
      if (required && !Object.hasOwn(source, key)) refuse('required field', `.${key}`);
    }
  };

  const inOrder = (source: Record<string, unknown>): Record<string, unknown> => {
    keys(source);
    const copy: Record<string, unknown> = {};
    for (const { key, required, validate } of inTurn) {
      if (!required && source[key] === undefined) continue;
      const take = () => void (copy[key] = within(`.${key}`, () => validate(source[key])));
      if (pass === 'mending' && !required) attempt(take);
      else take();
    }
    return copy;
  };

  const validate = (value: unknown) => {
    const source = objectValue(value);
    return (isFirstPass() ? asTheyCome(source) : inOrder(source)) as RecordOf<M>;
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
    if (pass !== 'ordered') {
      const copy = validate(source);
      rule?.(source);
      return copy;
    }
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
  const formOf = new Map<unknown, Validator<unknown>>(Object.entries(forms));
  return (value) => {
    const validate = formOf.get(objectValue(value)[key]) ?? others;
    return validate(value) as Infer<F[keyof F]> | Infer<Otherwise>;
  };
}
