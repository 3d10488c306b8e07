import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { keptTextChannels } from '#shared-types/desktop-channels.ts';
import type { DesktopHandlers } from './desktop-channels.ts';
import { writeFileAtomically } from './kit/atomic-write.ts';
import { isMissingFile } from './kit/errors.ts';
import { sha256Hex } from './kit/hash.ts';

/**
 * What users have typed and neither sent nor saved: a file for each account, which nobody else on the computer reads.
 * On a busy computer that file can take many seconds, so each text first stands in a copy beside it, before the host
 * does anything else. The copy outlives a program that is killed, and the file a computer that loses its power.
 */
export function createKeptText(folder: string): DesktopHandlers<typeof keptTextChannels> {
  const accesses = new SerialQueue();
  const newest = new Map<string, string>();
  const pathOf = (accountId: string): string => join(folder, `${sha256Hex(accountId)}.json`);

  return {
    async read(accountId) {
      const path = pathOf(accountId);
      const copied = newest.get(path) ?? (await readSound(copyOf(path)).catch(() => null));
      return copied ?? readSound(path);
    },
    write({ accountId, text }) {
      const path = pathOf(accountId);
      const kept = text || NOTHING;
      newest.set(path, kept);
      writeCopy(copyOf(path), kept);
      return accesses.run(async () => {
        if (newest.get(path) !== kept) return;
        if (text !== '') return writeFileAtomically(path, text, { mode: 0o600 });
        await rm(path, { force: true });
        if (newest.get(path) === kept) removeIfPossible(copyOf(path));
      });
    },
  };
}

const NOTHING = '{}';
const copyOf = (path: string): string => `${path}.copy`;

/** Where this fails, the file itself tells of it. An old copy would be worse than none. */
function writeCopy(path: string, text: string): void {
  const temporary = `${path}.tmp`;
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(temporary, text, { mode: 0o600 });
    renameSync(temporary, path);
  } catch {
    for (const each of [temporary, path]) removeIfPossible(each);
  }
}

function removeIfPossible(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {}
}

/** Nothing for a file that is damaged. */
async function readSound(path: string): Promise<string | null> {
  try {
    const text = await readFile(path, 'utf8');
    JSON.parse(text);
    return text;
  } catch (error) {
    if (isMissingFile(error) || error instanceof SyntaxError) return null;
    throw error;
  }
}
