/** The storage of this window: it lasts over a reload and no longer. */
export function readTabStored(key: string): string | null {
  try {
    return globalThis.sessionStorage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** `null` removes the entry. Answers whether it could be written. */
export function writeTabStored(key: string, value: string | null): boolean {
  try {
    const storage = globalThis.sessionStorage;
    if (value === null) storage?.removeItem(key);
    else storage?.setItem(key, value);
    return storage !== undefined;
  } catch {
    return false;
  }
}
