/*
 * Lets pages open addresses and local paths, read files and write a debug log. Failures do not
 * reach the page as errors: they become false, null or a line on the console. Reading goes two
 * ways, by a path that the page names in full or by one relative to an agent's folder, each with
 * its own size limit. Log lines pass through a queue, as moving a full log aside takes several
 * steps.
 */
import { appendFile, mkdir, open, rename, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, normalize } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { Opener } from '#desktop/services/index.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import { errorMessage, isMissingFile } from '../kit/errors.ts';
import { readBounded, realPathWithin, withoutWaiting } from '../kit/safe-files.ts';

type LocalFileOperation =
  'openExternal' | 'openLocalPath' | 'revealLocalPath' | 'readFileFromPath' | 'readAgentMemoryFile' | 'appendDebugLog';

const LARGEST_FILE = 100 * 1024 * 1024;
const LARGEST_MEMORY_FILE = 1024 * 1024;
const LARGEST_LOG = 10 * 1024 * 1024;

/**
 * Keys are in lower case and without the dot, as `readLocalFile` looks them up.
 */
const TYPES: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  txt: 'text/plain',
  json: 'application/json',
  xml: 'application/xml',
  yaml: 'application/x-yaml',
  yml: 'application/x-yaml',
  toml: 'application/toml',
  epub: 'application/epub+zip',
  odt: 'application/vnd.oasis.opendocument.text',
  rtf: 'application/rtf',
  xls: 'application/vnd.ms-excel',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  zip: 'application/zip',
  gz: 'application/gzip',
  gzip: 'application/gzip',
};

export interface LocalFileOperationsOptions {
  readonly opener: Opener;
  readonly productFolder: string;
}

/** What the pages may do with files and addresses outside the program. */
export function createLocalFileOperations({
  opener,
  productFolder,
}: LocalFileOperationsOptions): Pick<MethodsOf<DesktopChannels>, LocalFileOperation> {
  const debugLog = join(productFolder, 'logs/token-debug.log');
  // One line at a time: two overlapping calls could both find the log too large, and the second
  // rename would replace the old log just moved aside.
  const logLines = new SerialQueue();
  return {
    async openExternal(url) {
      await opener.openExternal(url).catch(() => {});
    },
    // `openPath` answers an empty text on success. A rejection is turned into its message, so that
    // the page gets an answer and not an error.
    openLocalPath: async (path) => isAbsolute(path) && (await opener.openPath(path).catch(errorMessage)) === '',
    revealLocalPath: async (path) =>
      isAbsolute(path) &&
      // A file manager opens the folder of a file that is gone, or nothing, and tells of no failure.
      stat(path)
        .then(() => opener.revealPath(path))
        .then(
          () => true,
          () => false,
        ),
    readFileFromPath: readLocalFile,
    readAgentMemoryFile: async ({ agentId, relativePath }) => ({
      content: await readWithin(join(productFolder, 'agents', agentId), relativePath),
    }),
    appendDebugLog: (text) =>
      logLines
        .run(() => appendLine(debugLog, text))
        .catch((error: unknown) => console.error('[File IPC] 写入调试日志失败:', errorMessage(error))),
  };
}

async function readLocalFile(given: string) {
  const path = normalize(given);
  // `normalize` has already resolved inner steps: "/a/b/../c" arrives as "/a/c" and passes, while
  // "../c" keeps its dots and is refused.
  if (path.includes('..')) {
    console.warn('[File IPC] 拒绝路径遍历尝试:', given);
    return null;
  }
  try {
    await using file = await open(path, withoutWaiting);
    // Both come from the same open handle, so size and time belong to the file that was read even
    // if the path is replaced meanwhile.
    const [buffer, { size, mtimeMs }] = [await readBounded(file, LARGEST_FILE), await file.stat()];
    const filename = basename(path);
    // "a.tar.GZ" gives "gz". Without a dot `lastIndexOf` is -1 and the whole name is taken:
    // "README" becomes "readme", is not in the table and counts as plain bytes.
    const extension = filename.slice(filename.lastIndexOf('.') + 1).toLowerCase();
    const mimeType = TYPES[extension] ?? 'application/octet-stream';
    return { buffer, filename, mimeType, size, lastModified: mtimeMs };
  } catch (error) {
    if (isMissingFile(error)) console.warn('[File IPC] 文件不存在:', path);
    else console.error('[File IPC] 读取文件失败:', errorMessage(error));
    return null;
  }
}

async function readWithin(folder: string, relativePath: string): Promise<string | null> {
  try {
    const path = await realPathWithin(folder, join(folder, relativePath));
    // `join` would quietly place an absolute path below the folder, "/x" as "folder/x", so it is
    // refused here by itself.
    if (!path || isAbsolute(relativePath)) return null;
    await using file = await open(path, withoutWaiting);
    return (await readBounded(file, LARGEST_MEMORY_FILE)).toString('utf8');
  } catch {
    return null;
  }
}

/** A log that has grown large makes room for the next; the one before that goes. */
async function appendLine(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  // A log that does not exist yet counts as empty.
  const size = await stat(path).then(
    (log) => log.size,
    () => 0,
  );
  // Measured before the new line is added, so a log may end slightly above the limit. At exactly
  // 10,485,760 bytes it still stays; one byte more and the next call moves it.
  if (size > LARGEST_LOG) await rename(path, `${path}.old`);
  await appendFile(path, `${text}\n`);
}
