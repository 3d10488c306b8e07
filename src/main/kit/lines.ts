import type { Readable, Writable } from 'node:stream';
import { SerialQueue } from '#app-shared/base/queues.ts';

const LINE_FEED = 0x0a;

export interface LineReaderOptions {
  onLine: (line: string) => void;
  /** A longer line is dropped whole and reported once with what it weighed. */
  maximumBytes?: number;
  onOverlong?: (bytes: number) => void;
  /** Once, after the last line; a rest without a line feed counts as a line. */
  onEnd?: () => void;
}

/** Reads lines that end in a line feed alone, whole characters whatever the chunks. */
export function readLines(
  stream: Readable,
  { onLine, maximumBytes = 64 * 1024 * 1024, onOverlong, onEnd }: LineReaderOptions,
): void {
  let rest: Buffer[] = [];
  let size = 0;
  let ended = false;

  const take = (part: Buffer): void => {
    size += part.length;
    if (size <= maximumBytes) rest.push(part);
    else rest = [];
  };
  const finish = (): void => {
    const [bytes, parts] = [size, rest];
    rest = [];
    size = 0;
    if (bytes > maximumBytes) onOverlong?.(bytes);
    else onLine((parts.length === 1 ? parts[0]! : Buffer.concat(parts)).toString('utf8'));
  };
  const end = (): void => {
    if (ended) return;
    ended = true;
    if (size > 0) finish();
    onEnd?.();
  };

  stream.on('data', (data: Buffer | string) => {
    const chunk = typeof data === 'string' ? Buffer.from(data) : data;
    let start = 0;
    for (let at = chunk.indexOf(LINE_FEED); at !== -1; at = chunk.indexOf(LINE_FEED, start)) {
      take(chunk.subarray(start, at));
      finish();
      start = at + 1;
    }
    if (start < chunk.length) take(chunk.subarray(start));
  });
  stream.on('error', end);
  stream.on('end', end);
  stream.on('close', end);
}

/** The same for a stream that comes to an end, such as a file's. Fails when it cannot be read. */
export const readAllLines = (stream: Readable, onLine: (line: string) => void, maximumBytes?: number): Promise<void> =>
  new Promise((resolve, reject) => {
    stream.on('error', reject);
    readLines(stream, { onLine, maximumBytes, onEnd: resolve });
  });

export class ClosedPipeError extends Error {
  override readonly name = 'ClosedPipeError';
  constructor() {
    super('the other side has closed the pipe');
  }
}

/** Writes whole lines one after another, no faster than the other side reads. Fails as soon as the pipe is closed. */
export class LineWriter {
  readonly #stream: Writable;
  readonly #queue = new SerialQueue();

  constructor(stream: Writable) {
    this.#stream = stream;
    stream.on('error', () => {});
  }

  write(line: string): Promise<void> {
    return this.#queue.run(() => this.#writeNow(`${line}\n`));
  }

  #writeNow(text: string): Promise<void> {
    const stream = this.#stream;
    if (stream.destroyed || stream.writableEnded || stream.errored) return Promise.reject(new ClosedPipeError());
    return new Promise((resolve, reject) => {
      const closed = (): void => reject(new ClosedPipeError());
      stream.once('close', closed);
      stream.write(text, (error) => {
        stream.off('close', closed);
        if (error) reject(new ClosedPipeError());
        else resolve();
      });
    });
  }
}
