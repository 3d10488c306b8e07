import { HttpTransportType, HubConnectionBuilder, HubConnectionState, LogLevel } from '@microsoft/signalr';
import type { HubConnection } from '@microsoft/signalr';
import { Emitter } from '#app-shared/base/emitter.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { serverOrigin } from '#pages/kit/service-origin.ts';

type Handler = Parameters<HubConnection['on']>[1];

export interface HubOptions {
  /** False for a hub whose owner brings it back himself. */
  readonly recovers?: boolean;
}

const quickRetries = [0, 1_000, 5_000, 10_000, 30_000];

/**
 * One live connection to the online service, for the time of a sign-in. Handlers belong to the connection: they are
 * attached after `start`, outlast every interruption and end with `stop`.
 */
export function createHub(path: string, { recovers = true }: HubOptions = {}) {
  let connection: HubConnection | null = null;
  let reconnected = new Emitter<void>();
  let release = (): void => {};
  /** Connections that have been up before, so that what was missed has to be read again. */
  const interrupted = new WeakSet<HubConnection>();

  function get(): HubConnection {
    if (connection) return connection;
    const released = new Promise<void>((resolve) => (release = resolve));
    const own = new HubConnectionBuilder()
      .withUrl(serverOrigin + path, {
        transport: HttpTransportType.WebSockets | HttpTransportType.ServerSentEvents,
        async accessTokenFactory() {
          // A refused token ends the account, and that end waits for this connection to stop.
          const result = await Promise.race([useAuthStore().getValidAccessToken(), released]);
          return result?.success ? result.token : '';
        },
      })
      .withAutomaticReconnect(quickRetries)
      .configureLogging(LogLevel.None)
      .build();
    const announce = reconnected;
    own.onreconnected(() => announce.emit());
    own.onclose(() => {
      interrupted.add(own);
      if (recovers)
        void persist(
          () => revive(own),
          () => isLost(own),
        );
    });
    connection = own;
    return own;
  }

  const isLost = (own: HubConnection): boolean => connection === own && own.state === HubConnectionState.Disconnected;

  async function revive(own: HubConnection): Promise<boolean> {
    await own.start();
    if (interrupted.delete(own)) reconnected.emit();
    return true;
  }

  /** Fails when the service cannot be reached. */
  async function start(): Promise<void> {
    const own = get();
    if (own.state === HubConnectionState.Disconnected) await revive(own);
  }

  async function stop(): Promise<void> {
    const own = connection;
    connection = null;
    reconnected = new Emitter();
    release();
    if (own && own.state !== HubConnectionState.Disconnected) await own.stop();
  }

  onAccountEnd(stop);

  return {
    get,
    current: () => connection,
    start,
    stop,
    on(event: string, handler: Handler): void {
      connection?.on(event, handler);
    },
    off(event: string, handler: Handler): void {
      connection?.off(event, handler);
    },
    /** After each interruption; answers the function that ends it. */
    onReconnected: (handler: () => void): (() => void) => (connection ? reconnected.on(handler) : () => {}),
  };
}
