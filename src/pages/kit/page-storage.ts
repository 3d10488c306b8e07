/** For good, or only until the page is closed; loading it anew does not close it. */
type Lifetime = 'lasting' | 'page';
const storageFor = (lifetime: Lifetime): Storage | undefined =>
  lifetime === 'page' ? globalThis.sessionStorage : globalThis.localStorage;

/** The storage of this origin. Where it is missing or full, what was written lasts no longer than the page. */
export function readStored(key: string, lifetime: Lifetime = 'lasting'): string | null {
  try {
    return storageFor(lifetime)?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** `null` removes the entry. */
export function writeStored(key: string, value: string | null, lifetime: Lifetime = 'lasting'): void {
  try {
    if (value === null) storageFor(lifetime)?.removeItem(key);
    else storageFor(lifetime)?.setItem(key, value);
  } catch (error) {
    console.warn(`"${key}" could not be stored`, error);
  }
}

/** `undefined` for a text that is no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  // An exception is dear: the browser looks up its place in the whole script.
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
