import type { Session } from './pipe.ts';

/** What may wait for a page that does not answer, in characters. */
const LARGEST_BACKLOG = 64 * 1024 * 1024;

/**
 * A longer message goes in pieces. The page takes in small ones many times as fast, and can draw and take a key in
 * between.
 */
const LONGEST_PIECE = 64 * 1024;

/** One document in the main frame of a window, from its first script to the moment when it is replaced. */
export class Page {
  readonly number: number;
  /** Proves that a request comes from this document. */
  readonly key: string;
  readonly contextId: number;
  url: string;
  readonly #session: Session;
  #pieces: string[] = [];
  #backlog = 0;
  #isSending = false;

  constructor(session: Session, contextId: number, { number, key, url }: { number: number; key: string; url: string }) {
    this.#session = session;
    this.contextId = contextId;
    this.number = number;
    this.key = key;
    this.url = url;
  }

  /** False when the page has long stopped taking messages. */
  push(text: string): boolean {
    if (this.#backlog + text.length > LARGEST_BACKLOG) return false;
    this.#send(`P${text}`);
    return true;
  }

  /** Settles the page's request when the work is done. */
  async answer(id: string, work: Promise<string>): Promise<void> {
    try {
      this.#send(`A${id}:${await work}`);
    } catch (error) {
      this.#send(`E${id}:${error instanceof Error ? error.message : String(error)}`);
    }
  }

  #send(message: string): void {
    this.#backlog += message.length;
    let start = 0;
    for (; message.length - start > LONGEST_PIECE; start += LONGEST_PIECE) {
      this.#pieces.push(`+${message.slice(start, start + LONGEST_PIECE)}`);
    }
    this.#pieces.push(`.${message.slice(start)}`);
    if (!this.#isSending) void this.#sendPieces();
  }

  /** One delivery at a time: what comes meanwhile goes along with the next one. */
  async #sendPieces(): Promise<void> {
    this.#isSending = true;
    try {
      while (this.#pieces.length > 0) {
        const delivery = this.#takePieces();
        const expression = `deliver(${JSON.stringify(delivery)})`;
        await this.#session.sendPatiently('Runtime.evaluate', { expression, contextId: this.contextId, silent: true });
        for (const piece of delivery) this.#backlog -= piece.length - 1;
      }
    } catch {
      // The document has gone, and with it everybody who waited for these messages.
      this.#pieces = [];
    }
    this.#isSending = false;
  }

  #takePieces(): string[] {
    let size = 0;
    const end = this.#pieces.findIndex((piece) => (size += piece.length) > LONGEST_PIECE);
    return this.#pieces.splice(0, end === -1 ? this.#pieces.length : Math.max(1, end));
  }
}
