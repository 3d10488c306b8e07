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
  oneOf,
  optional,
  record,
  RuntimeCodecError,
  textValue,
  utcTimestampValue,
  type Validator,
} from './codec.ts';

const failure = (validate: Validator<unknown>, value: unknown): string => {
  const answer = defineCodec(validate).safeParse(value);
  return answer.success ? 'passes' : answer.error.message;
};

describe('single values', () => {
  const pageSize = integerValue(1, 200);
  test.each<[string, Validator<unknown>, unknown, string]>([
    ['integer below', integerValue(), -1, '$: expected finite number >= 0'],
    ['integer as text', integerValue(), '1', '$: expected finite number >= 0'],
    ['fraction', integerValue(), 1.5, '$: expected integer <= 9007199254740991'],
    ['unsafe integer', integerValue(), 2 ** 53, '$: expected integer <= 9007199254740991'],
    ['page size 0', pageSize, 0, '$: expected finite number >= 1'],
    ['page size 201', pageSize, 201, '$: expected integer <= 200'],
    ['empty identifier', identifierValue(), '', '$: must not be empty'],
    ['long identifier', identifierValue(), 'x'.repeat(513), '$: maximum length is 512'],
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
  const session = record({
    id: identifierValue(),
    title: optional(textValue()),
    tags: optional(listOf(identifierValue())),
  });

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

  test('the copy is new and leaves out members without a value', () => {
    const value = { id: 'a', title: undefined, tags: ['b'] };
    const copy = defineCodec(session).parse(value);
    expect(copy).toStrictEqual({ id: 'a', tags: ['b'] });
    expect(copy.tags).not.toBe(value.tags);
  });

  test('list limits', () => {
    expect(failure(listOf(identifierValue()), Array(10001).fill('a'))).toBe('$: maximum length is 10000');
    expect(failure(boundedListOf(identifierValue(), 1), ['a', 'b'])).toBe('$: expected at most 1 entries');
  });

  test('a codec used through its own parse reports from its own root; other failures pass through', () => {
    const inner = defineCodec(session);
    expect(failure(record({ inner: inner.parse }), { inner: {} })).toBe('$.id: required field');
    expect(failure(record({ inner: inner.validate }), { inner: {} })).toBe('$.inner.id: required field');
    const broken = defineCodec(() => {
      throw new TypeError('broken');
    });
    expect(() => broken.safeParse(1)).toThrow(TypeError);
    expect(() => inner.parse(1)).toThrow(RuntimeCodecError);
  });
});
