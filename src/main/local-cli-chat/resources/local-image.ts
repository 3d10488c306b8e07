import { lstat } from 'node:fs/promises';
import type { LocalImageResult } from '#shared-types/local-cli-chat/results.ts';
import { FileTooLargeError, readBounded } from '../../kit/safe-files.ts';
import { stateReason } from './resource-files.ts';
import { isImageType, mimeTypeOfPath } from './resource-names.ts';
import { openFileOnly } from './text-files.ts';

const MAXIMUM_BYTES = 20 * 1024 * 1024;

/** A picture for the page to show. A given type counts more than the file's name. */
export async function readLocalImage(path: string, givenType?: string): Promise<LocalImageResult> {
  try {
    const file = await lstat(path);
    if (!file.isFile()) return unavailable('not_image');
    if (file.size > MAXIMUM_BYTES) return unavailable('too_large');
    const mimeType = givenType?.trim().toLowerCase() ?? mimeTypeOfPath(path);
    if (!isImageType(mimeType)) return unavailable('not_image');
    await using opened = await openFileOnly(path);
    return { status: 'available', bytes: await readBounded(opened, MAXIMUM_BYTES), mimeType };
  } catch (failure) {
    if (failure instanceof FileTooLargeError) return unavailable('too_large');
    return unavailable(stateReason(failure) === 'denied' ? 'denied' : 'missing');
  }
}

const unavailable = (reason: Extract<LocalImageResult, { status: 'unavailable' }>['reason']): LocalImageResult => ({
  status: 'unavailable',
  reason,
});
