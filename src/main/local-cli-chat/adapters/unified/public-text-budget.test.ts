/*
 * Checks the byte budget at its edges, for single texts, growing texts and whole records, and then
 * the strict base64 test that decides which data counts as a picture.
 */
import { expect, test } from 'vitest';
import { decodeStrictBase64 } from './inline-media.ts';
import {
  appendWithinByteBudget,
  limitPublicText,
  publicTextByteBudget,
  truncateToByteBudget,
} from './public-text-budget.ts';

test('texts are cut between characters', () => {
  const full = 'x'.repeat(publicTextByteBudget);
  expect(truncateToByteBudget(full)).toBe(full);
  // One byte is left, but é needs two, so it is dropped whole.
  expect(truncateToByteBudget(`${full.slice(1)}é`)).toBe(full.slice(1));
  expect(['a😀', '😀', '汉字'].map((text) => truncateToByteBudget(text, 4))).toEqual(['a', '😀', '汉']);
  expect(truncateToByteBudget('a', 0)).toBe('');
});

test('a growing text takes what still fits', () => {
  // Two bytes each make this two short of the budget: "ab" fits and "c" does not.
  const nearlyFull = 'é'.repeat(publicTextByteBudget / 2 - 1);
  expect(appendWithinByteBudget('ab', 'c')).toEqual({ value: 'abc', acceptedDelta: 'c', capReached: false });
  expect(appendWithinByteBudget(nearlyFull, 'abc')).toMatchObject({ acceptedDelta: 'ab', capReached: true });
  expect(appendWithinByteBudget(`${nearlyFull}ab`, 'c')).toMatchObject({ acceptedDelta: '', capReached: true });
  // An empty increment loses nothing, so the cap is not reported even on a full text.
  expect(appendWithinByteBudget(`${nearlyFull}ab`, '')).toMatchObject({ capReached: false });
});

test('everything is cut but the pictures', () => {
  // Twice the budget, so whatever is not recognised as a picture must come back halved or shorter,
  // including data without an image type.
  const long = 'A'.repeat(2 * publicTextByteBudget);
  const cut = long.slice(0, publicTextByteBudget);
  const url = `data:image/png;base64,${long}`;
  const record = {
    image: { type: 'image', source: { type: 'base64', media_type: 'image/png', data: long }, alt: long },
    inputs: [
      { type: 'input_image', image_url: url },
      { type: 'input_image', image_url: `https://${long}` },
      { data: long },
    ],
    count: 1,
    none: null,
  };
  expect(limitPublicText(record)).toEqual({
    image: { ...record.image, alt: cut },
    inputs: [
      record.inputs[0],
      { type: 'input_image', image_url: `https://${long}`.slice(0, cut.length) },
      { data: cut },
    ],
    count: 1,
    none: null,
  });
});

test('only what is base64 to the last bit is a picture', () => {
  expect(['aGk', 'aGk=', 'a G\nk=', '-_-_'].map((text) => decodeStrictBase64(text)?.length)).toEqual([2, 2, 2, 3]);
  // In "aGl" the last letter leaves a set bit beyond the second byte; "aGk" leaves zeros.
  expect(['aGl', 'a', '', 'aGk!', 'a=Gk'].map(decodeStrictBase64)).toEqual(Array(5).fill(undefined));
});
