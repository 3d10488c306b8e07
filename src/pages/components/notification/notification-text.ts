import { isChineseLocale } from '#app-shared/base/text.ts';
import { translate, useLocale } from '#pages/messages/locale.ts';
import type { NotificationItem } from '#pages/stores/billing/account-services.ts';
import { packNames } from '#pages/stores/billing/plan-family.ts';

/** Announcements bring their own words; everything else names a text of the catalog. */
export function localizedNotificationText(item: NotificationItem, part: 'title' | 'message'): string {
  const own = item[`${part}Text`];
  const text = isChineseLocale(useLocale().locale.value) ? own : item[`${part}TextEn`] || own;
  const key = item[`${part}Key`];
  if ((text && text !== key) || !key) return text ?? '';
  const values = Object.entries(item.arguments ?? {}).map(([name, value]) => {
    const packName = name === 'sku' && packNames[String(value)];
    return [name, packName ? translate(packName) : String(value ?? '')];
  });
  return translate(key, Object.fromEntries(values));
}

/** Notices of the desktop do not break long words by themselves. */
export const withBrokenWords = (text: string): string =>
  text.replace(/\S{16,}/gu, (word) => word.match(/.{1,8}/gu)!.join('\n'));
