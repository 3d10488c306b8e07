/*
 * Pins down what the codec kit accepts, what it copies and the exact message of each refusal. Most
 * cases run through one helper that turns a validator into a codec and reduces the outcome to a
 * text, so the place and the reason are compared together. Where several things are wrong with one
 * value, the expected message also fixes which of them is reported. The later tests turn to the
 * values themselves: whether a copy is new, what an adopted value keeps, and what mending cuts or
 * drops.
 */
import { describe, expect, test } from 'vitest';
import {
  absentValue,
  boundedListOf,
  defineCodec,
  detailTextValue,
  identifierValue,
  integerValue,
  labelValue,
  listOf,
  mended,
  nameValue,
  oneOf,
  optional,
  record,
  RuntimeCodecError,
  textValue,
  utcTimestampValue,
  type Validator,
} from './codec.ts';

/**
 * Wraps the validator in a codec, so that a first pass that fails is followed by the ordered one,
 * which supplies the path after "$". A value in order gives only "passes"; what the copy holds has
 * to be tested separately.
 */
const failure = (validate: Validator<unknown>, value: unknown): string => {
  const answer = defineCodec(validate).safeParse(value);
  return answer.success ? 'passes' : answer.error.message;
};

describe('single values', () => {
  // Both ends are allowed. 0 fails in the number check and is told the minimum, 201 gets past it
  // and is told the maximum.
  const pageSize = integerValue(1, 200);
  // A fraction such as 1.5 is finite and not below 0, so it is refused only by the later integer
  // check, whose reason names the maximum.
  test.each<[string, Validator<unknown>, unknown, string]>([
    ['integer below', integerValue(), -1, '$: expected finite number >= 0'],
    ['integer as text', integerValue(), '1', '$: expected finite number >= 0'],
    ['fraction', integerValue(), 1.5, '$: expected integer <= 9007199254740991'],
    ['unsafe integer', integerValue(), 2 ** 53, '$: expected integer <= 9007199254740991'],
    ['page size 0', pageSize, 0, '$: expected finite number >= 1'],
    ['page size 201', pageSize, 201, '$: expected integer <= 200'],
    ['empty identifier', identifierValue(), '', '$: must not be empty'],
    ['long identifier', identifierValue(), 'x'.repeat(513), '$: maximum length is 512'],
    ['half a character in an identifier', identifierValue(), 'a\ud83d', '$: expected well-formed text'],
    ['half a character in a text that streams', textValue(), 'a\ud83d', 'passes'],
    ['label with tab', labelValue(), 'a\tb', '$: control characters are not allowed'],
    ['detail text with line ends', detailTextValue(), 'a\t\r\n', 'passes'],
    ['detail text with bell', detailTextValue(), 'a\u0007', '$: unsupported control characters are not allowed'],
    ['detail text with delete', detailTextValue(), 'a\u007f', '$: unsupported control characters are not allowed'],
    ['UTC time', utcTimestampValue(), '2026-01-02T03:04:05.678Z', 'passes'],
    ['offset time', utcTimestampValue(), '2026-01-02T03:04:05+00:00', '$: expected UTC timestamp'],
    ['long time', utcTimestampValue(), 'Z'.repeat(65), '$: maximum length is 64'],
    ['choice', oneOf('claude_code', 'codex'), 'Codex', '$: expected one of claude_code, codex'],
    ['emoji count as two', textValue(2), '🙂🙂', '$: maximum length is 2'],
    ['a value where none belongs', absentValue(), null, '$: expected no value'],
  ])('%s', (_name, validate, value, message) => expect(failure(validate, value)).toBe(message));
});

describe('records and lists', () => {
  // The order of the members here decides which failure is reported: id comes before title and
  // tags, however the value orders them.
  const session = record({
    id: identifierValue(),
    title: optional(textValue()),
    tags: optional(listOf(identifierValue())),
  });

  // JSON.parse makes "__proto__" an own member, whereas a literal would set the prototype. The
  // inherited id is not copied and fails Object.hasOwn, so it counts as missing.
  test.each<[string, unknown, string]>([
    ['no object', [], '$: expected object'],
    ['unknown before missing', { x: 1 }, '$.x: unknown field'],
    ['missing', { title: 1 }, '$.id: required field'],
    ['members in order', { title: 1, id: '' }, '$.id: must not be empty'],
    ['null is a value', { id: 'a', title: null }, '$.title: expected string'],
    ['place in a list', { id: 'a', tags: ['a', 'b', ''] }, '$.tags[2]: must not be empty'],
    ['own prototype key', JSON.parse('{"id":"a","__proto__":{}}'), '$.__proto__: unknown field'],
    ['inherited member', Object.create({ id: 'a' }), '$.id: required field'],
  ])('%s', (_name, value, message) => expect(failure(session, value)).toBe(message));

  // An optional member holding undefined is dropped, not kept as an empty key; toStrictEqual tells
  // these two apart, toEqual would not.
  test('the copy is new and leaves out members without a value', () => {
    const value = { id: 'a', title: undefined, tags: ['b'] };
    const copy = defineCodec(session).parse(value);
    expect(copy).toStrictEqual({ id: 'a', tags: ['b'] });
    expect(copy.tags).not.toBe(value.tags);
  });

  // Adopting writes into the given list and records instead of copying them. A record with an
  // empty optional member is still rebuilt without it and put back into the list. In the last case
  // tags comes first in the value, yet the ordered pass reports id.
  test('an adopted value is its own copy, and is refused like any other', () => {
    const codec = defineCodec(listOf(session));
    const value: unknown = [{ id: 'a', tags: ['b'] }];
    const adopted = codec.adopt(value);
    expect(adopted.success && adopted.data).toBe(value);
    expect(codec.adopt([{ id: 'a', title: undefined }])).toStrictEqual({ success: true, data: [{ id: 'a' }] });
    expect(codec.adopt([{ tags: [''], id: '' }])).toMatchObject({ error: { message: '$[0].id: must not be empty' } });
  });

  // Both kinds of list share one length check and differ only in the reason they give; the limit
  // itself still passes.
  test('list limits', () => {
    expect(failure(listOf(identifierValue()), Array(10001).fill('a'))).toBe('$: maximum length is 10000');
    expect(failure(boundedListOf(identifierValue(), 1), ['a', 'b'])).toBe('$: expected at most 1 entries');
  });

  // The inner parse throws a finished RuntimeCodecError, to which outer records add no segment, so
  // ".inner" is missing. The validate of the same codec throws a refusal that still collects its
  // path.
  test('a codec used through its own parse reports from its own root; other failures pass through', () => {
    const inner = defineCodec(session);
    expect(failure(record({ inner: inner.parse }), { inner: {} })).toBe('$.id: required field');
    expect(failure(record({ inner: inner.validate }), { inner: {} })).toBe('$.inner.id: required field');
    // An error that is no refusal leaves safeParse as it is, without a second pass and without
    // becoming a failed answer.
    const broken = defineCodec(() => {
      throw new TypeError('broken');
    });
    expect(() => broken.safeParse(1)).toThrow(TypeError);
    expect(() => inner.parse(1)).toThrow(RuntimeCodecError);
  });
});

test('what has to arrive is cut and thinned out until it fits', () => {
  const entry = record({ id: identifierValue(3), name: nameValue(3), note: optional(identifierValue(3)) });
  const message = defineCodec(
    record({ text: textValue(4), title: labelValue(4), entries: boundedListOf(entry, 2), code: integerValue() }),
  );
  const entries = [
    { id: 'old', name: 'a' },
    { id: 'too long', name: 'a' },
    { id: 'b', name: 'too long', note: 'too long', unknown: 1 },
  ];
  // The text has five code units; cutting at four leaves half of the emoji, which goes too. The
  // title is cut to "a\nbc" before its line end becomes a space. Of three entries the last two are
  // kept, then "too long" is refused as an identifier and its entry goes. The last entry keeps a
  // shortened name and loses its optional note and its unknown member.
  expect(mended(message, { text: 'abc🙂', title: 'a\nbcde', entries, code: 1 })).toStrictEqual({
    text: 'abc',
    title: 'a bc',
    entries: [{ id: 'b', name: 'too' }],
    code: 1,
  });
  expect(mended(defineCodec(identifierValue()), 'a\ud83d')).toBe('a\ufffd');
  // Numbers cannot be mended, and code is required, so -1 leaves nothing to answer with.
  expect(mended(message, { text: '', title: 'a', entries: [], code: -1 })).toBeUndefined();
  expect(failure(message, { text: 'abcde', title: 'a', entries: [], code: 1 })).toBe('$.text: maximum length is 4');
});
