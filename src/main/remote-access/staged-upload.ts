/*
 * Takes in the files of one upload chunk by chunk, writes them under random names into a folder of
 * its own, and hands them over once size and SHA-256 match what was announced. begin makes the
 * folder, so it comes before accept; complete stops the intake and returns the paths; end closes
 * the handles and deletes the folder. The state moves from staging through committing to over, or
 * straight to over, and accept and complete work only while it is staging. Each accepted chunk
 * restarts an idle timer that calls end.
 */
import { createHash, type Hash, randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Clock } from '#app-shared/base/clock.ts';
import {
  type BinaryFrame,
  RemoteRelayProtocolError,
  type UploadedFile,
} from '#shared-types/local-cli-chat/remote-relay.ts';
import { openWithoutLink } from '../kit/safe-files.ts';

interface Stream {
  readonly id: string;
  readonly file: UploadedFile;
  readonly path: string;
  readonly hash: Hash;
  size: number;
  nextChunk: number;
  handle: FileHandle | undefined;
}

const IDLE_MS = 300_000;
/**
 * With O_EXCL the open fails when something already lies at the path, so a stream is opened for
 * writing once and never over an existing file.
 */
const newFile = constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY;

/** Files on their way from a browser into a message. They lie in a folder of their own until they are all there. */
export class StagedUpload {
  readonly id = randomUUID();
  readonly #folder: string;
  readonly #clock: Clock;
  readonly #streams: readonly Stream[];
  #state: 'staging' | 'committing' | 'over' = 'staging';
  #cancelTimer = (): void => {};

  constructor(files: readonly UploadedFile[], stagingDirectory: string, clock: Clock) {
    this.#folder = join(stagingDirectory, this.id);
    this.#clock = clock;
    this.#streams = files.map((file) => ({
      id: randomUUID(),
      file,
      path: join(this.#folder, randomUUID()),
      hash: createHash('sha256'),
      size: 0,
      nextChunk: 0,
      handle: undefined,
    }));
  }

  get streams(): { clientFileId: string; streamId: string }[] {
    return this.#streams.map(({ id, file }) => ({ clientFileId: file.clientFileId, streamId: id }));
  }

  get isOver(): boolean {
    return this.#state === 'over';
  }

  get activeStreams(): number {
    return this.#streams.filter(({ handle }) => handle).length;
  }

  /** Whether the stream waits for its first bytes. */
  isNew(streamId: string): boolean {
    return this.#streams.some((stream) => stream.id === streamId && !stream.handle);
  }

  async begin(): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    this.#waitForMore();
  }

  /** Refuses what does not continue the file exactly; then nothing has changed. */
  async accept({ streamId, chunkIndex, data }: BinaryFrame, check: () => void): Promise<void> {
    const stream = this.#streams.find(({ id }) => id === streamId);
    // An unknown stream gives undefined here, which equals no chunk index. With 6 of 10 bytes
    // stored, chunk data of 4 passes and 5 is refused. At 10 of 10 even an empty chunk is refused,
    // as it would open the finished file again. An announced size of 0 allows a single empty chunk
    // with index 0.
    const isExpected =
      this.#state === 'staging' &&
      stream?.nextChunk === chunkIndex &&
      stream.size + data.length <= stream.file.size &&
      (stream.size < stream.file.size || (stream.file.size === 0 && chunkIndex === 0));
    if (!isExpected) throw new RemoteRelayProtocolError('upload_interrupted');
    stream.handle ??= await openWithoutLink(stream.path, newFile, 0o600);
    check();
    await stream.handle.writeFile(data);
    stream.hash.update(data);
    stream.size += data.length;
    stream.nextChunk++;
    if (stream.size === stream.file.size) await close(stream);
    this.#waitForMore();
  }

  /** Has every file whole, or fails. From then on nothing can be added. */
  async complete(): Promise<{ path: string; name: string; sizeBytes: number; sha256: string; mimeType: string }[]> {
    if (this.#state !== 'staging') throw new RemoteRelayProtocolError('upload_interrupted');
    this.#state = 'committing';
    // From here no timer clears the folder, whether the checks below succeed or throw, and abort
    // refuses as well. The folder stays until end is called.
    this.#cancelTimer();
    for (const stream of this.#streams) {
      const { file, path, hash, handle, size, nextChunk } = stream;
      const isWhole = !handle && size === file.size && hash.digest('hex') === file.sha256;
      if (!isWhole) throw new RemoteRelayProtocolError('upload_interrupted');
      // An empty file may come without a chunk, and then nothing has created it yet. If an empty
      // chunk did come, nextChunk is 1 and a second exclusive open would fail.
      if (nextChunk === 0) await openWithoutLink(path, newFile, 0o600).then((empty) => empty.close());
    }
    return this.#streams.map(({ path, file: { name, size: sizeBytes, sha256, mime: mimeType } }) => ({
      path,
      name,
      sizeBytes,
      sha256,
      mimeType,
    }));
  }

  /** The browser gives up. Too late once the files have been taken over. */
  async abort(): Promise<void> {
    if (this.#state === 'committing') throw new RemoteRelayProtocolError('upload_interrupted');
    await this.end();
  }

  /** Leaves nothing behind. */
  async end(): Promise<void> {
    this.#state = 'over';
    this.#cancelTimer();
    await Promise.all(this.#streams.map((stream) => close(stream).catch(() => {})));
    await rm(this.#folder, { recursive: true, force: true }).catch(() => {});
  }

  #waitForMore(): void {
    this.#cancelTimer();
    this.#cancelTimer = this.#clock.after(IDLE_MS, () => void this.end());
  }
}

async function close(stream: Stream): Promise<void> {
  const { handle } = stream;
  // Cleared before the wait, so a second call finds no handle and does not close it twice.
  stream.handle = undefined;
  await handle?.close();
}
