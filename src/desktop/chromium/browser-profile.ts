import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The browser's own offers lie over the page, and what it keeps of a form anybody on this computer can decipher. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

type Preferences = Record<string, unknown>;

/** Makes the folder ready before the browser starts on it. */
export function prepareProfile(folder: string): void {
  const place = join(folder, 'Default');
  mkdirSync(place, { recursive: true, mode: 0o700 });
  for (const name of ['Login Data', 'Login Data-journal', 'Login Data For Account', 'Login Data For Account-journal']) {
    removeUnlessOpen(join(place, name));
  }
  const path = join(place, 'Preferences');
  const kept = readPreferences(path);
  const wanted = Object.entries(PREFERENCES).map(([name, value]) => [
    name,
    typeof value === 'object' ? { ...Object(kept[name]), ...value } : value,
  ]);
  const merged = JSON.stringify({ ...kept, ...Object.fromEntries(wanted) });
  // A full disk may have no room for it.
  if (merged !== JSON.stringify(kept)) writeFileSync(path, merged, { mode: 0o600 });
}

/**
 * On Windows a browser of the last run holds its files for as long as it lives. This start then comes to nothing, and the next
 * one removes them.
 */
function removeUnlessOpen(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    if (process.platform !== 'win32') throw error;
  }
}

function readPreferences(path: string): Preferences {
  try {
    return Object(JSON.parse(readFileSync(path, 'utf8'))) as Preferences;
  } catch {
    return {}; // None yet, or broken: the browser would begin anew as well.
  }
}
