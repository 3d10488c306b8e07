import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { keptTextChannels } from '#shared-types/desktop-channels.ts';
import type { DesktopHandlers } from './desktop-channels.ts';
import { writeFileAtomically } from './kit/atomic-write.ts';
import { isMissingFile } from './kit/errors.ts';
import { sha256Hex } from './kit/hash.ts';

/** What users have typed and neither sent nor saved: a file for each account, which nobody else on the computer reads. */
export function createKeptText(folder: string): DesktopHandlers<typeof keptTextChannels> {
  const accesses = new SerialQueue();
  const pathOf = (accountId: string): string => join(folder, `${sha256Hex(accountId)}.json`);

  return {
    read: (accountId) =>
      accesses.run(() =>
        readFile(pathOf(accountId), 'utf8').catch((error: unknown) => {
          if (isMissingFile(error)) return null;
          throw error;
        }),
      ),
    write: ({ accountId, text }) =>
      accesses.run(() =>
        text === ''
          ? rm(pathOf(accountId), { force: true })
          : writeFileAtomically(pathOf(accountId), text, { mode: 0o600 }),
      ),
  };
}
