import { HubConnectionState } from '@microsoft/signalr';
import { messagingHub } from './messaging-hub.ts';

const interval = 30_000;
let timer: ReturnType<typeof setInterval> | undefined;

/** Calls `onFailure` when the hub does not answer as it should although the connection seems to be there. */
export function startHubHeartbeat(onFailure: () => void): void {
  stopHubHeartbeat();
  timer = setInterval(async () => {
    const connection = messagingHub.current();
    if (connection?.state !== HubConnectionState.Connected) return;
    const answer = await connection.invoke<{ ok?: boolean } | undefined>('Heartbeat').catch(() => undefined);
    if (answer?.ok !== true && messagingHub.current() === connection) onFailure();
  }, interval);
}

export const stopHubHeartbeat = (): void => clearInterval(timer);
