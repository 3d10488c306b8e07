import type { PageRequest, PageResponse } from '#desktop/index.ts';
import { LOCAL_MEDIA_PATH } from '#shared-types/local-cli-chat/local-resources.ts';
import type { LocalResourceRegistry } from './local-resource-registry.ts';
import { openFileOnly } from './text-files.ts';

/** An answer travels whole, on the line that the chat's news take too. Who asked asks for the rest. */
const LARGEST_PART = 1024 * 1024;

/** Files for the signed-in window, by their handles and piece by piece. Only players get more than bytes to see. */
export async function serveLocalMedia(
  { url, headers }: PageRequest,
  resources: Pick<LocalResourceRegistry, 'use'>,
  windowId: number | undefined,
): Promise<PageResponse | undefined> {
  if (windowId === undefined || !url.pathname.startsWith(LOCAL_MEDIA_PATH)) return undefined;
  const found = await resources.use(windowId, url.pathname.slice(LOCAL_MEDIA_PATH.length));
  if (typeof found === 'string' || found.pathKind !== 'file') return undefined;

  const { canonicalPath, sizeBytes, mimeType } = found;
  const [, first = '0', last] = /^bytes=(\d+)-(\d+)?$/.exec(headers.range ?? '') ?? [];
  const start = Number(first);
  const end = Math.min(sizeBytes, start + LARGEST_PART, last === undefined ? Infinity : Number(last) + 1);
  const body = start < end ? await readPart(canonicalPath, start, end) : new Uint8Array();
  if (body.length === 0) return { status: 416, headers: { 'content-range': `bytes */${sizeBytes}` }, body };
  return {
    status: 206,
    headers: {
      'content-type': /^(?:audio|video)\//.test(mimeType) ? mimeType : 'application/octet-stream',
      'content-length': String(body.length),
      'content-range': `bytes ${start}-${start + body.length - 1}/${sizeBytes}`,
      'accept-ranges': 'bytes',
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
    },
    body,
  };
}

async function readPart(path: string, start: number, end: number): Promise<Uint8Array> {
  await using file = await openFileOnly(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(end - start), 0, end - start, start);
  return buffer.subarray(0, bytesRead);
}
