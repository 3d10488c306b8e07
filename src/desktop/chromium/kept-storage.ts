import { readFileSync } from 'node:fs';
import { rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { systemClock } from '#app-shared/base/clock.ts';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { Session } from './pipe.ts';

/** Stands in the storage for as long as the browser has not lost it. */
const MARK = 'varlune_storage';
/** The browser tells of no change any more when it has once failed to write some. */
const PERIOD_MS = 30_000;
const BLOCK_BYTES = 4096;

type Entries = readonly (readonly string[])[];

/**
 * A browser that finds no free byte on the disk throws away whatever the pages have stored, the sign-in and the language
 * among it, and begins anew. So a copy stands beside it, from which the page of the next start takes what is missing.
 */
export async function keepStorage(session: Session, origin: string, folder: string): Promise<void> {
  const path = join(folder, 'page-storage.json');
  const kept = readCopy(path);
  let copied = '';
  let cancel = (): void => {};
  const copying = new CoalescingRunner(async () => {
    cancel();
    const storageId = { securityOrigin: origin, isLocalStorage: true };
    const { entries } = await session.send('DOMStorage.getDOMStorageItems', { storageId });
    cancel = systemClock.after(PERIOD_MS, copy);
    const text = JSON.stringify(entries);
    if (text === copied || !entries.some(([key]) => key === MARK)) return;
    await writeCopy(path, text);
    copied = text;
  });
  // It fails when the page has gone or the disk is full.
  const copy = (): void => void copying.request().catch(() => {});

  for (const change of ['Added', 'Updated', 'Removed'] as const) {
    session.on(`DOMStorage.domStorageItem${change}`, ({ storageId }) => {
      if (storageId.isLocalStorage) copy();
    });
  }
  const source = `(${fillStorage})(${JSON.stringify([origin, MARK, kept]).slice(1, -1)})`;
  await Promise.all([
    session.send('DOMStorage.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
  ]);
}

/** Runs in the page, before anything there looks into the storage. */
function fillStorage(origin: string, mark: string, kept: Entries): void {
  if (window !== top || !location.href.startsWith(`${origin}/`) || localStorage.getItem(mark) !== null) return;
  for (const [key, value] of kept) if (localStorage.getItem(key!) === null) localStorage.setItem(key!, value!);
  localStorage.setItem(mark, '1');
}

function readCopy(path: string): Entries {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as Entries;
  } catch {
    return [];
  }
}

/** The blanks at its end leave room: on a full disk a new sign-in, or none, still takes the place of the old one. */
async function writeCopy(path: string, text: string): Promise<void> {
  const padded = (size: number): string => text + ' '.repeat(Math.max(0, size - Buffer.byteLength(text)));
  const temporary = `${path}.tmp`;
  try {
    const blocks = Math.ceil(Buffer.byteLength(text) / BLOCK_BYTES);
    await writeFile(temporary, padded((blocks + 1) * BLOCK_BYTES), { mode: 0o600, flush: true });
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    const { size } = await stat(path);
    if (Buffer.byteLength(text) > size) throw error;
    await writeFile(path, padded(size), { flag: 'r+' });
  }
}
