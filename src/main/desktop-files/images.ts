/*
 * Copies pictures to the clipboard through the main window and saves them through a dialog. Both
 * ways of saving differ in their checks and in how they complete a file name, then share `save`,
 * which asks for a path, writes the file and turns errors into results. The completed path is
 * checked again before writing, because the extension may lead to a file that the user did not
 * name.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { cutUnits } from '#app-shared/base/text.ts';
import type { ShellWindow } from '#desktop/index.ts';
import type { Dialogs, SaveDialogOptions } from '#desktop/services/index.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { ImageActionResult } from '#shared-types/desktop-results.ts';
import { renameWithPatience } from '../kit/atomic-write.ts';

export interface ImageOperationsOptions {
  readonly dialogs: Pick<Dialogs, 'save'>;
  /** Its page knows pictures and the clipboard. */
  mainWindow(): Pick<ShellWindow, 'isImage' | 'copyImage'> | undefined;
}

/**
 * Looked up in lower case; a type that is not listed is saved as "png".
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
};

const failed = (errorCode: Extract<ImageActionResult, { status: 'failed' }>['errorCode']): ImageActionResult => ({
  status: 'failed',
  errorCode,
});

/** Pictures of a page go to the clipboard or into a file that the user names. */
export function createImageOperations({
  dialogs,
  mainWindow,
}: ImageOperationsOptions): Pick<MethodsOf<DesktopChannels>, 'copyPng' | 'copyImage' | 'savePng' | 'saveImageAs'> {
  // Without a main window nobody can judge the bytes, and they count as no image.
  const isImage = async (bytes: Uint8Array): Promise<boolean> =>
    bytes.length > 0 && (await mainWindow()?.isImage(bytes)) === true;

  const copy = async (bytes: Uint8Array): Promise<ImageActionResult> => {
    if (!(await isImage(bytes))) return failed('invalid_image');
    return mainWindow()!
      .copyImage(bytes)
      .then(
        () => ({ status: 'completed' }),
        () => failed('clipboard_failed'),
      );
  };

  const save = async (
    bytes: Uint8Array,
    options: SaveDialogOptions,
    complete: (path: string) => string,
  ): Promise<ImageActionResult> => {
    // Covers the dialog as well: if it fails, the page also gets `write_failed`.
    try {
      const path = await choosePath(dialogs, options, complete);
      if (!path) return { status: 'cancelled' };
      await writePicture(path, bytes);
      return { status: 'completed' };
    } catch {
      return failed('write_failed');
    }
  };

  return {
    copyPng: copy,
    copyImage: copy,
    async savePng({ bytes, suggestedFileName }) {
      if (!(await isImage(bytes))) return failed('invalid_image');
      // Insists on ".png" in either case of letters: "a.PNG" stays, "a.jpg" becomes "a.jpg.png".
      // `saveImageAs` keeps whatever extension the user typed.
      const complete = (path: string): string => (/\.png$/i.test(path) ? path : `${path}.png`);
      const defaultName = complete(suggestedName(suggestedFileName, 80, 'local-cli-share'));
      const filters = [{ name: 'PNG image', extensions: ['png'] }];
      return save(bytes, { title: 'Save share image', defaultName, filters }, complete);
    },
    async saveImageAs({ bytes, mimeType, suggestedFileName }) {
      // Only emptiness is checked here. The given type merely picks the extension and the filter;
      // the bytes are written unconverted.
      if (bytes.length === 0) return failed('invalid_image');
      const extension = EXTENSIONS[mimeType.toLowerCase()] ?? 'png';
      const complete = (path: string): string => (extname(path) ? path : `${path}.${extension}`);
      const defaultName = complete(suggestedName(suggestedFileName, 120, 'image'));
      const filters = [
        { name: `${extension.toUpperCase()} image`, extensions: [extension] },
        { name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp'] },
      ];
      return save(bytes, { title: 'Save image', defaultName, filters }, complete);
    },
  };
}

/** On a full disk an older picture of that name stays, and no half of the new one. */
async function writePicture(path: string, bytes: Uint8Array): Promise<void> {
  // Its own name may be as long as a name can be.
  const arriving = join(dirname(path), `.${randomUUID()}.part`);
  // The partial file lies in the target's folder, so the rename stays on one file system. With
  // `wx` the write fails if that name exists already.
  try {
    await writeFile(arriving, bytes, { flag: 'wx' });
    await renameWithPatience(arriving, path);
  } catch (error) {
    // `force` keeps a missing partial file from raising an error that would hide the first one.
    await rm(arriving, { force: true });
    throw error;
  }
}

/** The user has agreed to replace the file that was named, not the one that the extension makes of it. */
async function choosePath(
  dialogs: Pick<Dialogs, 'save'>,
  options: SaveDialogOptions,
  complete: (path: string) => string,
): Promise<string | undefined> {
  const chosen = await dialogs.save(options);
  if (!chosen) return undefined;
  const path = complete(chosen);
  // If the user types "cat" and "cat.png" exists, the dialog opens again with "cat.png" suggested.
  // Choosing that name leaves nothing to complete, so the dialog's own consent to replace it
  // holds.
  if (path === chosen || !existsSync(path)) return path;
  return choosePath(dialogs, { ...options, defaultName: basename(path) }, complete);
}

/**
 * " ../a:b  c " becomes "-a-b c": trimmed, forbidden characters replaced by hyphens, spaces
 * joined, leading dots dropped. Tabs and line breaks inside the text are control characters and so
 * turn into hyphens too. If nothing is left, the fallback is used.
 */
function suggestedName(text: string, maximum: number, fallback: string): string {
  const name = text
    .trim()
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/^\.+/, '');
  return cutUnits(name, maximum) || fallback;
}
