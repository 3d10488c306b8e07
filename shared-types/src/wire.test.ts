import { expect, onTestFinished, test, vi } from 'vitest';
import {
  decodeAnswer,
  decodeMessage,
  decodeValue,
  encodeAnswer,
  encodeFailure,
  encodeMessage,
  encodeValue,
} from './wire.ts';

const ownPrototypeKey: unknown = JSON.parse('{"__proto__":{"a":1}}');

test.each<[string, unknown]>([
  ['no value', undefined],
  ['missing, without a value and null', { ok: true, data: undefined, error: null }],
  ['numbers', [NaN, Infinity, -Infinity, -0, 0, 1.5, 2 ** 53]],
  ['byte arrays', { bytes: new Uint8Array(50_000).map((_, index) => index), none: new Uint8Array() }],
  ['lists that look like marks', { a: undefined, b: ['none'], c: ['bytes', 'AAAA'], d: [[], [undefined]] }],
  [
    'byte arrays beside a text that looks like one',
    ['["bytes"]', new Uint8Array([1]), '[["bytes"]]', new Uint8Array(2)],
  ],
  ['half a character, and the marks of lines', ['\ud83d', '\u2028\u0000', '!', undefined]],
  ['own prototype key', ownPrototypeKey],
  ['own prototype key beside no value', { own: ownPrototypeKey, none: undefined }],
])('%s survives', (_name, value) => {
  expect(decodeValue(encodeValue(value))).toStrictEqual(value);
});

test('pages and host write byte arrays alike', () => {
  const bytes = new Uint8Array(50_000).map((_, index) => index * 7);
  const ofHost = encodeValue(bytes.subarray(1));
  vi.stubGlobal('Buffer', undefined);
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(encodeValue(bytes.subarray(1))).toBe(ofHost);
});

test('a buffer crosses as its bytes', () => {
  const bytes = new Uint8Array([1, 2, 255]);
  expect(decodeValue(encodeValue([bytes.buffer]))).toStrictEqual([bytes]);
});

test('members keep their order', () => {
  expect(Object.keys(decodeValue(encodeValue({ b: undefined, a: 1, c: null })) as object)).toEqual(['b', 'a', 'c']);
});

test.each<[string, unknown]>([
  ['function', () => 1],
  ['function behind no value', [undefined, { a: () => 1 }]],
  ['date', { at: new Date() }],
  ['map', new Map()],
  ['big number', 1n],
])('%s cannot cross', (_name, value) => expect(() => encodeValue(value)).toThrow(TypeError));

test('messages keep no argument apart from an argument without a value', () => {
  expect(decodeMessage(encodeMessage({ channel: 'a.b', values: [] })).values).toStrictEqual([]);
  expect(decodeMessage(encodeMessage({ channel: 'a.b', values: [undefined] })).values).toStrictEqual([undefined]);
  expect(() => decodeMessage('{}')).toThrow(TypeError);
});

test('answers', () => {
  expect(decodeAnswer(encodeAnswer(undefined))).toBeUndefined();
  expect(() => decodeAnswer(encodeFailure(new Error('no handler')))).toThrow('no handler');
});
