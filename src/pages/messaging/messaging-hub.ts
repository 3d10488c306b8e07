import type { HubConnection } from '@microsoft/signalr';
import { getCurrentScope, onScopeDispose } from 'vue';
import { Emitter } from '#app-shared/base/disposables.ts';
import { createHub } from '#pages/kit/hub.ts';
import type { HubNews } from './hub-news.ts';

/** The live news of channels, agents and machines. The realtime session connects it and brings it back. */
export const messagingHub = createHub('/api/signalr-hubs/messaging', { recovers: false });

const listeners = new Map<string, Emitter<unknown>>();

/**
 * Calls `handler` with every such event, over every connection and for every account, until the calling store or
 * component is gone or the answer is called. A store attaches its handlers once, when it is made.
 */
export function onHubEvent<Event extends keyof HubNews>(
  event: Event,
  handler: (news: HubNews[Event]) => unknown,
): () => void {
  const emitter = listeners.get(event) ?? new Emitter();
  if (!listeners.has(event)) {
    listeners.set(event, emitter);
    const connection = messagingHub.current();
    if (connection) passOn(connection, event, emitter);
  }
  const leave = emitter.on((news) => handler(news as HubNews[Event]));
  if (getCurrentScope()) onScopeDispose(leave);
  return leave;
}

/** Each new connection begins without listeners. */
export function attachListeners(connection: HubConnection): void {
  for (const [event, emitter] of listeners) passOn(connection, event, emitter);
}

/** What a former connection still tells may be another account's. */
function passOn(connection: HubConnection, event: string, emitter: Emitter<unknown>): void {
  connection.on(event, (news: unknown) => {
    if (messagingHub.current() === connection) emitter.emit(news);
  });
}

const catchUps = new Set<() => unknown>();

/**
 * Calls `read` after every connection, and whenever else events may have been lost, to read again what they would have
 * told. It lasts as long as a handler of `onHubEvent`.
 */
export function onNewsMissed(read: () => unknown): () => void {
  const own = (): unknown => read();
  catchUps.add(own);
  const leave = (): void => void catchUps.delete(own);
  if (getCurrentScope()) onScopeDispose(leave);
  return leave;
}

/** Never fails: what could not be read is left to the next time. */
export async function readMissedNews(): Promise<void> {
  const reads = await Promise.allSettled(Array.from(catchUps, async (read) => read()));
  for (const read of reads) {
    if (read.status === 'rejected') console.warn('[SignalR] Missed news could not be read:', read.reason);
  }
}
