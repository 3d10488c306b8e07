/** How the objects of the bridge reach the host: requests and pushes on named channels. */
import type { PageLine } from '#shared-types/page-line.ts';
import { decodeAnswer, decodeMessage, encodeMessage } from '#shared-types/wire.ts';

export interface HostChannel {
  /** Fails when the host raised a failure or serves no such channel. */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  /** A request whose answer and failure nobody hears. */
  send(channel: string, ...values: unknown[]): void;
  /** The page stands still until the host has answered. */
  sendSync(channel: string, ...values: unknown[]): unknown;
  /** Each listener gets values of its own. Answers the action that takes this one off again. */
  on(channel: string, listener: (...values: unknown[]) => void): () => void;
  /** Empty for a file that is not on this computer's disk. */
  pathOf(file: object): Promise<string>;
}

export function createHostChannel(line: PageLine): HostChannel {
  const receivers = new Map<string, Set<{ listener: (...values: unknown[]) => void }>>();

  line.onPush((text) => {
    const message = decodeMessage(text);
    for (const [index, { listener }] of Array.from(receivers.get(message.channel) ?? []).entries()) {
      const { values } = index === 0 ? message : decodeMessage(text);
      tell(listener, ...values);
    }
  });

  const invoke: HostChannel['invoke'] = async (channel, ...values) =>
    decodeAnswer(await line.request(encodeMessage({ channel, values })));

  return {
    invoke,
    send: (channel, ...values) => void invoke(channel, ...values).catch(() => undefined),
    sendSync: (channel, ...values) => decodeAnswer(line.requestSync(encodeMessage({ channel, values }))),
    on(channel, listener) {
      const receiver = { listener };
      const ofChannel = receivers.get(channel) ?? new Set();
      receivers.set(channel, ofChannel.add(receiver));
      return () => void ofChannel.delete(receiver);
    },
    pathOf: (file) => line.pathOf(file),
  };
}

/** The failure of a listener shows as any uncaught one, and keeps the news from no other. */
export function tell<Values extends unknown[]>(listener: (...values: Values) => void, ...values: Values): void {
  try {
    listener(...values);
  } catch (failure) {
    setTimeout(() => {
      throw failure;
    });
  }
}
