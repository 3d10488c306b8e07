import { decodeMessage, encodeAnswer, encodeFailure, encodeMessage } from '#shared-types/wire.ts';
import type { Sender, ShellWindow } from '#desktop/index.ts';

/** Answers a request of a page. What it throws reaches the page as an `Error` with the same message. */
export type PageRequestHandler = (sender: Sender, ...values: unknown[]) => unknown;

/** The host's end of the line to the pages: one handler for each channel. */
export class PageChannels {
  readonly #handlers = new Map<string, PageRequestHandler>();

  /** Answers the action that closes the channel again. */
  handle(channel: string, handler: PageRequestHandler): () => void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" is served already`);
    this.#handlers.set(channel, handler);
    return () => void this.#handlers.delete(channel);
  }

  readonly answer = async (text: string, sender: Sender): Promise<string> => {
    try {
      const { channel, values } = decodeMessage(text);
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`Nothing serves "${channel}"`);
      return encodeAnswer(await handler(sender, ...values));
    } catch (failure) {
      return encodeFailure(failure);
    }
  };
}

/** Pushes values to the page of the window; false when nobody is there to receive them. */
export const pushToPage = (window: ShellWindow | undefined, channel: string, ...values: unknown[]): boolean =>
  window?.isOpen === true && window.push(encodeMessage({ channel, values }));
