import { lstat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { LocalImageResult } from '#shared-types/local-cli-chat/results.ts';
import { errorCode } from '../../kit/errors.ts';
import { FileTooLargeError, openWithoutLink, readBounded } from '../../kit/safe-files.ts';

const MAXIMUM_BYTES = 20 * 1024 * 1024;

const imageMimeTypeByExtension: Readonly<Record<string, string>> = {
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};
const supportedImageMimeTypes = new Set(Object.values(imageMimeTypeByExtension));

/** A picture for the page to show. A given type counts more than the file's name. */
export async function readLocalImage(path: string, givenType?: string): Promise<LocalImageResult> {
  try {
    const file = await lstat(path);
    if (!file.isFile()) return unavailable('not_image');
    if (file.size > MAXIMUM_BYTES) return unavailable('too_large');
    const mimeType = givenType?.trim().toLowerCase() ?? imageMimeTypeByExtension[extname(path).toLowerCase()];
    if (mimeType === undefined || !supportedImageMimeTypes.has(mimeType)) return unavailable('not_image');
    return { status: 'available', bytes: await readFileOnly(path), mimeType };
  } catch (failure) {
    if (failure instanceof FileTooLargeError) return unavailable('too_large');
    return unavailable(['EACCES', 'EPERM'].includes(errorCode(failure)) ? 'denied' : 'missing');
  }
}

async function readFileOnly(path: string): Promise<Uint8Array> {
  const file = await openWithoutLink(path);
  try {
    return await readBounded(file, MAXIMUM_BYTES);
  } finally {
    await file.close();
  }
}

const unavailable = (reason: Extract<LocalImageResult, { status: 'unavailable' }>['reason']): LocalImageResult => ({
  status: 'unavailable',
  reason,
});
