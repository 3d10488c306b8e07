import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { keptTextChannels } from '#shared-types/desktop-channels.ts';
import type { DesktopHandlers } from './desktop-channels.ts';
import { readCopy, removeCopy, writeWithCopy } from './kit/copied-file.ts';
import { isMissingFile } from './kit/errors.ts';
import { sha256Hex } from './kit/hash.ts';

/** What users have typed and neither sent nor saved: a file for each account, which nobody else on the computer reads. */
export function createKeptText(folder: string): DesktopHandlers<typeof keptTextChannels> {
  const accesses = new SerialQueue();
  const pathOf = (accountId: string): string => join(folder, `${sha256Hex(accountId)}.json`);

  async function read(path: string): Promise<string | null> {
    try {
      return sound(await readFile(path, 'utf8'));
    } catch (error) {
      if (isMissingFile(error)) return null;
      const copy = await readCopy(path, sound);
      if (copy === undefined && !(error instanceof SyntaxError)) throw error;
      return copy ?? null;
    }
  }

  return {
    read: (accountId) => accesses.run(() => read(pathOf(accountId))),
    write: ({ accountId, text }) =>
      accesses.run(async () => {
        const path = pathOf(accountId);
        if (text !== '') return writeWithCopy(path, text, { mode: 0o600 });
        await rm(path, { force: true });
        await removeCopy(path);
      }),
  };
}

function sound(text: string): string {
  JSON.parse(text);
  return text;
}
