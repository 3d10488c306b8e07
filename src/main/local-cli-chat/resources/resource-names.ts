/*
 * Tells a file's media type from its extension alone, and makes names for files: one to show for a
 * path and one to store for content from outside. The name for inline media is first cleaned like
 * any stored name and then gets an extension from its media type if it has none.
 */
import { basename, extname } from 'node:path';
import { cutBytes, cutUnits, utf8Length } from '#app-shared/base/text.ts';

const mimeTypeOfExtension: Readonly<Record<string, string>> = {
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.pdf': 'application/pdf',
  '.json': 'application/json',
  '.txt': 'text/plain',
  '.zip': 'application/zip',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/opus',
  '.wma': 'audio/x-ms-wma',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.m4v': 'video/x-m4v',
  '.avi': 'video/x-msvideo',
  '.mkv': 'video/x-matroska',
  '.webm': 'video/webm',
  '.mpeg': 'video/mpeg',
  '.mpg': 'video/mpeg',
  '.wmv': 'video/x-ms-wmv',
};

const extensionOfMedia: Readonly<Record<string, string>> = {
  'image/avif': '.avif',
  'image/bmp': '.bmp',
  'image/gif': '.gif',
  'image/heic': '.heic',
  'image/heif': '.heif',
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/svg+xml': '.svg',
  'image/tiff': '.tiff',
  'image/vnd.microsoft.icon': '.ico',
  'image/webp': '.webp',
  'image/x-icon': '.ico',
};

export const mimeTypeOfPath = (path: string): string =>
  mimeTypeOfExtension[extname(path).toLowerCase()] ?? 'application/octet-stream';

/** A picture that the pages can show. */
export const isImageType = (mimeType: string): boolean =>
  ['image/avif', 'image/bmp', 'image/gif', 'image/jpeg', 'image/png', 'image/webp'].includes(mimeType);

/** The last name of the path; a root has only itself. */
export const resourceDisplayName = (path: string): string => basename(path) || path;

const LONGEST_NAME_UNITS = 200;
const LONGEST_NAME_BYTES = 255;
/**
 * Matches a whole name or the part before the first dot: 'con' and 'con.txt', but not 'console'.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[\d¹²³])(?=\.|$)/i;

/** A name from outside as one that every system takes. A long one keeps its extension, as that tells what the file is. */
export function storedFileName(name: string): string {
  // Both separators count on every system. Without one, lastIndexOf gives -1 and the whole name
  // stays.
  const lastSegment = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  // The lookbehind lets a match start only at the head of a run of dots and spaces, so a long run
  // is not tried again from each place.
  const allowed = lastSegment.replace(/[<>:"|?*\u0000-\u001f]/g, '_').replace(/(?<![. ])[. ]+$/, '');
  const free = allowed.replace(WINDOWS_DEVICE, '$&_');
  // An ending of more than 20 characters, dot included, is treated as part of the stem and may be
  // cut.
  const extension = extname(free).length <= 20 ? extname(free) : '';
  const stem = free.slice(0, free.length - extension.length);
  const shortStem = cutUnits(stem, LONGEST_NAME_UNITS - extension.length);
  // With '.txt' the stem gets 196 units and then 251 bytes, so letters of several bytes are cut
  // sooner. A name such as '..' has nothing left and becomes 'attachment'.
  return cutBytes(shortStem, LONGEST_NAME_BYTES - utf8Length(extension)) + extension || 'attachment';
}

export function inlineMediaFileName(name: string, mimeType: string): string {
  const stored = storedFileName(name || 'generated-image');
  // An extension in the name wins over the media type. 'chart' with 'image/png' becomes
  // 'chart.png', and an unknown type adds nothing.
  return extname(stored) ? stored : stored + (extensionOfMedia[mimeType.trim().toLowerCase()] ?? '');
}
