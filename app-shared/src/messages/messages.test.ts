/*
 * Flattens both catalogs into pairs of dotted key and text and compares them pair by pair, so that
 * a key, its position or a placeholder cannot differ between the languages. After that it runs the
 * functions that read the catalogs on the real texts: lookup, filling in, the text for a single
 * thing and the choice of the host's locale.
 */
import { describe, expect, it } from 'vitest';
import enMessages from './en.json' with { type: 'json' };
import zhHansMessages from './zh-Hans.json' with { type: 'json' };
import { counted, hostLocale, interpolateMessage, lookupMessage, message } from './messages.ts';

/**
 * Goes down into nested objects and carries the path along: `{ common: { cancel: 'Cancel' } }`
 * gives `['common.cancel', 'Cancel']`. A null counts as a value, so that the test can report it.
 */
function textsByKey(tree: object, prefix = ''): [key: string, text: unknown][] {
  return Object.entries(tree).flatMap(([name, value]: [string, unknown]) =>
    typeof value === 'object' && value !== null
      ? textsByKey(value, `${prefix}${name}.`)
      : [[prefix + name, value] as [string, unknown]],
  );
}

/**
 * Sorted, because a translation may name them in another order. Repeated ones stay, so both texts
 * must use a placeholder equally often.
 */
const placeholders = (text: unknown) =>
  String(text)
    .match(/\{\w+\}/g)
    ?.toSorted() ?? [];

describe('the two catalogs', () => {
  const english = textsByKey(enMessages);
  const chinese = textsByKey(zhHansMessages);

  it('hold the same keys in the same order, each naming a text with the same placeholders', () => {
    // Has to come first: the loop below pairs the texts by index alone.
    expect(chinese.map(([key]) => key)).toEqual(english.map(([key]) => key));
    for (const [index, [key, text]] of english.entries()) {
      const translated = chinese[index]![1];
      expect([typeof text, typeof translated], key).toEqual(['string', 'string']);
      expect(placeholders(translated), key).toEqual(placeholders(text));
    }
  });

  it('name the permission modes by what they do', () => {
    expect(lookupMessage('zh-Hans', 'localCliWorkspace.permissionAsk')).toBe('询问批准');
    expect(lookupMessage('zh-Hans', 'localCliWorkspace.permissionAutoSafeDescription')).toContain('无需询问');
  });
});

describe('lookupMessage', () => {
  it.each([
    ['en', 'common.cancel', 'Cancel'],
    ['zh-Hans', 'common.cancel', '取消'],
    ['zh-CN', 'common.cancel', 'Cancel'],
    ['en', 'groupMemberSelect.selectedPrefix', ''],
    ['en', 'Notification:Generic:Title', 'Notification'],
    ['en', 'common', 'common'],
    ['en', 'common.cancel.more', 'common.cancel.more'],
    ['en', 'common.constructor', 'common.constructor'],
    ['en', '', ''],
  ])('%s %s', (locale, key, text) => expect(lookupMessage(locale, key)).toBe(text));
});

it('fills placeholders once and leaves those without a value', () => {
  // The `{a}` that comes in for `c` is not filled again, and 0 and null count as values.
  expect(interpolateMessage('{a} {b} {c} {d}', { a: 0, b: null, c: '{a}' })).toBe('0 null {a} {d}');
  expect(interpolateMessage('{a}')).toBe('{a}');
  expect(message('en', 'common.confirm', {})).toBe('Confirm');
});

it('has a text of its own for a single thing', () => {
  // `count` must stand first, since `counted` looks at the first value only: with 2 devices,
  // `online: 1` does not select the text for one.
  const summary = (count: number) => message('en', ...counted('devices.summary', { count, online: 1 }));
  expect([1, 2].map(summary)).toEqual(['1 device · 1 online', '2 devices · 1 online']);
});

it('takes Chinese for every locale of the system that begins with zh', () => {
  expect(['zh-CN', 'ZH-Hant', 'en-US', 'fr-FR', ''].map(hostLocale)).toEqual(['zh-Hans', 'zh-Hans', 'en', 'en', 'en']);
});
