import type { HubConnection } from '@microsoft/signalr';
import { getCurrentScope, onScopeDispose } from 'vue';
import { Emitter } from '#app-shared/base/emitter.ts';
import { createHub } from '#pages/client/hub.ts';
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
    if (messagingHub.current() !== connection) return;
    try {
      emitter.emit(news);
    } catch (error) {
      console.error(`[SignalR] "${event}" was not taken in:`, error);
    }
  });
}
