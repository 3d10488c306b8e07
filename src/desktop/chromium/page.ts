import type { Session } from './pipe.ts';

/** Texts above this length travel as the body of a request, which the browser's pipe carries several times faster. */
export const LARGEST_MESSAGE = 64 * 1024;

/** What may wait for a page that does not answer, in characters. */
const LARGEST_BACKLOG = 64 * 1024 * 1024;

/** One document in the main frame of a window, from its first script to the moment when it is replaced. */
export class Page {
  readonly number: number;
  /** Proves that a request comes from this document. */
  readonly key: string;
  readonly contextId: number;
  url: string;
  readonly #session: Session;
  readonly #parcels = new Map<string, string>();
  #queue: string[] = [];
  #backlog = 0;
  #isSending = false;
  #lastParcel = 0;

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

  answer(id: string, text: string): void {
    this.#send(`A${id}:${text}`);
  }

  fail(id: string, message: string): void {
    this.#send(`E${id}:${message}`);
  }

  /** Keeps a large text until the other side fetches it, or speaks of it. */
  putParcel(id: string, text: string): void {
    this.#parcels.set(id, text);
  }

  takeParcel(id: string): string | undefined {
    const text = this.#parcels.get(id);
    this.#parcels.delete(id);
    return text;
  }

  #send(message: string): void {
    this.#queue.push(message);
    this.#backlog += message.length;
    if (!this.#isSending) void this.#sendQueue();
  }

  /** One delivery at a time: what comes meanwhile goes along with the next one. */
  async #sendQueue(): Promise<void> {
    this.#isSending = true;
    try {
      while (this.#queue.length > 0) {
        const messages = this.#queue;
        this.#queue = [];
        const size = this.#backlog;
        const expression = `deliver(${JSON.stringify(messages.map((message) => this.#pack(message)))})`;
        await this.#session.sendPatiently('Runtime.evaluate', { expression, contextId: this.contextId, silent: true });
        this.#backlog -= size;
      }
    } catch {
      // The document has gone, and with it everybody who waited for these messages.
      this.#queue = [];
    } finally {
      this.#isSending = false;
    }
  }

  #pack(message: string): string {
    if (message.length <= LARGEST_MESSAGE) return message;
    const id = `down-${++this.#lastParcel}`;
    this.putParcel(id, message);
    return `L${id}`;
  }
}
