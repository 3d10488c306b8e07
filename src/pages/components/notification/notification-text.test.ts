// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { useLocale } from '#pages/messages/locale.ts';
import { localizedNotificationText, withBrokenWords } from './notification-text.ts';

it('takes the words of the notice, and those of the catalog where it has none', () => {
  const { setLocale } = useLocale();
  const item = { id: '1', type: 'billing', creationTime: '', titleText: '标题', titleTextEn: 'Title' };
  const titleKey = 'BillingNotification:packGrant:Title';
  const titles = (locale: 'en' | 'zh-Hans') => {
    setLocale(locale);
    // The first notice has both texts, the second lacks the English one and falls back to
    // titleText. The third only repeats its key as text, which sends it to the catalog.
    return [item, { ...item, titleTextEn: null }, { ...item, titleText: titleKey, titleTextEn: '', titleKey }].map(
      (notice) => localizedNotificationText(notice, 'title'),
    );
  };
  expect(titles('zh-Hans')).toEqual(['标题', '标题', expect.stringContaining('积分')]);
  expect(titles('en')).toEqual(['Title', '标题', 'Account credit granted']);

  // The sku is replaced by the translated name of the pack, and null becomes an empty string. The
  // locale is still English from the last call of titles.
  const values = { sku: 'pack-medium', orderNo: 'A1', grantedCredits: 500, paidAmount: null };
  const message = { ...item, messageKey: 'BillingNotification:packGrant:Message', arguments: values };
  expect(localizedNotificationText(message, 'message')).toMatch(/Medium pack.*A1.*500/);
});

it('breaks long words for notices of the desktop', () => {
  // Fifteen characters stay whole, sixteen become 8 + 8, and seventeen leave a last line of one.
  expect(withBrokenWords(`short ${'a'.repeat(15)} ${'b'.repeat(16)} ${'c'.repeat(17)}`)).toBe(
    `short ${'a'.repeat(15)} bbbbbbbb\nbbbbbbbb cccccccc\ncccccccc\nc`,
  );
});
