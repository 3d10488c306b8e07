import enMessages from './en.json' with { type: 'json' };
import zhHansMessages from './zh-Hans.json' with { type: 'json' };

type KeyPath<Tree> = {
  [Key in keyof Tree & string]: Tree[Key] extends string ? Key : `${Key}.${KeyPath<Tree[Key]>}`;
}[keyof Tree & string];

export type LocaleCode = 'zh-Hans' | 'en';
export type MessageCatalog = typeof enMessages;
/** Every key that names a text. Tables of keys are typed with it, so that a misspelt key does not compile. */
export type MessageKey = KeyPath<MessageCatalog>;
type WithoutOne<Key> = Key extends `${infer Many}One` ? Many : never;
/** A key beside which stands another one, ending in "One", for a single thing. */
type CountedKey = MessageKey & WithoutOne<MessageKey>;
export type MessageParameters = Readonly<Record<string, string | number | boolean | null | undefined>>;

export { enMessages, zhHansMessages };

const catalogs: Readonly<Record<LocaleCode, MessageCatalog>> = { en: enMessages, 'zh-Hans': zhHansMessages };

export const isLocaleCode = (value: unknown): value is LocaleCode =>
  typeof value === 'string' && Object.hasOwn(catalogs, value);

export const messageCatalog = (locale: string): MessageCatalog => catalogs[isLocaleCode(locale) ? locale : 'en'];

/** The locale of the texts that the host words itself, from the system's or the page's locale name. */
export const hostLocale = (localeName: string): LocaleCode =>
  localeName.toLowerCase().startsWith('zh') ? 'zh-Hans' : 'en';

/** The text of a dotted key, or the key itself when it names no text. */
export function lookupMessage(locale: string, key: string): string {
  let found: unknown = messageCatalog(locale);
  for (const part of key.split('.')) {
    if (typeof found !== 'object' || found === null || !Object.hasOwn(found, part)) return key;
    found = (found as Record<string, unknown>)[part];
  }
  return typeof found === 'string' ? found : key;
}

/** Fills "{name}" with the parameter of that name; a placeholder without a parameter stays. */
export function interpolateMessage(text: string, parameters?: MessageParameters): string {
  if (!parameters) return text;
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(parameters, name) && parameters[name] !== undefined ? String(parameters[name]) : placeholder,
  );
}

/** `t(...counted('devices.summary', { count, online }))`: the text that suits the number, which is named first. */
export const counted = (key: CountedKey, parameters: MessageParameters): [MessageKey, MessageParameters] => [
  Object.values(parameters)[0] === 1 ? `${key}One` : key,
  parameters,
];

/** `message('en', 'update.checking')`: lookup and filling in one step, for the host and for workers. */
export const message = (locale: string, key: MessageKey | (string & {}), parameters?: MessageParameters): string =>
  interpolateMessage(lookupMessage(locale, key), parameters);
