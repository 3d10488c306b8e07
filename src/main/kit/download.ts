import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { unlessAborted } from '#app-shared/base/abort.ts';
import { boundedWait, systemClock, TimeoutError } from '#app-shared/base/clock.ts';
import { CodedError } from './errors.ts';

export type DownloadFailure = 'too_large' | 'idle' | 'too_slow' | 'digest_mismatch' | 'size_mismatch';

export class DownloadError extends CodedError<DownloadFailure> {
  override readonly name = 'DownloadError';
}

export interface DownloadOptions {
  maximumBytes: number;
  idleMs?: number;
  totalMs?: number;
  signal?: AbortSignal;
  expected?: { size?: number; sha256?: string; sha512?: string };
  onProgress?: (bytes: number) => void;
  mode?: number;
}

/** Streams a response body into a new file. The caller removes the file when this fails. */
export async function saveBody(
  response: Response,
  path: string,
  { maximumBytes, idleMs = 30_000, totalMs = 3_600_000, signal, expected = {}, onProgress, mode }: DownloadOptions,
): Promise<{ size: number; sha256: string }> {
  const reader = response.body?.getReader();
  const digests = { sha256: createHash('sha256'), sha512: createHash('sha512') };
  const file = await open(path, 'wx', mode);
  let size = 0;
  try {
    const deadline = systemClock.now() + totalMs;
    for (;;) {
      signal?.throwIfAborted();
      const left = deadline - systemClock.now();
      const part = await nextPart(reader, Math.min(idleMs, left), left <= idleMs ? 'too_slow' : 'idle', signal);
      if (!part) break;
      size += part.length;
      if (size > maximumBytes) throw new DownloadError('too_large');
      digests.sha256.update(part);
      digests.sha512.update(part);
      await file.writeFile(part);
      onProgress?.(size);
    }
    await file.sync();
  } finally {
    await file.close();
    await reader?.cancel().catch(() => {});
  }
  const sha256 = digests.sha256.digest('hex');
  if (expected.size !== undefined && expected.size !== size) throw new DownloadError('size_mismatch');
  const isWrong =
    (expected.sha256 && expected.sha256.toLowerCase() !== sha256) ||
    (expected.sha512 && expected.sha512.toLowerCase() !== digests.sha512.digest('hex'));
  if (isWrong) throw new DownloadError('digest_mismatch');
  return { size, sha256 };
}

async function nextPart(
  reader: ReadableStreamDefaultReader<Uint8Array> | undefined,
  ms: number,
  failure: DownloadFailure,
  signal: AbortSignal | undefined,
): Promise<Uint8Array | undefined> {
  if (!reader) return undefined;
  const part = await boundedWait(unlessAborted(signal, reader.read()), ms).catch((error: unknown) => {
    throw error instanceof TimeoutError ? new DownloadError(failure) : error;
  });
  return part.value;
}

/** Reads a body whole, but no more than `maximumBytes`, with or without a stated length. */
export async function readBody(response: Response, maximumBytes: number): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > maximumBytes) {
      await response.body?.cancel().catch(() => {});
      throw new DownloadError('too_large');
    }
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/** More than any answer has. One without an end would fill the memory. */
const LONGEST_ANSWER_BYTES = 16 * 1024 * 1024;

/** For answers that are text. */
export const readText = async (response: Response): Promise<string> =>
  new TextDecoder().decode(await readBody(response, LONGEST_ANSWER_BYTES));
