/*
 * Finds the local file behind an attachment, or offers to download it and then does so. A lookup
 * tries the recorded source first, then an earlier download, and else registers an offer under a
 * new request id. Downloading or cancelling has to name that id together with the same attachment,
 * and either one uses the offer up, as does its expiry. Offers live in memory only, while sources
 * and downloads lie on disk.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { cutBytes } from '#app-shared/base/text.ts';
import type { AttachmentContext, Download } from './requests.ts';
import { ensureFolders, ensureScopeFolder, scopeFolder, UnsafePath } from './workspaces.ts';

type FailureCode =
  'invalid_request' | 'path_unsafe' | 'download_rejected' | 'download_failed' | 'integrity_failed' | 'io_failed';

export type AttachmentAnswer =
  | { status: 'ready'; localPath: string }
  | { status: 'needs_download'; requestId: string }
  | { status: 'cancelled' }
  | { status: 'failed'; errorCode: FailureCode };

/**
 * Carries the code for the answer through the throw, so that codeOf() can hand it on unchanged.
 */
class DownloadFailure extends Error {
  readonly code: FailureCode;

  constructor(code: FailureCode) {
    super(code);
    this.code = code;
  }
}

interface Offer {
  attachmentId: string;
  controller: AbortController;
  expiry: NodeJS.Timeout;
}

/** How long the user may take between the question for a file and its download. */
const OFFER_MS = 10 * 60_000;
const OFFERS_MAXIMUM = 1024;

export class Attachments {
  readonly #sources: string;
  readonly #workspaces: string;
  readonly #offers = new Map<string, Offer>();

  /** `sources` remembers where uploaded files lie, `workspaces` receives what is downloaded. */
  constructor({ sources, workspaces }: { sources: string; workspaces: string }) {
    this.#sources = sources;
    this.#workspaces = workspaces;
  }

  /**
   * find() adds its offer without looking at this limit, so whoever calls it has to ask here
   * first.
   */
  get isFull(): boolean {
    return this.#offers.size >= OFFERS_MAXIMUM;
  }

  /**
   * Remembers one source for each attachment. A different path is a conflict only while the
   * earlier file still exists; once that is gone, the new path takes over.
   */
  async record(attachmentId: string, localPath: string): Promise<'recorded' | 'unchanged' | 'source_conflict'> {
    if (!isAbsolute(localPath) || !(await isFile(localPath))) throw new UnsafePath(localPath);
    await mkdir(this.#sources, { recursive: true, mode: 0o700 });
    const source = join(this.#sources, attachmentId);
    const known = await readFile(source, 'utf8').catch(() => undefined);
    if (known === localPath) return 'unchanged';
    if (known !== undefined && (await isFile(known))) return 'source_conflict';
    await writeFile(source, localPath, { mode: 0o600 });
    return 'recorded';
  }

  /** The file on this computer, else the offer to download it. */
  async find(context: AttachmentContext): Promise<AttachmentAnswer> {
    const { attachmentId, sizeBytes, scope, fileName } = context;
    const source = await readFile(join(this.#sources, attachmentId), 'utf8').catch(() => undefined);
    const folder = scopeFolder(this.#workspaces, scope);
    const downloaded = join(folder, 'attachments', attachmentId, safeFileName(fileName));
    // The size has to match here: a source that has changed its size since is no longer what was
    // attached, and the search goes on.
    if (source && (await isFile(source, sizeBytes))) return { status: 'ready', localPath: source };
    // It came whole: another size is what the user has made of it since.
    if (await isFile(downloaded)) return { status: 'ready', localPath: downloaded };
    const requestId = randomUUID();
    // The timer alone must not keep the process running.
    const expiry = setTimeout(() => this.#end(requestId), OFFER_MS).unref();
    this.#offers.set(requestId, { attachmentId, controller: new AbortController(), expiry });
    return { status: 'needs_download', requestId };
  }

  async download(
    context: AttachmentContext,
    requestId: string,
    download: Download,
    signal: AbortSignal,
  ): Promise<AttachmentAnswer> {
    const offer = this.#offers.get(requestId);
    // Also covers an offer that is unknown, expired or already used, as undefined differs from any
    // id.
    if (offer?.attachmentId !== context.attachmentId) return { status: 'failed', errorCode: 'invalid_request' };
    // The bytes gather under another name and are renamed once they are complete and checked, so
    // find() doesn't come across half a file.
    const temporary = join(this.#workspaces, `${requestId}.download`);
    try {
      const folder = await ensureScopeFolder(this.#workspaces, context.scope);
      const own = await ensureFolders(folder, ['attachments', context.attachmentId]);
      const localPath = join(own, safeFileName(context.fileName));
      // Stops for the caller's signal as well as for a cancelled or expired offer.
      await fetchFile(download, temporary, AbortSignal.any([signal, offer.controller.signal]));
      // One that came meanwhile may be open already.
      if (!(await isFile(localPath))) await rename(temporary, localPath);
      return { status: 'ready', localPath };
    } catch (error) {
      return { status: 'failed', errorCode: codeOf(error) };
    } finally {
      // After the rename nothing is left to remove, which force tolerates; after a failure, or
      // when an existing file was kept, this clears the spare copy.
      await rm(temporary, { force: true });
      this.#end(requestId);
    }
  }

  cancel(context: AttachmentContext, requestId: string): AttachmentAnswer {
    if (this.#offers.get(requestId)?.attachmentId !== context.attachmentId) {
      return { status: 'failed', errorCode: 'invalid_request' };
    }
    this.#end(requestId);
    return { status: 'cancelled' };
  }

  /**
   * Shared by expiry, download and cancel. Aborting ends a transfer that is still running and
   * changes nothing for one that is done. An unknown id has no effect.
   */
  #end(requestId: string): void {
    const offer = this.#offers.get(requestId);
    this.#offers.delete(requestId);
    clearTimeout(offer?.expiry);
    offer?.controller.abort();
  }
}

export const codeOf = (error: unknown): FailureCode => {
  if (error instanceof DownloadFailure) return error.code;
  return error instanceof UnsafePath ? 'path_unsafe' : 'io_failed';
};

async function fetchFile({ url, sizeBytes, checksum, expiresAt }: Download, path: string, signal: AbortSignal) {
  if (Date.parse(expiresAt) <= Date.now()) throw new DownloadFailure('download_rejected');
  // A network error and an abort both come out as no response, and so as "download_failed".
  const response = await fetch(url, { signal }).catch(() => undefined);
  if (!response?.body) throw new DownloadFailure('download_failed');
  if (!response.ok) throw new DownloadFailure(response.status < 500 ? 'download_rejected' : 'download_failed');

  const hash = createHash('sha256');
  let size = 0;
  // Counts before it passes a chunk on, so no more than the promised size reaches the disk. With
  // 100 bytes promised and chunks of 60, the second makes 120 and ends the stream; the comparison
  // after the pipeline then fails.
  const check = async function* (source: AsyncIterable<Uint8Array>) {
    try {
      for await (const chunk of source) {
        size += chunk.length;
        if (size > sizeBytes) break;
        hash.update(chunk);
        yield chunk;
      }
    } catch {
      // Only trouble with reading the source is renamed here; a failed write leaves the pipeline
      // as it is and becomes "io_failed".
      throw new DownloadFailure('download_failed');
    }
  };
  // The flag "wx" refuses a path that exists already instead of writing over it.
  await pipeline(response.body, check, createWriteStream(path, { flags: 'wx' }));
  if (size !== sizeBytes || hash.digest('hex') !== checksum) throw new DownloadFailure('integrity_failed');
}

/**
 * A path that can't be examined counts as no file; the size matters only when one is given.
 */
const isFile = async (path: string, size?: number): Promise<boolean> => {
  const found = await stat(path).catch(() => undefined);
  return found !== undefined && found.isFile() && (size === undefined || found.size === size);
};

/** A name that every system takes, with its ending. */
export function safeFileName(name: string): string {
  // "report: 1.txt. " becomes "report_ 1.txt".
  const cleaned = name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_').replace(/[. ]+$/, '');
  // Up to 16 characters after the last dot count as the ending; only the stem is shortened, so the
  // ending survives.
  const ending = /\.[^.]{1,16}$/.exec(cleaned)?.[0] ?? '';
  const stem = cutBytes(cleaned.slice(0, cleaned.length - ending.length), 200);
  // Device names are reserved with an ending too: "con.txt" becomes "_con.txt", and "con.tar.gz"
  // is caught by the dot in its stem.
  const isDevice = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(stem);
  // A name of nothing but dots and spaces is empty by now and becomes "attachment".
  return `${isDevice ? '_' : ''}${stem}${ending}` || 'attachment';
}
