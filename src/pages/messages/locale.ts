import { readonly, ref, watchEffect } from 'vue';
import {
  counted,
  isLocaleCode,
  message,
  type LocaleCode,
  type MessageKey,
  type MessageParameters,
} from '#app-shared/messages/messages.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';

export { counted };
export type { LocaleCode, MessageKey, MessageParameters };
export type Translate = (key: MessageKey | (string & {}), parameters?: MessageParameters) => string;

const storageKey = 'varlune_locale';

/** A first start speaks Chinese. Runs before the application is loaded. */
export function seedDefaultLocale(): void {
  if (readStored(storageKey) === null) setLocale('zh-Hans');
}

export function resolveInitialLocale(): LocaleCode {
  const stored = readStored(storageKey);
  if (isLocaleCode(stored)) return stored;
  const path = globalThis.location?.pathname;
  return path === '/remote' || path === '/remote/' ? 'zh-Hans' : 'en';
}

const currentLocale = ref<LocaleCode>(resolveInitialLocale());
const locale = readonly(currentLocale);

watchEffect(
  () => {
    if (typeof document !== 'undefined') document.documentElement.lang = currentLocale.value;
  },
  { flush: 'sync' },
);

function setLocale(code: LocaleCode): void {
  writeStored(storageKey, code);
  currentLocale.value = code;
}

const translateInCurrentLocale: Translate = (key, parameters) => message(currentLocale.value, key, parameters);

export const useLocale = () => ({ locale, setLocale });

/** For views: what `t` gives changes on the screen with the locale. */
export const useTranslation = () => ({ t: translateInCurrentLocale, locale });

/** For code outside views: a text in the locale of this moment. Another window's choice is followed at once. */
export const translate: Translate = (key, parameters) => {
  // Read in any case: a computed text that comes from here changes with it.
  const own = currentLocale.value;
  const stored = readStored(storageKey);
  return message(isLocaleCode(stored) ? stored : own, key, parameters);
};
